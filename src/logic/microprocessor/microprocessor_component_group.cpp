#include "logic/microprocessor/microprocessor_component_group.h"

#include <charconv>
#include <cstdio>
#include <map>

#include "foundation/io/archive.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "serialisation/vehicle_serialize_context.h"

namespace
{
using component_list = std::vector<std::unique_ptr<c_microprocessor_component_base>>;

// Marks a binary archive as exhausted, because the start of the next value is unknown.
void stop_reading(mm_archive& archive)
{
    if (mm_byte_stream* const stream = archive.get_stream())
    {
        stream->failed = true;
        stream->bytes_left = 0;
    }
}

void serialize_components(mm_archive& archive, const c_vehicle_serialize_context& context, const char* container,
                          component_list& list, decltype(create_microprocessor_component)& create)
{
    const auto serialize_one = [&](uint32_t i)
    {
        uint32_t type = archive.is_writing() ? list[i]->get_type() : 0;
        archive.serialize("type", type);
        if (archive.is_writing())
            archive.serialize("object", *list[i], context);
        else if (auto component = create(type))
        {
            archive.serialize("object", *component, context);
            list.push_back(std::move(component));
        }
        else
            stop_reading(archive);
    };

    uint32_t count = static_cast<uint32_t>(list.size());
    if (!archive.is_binary())
    {
        archive.serialize_items(container, "c", count, serialize_one);
        return;
    }
    archive.serialize("", count);
    for (uint32_t i = 0; i < count && (archive.is_writing() || archive.get_stream()->bytes_left >= sizeof(uint32_t));
         ++i)
        serialize_one(i);
}

// Serializes one element per item, named by its index: "c0", "c1", ...
template <class list_type, class item_function>
void serialize_states(mm_archive& archive, const char* container, char prefix, list_type& list, item_function serialize)
{
    if (archive.is_binary())
    {
        for (auto& item : list)
            serialize(*item);
    }
    else if (!archive.is_writing())
    {
        // Iterate over the elements once; looking each one up by name would be quadratic.
        archive.serialize_items(container, nullptr, 0,
                                [&](uint32_t)
                                {
                                    const std::string_view name = mm_xml_document::get_name(archive.node());
                                    size_t i = list.size();
                                    if (name.starts_with(prefix))
                                        std::from_chars(name.data() + 1, name.data() + name.size(), i);
                                    if (i < list.size())
                                        serialize(*list[i]);
                                });
    }
    else if (archive.begin_object(container))
    {
        for (size_t i = 0; i < list.size(); ++i)
        {
            char name[24];
            std::snprintf(name, sizeof name, "%c%zu", prefix, i);
            if (!archive.begin_object(name))
                continue;
            serialize(*list[i]);
            archive.end_object();
        }
        archive.end_object();
    }
}

// Outputs by component id and output index. With duplicate ids, the first component that has the index wins.
using output_map = std::map<std::pair<uint32_t, uint32_t>, c_microprocessor_logic_node_output*>;

void link_input_node(c_microprocessor_logic_node_input& input, const output_map& outputs)
{
    input.set_link(nullptr);
    if (input.link_component_id == 0)
        return;
    const auto found = outputs.find({input.link_component_id, input.link_node_index});
    if (found != outputs.end())
        input.set_link(found->second);
}
} // namespace

// ---- Files ----

void c_microprocessor_component_group::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    serialize(archive, context, 1);
}

void c_microprocessor_component_group::serialize(mm_archive& archive, const c_vehicle_serialize_context& context,
                                                 uint32_t depth)
{
    if (context.has_flag(context.design))
        serialize_design(archive, context, depth);
    if (context.has_flag(context.running))
        serialize_state(archive, context, depth);
}

void c_microprocessor_component_group::serialize_design(mm_archive& archive, const c_vehicle_serialize_context& context,
                                                        uint32_t depth)
{
    if (!archive.is_writing())
        clear();
    archive.serialize("id", id);
    archive.serialize("pos", position);
    archive.serialize("data", data);
    serialize_components(archive, context, "components", components, create_microprocessor_component);
    serialize_components(archive, context, "components_bridge", bridges, create_microprocessor_bridge);

    // With both flags set, a child group would otherwise be written twice at each level.
    c_vehicle_serialize_context design_only = context;
    design_only.flags = 1u << context.design;
    archive.serialize_items("groups", "g", static_cast<uint32_t>(groups.size()),
                            [&](uint32_t i)
                            {
                                if (depth == max_depth)
                                    return stop_reading(archive);
                                if (!archive.is_writing())
                                    groups.push_back(std::make_unique<c_microprocessor_component_group>());
                                groups[i]->serialize(archive, design_only, depth + 1);
                            });
}

void c_microprocessor_component_group::serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context,
                                                       uint32_t depth)
{
    const auto serialize_component = [&](c_microprocessor_component_base& component)
    { component.serialize(archive, context); };
    serialize_states(archive, "component_states", 'c', components, serialize_component);
    serialize_states(archive, "component_bridge_states", 'c', bridges, serialize_component);

    c_vehicle_serialize_context state_only = context;
    state_only.flags = 1u << context.running;
    serialize_states(archive, "group_states", 'g', groups,
                     [&](c_microprocessor_component_group& group) { group.serialize(archive, state_only, depth + 1); });
}

void c_microprocessor_component_group::clear()
{
    input_bridges.clear();
    output_bridges.clear();
    components.clear();
    bridges.clear();
    groups.clear();
}

// ---- Running ----

void c_microprocessor_component_group::link()
{
    output_map outputs;
    for (const component_list* list : {&components, &bridges})
        for (const auto& component : *list)
            for (c_microprocessor_logic_node_output* output : component->outputs)
                outputs.try_emplace({component->id, output->index}, output);

    for (const component_list* list : {&components, &bridges})
        for (const auto& component : *list)
            for (c_microprocessor_logic_node_input* input : component->inputs)
                link_input_node(*input, outputs);

    input_bridges.clear();
    output_bridges.clear();
    for (const auto& bridge : bridges)
        (bridge->is_input_bridge() ? input_bridges : output_bridges).push_back(bridge.get());
}

void evaluate_microprocessor_group(c_microprocessor_component_group& group, const c_component_tick& context)
{
    for (c_microprocessor_component_base* bridge : group.input_bridges)
        bridge->inputs[0]->copy_to(*bridge->outputs[0]);

    for (const auto& component : group.components)
        for (c_microprocessor_logic_node_input* input : component->inputs)
            if (!input->disabled)
                input->latch();
    for (const auto& child : group.groups)
        for (c_microprocessor_component_base* bridge : child->input_bridges)
            bridge->inputs[0]->latch();

    for (const auto& component : group.components)
        component->tick(context);
    for (const auto& child : group.groups)
        evaluate_microprocessor_group(*child, context);

    for (c_microprocessor_component_base* bridge : group.output_bridges)
    {
        bridge->inputs[0]->latch();
        bridge->inputs[0]->copy_to(*bridge->outputs[0]);
    }
}

template <class function> static void for_all_components(c_microprocessor_component_group& group, function&& work)
{
    for (const component_list* list : {&group.components, &group.bridges})
        for (const auto& component : *list)
            work(*component);
    for (const auto& child : group.groups)
        for_all_components(*child, work);
}

void c_microprocessor_component_group::reset_all()
{
    for_all_components(*this, [](c_microprocessor_component_base& component) { component.reset(); });
}

void c_microprocessor_component_group::prepare_all()
{
    for_all_components(*this, [](c_microprocessor_component_base& component) { component.prepare(); });
}

void c_microprocessor_component_group::attach_all(const c_microprocessor_runtime& runtime)
{
    for_all_components(*this, [&](c_microprocessor_component_base& component) { component.attach(runtime); });
}

void c_microprocessor_component_group::detach_all()
{
    for_all_components(*this, [](c_microprocessor_component_base& component) { component.detach(); });
}

// ---- Properties ----

c_microprocessor_component_base* c_microprocessor_component_group::find_property_component(const mm_string& name)
{
    if (name.empty())
        return nullptr;
    for (const auto& component : components)
        if (component->get_property_name() == name.view())
            return component.get();
    for (const auto& child : groups)
        if (c_microprocessor_component_base* const found = child->find_property_component(name))
            return found;
    return nullptr;
}

float c_microprocessor_component_group::get_property_number(const mm_string& name)
{
    const c_microprocessor_component_base* const component = find_property_component(name);
    return component ? component->get_property_number() : 0;
}

mm_string c_microprocessor_component_group::get_property_text(const mm_string& name)
{
    const c_microprocessor_component_base* const component = find_property_component(name);
    return component ? component->get_property_text() : mm_string();
}

bool c_microprocessor_component_group::get_property_bool(const mm_string& name)
{
    const c_microprocessor_component_base* const component = find_property_component(name);
    return component && component->get_property_bool();
}
