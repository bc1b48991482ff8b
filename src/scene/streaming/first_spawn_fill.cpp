#include "scene/streaming/first_spawn_fill.h"

#include <algorithm>
#include <map>

#include "foundation/log.h"
#include "logic/lua/script_account.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_warnings.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/hull/vehicle_compartment.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{

// What an island is supplied with, in the stock's units. An account's use of as much is forgotten after ten minutes.
constexpr c_fuel_use fuel_share = {.diesel = 500, .jet_fuel = 200, .coal = 100};
constexpr float fuel_share_ticks = 37500;
constexpr float liters_per_unit = 10; // of the stocks' diesel and jet fuel

// One kind of fuel in a tile's stock.
template <class amount> struct fuel_supply
{
    // Returns as much of `wanted` as there is.
    amount take(amount wanted)
    {
        if (!stock)
            return wanted;
        is_short |= wanted > *stock;
        const amount taken = min(wanted, *stock);
        *stock -= taken;
        if (use)
            *use += static_cast<float>(taken);
        return taken;
    }

    amount* stock = nullptr; // null if the fuel is free
    float* use = nullptr;    // what the account's vehicles have lately taken
    bool is_short = false;
};

// Returns what the account's vehicles have lately taken.
c_fuel_use& update_fuel_use(c_vehicle_record_list& vehicles, uint64_t account, uint32_t network_tick)
{
    for (auto& [owner, use] : vehicles.fuel_use)
    {
        const float part = static_cast<float>(network_tick - use.network_tick) / fuel_share_ticks;
        use.network_tick = network_tick;
        for (float c_fuel_use::*const fuel : {&c_fuel_use::diesel, &c_fuel_use::jet_fuel, &c_fuel_use::coal})
            use.*fuel = max(use.*fuel - fuel_share.*fuel * part, 0.0f);
    }
    std::erase_if(vehicles.fuel_use, [](const auto& entry)
                  { return entry.second.diesel + entry.second.jet_fuel + entry.second.coal == 0; });
    return vehicles.fuel_use.try_emplace(account, c_fuel_use{.network_tick = network_tick}).first->second;
}

mm_string get_owner_name(const mm_network_api& network, uint64_t account)
{
    const std::optional<c_player_account> owner = network.find_account(account);
    return owner ? owner->name : "account " + mm_string(std::to_string(account));
}

// Logs whose vehicles have lately taken fuel, once in ten minutes for each account.
void log_fuel_use(const c_vehicle_record_list& vehicles, mm_network_api& network)
{
    for (const auto& [account, use] : vehicles.fuel_use)
    {
        if (account == 0 || use.diesel + use.jet_fuel + use.coal < 1 ||
            !network.take_text(account, "fuel use", static_cast<uint32_t>(fuel_share_ticks)))
            continue;
        log_line("Fuel is short at a workbench. The vehicles of %s (account %s) have lately taken %.0f L of diesel, "
                 "%.0f L of jet fuel and %.0f pieces of coal.",
                 get_owner_name(network, account).c_str(), std::to_string(account).c_str(),
                 use.diesel * liters_per_unit, use.jet_fuel * liters_per_unit, use.coal);
    }
}

// Lockers are sold without the coal and the ammunition in them. `account` is null if the ammunition is free.
void stock_locker(c_item_data& item, fuel_supply<uint32_t>& coal, c_game_data* account)
{
    const int32_t price = get_round_price(item);
    if (price > 0 && account)
        item.uses = static_cast<int32_t>(buy_rounds(*account, static_cast<uint32_t>(item.uses), price));
    const bool is_coal = item.item == c_item_data::inventory_equipment_coal;
    if ((price > 0 && item.uses == 0) || (is_coal && coal.take(1) == 0))
        item = {};
}

constexpr uint32_t material_count = c_vehicle_coal_island::material_count;

void take_ore(c_scene_vehicle& vehicle, std::vector<int32_t>& ore)
{
    constexpr uint32_t max_places = 100; // more stores share the last one
    for (uint32_t i = 0; i < vehicle.coal_islands.size(); ++i)
        for (uint32_t material = 0; material < material_count; ++material)
        {
            c_vehicle_coal_island& store = *vehicle.coal_islands[i];
            if (!store.has_hopper || store.amount[material] == 0)
                continue;
            const uint32_t place = min(i, max_places - 1) * material_count + material;
            ore.resize(std::max<size_t>(ore.size(), place + 1));
            ore[place] += std::exchange(store.amount[material], 0);
        }
}

// Each amount goes into the store that it was in, so that the coal's hopper stays free. Another vehicle may lack it.
void load_ore(c_scene_vehicle& vehicle, std::vector<int32_t>& ore)
{
    const auto load = [](c_vehicle_coal_island& store, uint32_t material, int32_t& amount)
    {
        const int64_t room = store.has_hopper ? store.get_room() : 0;
        const auto loaded = static_cast<int32_t>(clamped<int64_t>(amount, 0, room));
        store.amount[material] += loaded;
        amount -= loaded;
    };
    std::vector<int32_t> rest(material_count);
    for (uint32_t i = 0; i < ore.size(); ++i)
    {
        if (i / material_count < vehicle.coal_islands.size())
            load(*vehicle.coal_islands[i / material_count], i % material_count, ore[i]);
        rest[i % material_count] += ore[i];
    }
    for (const std::unique_ptr<c_vehicle_coal_island>& store : vehicle.coal_islands)
        for (uint32_t material = 0; material < material_count; ++material)
            load(*store, material, rest[material]);
    const bool is_loaded = std::ranges::all_of(rest, [](int32_t amount) { return amount == 0; });
    ore = is_loaded ? std::vector<int32_t>() : std::move(rest);
}

void take_items(c_scene_vehicle& vehicle, std::vector<c_stored_item>& items)
{
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            auto* const locker = component.as_inventory();
            if (locker && locker->has_foreign_item())
                items.push_back({std::exchange(locker->item_data, {}), locker->definition->name});
        });
}

void load_items(c_scene_vehicle& vehicle, std::vector<c_stored_item>& items)
{
    std::map<std::string_view, size_t> next; // where to look for the next item, by the kind of locker
    vehicle.for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            auto* const locker = component.as_inventory();
            if (!locker || locker->has_foreign_item())
                return;
            size_t& i = next[locker->definition->name];
            while (i < items.size() && items[i].locker != locker->definition->name)
                ++i;
            if (i < items.size())
                locker->item_data = std::exchange(items[i++].item, {});
        });
    std::erase_if(items, [](const c_stored_item& stored) { return stored.item.item == c_item_data::inventory_none; });
}

void take_cargo(c_scene_vehicle& vehicle, c_vehicle_cargo& cargo)
{
    take_ore(vehicle, cargo.ore);
    take_items(vehicle, cargo.items);
}

// Leaves what doesn't fit.
void load_cargo(c_scene_vehicle& vehicle, c_vehicle_cargo& cargo)
{
    load_ore(vehicle, cargo.ore);
    load_items(vehicle, cargo.items);
}

// Returns whether the vehicle takes its fuel from the stock of its workbench.
bool is_fuel_charged(const c_vehicle_local_container_entry& entry)
{
    return !get_game_mode_settings().infinite_money && !entry.edit_grid_id.empty() &&
           entry.edit_grid_id != addon_vehicle_grid_id && entry.map_mode == e_vehicle_map_mode::shown &&
           entry.vehicle->is_editable;
}

} // namespace

void apply_first_spawn_fill(c_scene& scene, mm_network_api& network, c_vehicle_record& record)
{
    const c_vehicle_local_container_entry& entry = *record.entry;
    load_cargo(*entry.vehicle, record.cargo);
    if (entry.vehicle->is_new_design && record.spawned_file_size != 0) // a player has just bought it
    {
        std::vector<c_vehicle_cargo>& waiting = scene.vehicles->waiting_cargo;
        const auto own = std::ranges::find(waiting, record.spawner_account, &c_vehicle_cargo::account);
        if (own != waiting.end())
            load_cargo(*entry.vehicle, *own);
        std::erase_if(waiting, [](const c_vehicle_cargo& cargo) { return cargo.is_empty(); });
    }
    c_tile_inventory* const stock =
        is_fuel_charged(entry) ? &scene.tiles->get_tile_inventory(world_to_tile_index(record.edit_grid_position))
                               : nullptr;
    c_fuel_use& use = update_fuel_use(*scene.vehicles, record.spawner_account, network.network_tick);
    fuel_supply<uint32_t> coal{stock ? &stock->coal : nullptr, &use.coal};
    fuel_supply<uint32_t> uranium{stock ? &stock->uranium : nullptr};
    fuel_supply<float> diesel{stock ? &stock->diesel : nullptr, &use.diesel};
    fuel_supply<float> jet_fuel{stock ? &stock->jet_fuel : nullptr, &use.jet_fuel};

    const bool is_paid = record.player_created && !get_game_mode_settings().infinite_money;
    const int32_t currency_before = scene.game_data->currency;
    entry.vehicle->for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            if (const auto* const hopper = component.as_steam(); hopper && hopper->is_hopper())
            {
                c_vehicle_coal_island& store = *hopper->coal_island;
                const auto wanted =
                    static_cast<int64_t>(static_cast<float>(hopper->get_voxel_count()) * hopper->fill_fraction);
                store.amount[store.coal] +=
                    static_cast<int32_t>(coal.take(static_cast<uint32_t>(min(wanted, store.get_room()))));
            }
            else if (auto* const locker = component.as_inventory(); locker && !locker->has_foreign_item())
                stock_locker(locker->item_data, coal, is_paid ? scene.game_data.get() : nullptr);
            else if (auto* const rod = component.as_nuclear(); rod && rod->is_fuel_rod())
                rod->fuel_level = static_cast<float>(uranium.take(rod->get_voxel_count())) /
                                  static_cast<float>(rod->get_voxel_count());
            else if (auto* const tank = component.as_water();
                     tank && tank->get_kind() != e_water_kind::large_tank &&
                     (tank->fluid_type == fluid_diesel || tank->fluid_type == fluid_jet_fuel))
                tank->add_fill((tank->fluid_type == fluid_diesel ? diesel : jet_fuel).take(tank->get_requested_fill()));
        });
    if (scene.game_data->currency != currency_before)
        network.send_to_remote_peers<c_server_to_client_event_set_currency>(scene.game_data->currency,
                                                                            scene.game_data->research_points);
    if (!stock)
        return;

    const std::pair<bool, e_text> shortages[] = {{diesel.is_short, e_text::missing_diesel},
                                                 {jet_fuel.is_short, e_text::missing_jet_fuel},
                                                 {coal.is_short, e_text::missing_coal},
                                                 {uranium.is_short, e_text::missing_uranium_ingots}};
    for (const auto& [is_short, text] : shortages)
    {
        if (is_short)
            send_vehicle_notice(network, record, get_localized_text(text), notification_warning);
    }
    if (std::ranges::any_of(shortages, [](const auto& shortage) { return shortage.first; }))
        log_fuel_use(*scene.vehicles, network);
    network.send_to_remote_peers<c_server_to_client_event_update_workbench_inventory>(
        stock->tile.x, stock->tile.y, stock->coal, stock->uranium, stock->diesel, stock->jet_fuel);
}

void refund_vehicle(c_scene& scene, c_scene_vehicle& vehicle, const mm_vec2i& tile, int64_t price)
{
    c_component_refund refund;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const std::unique_ptr<c_vehicle_compartment>& compartment : body->simulation.compartments)
        {
            refund.take_fuel(compartment->contents);
            compartment->update_fill();
        }
    // Nothing may stay in it: until the end of the update, other players can still unload it.
    vehicle.for_each_dynamic_component([&](auto& component) { component.refund_contents(refund); });
    if (vehicle.is_incomplete) // each load gives it free ammunition
        refund = {};

    const uint64_t owner = vehicle.script_account ? vehicle.script_account->owner : 0;
    scene.game_data->refund(owner, refund.money + price);
    c_tile_inventory& stock = scene.tiles->get_tile_inventory(tile);
    stock.diesel += refund.diesel;
    stock.jet_fuel += refund.jet_fuel;
    stock.coal += refund.coal;
    stock.uranium += refund.uranium;
    const auto use = scene.vehicles->fuel_use.find(owner);
    if (use == scene.vehicles->fuel_use.end())
        return;
    use->second.diesel = max(use->second.diesel - refund.diesel, 0.0f);
    use->second.jet_fuel = max(use->second.jet_fuel - refund.jet_fuel, 0.0f);
    use->second.coal = max(use->second.coal - static_cast<float>(refund.coal), 0.0f);
}

bool keep_cargo(c_vehicle_record_list& vehicles, c_vehicle_record& record, uint64_t account)
{
    constexpr size_t max_items = 500; // per account; older ones are dropped

    c_scene_vehicle& vehicle = *record.entry->vehicle;
    load_cargo(vehicle, record.cargo); // which has it if the vehicle was returned to its workbench just before
    std::vector<c_vehicle_cargo>& waiting = vehicles.waiting_cargo;
    auto own = std::ranges::find(waiting, account, &c_vehicle_cargo::account);
    if (own == waiting.end())
        own = waiting.insert(own, {.account = account});
    const std::vector<int32_t> ore_before = own->ore;
    const size_t items_before = own->items.size();
    take_cargo(vehicle, *own);
    const bool has_cargo = own->ore != ore_before || own->items.size() != items_before;
    if (own->items.size() > max_items)
        own->items.erase(own->items.begin(), own->items.end() - max_items);
    if (own->is_empty())
        waiting.erase(own);
    return has_cargo;
}

void refund_first_spawn_fill(c_scene& scene, c_vehicle_record& record)
{
    const c_vehicle_local_container_entry* const entry = record.entry;
    if (!entry || !entry->is_ready() || !record.player_created)
        return;
    if (is_fuel_charged(*entry))
        refund_vehicle(scene, *entry->vehicle, world_to_tile_index(record.edit_grid_position), 0);
    take_cargo(*entry->vehicle, record.cargo);
}
