// The inputs and outputs of a microcontroller's components. An input follows one output: it takes over its value when
// it is latched, before any component ticks.
//
// A component has its nodes as members and hands itself to them; they enter themselves in its lists in the order of
// their declaration, which is the order in which links and files count them:
//
//     c_microprocessor_logic_node_input_f32 a{*this};
//     c_microprocessor_logic_node_input_f32 b{*this};
//     c_microprocessor_logic_node_output_f32 sum{*this};
#pragma once

#include "logic/links/vehicle_logic_slot.h"

class c_microprocessor_component_base;
struct c_vehicle_serialize_context;

template <mm_logic_value T> class c_microprocessor_logic_node_input_of;
template <mm_logic_value T> class c_microprocessor_logic_node_output_of;

class c_microprocessor_logic_node
{
public:
    c_microprocessor_logic_node(const c_microprocessor_logic_node&) = delete;
    c_microprocessor_logic_node& operator=(const c_microprocessor_logic_node&) = delete;

    e_logic_node_type get_type() const { return type; }
    e_logic_node_mode get_mode() const { return mode; }

    c_microprocessor_component_base& owner;
    const uint32_t index; // in the owner's list of its direction

protected:
    c_microprocessor_logic_node(c_microprocessor_component_base& owner, uint32_t index, e_logic_node_type type,
                                e_logic_node_mode mode)
        : owner(owner), index(index), type(type), mode(mode)
    {
    }
    ~c_microprocessor_logic_node() = default;

private:
    const e_logic_node_type type;
    const e_logic_node_mode mode;
};

// For both directions: how many slots of each type are taken already, by e_logic_node_type.
struct c_microprocessor_slot_counters
{
    uint32_t counts[8] = {};
};

class c_microprocessor_logic_node_output : public c_microprocessor_logic_node
{
public:
    template <class T> c_microprocessor_logic_node_output_of<T>* as(); // null for another type

    // The vehicle's output slot that the value goes to: the next one of this type that the counters leave.
    virtual void bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots, c_microprocessor_slot_counters& used) = 0;
    virtual void unbind_slot() = 0;
    virtual void write_slot() = 0;

    virtual void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) = 0;

protected:
    c_microprocessor_logic_node_output(c_microprocessor_component_base& owner, e_logic_node_type type);
};

class c_microprocessor_logic_node_input : public c_microprocessor_logic_node
{
public:
    template <class T> c_microprocessor_logic_node_input_of<T>* as();

    virtual c_microprocessor_logic_node_output* get_link() = 0;
    // Null unlinks. An output of another type changes nothing.
    virtual void set_link(c_microprocessor_logic_node_output* output) = 0;
    virtual void latch() = 0;                                             // takes over the value of the link
    virtual void copy_to(c_microprocessor_logic_node_output& output) = 0; // an output of the same type

    virtual void bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots, c_microprocessor_slot_counters& used) = 0;
    virtual void unbind_slot() = 0;
    virtual void read_slot() = 0;

    virtual void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) = 0;

    // The link as files keep it. Whoever changes these links the node again.
    uint32_t link_component_id = 0; // 0: none
    uint32_t link_node_index = 0;
    bool disabled = false; // not latched: it keeps its value

protected:
    c_microprocessor_logic_node_input(c_microprocessor_component_base& owner, e_logic_node_type type);
    void serialize_link(mm_archive& archive, const c_vehicle_serialize_context& context);
};

template <mm_logic_value T>
class c_microprocessor_logic_node_output_of final : public c_microprocessor_logic_node_output
{
public:
    explicit c_microprocessor_logic_node_output_of(c_microprocessor_component_base& owner)
        : c_microprocessor_logic_node_output(owner, logic_node_type_of<T>)
    {
    }

    void bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots, c_microprocessor_slot_counters& used) override;
    void unbind_slot() override { slot = nullptr; }
    void write_slot() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;

    T value = T();

private:
    c_vehicle_logic_slot_output<T>* slot = nullptr;
};

template <mm_logic_value T> class c_microprocessor_logic_node_input_of final : public c_microprocessor_logic_node_input
{
public:
    explicit c_microprocessor_logic_node_input_of(c_microprocessor_component_base& owner)
        : c_microprocessor_logic_node_input(owner, logic_node_type_of<T>)
    {
    }

    c_microprocessor_logic_node_output* get_link() override { return link; }
    void set_link(c_microprocessor_logic_node_output* output) override;
    void latch() override;
    void copy_to(c_microprocessor_logic_node_output& output) override;

    void bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots, c_microprocessor_slot_counters& used) override;
    void unbind_slot() override { slot = nullptr; }
    void read_slot() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;

    T value = T();

private:
    c_microprocessor_logic_node_output_of<T>* link = nullptr;
    c_vehicle_logic_slot_input<T>* slot = nullptr;
};

using c_microprocessor_logic_node_input_bool = c_microprocessor_logic_node_input_of<bool>;
using c_microprocessor_logic_node_input_f32 = c_microprocessor_logic_node_input_of<float>;
using c_microprocessor_logic_node_input_composite =
    c_microprocessor_logic_node_input_of<c_vehicle_logic_data_composite>;
using c_microprocessor_logic_node_input_video = c_microprocessor_logic_node_input_of<c_vehicle_logic_data_video>;
using c_microprocessor_logic_node_input_audio = c_microprocessor_logic_node_input_of<c_vehicle_logic_data_audio>;
using c_microprocessor_logic_node_output_bool = c_microprocessor_logic_node_output_of<bool>;
using c_microprocessor_logic_node_output_f32 = c_microprocessor_logic_node_output_of<float>;
using c_microprocessor_logic_node_output_composite =
    c_microprocessor_logic_node_output_of<c_vehicle_logic_data_composite>;
using c_microprocessor_logic_node_output_video = c_microprocessor_logic_node_output_of<c_vehicle_logic_data_video>;
using c_microprocessor_logic_node_output_audio = c_microprocessor_logic_node_output_of<c_vehicle_logic_data_audio>;

template <class T> c_microprocessor_logic_node_output_of<T>* c_microprocessor_logic_node_output::as()
{
    const bool fits = get_type() == logic_node_type_of<T>;
    return fits ? static_cast<c_microprocessor_logic_node_output_of<T>*>(this) : nullptr;
}

template <class T> c_microprocessor_logic_node_input_of<T>* c_microprocessor_logic_node_input::as()
{
    const bool fits = get_type() == logic_node_type_of<T>;
    return fits ? static_cast<c_microprocessor_logic_node_input_of<T>*>(this) : nullptr;
}
