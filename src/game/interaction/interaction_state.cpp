#include "game/interaction/interaction_state.h"

#include "characters/character.h"
#include "characters/character_actions.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_rules.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

c_scene_vehicle_component_base* c_interaction_state::find_target_component(const c_scene& scene) const
{
    return target_component ? find_linked_component(scene, *target_component) : nullptr;
}

c_scene_object* c_interaction_state::find_hover_object(const c_scene& scene) const
{
    if (!hover_tile_object)
        return scene.dynamics->find_live_object(hover_object_id);
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at_index(hover_tile_object->tile);
    return tile && tile->get_definition() ? tile->get_definition()->find_object(hover_tile_object->object_index)
                                          : nullptr;
}

// The seat hides most of the body of whoever sits in it.
c_pseudo_object* c_interaction_state::find_patient(const c_scene& scene) const
{
    c_scene_vehicle_component_base* const component = find_target_component(scene);
    if (const c_scene_vehicle_component_seat* const seat = component ? component->as_seat() : nullptr)
        return seat->character ? seat->character->record : seat->creature ? &seat->creature->owner : nullptr;
    c_pseudo_object* const hovered = scene.dynamics->find_object(hover_object_id);
    return hovered && (hovered->type == e_dynamic_object_type::character ||
                       hovered->type == e_dynamic_object_type::creature)
               ? hovered
               : nullptr;
}

void c_interaction_state::clear_targets()
{
    target_component.reset();
    hover_object_id = 0;
    hover_tile_object.reset();
    hover_hit_position = {};
    covered_entrance = {};
}

void c_interaction_state::update_entrance(const c_scene& scene, const c_scene_object_character& character)
{
    constexpr int32_t reaction_ticks = 30;
    constexpr double max_distance_squared = 16; // Vehicles may pass quickly.
    const mm_vec3d head = character.get_head_position();
    c_scene_vehicle_component_base* const component = find_target_component(scene);
    c_scene_object* const object = find_hover_object(scene);
    entrance aimed_at = covered_entrance;
    if (object && object->as_ladder())
        aimed_at = {.tile_ladder = object->object_index};
    else if (component && can_board(character, *component))
        aimed_at = {.component = target_component};
    if (aimed_at)
    {
        last_entrance = aimed_at;
        last_entrance.position = head;
        last_entrance.ticks_left = reaction_ticks;
    }
    else
    {
        if (const auto* const left =
                last_entrance.component ? find_linked_component(scene, *last_entrance.component) : nullptr)
            last_entrance.position = left->get_world_position();
        if (--last_entrance.ticks_left <= 0 ||
            vec3d_distance_squared(head, last_entrance.position) > max_distance_squared)
            last_entrance = {};
    }
}

// A long press lifts the character or creature under the crosshair. Returns whether it was a creature, for which the
// key has no other use.
static bool lift_hovered(const c_character_context& context, c_interaction_state& state,
                         const c_scene_object_character& character)
{
    const c_pseudo_object* const hovered = context.scene.dynamics->find_object(state.hover_object_id);
    const bool is_creature = hovered && hovered->type == e_dynamic_object_type::creature;
    const bool can_lift =
        is_creature ? character.action_state == e_character_action::free : can_carry_someone(character);
    if (hovered && (is_creature || hovered->get_character()) && can_lift && !state.carry_action_done)
    {
        if (can_be_carried(*hovered))
            send_record<c_client_to_server_request_attach_character_to_character>(context.network.requests,
                                                                                  character.record->id, hovered->id);
        state.carry_action_done = true;
        return is_creature;
    }
    return false;
}

// A long press tethers the character to the handle under the crosshair.
static void grab_handle(const c_character_context& context, c_interaction_state& state,
                        const c_scene_object_character& character)
{
    c_scene_vehicle_component_base* const component = state.find_target_component(context.scene);
    if (!component || character.handle_1 || character.handle_2 || !can_hold_handle(character, *component))
        return;
    send_record<c_client_to_server_request_attach_to_handle>(context.network.requests, *state.target_component,
                                                             /*attach*/ true, /*grip_flag*/ false,
                                                             state.right.is_long_press());
    state.right.handle_grabbed |= state.right.is_long_press();
    state.left.handle_grabbed |= state.left.is_long_press();
}

// Also releases what a player held when they died: for the dead, releasing a key does nothing.
static void release_distant_buttons(const c_character_context& context, c_interaction_state& state,
                                    const c_scene_object_character& character)
{
    const bool is_dead = character.record->pseudo_health <= 0;
    const auto is_out_of_reach = [&](const c_scene_vehicle_component_base* button)
    {
        return !button || is_dead ||
               vec3d_distance_squared(button->get_world_position(), character.get_head_position()) >
                   c_interaction_state::button_reach_squared;
    };
    if (is_dead && std::exchange(state.throwing, false))
        send_record<c_client_to_server_request_set_throwing>(context.network.requests, false);

    if (state.keypad_button && is_out_of_reach(find_linked_component(context.scene, *state.keypad_button)))
    {
        post_event(context.logic_to_game, c_event_logic_to_game_hide_keypad_input{});
        state.keypad_button.reset();
    }
    for (c_interaction_state::key* const key : {&state.right, &state.left})
    {
        c_scene_vehicle_component_base* const button =
            key->held_button ? find_linked_component(context.scene, *key->held_button) : nullptr;
        if (!is_out_of_reach(button))
            continue;
        if (button)
            send_record<c_client_to_server_request_use_vehicle_button>(
                context.network.requests, *key->held_button, false, key->held_button_point, false,
                button->get_tooltip_name(key->held_button_point));
        key->held_button.reset();
    }
}

// Moves a held lever to the height at which the player looks past it. The first press must have come back from the
// server, so that scripts aren't called for the drag.
static void drag_lever(const c_character_context& context, c_interaction_state::key& key,
                       const c_scene_object_character& character)
{
    constexpr float min_step = 0.01f;
    c_scene_vehicle_component_base* const held =
        key.held_button ? find_linked_component(context.scene, *key.held_button) : nullptr;
    const c_scene_vehicle_component_button* const lever = held ? held->as_button() : nullptr;
    if (!lever || lever->get_button_type() != e_button_type::lever || !lever->is_pressed)
        return;
    const mm_mat4d to_lever = mat4d_inverse(lever->get_world_transform());
    const mm_vec3 eye = vec3_init_from_vec3d(to_lever * character.get_head_position());
    const mm_vec3 direction = vec3_init_from_vec3d(
        mat4d_transform_vector(to_lever, vec3d_init_from_vec3(context.local_player.get_view_direction())));
    // The point on the view ray that is nearest to the vertical line through the press.
    const mm_vec3 level_direction = {direction.x, 0, direction.z};
    const float distance =
        vec3_dot(key.held_button_point - eye, level_direction) / vec3_dot(level_direction, level_direction);
    if (!(distance > 0 && std::isfinite(distance)))
        return;
    const mm_vec3 point = {key.held_button_point.x, eye.y + distance * direction.y, key.held_button_point.z};
    if (std::abs(lever->get_lever_position(point) - lever->values[0]) < min_step)
        return;
    key.held_button_point = point;
    send_record<c_client_to_server_request_use_vehicle_button>(context.network.requests, *key.held_button, true, point,
                                                               false, held->get_tooltip_name(point));
}

void c_interaction_state::update(const c_character_context& context, const c_scene_object_character& character)
{
    const auto elapsed = static_cast<int32_t>(context.network.network_tick - context.logic.previous_network_tick);
    interaction_cooldown = max(interaction_cooldown - 1 - max(elapsed, 0), 0);
    for (key* const pressed : {&right, &left})
        pressed->hold_ticks = pressed->is_down ? pressed->hold_ticks + 1 : 0;
    throw_hold_ticks = throwing ? throw_hold_ticks + 1 : 0;
    const bool has_lifted_creature = (right.can_lift() || left.can_lift()) && lift_hovered(context, *this, character);
    if ((right.is_long_press() || left.is_long_press()) && !has_lifted_creature)
        grab_handle(context, *this, character);
    release_distant_buttons(context, *this, character);
    for (key* const holding : {&right, &left})
        drag_lever(context, *holding, character);
}

void c_interaction_state::forget_vehicle(const c_character_context& context, uint32_t vehicle_id)
{
    if (keypad_button && keypad_button->vehicle_id == vehicle_id)
        post_event(context.logic_to_game, c_event_logic_to_game_hide_keypad_input{});
    for (std::optional<c_component_address>* const address :
         {&target_component, &covered_entrance.component, &last_entrance.component, &keypad_button, &right.held_button,
          &left.held_button})
    {
        if (*address && (*address)->vehicle_id == vehicle_id)
            address->reset();
    }
}
