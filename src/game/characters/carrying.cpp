#include "game/characters/carrying.h"

#include "characters/character_actions.h"
#include "foundation/math/values.h"
#include "network/events/interface_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "world_objects/movables/scene_object_movable.h"

static constexpr float max_carry_acceleration = 100; // m/s^2

static mm_vec3 rotate_by(const mm_mat4d& frame, const mm_vec3& direction)
{
    return vec3_init_from_vec3d(mat4d_transform_vector(frame, vec3d_init_from_vec3(direction)));
}

static c_scene_vehicle_body* find_deck(const c_character_context& context, const c_scene_object_character& character)
{
    return context.scene.local_vehicles->find_body(character.ground.vehicle_id, character.ground.body_index);
}

static void pull_carried_object(const c_character_context& context, c_scene_object_character& character,
                                c_scene_object_movable& movable)
{
    constexpr float max_distance = 5;
    constexpr float max_excess_speed = 2;
    constexpr float max_turn_acceleration = 20;

    mm_physics_scene& physics = context.physics;
    mm_physics_scene_object& body = *movable.body;
    const mm_vec3 to_character =
        vec3_init_from_vec3d(character.get_position() - movable.transform * vec3d_init_from_vec3(movable.grab_offset));
    // A client may report any position. Nobody holds a crate while they move faster than a person.
    const bool is_torn_away =
        g_is_server && vec3_distance(character.velocity, character.get_carrying_velocity()) > max_excess_speed;
    if (is_torn_away || vec3_length_squared(to_character) > max_distance * max_distance)
        return drop_carried_object(physics, character, false);

    // The object comes closer while a throw is charged, and rises as the character looks up.
    const mm_mat4d heading = character.get_heading_frame();
    const float reach = 2.2f - static_cast<float>(min(character.throw_charge_ticks, 125u)) * 0.01f;
    const float lift = clamped((character.look_pitch - 0.1f) * -4, -0.1f, 4.0f);
    const mm_vec3 direction = vec3_normalized(rotate_by(heading, {0, 0, reach}) + mm_vec3{0, lift, 0});
    const mm_vec3 error = direction * reach + to_character - (body.linear_velocity - character.velocity) * 0.1f;

    // The feet pass on to the deck what the hands exert, or a crate pressed against a wall on board would drive the
    // vehicle. It acts where the hands are: the lever of a whole person would capsize a small boat.
    const c_scene_vehicle_body* const deck = find_deck(context, character);
    const auto exert = [&](const mm_vec3& force, const mm_vec3& lever, float max_acceleration, float deck_share)
    {
        physics.set_impulse_clamped(&body, force, lever, true, max_acceleration, body.mass);
        if (!deck || !deck->physics_object)
            return;
        const mm_vec3 offset =
            vec3_init_from_vec3d(movable.get_position() - deck->physics_object->transform.columns[3].xyz);
        physics.set_impulse_clamped(deck->physics_object, force * -deck_share, offset + lever, false,
                                    max_acceleration * deck_share, body.mass);
    };
    const auto turn = [&](const mm_vec3& axis, const mm_vec3& wanted)
    {
        const mm_vec3 now = rotate_by(movable.transform, axis);
        const mm_vec3 relative_velocity = body.get_point_velocity(now) - character.ground_velocity;
        const mm_vec3 force = (rotate_by(heading, wanted) - now - relative_velocity * 0.1f) * (movable.mass * 10);
        exert(force, now, max_turn_acceleration, 1);
    };
    if (movable.type != e_movable_type::drill_rod)
    {
        turn({0, 0, 1}, character.carry_axis_1);
        turn({0, 1, 0}, character.carry_axis_2);
    }

    constexpr float carrier_share = 0.25f; // a driven character has no weight to pass it on
    const mm_vec3 force = vec3_normalized(error) * (min(vec3_length(error), 0.5f) * movable.mass * 250);
    exert(force, rotate_by(movable.transform, movable.grab_offset), max_carry_acceleration,
          character.is_driven ? 1 : 1 - carrier_share);
    physics.set_impulse_clamped(character.get_body(), force * -carrier_share, {}, true, max_carry_acceleration,
                                character.get_body()->mass);
    physics.set_angular_velocity(&body, body.angular_velocity * 0.98f); // also wakes it
}

static void push_vehicle(const c_character_context& context, const c_scene_vehicle_body& body, const mm_vec3& force,
                         const mm_vec3& point)
{
    constexpr float max_acceleration = 150;
    if (!g_is_server || force == mm_vec3())
        return;
    context.physics.set_impulse_clamped(body.physics_object, force, point, true, max_acceleration,
                                        body.physics_object->mass);
    context.network.send_to_remote_peers<c_server_to_client_event_handle_force>(
        body.physics_user.id, static_cast<int32_t>(body.physics_user.index), force, point);
}

// Braced on a deck, the character pushes that the other way. Without this, a handle aboard would drive its own boat.
static void push_held_body(const c_character_context& context, const c_scene_object_character& character,
                           const c_scene_vehicle_body& body, const mm_vec3& force, const mm_vec3& point, bool is_braced)
{
    const c_scene_vehicle_body* const deck = is_braced ? find_deck(context, character) : nullptr;
    if (deck == &body)
        return;
    push_vehicle(context, body, force, point);
    if (deck && deck->physics_object)
        push_vehicle(context, *deck, -force,
                     point + vec3_init_from_vec3d(body.physics_object->transform.columns[3].xyz -
                                                  deck->physics_object->transform.columns[3].xyz));
}

// Somebody who walks faster than a trailer follows would lose it. A load that a person can't pull doesn't stop them.
static mm_vec3 get_leash(const mm_vec3& to_handle, float mass)
{
    constexpr float slack = 1.5f, length = 3; // meters
    constexpr float max_mass = 200;
    if (mass <= 0 || mass > max_mass)
        return {};
    const float stretch = inverse_lerp_clamped(vec3_length(to_handle), slack, length);
    return vec3_normalized(to_handle * mm_vec3{1, 0, 1}) * stretch;
}

// Returns false if the handle is out of reach. A loose hold only keeps the character near the handle; a firm grip
// pulls the handle in front of the character and also turns the body.
static bool update_handle_hold(const c_character_context& context, c_scene_object_character& character,
                               const c_scene_vehicle_component_handle& handle, bool is_firm)
{
    constexpr double max_distance = 3.5;

    mm_physics_scene_object* const object = handle.body->physics_object;
    const mm_vec3d position = character.get_heading_frame().columns[3].xyz;
    if (!object || vec3d_distance(handle.get_world_position(), position) > max_distance)
        return false;
    const mm_vec3d grip = handle.get_world_position();
    const mm_vec3 lever = vec3_init_from_vec3d(grip - object->transform.columns[3].xyz);
    float mass = object->mass;
    for (const mm_physics_rope* const rope : object->ropes)
        mass += rope->mass / 2;

    if (find_deck(context, character) != handle.body)
        character.leash = get_leash(vec3_init_from_vec3d(grip - position), mass);

    mm_vec3d aim = position;
    if (is_firm)
    {
        const mm_mat4d heading = character.get_heading_frame();
        aim += vec3d_init_from_vec3(
            rotate_by(heading, vec3_rotate_x({0, 0.4f, 1}, clamped(character.look_pitch, -pi / 4, pi / 4))));
        const auto turn = [&](const mm_vec3& axis, const mm_vec3& wanted, float vertical_gain)
        {
            const mm_vec3 now = rotate_by(object->transform, axis);
            const mm_vec3 relative_velocity = object->get_point_velocity(lever + now) - character.ground_velocity;
            const mm_vec3 force =
                (rotate_by(heading, wanted) - now - relative_velocity * 0.1f) * min(0.5f * mass + 0.1f, 100.0f);
            push_held_body(context, character, *handle.body, force * mm_vec3{1, vertical_gain, 1}, lever + now,
                           /*is_braced*/ true);
        };
        turn({0, 0, 1}, character.carry_axis_1, 4);
        turn({0, 1, 0}, character.carry_axis_2, 1);
    }

    const mm_vec3 error = vec3_init_from_vec3d(grip - aim) +
                          (object->get_point_velocity(lever) - character.get_body()->linear_velocity) * 0.4f;
    const float strain = is_firm ? inverse_lerp_clamped(vec3_length(error), 0.0f, 0.8f)
                                 : inverse_lerp_clamped(vec3_length(error), 0.5f, 2.0f);
    const mm_vec3 force =
        vec3_normalized(error) * mm_vec3{0.25f, 2, 0.25f} * (min((mass + 0.1f) * 40, 800.0f) * strain * strain);
    context.physics.set_impulse_clamped(character.get_body(), force, {}, true, max_carry_acceleration,
                                        character.get_body()->mass);
    // A client may report that it flies. Without a hold of their own, players can only hang from what they hold.
    const bool can_lift =
        character.is_grounded || character.submersion > 0 || character.is_seated() || character.is_on_ladder();
    const mm_vec3 pull = {-force.x, can_lift ? -force.y : min(-force.y, 0.0f), -force.z};
    push_held_body(context, character, *handle.body, pull, lever, /*is_braced*/ character.is_driven);
    return true;
}

static void report_lost_grip(const c_character_context& context, const c_scene_object_character& character,
                             const c_scene_vehicle_component_handle& handle, bool is_firm)
{
    mm_network_peer* const holder = g_is_server && is_firm ? context.network.find_peer(character.peer_id) : nullptr;
    if (holder)
        holder->send<c_server_to_client_event_add_hud_notification>(
            handle.get_name(), "It slipped out of your hands: it can't keep up with you.", notification_warning);
}

void update_carry_and_handles(const c_character_context& context, c_scene_object_character& character)
{
    character.leash = {};
    if (character.action_state == e_character_action::carrying_object)
        pull_carried_object(context, character, *character.carried_object->as_movable());
    if (character.handle_1 && !update_handle_hold(context, character, *character.handle_1, character.grip_flag_1))
    {
        report_lost_grip(context, character, *character.handle_1, character.grip_flag_1);
        character.release_handle_1();
    }
    if (character.handle_2 && !update_handle_hold(context, character, *character.handle_2, character.grip_flag_2))
    {
        report_lost_grip(context, character, *character.handle_2, character.grip_flag_2);
        character.release_handle_2();
    }
}
