#include "logic/microprocessor/microprocessor_catalogue.h"

#include "foundation/io/archive.h"
#include "logic/microprocessor/microprocessor_component.h"
#include "logic/microprocessor/microprocessor_component_list.h"
#include "logic/microprocessor/microprocessor_factory.h"

namespace
{
struct kind_row
{
    uint32_t id;
    e_microprocessor_component_category category;
    const char* icon;
    const char* name;
    const char* inputs;
    const char* outputs;
    const char* description;
};

#define KIND_ROW(id, type, category, icon, name, inputs, outputs, description)                                         \
    {id, e_microprocessor_component_category::category, icon, name, inputs, outputs, description},
constexpr kind_row kind_rows[] = {MICROPROCESSOR_COMPONENTS(KIND_ROW)};

bool is_replaced(uint32_t id)
{
    const auto type = static_cast<e_microprocessor_component_type>(id);
    return type == e_microprocessor_component_type::c_microprocessor_component_composite_write_bool ||
           type == e_microprocessor_component_type::c_microprocessor_component_composite_write_f32;
}

void add_type_keywords(c_microprocessor_component_descriptor& kind)
{
    uint32_t seen = 0;
    for (const auto* nodes : {&kind.inputs, &kind.outputs})
        for (const c_microprocessor_component_node_info& node : *nodes)
        {
            const uint32_t bit = 1u << static_cast<uint32_t>(node.type);
            if (!(seen & bit))
                kind.keywords.push_back(get_logic_node_type_name(node.type));
            seen |= bit;
        }
}

// Builds a descriptor. Labels come from the row; node types come from an instance of the component.
c_microprocessor_component_descriptor describe_kind(const kind_row& row)
{
    c_microprocessor_component_descriptor kind;
    kind.type = row.id;
    kind.category = row.category;
    kind.name = row.name;
    kind.description = row.description;
    kind.hidden = is_replaced(row.id);

    const auto component = create_microprocessor_component(row.id);
    mm_ring_queue<mm_string> input_labels, output_labels;
    mm_string(row.inputs).split("|", input_labels);
    mm_string(row.outputs).split("|", output_labels);
    for (const c_microprocessor_logic_node_input* input : component->inputs)
        kind.add_input(input_labels[input->index], input->get_type(), input->disabled);
    for (const c_microprocessor_logic_node_output* output : component->outputs)
        kind.add_output(output_labels[output->index], output->get_type());

    if (std::string_view(row.icon) == "mp_function")
        kind.keywords.push_back("function");
    add_type_keywords(kind);
    return kind;
}

c_microprocessor_component_catalogue build_microprocessor_catalogue()
{
    c_microprocessor_component_catalogue catalogue;
    for (const kind_row& row : kind_rows)
        catalogue.push_back(describe_kind(row));
    return catalogue;
}
} // namespace

const c_microprocessor_component_catalogue& get_microprocessor_catalogue()
{
    static const c_microprocessor_component_catalogue catalogue = build_microprocessor_catalogue();
    return catalogue;
}

mm_string get_microprocessor_component_category_name(uint32_t category)
{
    static constexpr const char* names[] = {"arithmetic", "logical", "control", "composite", "property"};
    return category < std::size(names) ? names[category] : "other";
}

mm_string get_microprocessor_component_icon_name(uint32_t type)
{
    return type < std::size(kind_rows) ? kind_rows[type].icon : "mp_constant_bool";
}

// ---- Descriptors ----

void c_microprocessor_component_node_info::serialize(mm_archive& archive)
{
    archive.serialize("name", label);
    archive.serialize("type", type);
}

void c_microprocessor_component_descriptor::serialize(mm_archive& archive)
{
    archive.serialize("type", type);
    archive.serialize("name", name);
    archive.serialize("desc", description);
    if (!archive.is_writing())
    {
        inputs.clear();
        outputs.clear();
    }
    archive.serialize_list("inputs", "i", inputs);
    archive.serialize_list("outputs", "o", outputs);
}

void c_microprocessor_component_descriptor::add_input(const mm_string& label, e_logic_node_type node_type,
                                                      bool optional)
{
    inputs.push_back({label, node_type, optional});
}

void c_microprocessor_component_descriptor::add_output(const mm_string& label, e_logic_node_type node_type)
{
    outputs.push_back({label, node_type, false});
}
