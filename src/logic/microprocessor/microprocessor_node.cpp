#include "logic/microprocessor/microprocessor_node.h"

#include "foundation/io/archive.h"
#include "logic/microprocessor/microprocessor_component.h"
#include "serialisation/vehicle_serialize_context.h"

c_microprocessor_logic_node_output::c_microprocessor_logic_node_output(c_microprocessor_component_base& owner,
                                                                       e_logic_node_type type)
    : c_microprocessor_logic_node(owner, owner.outputs.size(), type, e_logic_node_mode::output)
{
    owner.outputs.push_back(this);
}

c_microprocessor_logic_node_input::c_microprocessor_logic_node_input(c_microprocessor_component_base& owner,
                                                                     e_logic_node_type type)
    : c_microprocessor_logic_node(owner, owner.inputs.size(), type, e_logic_node_mode::input)
{
    owner.inputs.push_back(this);
}

void c_microprocessor_logic_node_input::serialize_link(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (!context.has_flag(context.design))
        return;
    archive.serialize("component_id", link_component_id);
    archive.serialize("node_index", link_node_index);
    archive.serialize("disabled", disabled);
}

// Returns the next unused slot of this direction and type, or null.
template <class T, class slot_function>
static auto take_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots, c_microprocessor_slot_counters& used,
                      slot_function as_wanted) -> decltype(as_wanted(slots.front()))
{
    uint32_t& taken = used.counts[static_cast<uint32_t>(logic_node_type_of<T>)];
    uint32_t n = 0;
    for (c_vehicle_logic_slot* candidate : slots)
    {
        if (auto* const slot = as_wanted(candidate); slot && n++ == taken)
        {
            ++taken;
            return slot;
        }
    }
    return nullptr;
}

template <mm_logic_value T>
void c_microprocessor_logic_node_output_of<T>::bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots,
                                                         c_microprocessor_slot_counters& used)
{
    slot = take_slot<T>(slots, used, [](c_vehicle_logic_slot* candidate) { return candidate->as_output<T>(); });
}

template <mm_logic_value T> void c_microprocessor_logic_node_output_of<T>::write_slot()
{
    if (slot)
        slot->value = value;
}

template <mm_logic_value T>
void c_microprocessor_logic_node_output_of<T>::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    if (context.has_flag(context.running))
        serialize_logic_value(archive, "v", value);
}

template <mm_logic_value T>
void c_microprocessor_logic_node_input_of<T>::set_link(c_microprocessor_logic_node_output* output)
{
    if (!output)
        link = nullptr;
    else if (auto* const fitting = output->as<T>())
        link = fitting;
}

template <mm_logic_value T> void c_microprocessor_logic_node_input_of<T>::latch()
{
    if (link)
        value = link->value;
}

template <mm_logic_value T>
void c_microprocessor_logic_node_input_of<T>::copy_to(c_microprocessor_logic_node_output& output)
{
    if (auto* const fitting = output.as<T>())
        fitting->value = value;
}

template <mm_logic_value T>
void c_microprocessor_logic_node_input_of<T>::bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots,
                                                        c_microprocessor_slot_counters& used)
{
    slot = take_slot<T>(slots, used, [](c_vehicle_logic_slot* candidate) { return candidate->as_input<T>(); });
}

template <mm_logic_value T> void c_microprocessor_logic_node_input_of<T>::read_slot()
{
    if (slot)
        value = slot->value;
}

template <mm_logic_value T>
void c_microprocessor_logic_node_input_of<T>::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    serialize_link(archive, context);
    if (context.has_flag(context.running))
        serialize_logic_value(archive, "v", value);
}

template class c_microprocessor_logic_node_input_of<bool>;
template class c_microprocessor_logic_node_input_of<float>;
template class c_microprocessor_logic_node_input_of<c_vehicle_logic_data_composite>;
template class c_microprocessor_logic_node_input_of<c_vehicle_logic_data_video>;
template class c_microprocessor_logic_node_input_of<c_vehicle_logic_data_audio>;
template class c_microprocessor_logic_node_output_of<bool>;
template class c_microprocessor_logic_node_output_of<float>;
template class c_microprocessor_logic_node_output_of<c_vehicle_logic_data_composite>;
template class c_microprocessor_logic_node_output_of<c_vehicle_logic_data_video>;
template class c_microprocessor_logic_node_output_of<c_vehicle_logic_data_audio>;
