#include "game/interaction/interaction_rules.h"

#include "characters/character.h"
#include "characters/character_actions.h"
#include "game/characters/equipment.h"
#include "network/network_api.h"
#include "physics/joints/physics_rope.h"
#include "platform/input/input_control.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/component_settings.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/ropes/ropes.h"

c_free_slot::c_free_slot(const c_character_inventory& inventory, const c_item_data& item)
{
    is_found = item.item != c_item_data::inventory_none && inventory.find_slot_for_item(item, index, is_restock);
}

bool is_local_player_authorized(const mm_network_api& network)
{
    return network.local_player && (network.local_player->is_admin || network.local_player->is_authorized);
}

bool is_carrying_someone(const c_scene_object_character& character)
{
    return character.action_state == e_character_action::carrying_character ||
           character.action_state == e_character_action::carrying_creature ||
           (is_in_harness(character) && character.carried_object);
}

bool is_in_harness(const c_scene_object_character& character)
{
    return character.seat && character.seat->get_pose() == c_scene_vehicle_component_seat::pose_harness;
}

bool is_interactive_at(c_scene_vehicle_component_base& component, const mm_vec3& point)
{
    return component.as_dynamic() && component.as_dynamic()->accepts_use_at(point);
}

bool is_fixed_connector(c_scene_vehicle_component_base& component)
{
    constexpr uint32_t gripper = 5, track = 6;
    const uint32_t type = component.definition->settings->connector_type;
    return component.as_connector() && (type == gripper || type == track);
}

bool can_hold_handle(const c_scene_object_character& character, c_scene_vehicle_component_base& component)
{
    return component.as_handle() && !is_fixed_connector(component) && (!character.seat || is_in_harness(character));
}

bool can_board(const c_scene_object_character& character, c_scene_vehicle_component_base& component)
{
    if (const c_scene_vehicle_component_ladder* const ladder = component.as_ladder())
        return ladder->segment != nullptr;
    const c_scene_vehicle_component_seat* const seat = component.as_seat();
    return seat && !seat->has_occupant() && character.action_state == e_character_action::free;
}

bool is_workbench_key_taken(const c_item_data& held)
{
    const auto& actions = get_input_action_table().actions;
    const mm_input_action& second_use = actions[action_equipment_secondary];
    const c_input_control control = {second_use.key, second_use.mouse_button, second_use.pad, second_use.pad_button};
    return has_second_use(held.item) && control.is_bound_to(action_return_to_workbench);
}

bool is_bulk_item(const c_item_data& item)
{
    constexpr int32_t first_ammunition_box = 42, last_ammunition_box = 71;
    return item.item == c_item_data::inventory_equipment_coal ||
           (item.item >= first_ammunition_box && item.item <= last_ammunition_box);
}

bool can_store_in(const c_scene_vehicle_component_inventory& locker, const c_item_data& item)
{
    return locker.item_data.item == c_item_data::inventory_none && item.item != c_item_data::inventory_none &&
           !is_bulk_item(item) && get_item_definition(item.item).category == locker.get_item_class();
}

bool can_exchange_items(const c_scene& scene, const c_character_inventory& inventory,
                        c_scene_vehicle_component_base& component)
{
    c_item_data held = inventory.get_active_item(), large_item = inventory.slots[c_character_inventory::large_slot];
    if (const c_scene_vehicle_component_inventory* const locker = component.as_inventory())
        return can_store_in(*locker, held) || c_free_slot(inventory, locker->item_data);
    if (c_scene_vehicle_component_weapon* const weapon = component.as_weapon())
        return weapon->load_ammo_item(held, /*commit*/ false) || weapon->unload_ammo_to(large_item, /*commit*/ false);
    if (const c_scene_vehicle_component_steam* const store = component.as_steam())
        return held.item == c_item_data::inventory_equipment_coal
                   ? store->has_room()
                   : store->holds_coal() && c_free_slot(inventory, {.item = c_item_data::inventory_equipment_coal});
    const c_rope* const rope =
        component.as_rope_hook() ? scene.ropes->find_rope_to_untie(*component.as_rope_hook()) : nullptr;
    return rope && is_short_enough_to_detach(*rope) && c_free_slot(inventory, get_rope_item(*rope));
}

bool can_move_door(const c_scene_object_character& character, c_scene_vehicle_component_base& component)
{
    const bool is_on_foot = character.action_state == e_character_action::free ||
                            (is_carrying_someone(character) && !character.is_seated());
    return is_on_foot &&
           (component.as_door_manual() ||
            (component.as_door_manual_sliding() && character.action_state != e_character_action::carrying_creature));
}

bool can_place_carried_in(const c_scene_object_character& character, const c_scene_vehicle_component_seat& seat)
{
    if (!character.carried_object)
        return false;
    const bool is_stretcher = seat.get_pose() == c_scene_vehicle_component_seat::pose_lying;
    if (const c_scene_object_character* const carried = character.carried_object->as_character())
        return carried->record->pseudo_health > 0 || is_stretcher;
    const c_scene_object_creature* const creature = character.carried_object->as_creature();
    return creature && creature->has_flag(creature_can_be_seated) && seat.takes_creatures() &&
           (creature->alive || (is_stretcher && seat.damage == 0));
}

bool can_be_petted(const c_scene_object_creature& creature)
{
    const e_creature_mode mode = creature.behaviour_mode;
    return creature.has_flag(creature_can_be_petted) && creature.owner.pseudo_health > 0 && !creature.carrier &&
           !creature.seat && creature.ground_contact &&
           (mode == e_creature_mode::idle || mode == e_creature_mode::wander || mode == e_creature_mode::follow);
}

bool can_be_led(const c_scene_object_character& character)
{
    const bool is_idle = character.action_state == e_character_action::free && character.record->pseudo_health > 0;
    return character.char_type == e_char_type::npc && (is_idle || character.is_following());
}

// Returns whether the interact keys use the component although the character has a load in their arms.
static bool can_use_with_load(const c_scene& scene, const c_scene_object_character& character,
                              c_scene_vehicle_component_base& component, const mm_vec3& point)
{
    if (component.as_dynamic() && component.as_dynamic()->begin_use(point))
        return true;
    if (!is_carrying_someone(character) || !is_interactive_at(component, point))
        return false;
    if (const c_scene_vehicle_component_seat* const seat = component.as_seat())
        return seat->has_occupant() || can_place_carried_in(character, *seat);
    return can_hold_handle(character, component) || can_move_door(character, component) ||
           can_exchange_items(scene, character.record->inventory, component);
}

e_put_down get_put_down(const c_scene& scene, const c_scene_object_character& character,
                        c_scene_vehicle_component_base* target, const mm_vec3& target_point, c_scene_object* hovered)
{
    if (!character.carried_object || (target && can_use_with_load(scene, character, *target, target_point)))
        return e_put_down::no;
    // Swimmers who climb out of the water with somebody must not drop them there by mistake.
    const bool is_ladder =
        target ? target->as_ladder() && can_board(character, *target) : hovered && hovered->as_ladder();
    if (is_ladder && is_carrying_someone(character) && !character.is_seated())
        return e_put_down::no;
    if (target || !hovered || !is_carrying_someone(character))
        return e_put_down::tap;
    if ((hovered->as_character() && can_be_led(*hovered->as_character())) ||
        (hovered->as_creature() && can_be_petted(*hovered->as_creature())))
        return e_put_down::hold;
    const c_scene_object_interactable* const interactable = hovered->as_interactable();
    const bool is_usable = interactable && (interactable->interact_type == c_scene_object_interactable::mechanical ||
                                            interactable->interact_type == c_scene_object_interactable::purchase);
    return is_usable ? e_put_down::no : e_put_down::tap;
}

c_item_data get_rope_item(const c_rope& rope)
{
    return {.item = static_cast<c_item_data::e_item>(get_item_of_rope_type(rope.rope_type))};
}

float get_rope_item_length(const c_item_data& item)
{
    constexpr float lengths[] = {0, 1, 2, 4, 8, 16}; // by the item's uses
    const auto step = static_cast<size_t>(item.uses);
    return item.item == c_item_data::inventory_equipment_rope && step < std::size(lengths) ? lengths[step] : 0;
}

bool is_short_enough_to_detach(const c_rope& rope)
{
    if (!rope.physics_rope || rope.physics_rope->nodes.size() == 0)
        return false;
    const auto& nodes = rope.physics_rope->nodes;
    return vec3d_distance(nodes[0].position, nodes[nodes.size() - 1].position) < c_rope::default_max_length;
}

bool is_player_absent(mm_network_api& network, const c_pseudo_object& character)
{
    if (character.char_type != e_char_type::player)
        return has_player_left(character);
    const mm_network_peer_info* const player = network.find_player(character.char_network_peer_id);
    return player && player->is_silent();
}

bool can_take_from(mm_network_api& network, c_scene_object* carrier)
{
    const c_scene_object_character* const person = carrier ? carrier->as_character() : nullptr;
    return !person || is_player_absent(network, *person->record);
}

const c_scene_vehicle_component_seat*
find_absent_players_seat(mm_network_api& network, c_scene_vehicle_component_base* target, c_scene_object* hovered)
{
    const c_scene_vehicle_component_seat* seat = target ? target->as_seat() : nullptr;
    if (const c_scene_object_character* const occupant = hovered ? hovered->as_character() : nullptr; occupant && !seat)
        seat = occupant->seat;
    return seat && seat->character && is_player_absent(network, *seat->character->record) ? seat : nullptr;
}

mm_string describe_passengers(const std::vector<mm_string>& names)
{
    if (names.size() == 1)
        return names[0] + " is aboard";
    return names[0] + mm_string::from_int(static_cast<int32_t>(names.size()) - 1, " and %d more are aboard");
}

bool has_present_occupant(mm_network_api& network, const c_scene_vehicle& vehicle)
{
    if (!vehicle.has_occupant())
        return false;
    const auto is_present = [&](c_scene_object* occupant)
    {
        const c_scene_object_character* const character = occupant->as_character();
        return !character || !is_player_absent(network, *character->record);
    };
    bool is_occupied = false;
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            if (const c_scene_vehicle_component_seat* const seat = component.as_seat())
                is_occupied |= seat->creature || (seat->character && is_present(seat->character));
            else if (const c_scene_vehicle_component_ladder* const ladder = component.as_ladder())
                is_occupied |= ladder->segment && std::ranges::any_of(ladder->segment->climbers, is_present);
        });
    return is_occupied;
}

std::vector<c_vehicle_local_container_entry*> find_vehicles_at(mm_network_api& network, const c_scene& scene,
                                                               const c_scene_object_edit_grid& zone)
{
    constexpr double max_depth = 100; // meters below the zone
    mm_vec3d half_size = vec3d_init_from_vec3(zone.size / 2);
    std::vector<c_vehicle_local_container_entry*> found =
        find_vehicles_in(*scene.local_vehicles, {zone.transform, {-half_size, half_size}});
    if (!found.empty() || zone.is_static)
        return found;
    mm_mat4d below = zone.transform;
    below.columns[3].xyz = zone.transform * mm_vec3d{0, -max_depth / 2, 0};
    half_size.y += max_depth / 2;
    found = find_vehicles_in(*scene.local_vehicles, {below, {-half_size, half_size}});
    std::erase_if(found,
                  [&](const c_vehicle_local_container_entry* entry)
                  {
                      return entry->edit_grid_id != zone.id || !entry->vehicle->is_editable ||
                             entry->vehicle->is_static || has_present_occupant(network, *entry->vehicle) ||
                             entry->remove_requested;
                  });
    const auto newest = std::ranges::max_element(found, {}, &c_vehicle_local_container_entry::vehicle_id);
    return newest != found.end() ? std::vector{*newest} : found;
}

bool is_near_its_workbench(const c_scene& scene, const c_vehicle_local_container_entry& entry, double max_distance)
{
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(entry.edit_grid_position);
    if (!tile || entry.edit_grid_id.empty())
        return false;
    const mm_vec3d offset = entry.vehicle->transform.columns[3].xyz - entry.edit_grid_position;
    return std::hypot(offset.x, offset.z) < max_distance &&
           std::ranges::any_of(tile->workbenches, [&](const c_tile_edit_grid_info& workbench)
                               { return workbench.grid_id == entry.edit_grid_id; });
}

bool fits_zone(const mm_vec3d& voxels, const mm_vec3d& zone_size)
{
    const mm_vec3d size = voxels * double{voxel_size};
    return size.x < zone_size.x && size.y < zone_size.y && size.z < zone_size.z;
}

const char* find_editing_obstacle(mm_network_api& network, const c_scene_vehicle& vehicle,
                                  const c_scene_object_edit_grid& zone)
{
    if (has_present_occupant(network, vehicle))
        return "The vehicle can't be edited while somebody uses its seats or ladders.";
    const mm_vec3d voxels = vec3d_init_from_vec3(vec3i_to_vec3(vehicle.voxel_max - vehicle.voxel_min));
    return fits_zone(voxels, vec3d_init_from_vec3(zone.size)) ? nullptr
                                                              : "The vehicle is too large for this workbench.";
}

bool needs_purchase(const c_pseudo_data_tile& tile, const c_scene_object_interactable& interactable)
{
    return tile.is_purchasable && !tile.is_purchased && !interactable.is_ignore_purchased &&
           interactable.interact_type != c_scene_object_interactable::mechanical;
}
