// A program: components that are linked to each other, and bridges to the world outside.
#pragma once

#include <vector>

#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_component.h"
#include "logic/microprocessor/script_property_interface.h"

class c_microprocessor_component_group final : public c_lua_script_property_interface
{
public:
    static constexpr uint32_t max_depth = 64; // of groups within groups; a file's deeper ones aren't read

    // The design (flag `design`) replaces what was there; the state (flag `running`) belongs to the components that are
    // there already, by their place. Afterwards the program is linked again.
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    void clear(); // all components, bridges and groups

    // Joins each input with the output that it names, if there is one of its type. Needed after every change of the
    // components. Groups within this one are left as they are.
    void link();

    // Of every component, also of the groups within.
    void reset_all();
    void prepare_all();
    void attach_all(const c_microprocessor_runtime& runtime);
    void detach_all();

    // Of the first component with this name; those of groups within come last. No component has the empty name.
    c_microprocessor_component_base* find_property_component(const mm_string& name);
    float get_property_number(const mm_string& name) override;
    mm_string get_property_text(const mm_string& name) override;
    bool get_property_bool(const mm_string& name) override;

    uint32_t id = 0;
    mm_vec2 position;                           // on the editor's grid
    c_microprocessor_component_descriptor data; // what it looks like from outside
    std::vector<std::unique_ptr<c_microprocessor_component_base>> components;
    std::vector<std::unique_ptr<c_microprocessor_component_base>> bridges;
    std::vector<std::unique_ptr<c_microprocessor_component_group>> groups; // only files have some

    // Among the bridges, since the last link.
    std::vector<c_microprocessor_component_base*> input_bridges;
    std::vector<c_microprocessor_component_base*> output_bridges;

private:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t depth);
    void serialize_design(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t depth);
    void serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t depth);
};

// One tick of the program. What arrives at an input bridge passes one component and the output bridge in the same tick;
// each further component takes a tick.
void evaluate_microprocessor_group(c_microprocessor_component_group& group, const c_component_tick& context);
