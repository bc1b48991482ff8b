// The names, descriptions and nodes of the program component types, as the editor shows them.
#pragma once

#include <vector>

#include "foundation/containers/ring_queue.h"
#include "logic/links/logic_node_definition.h"

enum class e_microprocessor_component_category : uint32_t
{
    arithmetic = 0,
    logical = 1,
    control = 2,
    composite = 3,
    property = 4
};

struct c_microprocessor_component_node_info
{
    void serialize(mm_archive& archive);

    mm_string label;
    e_logic_node_type type = e_logic_node_type::on_off;
    bool optional = false; // an input that the settings can disable
};

// Describes a component type, or the external interface of a component group.
struct c_microprocessor_component_descriptor
{
    void serialize(mm_archive& archive); // type, texts and nodes
    void add_input(const mm_string& label, e_logic_node_type type, bool optional);
    void add_output(const mm_string& label, e_logic_node_type type);

    uint32_t type = 0;
    e_microprocessor_component_category category = e_microprocessor_component_category::arithmetic;
    mm_ring_queue<mm_string> keywords; // search terms in addition to the name and category
    mm_string name;
    mm_string description;
    mm_ring_queue<c_microprocessor_component_node_info> inputs;
    mm_ring_queue<c_microprocessor_component_node_info> outputs;
    bool hidden = false; // not offered by the editor, but still runs in existing programs
};

// Indexed by component type.
using c_microprocessor_component_catalogue = std::vector<c_microprocessor_component_descriptor>;
const c_microprocessor_component_catalogue& get_microprocessor_catalogue(); // thread-safe

mm_string get_microprocessor_component_category_name(uint32_t category);
mm_string get_microprocessor_component_icon_name(uint32_t type);
