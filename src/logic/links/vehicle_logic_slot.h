// Logic slots, the endpoints of a vehicle's logic links. A component holds its slots as members. Once per tick the
// vehicle copies the value of each linked output to its inputs (logic_wires.h).
#pragma once

#include "foundation/containers/ring_queue.h"
#include "logic/links/logic_data.h"

class c_vehicle_electric_slot;
class c_vehicle_fluid_slot;
class c_vehicle_logic_slot;
class c_vehicle_rope_slot;
class c_vehicle_sail_slot;
class c_vehicle_torque_slot;

// Base of logic slots and of the fluid, torque, electric and rope slots.
class c_vehicle_slot_base
{
public:
    virtual ~c_vehicle_slot_base() = default;

    virtual c_vehicle_logic_slot* as_logic_slot() { return nullptr; }
    virtual c_vehicle_fluid_slot* as_fluid_slot() { return nullptr; }
    virtual c_vehicle_torque_slot* as_torque_slot() { return nullptr; }
    virtual c_vehicle_electric_slot* as_electric_slot() { return nullptr; }
    virtual c_vehicle_rope_slot* as_rope_slot() { return nullptr; }
    virtual c_vehicle_sail_slot* as_sail_slot() { return nullptr; }

    uint32_t editor_connected = 0; // connection state maintained for the editor
    // null until the component is bound, or if its definition has no such node
    const c_logic_node_definition* node = nullptr;
};

template <mm_logic_value T> class c_vehicle_logic_slot_input;
template <mm_logic_value T> class c_vehicle_logic_slot_output;
using c_vehicle_logic_slot_input_bool = c_vehicle_logic_slot_input<bool>;
using c_vehicle_logic_slot_input_f32 = c_vehicle_logic_slot_input<float>;
using c_vehicle_logic_slot_input_composite = c_vehicle_logic_slot_input<c_vehicle_logic_data_composite>;
using c_vehicle_logic_slot_input_video = c_vehicle_logic_slot_input<c_vehicle_logic_data_video>;
using c_vehicle_logic_slot_input_audio = c_vehicle_logic_slot_input<c_vehicle_logic_data_audio>;
using c_vehicle_logic_slot_output_bool = c_vehicle_logic_slot_output<bool>;
using c_vehicle_logic_slot_output_f32 = c_vehicle_logic_slot_output<float>;
using c_vehicle_logic_slot_output_composite = c_vehicle_logic_slot_output<c_vehicle_logic_data_composite>;
using c_vehicle_logic_slot_output_video = c_vehicle_logic_slot_output<c_vehicle_logic_data_video>;
using c_vehicle_logic_slot_output_audio = c_vehicle_logic_slot_output<c_vehicle_logic_data_audio>;

class c_vehicle_logic_slot : public c_vehicle_slot_base
{
public:
    c_vehicle_logic_slot* as_logic_slot() override { return this; }

    // Return null if the slot has another direction or type.
    template <class T> c_vehicle_logic_slot_input<T>* as_input();
    template <class T> c_vehicle_logic_slot_output<T>* as_output();
    c_vehicle_logic_slot_input_bool* as_input_bool() { return as_input<bool>(); }
    c_vehicle_logic_slot_input_f32* as_input_f32() { return as_input<float>(); }
    c_vehicle_logic_slot_input_composite* as_input_composite() { return as_input<c_vehicle_logic_data_composite>(); }
    c_vehicle_logic_slot_input_video* as_input_video() { return as_input<c_vehicle_logic_data_video>(); }
    c_vehicle_logic_slot_input_audio* as_input_audio() { return as_input<c_vehicle_logic_data_audio>(); }
    c_vehicle_logic_slot_output_bool* as_output_bool() { return as_output<bool>(); }
    c_vehicle_logic_slot_output_f32* as_output_f32() { return as_output<float>(); }
    c_vehicle_logic_slot_output_composite* as_output_composite() { return as_output<c_vehicle_logic_data_composite>(); }
    c_vehicle_logic_slot_output_video* as_output_video() { return as_output<c_vehicle_logic_data_video>(); }
    c_vehicle_logic_slot_output_audio* as_output_audio() { return as_output<c_vehicle_logic_data_audio>(); }

    // Sets the value if this is an input of type T; otherwise does nothing.
    template <class T> void set_value(const T& value);

    virtual void reset_value() = 0;
    virtual void serialize(mm_archive& archive) = 0;

    const e_logic_node_type type;
    const e_logic_node_mode mode;

protected:
    c_vehicle_logic_slot(e_logic_node_type type, e_logic_node_mode mode) : type(type), mode(mode) {}
};

template <mm_logic_value T> class c_vehicle_logic_slot_input final : public c_vehicle_logic_slot
{
public:
    c_vehicle_logic_slot_input() : c_vehicle_logic_slot(logic_node_type_of<T>, e_logic_node_mode::input) {}

    const T& get_value() const { return value; }
    void reset_value() override { value = T(); }
    void serialize(mm_archive& archive) override;

    T value = T();
};

template <mm_logic_value T> class c_vehicle_logic_slot_output final : public c_vehicle_logic_slot
{
public:
    c_vehicle_logic_slot_output() : c_vehicle_logic_slot(logic_node_type_of<T>, e_logic_node_mode::output) {}

    void reset_value() override { value = T(); }
    void serialize(mm_archive& archive) override;

    T value = T();
};

template <class T> c_vehicle_logic_slot_input<T>* c_vehicle_logic_slot::as_input()
{
    const bool fits = mode == e_logic_node_mode::input && type == logic_node_type_of<T>;
    return fits ? static_cast<c_vehicle_logic_slot_input<T>*>(this) : nullptr;
}

template <class T> c_vehicle_logic_slot_output<T>* c_vehicle_logic_slot::as_output()
{
    const bool fits = mode == e_logic_node_mode::output && type == logic_node_type_of<T>;
    return fits ? static_cast<c_vehicle_logic_slot_output<T>*>(this) : nullptr;
}

template <class T> void c_vehicle_logic_slot::set_value(const T& value)
{
    if (auto* input = as_input<T>())
        input->value = value;
}
