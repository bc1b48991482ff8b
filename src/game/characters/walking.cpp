#include "game/characters/walking.h"

#include "characters/character_actions.h"
#include "foundation/math/values.h"
#include "game/characters/following.h"
#include "game/characters/way_ashore.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

constexpr double probe_length = 0.6; // meters

mm_vec3d get_direction(float yaw)
{
    return {std::sin(yaw), 0, std::cos(yaw)};
}

float get_yaw_to_target(const c_scene_object_character& character)
{
    const mm_vec3d offset = character.walk.target - character.get_position();
    return static_cast<float>(std::atan2(offset.x, offset.z));
}

// Returns whether nothing higher than a step is in the way, and there is a floor behind it.
bool is_way_clear(mm_physics_scene& physics, const c_scene_object_character& character, float yaw, double length)
{
    constexpr float step = 0.45f, half_height = c_scene_object_character::half_height;
    constexpr double max_drop = 1; // meters
    const mm_vec3d way = get_direction(yaw) * length;
    const mm_vec3d middle = character.get_position() + mm_vec3d{0, step / 2, 0};
    const mm_vec3d reached =
        sweep_capsule(physics, c_scene_object_character::radius, 2 * half_height - step, middle, way,
                      [&](const mm_physics_scene_object& object) { return object.owner == &character.user_record; });
    const mm_vec3d ahead = character.get_position() + way;
    mm_raycast_hit floor;
    return vec3d_distance(reached, middle + way) < 0.01 &&
           cast_character_ray(physics, character, {ahead, ahead - mm_vec3d{0, half_height + max_drop, 0}}, floor);
}

constexpr int turn_count = 24; // in a full circle
constexpr float turn_step = 2 * pi / turn_count;

// Turns to the side on which the way around the obstacle deviates least from the direct one.
bool start_detour(mm_physics_scene& physics, c_scene_object_character& character)
{
    const float ahead = get_yaw_to_target(character);
    for (int turn = 1; turn <= turn_count / 2; ++turn)
        for (const int32_t side : {1, -1})
        {
            const float heading = ahead + static_cast<float>(turn * side) * turn_step;
            if (!is_way_clear(physics, character, heading, probe_length))
                continue;
            character.walk.detour = {.side = side, .heading = heading, .start = character.get_position()};
            return true;
        }
    return false;
}

// Returns false if there is no way around the obstacle.
bool continue_detour(mm_physics_scene& physics, c_scene_object_character& character, bool is_stuck)
{
    constexpr double departure = 2, arrival = 0.5; // meters
    constexpr double progress = 0.2, free_length = 1.5;
    c_walk_state& walk = character.walk;
    c_walk_state::c_detour& detour = walk.detour;

    const double from_start = get_level_distance(character.get_position(), detour.start);
    detour.has_left |= from_start > departure;
    if (detour.has_left && from_start < arrival) // it has walked around the whole obstacle
        return false;

    const double distance = get_level_distance(character.get_position(), walk.target);
    if (distance < get_level_distance(detour.start, walk.target) - progress &&
        is_way_clear(physics, character, get_yaw_to_target(character), min(distance, free_length)))
    {
        detour = {};
        return true;
    }
    // Keeps to the edge: tries the headings from that into the obstacle to that back.
    for (int turn = -turn_count / 4; turn < turn_count / 2 && !is_stuck; ++turn)
    {
        const float heading = detour.heading + static_cast<float>(turn * detour.side) * turn_step;
        if (is_way_clear(physics, character, heading, probe_length))
        {
            detour.heading = heading;
            return true;
        }
    }
    if (detour.has_turned_back)
        return false;
    detour.has_turned_back = true;
    detour.has_left = false;
    detour.side = -detour.side;
    detour.heading += pi;
    return true;
}

// Returns false if the character can't get any nearer.
bool walk_around_obstacles(mm_physics_scene& physics, c_scene_object_character& character)
{
    constexpr uint32_t probe_interval = 6, max_stuck_ticks = 20;
    constexpr float slowest = 0.3f;     // m/s
    constexpr double near_enough = 1.5; // meters; the obstacle may be around the target

    c_walk_state& walk = character.walk;
    const mm_vec3 velocity = character.velocity - character.ground_velocity;
    walk.stuck_ticks = character.is_grounded && std::hypot(velocity.x, velocity.z) < slowest ? walk.stuck_ticks + 1 : 0;
    const bool is_stuck = walk.stuck_ticks > max_stuck_ticks;
    if (is_stuck)
        walk.stuck_ticks = 0;
    if (walk.detour.side == 0)
        return !is_stuck || (get_level_distance(character.get_position(), walk.target) > near_enough &&
                             start_detour(physics, character));
    return (walk.ticks_left % probe_interval != 0 && !is_stuck) || continue_detour(physics, character, is_stuck);
}

} // namespace

void start_walk(c_scene_object_character& character, const mm_vec3d& target)
{
    constexpr double slowest = 0.5, longest = 1000; // meters per second and meters
    const double distance = min(vec3d_distance(character.get_position(), target), longest);
    character.walk = {.target = target,
                      .ticks_left = static_cast<uint32_t>((5 + distance / slowest) * ticks_per_second)};
}

void update_walk(const c_character_context& context, c_scene_object_character& character)
{
    constexpr double arrival = 0.5; // meters
    c_walk_state& walk = character.walk;
    if (walk.ticks_left == 0)
        return;
    --walk.ticks_left;
    if (character.action_state != e_character_action::free || character.record->pseudo_health <= 0 ||
        get_level_distance(walk.target, character.get_position()) < arrival)
        walk.ticks_left = 0;
    else if (character.is_swimming())
        character.set_move_target(/*sprint*/ false, swim_around_obstacles(context.physics, character, walk.target));
    else if (!walk_around_obstacles(context.physics, character))
        walk.ticks_left = 0;
    else
        character.set_move_target(/*sprint*/ false, walk.detour.side == 0 ? walk.target
                                                                          : character.get_position() +
                                                                                get_direction(walk.detour.heading));
}
