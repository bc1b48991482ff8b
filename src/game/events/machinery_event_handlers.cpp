// Events that change tanks, hoppers, batteries, weapons and trains.
#include "game/events/event_handlers.h"

#include "foundation/math/values.h"
#include "game/events/game_to_logic_handlers.h"
#include "game/events/loading_peers.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/interface_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

// Returns the component at the address if `cast` accepts it.
template <class part>
static part* find_machinery(const c_session& session, const c_component_address& address,
                            part* (c_scene_vehicle_component_base::*cast)())
{
    c_scene_vehicle_component_base* const component = session.scene.local_vehicles->find_component(address);
    return component ? (component->*cast)() : nullptr;
}

// Returns the player's character if the event names one of its inventory slots.
static const c_pseudo_object* find_loading_character(const c_session& session, uint16_t peer_id, int32_t slot)
{
    const mm_network_peer_info* const player = session.network.find_player(peer_id);
    return player && static_cast<uint32_t>(slot) < c_character_inventory::slot_count ? player->character : nullptr;
}

static void store_loading_item(const c_session& session, const c_pseudo_object& character, const c_component_load& load)
{
    c_server_to_client_event_set_inventory_item event;
    event.character_id = character.id;
    event.slot_index = load.slot_index;
    event.item = load.item;
    apply_event(session, event);
    resend_slot_to_loading_peers(session.network, character, static_cast<uint32_t>(load.slot_index));
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_tank_level& event)
{
    if (auto* const tank = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_water))
        tank->set_level(event.amount, static_cast<uint32_t>(event.fluid_type));
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_hopper_level& event)
{
    if (const auto* const hopper = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_steam))
        hopper->set_material(static_cast<uint32_t>(event.resource_type), event.amount);
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_battery_level& event)
{
    if (auto* const battery = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_electric))
        battery->set_charge(event.charge);
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_gun& event)
{
    if (auto* const weapon = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_weapon))
        weapon->set_round_count(event.ammo);
}

void apply_event(const c_session& session, c_server_to_client_event_reload_ammo_belt& event)
{
    auto* const weapon = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_weapon);
    const c_pseudo_object* const character = find_loading_character(session, event.peer_id, event.slot_index);
    if (!weapon || !character)
        return;
    if (event.take_out)
        weapon->unload_ammo_to(event.item, true);
    else
        weapon->load_ammo_item(event.item, true);
    store_loading_item(session, *character, event);
}

void apply_event(const c_session& session, c_server_to_client_event_load_coal& event)
{
    const auto* const hopper = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_steam);
    const c_pseudo_object* const character = find_loading_character(session, event.peer_id, event.slot_index);
    if (!hopper || !character || !hopper->accepts_use_at({}))
        return;
    c_item_data& item = event.item;
    if (event.take_out && item.item == c_item_data::inventory_none && hopper->holds_coal())
    {
        const uint32_t material = hopper->get_content_kind();
        --hopper->coal_island->amount[material];
        item = {.item = c_item_data::inventory_equipment_coal, .uses = static_cast<int32_t>(material)};
    }
    else if (!event.take_out && item.item == c_item_data::inventory_equipment_coal && hopper->has_room() &&
             static_cast<uint32_t>(item.uses) < c_vehicle_coal_island::material_count)
    {
        ++hopper->coal_island->amount[static_cast<uint32_t>(item.uses)];
        item = {};
    }
    store_loading_item(session, *character, event);
}

void apply_event(const c_session& session, c_server_to_client_event_set_train_connector_state& event)
{
    c_scene_vehicle_component_base* const component =
        session.scene.local_vehicles->find_component(event.vehicle_id, event.voxel);
    if (c_scene_vehicle_component_train* const train = component ? component->as_train() : nullptr)
        train->attach_to_track(*session.scene.physics, event.track_point, event.track_direction, event.is_attached);
}

void apply_event(const c_session& session, c_server_to_client_event_purchase_fuel_from_vehicle& event)
{
    if (event.price != 0) // fluids also go from one station to another
        post_event(session.logic_to_game, c_event_logic_to_game_show_currency_display{});
    if (!get_game_mode_settings().infinite_money)
        session.scene.game_data->currency -= event.price;
    const c_scene_vehicle_body* const body =
        session.scene.local_vehicles->find_body(event.vehicle_id, static_cast<uint32_t>(event.body_index));
    const auto index = static_cast<uint32_t>(event.tank_index), fluid = static_cast<uint32_t>(event.fluid_type);
    if (!body || index >= body->simulation.compartments.size() || fluid >= fluid_type_count)
        return;
    c_vehicle_compartment& tank = *body->simulation.compartments[index];
    tank.contents.vol[fluid] = max(tank.contents.vol[fluid] + event.amount, 0.0f);
    tank.contents.update_total();
    tank.update_fill();
}

void apply_event(const c_session& session, c_server_to_client_event_vehicle_weapon_detonate& event)
{
    if (auto* const weapon = find_machinery(session, event.component, &c_scene_vehicle_component_base::as_weapon))
        weapon->detonate(session.network);
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_drill_speed& event)
{
    for (const auto& entry : session.scene.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        entry->vehicle->for_each_dynamic_component(
            [&](c_scene_vehicle_component_dynamic_base& component)
            {
                if (auto* const rig = component.as_oil_rig(); rig && rig->get_kind() == e_oil_rig_kind::drill)
                    rig->drill_speed = event.speed;
            });
    }
}
