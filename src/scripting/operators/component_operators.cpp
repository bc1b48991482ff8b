#include "scripting/operators/script_operators.h"

#include "foundation/math/values.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/sign.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/ropes/ropes.h"

#include <lua.h>

// Calls visit(list) with the vehicle's registry of that kind.
template <class function>
static void visit_registry(const c_scene_vehicle& vehicle, e_script_component kind, function visit)
{
    const c_vehicle_component_registries& registries = vehicle.registries;
    switch (kind)
    {
    case e_script_component::sign:
        return visit(registries.signs);
    case e_script_component::button:
        return visit(registries.buttons);
    case e_script_component::seat:
        return visit(registries.seats);
    case e_script_component::dial:
        return visit(registries.indicators);
    case e_script_component::tank:
        return visit(registries.water_components);
    case e_script_component::battery:
        return visit(registries.batteries);
    case e_script_component::hopper:
        return visit(registries.steam_components);
    case e_script_component::weapon:
        return visit(registries.weapons);
    case e_script_component::rope_hook:
        return visit(registries.rope_hooks);
    }
}

c_scene_vehicle_component_dynamic_base* c_script_operators::find_component(e_script_component kind,
                                                                           const c_script_component_key& key) const
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(key.vehicle_id);
    c_scene_vehicle_component_dynamic_base* found = nullptr;
    const auto search = [&](const auto& registry)
    {
        if (!key.name)
        {
            const auto& by_voxel = vehicle->registries.by_voxel;
            const auto entry = by_voxel.find({&registry, key.voxel.x, key.voxel.y, key.voxel.z});
            found = entry != by_voxel.end() ? entry->second : nullptr;
            return;
        }
        for (uint32_t i = 0; !found && i < registry.size(); ++i)
            if (registry[i].component->custom_name == *key.name)
                found = registry[i].component;
    };
    if (vehicle)
        visit_registry(*vehicle, kind, search);
    return found;
}

void c_script_operators::push_vehicle_components(lua_State* lua, uint32_t vehicle_id) const
{
    using enum e_script_component;
    static constexpr std::pair<const char*, e_script_component> fields[] = {
        {"signs", sign},        {"buttons", button}, {"seats", seat},  {"dials", dial},          {"tanks", tank},
        {"batteries", battery}, {"hoppers", hopper}, {"guns", weapon}, {"rope_hooks", rope_hook}};
    const auto fill_array = [&](const auto& registry)
    {
        for (uint32_t i = 0; i < registry.size(); ++i)
        {
            registry[i].component->push_lua_data(lua);
            lua_rawseti(lua, -2, i + 1);
        }
    };
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    lua_newtable(lua);
    for (const auto& [name, kind] : fields)
    {
        lua_newtable(lua);
        if (vehicle)
            visit_registry(*vehicle, kind, fill_array);
        lua_setfield(lua, -2, name);
    }
}

bool c_script_operators::lacks_component(e_script_component kind, const c_script_component_key& key) const
{
    return scene.local_vehicles->find_vehicle(key.vehicle_id) && !find_component(kind, key);
}

static e_script_component get_action_target(c_script_component_action::e_kind kind)
{
    switch (kind)
    {
    case c_script_component_action::button_press:
    case c_script_component_action::keypad:
        break;
    case c_script_component_action::tank:
        return e_script_component::tank;
    case c_script_component_action::battery:
        return e_script_component::battery;
    case c_script_component_action::hopper:
        return e_script_component::hopper;
    case c_script_component_action::weapon:
        return e_script_component::weapon;
    }
    return e_script_component::button;
}

bool c_script_operators::queue_component_action(const c_script_component_key& key, c_script_component_action action)
{
    if (lacks_component(get_action_target(action.kind), key))
        return false;
    action.vehicle_id = key.vehicle_id;
    action.voxel = key.voxel;
    c_scene_vehicle_component_base* const component = find_component(get_action_target(action.kind), key);
    if (component && action.kind == c_script_component_action::tank && !component->as_water()->has_tank())
        return false; // a radiator or port
    if (key.name)
    {
        if (!component)
            return true;
        action.voxel = component->voxel_position;
    }
    scene.scripts->component_actions.push_back(action);
    return true;
}

void c_script_operators::apply_component_action(mm_network_api& network, const c_script_component_action& action,
                                                bool is_release,
                                                const std::function<bool(c_scene_vehicle_component_base&)>& is_held)
{
    constexpr uint16_t server = c_playlist_script_host::no_peer;
    constexpr float tank_units_per_liter = 0.1f;
    c_scene_vehicle_component_base* const component =
        find_component(get_action_target(action.kind), {.vehicle_id = action.vehicle_id, .voxel = action.voxel});
    if (!component)
        return;
    const c_component_address address = component->get_address();
    const float amount = max(action.value_a, 0.0f);
    const auto count = static_cast<uint32_t>(min(amount, 1e9f));
    switch (action.kind)
    {
    case c_script_component_action::button_press:
        if (component->as_button()->is_pressed == is_release && !(is_release && is_held(*component)))
            network.send_to_all<c_server_to_client_event_use_vehicle_button>(server, address, !is_release, mm_vec3(),
                                                                             false);
        return;
    case c_script_component_action::keypad:
    {
        c_scene_vehicle_component_button& keypad = *component->as_button();
        const float values[] = {action.value_a, action.value_b};
        const int32_t value_count = keypad.get_button_type() == e_button_type::keypad_double ? 2 : keypad.is_keypad();
        for (int32_t i = 0; i < value_count; ++i)
        {
            if (keypad.values[i] == values[i])
                continue;
            keypad.set_value(static_cast<uint32_t>(i), values[i]); // for the script's next call
            network.send_to_all<c_server_to_client_event_set_vehicle_button_float_input>(server, address, values[i], i);
        }
        return;
    }
    // Scripts pay for what they take out. The contents change at once, so that no request can save them until then.
    case c_script_component_action::tank:
        component->as_water()->set_level(amount * tank_units_per_liter, static_cast<uint32_t>(action.value_c));
        return network.send_to_remote_peers<c_server_to_client_event_set_vehicle_tank_level>(
            server, address, amount * tank_units_per_liter, action.value_c);
    case c_script_component_action::battery:
        component->as_electric()->set_charge(amount);
        return network.send_to_remote_peers<c_server_to_client_event_set_vehicle_battery_level>(server, address,
                                                                                                amount);
    case c_script_component_action::hopper:
        component->as_steam()->set_material(static_cast<uint32_t>(action.value_c), static_cast<float>(count));
        return network.send_to_remote_peers<c_server_to_client_event_set_vehicle_hopper_level>(
            server, address, static_cast<float>(count), action.value_c);
    case c_script_component_action::weapon:
        component->as_weapon()->set_round_count(count);
        return network.send_to_remote_peers<c_server_to_client_event_set_vehicle_gun>(server, address, count);
    }
}

void c_script_operators::set_vehicle_seat(const c_script_component_key& key, const std::array<float, 4>& axes,
                                          const std::array<bool, 6>& buttons, bool trigger)
{
    if (c_scene_vehicle_component_base* const component = find_component(e_script_component::seat, key))
        component->as_seat()->set_remote_inputs(axes[0], axes[1], axes[2], axes[3], buttons, trigger);
}

void c_script_operators::spawn_vehicle_rope(const c_script_component_key& a, const c_script_component_key& b,
                                            float length, uint32_t rope_type)
{
    constexpr float max_length = 10000; // meters
    if (!find_vehicle(a.vehicle_id) || !find_vehicle(b.vehicle_id) ||
        rope_type > static_cast<uint32_t>(e_rope_type::winch))
        return;
    const auto type = static_cast<e_rope_type>(rope_type);
    length = clamped(length, 0.0f, max_length);
    c_scene_ropes& ropes = *scene.ropes;
    if (!scene.local_vehicles->find_vehicle(a.vehicle_id) || !scene.local_vehicles->find_vehicle(b.vehicle_id))
    {
        ropes.add_pending_rope(a.vehicle_id, a.voxel, b.vehicle_id, b.voxel, type, length);
        ropes.has_unsent_ropes = true;
        return;
    }
    const auto find_free_hook = [&](const c_script_component_key& key)
    {
        c_scene_vehicle_component_base* const component = find_component(e_script_component::rope_hook, key);
        c_scene_vehicle_component_rope_hook* const hook = component ? component->as_rope_hook() : nullptr;
        const bool is_plain = hook && static_cast<e_rope_type>(hook->get_kind()) == e_rope_type::rope;
        return hook && (is_plain || !ropes.find_rope_attached_to(*hook)) ? hook : nullptr; // a plain one takes many
    };
    c_scene_vehicle_component_rope_hook *const hook_a = find_free_hook(a), *const hook_b = find_free_hook(b);
    if (hook_a && hook_b && !ropes.are_joined(*hook_a, *hook_b) &&
        ropes.create_rope(*scene.physics, *hook_a, *hook_b, type, length, /*activate*/ true))
        ropes.has_unsent_ropes = true;
}
