#include "logic/microprocessor/microprocessor_definition.h"

#include <algorithm>
#include <map>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/mesh_build_data.h"

void c_microprocessor_definition_node::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (!context.has_flag(context.design))
        return;
    archive.serialize("node", node);
    archive.serialize("id", id);
    archive.serialize("component_id", component_id);
    archive.serialize("built_slot_index", built_slot_index);
}

c_microprocessor_definition::c_microprocessor_definition()
{
    reset();
}

c_microprocessor_definition::~c_microprocessor_definition() = default;

void c_microprocessor_definition::reset()
{
    name = "Microcontroller";
    description = "No description set.";
    width = 2;
    length = 2;
    nodes.clear();
    std::ranges::fill(symbol, 0);
    id_counter = 0;
    id_counter_node = 0;
    group.clear();
}

// ---- Files ----

void c_microprocessor_definition::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (context.has_flag(context.design))
    {
        archive.serialize("name", name);
        archive.serialize("description", description);
        archive.serialize("width", width);
        archive.serialize("length", length);
        archive.serialize("id_counter", id_counter);
        archive.serialize("id_counter_node", id_counter_node, id_counter);
        archive.serialize("transform_index", transform_index);
        for (uint32_t row = 0; row < symbol_size; ++row)
            archive.serialize(mm_string::from_int(static_cast<int32_t>(row), "sym%u").c_str(), symbol[row]);
        if (!archive.is_writing())
            nodes.clear();
        archive.serialize_items("nodes", "n", static_cast<uint32_t>(nodes.size()),
                                [&](uint32_t i)
                                {
                                    if (!archive.is_writing())
                                        nodes.push_back(std::make_unique<c_microprocessor_definition_node>());
                                    nodes[i]->serialize(archive, context);
                                });
    }
    archive.serialize("group", group, context);
    if (!archive.is_writing() && context.has_flag(context.design))
        raise_id_counters();
}

// Raises the counters above every id in use, including ids in dangling links, since a file may lack the counters.
void c_microprocessor_definition::raise_id_counters()
{
    for (const auto& node : nodes)
    {
        id_counter_node = max(id_counter_node, node->id);
        id_counter = max(id_counter, node->component_id);
    }
    for (const auto* list : {&group.components, &group.bridges})
        for (const auto& component : *list)
        {
            id_counter = max(id_counter, component->id);
            for (const c_microprocessor_logic_node_input* input : component->inputs)
                id_counter = max(id_counter, input->link_component_id);
        }
}

void c_microprocessor_definition::copy_from(c_microprocessor_definition& source)
{
    const c_vehicle_serialize_context context = {.flags = 1u << c_vehicle_serialize_context::design |
                                                          1u << c_vehicle_serialize_context::running};
    const mm_buffer bytes = write_binary([&](mm_archive& archive) { source.serialize(archive, context); });
    reset();
    mm_archive read(e_archive_format::binary, false);
    read.load_buffer(bytes);
    serialize(read, context);
}

// ---- Nodes and their bridges ----

void c_microprocessor_definition::resolve_node_components()
{
    std::map<uint32_t, c_microprocessor_component_base*> bridges; // the first bridge with each id
    for (const auto& bridge : group.bridges)
        bridges.try_emplace(bridge->id, bridge.get());
    for (const auto& node : nodes)
    {
        const auto found = bridges.find(node->component_id);
        if (node->component_id == 0)
            create_node_bridge(*node);
        else
            node->bridge = found != bridges.end() ? found->second : nullptr;
    }
    group.link();
}

// Returns a place in the editor's graph for another bridge, in a column below the first one.
static mm_vec2 find_free_place(const c_microprocessor_component_group& group)
{
    constexpr float cell = 0.25f, pitch_x = 1.25f, pitch_y = 0.75f; // a bridge and a gap
    mm_vec2 place;
    const auto is_taken = [&](const auto& component)
    {
        const uint32_t rows = std::max<uint32_t>(component->inputs.size(), component->outputs.size()) + 2;
        const mm_vec2& corner = component->position; // the lower left one
        return std::abs(corner.x - place.x) < pitch_x && corner.y < place.y + pitch_y &&
               corner.y + static_cast<float>(rows) * cell > place.y;
    };
    while (std::ranges::any_of(group.bridges, is_taken) || std::ranges::any_of(group.components, is_taken))
        place.y -= pitch_y;
    return place;
}

// Returns a voxel of the footprint that has no node, or the first voxel if all have one.
static mm_vec3i find_free_voxel(const c_microprocessor_definition& definition)
{
    for (int32_t z = 0; z < static_cast<int32_t>(definition.length); ++z)
        for (int32_t x = 0; x < static_cast<int32_t>(definition.width); ++x)
            if (std::ranges::none_of(definition.nodes,
                                     [&](const auto& node) {
                                         return node->node.position == mm_vec3i{x, 0, z};
                                     }))
                return {x, 0, z};
    return {};
}

// Returns the name and description of a new node.
static std::pair<const char*, const char*> get_node_texts(e_logic_node_mode mode)
{
    if (mode == e_logic_node_mode::input)
        return {"Input", "The input signal to be processed."};
    return {"Output", "The processed signal."};
}

void set_node_mode(c_logic_node_definition& node, e_logic_node_mode mode)
{
    const auto [old_label, old_description] = get_node_texts(std::exchange(node.mode, mode));
    const auto [label, description] = get_node_texts(mode);
    if (node.label == old_label)
        node.label = label;
    if (node.description == old_description)
        node.description = description;
}

c_microprocessor_definition_node& c_microprocessor_definition::add_input_node()
{
    auto node = std::make_unique<c_microprocessor_definition_node>();
    const auto [label, description] = get_node_texts(node->node.mode = e_logic_node_mode::input);
    node->node.label = label;
    node->node.description = description;
    node->node.position = find_free_voxel(*this);
    node->id = ++id_counter_node;
    const mm_vec2 place = find_free_place(group);
    if (create_node_bridge(*node) != 0)
        node->bridge->position = place;
    nodes.push_back(std::move(node));
    return *nodes.back();
}

uint32_t c_microprocessor_definition::create_node_bridge(c_microprocessor_definition_node& node)
{
    mm_vec2 position;
    if (node.component_id != 0)
    {
        for (const auto& bridge : group.bridges)
            if (bridge->id == node.component_id)
            {
                position = bridge->position;
                break;
            }
        remove_component(node.component_id);
    }
    auto bridge = create_microprocessor_node_bridge(node.node.mode, node.node.type);
    if (!bridge || id_counter == std::numeric_limits<uint32_t>::max())
        return 0;
    bridge->id = ++id_counter;
    bridge->position = position;
    node.component_id = bridge->id;
    node.bridge = bridge.get();
    group.bridges.push_back(std::move(bridge));
    return node.component_id;
}

void c_microprocessor_definition::remove_component(uint32_t component_id,
                                                   std::vector<c_microprocessor_link>* removed_links)
{
    for (const auto* list : {&group.components, &group.bridges})
        for (const auto& component : *list)
            for (c_microprocessor_logic_node_input* input : component->inputs)
            {
                if (input->link_component_id != component_id)
                    continue;
                if (removed_links && component->id != component_id)
                    removed_links->push_back({component->id, input->index, component_id, input->link_node_index});
                input->link_component_id = 0;
                input->link_node_index = 0;
                input->set_link(nullptr);
            }
    for (const auto& node : nodes)
        if (node->bridge && node->bridge->id == component_id)
            node->bridge = nullptr;

    // These lists may point to the removed bridge. The next link() refills them.
    group.input_bridges.clear();
    group.output_bridges.clear();
    const auto has_id = [&](const auto& component) { return component->id == component_id; };
    std::erase_if(group.components, has_id);
    std::erase_if(group.bridges, has_id);
}

c_microprocessor_component_base* c_microprocessor_definition::find_component(uint32_t component_id)
{
    for (const auto* list : {&group.components, &group.bridges})
        for (const auto& component : *list)
            if (component->id == component_id)
                return component.get();
    return nullptr;
}

std::vector<c_microprocessor_definition_node*> c_microprocessor_definition::find_valid_nodes()
{
    const auto is_inside = [&](const mm_vec3i& place)
    {
        return place.y == 0 && place.x >= 0 && static_cast<uint32_t>(place.x) < width && place.z >= 0 &&
               static_cast<uint32_t>(place.z) < length;
    };
    std::map<std::pair<int32_t, int32_t>, uint32_t> nodes_at;
    for (const auto& node : nodes)
        if (is_inside(node->node.position))
            ++nodes_at[{node->node.position.x, node->node.position.z}];

    std::vector<c_microprocessor_definition_node*> valid;
    for (const auto& node : nodes)
        if (is_inside(node->node.position) && nodes_at[{node->node.position.x, node->node.position.z}] == 1)
            valid.push_back(node.get());
    return valid;
}

// ---- Footprint and slots on a vehicle ----

void c_microprocessor_definition::build()
{
    width = min(width, max_size);
    length = min(length, max_size);
    build_surfaces();

    built_nodes.clear();
    for (const c_microprocessor_definition_node* node : find_valid_nodes())
    {
        built_nodes.push_back(node->node);
        built_nodes.back().orientation = 0;
        built_nodes.back().flags = 0;
    }

    cells.clear();
    for (uint32_t x = 0; x < width; ++x)
        for (uint32_t z = 0; z < length; ++z)
        {
            c_vehicle_component_voxel& cell = cells.emplace_back();
            cell.position = {static_cast<int32_t>(x), 0, static_cast<int32_t>(z)};
            cell.flags = 1; // collides
        }

    for (uint32_t axis = 0; axis < 3; ++axis)
        if (transform_index >> axis & 1)
            mirror(axis);
}

// Only the bottom faces are visible; the top and side faces exist for attachment.
void c_microprocessor_definition::build_surfaces()
{
    surfaces.clear();
    bottom_surfaces.clear();
    const auto add =
        [](std::vector<c_vehicle_component_surface>& list, uint32_t x, uint32_t z, uint8_t orientation, uint8_t shape)
    {
        c_vehicle_component_surface& surface = list.emplace_back();
        surface.position = {static_cast<int32_t>(x), 0, static_cast<int32_t>(z)};
        surface.orientation = orientation;
        surface.shape = shape;
    };
    for (uint32_t x = 0; x < width; ++x)
        for (uint32_t z = 0; z < length; ++z)
        {
            add(surfaces, x, z, 3, 1);
            add(surfaces, x, z, 2, 0);
            add(bottom_surfaces, x, z, 3, 1);
        }
    if (width == 0 || length == 0)
        return;
    for (uint32_t x = 0; x < width; ++x)
    {
        add(surfaces, x, 0, 5, 0);
        add(surfaces, x, length - 1, 4, 0);
    }
    for (uint32_t z = 0; z < length; ++z)
    {
        add(surfaces, 0, z, 1, 0);
        add(surfaces, width - 1, z, 0, 0);
    }
}

void c_microprocessor_definition::mirror(uint32_t axis)
{
    const mm_vec3i signs = mirror_signs_from_flags(static_cast<uint8_t>(1 << axis));
    for (c_vehicle_component_voxel& cell : cells)
        cell.position = cell.position * signs;
    for (c_logic_node_definition& node : built_nodes)
        node.position = node.position * signs;
    mirror_surfaces(surfaces, axis);
    mirror_surfaces(bottom_surfaces, axis);
}

void c_microprocessor_definition::set_mirror(uint8_t mask)
{
    for (uint32_t axis = 0; axis < 3; ++axis)
        if ((mask ^ transform_index) >> axis & 1)
            mirror(axis);
    transform_index = mask;
}

void c_microprocessor_definition::bind_slots(const mm_ring_queue<c_vehicle_logic_slot*>& slots)
{
    // Previously bound slots may have been deleted, including those of nodes that are no longer valid.
    for (const auto& bridge : group.bridges)
    {
        bridge->inputs[0]->unbind_slot();
        bridge->outputs[0]->unbind_slot();
    }
    c_microprocessor_slot_counters inputs, outputs;
    for (const c_microprocessor_definition_node* node : find_valid_nodes())
    {
        if (node->bridge && node->node.mode == e_logic_node_mode::input)
            node->bridge->inputs[0]->bind_slot(slots, inputs);
        else if (node->bridge && node->node.mode == e_logic_node_mode::output)
            node->bridge->outputs[0]->bind_slot(slots, outputs);
    }
}

void c_microprocessor_definition::tick(const c_component_tick& context)
{
    for (const auto& bridge : group.bridges)
        bridge->inputs[0]->read_slot();
    evaluate_microprocessor_group(group, context);
    for (const auto& bridge : group.bridges)
        bridge->outputs[0]->write_slot();
}

// ---- Symbol ----

void build_symbol_grid(const c_microprocessor_definition& definition, c_mesh_build_data& out)
{
    constexpr uint32_t side = c_microprocessor_definition::symbol_size + 2;
    constexpr float size = 1.0f / side;
    constexpr mm_color8 dark = {0x80, 0x80, 0x80, 0xFF};
    constexpr mm_color8 light = {0xDC, 0xDC, 0xDC, 0xFF};
    out = {};
    for (uint32_t column = 0; column < side; ++column)
        for (uint32_t row = 0; row < side; ++row)
        {
            const bool is_frame = column % (side - 1) == 0 || row % (side - 1) == 0;
            const bool is_set = !is_frame && definition.symbol[row - 1] >> (column - 1) & 1;
            const uint32_t first = static_cast<uint32_t>(out.vertices.size());
            for (const mm_vec2 corner : {mm_vec2{0, 0}, mm_vec2{1, 0}, mm_vec2{1, 1}, mm_vec2{0, 1}})
                out.vertices.push_back({{(static_cast<float>(column) + corner.x) * size - 0.5f,
                                         (static_cast<float>(row) + corner.y) * size - 0.5f, 0},
                                        is_set ? light : dark,
                                        {0, 1, 0}});
            for (const uint32_t corner : {0, 1, 2, 0, 2, 3})
                out.indices.push_back(static_cast<uint16_t>(first + corner));
        }
}
