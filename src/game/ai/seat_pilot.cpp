#include "game/ai/seat_pilot.h"

#include "characters/character.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "game/events/event_handlers.h"
#include "network/events/character_control_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/camera.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// Computes one tick of a seat's inputs.
class c_seat_pilot
{
public:
    c_seat_pilot(c_scene& world, c_scene_object_character& pilot, const mm_physics_scene_object& main_body,
                 bool records_debug_lines)
        : scene(world),
          character(pilot),
          ai(pilot.record->ai),
          seat(*pilot.seat),
          vehicle(*seat.body->vehicle),
          body(main_body),
          position(vehicle.transform.columns[3].xyz),
          is_debugging(records_debug_lines)
    {
    }

    void decide();
    void write_seat(mm_network_api& network);

private:
    enum e_axis : uint32_t
    {
        roll,  // a ship's steering, a turret's yaw
        pitch, // a ship's throttle
        yaw,
        lift // a plane's throttle
    };
    enum e_attack_phase : int32_t
    {
        run_out,
        approach,
        attack_run
    };
    static constexpr uint32_t probe_delay = 300; // ticks after the vehicle was built
    static constexpr mm_vec3d ahead = {0, 0, 1}, ahead_and_below = {0, -0.5, 1};

    static float limit(float value, float extent) { return clamped(finite_or_zero(value), -extent, extent); }
    static float get_elevation(double height) { return std::asin(limit(static_cast<float>(height), 1)); }
    static float get_angle(double side, double forward)
    {
        return side == 0 && forward == 0 ? pi / 2 : static_cast<float>(std::atan2(side, forward));
    }
    static mm_vec2 get_level_direction(const mm_vec3d& direction)
    {
        mm_vec2 level = vec3_get_xz(vec3_init_from_vec3d(direction));
        return vec2_normalize(level);
    }

    mm_vec3 get_body_axis(uint32_t axis) const { return vec3_init_from_vec3d(body.transform.columns[axis].xyz); }
    float get_heading_error() const { return get_ai_heading_error(ai.target_position, vehicle.transform); }
    float get_cruise_throttle() const { return (60 - vec3_dot(body.linear_velocity, get_body_axis(2))) * 0.1f + 0.5f; }
    mm_vec3d to_vehicle_axes(const mm_vec3d& direction) const;
    const c_scene_object_character* find_target_character() const;
    const c_vehicle_record* find_target_vehicle() const;
    void add_debug_line(const mm_vec3d& to, uint32_t color);

    bool is_own(const mm_physics_scene_object* object) const;
    bool is_passenger(const mm_physics_scene_object* object) const;
    std::vector<mm_raycast_hit> find_obstacles(const mm_vec3d& direction, double length);
    std::vector<mm_raycast_hit> probe(const mm_vec3d& direction, double length);
    float brake_for_obstacles(float throttle, const mm_vec3d& direction);
    float get_collective(double target_height);

    void steer_ship();
    void fly_helicopter();
    void hover();
    void fly_plane(const mm_vec3d& destination);
    mm_vec3d advance_attack(bool is_plane);
    mm_vec3d get_line_of_fire(const mm_vec3d& target) const;
    void attack(bool is_plane);
    void dive(float yaw_error, float pitch_error);
    void operate_turret();
    void aim_at(const c_scene_vehicle_component_base& aimed, const mm_vec3d& target, const mm_vec3& velocity);
    std::array<bool, 2> find_speed_driven_axes(const c_scene_vehicle_component_base& aimed) const;
    bool would_hit_own_vehicle(const c_scene_vehicle_component_weapon& gun, double distance) const;

    c_scene& scene;
    c_scene_object_character& character;
    c_character_ai& ai;
    c_scene_vehicle_component_seat& seat;
    const c_scene_vehicle& vehicle;
    const mm_physics_scene_object& body;
    const mm_vec3d position;
    const bool is_debugging;

    float axes[4] = {};
    mm_vec2 previous_aim_error;
    bool trigger = false;
    bool is_driving = false; // button 1
    bool is_idle = false;    // button 2
};

mm_vec3d c_seat_pilot::to_vehicle_axes(const mm_vec3d& direction) const
{
    const mm_vec4d* const columns = vehicle.transform.columns;
    return {vec3d_dot(columns[0].xyz, direction), vec3d_dot(columns[1].xyz, direction),
            vec3d_dot(columns[2].xyz, direction)};
}

const c_scene_object_character* c_seat_pilot::find_target_character() const
{
    return ai.target_character_id == -1 ? nullptr
                                        : scene.dynamics->find_character(static_cast<uint32_t>(ai.target_character_id));
}

const c_vehicle_record* c_seat_pilot::find_target_vehicle() const
{
    return ai.target_vehicle_id == -1 ? nullptr
                                      : scene.vehicles->find_record(static_cast<uint32_t>(ai.target_vehicle_id));
}

void c_seat_pilot::add_debug_line(const mm_vec3d& to, uint32_t color)
{
    if (is_debugging)
        character.debug_lines.push_back({position, to, color});
}

// Returns whether the object belongs to any of the vehicle's bodies.
bool c_seat_pilot::is_own(const mm_physics_scene_object* object) const
{
    const c_physics_user_record* const owner = object ? object->owner : nullptr;
    return owner && (owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component) &&
           owner->id == vehicle.vehicle_id;
}

// Returns whether the object is somebody aboard the vehicle who isn't the target.
bool c_seat_pilot::is_passenger(const mm_physics_scene_object* object) const
{
    const c_physics_user_record* const owner = object ? object->owner : nullptr;
    const bool is_character = owner && owner->kind == e_physics_user::character;
    const c_scene_object_character* const found = is_character ? scene.dynamics->find_character(owner->id) : nullptr;
    return found && found != find_target_character() && found->get_support().vehicle_id == vehicle.vehicle_id;
}

// Returns the obstacles along a direction in vehicle space. Characters and the vehicle itself don't count.
std::vector<mm_raycast_hit> c_seat_pilot::find_obstacles(const mm_vec3d& direction, double length)
{
    std::vector<mm_raycast_hit> obstacles;
    const mm_vec3d end = position + mat4d_transform_vector(vehicle.transform, direction) * length;
    add_debug_line(end, 0xffffffff);
    mm_ring_queue<mm_raycast_hit> hits;
    scene.physics->raycast_all({position, end}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
        const bool is_character = owner && owner->kind == e_physics_user::character;
        if (!is_character && !is_own(hit.object))
            obstacles.push_back(hit);
    }
    return obstacles;
}

std::vector<mm_raycast_hit> c_seat_pilot::probe(const mm_vec3d& direction, double length)
{
    return vehicle.update_count > probe_delay ? find_obstacles(direction, length) : std::vector<mm_raycast_hit>();
}

// Limits the throttle to 1 for an obstacle at 100 m, 0 at 58 m and -0.5 at 0 m.
float c_seat_pilot::brake_for_obstacles(float throttle, const mm_vec3d& direction)
{
    for (const mm_raycast_hit& hit : probe(direction, 100))
        throttle = min(throttle, hit.distance_squared / 10000 * 1.5f - 0.5f);
    return throttle;
}

// Climbs over the ground ahead, and makes up for the lift that forward flight costs.
float c_seat_pilot::get_collective(double target_height)
{
    double climb = target_height - position.y;
    for (const mm_raycast_hit& hit : probe(ahead_and_below, 150))
        climb = max(climb, hit.point.y + 20);
    return static_cast<float>(climb / 50) + std::abs(axes[pitch]);
}

void c_seat_pilot::steer_ship()
{
    constexpr double arrival_distance = 100;
    if (vec3d_distance(position, ai.target_position) < arrival_distance)
    {
        ai.state = 0;
        return;
    }
    is_driving = true;
    const float throttle = brake_for_obstacles(brake_for_obstacles(1, ahead), {0, -0.1, 1});
    axes[roll] = throttle < 0 ? 0 : get_heading_error();
    axes[pitch] = throttle < 0 ? -1 : throttle;
}

void c_seat_pilot::fly_helicopter()
{
    is_driving = true;
    const auto distance = static_cast<float>(vec3d_distance(position, ai.target_position));
    axes[pitch] = limit(brake_for_obstacles(distance / 300, ahead), 0.75f);
    axes[yaw] = 0.25f * get_heading_error();
    axes[lift] = get_collective(ai.target_position.y);
}

void c_seat_pilot::hover()
{
    is_driving = true;
    const mm_vec3d offset = ai.target_position - position;
    const double distance = vec3d_length(offset);
    const mm_vec3d wanted_velocity = vec3d_normalized(offset) * clamped(0.5 * distance, 0.0, 5.0);
    const mm_vec3 error =
        vec3_init_from_vec3d(to_vehicle_axes(wanted_velocity - vec3d_init_from_vec3(body.linear_velocity)));
    axes[roll] = 0.2f * error.x;
    axes[pitch] = 0.2f * error.z;
    axes[yaw] = distance > 20 ? 0.1f * get_heading_error() : 0;
    axes[lift] = 0.2f * error.y;
}

// Turns only at a safe height, so that it takes off straight ahead.
void c_seat_pilot::fly_plane(const mm_vec3d& destination)
{
    constexpr double safe_height = 20, lowest_cruise = 60;
    is_driving = true;
    const bool is_low = position.y < safe_height || !find_obstacles({0, -1, 0}, safe_height).empty();
    const mm_vec3 forward = get_body_axis(2), left = -get_body_axis(0);
    const float turn = is_low ? 0 : get_ai_heading_error(destination, vehicle.transform);
    const double height = max(destination.y, lowest_cruise);
    const float climb = is_low ? 100 : limit(static_cast<float>(height - position.y), 100);
    axes[roll] = limit(1.5f * turn, 1.4f) - get_elevation(left.y) + vec3_dot(body.angular_velocity, forward);
    axes[pitch] = probe(ahead_and_below, 100).empty()
                      ? get_elevation(forward.y) + vec3_dot(body.angular_velocity, left) - climb * 0.004f
                      : -1;
    axes[yaw] = limit(turn, 0.5f);
    axes[lift] = get_cruise_throttle();
}

// Advances the cycle of flying away, approaching and attacking. Returns the point to fly towards.
mm_vec3d c_seat_pilot::advance_attack(bool is_plane)
{
    constexpr double run_out_distance = 1000, attack_distance = 500, end_distance = 30;
    const double turn_time = is_plane ? 6 : 0; // seconds until a turn takes effect
    const double approach_height = is_plane ? 250 : 100;

    mm_vec3d target = ai.target_position;
    if (const c_scene_object_character* const victim = find_target_character())
        target = victim->get_position();
    if (const c_vehicle_record* const record = find_target_vehicle())
        target = record->get_position();
    const mm_vec3d& center = body.transform.columns[3].xyz;
    const double distance = vec3d_distance(position, target);
    const mm_vec3d velocity = vec3d_init_from_vec3(body.linear_velocity);
    const auto get_level_distance = [&](const mm_vec3d& from)
    { return std::hypot(target.x - from.x, target.z - from.z); };
    const double level_distance = get_level_distance(center);
    const bool is_ahead = to_vehicle_axes(target - position).z > 0;

    if (ai.attack_phase == run_out)
    {
        if (ai.run_out_direction == mm_vec2())
        {
            const double angle = random_range_f32(-pi / 2, pi / 2);
            const mm_vec3d& forward = vehicle.transform.columns[2].xyz;
            ai.run_out_direction = get_level_direction({std::cos(angle) * forward.x + std::sin(angle) * forward.z, 0,
                                                        std::cos(angle) * forward.z - std::sin(angle) * forward.x});
        }
        if (get_level_distance(center + velocity * turn_time) >= run_out_distance)
        {
            ai.attack_phase = approach;
            ai.run_out_direction = {};
        }
        target += mm_vec3d{ai.run_out_direction.x, 0, ai.run_out_direction.y} * run_out_distance;
        target.y = max(target.y, is_plane ? approach_height : 150.0);
    }
    else if (ai.attack_phase == approach)
    {
        target.y = max(target.y, approach_height);
        if (level_distance < attack_distance)
            ai.attack_phase = is_ahead ? attack_run : run_out;
    }
    else
    {
        // A plane pulls out of its dive with half of the gravity. Far from the target, it may be low, since its dive is
        // shallow: it has just taken off, or hasn't climbed back yet.
        constexpr double close_distance = 200;
        const double sink = min(velocity.y, 0.0);
        const double lowest = center.y - (is_plane ? sink * sink / 10 : -3 * velocity.y);
        const double least_height = !is_plane ? 30 : distance > close_distance ? 40 : 100;
        if (lowest < least_height || (is_plane ? distance : level_distance) <= end_distance || !is_ahead)
            ai.attack_phase = run_out;
    }
    return target;
}

// Returns the point to aim at, since rounds keep the plane's own velocity and drop on their way.
mm_vec3d c_seat_pilot::get_line_of_fire(const mm_vec3d& target) const
{
    constexpr double initial_speed = 550, average_speed = 400, gravity = 30;
    const double distance = vec3d_distance(position, target), time = distance / average_speed;
    return target - vec3d_init_from_vec3(body.linear_velocity) * (distance / initial_speed) +
           mm_vec3d{0, gravity / 2 * time * time, 0};
}

void c_seat_pilot::attack(bool is_plane)
{
    is_driving = true;
    const mm_vec3d destination = advance_attack(is_plane);
    const bool is_attacking = ai.attack_phase == attack_run;
    const mm_vec3d aim_point = is_plane && is_attacking ? get_line_of_fire(destination) : destination;
    const mm_vec3d local = to_vehicle_axes(aim_point - position);
    const float roll_angle = get_angle(local.x, local.y);
    const float yaw_angle = get_angle(local.x, local.z);
    const float pitch_angle = get_angle(local.y, local.z);
    const float alignment = vec3_dot(get_body_axis(2), vec3_init_from_vec3d(vec3d_normalized(aim_point - position)));
    trigger = is_attacking && alignment > (is_plane ? 0.998f : 0.97f);

    if (is_plane && is_attacking)
        dive(yaw_angle, pitch_angle);
    else if (is_plane)
        fly_plane(destination);
    else
    {
        // In the attack run it tilts and sinks until its nose points at the target.
        const float nose_down = is_attacking ? -10 * pitch_angle : 0;
        axes[roll] = yaw_angle;
        axes[pitch] = brake_for_obstacles(limit(0.75f + nose_down, 1), ahead);
        axes[yaw] = 5 * yaw_angle;
        axes[lift] = get_collective(aim_point.y);
        if (is_attacking && probe(ahead_and_below, 150).empty())
            axes[lift] = static_cast<float>(local.y / 10);
    }

    constexpr double indicator_length = 5; // meters per radian
    add_debug_line(aim_point, is_attacking ? 0xff0000ff : ai.attack_phase == approach ? 0xff00ffff : 0xff808080);
    add_debug_line(vehicle.transform * mm_vec3d{roll_angle * indicator_length, 0, 0}, 0xff00ff00);
    add_debug_line(vehicle.transform * mm_vec3d{0, pitch_angle * indicator_length, 0}, 0xff00ffff);
    add_debug_line(vehicle.transform * mm_vec3d{yaw_angle * indicator_length, 0, indicator_length}, 0xffff00ff);
}

// Points a plane's nose. The sum of the small errors makes up for wind, and for a plane that is out of trim.
void c_seat_pilot::dive(float yaw_error, float pitch_error)
{
    constexpr float small_error = 0.15f, yaw_rate = 0.1f, pitch_rate = 0.03f; // radians, and shares per tick
    const auto add_error = [](float& sum, float error, float rate, float extent)
    { sum = std::abs(error) < small_error ? limit(sum + rate * error, extent) : 0; };
    add_error(ai.aim_error.x, yaw_error, yaw_rate, 1);
    add_error(ai.aim_error.y, pitch_error, pitch_rate, 0.5f);

    const mm_vec3d up = to_vehicle_axes({0, 1, 0});
    axes[roll] = get_angle(up.x, up.y) + limit(30 * yaw_error, 0.5f);
    axes[pitch] = probe(ahead_and_below, 100).empty() ? -1.5f * pitch_error - ai.aim_error.y : -1;
    axes[yaw] = 8 * yaw_error + ai.aim_error.x;
    axes[lift] = get_cruise_throttle();
}

// Returns whether the component's yaw and its pitch are driven by a hinge whose input sets a speed and not an angle.
std::array<bool, 2> c_seat_pilot::find_speed_driven_axes(const c_scene_vehicle_component_base& aimed) const
{
    std::array<bool, 2> found = {};
    const c_scene_vehicle_body* carried = aimed.body;
    for (size_t step = 0; carried && step < vehicle.bodies.size(); ++step)
    {
        const c_scene_vehicle_body* carrier = nullptr;
        for (c_scene_vehicle_component_dynamic_base* const part : carried->dynamic_components)
        {
            const bool is_head = part->definition->flags & component_flag_is_second_half;
            c_scene_vehicle_component_dynamic_base* const base = is_head ? part->other_half : nullptr;
            const c_scene_vehicle_component_multibody* const hinge = base ? base->as_multibody() : nullptr;
            if (!hinge)
                continue;
            carrier = hinge->body;
            const uint32_t speed_flags = hinge->flag_motor | hinge->flag_velocity;
            if (!hinge->is_hinge() || (hinge->definition->flags & speed_flags) != speed_flags)
                continue;
            const uint32_t axis = hinge->definition->settings->constraint_axis;
            const mm_vec3 directions[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
            const float tilt = hinge->get_world_direction(directions[min(axis, 2u)]).y;
            found[std::abs(tilt) > 0.7f ? roll : pitch] = true;
        }
        carried = carrier;
    }
    return found;
}

// Looks along the barrel from where the rounds start. They can hit any body of the vehicle, and who is aboard. Since
// they spread, and leave some ticks after the trigger while the turret still turns, it also looks beside the line.
bool c_seat_pilot::would_hit_own_vehicle(const c_scene_vehicle_component_weapon& gun, double distance) const
{
    constexpr double clearance = 0.03, spread = 0.025; // meters at the muzzle, and radians; along both of its side axes
    const auto is_blocked = [&](const mm_vec3d& from, const mm_vec3d& to)
    {
        mm_vec3d point;
        mm_physics_scene_object* first = nullptr;
        scene.physics->raycast_closest({from, to}, point, first);
        return is_own(first) || is_passenger(first);
    };
    const mm_mat4d frame = gun.get_world_transform();
    const mm_vec3d muzzle = gun.get_muzzle_position(), barrel = frame.columns[1].xyz;
    if (is_blocked(muzzle, muzzle + barrel * distance))
        return true;

    mm_aabb bounds;
    if (!vehicle.get_bounds(bounds))
        return false;
    const double reach = min(distance, vec3d_distance(bounds.min, bounds.max));
    for (const auto& [x, z] : {std::pair{-1, -1}, {-1, 1}, {1, -1}, {1, 1}})
    {
        const mm_vec3d side = frame.columns[0].xyz * x + frame.columns[2].xyz * z;
        const mm_vec3d start = muzzle + side * clearance;
        if (is_blocked(start, start + (barrel + side * spread) * reach))
            return true;
    }
    return false;
}

// The aim accumulates in the seat's inputs from tick to tick. A hinge that turns at a speed accumulates it a second
// time, so it also gets the change of the error, without which it would swing to and fro past the target. A gunner is
// damped lightly: it takes some seconds to settle on a target, in which those aboard can flee or shoot back.
void c_seat_pilot::aim_at(const c_scene_vehicle_component_base& aimed, const mm_vec3d& target, const mm_vec3& velocity)
{
    constexpr float projectile_speed = 500, gain = 0.02f;
    constexpr uint32_t burst_ticks = 60;

    const mm_mat4d mount = aimed.get_world_transform();
    const mm_vec3d &origin = mount.columns[3].xyz, &barrel = mount.columns[1].xyz;
    const bool is_gunner = seat.ai_type == c_scene_vehicle_component_seat::e_ai_type::gunner;
    const float damping = is_gunner ? 0.6f : 1;
    mm_vec3d aim_point = target;
    const bool may_fire =
        !is_gunner || (predict_weapon_aim_point(origin, target, vec3d_init_from_vec3(velocity),
                                                static_cast<int32_t>(seat.linked_weapon->projectile_type),
                                                projectile_speed, aim_point) &&
                       ai.fire_countdown < burst_ticks);
    const mm_vec3d wanted = vec3d_normalized(aim_point - origin);
    const float yaw_error = vec2_signed_angle(get_level_direction(wanted), get_level_direction(barrel));
    const float pitch_error = get_elevation(wanted.y) - get_elevation(barrel.y);
    axes[roll] = seat.axis_inputs[roll] + gain * yaw_error;
    axes[pitch] = seat.axis_inputs[pitch] + gain * pitch_error;
    const std::array<bool, 2> is_speed_driven = find_speed_driven_axes(aimed);
    if (is_speed_driven[roll])
        axes[roll] += damping * std::remainder(yaw_error - previous_aim_error.x, 2 * pi);
    if (is_speed_driven[pitch])
        axes[pitch] += damping * (pitch_error - previous_aim_error.y);
    ai.aim_error = {yaw_error, pitch_error};
    const float tolerance = is_gunner ? 0.1f : 0.02f;
    trigger |= may_fire && std::abs(yaw_error) < tolerance && std::abs(pitch_error) < tolerance &&
               !(is_gunner && would_hit_own_vehicle(*seat.linked_weapon, vec3d_distance(origin, aim_point)));
}

void c_seat_pilot::operate_turret()
{
    constexpr uint32_t burst_period = 300; // ticks
    previous_aim_error = std::exchange(ai.aim_error, {});
    if (ai.state == 0)
    {
        for (const e_axis axis : {roll, pitch})
            axes[axis] = seat.axis_inputs[axis] - limit(seat.axis_inputs[axis], 0.001f);
        return;
    }
    const bool is_gunner = seat.ai_type == c_scene_vehicle_component_seat::e_ai_type::gunner;
    const c_scene_vehicle_component_base* aimed = seat.linked_camera;
    if (is_gunner)
        aimed = seat.linked_weapon;
    if ((ai.state != 1 && ai.state != 2) || !aimed || !aimed->is_in_world())
        return;
    if (const c_scene_object_character* const victim = find_target_character())
    {
        aim_at(*aimed, victim->get_position(), victim->get_body()->linear_velocity);
        if (is_gunner && ai.fire_countdown == 0)
            ai.fire_countdown = burst_period;
    }
    if (const c_vehicle_record* const record = find_target_vehicle())
        aim_at(*aimed, record->get_position(), {});
}

void c_seat_pilot::decide()
{
    using enum c_scene_vehicle_component_seat::e_ai_type;
    switch (seat.ai_type)
    {
    case gunner:
    case designator:
        return operate_turret();
    case helicopter:
        if (ai.state == 1)
            return fly_helicopter();
        if (ai.state == 2)
            return hover();
        if (ai.state == 3)
            return attack(/*is_plane*/ false);
        break;
    case plane:
        if (ai.state == 1)
            return fly_plane(ai.target_position);
        if (ai.state == 2)
            return attack(/*is_plane*/ true);
        break;
    default:
        if (ai.state == 1)
            return steer_ship();
    }
    is_idle = true;
}

void c_seat_pilot::write_seat(mm_network_api& network)
{
    const std::array<bool, c_seat_controls::hotkey_count> buttons = {is_driving, is_idle};
    const bool has_changed = trigger != seat.trigger_input || !std::ranges::equal(buttons, seat.button_inputs);
    for (uint32_t axis = 0; axis < c_seat_controls::axis_count; ++axis)
        seat.axis_inputs[axis] = axis < std::size(axes) ? limit(axes[axis], 1) : 0;
    seat.direct_input = seat.has_ai_inputs = true;
    std::ranges::copy(buttons, seat.button_inputs);
    seat.trigger_input = trigger;
    if (has_changed)
        network.send_to_remote_peers<c_server_to_client_event_set_input_ai>(character.record->id, buttons, trigger);
}

// Returns the distance in meters within which a gunner fires.
float get_gunner_range(int32_t projectile_type)
{
    constexpr int32_t first_type = 6;
    constexpr float ranges[] = {300, 500, 800, 2000, 1000, 1000, 5000, 10000, 20000};
    const auto index = static_cast<uint32_t>(projectile_type) - first_type;
    return index < std::size(ranges) ? ranges[index] : 500;
}

} // namespace

float get_ai_heading_error(const mm_vec3d& target, const mm_mat4d& transform)
{
    const mm_vec3d& forward = transform.columns[2].xyz;
    const mm_vec3d unit_forward = forward == mm_vec3d() ? forward : vec3d_normalized(forward);
    const mm_vec3d direction = vec3d_normalized(target - transform.columns[3].xyz);
    return vec2_signed_angle(vec3_get_xz(vec3_init_from_vec3d(direction)),
                             vec3_get_xz(vec3_init_from_vec3d(unit_forward)));
}

bool predict_weapon_aim_point(const mm_vec3d& shooter, const mm_vec3d& target, const mm_vec3d& target_velocity,
                              int32_t projectile_type, float speed, mm_vec3d& aim_point)
{
    const auto distance = static_cast<float>(vec3d_distance(shooter, target));
    aim_point = target + (target_velocity + mm_vec3d{0, -1.8, 0}) * (distance / speed);
    return get_gunner_range(projectile_type) > distance;
}

void update_ai_seat_pilot(c_scene& scene, mm_network_api& network, c_scene_object_character& character,
                          uint32_t debug_flags)
{
    c_character_ai& ai = character.record->ai;
    ai.fire_countdown -= ai.fire_countdown > 0;
    character.debug_lines.clear();
    const c_scene_vehicle_component_seat* const seat = character.seat;
    if (character.is_player() || !seat || !seat->has_controls())
        return;
    const c_scene_vehicle& vehicle = *seat->body->vehicle;
    const mm_physics_scene_object* const main_body = vehicle.bodies[vehicle.heaviest_body_index]->physics_object;
    if (!main_body)
        return;
    c_seat_pilot pilot(scene, character, *main_body, debug_flags & debug_flag_characters);
    pilot.decide();
    pilot.write_seat(network);
}

void apply_event(const c_session& session, c_server_to_client_event_set_input_ai& event)
{
    const c_scene_object_character* const character = session.scene.dynamics->find_character(event.object_id);
    if (!character || !character->seat)
        return;
    std::ranges::copy(event.ai_input, character->seat->button_inputs);
    character->seat->trigger_input = event.ai_flag;
    character->seat->has_ai_inputs = true;
}
