// A microcontroller program: linked components, and the bridges that connect them to the vehicle.
#pragma once

#include <vector>

#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_component.h"
#include "logic/microprocessor/script_property_interface.h"

class c_microprocessor_component_group final : public c_lua_script_property_interface
{
public:
    static constexpr uint32_t max_depth = 64; // nesting limit; deeper groups in a file are not read

    // Reading the design (flag `design`) replaces the contents. The state (flag `running`) is read into the existing
    // components by index. Call link() after reading.
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    void clear(); // all components, bridges and groups

    // Connects each input to the output that it names, if the types match. Must be called after every change to the
    // components. Child groups are not linked.
    void link();

    // These call the corresponding function on every component, including those of child groups.
    void reset_all();
    void prepare_all();
    void attach_all(const c_microprocessor_runtime& runtime);
    void detach_all();

    // Return the first property with this name, searching child groups last. The empty name matches nothing.
    c_microprocessor_component_base* find_property_component(const mm_string& name);
    float get_property_number(const mm_string& name) override;
    mm_string get_property_text(const mm_string& name) override;
    bool get_property_bool(const mm_string& name) override;

    uint32_t id = 0;
    mm_vec2 position;                           // on the editor's grid
    c_microprocessor_component_descriptor data; // the group's external interface
    std::vector<std::unique_ptr<c_microprocessor_component_base>> components;
    std::vector<std::unique_ptr<c_microprocessor_component_base>> bridges;
    std::vector<std::unique_ptr<c_microprocessor_component_group>> groups; // only created by reading a file

    // Subsets of `bridges`, filled by link().
    std::vector<c_microprocessor_component_base*> input_bridges;
    std::vector<c_microprocessor_component_base*> output_bridges;

private:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t depth);
    void serialize_design(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t depth);
    void serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t depth);
};

// Runs one tick of the program. A value passes an input bridge, one component and an output bridge in the same tick;
// each further component adds a tick.
void evaluate_microprocessor_group(c_microprocessor_component_group& group, const c_component_tick& context);
