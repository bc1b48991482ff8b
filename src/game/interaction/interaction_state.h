// What the local player aims at, and the state of their interaction keys.
//
// Components and world objects are stored by address or id, because they can be unloaded between two ticks.
#pragma once

#include <optional>

#include "game/characters/character_context.h"
#include "serialisation/world/component_address.h"

class c_pseudo_object;
class c_scene_object;
class c_scene_vehicle_component_base;

struct c_interaction_state
{
    static constexpr int32_t long_press_ticks = 20;
    static constexpr double button_reach_squared = 9.1; // from the head

    struct tile_object
    {
        mm_vec2i tile;
        uint32_t object_index = 0;
    };

    // A seat or ladder that the player aims at, or did a moment ago.
    struct entrance
    {
        explicit operator bool() const { return component || tile_ladder; }

        std::optional<c_component_address> component;
        std::optional<uint32_t> tile_ladder; // the object's index
        mm_vec3d position;                   // near it
        int32_t ticks_left = 0;
    };

    // One of the two interact keys.
    struct key
    {
        bool is_long_press() const { return is_down && hold_ticks == long_press_ticks; }
        // On a swinging hook or in waves, the crosshair may be beside the person at the moment of the long press.
        bool can_lift() const
        {
            return is_long_press() || (is_down && hold_ticks > long_press_ticks && began_at_id != 0);
        }

        bool is_down = false;
        uint32_t began_at_id = 0; // the character or creature under the crosshair when the key was pressed, or 0
        int32_t hold_ticks = 0;
        bool handle_grabbed = false;                    // by this press
        std::optional<c_component_address> held_button; // the vehicle button that it holds down
        mm_vec3 held_button_point;                      // in the button's frame
    };

    // Of the loss of a vehicle, which the next press of the key confirms.
    struct warning
    {
        uint32_t vehicle_id = 0;
        uint32_t tick = 0; // of the network
    };

    // Advances the counters, acts on long presses and releases buttons that are out of reach. Call it once per tick.
    void update(const c_character_context& context, const c_scene_object_character& character);

    // Drops the references to a vehicle that is being removed, and closes its keypad's panel.
    void forget_vehicle(const c_character_context& context, uint32_t vehicle_id);

    void clear_targets();
    // Remembers a seat or ladder under the crosshair. Call it once per tick, after the targets have been set.
    void update_entrance(const c_scene& scene, const c_scene_object_character& character);
    // These return null if there is none.
    c_scene_vehicle_component_base* find_target_component(const c_scene& scene) const;
    c_scene_object* find_hover_object(const c_scene& scene) const;
    c_pseudo_object* find_patient(const c_scene& scene) const; // the character or creature there, or in the seat there

    std::optional<c_component_address> target_component; // under the crosshair
    mm_vec3 target_point;                                // in its frame
    mm_vec3d target_world_position;
    uint32_t hover_object_id = 0;                 // the pseudo object under the crosshair, or 0
    std::optional<tile_object> hover_tile_object; // or the interactable or ladder of a tile
    mm_vec3 hover_hit_position;                   // in its frame
    entrance covered_entrance;                    // behind the character or creature there, who may be in the way
    // What the seat key takes. In waves, the crosshair may have left it by the time the player presses the key.
    entrance last_entrance;
    warning taking_warning;
    std::optional<c_component_address> keypad_button; // the keypad whose entry panel is open

    key right;
    key left;
    int32_t interaction_cooldown = 0; // ticks
    bool throwing = false;
    int32_t throw_hold_ticks = 0;
    bool carry_action_done = false; // this press has acted already, so its release drops nothing
};
