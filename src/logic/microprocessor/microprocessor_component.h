// Base class of the components of a microcontroller program. A component computes its outputs from its inputs once per
// tick.
//
// All inputs are latched before any component ticks, so the order of the components does not matter, and each adds one
// tick of delay.
#pragma once

#include "logic/microprocessor/microprocessor_node.h"

#include <memory>
#include <vector>

class c_property_rows;
class c_lua_script_property_interface;
struct c_component_tick;

// Passed to a program's components when the microcontroller starts running on a vehicle.
struct c_microprocessor_runtime
{
    c_lua_script_property_interface* properties = nullptr;
    uint32_t context_value = 0; // the vehicle's id; tags the script in video draw sources
    bool is_own = false;        // see own_programs.h
};

// The summary of a component's settings that the editor shows below it.
class c_microprocessor_property_summary
{
public:
    void add_number(const mm_string& key, float value); // with two decimals
    void add_count(const mm_string& key, uint32_t value);
    void add_text(const mm_string& key, const mm_string& value) { rows.push_back({key, value}); }

    mm_string to_text() const; // one line per row, with style tags for key and value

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

    virtual uint32_t get_type() const = 0; // the component or bridge type id

    // A bridge carries a value into the program or out of it.
    virtual bool is_bridge() const { return false; }
    virtual bool is_input_bridge() const { return false; }
    virtual bool is_output_bridge() const { return false; }

    // Serializes the id, the position, the inputs "in1", "in2", ... and the outputs "out1", "out2", ... in the current
    // element. An override calls this first and adds its settings (flag `design`) and state (flag `running`).
    virtual void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);

    virtual void reset() {}
    virtual void prepare() {} // compiles expressions and computes derived values
    // called when the program starts running on a vehicle
    virtual void attach(const c_microprocessor_runtime& runtime) {}
    virtual void detach() {}
    virtual void tick(const c_component_tick& context) {}

    // Appends the settings for the editor's panel. The rows point into the component.
    virtual void build_property_panel(c_property_rows& rows) {}
    virtual void describe_properties(c_microprocessor_property_summary& summary) const {}
    // Returns this component's line in the microcontroller's tooltip, or an empty string.
    virtual mm_string get_tooltip_line() const { return {}; }
    // Returns the vehicle editor's warning of a typed formula or script that can't run, or an empty string.
    virtual mm_string get_editor_warning() const { return {}; }

    // Overridden by property components. Other components have an empty name.
    virtual std::string_view get_property_name() const { return {}; }
    virtual float get_property_number() const { return 0; }
    virtual mm_string get_property_text() const { return {}; }
    virtual bool get_property_bool() const { return false; }

    uint32_t id = 0;                                            // unique in its program and used by links; 0 means none
    mm_vec2 position;                                           // on the editor's grid
    mm_ring_queue<c_microprocessor_logic_node_output*> outputs; // members of the concrete class
    mm_ring_queue<c_microprocessor_logic_node_input*> inputs;

protected:
    // Serializes only the id and position, for components that lay out their nodes differently in the file.
    void serialize_identity(mm_archive& archive, const c_vehicle_serialize_context& context);
};
