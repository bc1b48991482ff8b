// Adding a loaded vehicle to the world and removing it again. Logic thread only.
#include "environment/hazards/scene_emitter_registry.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "serialisation/game_data.h"
#include "vehicle/assembly/overlapping_bodies.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/ground/wheel_advanced.h"
#include "vehicle/framework/definition/component_definition.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace
{
constexpr uint32_t battery_electric_type = 2;

c_scene_vehicle_component_weapon* as_belt_feed_weapon(c_scene_vehicle_component_base& component)
{
    const c_component_settings& settings = *component.definition->settings;
    return settings.weapon_type == uint32_t(e_weapon_kind::belt) && settings.weapon_belt_type == 2
               ? component.as_weapon()
               : nullptr;
}

// Calls visit(list, component) for each of the container's lists; the component is null if it doesn't belong there.
template <class function>
void for_each_linked_list(c_vehicle_local_container& container, c_scene_vehicle_component_base& component,
                          function visit)
{
    visit(container.connectors, component.as_connector());
    visit(container.belt_feed_weapons, as_belt_feed_weapon(component));
    visit(container.dock_doors, component.as_door_dock());
    visit(container.nuclear_components, component.as_nuclear());
}

// The registry keeps a vehicle's transponders alive while it is unloaded. Its components register them again.
void drop_saved_transponders(c_scene_emitter_registry& emitters, uint32_t vehicle_id)
{
    for (mm_shared_ptr<c_scene_transponder>& transponder : std::exchange(emitters.transponders, {}))
        if (!transponder || transponder->vehicle_global_id != static_cast<int32_t>(vehicle_id))
            emitters.transponders.push_back(std::move(transponder));
}
} // namespace

// Bodies that are joined stand on all their wheels together.
static void count_wheels(const c_scene_vehicle& vehicle)
{
    std::vector<uint32_t> counts(vehicle.body_group_count);
    for (const bool is_counted : {false, true})
        for (uint32_t i = 0; i < vehicle.bodies.size(); ++i)
            for (c_scene_vehicle_component_dynamic_base* component : vehicle.bodies[i]->dynamic_components)
            {
                c_scene_vehicle_component_wheel_advanced* const wheel = component->as_wheel_advanced();
                if (wheel && is_counted)
                    wheel->wheel_count = counts[vehicle.body_group_index[i]];
                else if (wheel)
                    ++counts[vehicle.body_group_index[i]];
            }
}

// Each step is finished for all components before the next one starts.
void c_scene_vehicle::build(const c_vehicle_build_services& world, bool reset)
{
    mm_assert(!services);
    services.emplace(world);
    if (!is_switched_off)
        collect_linked_components();
    drop_saved_transponders(world.emitters, vehicle_id);

    if (g_is_server)
        group_overlapping_bodies(world.vehicles, world.physics, *this);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->create_physics_object(world.physics, transform);

    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        if (world.resources && body->meshes)
        {
            body->upload_chunk_meshes(*world.resources);
            body->meshes->debug_mesh.upload(*world.resources);
        }

    register_components();
    const int32_t currency_before = world.game_data.currency;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        if (reset)
            body->set_ambient_temperatures(world.ocean, world.weather, transform);
        body->link_weapon_barrels();
        body->load_spawn_ammunition(world.game_data);
    }
    if (world.game_data.currency != currency_before)
        world.network.send_to_remote_peers<c_server_to_client_event_set_currency>(world.game_data.currency,
                                                                                  world.game_data.research_points);
    for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            if (const c_scene_vehicle_component_base* const second = component.get_secondary_component())
                component.create_constraint(world.physics, *component.body->physics_object,
                                            *second->body->physics_object, component.body->centre_of_mass,
                                            second->body->centre_of_mass);
        });
    connect_logic_links();
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->load_sounds(world.sounds);

    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
        {
            component->bind_sfx_definitions(vehicle_id);
            component->register_update_lists(body->update_lists);
        }
        body->build_connector_rails();
        body->set_slider_limits(world.physics);
        body->build_tracks();
        body->link_jet_engine_modules();
        body->build_ladders(world.ladders);
    }
    count_wheels(*this);

    for_each_dynamic_component([&](auto& component) { component.on_vehicle_built(world, reset); });
    if (reset)
        for_each_dynamic_component([](auto& component) { component.apply_initial_state(); });
    if (world.resources)
        for_each_dynamic_component([&](auto& component) { component.create_resources(*world.resources); });
    update_count = 0;
}

void c_scene_vehicle::release()
{
    if (services)
    {
        mm_physics_scene& physics = services->physics;
        if (services->resources)
            for_each_dynamic_component([&](auto& component) { component.release_resources(*services->resources); });
        for_each_dynamic_component(
            [&](c_scene_vehicle_component_dynamic_base& component)
            {
                if (component.get_secondary_component())
                    component.destroy_constraint(physics);
            });
        release_linked_components();
        for_each_dynamic_component([&](auto& component) { component.on_vehicle_released(*services); });

        for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
            body->release_physics(physics);
        services.reset();
    }
    clear();
}

// An output sends to all its inputs at once. If several outputs feed an input, the one with the last link wins.
void c_scene_vehicle::connect_logic_links()
{
    const auto get_output = [](const c_vehicle_logic_node_link& link)
    { return link.slot_0 ? link.slot_0->as_logic_slot() : nullptr; };
    std::unordered_map<const c_vehicle_logic_slot*, uint32_t> last_links;
    for (uint32_t i = 0; i < logic_node_links.size(); ++i)
        last_links[get_output(logic_node_links[i])] = i;
    std::vector<std::pair<uint32_t, const c_vehicle_logic_node_link*>> order;
    for (const c_vehicle_logic_node_link& link : logic_node_links)
        if (get_output(link))
            order.emplace_back(last_links[get_output(link)], &link);
    std::ranges::stable_sort(order, {}, &decltype(order)::value_type::first);
    logic_wires.clear();
    for (const auto& [position, link] : order)
        logic_wires.add(*get_output(*link), *link->slot_1->as_logic_slot());
}

void c_scene_vehicle::register_components()
{
    registries = {};
    for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            const auto add = [&](auto& list, auto* member)
            {
                if (!member)
                    return;
                list.push_back({component.body->get_index(), member});
                const auto& [x, y, z] = component.voxel_position;
                if (g_is_server)
                    registries.by_voxel.try_emplace({&list, x, y, z}, &component);
            };
            add(registries.seats, component.as_seat());
            add(registries.buttons, component.as_button());
            add(registries.signs, component.as_sign());
            add(registries.indicators, component.as_indicator());
            add(registries.water_components, component.as_water());
            if (component.definition->settings->electric_type == battery_electric_type)
                add(registries.batteries, component.as_electric());
            add(registries.steam_components, component.as_steam());
            add(registries.nuclear_components, component.as_nuclear());
            add(registries.weapons, component.as_weapon());
            add(registries.rope_hooks, component.as_rope_hook());
        });
}

void c_scene_vehicle::collect_linked_components()
{
    const auto append = [](auto& list, auto* member)
    {
        if (member)
            list.push_back(member);
    };
    for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            for_each_linked_list(services->vehicles, component, append);
            append(train_components, component.as_train());
        });
}

void c_scene_vehicle::release_linked_components()
{
    std::unordered_set<const void*> released;
    for_each_dynamic_component(
        [&](c_scene_vehicle_component_dynamic_base& component)
        {
            if (const c_scene_vehicle_component_base* const partner = component.get_partner())
                services->physics.set_activate(partner->body->physics_object);
            component.part_from_partner(services->physics);
            for_each_linked_list(services->vehicles, component,
                                 [&](auto&, const void* member)
                                 {
                                     if (member)
                                         released.insert(member);
                                 });
        });
    if (released.empty())
        return;
    const auto remove_released = [&](auto& list)
    {
        for (auto* member : std::exchange(list, {}))
            if (!released.contains(member))
                list.push_back(member);
    };
    remove_released(services->vehicles.connectors);
    remove_released(services->vehicles.belt_feed_weapons);
    remove_released(services->vehicles.dock_doors);
    remove_released(services->vehicles.nuclear_components);
    // Guns take rounds through these links before the next tick pairs the connectors again.
    for (c_scene_vehicle_component_weapon* weapon : services->vehicles.belt_feed_weapons)
        if (released.contains(weapon->belt_partner))
            weapon->belt_partner = nullptr;
}
