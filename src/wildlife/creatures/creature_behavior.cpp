// The state machine of a creature, and the steering that turns its decisions into physics.
#include <cfloat>

#include "foundation/math/random.h"
#include "network/events/character_events.h"
#include "network/events/wildlife_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_math.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void c_scene_object_creature::set_behaviour_mode(e_creature_mode mode)
{
    if (!g_is_server)
        return;
    if (mode == e_creature_mode::idle)
    {
        target_id = no_id;
        alert_level = 0;
    }
    else if (mode == e_creature_mode::alert)
        clamp(alert_level, 1, 2);
    else if (mode == e_creature_mode::attack)
        clamp(alert_level, 3, 10);
    previous_mode = behaviour_mode;
    behaviour_mode = mode;
    mode_counter = action_counter = waypoint_age = 0;
    waypoints.clear();
    is_state_changed = true;
}

void c_scene_object_creature::set_target_id(uint32_t target)
{
    is_state_changed |= target != target_id;
    target_id = target;
}

void c_scene_object_creature::play_alert_sound(mm_network_api& network, e_creature_sound kind)
{
    const size_t count = definition.get_sounds(kind).size();
    if (!g_is_server || count == 0 || sound_cooldown > 0)
        return;
    if (kind != e_creature_sound::idle)
        sound_cooldown = mm_rand() % 40 + 40;
    network.send_to_all<c_server_to_client_event_play_creature_sfx>(
        id, static_cast<uint8_t>(kind), static_cast<uint8_t>(static_cast<size_t>(mm_rand()) % count));
}

c_server_to_client_event_sync_creature_state c_scene_object_creature::get_state() const
{
    return make_event<c_server_to_client_event_sync_creature_state>(
        id, static_cast<int32_t>(behaviour_mode), static_cast<int32_t>(mode_counter), move_target, action_counter,
        random_state, target_id, static_cast<int32_t>(fetch_id));
}

void c_scene_object_creature::send_state(mm_network_api& network)
{
    network.send_to_remote_peers<c_server_to_client_event_sync_creature_state>(get_state());
    previous_mode = behaviour_mode;
    is_state_changed = false;
}

void c_scene_object_creature::apply_state(const c_server_to_client_event_sync_creature_state& state)
{
    if (behaviour_mode != e_creature_mode(state.mode))
        waypoints.clear();
    previous_mode = behaviour_mode = e_creature_mode(state.mode);
    mode_counter = static_cast<uint32_t>(state.mode_counter);
    move_target = state.move_target;
    action_counter = state.action_counter;
    random_state = state.random_state;
    target_id = state.target_id;
    fetch_id = static_cast<uint32_t>(state.fetch_id);
}

// One behavior step. Each mode's function returns the speed factor that the creature should move at.
class c_creature_behavior
{
public:
    c_creature_behavior(c_scene_object_creature& stepped, c_scene& world, mm_network_api& api)
        : creature(stepped), scene(world), physics(*world.physics), network(api)
    {
    }

    float decide();
    void steer(float factor);

private:
    using e_mode = e_creature_mode;
    using e_drive = c_scene_object_creature::e_drive;

    float idle();
    float wander();
    float go_to_point();
    float fetch();
    float follow();
    float bark();
    float panic();
    float alert();
    float attack();
    float drag_prey();
    void try_bite(const c_pseudo_object& prey);
    bool can_reach(const c_pseudo_object& prey) const;

    void walk(float factor);
    void swim(float factor);
    void accelerate(float factor);
    void set_drive(e_drive drive);

    bool is_calm() const { return creature.alert_level <= 0; }
    bool is_in_water() const { return creature.submersion > creature.swimming_submersion; }
    double get_distance_squared(const mm_vec3d& point) const
    {
        return vec3d_distance_squared(creature.get_position(), point);
    }
    double get_level_distance_squared() const
    {
        return get_distance_squared({creature.move_target.x, creature.get_position().y, creature.move_target.z});
    }
    float draw() { return random_lcg_range_f32(creature.random_state, 0, 1); }
    // Picks a random point ahead: up to `side` meters to either side, and `min_ahead` plus up to `depth` meters away.
    void pick_point_ahead(float side, float min_ahead, float depth)
    {
        const float ahead = min_ahead + draw() * depth;
        creature.move_target = creature.transform * mm_vec3d{(draw() * 2 - 1) * side, 0, -ahead};
    }
    // Returns whether the creature can walk there. One that swims can't climb a quay. One on a beach stays out of the
    // waves' reach, or at least doesn't go further down.
    bool is_dry(const mm_vec3d& point) const
    {
        constexpr double reach = 20, wading_depth = 0.2, beach_height = 0.6; // meters
        constexpr double wave_height = 0.3, storm_wave_height = 1, unevenness = 0.05;
        const double water = creature.water_level, top = max(creature.get_position().y, water) + reach;
        const double own_ground = creature.get_position().y - creature.get_foot_drop() - creature.get_radius();
        const double lowest = is_in_water()
                                  ? water - wading_depth
                                  : clamped(own_ground - unevenness, water + wave_height, water + storm_wave_height);
        mm_vec3d ground;
        mm_physics_scene_object* object = nullptr;
        return physics.raycast_closest({{point.x, top, point.z}, {point.x, lowest, point.z}}, ground, object) &&
               (!is_in_water() || ground.y < water + beach_height);
    }
    void pick_dry_point();
    bool is_way_clear(const mm_vec3& direction, bool avoids_water) const;
    void avoid_obstacles();
    const c_pseudo_object* find_live(uint32_t id) const
    {
        const c_pseudo_object* const object = scene.dynamics->find_object(id);
        return object && object->live ? object : nullptr;
    }
    const c_pseudo_object* find_target_character() const
    {
        const c_pseudo_object* const target = find_live(creature.target_id);
        return target && target->live->character ? target : nullptr;
    }

    c_scene_object_creature& creature;
    c_scene& scene;
    mm_physics_scene& physics;
    mm_network_api& network;
};

// ---- Modes ----

static constexpr float creature_walk_factor = 0.2f;

float c_creature_behavior::decide()
{
    switch (creature.behaviour_mode)
    {
    case e_mode::wander:
        return wander();
    case e_mode::go_to_point:
        return go_to_point();
    case e_mode::fetch:
        return fetch();
    case e_mode::follow:
        return follow();
    case e_mode::bark:
        return bark();
    case e_mode::flee:
        if (creature.mode_counter > 300)
            creature.set_behaviour_mode(e_mode::wander);
        return 1;
    case e_mode::panic:
        return panic();
    case e_mode::petted:
        if (creature.mode_counter > 150)
            creature.set_behaviour_mode(e_mode::idle);
        creature.move_target = creature.get_position();
        return 0;
    case e_mode::alert:
        return alert();
    case e_mode::attack:
        return attack();
    default:
        return idle();
    }
}

float c_creature_behavior::idle()
{
    if (!is_calm())
    {
        creature.set_behaviour_mode(e_mode::alert);
        return 0;
    }
    creature.move_target = creature.get_position();
    if (creature.mode_counter > 600)
        creature.set_behaviour_mode(e_mode::wander);
    return 0;
}

// Picks a point ahead, or in another direction if there is water, so that land animals stay on their island or deck.
// One that swims looks for the shore.
void c_creature_behavior::pick_dry_point()
{
    constexpr int32_t max_attempts = 12;
    pick_point_ahead(10, 5, 5);
    const mm_vec3d ahead = creature.move_target, &position = creature.get_position();
    for (int32_t attempt = 1; attempt <= max_attempts && !is_dry(creature.move_target); ++attempt)
    {
        const double angle = draw() * 2 * pi_f64, distance = is_in_water() ? 10 * attempt : 5 + draw() * 5;
        creature.move_target = position + mm_vec3d{std::sin(angle) * distance, 0, std::cos(angle) * distance};
    }
    if (!is_dry(creature.move_target))
        creature.move_target = is_in_water() ? ahead : position;
}

float c_creature_behavior::wander()
{
    if (!is_calm())
    {
        creature.set_behaviour_mode(e_mode::alert);
        return 0;
    }
    if (++creature.action_counter > 300 && g_is_server)
    {
        creature.action_counter = 0;
        const bool is_swimmer = creature.has_flag(creature_is_swimmer);
        if (is_swimmer && is_in_water())
            pick_point_ahead(10, 5, 15);
        else if (draw() < 0.6f)
            is_swimmer ? pick_point_ahead(10, 5, 5) : pick_dry_point();
        creature.is_state_changed = true;
    }
    if (get_level_distance_squared() <= 1)
        return 0;
    return is_in_water() ? 1 : creature_walk_factor;
}

float c_creature_behavior::go_to_point()
{
    const double distance_squared = get_level_distance_squared();
    if (distance_squared < 3 * 3)
    {
        creature.set_behaviour_mode(e_mode::idle);
        return 0;
    }
    if (creature.alert_level >= creature.distracting_alert_level)
        creature.set_behaviour_mode(e_mode::alert);
    return distance_squared < 5 * 5 ? creature_walk_factor : 1;
}

float c_creature_behavior::fetch()
{
    bool is_done = creature.mode_counter > 900;
    float factor = 0;
    const c_pseudo_object* const object = find_live(creature.fetch_id);
    if (creature.has_flag(creature_fetches) && object && object->live->movable && !creature.held_object)
    {
        creature.move_target = object->get_position();
        is_done |= object->live->movable->carrier != nullptr;
        factor = get_distance_squared(creature.move_target) < 2 * 2 ? creature_walk_factor : 1;
    }
    if (is_done)
        creature.set_behaviour_mode(creature.target_id == creature.no_id ? e_mode::idle : e_mode::follow);
    return factor;
}

float c_creature_behavior::follow()
{
    const c_pseudo_object* const leader = find_target_character();
    if (!leader)
        return 0;
    mm_ring_queue<c_creature_waypoint>& path = creature.waypoints;
    ++creature.waypoint_age;
    // Take a shortcut where the path passes close by again, but never skip a jump.
    for (uint32_t i = 0; i < path.size() && !path[i].is_jump; ++i)
    {
        if (get_distance_squared(path[i].position) >= 2)
            continue;
        for (; i > 0; --i)
            path.pop_front();
        creature.waypoint_age = 0;
        break;
    }
    if (!path.empty())
    {
        creature.move_target = path.front().position;
        if (get_distance_squared(creature.move_target) < 3)
        {
            if (path.pop_front().is_jump && creature.ground_contact && g_is_server)
            {
                const mm_vec3 leap = creature.body->linear_velocity + mm_vec3{0, 4, 0};
                physics.set_linear_velocity(creature.body, leap);
                for (mm_physics_scene_object_sphere* const foot : creature.feet)
                    physics.set_linear_velocity(foot, leap);
            }
            creature.waypoint_age = 0;
        }
    }
    if (path.empty())
        creature.move_target = leader->get_position();
    else if (creature.waypoint_age > 300)
        creature.set_behaviour_mode(e_mode::idle);
    const double distance_squared = get_distance_squared(leader->get_position());
    return distance_squared < 2 ? 0 : distance_squared < 16 ? 0.25f : 1;
}

float c_creature_behavior::bark()
{
    constexpr uint32_t turning_ticks = 80, total_ticks = 130;
    const c_pseudo_object* const target = find_target_character();
    if (!target || creature.mode_counter >= total_ticks)
        creature.set_behaviour_mode(e_mode::idle);
    else if (creature.mode_counter < turning_ticks)
    {
        creature.move_target = target->get_position();
        return 0.1f;
    }
    else if (creature.mode_counter % 30 == 0)
        creature.play_alert_sound(network);
    return 0;
}

float c_creature_behavior::panic()
{
    if (g_is_server && (creature.mode_counter == 0 || random_lcg_next(creature.random_state) % 61 == 0))
    {
        pick_point_ahead(100, 50, 25);
        creature.is_state_changed = true;
    }
    if (creature.mode_counter > 600)
        creature.set_behaviour_mode(e_mode::wander);
    return 1;
}

float c_creature_behavior::alert()
{
    if (creature.alert_level >= 3)
    {
        creature.set_behaviour_mode(e_mode::attack);
        creature.play_alert_sound(network);
        creature.alert_level = 10;
    }
    else if (creature.mode_counter > 600 && is_calm())
        creature.set_behaviour_mode(e_mode::idle);
    return get_level_distance_squared() < 2 * 2 ? 0 : creature_walk_factor;
}

float c_creature_behavior::attack()
{
    constexpr uint32_t recovery_ticks = 60; // after each bite
    const c_pseudo_object* prey = find_live(creature.target_id);
    if (prey && !prey->live->character && !prey->live->creature)
        prey = nullptr;
    if (prey)
        creature.move_target = prey->get_position();
    const bool has_recovered = creature.action_counter++ > recovery_ticks;
    float factor = has_recovered ? 1.3f : creature_walk_factor;
    if (creature.has_flag(creature_drags_prey) && creature.held_object)
    {
        const float drag_factor = drag_prey();
        if (!is_in_water())
            factor = drag_factor;
    }
    else if (prey && creature.action_counter > recovery_ticks && get_distance_squared(creature.move_target) < 5 * 5)
        try_bite(*prey);
    if (creature.behaviour_mode == e_mode::attack && creature.alert_level < 3)
        creature.set_behaviour_mode(e_mode::alert);
    return factor;
}

float c_creature_behavior::drag_prey()
{
    if (g_is_server && creature.action_counter % 30 == 0)
        network.send_to_all<c_server_to_client_event_damage_character>(creature.target_id, 5.0f, false, false, false,
                                                                       mm_vec3(), mm_vec3{0, 1, 0});
    if (creature.action_counter >= 300)
        creature.set_behaviour_mode(e_mode::idle); // the next step releases the prey
    return -0.15f;
}

bool c_creature_behavior::can_reach(const c_pseudo_object& prey) const
{
    mm_mat4d mouth = creature.get_transform();
    if (creature.definition.capsule_axis == c_creature_definition::axis_z)
        mouth = mouth * mat4d_init_from_mat4(creature.head_matrix);
    const mm_vec3d& origin = mat4d_get_translation(mouth);
    if (vec3_dot(get_offset(origin, creature.move_target), get_axis(mouth, 2)) >= 0)
        return false;
    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all({origin, creature.move_target}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        if (hit.object && hit.object->owner && hit.object->owner->object_id == prey.id)
            return hit.distance_squared < creature.scale * creature.scale;
    }
    return false;
}

void c_creature_behavior::try_bite(const c_pseudo_object& prey)
{
    if (!can_reach(prey))
        return;
    creature.action_counter = 0;
    if (!g_is_server)
        return;
    if (prey.live->character && creature.has_flag(creature_drags_prey))
        network.send_to_all<c_server_to_client_event_set_animal_dragging>(creature.id, prey.id, true);
    else
    {
        const mm_vec3 offset = get_offset(creature.get_position(), creature.move_target);
        physics.set_impulse(prey.live->get_body(), vec3_normalized(offset) * 10000, -offset, true);
        network.send_to_all<c_server_to_client_event_damage_character>(prey.id, creature.definition.health * 25, false,
                                                                       false, false, mm_vec3(), mm_vec3{0, 1, 0});
    }
    creature.play_alert_sound(network);
}

// ---- Steering. A client computes only the speed, which drives the animation ----

void c_creature_behavior::accelerate(float factor)
{
    creature.speed += clamped(creature.definition.speed * factor - creature.speed, -0.05f, 0.05f);
}

void c_creature_behavior::set_drive(e_drive drive)
{
    if (std::exchange(creature.drive, drive) == drive)
        return;
    // On land only yaw responds to contacts, which keeps the body upright. Nearly locked feet hold it in place.
    physics.set_angular_factor_axes(creature.body, drive == e_drive::swimming ? mm_vec3{1, 1, 1} : mm_vec3{0, 1, 0});
    for (mm_physics_scene_object_sphere* const foot : creature.feet)
        physics.set_angular_factor(drive == e_drive::rolling ? 1 : 0.0001f, foot);
}

// Looks a few steps ahead for water. A vehicle is only in the way when the creature would push it; a ramp isn't.
bool c_creature_behavior::is_way_clear(const mm_vec3& direction, bool avoids_water) const
{
    const float look_ahead = 2 + 2 * creature.speed; // meters
    const float radius = creature.get_radius();
    const float nose = radius + 0.5f * creature.definition.capsule_length * creature.scale;
    if (avoids_water && !is_dry(creature.get_position() + vec3d_init_from_vec3(direction * (nose + look_ahead))))
        return false;
    const mm_vec3d reach = vec3d_init_from_vec3(direction * (nose + radius));
    const auto is_vehicle = [](const mm_raycast_hit& hit)
    { return hit.object && hit.object->owner && hit.object->owner->kind == e_physics_user::vehicle_body; };
    const float drop = creature.get_foot_drop();
    for (const mm_vec2& offset : {mm_vec2{0, 0}, {-radius, -drop}, {0, -drop}, {radius, -drop}})
    {
        const mm_vec3d start =
            creature.get_position() + mm_vec3d{direction.z * offset.x, offset.y, -direction.x * offset.x};
        mm_ring_queue<mm_raycast_hit> hits;
        if (physics.raycast_all_solid({start, start + reach}, hits) && std::ranges::any_of(hits, is_vehicle))
            return false;
    }
    return true;
}

// Finds the clear way that deviates least from the direct one. Without any, the creature stays where it is. One that
// hunts, fetches or follows somebody goes straight on.
void c_creature_behavior::avoid_obstacles()
{
    constexpr uint32_t period = 8, detour_period = 128; // ticks
    const e_mode mode = creature.behaviour_mode;
    const bool roams = mode == e_mode::wander || mode == e_mode::flee || mode == e_mode::panic;
    if (!roams && mode != e_mode::go_to_point)
    {
        creature.detour = 0;
        creature.is_blocked = false;
        return;
    }
    const uint32_t time = creature.owner.time_alive + creature.id;
    if (time % period != 0)
        return;
    const mm_vec3 ahead = get_level_direction(get_offset(creature.get_position(), creature.move_target));
    const auto is_clear = [&](float turn)
    { return is_way_clear(turn_level(ahead, turn), roams && !creature.has_flag(creature_is_swimmer)); };
    if (creature.detour != 0 && time % detour_period != 0 && is_clear(creature.detour))
        return;
    const float step = creature.detour < 0 ? -pi / 4 : pi / 4; // it first tries the side of the last detour
    for (const float steps : {0, 1, -1, 2, -2, 3, -3, 4})
    {
        creature.detour = steps * step;
        creature.is_blocked = !is_clear(creature.detour);
        if (!creature.is_blocked)
            return;
    }
}

void c_creature_behavior::walk(float factor)
{
    if (g_is_server && factor > 0)
        avoid_obstacles();
    const mm_vec3 to_target = turn_level(get_offset(creature.get_position(), creature.move_target), creature.detour);
    const mm_vec3 forward = get_level_direction(-get_axis(creature.transform, 2));
    const bool has_direction =
        !creature.is_blocked && to_target.x * to_target.x + to_target.z * to_target.z > FLT_EPSILON;
    const float error = has_direction ? get_level_angle(forward, to_target) : 0;
    accelerate(has_direction ? factor * (1 - 0.9f * min(1.75f * std::abs(error) / pi, 1.0f)) : 0);
    if (!g_is_server)
        return;

    const mm_vec3 up = get_axis(creature.transform, 1);
    const float yaw_rate = clamped(8 * error, -c_creature_definition::turn_rate, c_creature_definition::turn_rate);
    const mm_vec3 steering = up * yaw_rate + vec3_cross(up, {0, 1, 0}) * 5;
    const bool is_rolling = creature.speed > 0.001f;
    const bool was_standing = creature.drive == e_drive::standing;
    set_drive(is_rolling ? e_drive::rolling : e_drive::standing);
    // Leave a creature at rest alone, so that its bodies can sleep.
    if (was_standing && creature.speed == 0 && vec3_length_squared(steering) < 1e-4f &&
        vec3_length_squared(creature.body->angular_velocity) < 1e-4f)
        return;
    physics.set_angular_velocity(creature.body, steering);
    physics.set_activate(creature.body);
    for (mm_physics_scene_object_sphere* const foot : creature.feet)
        physics.set_angular_velocity(foot, mm_vec3{forward.z, 0, -forward.x} * (20 * creature.speed));
}

void c_creature_behavior::swim(float factor)
{
    const bool is_swimmer = creature.has_flag(creature_is_swimmer);
    creature.move_target.y = is_swimmer ? creature.water_level - 5 : creature.get_position().y;
    accelerate(factor);
    if (!g_is_server)
        return;

    const mm_vec3 side = get_axis(creature.transform, 0), up = get_axis(creature.transform, 1);
    const mm_vec3 forward = -get_axis(creature.transform, 2);
    const mm_vec3 to_target = get_offset(creature.get_position(), creature.move_target);
    mm_vec3 steering = forward * (3 * std::atan2(side.y, up.y)); // levels the roll
    if (vec3_length_squared(to_target) > FLT_EPSILON)
    {
        // Aim upstream of the target to cancel the sideways drift.
        const mm_vec3 aim =
            to_target - side * (0.5f * min(vec3_length(to_target), 1.0f) * vec3_dot(creature.velocity, side));
        const float ahead = vec3_dot(aim, forward), across = vec3_dot(aim, side);
        steering += up * (3 * std::atan2(-across, ahead)) +
                    side * (3 * std::atan2(vec3_dot(aim, up), std::hypot(ahead, across)));
    }
    set_drive(e_drive::swimming);
    const mm_vec3 thrust = is_swimmer ? forward * 6 : mm_vec3{forward.x, 0, forward.z} * 3;
    physics.set_impulse(creature.body, thrust * (creature.speed * creature.scale * ticks_per_second), {}, true);
    physics.set_angular_velocity(creature.body, steering);
    for (mm_physics_scene_object_sphere* const foot : creature.feet)
        physics.set_angular_velocity(foot, {});
}

void c_creature_behavior::steer(float factor)
{
    ++creature.mode_counter;
    if (is_in_water())
        swim(factor);
    else
        walk(factor);
}

void c_scene_object_creature::behaviour_step(c_scene& scene, mm_network_api& network)
{
    if (g_is_server && behaviour_mode != e_creature_mode::attack && held_object && held_object->as_character())
        network.send_to_all<c_server_to_client_event_set_animal_dragging>(id, 0u, false);
    clamp(alert_level, 0, 10);
    const bool is_agitated = behaviour_mode == e_creature_mode::flee || behaviour_mode == e_creature_mode::panic;
    if (carrier || seat)
        speed = 0;
    else
    {
        c_creature_behavior behavior(*this, scene, network);
        behavior.steer(behavior.decide());
    }
    if (!g_is_server)
        return;
    const int32_t ambient_period = is_agitated ? 100 : 300;
    if (random_lcg_next(random_state) % (ambient_period + 1) == 0)
        play_alert_sound(network, e_creature_sound::idle);
    if (is_state_changed)
        send_state(network);
}
