#include "vehicle/components/machinery/torque.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "logic/links/logic_node_definition.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/slots/network_search.h"
#include "vehicle/framework/definition/component_definition.h"

e_torque_kind c_scene_vehicle_component_torque::get_kind() const
{
    return static_cast<e_torque_kind>(get_settings().torque_component_type);
}

struct c_gearbox_ratio
{
    e_gearbox_ratio id;
    const char* label;
    float speed; // of the output, for an input speed of 1
};

constexpr c_gearbox_ratio gearbox_ratios[] = {
    {e_gearbox_ratio::ratio_3_1, "3:1", 1 / 3.0f},
    {e_gearbox_ratio::ratio_2_1, "2:1", 0.5f},
    {e_gearbox_ratio::ratio_3_2, "3:2", 2 / 3.0f},
    {e_gearbox_ratio::ratio_1_1, "1:1", 1},
    {e_gearbox_ratio::ratio_2_3, "2:3", 1.5f},
    {e_gearbox_ratio::ratio_1_2, "1:2", 2},
    {e_gearbox_ratio::ratio_1_3, "1:3", 3},
    {e_gearbox_ratio::reverse_3_1, "Reverse 3:1", -1 / 3.0f},
    {e_gearbox_ratio::reverse_1_1, "Reverse 1:1", -1},
};

static const c_gearbox_ratio* find_ratio(e_gearbox_ratio id)
{
    const auto* const found = std::ranges::find(gearbox_ratios, id, &c_gearbox_ratio::id);
    return found == std::end(gearbox_ratios) ? nullptr : found;
}

void c_scene_vehicle_component_torque::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.running) && get_kind() == e_torque_kind::crank)
        serialize_press(archive, pressed);
    if (!context.has_flag(context.design))
        return;
    archive.serialize("gear_ratio_1", gear_ratio_1, e_gearbox_ratio::ratio_1_1);
    archive.serialize("gear_ratio_2", gear_ratio_2, e_gearbox_ratio::ratio_1_1);
    for (e_gearbox_ratio* ratio : {&gear_ratio_1, &gear_ratio_2})
        if (!find_ratio(*ratio))
            *ratio = e_gearbox_ratio::ratio_1_3;
}

void c_scene_vehicle_component_torque::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    if (get_kind() != e_torque_kind::gearbox)
        return;
    std::vector<c_property_option> options;
    for (const c_gearbox_ratio& ratio : gearbox_ratios)
        options.push_back({static_cast<int32_t>(ratio.id), ratio.label});
    rows.add_dropdown("Ratio (Off)", &gear_ratio_1, options);
    rows.add_dropdown("Ratio (On)", &gear_ratio_2, options);
}

// Returns false if a joint or connector is on one of the shafts, since what is beyond it isn't known.
bool c_scene_vehicle_component_torque::is_backward() const
{
    const auto get_far_side = [&](const c_vehicle_torque_slot& slot) -> const c_vehicle_torque_slot*
    {
        const auto* const part = slot.owner->as_torque();
        return part && part != this && part->shafts.size() == 2 ? &part->shafts[&slot == &part->shafts[0]] : nullptr;
    };
    const auto is_end = [](const c_vehicle_torque_slot& slot, e_logic_node_mode mode)
    {
        const auto* const part = slot.owner->as_torque();
        return slot.node && slot.node->mode == mode && !(part && part->shafts.size() == 2);
    };
    const auto drives = [&](const c_vehicle_torque_slot& slot) { return is_end(slot, e_logic_node_mode::output); };
    const auto is_driven = [&](const c_vehicle_torque_slot& slot) { return is_end(slot, e_logic_node_mode::input); };
    const auto is_unknown = [&](const c_vehicle_torque_slot& slot)
    {
        const bool passes_on = drives(slot) && slot.owner->as_dynamic()->get_torque_slot_count() > 1; // as rotors do
        return passes_on || slot.owner->as_multibody() || slot.owner->as_connector();
    };
    const c_vehicle_torque_slot &input = shafts[0], &output = shafts[1];
    return reaches_slot(output, get_far_side, drives) && !reaches_slot(input, get_far_side, drives) &&
           reaches_slot(input, get_far_side, is_driven) && !reaches_slot(input, get_far_side, is_unknown) &&
           !reaches_slot(output, get_far_side, is_unknown);
}

// Two equal ratios make a fixed gear, which has a use unless they are 1:1 or the vehicle shifts it.
std::vector<mm_string> c_scene_vehicle_component_torque::list_build_faults() const
{
    std::vector<mm_string> faults = c_machinery_component::list_build_faults();
    const bool is_shifted = !bool_inputs.empty() && bool_inputs[0].editor_connected != 0;
    if (get_kind() == e_torque_kind::gearbox && faults.empty() && gear_ratio_1 == gear_ratio_2 &&
        (is_shifted || gear_ratio_1 == e_gearbox_ratio::ratio_1_1))
        faults.push_back(
            "Both ratios are the same. To go backward while Shift is on, set only Ratio (On) to Reverse 1:1");
    const auto changes_speed = [](e_gearbox_ratio ratio) { return std::abs(find_ratio(ratio)->speed) != 1; };
    if (get_kind() == e_torque_kind::gearbox && faults.empty() &&
        (changes_speed(gear_ratio_1) || changes_speed(gear_ratio_2)) && is_backward())
        faults.push_back("Its Output leads to the engine or motor, so the ratios work the other way around. To turn "
                         "it, erase it and place it again");
    return faults;
}

void c_scene_vehicle_component_torque::update(const c_component_tick&)
{
    if (shafts.empty())
        return;
    c_vehicle_torque_slot& first = shafts[0];
    write_number(0, first.flow);
    turns = finite_or_zero(std::fmod(turns + first.flow / ticks_per_second, 1.0f));
    if (get_kind() == e_torque_kind::crank)
    {
        first.mass = pressed ? get_condition() : 0;
        first.demand = 1;
    }
    if (shafts.size() < 2)
        return;
    c_vehicle_torque_slot& second = shafts[1];
    first.link = &second;
    second.link = &first;
    const float engagement = get_kind() == e_torque_kind::clutch ? clamped(read_number(0), 0.0f, 1.0f) : 1;
    first.factor = second.factor = engagement * get_condition();
    first.ratio =
        get_kind() == e_torque_kind::gearbox ? find_ratio(read_bool(0) ? gear_ratio_2 : gear_ratio_1)->speed : 1;
    second.ratio = 1 / first.ratio;
}
