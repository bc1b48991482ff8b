#include "vehicle/components/propulsion/drive/jet_engine.h"

#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "physics/physics_ghost_object.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

static constexpr float min_combustion_rps = 0.5f;

c_scene_vehicle_component_jet_engine::c_scene_vehicle_component_jet_engine() = default;
c_scene_vehicle_component_jet_engine::~c_scene_vehicle_component_jet_engine() = default;

e_jet_module c_scene_vehicle_component_jet_engine::get_kind() const
{
    return static_cast<e_jet_module>(definition->settings->jet_engine_component_type);
}

bool c_scene_vehicle_component_jet_engine::is_vectoring() const
{
    return definition->flags & flag_vectoring;
}

void c_scene_vehicle_component_jet_engine::bind_definition_nodes()
{
    bind_slot(*this, on_off_input);
    for (uint32_t i = 0; i < std::size(number_inputs); ++i)
        bind_slot(*this, number_inputs[i], i);
    for (uint32_t i = 0; i < std::size(outputs); ++i)
        bind_slot(*this, outputs[i], i);
    bind_slot(*this, electric_slot);
    bind_slot(*this, fuel_slot);
    bind_slot(*this, power_slot);
    if (get_kind() == e_jet_module::turbine)
    {
        electric_slot.p_charge = 0;
        electric_slot.p_capacity = 0.05f;
    }
}

void c_scene_vehicle_component_jet_engine::register_slots()
{
    clear_slot_lists();
    register_logic_slot(on_off_input);
    for (c_vehicle_logic_slot& slot : number_inputs)
        register_logic_slot(slot);
    for (c_vehicle_logic_slot& slot : outputs)
        register_logic_slot(slot);
    register_electric_slot(electric_slot, get_kind() == e_jet_module::turbine);
    register_fluid_slot(fuel_slot);
    register_torque_slot(power_slot);
}

void c_scene_vehicle_component_jet_engine::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_f32", number_inputs[0]);
    archive.serialize("input_f32_2", number_inputs[1]);
    archive.serialize("input_bool", on_off_input);
    archive.serialize("output_f32_1", outputs[0]);
    archive.serialize("output_f32_2", outputs[1]);
    archive.serialize("output_f32_3", outputs[2]);
    archive.serialize("input_fluid", fuel_slot);
    archive.serialize("electric", electric_slot);
    archive.serialize("torque", power_slot);
    archive.serialize("air_in", air_in);
    archive.serialize("air_out", air_out);
    archive.serialize("temp_in", temp_in);
    archive.serialize("temp_out", temp_out);
    archive.serialize("rps", rps);
    archive.serialize("rps_prev", rps_prev);
    archive.serialize("prop_rotation", angle);
    archive.serialize("fire", fire);
}

void c_scene_vehicle_component_jet_engine::reset()
{
    rps = rps_prev = angle = previous_angle = air_in = air_out = temp_in = temp_out = 0;
    afterburner_level = afterburner_gain = 0;
    fire = false;
    upstream.clear();
    downstream.clear();
    group.reset();
}

void c_scene_vehicle_component_jet_engine::set_damage(uint32_t value)
{
    fire &= value != 0;
    c_scene_vehicle_component_extended_base::set_damage(value);
}

void c_scene_vehicle_component_jet_engine::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, sound, vehicle_id, "jet_engine");
}

void c_scene_vehicle_component_jet_engine::propagate_condition(uint32_t condition)
{
    set_damage(max(damage, condition));
    if (group)
        for (c_scene_vehicle_component_jet_engine* module : group->modules)
            module->set_damage(max(module->damage, condition));
}

void c_scene_vehicle_component_jet_engine::bind_neighbours(const c_vehicle_hull& hull, uint32_t, uint32_t)
{
    is_enclosed = find_neighbour_at_offset(hull, definition->settings->compartment_sample_pos) != hull.no_compartment;
}

void c_scene_vehicle_component_jet_engine::register_update_lists(c_component_update_lists& lists)
{
    for (auto* list : {&lists.emitters, &lists.update, &lists.post_update, &lists.body_forces, &lists.contacts[1]})
        list->push_back(this);
}

// ---- The tick ----

void c_scene_vehicle_component_jet_engine::register_emitters(const c_component_tick& context)
{
    context.emitters.engine_noises.push_back(
        {get_world_position(), std::abs(definition->settings->engine_max_force * rps / 10000), context.vehicle_id});
}

void c_scene_vehicle_component_jet_engine::update(const c_component_tick& context)
{
    switch (get_kind())
    {
    case e_jet_module::intake:
        update_intake(context);
        break;
    case e_jet_module::starter:
        update_starter();
        break;
    case e_jet_module::combustion_chamber:
        update_combustion_chamber();
        break;
    case e_jet_module::turbine:
        update_turbine();
        break;
    case e_jet_module::nozzle:
        update_nozzle(context);
        break;
    case e_jet_module::duct:
        break;
    }
    for (float* value : {&rps, &air_in, &air_out, &temp_in, &temp_out})
        *value = finite_or_zero(*value);
    clamp(rps, -max_rps, max_rps);

    const bool is_intake = get_kind() == e_jet_module::intake;
    outputs[0].value = air_out;
    outputs[1].value = is_intake ? rps : temp_out;
    // A nozzle has no spool, so it shows the engine's mean speed.
    if (!is_intake)
        outputs[2].value = get_kind() == e_jet_module::nozzle && group && group->spool_count > 0
                               ? group->spool_sum / static_cast<float>(group->spool_count)
                               : rps;
    rps_prev = rps;
    if (group)
        group->is_sum_current = false;
}

// Averages the spool speed over the engine.
void c_scene_vehicle_component_jet_engine::post_update(const c_component_tick& context)
{
    if (get_kind() > e_jet_module::turbine || !group || group->spool_count <= 1)
        return;
    if (!std::exchange(group->is_sum_current, true))
    {
        group->spool_sum = 0;
        for (const c_scene_vehicle_component_jet_engine* module : group->modules)
            if (module->get_kind() != e_jet_module::nozzle)
                group->spool_sum += module->rps_prev;
    }
    rps = (rps + group->spool_sum) / static_cast<float>(group->spool_count + 1);
}

void c_scene_vehicle_component_jet_engine::mix_with_neighbours()
{
    for (const c_scene_vehicle_component_jet_engine* module : downstream)
    {
        air_out += module->air_in;
        temp_out += module->temp_in;
    }
    air_out /= static_cast<float>(downstream.size() + 1);
    temp_out /= static_cast<float>(downstream.size() + 1);
    for (const c_scene_vehicle_component_jet_engine* module : upstream)
    {
        air_in += module->air_out;
        temp_in += module->temp_out;
    }
    air_in /= static_cast<float>(upstream.size() + 1);
    temp_in /= static_cast<float>(upstream.size() + 1);
}

void c_scene_vehicle_component_jet_engine::update_intake(const c_component_tick& context)
{
    if (is_enclosed)
        return;
    mix_with_neighbours();
    const mm_vec3d position = get_world_position();
    const mm_vec3 axis = get_world_direction({0, mirror_signs(*this).y, 0});
    air_out = vec3_dot(velocity_at(context.body_object, position), axis) * 0.1f;
    previous_angle = angle;
    angle = finite_or_zero(std::fmod(angle + rps * 5 / ticks_per_second, two_pi));

    constexpr float fan_thrust = 300; // N per revolution per second
    const bool has_fan = definition->settings->force_emitter_blade_physics_length > 0.75f;
    if (const float excess = rps - 5; has_fan && excess > 0)
    {
        rps -= excess * 0.1f / ticks_per_second;
        if (g_is_server)
            context.physics.set_impulse_threshold(&context.body_object, axis * (excess * fan_thrust), impulse_memory,
                                                  offset_from(context.body_object, position), 100, context.group_mass);
    }
    if (!get_difficulty_settings().vehicle_damage)
        return;
    if (position.y < get_surrounding_water_level(*body, position, context.ocean))
    {
        if (rps > 0.5f && damage == 0)
            propagate_condition(1);
        rps *= 0.8f;
    }
    const float clear_air = clamped(1 - context.emitters.sample_max_intensity(position), 0.01f, 1.0f);
    rps *= std::pow(clear_air, 0.1f);
}

void c_scene_vehicle_component_jet_engine::update_starter()
{
    const float power = on_off_input.value ? electric_slot.draw_power(0.1f) : 0;
    rps = (rps + power * 0.01f) * 0.99f;
    mix_with_neighbours();
    temp_out = temp_in;
    const float compressed = (rps * 100 - (air_out - air_in)) * 0.2f;
    air_in -= compressed;
    air_out += compressed;
    rps -= compressed * 0.0001f;
    update_sound(power > 0.01f);
}

void c_scene_vehicle_component_jet_engine::update_combustion_chamber()
{
    mix_with_neighbours();
    air_out = air_in;
    temp_out = temp_in;
    float burned = 0;
    if (rps > min_combustion_rps)
    {
        const float full_flow = rps * 0.00005f;
        burned = clamped(number_inputs[0].value, 0.0f, 1.0f) * full_flow * clamped(air_in / 10, 0.0f, 1.0f);
        if (!get_game_mode_settings().infinite_fuel)
            burned = draw_fluid(fuel_slot, get_world_position(), burned, fluid_jet_fuel);
        const float power = rps * burned / full_flow;
        air_out += power * 1600;
        temp_out += power * 0.1f;
    }
    air_in = 0;

    constexpr float overspeed = 200;
    if (rps > overspeed && !fire && get_game_mode_settings().engine_overheating &&
        get_difficulty_settings().vehicle_damage)
    {
        fire = true;
        propagate_condition(min(damage, max_damage) + 1);
    }
    update_sound(burned > 0);
}

void c_scene_vehicle_component_jet_engine::update_turbine()
{
    mix_with_neighbours();
    const float kept_air = air_in * 0.5f;
    if (damage == 0)
        rps = clamped(rps + kept_air * 0.000075f, -max_rps, max_rps);

    // The load grows with the speed, so that each throttle has its speed: about 40 at full throttle.
    const float load = clamped(std::abs(rps) / 1400, 0.0f, 0.5f);
    const float generated = std::abs(rps) * definition->settings->electric_magnitude * load;
    rps *= 1 - load;
    if (generated > 0 && electric_slot.network && electric_slot.network->pool)
        electric_slot.network->pool->charge += finite_or_zero(generated);

    temp_out = temp_in;
    air_out = air_in - kept_air;
    air_in = kept_air;
    update_sound(clamped(std::pow(max(rps, 0.0f), 0.35f) * 0.5f - 0.1f, 0.0f, 1.0f));
    if (power_slot.network)
    {
        power_slot.demand = rps;
        power_slot.mass = 160;
        rps = max(power_slot.flow, 0.0f);
    }
}

// A vectoring nozzle is an elbow that turns about its y axis.
mm_vec3 c_scene_vehicle_component_jet_engine::get_exhaust_direction() const
{
    const mm_vec3 signs = mirror_signs(*this);
    return is_vectoring() ? rotation_y(angle * signs.x * signs.z) * mm_vec3{0, 0, signs.z} : mm_vec3{0, signs.y, 0};
}

void c_scene_vehicle_component_jet_engine::update_nozzle(const c_component_tick& context)
{
    mix_with_neighbours();
    if (is_vectoring())
    {
        constexpr float max_step = 0.05235988f; // 3 degrees
        previous_angle = angle;
        const float step = clamped(clamped(number_inputs[1].value, -1.0f, 1.0f) * pi - angle, -max_step, max_step);
        if (step != 0)
            angle += electric_slot.draw_power(0.01f) * step;
    }
    const mm_vec3d position = get_world_position();
    const mm_vec3 exhaust_axis = get_world_direction(get_exhaust_direction());
    temp_out = temp_in;
    air_out = air_in;

    // Gas builds up until it exceeds the threshold, and the excess becomes thrust.
    constexpr float threshold = 1000;
    if (air_in > threshold)
    {
        constexpr float afterburner_flow = 0.001f;
        float thrust = std::exchange(air_in, 0.0f) - threshold; // N
        if (on_off_input.value)
        {
            const float burned = get_game_mode_settings().infinite_fuel
                                     ? afterburner_flow
                                     : draw_fluid(fuel_slot, position, afterburner_flow, fluid_jet_fuel);
            thrust *= 1 + burned / afterburner_flow * 0.5f;
        }
        thrust *= clamped(1 - number_inputs[0].value, 0.0f, 1.0f);
        if (g_is_server)
        {
            context.physics.set_impulse_threshold(&context.body_object, exhaust_axis * -thrust, impulse_memory,
                                                  offset_from(context.body_object, position), 100, context.group_mass);
            wake_if_driven(context.physics, context.body_object, thrust, context.group_mass);
        }
    }

    const mm_vec3d outlet = is_vectoring() ? get_world_position({0, 0.625f * mirror_signs(*this).y, 0}) : position;
    if (!fire && damage != 0)
    {
        fire = true;
        emit_engine_fire(context, outlet, 1);
    }
    if (!g_is_dedicated_server)
        update_exhaust_effects(context, outlet, exhaust_axis);
    constexpr float gain_step = 0.05f;
    afterburner_gain =
        clamped(afterburner_gain + (on_off_input.value && is_hot() ? gain_step : -gain_step), 0.0f, 1.0f);
    update_sound(afterburner_gain);
}

// Plays the module's sound while the gain is above 0. The pitch and the level follow the spool.
void c_scene_vehicle_component_jet_engine::update_sound(float gain)
{
    constexpr float full_speed = 200; // rotations per second
    const float speed = clamped(std::abs(rps) / full_speed, 0.0f, 1.0f);
    sound.update(gain, gain > 0, get_world_position(), 0.5f + speed, speed);
}

void c_scene_vehicle_component_jet_engine::update_exhaust_effects(const c_component_tick& context,
                                                                  const mm_vec3d& position, const mm_vec3& axis)
{
    c_particle_manager& particles = context.particles;
    if (is_hot())
    {
        // Brighter light would hide the instruments of a cockpit in front of the engine.
        constexpr mm_vec3 flame_light = {0.5f, 0.4f, 0.1f};
        if (!light || light->expired)
            light = particles.add_light_flash(position, flame_light, 30, 30);
        light->ticks_left = light->ticks_total;
        light->position = position;
        light->radius = 20 + 40 * random_range_f32(0, 1);

        c_particle_source source;
        source.velocity = velocity_at(context.body_object, position);
        source.position = position + to_f64(axis * 0.125f - source.velocity / ticks_per_second);
        source.extents = {0.25f, 0, 0.25f};
        source.axis_y = axis;
        source.axis_x = vec3_normalized(vec3_cross(axis, std::abs(axis.y) < 0.9f ? unit_axis(1) : unit_axis(0)));
        source.axis_z = vec3_cross(source.axis_x, axis);
        const float magnitude = clamped(air_out / 80000000 + 0.1f, 0.0f, 1.0f);
        const auto emit = [&](mm_shared_ptr<c_particle_emitter>& emitter, uint32_t intact_definition)
        {
            const uint32_t index = intact_definition + (damage != 0);
            if (emitter && emitter->definition.index != index)
                emitter = nullptr;
            particles.renew_emitter(emitter, index);
            if (!particles.particles_suppressed)
                emitter->emit(source, magnitude);
        };
        emit(flame_emitter, 2);
        emit(smoke_emitter, 4);
    }

    const bool is_afterburning = on_off_input.value && is_hot();
    if (is_afterburning && !afterburner_flame)
    {
        afterburner_flame = particles.add_exhaust_glow(position, axis, 0);
        afterburner_level = 0;
    }
    else
        afterburner_level = clamped(afterburner_level + (is_afterburning ? 0.01f : -0.01f), 0.0f, 1.0f);
    if (!is_afterburning && afterburner_level == 0)
        afterburner_flame = nullptr;
    if (afterburner_flame)
        *afterburner_flame = {position, axis, afterburner_level * random_range_f32(2, 2.8f)};
}

// ---- The exhaust blast ----

static float get_blast_length(const c_vehicle_component_definition& definition)
{
    return static_cast<float>(definition.settings->door_up_dist) * 3.8f;
}

void c_scene_vehicle_component_jet_engine::create_exhaust(mm_physics_scene& physics,
                                                          mm_physics_scene_object& body_object)
{
    const float half_width = static_cast<float>(definition->settings->door_up_dist) * 0.5f;
    mm_vec3 half_extents = {half_width, half_width, half_width};
    half_extents[is_vectoring() ? 2 : 1] = get_blast_length(*definition) / 2;
    exhaust_ghost = create_box_ghost(physics, get_exhaust_transform(), half_extents);
    exhaust_record = make_part_record(*this, body_object);
    exhaust_record.kind = e_physics_user::component;
    exhaust_record.owner = exhaust_record.link;
    exhaust_ghost->owner = &exhaust_record;
}

void c_scene_vehicle_component_jet_engine::destroy_physics(mm_physics_scene& physics)
{
    blast_contacts.clear();
    if (exhaust_ghost)
        physics.destroy_ghost(std::exchange(exhaust_ghost, nullptr));
}

mm_mat4d c_scene_vehicle_component_jet_engine::get_exhaust_transform() const
{
    const mm_vec3 signs = mirror_signs(*this);
    const mm_mat3 turn = rotation_y(is_vectoring() ? angle * signs.x * signs.z : 0);
    const mm_vec3 center = get_body_position(get_exhaust_direction() * (get_blast_length(*definition) / 2));
    return body->physics_object->transform * make_frame(rigid_rotation(*this) * turn, center);
}

void c_scene_vehicle_component_jet_engine::apply_body_forces(mm_physics_scene& physics,
                                                             mm_physics_scene_object& body_object, const mm_vec3&)
{
    if (get_kind() != e_jet_module::nozzle || !is_hot())
        return destroy_physics(physics);
    blast_contacts.clear();
    if (!exhaust_ghost)
        return create_exhaust(physics, body_object);
    const float strength = clamped(1 - number_inputs[0].value, 0.1f, 1.0f) * 50;
    for (const mm_physics_ghost_contact& contact : exhaust_ghost->contacts)
        blast_contacts.push_back({contact.point, contact.other, strength});
    physics.set_transform_ghost(exhaust_ghost, get_exhaust_transform());
}

void c_scene_vehicle_component_jet_engine::collect_contacts(std::vector<c_component_contact>& contacts) const
{
    for (const c_jet_blast_contact& contact : blast_contacts)
        if (contact.object)
            contacts.push_back({contact.object, contact.strength});
}

// ---- Presentation ----

auto c_scene_vehicle_component_jet_engine::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected}, {&on_off_input, "Missing Input"}};
}

std::vector<mm_string> c_scene_vehicle_component_jet_engine::list_build_faults() const
{
    std::vector<mm_string> faults;
    const e_jet_module kind = get_kind();
    if (kind == e_jet_module::combustion_chamber) // an afterburner also works without fuel
        add_fuel_fault(faults, fuel_slot, fluid_jet_fuel);
    if (kind > e_jet_module::intake && kind <= e_jet_module::nozzle && upstream.empty())
        faults.push_back("Inlet not connected");
    if (kind < e_jet_module::turbine && downstream.empty())
        faults.push_back("Outlet not connected");
    return faults;
}

mm_string c_scene_vehicle_component_jet_engine::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_scene_vehicle_component_extended_base::get_tooltip_text(point, detail) + describe_faults();
    if (lacks_power())
        append_charge_hint(text, electric_slot);
    if (get_kind() == e_jet_module::starter || get_kind() == e_jet_module::combustion_chamber)
        append_start_hint(text);
    return text;
}

// The starter's hint would repeat the combustion chamber's.
bool c_scene_vehicle_component_jet_engine::alerts_driver() const
{
    return lacks_power() || !list_build_faults().empty() || !describe_faults().empty() ||
           (rps <= min_combustion_rps && (get_kind() == e_jet_module::combustion_chamber || damage != 0));
}

void c_scene_vehicle_component_jet_engine::append_start_hint(mm_string& text) const
{
    constexpr float min_throttle = 0.4f;
    if (!group || rps > min_combustion_rps * 1.2f) // Closer to the firing speed, the engine can still go out.
        return;
    float throttle = 0;
    bool is_starter_on = false;
    for (const c_scene_vehicle_component_jet_engine* module : group->modules)
    {
        if (module->lacks_power() || !module->list_build_faults().empty() || !module->describe_faults().empty())
            return;
        if (module->damage != 0) // Its repair comes first.
            return;
        if (module->get_kind() == e_jet_module::combustion_chamber)
            throttle = max(throttle, module->number_inputs[0].value);
        is_starter_on |= module->get_kind() == e_jet_module::starter && module->on_off_input.value;
    }
    if (is_starter_on && throttle >= min_throttle)
        text += "\n<0>Keep the starter on";
    else
        propulsion::append_start_hint(text, throttle, is_starter_on, min_throttle);
}

mm_string c_scene_vehicle_component_jet_engine::describe_faults() const
{
    mm_string text;
    const e_jet_module kind = get_kind();
    if (kind == e_jet_module::intake && is_enclosed)
        append_fault(text, "No air");
    if (kind == e_jet_module::combustion_chamber && !get_game_mode_settings().infinite_fuel &&
        lacks_fluid(fuel_slot, fluid_jet_fuel))
        append_fuel_fault(text, *this, "No jet fuel");
    return text;
}

void c_scene_vehicle_component_jet_engine::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                  const mm_mat4d& previous_transform,
                                                  const c_component_render_options& options)
{
    const bool is_nozzle = get_kind() == e_jet_module::nozzle;
    if (!is_nozzle && get_kind() != e_jet_module::intake)
        return;
    const float sense = mirror_signs(*this).x * mirror_signs(*this).z;
    c_component_drawing drawing = make_drawing(*this, list, world_transform * make_frame(rotation_y(angle * sense)),
                                               previous_transform * make_frame(rotation_y(previous_angle * sense)));
    if (!is_nozzle || is_vectoring())
        render_mesh_0(*definition, drawing);
    if (!is_nozzle || !is_hot())
        return;
    constexpr mm_color8 flame_color = packed_color(0xFFA0FFFF);
    drawing.colors = {flame_color, flame_color, flame_color};
    (is_vectoring() ? render_mesh_1 : render_mesh_0)(*definition, drawing);
}

void c_scene_vehicle_component_jet_engine::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                              const mm_mat4d& world_transform) const
{
    for (const c_jet_blast_contact& contact : blast_contacts)
        draw_marker(drawing, camera, contact.point, 0.2, color8_from_palette_index(1));
}
