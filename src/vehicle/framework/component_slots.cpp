// Slot lists of components: registration, reset and tooltip values.
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/tooltip_rows.h"

namespace
{
template <class slot_type> void leave_networks(const mm_ring_queue<slot_type*>& slots)
{
    for (slot_type* slot : slots)
        slot->network = nullptr;
}

mm_string truth_text(bool value)
{
    return get_localized_text(value ? e_text::logic_true : e_text::logic_false);
}

mm_string number_text(float value)
{
    return mm_string::from_float(value, "%f");
}

// Returns an empty string for video, audio and composite slots.
mm_string value_text(c_vehicle_logic_slot& slot)
{
    if (const c_vehicle_logic_slot_input_bool* input = slot.as_input_bool())
        return truth_text(input->value);
    if (const c_vehicle_logic_slot_output_bool* output = slot.as_output_bool())
        return truth_text(output->value);
    if (const c_vehicle_logic_slot_input_f32* input = slot.as_input_f32())
        return number_text(input->value);
    if (const c_vehicle_logic_slot_output_f32* output = slot.as_output_f32())
        return number_text(output->value);
    return {};
}

mm_string value_text(const c_vehicle_fluid_slot& slot)
{
    if (!slot.network)
        return "-";
    return mm_string::from_float(slot.moved * ticks_per_second * 10, "%.1fL/s") +
           mm_string::from_float(slot.network->contents.vol_total * 10, " / %.0fL");
}

mm_string value_text(const c_vehicle_torque_slot& slot)
{
    return number_text(slot.flow);
}

mm_string value_text(const c_vehicle_electric_slot& slot)
{
    return number_text(slot.get_power_factor());
}

mm_string value_text(const c_vehicle_rope_slot& slot)
{
    return truth_text(slot.attachment != 0);
}

template <class slot_type> void append_value_lines(const mm_ring_queue<slot_type*>& slots, mm_string& text)
{
    for (slot_type* slot : slots)
    {
        const mm_string value = slot->node ? value_text(*slot) : mm_string();
        if (!value.empty())
            text += format_logic_node_tooltip_line(slot->node->type, slot->node->label, value);
    }
}

bool is_slot_at(const c_vehicle_slot_base* slot, const mm_vec3i& voxel, e_logic_node_type type)
{
    return slot->node && slot->node->position == voxel && slot->node->type == type;
}

bool lacks_link(const c_vehicle_slot_base* slot)
{
    return slot->node && slot->editor_connected == 0;
}
} // namespace

c_vehicle_slot_base* c_scene_vehicle_component_dynamic_base::find_slot_at(const mm_vec3i& body_voxel,
                                                                          e_logic_node_type type)
{
    const mm_vec3i voxel = to_definition_voxel(body_voxel);
    for (uint32_t i = 0; i < get_logic_slot_count(); ++i)
        if (is_slot_at(get_logic_slot(i), voxel, type))
            return get_logic_slot(i);
    for (uint32_t i = 0; i < get_electric_slot_count(); ++i)
        if (is_slot_at(get_electric_slot(i), voxel, type))
            return get_electric_slot(i);
    for (uint32_t i = 0; i < get_rope_slot_count(); ++i)
        if (is_slot_at(get_rope_slot(i), voxel, type))
            return get_rope_slot(i);
    return nullptr;
}

void c_scene_vehicle_component_extended_base::on_connections_changed(const mm_vec3i& voxel, e_logic_node_type type,
                                                                     bool connected)
{
    c_vehicle_slot_base* const slot = find_slot_at(to_body_voxel(voxel), type);
    if (!slot)
        return;
    if (slot->as_logic_slot() && slot->as_logic_slot()->mode == e_logic_node_mode::input)
        slot->editor_connected = connected;
    else if (connected)
        ++slot->editor_connected;
    else if (slot->editor_connected > 0)
        --slot->editor_connected;
}

bool c_scene_vehicle_component_extended_base::has_missing_input() const
{
    return std::ranges::any_of(list_required_links(), lacks_link, &required_link::slot) || !list_build_faults().empty();
}

// Names an input whose message only says what type it has.
mm_string c_scene_vehicle_component_extended_base::get_input_suffix(const required_link& link) const
{
    const std::span nodes = definition->logic_nodes;
    const auto node = std::ranges::find_if(nodes, [&](const auto& candidate) { return &candidate == link.slot->node; });
    const bool is_named = node == nodes.end() || node->type == e_logic_node_type::electric ||
                          std::string_view(link.message).find(node->label.view()) != std::string_view::npos;
    return is_named ? mm_string()
                    : ": " + get_localised_label(definition->name, static_cast<uint32_t>(node - nodes.begin()));
}

void c_scene_vehicle_component_extended_base::update_error_tooltip(mm_string& text) const
{
    const auto add_line = [&](const mm_string& line) { text += (text.empty() ? "" : "\n") + line; };
    for (const required_link& link : list_required_links())
        if (lacks_link(link.slot))
            add_line(link.message + get_input_suffix(link));
    std::ranges::for_each(list_build_faults(), add_line);
}

bool c_scene_vehicle_component_extended_base::lacks_power() const
{
    const std::vector<required_link> links = list_required_links();
    return std::ranges::any_of(electric_slots,
                               [&](const c_vehicle_electric_slot* slot) {
                                   return slot->node && slot->lacks_power() &&
                                          std::ranges::find(links, slot, &required_link::slot) != links.end();
                               });
}

mm_string c_scene_vehicle_component_extended_base::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_scene_vehicle_component_dynamic_base::get_tooltip_text(point, detail);
    if (lacks_power())
        text += "\n<3>No power";
    for (const mm_string& fault : list_build_faults())
        text += "\n<3>" + fault;
    return text;
}

void c_scene_vehicle_component_extended_base::clear_slot_lists()
{
    logic_slots.clear();
    fluid_slots.clear();
    torque_slots.clear();
    electric_slots.clear();
    rope_slots.clear();
    sail_slots.clear();
}

void c_scene_vehicle_component_extended_base::register_fluid_slot(c_vehicle_fluid_slot& slot)
{
    slot.owner = this;
    fluid_slots.push_back(&slot);
}

void c_scene_vehicle_component_extended_base::register_torque_slot(c_vehicle_torque_slot& slot)
{
    slot.owner = this;
    torque_slots.push_back(&slot);
}

void c_scene_vehicle_component_extended_base::register_electric_slot(c_vehicle_electric_slot& slot, bool stores_charge)
{
    slot.owner = this;
    slot.stores_charge = stores_charge;
    electric_slots.push_back(&slot);
}

uint32_t c_scene_vehicle_component_extended_base::find_neighbour_at_offset(const c_vehicle_hull& hull,
                                                                           const mm_vec3i& offset) const
{
    return hull.find_compartment(to_body_voxel(offset * definition->get_mirror_signs()));
}

void c_scene_vehicle_component_extended_base::reset_slots()
{
    for (c_vehicle_logic_slot* slot : logic_slots)
        slot->reset_value();
    c_scene_vehicle_component_extended_base::detach_slot_networks();
    for (c_vehicle_fluid_slot* slot : fluid_slots)
        slot->demand = 1;
    for (c_vehicle_torque_slot* slot : torque_slots)
    {
        slot->inertia = 0;
        slot->link = nullptr;
        slot->factor = 1;
        slot->ratio = 1;
    }
}

// Torque links, factors and ratios are kept, because they carry shafts through hinges to other bodies.
void c_scene_vehicle_component_extended_base::detach_slot_networks()
{
    for (c_vehicle_fluid_slot* slot : fluid_slots)
        slot->demand = slot->flow = 0;
    for (c_vehicle_torque_slot* slot : torque_slots)
        slot->mass = slot->demand = slot->flow = 0;
    leave_networks(fluid_slots);
    leave_networks(torque_slots);
    leave_networks(electric_slots);
    leave_networks(rope_slots);
}

void c_scene_vehicle_component_extended_base::decay_emp()
{
    for (c_vehicle_electric_slot* slot : electric_slots)
        if (slot->emp)
            --slot->emp;
}

void c_scene_vehicle_component_extended_base::add_emp(uint32_t ticks)
{
    for (c_vehicle_electric_slot* slot : electric_slots)
        slot->emp += ticks;
}

mm_string c_scene_vehicle_component_extended_base::get_slot_values_text() const
{
    mm_string text;
    append_value_lines(logic_slots, text);
    append_value_lines(fluid_slots, text);
    append_value_lines(torque_slots, text);
    append_value_lines(electric_slots, text);
    append_value_lines(rope_slots, text);
    return text;
}

void c_component_refund::take_fuel(c_vehicle_fluid_contents& contents)
{
    diesel += contents.vol[fluid_diesel];
    jet_fuel += contents.vol[fluid_jet_fuel];
    contents.clear();
}
