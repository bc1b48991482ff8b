// Composes the text at the crosshair. "<1>", "<2>" and "<3>" switch to the normal, good and warning color.
#pragma once

#include "game/characters/character_context.h"
#include "platform/text/localization.h"
#include "scene/events/logic_to_game_events.h"

#include <functional>

class c_scene_object;
class c_scene_object_creature;
class c_scene_object_edit_grid;
class c_scene_object_interactable;
class c_scene_object_movable;
class c_scene_vehicle_component_dynamic_base;
class c_scene_vehicle_component_base;
class c_scene_vehicle_component_inventory;
class c_scene_vehicle_component_rope_hook;
class c_scene_vehicle_component_seat;
class c_scene_vehicle_component_steam;
class c_scene_vehicle_component_weapon;
class c_pseudo_object;
class c_rope;
struct c_character_inventory;
struct c_interaction_state;
struct c_vehicle_local_container_entry;
enum class e_put_down;

class c_prompt_composer
{
public:
    c_prompt_composer(const c_character_context& character_context, const c_scene_object_character& player,
                      interactable_tooltip_data& result);

    void compose();

private:
    static constexpr const char* needs_free_hands = "\nNeeds free hands";

    static mm_string word(e_text id) { return get_localized_text(id); }
    static mm_string get_name(const c_item_data& item);
    static mm_string get_name(const c_scene_object_creature& creature);
    static mm_string get_name(const c_pseudo_object& movable);

    // Returns the text if keybind hints are on, and nothing otherwise.
    mm_string hint(const mm_string& keys) const { return shows_hints ? keys : mm_string(); }
    void refuse(const mm_string& reason); // appends the reason and clears can_interact
    void append_line(const mm_string& line);
    mm_string get_editing_refusal() const; // empty if the player may use workbenches
    void offer_item(const c_item_data& item);
    void offer_parachute();
    mm_string name_item_to_put_down(const c_item_data& item) const;

    // component_prompts.cpp
    void describe_component(c_scene_vehicle_component_base& component);
    // Returns whether the key at the vehicle's plain blocks can take it back into its workbench, passengers aside.
    bool can_be_returned(const c_vehicle_local_container_entry& entry) const;
    void describe_vehicle(uint32_t vehicle_id);
    void append_tail(const c_scene_vehicle_component_dynamic_base& component);
    mm_string describe_stalled_occupant(const c_scene_vehicle_component_seat& seat) const;
    void describe_seat(const c_scene_vehicle_component_seat& seat);
    void describe_locker(const c_scene_vehicle_component_inventory& locker);
    void describe_handle(c_scene_vehicle_component_dynamic_base& handle);
    mm_string describe_item_to_select(const std::function<bool(const c_item_data& item)>& is_taken,
                                      const char* use) const;
    void describe_weapon(c_scene_vehicle_component_weapon& weapon);
    void describe_fuel_store(const c_scene_vehicle_component_steam& store);
    mm_string describe_obstacle(const c_rope& tied) const;
    mm_string describe_way_to_part(const std::function<bool(c_scene_vehicle_component_dynamic_base& part)>& fits) const;
    mm_string describe_place_for_held_line() const;
    mm_string describe_missing_line(const c_scene_vehicle_component_rope_hook& hook) const;
    void describe_rope_hook(const c_scene_vehicle_component_rope_hook& hook);
    void describe_control(c_scene_vehicle_component_dynamic_base& control);

    // object_prompts.cpp
    void describe_object(c_scene_object& object);
    void append_health(const c_pseudo_object& patient);
    void offer_covered_entrance();
    mm_string describe_revival(const c_pseudo_object& patient) const;
    bool append_care(const c_pseudo_object& patient); // returns whether the held item helps
    void describe_character(const c_scene_object_character& other);
    void describe_interactable(const c_scene_object_interactable& interactable);
    mm_string describe_way_to(const mm_vec3d& place) const;
    void describe_edit_zone(const c_scene_object_edit_grid& zone);
    void describe_movable(const c_scene_object_movable& movable);
    void describe_creature(const c_scene_object_creature& creature);
    void explain_full_hands(c_scene_vehicle_component_base* component, c_scene_object* object);
    void offer_release(e_put_down way);

    const c_character_context& context;
    const c_interaction_state& state;
    const c_scene_object_character& character;
    const c_character_inventory& inventory;
    const c_item_data& held;
    interactable_tooltip_data& tooltip;
    mm_string& text;
    const uint32_t detail;
    const bool shows_hints;
    // Key labels in brackets, each followed by a blank.
    const mm_string right_key, left_key, both_keys, seat_key, workbench_key, equipment_key, drop_key;
};
