// What every component of a microcontroller's program is: a thing with inputs and outputs that computes these from
// those once a tick.
//
// All inputs are latched before any component ticks, so the order of the components doesn't matter, and each adds a
// tick of delay.
#pragma once

#include "logic/microprocessor/microprocessor_node.h"

#include <memory>
#include <vector>

struct c_property_row;
using c_property_rows = std::vector<c_property_row>;
class c_lua_script_property_interface;
struct c_component_tick;

// What the components of a vehicle's microcontroller get to know when it starts to run.
struct c_microprocessor_runtime
{
    c_lua_script_property_interface* properties = nullptr;
    uint32_t context_value = 0; // of the vehicle's component; marks what its scripts draw
};

// The lines that the editor shows below a component: its settings by name.
class c_microprocessor_property_summary
{
public:
    void add_number(const mm_string& key, float value); // with two decimals
    void add_count(const mm_string& key, uint32_t value);
    void add_text(const mm_string& key, const mm_string& value) { rows.push_back({key, value}); }

    mm_string to_text() const; // one line a row, with the marks that colour key and value

    struct c_row
    {
        mm_string key;
        mm_string value;
    };
    mm_ring_queue<c_row> rows;
};

class c_microprocessor_component_base
{
public:
    c_microprocessor_component_base() = default;
    c_microprocessor_component_base(const c_microprocessor_component_base&) = delete;
    c_microprocessor_component_base& operator=(const c_microprocessor_component_base&) = delete;
    virtual ~c_microprocessor_component_base() = default;

    virtual uint32_t get_type() const = 0; // the kind of component, or of bridge

    // A bridge carries a value into the program or out of it.
    virtual bool is_bridge() const { return false; }
    virtual bool is_input_bridge() const { return false; }
    virtual bool is_output_bridge() const { return false; }

    // In the element at hand: id and position, then inputs "in1", "in2", ... and outputs "out1", "out2", ... A kind
    // calls this first and adds its own settings (flag `design`) and state (flag `running`).
    virtual void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);

    virtual void reset() {}
    virtual void prepare() {}                                       // compiles what is typed
    virtual void attach(const c_microprocessor_runtime& runtime) {} // the vehicle is there, the program begins to run
    virtual void detach() {}
    virtual void tick(const c_component_tick& context) {}

    // The settings, for the editor's panel. The rows point into the component.
    virtual void build_property_panel(c_property_rows& rows) {}
    virtual void describe_properties(c_microprocessor_property_summary& summary) const {}
    // For who looks at the microcontroller on its vehicle. Empty: it has none to show at the moment.
    virtual mm_string get_tooltip_line() const { return {}; }

    // Answered by property components, whose name isn't empty.
    virtual std::string_view get_property_name() const { return {}; }
    virtual float get_property_number() const { return 0; }
    virtual mm_string get_property_text() const { return {}; }
    virtual bool get_property_bool() const { return false; }

    uint32_t id = 0;                                            // in its program; links name it. 0 is none
    mm_vec2 position;                                           // on the editor's grid
    mm_ring_queue<c_microprocessor_logic_node_output*> outputs; // members of the concrete class
    mm_ring_queue<c_microprocessor_logic_node_input*> inputs;

protected:
    // For kinds whose nodes lie otherwise in the file; a node is a record: archive.serialize("in1", node, context).
    void serialize_identity(mm_archive& archive, const c_vehicle_serialize_context& context);
};
