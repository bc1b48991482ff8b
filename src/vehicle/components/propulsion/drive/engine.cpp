#include "vehicle/components/propulsion/drive/engine.h"

#include "environment/hazards/hazards.h"
#include "environment/particles/particle_manager.h"
#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

static constexpr float coolant_capacity = 20;
static constexpr float max_rps_limit = 100;
static constexpr float overheated = 115;                           // takes damage and catches fire
static constexpr float hot = 95;                                   // leaves the driver time to slow down
static constexpr float heat_per_rps = 0.0075f, heat_loss = 0.001f; // per tick
static constexpr float cranking_rps = 5, firing_rps = 2;
static constexpr uint32_t seized_damage = 20;

void c_scene_vehicle_component_engine::bind_definition_nodes()
{
    bind_slot(*this, throttle_input);
    bind_slot(*this, on_off_input);
    bind_slot(*this, rps_output, 0);
    bind_slot(*this, temperature_output, 1);
    bind_slot(*this, power_slot);
    uint32_t index = 0;
    for (c_vehicle_fluid_slot* slot :
         {&fuel_intake, &air_intake, &coolant_inlet, &coolant_outlet, &exhausts[0], &exhausts[1]})
        bind_slot(*this, *slot, index++);
    bind_slot(*this, electric_slot);

    coolant = {};
    coolant.vol[fluid_fresh_water] = coolant.vol_total = coolant_capacity;
}

void c_scene_vehicle_component_engine::register_slots()
{
    clear_slot_lists();
    register_logic_slot(throttle_input);
    register_logic_slot(on_off_input);
    register_logic_slot(rps_output);
    register_logic_slot(temperature_output);
    for (c_vehicle_fluid_slot* slot :
         {&fuel_intake, &air_intake, &exhausts[0], &exhausts[1], &coolant_inlet, &coolant_outlet})
        register_fluid_slot(*slot);
    register_torque_slot(power_slot);
    register_electric_slot(electric_slot, false);
}

void c_scene_vehicle_component_engine::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("max_force_scale", max_force_scale);
        archive.serialize("rps_limit", rps_limit, 20);
        clamp(max_force_scale, 0.0f, 1.0f);
        clamp(rps_limit, 0.0f, max_rps_limit);
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("is_on", is_on);
    archive.serialize("throttle_value", throttle);
    archive.serialize("input_1_axis", throttle_input);
    archive.serialize("input_on_off", on_off_input);
    archive.serialize("torque", power_slot);
    archive.serialize("electric", electric_slot);
    archive.serialize("throttle", throttle);
    archive.serialize("startup", startup);
    archive.serialize("is_starting", is_starting);
    archive.serialize("rps", rps);
    archive.serialize("temp", temperature);
    if (!archive.is_writing())
        coolant.temp = temperature; // older files have no coolant, and their engines are full
    archive.serialize("coolant", coolant, context);
    archive.serialize("fire", fire);
}

void c_scene_vehicle_component_engine::reset()
{
    is_on = fire = false;
    rps = throttle = 0;
    temperature = 20;
    overheat_counter = 0;
}

void c_scene_vehicle_component_engine::set_damage(uint32_t value)
{
    if (value == 0)
        is_newly_damaged = fire = false;
    else if (damage == 0)
        is_newly_damaged = true;
    c_scene_vehicle_component_extended_base::set_damage(value);
}

void c_scene_vehicle_component_engine::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, engine_sound, vehicle_id, "engine");
    bind_sound(*this, starter_sound, vehicle_id, "starter");
}

void c_scene_vehicle_component_engine::release_sfx_definitions()
{
    engine_sound.clear();
    starter_sound.clear();
}

void c_scene_vehicle_component_engine::register_update_lists(c_component_update_lists& lists)
{
    for (auto* list : {&lists.emitters, &lists.update, &lists.post_update})
        list->push_back(this);
}

// ---- The tick ----

float c_scene_vehicle_component_engine::get_max_force() const
{
    return finite_or_zero(definition->settings->engine_max_force * max_force_scale);
}

void c_scene_vehicle_component_engine::register_emitters(const c_component_tick& context)
{
    context.emitters.engine_noises.push_back(
        {get_world_position(), finite_or_zero(std::abs(get_max_force() * rps / 10000)), context.vehicle_id});
}

void c_scene_vehicle_component_engine::update(const c_component_tick& context)
{
    const mm_vec3d position = get_world_position();
    is_on = is_starting = on_off_input.value;
    startup = 0;
    phase += rps;
    phase -= phase > two_pi ? two_pi : phase < -two_pi ? -two_pi : 0;

    const bool is_too_fast = rps > rps_limit * (damage != 0 ? 1.25f : 1);
    throttle = is_too_fast || is_misfiring() ? 0 : clamped(throttle_input.value, 0.0f, 1.0f);
    if (!get_game_mode_settings().infinite_fuel)
        burn_fuel(position);
    update_temperature(context, position);
    update_overheating(context, position);
    rps_output.value = rps;
    temperature_output.value = temperature;

    const float shaft_mass = get_max_force() / 2000;
    const float missing_rps = max(0.0f, cranking_rps - rps);
    if (const float demand = finite_or_zero(missing_rps * definition->settings->electric_magnitude * shaft_mass * 0.1f);
        is_starting && demand > 0)
        rps += electric_slot.draw_power(demand) * missing_rps;

    if (rps > firing_rps && damage < seized_damage)
        rps += throttle * (damage != 0 ? 0.06f : 0.1f) * (rps + 1);
    rps = finite_or_zero(rps * 0.99f);
    if (power_slot.network)
    {
        power_slot.demand = rps;
        power_slot.mass = shaft_mass;
        rps = power_slot.flow;
    }
    update_sounds(context, position);
}

// The stronger an EMP, the more ticks it takes out.
bool c_scene_vehicle_component_engine::is_misfiring() const
{
    const uint32_t emp = electric_slot.emp;
    return emp > 300 || emp % (emp / 20 + 1) >= 5;
}

// Limits the throttle to the fractions of the needed fuel, air and exhaust that actually flow.
void c_scene_vehicle_component_engine::burn_fuel(const mm_vec3d& position)
{
    const float consumption = get_max_force() / 20000 * rps * (1 / (rps * 0.03f + 0.05f) + rps * 0.4f - 6);
    const auto take_in = [&](c_vehicle_fluid_slot& slot, float needed, e_fluid_type type)
    {
        throttle = min(needed > 0 ? finite_or_zero(draw_fluid(slot, position, needed * throttle, type) / needed) : 0,
                       throttle);
    };
    take_in(fuel_intake, finite_or_zero(consumption * 0.00002f), fluid_diesel);
    take_in(air_intake, finite_or_zero(consumption * 0.00025f), fluid_air);

    const float full_exhaust = finite_or_zero(get_max_force() * rps * 0.00000002f);
    float expelled = 0;
    for (size_t i = 0; full_exhaust > 0 && i < std::size(exhausts); ++i)
    {
        c_vehicle_fluid_contents gas, moved;
        gas.vol[fluid_exhaust] = gas.vol_total = full_exhaust * throttle;
        gas.temp = temperature * (damage != 0 ? 3 : 1);
        exhausts[i].exchange_with_reservoir(
            position, {.max_drain = gas.vol_total, .reservoir_pressure = 10, .outlet_only = true}, gas, moved);
        expelled += max(-moved.vol[fluid_exhaust], 0.0f) / full_exhaust;
    }
    throttle = min(expelled, throttle);
}

void c_scene_vehicle_component_engine::update_temperature(const c_component_tick& context, const mm_vec3d& position)
{
    temperature += std::abs(rps) * heat_per_rps;

    c_vehicle_fluid_contents moved_out, moved_in;
    coolant_outlet.exchange_with_reservoir(
        position,
        {.max_drain = coolant_capacity - coolant.vol_total, .reservoir_pressure = rps * 0.5f, .outlet_only = true},
        coolant, moved_out);
    coolant_inlet.exchange_with_reservoir(
        position,
        {.max_drain = coolant_capacity - coolant.vol_total, .reservoir_pressure = rps * -0.5f, .intake_only = true},
        coolant, moved_in);
    const float liquid_share = coolant.vol_total > 0 ? coolant.get_liquid_volume() / coolant.vol_total : 0;
    const float exchanged = finite_or_zero((coolant.temp - temperature) * liquid_share * 0.5f);
    temperature += exchanged;
    coolant.temp -= exchanged;

    if (context.tick % 16 == 0 && context.emitters.may_sample_heat(context.owner_key))
        ambient.set_target(get_local_temperature(position, context.emitters, context.ocean, context.weather, false));
    ambient.update();
    temperature = finite_or_zero(temperature + (ambient.get() - temperature) * heat_loss);
}

void c_scene_vehicle_component_engine::update_overheating(const c_component_tick& context, const mm_vec3d& position)
{
    constexpr uint32_t ticks_per_damage = 300;
    if (!is_damaged_by_heat())
        return;
    if (temperature > overheated)
    {
        if (overheat_counter == 0)
            set_damage(min(damage, max_damage) + 1);
        overheat_counter = (overheat_counter + 1) % ticks_per_damage;
    }
    if (fire || damage < 2)
        return;
    fire = true;
    emit_engine_fire(context, position, std::pow(static_cast<float>(get_voxels().size()) / 24, 0.6f));
}

void c_scene_vehicle_component_engine::update_sounds(const c_component_tick& context, const mm_vec3d& position)
{
    const float speed = std::abs(rps);
    const float loudness = clamped((throttle * 0.8f + 0.2f) * (speed * 0.08f + 0.6f), 0.0f, 1.0f);
    sound_pitch =
        speed > 2 ? min(clamped(speed * 0.0625f, 0.2f, 4.0f), sound_pitch + 0.05f) : max(0.0f, sound_pitch - 0.005f);
    const float gain = min(1.0f, sound_pitch * 10);
    engine_sound.update(gain * loudness, gain > 0, position, sound_pitch, speed / 40);

    const float power_factor = electric_slot.get_power_factor();
    starter_sound.update(1, is_starting && power_factor > 0, position, is_starting ? power_factor : 1, 0);
    context.emitters.add_audible_emitter(engine_sound);
    context.emitters.add_audible_emitter(starter_sound);
}

// The first damage sets the hull on fire, and so does boiling coolant that is partly fuel.
void c_scene_vehicle_component_engine::post_update(const c_component_tick& context)
{
    bool ignites = std::exchange(is_newly_damaged, false);
    if (!is_boiling && coolant.temp > 210)
    {
        const float liquid = coolant.get_liquid_volume();
        is_boiling = liquid - coolant.vol[fluid_fresh_water] - coolant.vol[fluid_sea_water] > 0.2f * liquid;
        ignites |= is_boiling;
    }
    else if (coolant.temp < 200)
        is_boiling = false;
    if (ignites && get_difficulty_settings().vehicle_damage && !context.is_invulnerable)
        context.ignition_requests.push_back(this);
}

// ---- Presentation ----

void c_scene_vehicle_component_engine::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    rows.add_slider(get_localized_text(e_text::max_power), "%.f%%", 0, 100, 1, &max_force_scale, 0.01f);
    rows.add_slider(get_localized_text(e_text::rps_limiter), "%.f rps", 5, max_rps_limit, 1, &rps_limit);
}

auto c_scene_vehicle_component_engine::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected},
            {&on_off_input, "Missing On/Off"},
            {&throttle_input, "Missing Number"}};
}

std::vector<mm_string> c_scene_vehicle_component_engine::list_build_faults() const
{
    std::vector<mm_string> faults;
    add_fuel_fault(faults, fuel_intake, fluid_diesel);
    if (!get_game_mode_settings().infinite_fuel)
    {
        if (!may_receive(air_intake, fluid_air))
            faults.push_back("Air not connected");
        const auto leads_out = [](const c_vehicle_fluid_slot& slot) { return slot.network && slot.network->sources; };
        if (std::ranges::none_of(exhausts, leads_out))
            faults.push_back("Exhaust not connected");
    }
    if (lacks_coolant_pipes())
        faults.push_back("Coolant not connected");
    if (!power_slot.network)
        faults.push_back("Drive shaft not connected");
    return faults;
}

bool c_scene_vehicle_component_engine::needs_coolant() const
{
    constexpr float overshoot = 0.5f; // rps, by which an engine without load exceeds its limiter on average
    return is_damaged_by_heat() && ambient.get() + (rps_limit + overshoot) * heat_per_rps / heat_loss > overheated;
}

bool c_scene_vehicle_component_engine::lacks_coolant_pipes() const
{
    return needs_coolant() && (!coolant_inlet.network || !coolant_outlet.network);
}

// Without coolant, a slow engine stays hot but intact, and so does any engine where heat does no damage.
bool c_scene_vehicle_component_engine::is_overheating() const
{
    return is_damaged_by_heat() && temperature > (needs_coolant() ? hot : overheated);
}

bool c_scene_vehicle_component_engine::is_running() const
{
    return rps > firing_rps && throttle > 0;
}

// A running engine draws its pipes empty.
bool c_scene_vehicle_component_engine::lacks_supply(const c_vehicle_fluid_slot& intake, e_fluid_type type) const
{
    return !is_running() && !get_game_mode_settings().infinite_fuel && lacks_fluid(intake, type);
}

bool c_scene_vehicle_component_engine::alerts_driver() const
{
    return rps <= firing_rps || is_overheating() || lacks_coolant_pipes() || lacks_supply(fuel_intake, fluid_diesel) ||
           lacks_supply(air_intake, fluid_air);
}

mm_string c_scene_vehicle_component_engine::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_scene_vehicle_component_extended_base::get_tooltip_text(point, detail);
    const bool lacks_diesel = lacks_supply(fuel_intake, fluid_diesel);
    const bool lacks_air = lacks_supply(air_intake, fluid_air);
    if (lacks_diesel)
        append_fuel_fault(text, *this, "No diesel");
    else if (lacks_power())
        append_charge_hint(text, electric_slot);
    if (lacks_air)
        append_fault(text, "No air");
    if (is_overheating())
        append_heat_fault(text, rps > cranking_rps);
    const size_t harmless_faults = lacks_coolant_pipes() + !power_slot.network; // It starts nevertheless.
    const bool can_start =
        damage == 0 && !lacks_power() && !lacks_diesel && !lacks_air && list_build_faults().size() == harmless_faults;
    if (can_start && rps < (on_off_input.value ? cranking_rps : firing_rps))
        append_start_hint(text, throttle_input.value, on_off_input.value);
    return text;
}

void c_scene_vehicle_component_engine::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                              const mm_mat4d& previous_transform,
                                              const c_component_render_options& options)
{
    const auto pose = [this](float angle)
    {
        return make_frame(rotation_about(definition->settings->dynamic_rotation_axes, angle),
                          voxel_to_position(definition->dynamic_body_position));
    };
    render_mesh_0(*definition, make_drawing(*this, list, world_transform * pose(phase),
                                            previous_transform * pose(phase - rps / ticks_per_second)));
}
