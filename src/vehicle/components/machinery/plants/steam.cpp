#include "vehicle/components/machinery/plants/steam.h"

#include <lua.hpp>

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "physics/physics_ghost_object.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/mineral_manager.h"

static constexpr uint32_t ticks_per_unit = 600;  // to smelt one ingot
static constexpr uint32_t ticks_per_coal = 3600; // of a firebox
static constexpr float boiling_point = 100;
static constexpr float latent_heat = 540; // degrees by which the heat that boils water would warm it
static constexpr float drill_length = 1;  // meters
static constexpr float max_boiler_temperature = 350;
static constexpr uint32_t steam_mask = 1 << fluid_steam;

e_steam_kind c_scene_vehicle_component_steam::get_kind() const
{
    return static_cast<e_steam_kind>(get_settings().steam_component_type);
}

bool c_scene_vehicle_component_steam::has_room() const
{
    return coal_island && coal_island->has_room();
}

bool c_scene_vehicle_component_steam::holds_coal() const
{
    return coal_island && coal_island->get_total() > 0;
}

uint32_t c_scene_vehicle_component_steam::get_content_kind() const
{
    if (!holds_coal())
        return c_vehicle_coal_island::coal;
    const auto& amount = coal_island->amount;
    const auto rank = [](int32_t count) { return count > 0 ? int64_t{count} : INT64_MAX; };
    return static_cast<uint32_t>(std::ranges::min_element(amount, {}, rank) - amount.begin());
}

void c_scene_vehicle_component_steam::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        serialize_fill(archive, "fill_fraction", fill_fraction);
        archive.serialize("convert_type", convert_type);
        archive.serialize("accepted_types", accepted_types, ~0u);
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("water", water);
    archive.serialize("water_target", water_target);
    if (!fluids.empty())
        archive.serialize("contents", contents, context);
    archive.serialize("temperature", temperature, 20.0f);
    archive.serialize("ambient_temperature", ambient_temperature, 20.0f);
    archive.serialize("work_ticks", work_ticks);
    work_ticks = min(work_ticks, get_kind() == e_steam_kind::firebox ? ticks_per_coal : ticks_per_unit);
}

void c_scene_vehicle_component_steam::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    const e_steam_kind kind = get_kind();
    if (is_hopper() || kind == e_steam_kind::boiler)
        rows.add_slider(is_hopper() ? mm_string("Coal Level") : get_localized_text(e_text::fluid_level), "%.0f%%", 0,
                        100, 1, &fill_fraction, 0.01f);
    else if (kind == e_steam_kind::funnel)
    {
        for (uint32_t material = 0; material < c_vehicle_coal_island::material_count; ++material)
            rows.add_flag(get_resource_item_name(static_cast<int32_t>(material)), &accepted_types, material);
    }
    else if (kind == e_steam_kind::furnace || kind == e_steam_kind::large_furnace)
    {
        std::vector<c_property_option> products;
        for (uint32_t i = 0; i < static_cast<uint32_t>(e_mineral_converter_type::count); ++i)
            products.emplace_back(i,
                                  get_resource_item_name(static_cast<int32_t>(c_vehicle_coal_island::first_ingot + i)));
        rows.add_dropdown("Product", &convert_type, std::move(products));
    }
}

void c_scene_vehicle_component_steam::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                     const mm_vec3&)
{
    if (get_kind() != e_steam_kind::drill)
        return;
    drill_ghost = propulsion::create_sphere_ghost(physics, get_drill_head_center(), 0.3f);
    physics.set_object_ghost_ignore_collisions(drill_ghost, &body_object, true);
}

mm_vec3d c_scene_vehicle_component_steam::get_drill_head_center() const
{
    return get_world_position() + vec3d_init_from_vec3(get_world_up() * drill_length);
}

void c_scene_vehicle_component_steam::destroy_physics(mm_physics_scene& physics)
{
    if (drill_ghost)
        physics.destroy_ghost(std::exchange(drill_ghost, nullptr));
}

void c_scene_vehicle_component_steam::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
    if (get_kind() == e_steam_kind::drill)
        lists.contacts[3].push_back(this);
}

void c_scene_vehicle_component_steam::on_vehicle_built(const c_vehicle_build_services& services, bool)
{
    if (!g_is_server)
        return;
    if (get_kind() == e_steam_kind::funnel)
    {
        // The space from the funnel's own voxels to half a meter beyond its mouth.
        const double up = definition->get_mirror_signs().y * 0.5;
        const mm_vec3d margin = {0.125, 0.125, 0.125};
        mm_aabb box = {vec3d_init_from_vec3(voxel_to_position(definition->voxel_min)) - margin,
                       vec3d_init_from_vec3(voxel_to_position(definition->voxel_max)) + margin};
        (up > 0 ? box.max : box.min).y += up;
        collector = services.emitters.add_steam_entry(get_world_transform(), box, accepted_types);
        collector->component = this;
    }
    else if (get_kind() == e_steam_kind::drill)
    {
        drill_head = std::make_shared<c_drill_head>(c_drill_head{this, get_world_position(), get_world_position()});
        services.machinery.drill_heads.push_back(drill_head);
    }
}

void c_scene_vehicle_component_steam::on_vehicle_released(const c_vehicle_build_services&)
{
    if (collector)
        std::exchange(collector, nullptr)->component = nullptr;
    if (drill_head)
        std::exchange(drill_head, nullptr)->drill = nullptr;
}

void c_scene_vehicle_component_steam::update(const c_component_tick& context)
{
    switch (get_kind())
    {
    case e_steam_kind::boiler:
        update_boiler();
        break;
    case e_steam_kind::condenser:
        update_condenser();
        break;
    case e_steam_kind::turbine:
        update_turbine();
        break;
    case e_steam_kind::piston:
        update_piston();
        break;
    case e_steam_kind::firebox:
        update_firebox();
        break;
    case e_steam_kind::furnace:
    case e_steam_kind::large_furnace:
        update_furnace();
        break;
    case e_steam_kind::drill:
        update_drill(context);
        break;
    case e_steam_kind::funnel:
        if (collector)
            collector->transform = get_world_transform();
        break;
    case e_steam_kind::duct:
    case e_steam_kind::hopper:
        write_number(0, static_cast<float>(coal_island->get_total()));
        break;
    }
    publish_heat(context, heat, temperature);
}

void c_scene_vehicle_component_steam::update_firebox()
{
    constexpr float flame_temperature = 600;
    int32_t& coal = coal_island->amount[c_vehicle_coal_island::coal];
    const bool is_lit = read_bool(0) && get_condition() > 0, is_free = get_game_mode_settings().infinite_fuel;
    if (is_lit && work_ticks == 0 && (is_free || coal > 0))
    {
        coal -= !is_free;
        work_ticks = ticks_per_coal;
    }
    const bool is_burning = is_lit && work_ticks > 0;
    work_ticks -= is_burning;
    const float target =
        is_burning ? lerp(ambient_temperature, flame_temperature, get_condition()) : ambient_temperature;
    temperature += (target - temperature) * 0.002f;
    write_number(0, temperature);
    write_number(1, static_cast<float>(coal));
}

void c_scene_vehicle_component_steam::bind_neighbours(const c_vehicle_hull& hull, uint32_t, uint32_t)
{
    compartment = nullptr;
    touched_compartments.clear();
    if (get_kind() != e_steam_kind::boiler || !has_valid_rotation())
        return;
    const auto get_compartment = [&](uint32_t index)
    { return index < hull.compartments.size() ? hull.compartments[index].get() : nullptr; };
    compartment = get_compartment(find_neighbour_at_offset(hull, get_settings().compartment_sample_pos));
    for (const c_vehicle_component_voxel& voxel : get_voxels())
        for (uint32_t side = 0; side < 6; ++side)
        {
            c_vehicle_compartment* const touched =
                get_compartment(hull.find_compartment(to_body_voxel(voxel.position) + voxel_direction(side)));
            if (touched && std::ranges::find(touched_compartments, touched) == touched_compartments.end())
                touched_compartments.push_back(touched);
        }
}

// Returns the compartment with the hottest water that touches the boiler. Only the one at its left may also cool it:
// elsewhere, bilge water would put out the steam.
c_vehicle_compartment* c_scene_vehicle_component_steam::find_heating_compartment() const
{
    c_vehicle_compartment* hottest = compartment && !compartment->is_dry() ? compartment : nullptr;
    float temp = hottest ? max(hottest->contents.temp, contents.temp) : contents.temp;
    for (c_vehicle_compartment* const touched : touched_compartments)
        if (!touched->is_dry() && touched->contents.temp > temp)
        {
            hottest = touched;
            temp = touched->contents.temp;
        }
    return hottest;
}

// Fluid node 0 takes water and node 1 gives steam. Heat is in degrees x units of water.
void c_scene_vehicle_component_steam::update_boiler()
{
    constexpr float fire_conduction = 0.0025f, water_conduction = 0.008f, heat_loss = 0.0003f;
    constexpr float degrees_per_steam = 100; // by which the pressure of one unit raises the boiling point
    const auto get_water = [this] { return contents.vol[fluid_fresh_water] + contents.vol[fluid_sea_water]; };
    float heat_flow = (ambient_temperature - contents.temp) * heat_loss;
    for (const c_vehicle_coupling_slot& slot : couplings)
    {
        const c_scene_vehicle_component_steam* const other = slot.partner ? slot.partner->as_steam() : nullptr;
        if (other && other->get_kind() == e_steam_kind::firebox)
            heat_flow += max(other->temperature - contents.temp, 0.0f) * fire_conduction;
    }
    if (c_vehicle_compartment* const bath = find_heating_compartment())
    {
        const float exchanged = (bath->contents.temp - contents.temp) * water_conduction;
        bath->contents.temp -= exchanged / max(bath->contents.vol_total, 1.0f);
        heat_flow += exchanged;
    }
    contents.temp += heat_flow / max(get_water(), 1.0f);

    const float excess = contents.temp - boiling_point - degrees_per_steam * contents.vol[fluid_steam];
    if (const float water = get_water(); excess > 0 && water > 0)
    {
        const float boiled = min(0.1f * excess / latent_heat, 1.0f);
        for (const e_fluid_type type : {fluid_fresh_water, fluid_sea_water})
        {
            contents.vol[fluid_steam] += boiled * contents.vol[type];
            contents.vol[type] *= 1 - boiled;
        }
        contents.temp -= boiled * latent_heat;
    }
    if (get_condition() == 0)
        contents.vol[fluid_steam] = 0; // it leaks
    contents.update_total();
    const auto capacity = static_cast<float>(get_voxel_count());
    // Air escapes from the feed pipe. Otherwise, a port that has surfaced once would block the feed.
    exchange_fluid(0, e_port::intake, contents, capacity, 1 << fluid_fresh_water | 1 << fluid_sea_water, 1,
                   1 << fluid_air);
    exchange_fluid(1, e_port::outlet, contents, capacity, steam_mask);
    temperature = contents.temp = finite_or_zero(contents.temp);
    update_overheating(temperature, max_boiler_temperature);
    water_target = 0.1f * get_water();
    water += (water_target - water) * 0.05f;
    write_number(0, temperature);
    write_number(1, water * 100); // liters
    write_number(2, contents.vol[fluid_steam] * 10);
}

// Fluid node 0 takes steam and node 1 gives water.
void c_scene_vehicle_component_steam::update_condenser()
{
    const float condensed = contents.vol[fluid_steam] * 0.05f * get_condition();
    contents.vol[fluid_steam] -= condensed;
    contents.vol[fluid_fresh_water] += condensed;
    temperature = contents.temp += (ambient_temperature - contents.temp) * 0.01f;
    const float capacity = 2.0f * static_cast<float>(get_voxel_count());
    exchange_fluid(0, e_port::intake, contents, capacity, steam_mask);
    exchange_fluid(1, e_port::outlet, contents, capacity, ~steam_mask);
    write_number(0, temperature);
}

// Takes steam from fluid node 0 and returns the work that it does on a shaft. The used steam leaves through node 1, or
// escapes if no pipe is connected there.
float c_scene_vehicle_component_steam::take_steam()
{
    constexpr float cylinder_volume = 1;
    const float work_per_volume = get_settings().engine_max_force / charge_per_work; // the definition has kJ
    const float taken = exchange_fluid(0, e_port::intake, contents, cylinder_volume, steam_mask);
    if (fluids.size() > 1 && fluids[1].is_connected())
        exchange_fluid(1, e_port::outlet, contents, cylinder_volume);
    else
        contents.clear();
    return taken * work_per_volume * get_condition();
}

void c_scene_vehicle_component_steam::update_piston()
{
    constexpr float max_rps = 10, inertia = 10;
    c_vehicle_steam_piston_island& pistons = *steam_piston_island;
    if (train_group)
    {
        // Power is force x speed, so a standing train gets the most force. At the piston's highest speed, the steam
        // passes through without pushing. If the piston took none, the boiler would overheat.
        constexpr float drive_per_work = 3.2f, min_turn_rate = 2;
        const float turn_rate = std::abs(train_group->wheel_turn_rate);
        train_group->drive +=
            take_steam() * drive_per_work / max(turn_rate, min_turn_rate) * clamped(max_rps - turn_rate, 0.0f, 1.0f);
    }
    else if (pistons.rotations_per_second < max_rps)
        pistons.force += min(take_steam() / (inertia * max(std::abs(pistons.rotations_per_second), 1.0f)), 1.0f);
    for (c_vehicle_torque_slot& shaft : shafts)
    {
        if (!shaft.network)
            continue;
        shaft.mass = inertia;
        shaft.demand = pistons.rotations_per_second;
        pistons.rotations_per_second = shaft.flow; // a load slows the pistons
    }
    write_number(0, pistons.rotations_per_second);
}

void c_scene_vehicle_component_steam::update_turbine()
{
    constexpr float max_rps = 30, inertia = 10;
    for (c_vehicle_torque_slot& shaft : shafts)
    {
        const float speed = std::abs(shaft.flow);
        shaft.mass = inertia;
        shaft.demand = shaft.flow;
        if (speed < max_rps)
            shaft.demand += min(take_steam() / (inertia * max(speed, 1.0f)), 1.0f);
        write_number(0, shaft.flow);
    }
}

// What a furnace smelts, by e_mineral_converter_type.
static constexpr uint32_t raw_materials[] = {1, 6, 2, 4, 3, 5};

void c_scene_vehicle_component_steam::update_furnace()
{
    constexpr float power_draw = 0.05f;
    const auto product = static_cast<uint32_t>(convert_type);
    if (product >= std::size(raw_materials) || !read_bool(0, true))
        return;
    int32_t& raw = coal_island->amount[raw_materials[product]];
    if (raw <= 0)
        return;
    supplied_work += draw_working_power(power_draw); // a weak supply or a damaged furnace takes longer
    if (supplied_work < 1)
        return;
    --supplied_work;
    if (++work_ticks < ticks_per_unit)
        return;
    work_ticks = 0;
    --raw;
    ++coal_island->amount[c_vehicle_coal_island::first_ingot + product];
}

void c_scene_vehicle_component_steam::update_drill(const c_component_tick& context)
{
    constexpr float full_speed = 10, power_draw = 0.0005f;
    drill_speed = read_bool(0) ? full_speed * draw_working_power(power_draw) : 0;
    drill_turns = std::fmod(drill_turns + drill_speed * 0.2f / ticks_per_second, 1.0f);
    mm_mat4d head;
    head.columns[3].xyz = get_drill_head_center();
    if (drill_ghost)
        context.physics.set_transform_ghost(drill_ghost, head);
    if (!drill_head)
        return;
    write_bool(0, std::exchange(drill_head->in_deposit, false));
    drill_head->base_point = get_world_position();
    drill_head->head_point = head.columns[3].xyz;
}

void c_scene_vehicle_component_steam::collect_contacts(std::vector<c_component_contact>& contacts) const
{
    if (!drill_ghost || drill_speed == 0)
        return;
    for (const mm_physics_ghost_contact& contact : drill_ghost->contacts)
        contacts.push_back({contact.other, drill_speed});
}

mm_mat4d c_scene_vehicle_component_steam::get_moving_part_pose() const
{
    if (get_kind() != e_steam_kind::piston)
        return make_spin_about_y(drill_turns);
    const float phase = train_group           ? train_group->wheel_phase
                        : steam_piston_island ? steam_piston_island->cam_rotation
                                              : 0;
    return propulsion::make_frame({}, {0, get_settings().piston_cam * std::sin(2 * pi * phase), 0});
}

// A boiler starts full, and used steam may escape.
bool c_scene_vehicle_component_steam::needs_pipe(uint32_t index) const
{
    const e_steam_kind kind = get_kind();
    return kind == e_steam_kind::condenser || (kind == e_steam_kind::boiler && index == 1) ||
           ((kind == e_steam_kind::turbine || kind == e_steam_kind::piston) && index == 0);
}

// A piston can also drive a wheel set, or the shaft of the piston that it is coupled to.
bool c_scene_vehicle_component_steam::needs_shaft(uint32_t) const
{
    return std::ranges::none_of(couplings, [](const auto& slot) { return slot.partner != nullptr; });
}

std::vector<mm_string> c_scene_vehicle_component_steam::list_build_faults() const
{
    std::vector<mm_string> faults = c_machinery_component::list_build_faults();
    if (get_kind() == e_steam_kind::drill && !is_in_world() && starts_full_of_coal(*this))
        faults.push_back("No room for ore in the hopper: set its Coal Level to 0");
    return faults;
}

static mm_string describe_materials(const c_vehicle_coal_island& store)
{
    mm_string text = mm_string::from_int(static_cast<int32_t>(store.get_total()), "\n%d") +
                     mm_string::from_int(static_cast<int32_t>(store.capacity), " / %d");
    const char* separator = ": ";
    for (uint32_t material = 0; material < store.material_count; ++material)
        if (const int32_t amount = store.amount[material]; amount > 0 && amount == store.get_total())
            return text + " " + get_resource_item_name(static_cast<int32_t>(material));
        else if (amount > 0)
            text += std::exchange(separator, ", ") + mm_string::from_int(amount, "%d ") +
                    get_resource_item_name(static_cast<int32_t>(material));
    return text;
}

// A load takes many minutes, during which the furnace looks the same.
mm_string c_scene_vehicle_component_steam::describe_smelting() const
{
    const auto product = static_cast<uint32_t>(convert_type);
    if (!coal_island || product >= std::size(raw_materials))
        return {};
    if (!read_bool(0, true))
        return "\n<0>Off";
    const uint32_t material = raw_materials[product];
    const mm_string name = get_resource_item_name(static_cast<int32_t>(material));
    const int32_t amount = coal_island->amount[material];
    if (amount <= 0)
        return "\n<0>No " + name;
    constexpr int32_t ticks_per_minute = 3600;
    const int32_t ticks = amount * static_cast<int32_t>(ticks_per_unit) - static_cast<int32_t>(work_ticks);
    return mm_string::from_int(amount, "\n<0>Smelts %d ") + name +
           mm_string::from_int((ticks + ticks_per_minute - 1) / ticks_per_minute, " in %d min");
}

mm_string c_scene_vehicle_component_steam::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    constexpr float min_volume = 0.01f; // boiling and expansion leave a rest
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    switch (get_kind())
    {
    case e_steam_kind::firebox:
        if (!get_game_mode_settings().infinite_fuel && work_ticks == 0 && coal_island &&
            coal_island->amount[c_vehicle_coal_island::coal] <= 0)
            propulsion::append_fuel_fault(text, *this, "No coal");
        else if (!read_bool(0))
            text += "\n<0>Not lit";
        break;
    case e_steam_kind::boiler:
        if (contents.vol[fluid_fresh_water] + contents.vol[fluid_sea_water] < min_volume)
            propulsion::append_fault(text, "No water");
        if (std::ranges::all_of(touched_compartments, &c_vehicle_compartment::is_dry) &&
            std::ranges::none_of(couplings, [](const auto& slot) { return slot.partner != nullptr; }))
            propulsion::append_fault(text, "No heat");
        if (temperature > max_boiler_temperature && propulsion::is_damaged_by_heat())
            propulsion::append_fault(text, "Overheating\n<0>Switch the firebox off");
        break;
    case e_steam_kind::turbine:
    case e_steam_kind::piston:
        if (!fluids.empty() && fluids[0].network && fluids[0].network->contents.vol[fluid_steam] < min_volume)
            propulsion::append_fault(text, "No steam");
        break;
    case e_steam_kind::hopper:
        if (coal_island)
            text += describe_materials(*coal_island);
        break;
    case e_steam_kind::furnace:
    case e_steam_kind::large_furnace:
        text = "<0>" + text + describe_smelting(); // not in the color of the faults among a driver's alerts
        break;
    case e_steam_kind::drill:
        if (read_bool(0) && coal_island && coal_island->has_hopper && !has_room())
            propulsion::append_fault(text, "The hopper is full\n<0>What you mine falls to the ground");
        else if (read_bool(0) && is_in_empty_rock())
            propulsion::append_fault(text, "This rock is empty\n<0>Drill another one");
        break;
    default:
        break;
    }
    return text;
}

bool c_scene_vehicle_component_steam::is_in_empty_rock() const
{
    if (!body->vehicle->services)
        return false;
    const mm_vec3d head = get_drill_head_center();
    const auto holds_head = [&](const c_mineral_rock& rock) { return rock.contains(head); };
    const auto& rocks = body->vehicle->services->minerals.rocks;
    const auto rock = std::ranges::find_if(rocks, holds_head);
    return rock != rocks.end() && rock->count == 0;
}

bool c_scene_vehicle_component_steam::alerts_driver() const
{
    using enum e_steam_kind;
    return get_kind() == firebox || get_kind() == boiler || get_kind() == piston || get_kind() == turbine ||
           (get_kind() == drill && read_bool(0)) ||
           ((get_kind() == furnace || get_kind() == large_furnace) && read_bool(0, true) && holds_coal());
}

void c_scene_vehicle_component_steam::set_material(uint32_t material, float amount) const
{
    if (coal_island && material < c_vehicle_coal_island::material_count)
        coal_island->amount[material] =
            static_cast<int32_t>(clamped(amount, 0.0f, static_cast<float>(coal_island->capacity)));
}

int c_scene_vehicle_component_steam::push_lua_data(lua_State* lua) const
{
    const int table = c_machinery_component::push_lua_data(lua);
    if (!coal_island)
        return table;
    lua_newtable(lua);
    for (uint32_t material = 0; material < coal_island->amount.size(); ++material)
    {
        lua_pushnumber(lua, coal_island->amount[material]);
        lua_rawseti(lua, -2, material);
    }
    lua_setfield(lua, table, "values");
    lua_pushnumber(lua, coal_island->capacity);
    lua_setfield(lua, table, "capacity");
    return table;
}

void c_scene_vehicle_component_steam::refund_contents(c_component_refund& refund)
{
    if (!is_hopper() || !coal_island)
        return;
    const auto take = [&](uint32_t material)
    { return static_cast<uint32_t>(max(std::exchange(coal_island->amount[material], 0), 0)); };
    refund.coal += take(c_vehicle_coal_island::coal);
    refund.uranium += take(c_vehicle_coal_island::uranium_ingot);
}
