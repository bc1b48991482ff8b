#include "logic/links/vehicle_logic_slot.h"

#include "foundation/io/archive.h"

template <mm_logic_value T> void c_vehicle_logic_slot_input<T>::serialize(mm_archive& archive)
{
    archive.serialize("editor_connected", editor_connected);
    serialize_logic_value(archive, "value", value);
}

template <mm_logic_value T> void c_vehicle_logic_slot_output<T>::serialize(mm_archive& archive)
{
    archive.serialize("editor_connected", editor_connected);
    serialize_logic_value(archive, "value", value);
}

template class c_vehicle_logic_slot_input<bool>;
template class c_vehicle_logic_slot_input<float>;
template class c_vehicle_logic_slot_input<c_vehicle_logic_data_composite>;
template class c_vehicle_logic_slot_input<c_vehicle_logic_data_video>;
template class c_vehicle_logic_slot_input<c_vehicle_logic_data_audio>;
template class c_vehicle_logic_slot_output<bool>;
template class c_vehicle_logic_slot_output<float>;
template class c_vehicle_logic_slot_output<c_vehicle_logic_data_composite>;
template class c_vehicle_logic_slot_output<c_vehicle_logic_data_video>;
template class c_vehicle_logic_slot_output<c_vehicle_logic_data_audio>;
