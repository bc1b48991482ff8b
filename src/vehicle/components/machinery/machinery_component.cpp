#include "vehicle/components/machinery/machinery_component.h"

#include <algorithm>

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"
#include "vehicle/framework/slot_binding.h"

void c_machinery_component::set_definition(const c_vehicle_component_definition* new_definition)
{
    c_scene_vehicle_component_extended_base::set_definition(new_definition);
    using enum e_logic_node_type;
    const auto count = [&](e_logic_node_type type, std::optional<e_logic_node_mode> mode = {})
    {
        return std::ranges::count_if(definition->logic_nodes, [&](const c_logic_node_definition& node)
                                     { return node.type == type && node.mode == mode.value_or(node.mode); });
    };
    bool_inputs.resize(count(on_off, e_logic_node_mode::input));
    number_inputs.resize(count(number, e_logic_node_mode::input));
    bool_outputs.resize(count(on_off, e_logic_node_mode::output));
    number_outputs.resize(count(number, e_logic_node_mode::output));
    fluids.resize(count(fluid));
    shafts.resize(count(power));
    electrics.resize(count(electric));
    couplings.resize(definition->couplings.size());
    for (size_t i = 0; i < couplings.size(); ++i)
        couplings[i].coupling = &definition->couplings[i];
}

void c_machinery_component::bind_definition_nodes()
{
    bind_slots_in_node_order(*this);
    for (uint32_t i = 0; i < fluids.size(); ++i)
        propulsion::bind_slot(*this, fluids[i], i);
}

void c_machinery_component::register_slots()
{
    clear_slot_lists();
    // The first append to an empty queue would allocate 32 slots.
    const auto reserve = [](auto& list, size_t count) { list.set_capacity(static_cast<uint32_t>(count)); };
    reserve(logic_slots, bool_inputs.size() + number_inputs.size() + bool_outputs.size() + number_outputs.size());
    reserve(fluid_slots, fluids.size());
    reserve(torque_slots, shafts.size());
    reserve(electric_slots, electrics.size());

    const auto add_logic = [&](auto& slots)
    {
        for (c_vehicle_logic_slot& slot : slots)
            register_logic_slot(slot);
    };
    add_logic(bool_inputs);
    add_logic(number_inputs);
    add_logic(bool_outputs);
    add_logic(number_outputs);
    for (c_vehicle_fluid_slot& slot : fluids)
        register_fluid_slot(slot);
    for (c_vehicle_torque_slot& slot : shafts)
        register_torque_slot(slot);
    for (c_vehicle_electric_slot& slot : electrics)
        register_electric_slot(slot, slot.stores_charge);
}

void c_machinery_component::register_coupling_slots()
{
    coupling_slots.clear();
    coupling_slots.set_capacity(static_cast<uint32_t>(couplings.size()));
    for (c_vehicle_coupling_slot& slot : couplings)
        coupling_slots.push_back(&slot);
}

void c_machinery_component::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    const auto serialize_slots = [&](const char* name, auto& slots)
    {
        if (!slots.empty())
            archive.serialize_items(name, "slot", static_cast<uint32_t>(slots.size()),
                                    [&](uint32_t i)
                                    {
                                        if (i < slots.size())
                                            slots[i].serialize(archive);
                                    });
    };
    serialize_slots("bool_inputs", bool_inputs);
    serialize_slots("number_inputs", number_inputs);
    serialize_slots("bool_outputs", bool_outputs);
    serialize_slots("number_outputs", number_outputs);
    serialize_slots("fluid_slots", fluids);
    serialize_slots("torque_slots", shafts);
    serialize_slots("electric_slots", electrics);
}

bool c_machinery_component::has_dynamic_render() const
{
    return !get_settings().mesh_0_name.empty();
}

void c_machinery_component::render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                                   const mm_mat4d& previous_transform, const c_component_render_options&)
{
    const mm_mat4d pose = get_moving_part_pose();
    render_mesh_0(*definition,
                  propulsion::make_drawing(*this, list, world_transform * pose, previous_transform * pose));
}

const c_component_settings& c_machinery_component::get_settings() const
{
    return *definition->settings;
}

uint32_t c_machinery_component::get_voxel_count() const
{
    return static_cast<uint32_t>(definition->voxels.size());
}

mm_vec3 c_machinery_component::get_world_up() const
{
    return get_world_direction({0, static_cast<float>(definition->get_mirror_signs().y), 0});
}

auto c_machinery_component::list_required_links() const -> std::vector<required_link>
{
    std::vector<required_link> links;
    if (!electrics.empty())
        links.push_back({&electrics[0], electric_not_connected});
    if (works_without_inputs())
        return links;
    for (const c_vehicle_logic_slot_input_bool& input : bool_inputs)
        links.push_back({&input, "Missing On/Off"});
    for (const c_vehicle_logic_slot_input_f32& input : number_inputs)
        links.push_back({&input, "Missing Number"});
    return links;
}

std::vector<mm_string> c_machinery_component::list_build_faults() const
{
    std::vector<mm_string> faults;
    for (uint32_t i = 0; i < fluids.size(); ++i)
        if (needs_pipe(i) && fluids[i].node && !fluids[i].is_connected())
            faults.push_back(fluids[i].node->label + " not connected");
    for (uint32_t i = 0; i < shafts.size(); ++i)
        if (needs_shaft(i) && shafts[i].node && !shafts[i].network)
            faults.push_back(shafts[i].node->label + " not connected");
    return faults;
}

bool c_machinery_component::read_bool(uint32_t index, bool absent) const
{
    return index < bool_inputs.size() ? bool_inputs[index].value : absent;
}

float c_machinery_component::read_number(uint32_t index, float absent) const
{
    return index < number_inputs.size() ? finite_or_zero(number_inputs[index].value) : absent;
}

void c_machinery_component::write_bool(uint32_t index, bool value)
{
    if (index < bool_outputs.size())
        bool_outputs[index].value = value;
}

void c_machinery_component::write_number(uint32_t index, float value)
{
    if (index < number_outputs.size())
        number_outputs[index].value = value;
}

void c_machinery_component::serialize_fill(mm_archive& archive, const char* name, float& fraction)
{
    mm_string text;
    if (!archive.is_writing() && !archive.is_binary())
        archive.serialize(name, text);
    archive.serialize(name, fraction, text.empty() ? 1.0f : 0.0f);
    clamp(fraction, 0.0f, 1.0f);
}

void c_machinery_component::serialize_press(mm_archive& archive, bool& is_pressed)
{
    archive.serialize("pressed", is_pressed);
    is_pressed &= archive.is_writing() || !g_is_server;
}

float c_machinery_component::draw_working_power(float wanted)
{
    const float condition = get_condition();
    return condition > 0 && !electrics.empty() ? electrics[0].draw_power(wanted) * condition : condition;
}

bool c_machinery_component::update_overheating(float temperature, float limit)
{
    constexpr uint32_t ticks_per_damage = 300;
    if (!(temperature > limit) || damage >= max_damage || !propulsion::is_damaged_by_heat())
        return false;
    const bool takes_damage = overheated_ticks == 0;
    overheated_ticks = (overheated_ticks + 1) % ticks_per_damage;
    if (takes_damage)
        set_damage(damage + 1);
    return takes_damage;
}

float c_machinery_component::exchange_fluid(uint32_t index, e_port port, c_vehicle_fluid_contents& store,
                                            float capacity, uint32_t kind_mask, float opening, uint32_t escaping_kinds)
{
    constexpr float port_pressure = 10;
    if (index >= fluids.size() || !fluids[index].is_connected())
        return 0;
    const bool is_intake = port == e_port::intake;
    c_vehicle_fluid_contents moved;
    fluids[index].exchange_with_reservoir(get_world_position(),
                                          {.max_drain = capacity - store.vol_total,
                                           .reservoir_pressure = is_intake ? -port_pressure : port_pressure,
                                           .opening = opening,
                                           .intake_only = is_intake,
                                           .outlet_only = !is_intake,
                                           .kind_mask = kind_mask,
                                           .escaping_kinds = escaping_kinds},
                                          store, moved);
    return moved.vol_total;
}

void c_machinery_component::publish_heat(const c_component_tick& context, mm_shared_ptr<c_scene_heat_source>& source,
                                         float temperature) const
{
    constexpr float threshold = 50;
    if (!(temperature > threshold))
    {
        source = nullptr;
        return;
    }
    if (!source)
        source = context.emitters.add_heat_source();
    source->transform = make_rigid_transform(get_world_transform());
    source->inverse_transform = mat4d_inverse(source->transform);
    source->size.x = 0.01f * temperature;
    source->level = min(1.0f, 0.001f * temperature);
    source->temperature = min(500.0f, temperature - threshold) * 0.25f;
}

static std::vector<const c_vehicle_compartment*> find_rooms_beside(const c_scene_vehicle_component_base& component)
{
    std::vector<const c_vehicle_compartment*> rooms;
    const c_vehicle_hull& hull = component.body->simulation;
    for (const c_vehicle_component_voxel& voxel : component.get_voxels())
    {
        for (uint32_t side = 0; side < 6; ++side)
        {
            const uint32_t index =
                hull.find_compartment(component.to_body_voxel(voxel.position) + voxel_direction_to_vector(side));
            const c_vehicle_compartment* const room =
                index < hull.compartments.size() ? hull.compartments[index].get() : nullptr;
            if (room && std::ranges::count(rooms, room) == 0)
                rooms.push_back(room);
        }
    }
    return rooms;
}

void c_machinery_component::publish_radiation(const c_component_tick& context,
                                              mm_shared_ptr<c_scene_radiation_source>& source, float strength) const
{
    if (!(strength > 0))
    {
        source = nullptr;
        return;
    }
    if (!source)
    {
        source = context.emitters.add_point_entry(get_world_position(), strength);
        source->vehicle_id = context.vehicle_id;
        source->rooms = find_rooms_beside(*this);
    }
    source->position = get_world_position();
    source->strength = strength;
}

mm_mat4d make_spin_about_y(float turns)
{
    return propulsion::make_frame(propulsion::rotation_y(2 * pi * turns));
}
