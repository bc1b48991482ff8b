#include "vehicle/components/machinery/water.h"

#include <lua.hpp>

#include "environment/hazards/emitter_records.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/water_trails.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

static mm_string get_fluid_name(uint32_t fluid)
{
    switch (fluid)
    {
    case fluid_fresh_water:
        return get_localized_text(e_text::fresh_water);
    case fluid_diesel:
        return get_localized_text(e_text::diesel);
    case fluid_jet_fuel:
        return get_localized_text(e_text::jet_fuel);
    case fluid_sea_water:
        return get_localized_text(e_text::sea_water);
    case fluid_slurry:
        return get_localized_text(e_text::slurry);
    case fluid_saturated_slurry:
        return get_localized_text(e_text::saturated_slurry);
    case fluid_air:
        return "Air";
    case fluid_exhaust:
        return "Exhaust";
    case fluid_oil:
        return "Oil";
    default:
        return "Steam";
    }
}

e_water_kind c_scene_vehicle_component_water::get_kind() const
{
    return static_cast<e_water_kind>(get_settings().water_component_type);
}

bool c_scene_vehicle_component_water::is_linked_to_compartment() const
{
    constexpr uint32_t linked_kinds[] = {0, 1, 7, 9, 12, 15, 19, 23, 26};
    return has_valid_rotation() && std::ranges::count(linked_kinds, get_settings().water_component_type) != 0;
}

float c_scene_vehicle_component_water::get_capacity() const
{
    return static_cast<float>(get_voxel_count()) * 0.015625f * 100 * (get_kind() == e_water_kind::large_tank ? 100 : 1);
}

void c_scene_vehicle_component_water::set_level(float amount, uint32_t fluid)
{
    if (!has_tank() || fluid >= fluid_type_count)
        return;
    c_vehicle_fluid_contents& store = is_tank() ? contents : compartment->contents;
    store.clear();
    store.vol[fluid] = store.vol_total = clamped(amount, 0.0f, is_tank() ? get_capacity() : compartment->capacity);
    if (!is_tank())
        compartment->update_fill();
}

float c_scene_vehicle_component_water::get_requested_fill() const
{
    if (fluid_type >= fluid_type_count)
        return 0;
    if (is_tank())
        return clamped(get_capacity() - contents.vol_total, 0.0f, fill_fraction * get_capacity());
    if (get_kind() == e_water_kind::compartment_tank && compartment)
        return fill_fraction * max(compartment->capacity - compartment->contents.vol_total, 0.0f);
    return 0;
}

void c_scene_vehicle_component_water::add_fill(float amount)
{
    if (!(amount > 0))
        return;
    c_vehicle_fluid_contents& store = is_tank() ? contents : compartment->contents;
    store.vol[fluid_type] += amount;
    store.update_total();
    if (!is_tank())
        compartment->update_fill();
}

void c_scene_vehicle_component_water::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("fluid_type", fluid_type);
        serialize_fill(archive, "fill_fraction", fill_fraction);
        archive.serialize("fluid_mask", fluid_mask, ~0u);
    }
    if (!context.has_flag(context.running))
        return;
    if (is_tank() || get_kind() == e_water_kind::radiator)
        archive.serialize("contents", contents, context);
    archive.serialize("ambient_temperature", ambient_temperature, 20.0f);
    archive.serialize("is_open", is_open);
    if (is_worked_by_hand())
        serialize_press(archive, pressed);
}

void c_scene_vehicle_component_water::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    if (is_tank() || get_kind() == e_water_kind::compartment_tank)
    {
        std::vector<c_property_option> options;
        for (uint32_t fluid = 0; fluid < fluid_type_count; ++fluid)
            if (fluid != fluid_oil || get_game_mode_settings().infinite_money) // oil has to be pumped
                options.emplace_back(fluid, get_fluid_name(fluid));
        rows.add_dropdown(get_localized_text(e_text::fluid_type), &fluid_type, std::move(options));
        rows.add_slider(get_localized_text(e_text::fluid_level), "%.0f%%", 0, 100, 1, &fill_fraction, 0.01f);
    }
    if (get_kind() == e_water_kind::solid_filler)
        return;
    rows.begin_collapsible_section(get_localized_text(e_text::fluid_filter));
    for (uint32_t fluid = 0; fluid < fluid_type_count; ++fluid)
        rows.add_flag(get_fluid_name(fluid), &fluid_mask, fluid);
    rows.end_collapsible_section();
}

void c_scene_vehicle_component_water::add_to_hull(c_vehicle_hull& hull) const
{
    if (!is_linked_to_compartment())
        return;
    const e_water_kind kind = get_kind();
    const mm_vec3i signs = definition->get_mirror_signs();
    if (kind == e_water_kind::solid_filler)
        hull.add_solid_room(to_body_voxel(get_settings().compartment_sample_pos * signs));
    else if (!definition->buoyancy_surfaces.empty() &&
             (kind == e_water_kind::port || kind == e_water_kind::port_end || kind == e_water_kind::compartment_tank))
        hull.add_room_seed(voxel_position, rotation * mm_vec3i{0, signs.y, 0});
}

uint32_t c_scene_vehicle_component_water::find_compartment(const c_vehicle_hull& hull) const
{
    return is_linked_to_compartment() ? find_neighbour_at_offset(hull, get_settings().compartment_sample_pos)
                                      : c_vehicle_hull::no_compartment;
}

void c_scene_vehicle_component_water::bind_neighbours(const c_vehicle_hull& hull, uint32_t, uint32_t)
{
    compartment_index = find_compartment(hull);
    compartment = compartment_index < hull.compartments.size() ? hull.compartments[compartment_index].get() : nullptr;
}

void c_scene_vehicle_component_water::use(bool press, const mm_vec3&, bool)
{
    if (!is_worked_by_hand())
        return;
    if (press && !pressed && get_kind() == e_water_kind::hand_valve)
        is_open = !is_open;
    pressed = press;
}

void c_scene_vehicle_component_water::update(const c_component_tick& context)
{
    if (is_tank())
    {
        contents.convert_fuel_by_temperature();
        update_store(context, contents, get_capacity());
    }
    else if (get_kind() == e_water_kind::radiator)
    {
        constexpr float cooling_per_tick = 0.01f;
        const float surroundings =
            compartment && !compartment->is_dry() ? compartment->contents.temp : ambient_temperature;
        contents.temp += (surroundings - contents.temp) * cooling_per_tick * get_condition();
        update_store(context, contents, get_capacity());
    }
    else if (get_kind() == e_water_kind::compartment_tank)
    {
        if (!compartment)
            return;
        update_store(context, compartment->contents, compartment->capacity);
        compartment->update_fill();
    }
    else if (get_kind() == e_water_kind::cannon)
        update_cannon(context);
    else if (is_linked_to_compartment())
        update_port(context);
    else if (fluids.size() >= 2)
        update_valve();
}

float c_scene_vehicle_component_water::exchange_freely(uint32_t index, c_vehicle_fluid_contents& store, float capacity,
                                                       float pressure, uint32_t kind_mask)
{
    c_vehicle_fluid_contents moved;
    fluids[index].exchange_with_reservoir(
        get_world_position(),
        {.max_drain = capacity - store.vol_total, .ambient_pressure = pressure, .kind_mask = kind_mask}, store, moved);
    return moved.vol_total;
}

// Returns the pressure at a point of the pipes, in meters of water, from a surface at this height outside them. It
// grows ever more slowly, so that pumps and engines can press against it at any depth.
static float get_pressure_below(float surface, const c_vehicle_fluid_network& pipes, const mm_vec3d& point)
{
    constexpr float max_pressure = 8;
    const float depth = surface - static_cast<float>(pipes.centre.y);
    const float pressure = depth > 0 ? depth * max_pressure / (depth + max_pressure) : depth;
    return pressure + static_cast<float>(pipes.centre.y - point.y);
}

// Returns the pressure of the compartment's contents against the pipes. To a part above their surface, liquids have to
// be lifted, but what comes out of the pipes there falls in freely.
float c_scene_vehicle_component_water::get_compartment_pressure(uint32_t index) const
{
    if (compartment->is_dry())
        return 0;
    const mm_vec3d position = get_world_position();
    const float pressure = get_pressure_below(compartment->get_water_level(), *fluids[index].network, position);
    return pressure < 0 ? clamped(fluids[index].get_pressure_at(position), pressure, 0.0f) : pressure;
}

void c_scene_vehicle_component_water::update_store(const c_component_tick& context, c_vehicle_fluid_contents& store,
                                                   float capacity)
{
    for (uint32_t i = 0; i < fluids.size(); ++i)
        if (fluids[i].is_connected())
            exchange_freely(i, store, capacity,
                            get_kind() == e_water_kind::compartment_tank ? get_compartment_pressure(i) : 0, fluid_mask);
    write_number(0, store.vol_total * 10); // liters
    publish_radiation(context, radiation, store.vol_total > 0 ? store.rad : 0);
}

// Leaves the oil and fuel that have flowed out of the pipes on the sea, and takes what has flowed in off it.
static void exchange_with_spill(c_scene_oil_spill& spill, const c_vehicle_fluid_contents& pipes_before,
                                c_vehicle_fluid_contents& pipes, uint32_t vehicle_id, const mm_vec3d& position)
{
    float spilled = 0;
    for (const e_fluid_type type : {fluid_diesel, fluid_jet_fuel, fluid_oil})
        spilled += pipes_before.vol[type] - pipes.vol[type];
    if (spilled == 0)
        return;
    const float missing = spill.add_oil(spilled, static_cast<int32_t>(vehicle_id), position) - spilled;
    if (spilled > 0 || !(missing > 0))
        return;
    pipes.vol[fluid_oil] = max(pipes.vol[fluid_oil] - missing, 0.0f);
    pipes.update_total();
}

// Returns the kinds of `fluid_mask` that the compartment lets through to or from the pipes in this tick.
static uint32_t get_passing_fluids(const c_vehicle_compartment& compartment, const c_vehicle_fluid_slot& slot,
                                   uint32_t fluid_mask)
{
    const bool flows_out = slot.flow < 0;
    return flows_out && compartment.is_outlet_closed ? 0 : fluid_mask;
}

// Connects the pipes to the compartment or, without one, to the water or the air around the vehicle. Gases that leave a
// port escape.
void c_scene_vehicle_component_water::update_port(const c_component_tick& context)
{
    for (uint32_t i = 0; i < fluids.size(); ++i)
    {
        if (!fluids[i].is_connected())
            continue;
        if (!compartment)
        {
            exchange_with_surroundings(i, context);
            continue;
        }
        if (compartment->contents.vol_total > 0)
            exchange_freely(i, compartment->contents, compartment->capacity, get_compartment_pressure(i),
                            get_passing_fluids(*compartment, fluids[i], fluid_mask));
        else
        {
            constexpr float unlimited = 1000;
            c_vehicle_fluid_contents air = {.vol_total = unlimited, .temp = ambient_temperature};
            air.vol[fluid_air] = unlimited;
            const float temperature = fluids[i].network->contents.temp;
            if (exchange_freely(i, air, unlimited + compartment->capacity, 0, fluid_mask) > 0)
            {
                compartment->contents = air;
                compartment->contents.temp = temperature;
            }
        }
        compartment->contents.remove_gases();
        compartment->update_fill();
    }
    if (compartment)
        write_number(0, compartment->contents.vol_total * 10);
}

void c_scene_vehicle_component_water::exchange_with_surroundings(uint32_t index, const c_component_tick& context)
{
    constexpr float unlimited = 1000;
    const mm_vec3d position = get_world_position();
    c_vehicle_fluid_contents outside = {.vol_total = unlimited, .temp = ambient_temperature};
    float pressure = 0;
    if (const float surface = get_surrounding_water_level(*body, position, context.ocean); surface > position.y)
    {
        // Other pipes only serve machines, which could hardly press their cooling water out against the pressure.
        if (fluids[index].network->users & fluid_users_stores)
            pressure = get_pressure_below(surface, *fluids[index].network, position);
        // Only a port that keeps sea water out skims. Oil in every ship's pipes would starve boilers and feed fires.
        const bool skims = (fluid_mask & 1u << fluid_sea_water) == 0;
        const float oil_share = skims ? context.oil_spill.get_inflow_share(position) : 0;
        outside.vol[fluid_oil] = unlimited * oil_share;
        outside.vol[fluid_sea_water] = unlimited * (1 - oil_share);
    }
    else
        outside.vol[fluid_air] = unlimited;
    c_vehicle_fluid_contents& pipes = fluids[index].network->contents;
    const c_vehicle_fluid_contents before = pipes;
    exchange_freely(index, outside, 2 * unlimited, pressure, fluid_mask);
    exchange_with_spill(context.oil_spill, before, pipes, context.vehicle_id, position);
}

void c_scene_vehicle_component_water::update_valve()
{
    constexpr float hand_pump_head = 10, hand_pump_opening = 0.0235f; // a person moves one or two liters per second
    const bool is_pump = get_kind() == e_water_kind::hand_pump;
    float opening = number_inputs.empty() ? read_bool(0, true) : read_number(0);
    if (is_worked_by_hand())
        opening = !is_pump ? is_open : pressed ? hand_pump_opening : 0;
    const mm_vec3d position = get_world_position();
    c_vehicle_fluid_contents moved;
    fluids[0].exchange_with_slot(fluids[1], position, position, is_pump ? hand_pump_head : 0,
                                 clamped(opening, 0.0f, 1.0f) * get_condition(), is_pump, fluid_mask, moved);
    write_number(0, moved.vol_total * 10 * ticks_per_second); // liters per second
    if (!is_pump)
        return;
    moved.remove_gases();
    pumped_flow = moved.vol_total * 10 * ticks_per_second;
    pumped_fluid = static_cast<uint32_t>(std::ranges::max_element(moved.vol) - moved.vol);
}

// Throws water from the pipes along the front axis. Like a fire hose, it reaches as far as the pressure or the flow
// drives it. Joints and hoses on the way take most of the pressure, but not the flow: the nozzle makes up for it.
void c_scene_vehicle_component_water::update_cannon(const c_component_tick& context)
{
    constexpr float max_flow = 0.05f; // 30 liters per second
    constexpr float min_flow = 0.001f, muzzle = 0.5f, width = 2;
    constexpr float top_speed = 2, full_pressure = 50; // the speed is in meters per tick, of which the jet takes half
    if (fluids.empty())
        return;
    const mm_vec3d position = get_world_position();
    const float pressure = clamped(fluids[0].get_pressure_at(position) / full_pressure, 0.0f, 2.0f);
    const float flow = fluids[0].drain_through_nozzle(
        position,
        {.max_drain = max_flow, .opening = read_bool(0, true) ? get_condition() : 0, .kind_mask = fluid_mask});
    write_number(0, flow * 10 * ticks_per_second); // liters per second
    if (flow <= min_flow)
    {
        jet = nullptr;
        return;
    }
    if (!jet)
        jet = context.water_trails.add_trail(true);
    const mm_vec3 forward = get_world_direction({0, 0, definition->get_mirror_signs().z < 0 ? -1.0f : 1.0f});
    const mm_vec3d nozzle = position + vec3d_init_from_vec3(forward * muzzle);
    const mm_vec3 own_speed = propulsion::velocity_at(context.body_object, nozzle) * (2 / ticks_per_second);
    const float surplus = min(fluids[0].demand / (2 * max_flow), 1.0f); // 1 if twice as much could flow
    const float speed = top_speed * max(pressure, surplus) * std::sqrt(flow / max_flow);
    jet->push(nozzle, forward * speed + own_speed, false, {}, width);
}

int c_scene_vehicle_component_water::push_lua_data(lua_State* lua) const
{
    const int table = c_machinery_component::push_lua_data(lua);
    const bool uses_compartment = get_kind() == e_water_kind::compartment_tank && compartment;
    const c_vehicle_fluid_contents& store = uses_compartment ? compartment->contents : contents;
    lua_pushnumber(lua, store.vol_total * 10);
    lua_setfield(lua, table, "value");
    lua_newtable(lua);
    for (uint32_t fluid = 0; fluid < fluid_type_count; ++fluid)
    {
        lua_pushnumber(lua, store.vol[fluid] * 10);
        lua_rawseti(lua, -2, fluid);
    }
    lua_setfield(lua, table, "values");
    lua_pushnumber(lua, (uses_compartment ? compartment->capacity : get_capacity()) * 10);
    lua_setfield(lua, table, "capacity");
    lua_pushnumber(lua, fluid_type);
    lua_setfield(lua, table, "fluid_type");
    return table;
}

// Returns whether a pipe, valve or the like turns its connection to the opening of a port, which joins no pipes.
bool c_scene_vehicle_component_water::opens_onto_pipe() const
{
    if (get_kind() != e_water_kind::port || !body)
        return false;
    const mm_vec3i voxel = to_body_voxel(get_settings().compartment_sample_pos * definition->get_mirror_signs());
    const c_scene_vehicle_component_base* const part = body->find_component_at_voxel(voxel);
    const c_vehicle_component_surface* const surface =
        part ? part->find_surface_at(part->to_definition_voxel(voxel),
                                     vector_to_voxel_direction(to_body_voxel({}) - voxel))
             : nullptr;
    constexpr auto pipe = static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_transmission_line);
    return surface && surface->shape == surface_shape_round_port &&
           (surface->trans_type == surface_passes_fluids || part->get_type() == pipe);
}

std::vector<mm_string> c_scene_vehicle_component_water::list_build_faults() const
{
    std::vector<mm_string> faults = c_machinery_component::list_build_faults();
    if (opens_onto_pipe())
        faults.push_back("Pipes connect at the other side");
    return faults;
}

bool c_scene_vehicle_component_water::needs_pipe(uint32_t) const
{
    return joins_pipes() || get_kind() == e_water_kind::cannon ||
           (get_kind() == e_water_kind::radiator && std::ranges::none_of(fluids, &c_vehicle_fluid_slot::is_connected));
}

bool c_scene_vehicle_component_water::joins_pipes() const
{
    return fluids.size() == 2 && (get_kind() == e_water_kind::valve || is_worked_by_hand());
}

uint32_t c_scene_vehicle_component_water::get_fluid_sources(const c_vehicle_fluid_slot& slot) const
{
    // An empty tank can be filled in play, and crude oil can be refined.
    const bool is_known = is_tank() && fill_fraction > 0 && fluid_type < fluid_type_count && fluid_type != fluid_oil;
    return is_known ? 1u << fluid_type : c_machinery_component::get_fluid_sources(slot);
}

uint32_t c_scene_vehicle_component_water::get_fluid_users(const c_vehicle_fluid_slot& slot) const
{
    const bool is_port = is_linked_to_compartment() && get_kind() != e_water_kind::radiator;
    if (is_tank() || (is_port && compartment))
        return fluid_users_stores;
    return is_port ? fluid_users_none : c_machinery_component::get_fluid_users(slot);
}

// Returns the fluid's name, or the volume of each fluid of a mixture.
static mm_string describe_fluids(const c_vehicle_fluid_contents& store)
{
    constexpr float min_share = 0.01f, min_volume = 0.05f; // of what is named; the latter reads "1 L"
    mm_string mixture;
    for (uint32_t fluid = 0; fluid < fluid_type_count; ++fluid)
    {
        if (store.vol[fluid] > (1 - min_share) * store.vol_total)
            return " " + get_fluid_name(fluid);
        if (store.vol[fluid] > max(min_share * store.vol_total, min_volume))
            mixture += (mixture.empty() ? ": " : ", ") + mm_string::from_float(store.vol[fluid] * 10, "%.0f L ") +
                       get_fluid_name(fluid);
    }
    return mixture;
}

static mm_string describe_contents(const c_vehicle_fluid_contents& store, float capacity)
{
    return mm_string::from_float(store.vol_total * 10, "\n%.0f") + mm_string::from_float(capacity * 10, " / %.0f L") +
           describe_fluids(store);
}

// An engine runs on for minutes with what an empty tank leaves in the pipes.
mm_string c_scene_vehicle_component_water::describe_pipes() const
{
    c_vehicle_fluid_contents pipes;
    for (const c_vehicle_fluid_slot& slot : fluids)
        if (slot.network && (&slot == &fluids[0] || slot.network != fluids[0].network))
            for (uint32_t fluid = 0; fluid < fluid_type_count; ++fluid)
                pipes.vol[fluid] += slot.network->contents.vol[fluid];
    pipes.remove_gases();
    constexpr float min_volume = 0.05f; // half a liter
    return pipes.vol_total > max(contents.vol_total, min_volume)
               ? mm_string::from_float(pipes.vol_total * 10, "\nThe pipes hold %.0f L") + describe_fluids(pipes)
               : mm_string();
}

mm_string c_scene_vehicle_component_water::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (is_tank())
        text += describe_contents(contents, get_capacity()) + describe_pipes();
    else if (get_kind() == e_water_kind::compartment_tank && compartment)
        text += describe_contents(compartment->contents, compartment->capacity);
    else if (get_kind() == e_water_kind::hand_pump && pressed)
    {
        constexpr float min_flow = 0.05f; // which reads "0.1"
        text += pumped_flow < min_flow
                    ? mm_string("\nPumps nothing")
                    : mm_string::from_float(pumped_flow, "\nPumps %.1f L/s ") + get_fluid_name(pumped_fluid);
    }
    return text;
}

void c_scene_vehicle_component_water::refund_contents(c_component_refund& refund)
{
    if (is_tank())
        refund.take_fuel(contents);
}
