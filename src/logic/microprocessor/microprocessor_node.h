// The input and output nodes of program components. An input is linked to one output and copies its value when it is
// latched, before any component ticks.
//
// Nodes are members of their component and register themselves with it in declaration order, which is also their index
// in links and files. For example: c_microprocessor_logic_node_input_f32 a{*this};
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
    const uint32_t index; // in the owner's list of inputs or outputs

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

// The number of slots already bound in one direction, indexed by e_logic_node_type.
struct c_microprocessor_slot_counters
{
    uint32_t counts[8] = {};
};

class c_microprocessor_logic_node_output : public c_microprocessor_logic_node
{
public:
    template <class T> c_microprocessor_logic_node_output_of<T>* as(); // null for another type

    // Binds the node to the next unused vehicle output slot of its type.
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
    // Links to an output, or unlinks if it is null. An output of another type is ignored.
    virtual void set_link(c_microprocessor_logic_node_output* output) = 0;
    virtual void latch() = 0;                                             // copies the value of the linked output
    virtual void copy_to(c_microprocessor_logic_node_output& output) = 0; // does nothing if the types differ

    virtual void bind_slot(const mm_ring_queue<c_vehicle_logic_slot*>& slots, c_microprocessor_slot_counters& used) = 0;
    virtual void unbind_slot() = 0;
    virtual void read_slot() = 0;

    virtual void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) = 0;

    // The link as stored in files. After changing these, link the group again.
    uint32_t link_component_id = 0; // 0: none
    uint32_t link_node_index = 0;
    bool disabled = false; // a disabled input is not latched and keeps its value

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
