#include "game/characters/held_line.h"

#include "characters/character.h"
#include "foundation/math/values.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/ropes/ropes.h"

static mm_vec3 get_lever(const mm_physics_scene_object& object, const mm_vec3d& point)
{
    return vec3_init_from_vec3d(point - object.transform.columns[3].xyz);
}

static void lose_line(const c_character_context& context, const c_scene_object_character& character)
{
    const c_character_inventory& inventory = character.record->inventory;
    c_item_data item = inventory.get_active_item();
    item.is_active = false;
    context.scene.ropes->drop_held_rope(context.physics, character.record->id);
    context.network.send_to_remote_peers<c_server_to_client_event_on_use_inventory_equipment>(
        character.record->id, static_cast<int32_t>(inventory.get_active_slot_index()), item, mm_vec3());
    if (mm_network_peer* const holder = context.network.find_peer(character.peer_id))
        holder->send<c_server_to_client_event_add_hud_notification>(
            get_item_display_name(item.item), "It was torn out of your hands: the other end is too far away.",
            notification_warning);
}

void update_held_line(const c_character_context& context, c_scene_object_character& character)
{
    constexpr float mass = c_scene_object_character::mass, weight = mass * 10;
    constexpr float strength = 500;         // N, of a person who stands firmly
    constexpr float hauling_speed = 1;      // m/s, hand over hand
    constexpr float min_hauled_length = 2;  // meters
    constexpr float max_stretch = 3;        // meters that slip through the hands before the end
    constexpr float walking_stretch = 0.5f; // meters at which the holder can't walk on
    constexpr float retraction_rate = 1.5f; // of a taut line, per second
    constexpr float response = 10;          // N s/m per kilogram

    const c_rope* const rope = context.scene.ropes->find_held_rope(character.record->id);
    if (!rope || !rope->physics_rope || !rope->anchor_a.hook || !rope->anchor_a.hook->body->physics_object)
        return;
    mm_physics_scene_object& hull = *rope->anchor_a.hook->body->physics_object;
    mm_vec3d hook, hand;
    rope->physics_rope->get_anchor_position(hook, 0);
    rope->physics_rope->get_anchor_position(hand, 1);
    const float distance = static_cast<float>(vec3d_distance(hook, hand));
    const float stretch = distance - (rope->auto_spool ? c_rope::default_max_length : rope->rope_length);
    if (g_is_server && stretch > max_stretch && character.attach_countdown == 0)
        return lose_line(context, character);

    const mm_vec3 to_hook = vec3_normalized(vec3_init_from_vec3d(hook - hand));
    const mm_vec3 level = to_hook * mm_vec3{1, 0, 1};
    character.leash = vec3_normalized(level) * clamped(stretch * vec3_length(level) / walking_stretch, 0.0f, 1.0f);

    const c_body_link support = character.get_support();
    const c_scene_vehicle_body* const deck_body =
        context.scene.local_vehicles->find_body(support.vehicle_id, support.body_index);
    mm_physics_scene_object* const deck = deck_body ? deck_body->physics_object : nullptr;
    const bool is_hauling = rope->auto_spool && rope->rope_type == e_rope_type::rope && distance > min_hauled_length &&
                            (deck ? deck != &hull : character.is_grounded);
    const float closing_speed = max(stretch * retraction_rate, is_hauling ? hauling_speed : 0.0f);
    if (closing_speed <= 0)
        return;
    const mm_vec3 hand_velocity = deck                    ? deck->get_point_velocity(get_lever(*deck, hand))
                                  : character.is_grounded ? mm_vec3()
                                                          : character.get_body()->linear_velocity;
    const float parting_speed = vec3_dot(hull.get_point_velocity(get_lever(hull, hook)) - hand_velocity, to_hook);
    // A light hull would swing back and forth on a line that pulls as hard as at a heavy one.
    const float pulled_mass = hull.mass > 0 ? min(hull.mass, mass) : mass;
    // Who hangs from the line pulls with their weight.
    const mm_vec3 force = to_hook * clamped(pulled_mass * response * (closing_speed + parting_speed), 0.0f,
                                            strength + weight * max(to_hook.y, 0.0f));
    if (g_is_server)
        context.physics.set_impulse(&hull, -force, get_lever(hull, hook), true);
    // Nobody hauls harder than their feet hold, or a heavy wreck would drag them down the beach.
    const bool is_held_by_feet = is_hauling && stretch <= 0;
    if (character.is_simulated_here() && !character.is_seated() && !is_held_by_feet)
        context.physics.set_impulse(character.get_body(), force, {}, true);
    else if (g_is_server && deck) // the feet pass the pull on; at their height it would capsize a small boat
        context.physics.set_impulse(deck, force, get_lever(*deck, hand), true);
}
