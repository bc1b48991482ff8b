#include "game/characters/rod_welding.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "game/characters/character_context.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static constexpr double weld_reach = 0.5; // meters from the flame to a joint, and between the ends of two rods

bool adjoins(const c_env_drill_rod& rod, const mm_vec3d& end, const mm_vec3d& direction, double max_gap)
{
    constexpr double alignment = 0.95; // cosine
    return min(vec3d_distance(rod.p1, end), vec3d_distance(rod.p2, end)) < max_gap &&
           std::abs(vec3d_dot(vec3d_normalized(rod.p2 - rod.p1), direction)) > alignment;
}

// Returns the rod whose end is next to this one's, in line with it.
static const c_env_drill_rod* find_adjoining_rod(const c_scene_emitter_registry& registry, const c_env_drill_rod& rod,
                                                 const mm_vec3d& end)
{
    const mm_vec3d direction = vec3d_normalized(rod.p2 - rod.p1);
    for (const mm_shared_ptr<c_env_drill_rod>& other : registry.drill_rods)
    {
        if (!other || other.get() == &rod || !other->body || other->removed)
            continue;
        if (adjoins(*other, end, direction, weld_reach))
            return other.get();
    }
    return nullptr;
}

bool weld_or_cut_rod(const c_character_context& context, const c_pseudo_object& rod, const mm_vec3& point)
{
    if (!rod.drill_rod || !rod.live)
        return false;
    const double segment_length = movable_type_size(e_movable_type::drill_rod).z;
    const auto count = static_cast<int64_t>(rod.drill_segments);
    const double along = point.z / segment_length + static_cast<double>(count) / 2; // in segments
    const int64_t joint = std::clamp<int64_t>(std::llround(along), 0, count);
    if (std::abs(along - static_cast<double>(joint)) * segment_length > weld_reach)
        return false;
    if (joint > 0 && joint < count)
    {
        if (max(joint, count - joint) > UINT8_MAX)
            return false;
        send_record<c_client_to_server_request_unweld_drill_rods>(context.network.requests, rod.id,
                                                                  /*keeps_far_end*/ false, static_cast<uint8_t>(joint),
                                                                  static_cast<uint8_t>(count - joint));
        return true;
    }
    const c_env_drill_rod* const other =
        find_adjoining_rod(*context.scene.env_data, *rod.drill_rod, joint == 0 ? rod.drill_rod->p1 : rod.drill_rod->p2);
    if (!other)
        return false;
    const auto to_byte = [](uint32_t segments) { return static_cast<uint8_t>(min(segments, uint32_t{UINT8_MAX})); };
    send_record<c_client_to_server_request_weld_drill_rods>(context.network.requests, rod.transform, rod.id,
                                                            other->pseudo_id, to_byte(rod.drill_segments),
                                                            to_byte(other->segments));
    return true;
}
