#include "game/characters/way_ashore.h"

#include <cfloat>

#include "characters/character_actions.h"
#include "foundation/math/values.h"
#include "game/characters/following.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/objects/marker_objects.h"
#include "scene/scene.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/ladder.h"

namespace
{

struct c_way_up
{
    c_ladder_link ladder;
    mm_vec3d foot, top; // of the climber, in the world
    double length = DBL_MAX;
};

void offer_ladder(const c_scene_object_character& swimmer, const c_ladder_link& ladder, c_way_up& best)
{
    if (!ladder.segment || !ladder.segment->object)
        return;
    const c_scene_ladder_segment& segment = *ladder.segment;
    const mm_mat4d& frame = segment.object->transform;
    const mm_vec3d middle = frame * ((segment.start + segment.end) / 2);
    mm_vec3d up = mat4d_transform_vector(frame, vec3d_normalized(segment.end - segment.start)) * (segment.reach / 2);
    if (up.y < 0)
        up = -up;
    const mm_vec3d top = middle + up, foot = middle - up;
    constexpr double min_rise = 1; // meters above the water
    if (foot.y > swimmer.water_level || top.y < swimmer.water_level + min_rise ||
        get_level_distance(foot, swimmer.get_position()) > max_swim)
        return;
    const double length = get_level_distance(foot, swimmer.get_position()) +
                          vec3d_distance(top, find_chain_head(swimmer)->get_position());
    if (length < best.length)
        best = {ladder, {foot.x, swimmer.water_level, foot.z}, top, length};
}

// Finds the shortest way up to what the leader stands on.
c_way_up find_way_up(const c_scene& scene, const c_scene_object_character& swimmer)
{
    c_way_up best;
    const uint32_t vehicle_id = find_chain_head(swimmer)->get_support().vehicle_id;
    if (const c_scene_vehicle* const vehicle =
            vehicle_id != 0 ? scene.local_vehicles->find_vehicle(vehicle_id) : nullptr)
        vehicle->for_each_dynamic_component(
            [&](c_scene_vehicle_component_base& component)
            {
                if (const c_scene_vehicle_component_ladder* const ladder = component.as_ladder())
                    offer_ladder(swimmer, {ladder->segment, {}, make_vehicle_link(component)}, best);
            });
    else if (const c_scene_tile_definition* const tile =
                 scene.tiles->find_simulating_definition(swimmer.get_position()))
        for (const c_scene_object_ladder& ladder : tile->ladders)
            offer_ladder(swimmer, {ladder.segment, {ladder.object_index, true}, {}}, best);
    return best;
}

// Returns the level direction in which there is a floor at the ladder's top, or 0 if there is none.
mm_vec3 find_floor(mm_physics_scene& physics, const c_scene_object_character& swimmer, const mm_vec3d& top)
{
    constexpr int directions = 16;
    constexpr double reach = 1, max_drop = 1.5; // meters

    mm_vec3 sum;
    for (int i = 0; i < directions; ++i)
    {
        const float angle = static_cast<float>(i) * 2 * pi / directions;
        const mm_vec3 direction = {std::sin(angle), 0, std::cos(angle)};
        const mm_vec3d beside = top + vec3d_init_from_vec3(direction) * reach;
        mm_raycast_hit hit;
        if (!cast_character_ray(physics, swimmer, {top, beside}, hit) &&
            cast_character_ray(physics, swimmer, {beside, beside - mm_vec3d{0, max_drop, 0}}, hit))
            sum += direction;
    }
    return vec3_length(sum) > 0.1f ? vec3_normalized(sum) : mm_vec3();
}

} // namespace

void take_ladder_out_of_water(const c_character_context& context, c_scene_object_character& swimmer)
{
    constexpr float exit_velocity = 400; // as that of a player at a ladder's end

    const c_way_up way = find_way_up(context.scene, swimmer);
    if (!way.ladder.segment)
        return;
    mm_ring_queue<c_follow_waypoint>& path = swimmer.follow.waypoints;
    constexpr double corner = 4; // meters, to keep off the edge from which the swimmer has fallen
    double nearest = vec3d_distance(way.top, find_chain_head(swimmer)->get_position());
    for (const c_follow_waypoint& waypoint : path)
        nearest = min(nearest, vec3d_distance(waypoint.position, way.top));
    uint32_t next = path.size();
    while (next > 0 && vec3d_distance(path[next - 1].position, way.top) > nearest + corner)
        --next;
    next -= next > 0;
    while (next-- > 0)
        path.pop_front();

    const mm_mat4d& frame = way.ladder.segment->object->transform;
    const auto add = [&](c_follow_waypoint::e_type type, const mm_vec3d& position, const mm_vec3& velocity)
    {
        path.push_front({.type = type,
                         .local_position = mat4d_inverse_transform_point(frame, position),
                         .ladder = way.ladder,
                         .exit_velocity = velocity,
                         .position = position});
    };
    add(c_follow_waypoint::leave_ladder, way.top, find_floor(context.physics, swimmer, way.top) * exit_velocity);
    add(c_follow_waypoint::mount_ladder, way.foot, {});
    swimmer.follow.approach = true;
    swimmer.follow.stuck_ticks = 0;
}

mm_vec3d swim_around_obstacles(mm_physics_scene& physics, c_scene_object_character& swimmer, const mm_vec3d& target)
{
    constexpr double reach = 1; // meters
    constexpr int steps = 9;
    constexpr float step = pi / steps;

    int32_t& detour = swimmer.follow.detour;
    const mm_vec3d position = swimmer.get_position();
    const mm_vec3d offset = {target.x - position.x, 0, target.z - position.z};
    const auto try_heading = [&](int turn, mm_vec3d& point)
    {
        const mm_vec3 heading =
            vec3_rotate_y(vec3_init_from_vec3d(vec3d_normalized(offset)), static_cast<float>(turn) * step);
        point = position + vec3d_init_from_vec3(heading) * reach;
        mm_raycast_hit hit;
        return !cast_character_ray(physics, swimmer, {position, point}, hit);
    };
    mm_vec3d point;
    if (vec3d_length(offset) < reach || try_heading(0, point))
    {
        detour = 0;
        return target;
    }
    for (int turn = 1; turn <= steps; ++turn)
        for (const int side : {1, -1})
            if (detour != -side && try_heading(side * turn, point))
            {
                detour = side;
                return point;
            }
    detour = -detour; // a dead end
    return target;
}
