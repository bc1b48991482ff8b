#include "editor/microcontroller/node_graph.h"

#include <algorithm>
#include <map>

#include "foundation/io/archive.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "serialisation/vehicle_serialize_context.h"

static constexpr c_vehicle_serialize_context snapshot_context = {.flags = 1u << c_vehicle_serialize_context::design};

mm_vec2 snap_to_graph_grid(mm_vec2 position)
{
    return mm_vec2{std::floor(position.x / graph_cell + 0.5f), std::floor(position.y / graph_cell + 0.5f)} * graph_cell;
}

mm_vec2 get_graph_cell_at(mm_vec2 position)
{
    return snap_to_graph_grid(position - mm_vec2{graph_cell, graph_cell} / 2);
}

mm_vec2 get_microprocessor_component_size(const c_microprocessor_component_base& component)
{
    constexpr uint32_t max_cells = 63;
    uint32_t shown_inputs = 0;
    for (const c_microprocessor_logic_node_input* const input : component.inputs)
        shown_inputs += !input->disabled;
    const uint32_t cells = std::min(std::max({1u, shown_inputs, component.outputs.size()}) + 1, max_cells);
    return {1, static_cast<float>(cells) * graph_cell};
}

std::vector<c_graph_node> get_graph_nodes(const c_microprocessor_component_base& component)
{
    const mm_vec2 size = get_microprocessor_component_size(component);
    std::vector<c_graph_node> nodes;
    const auto add = [&](const c_microprocessor_logic_node& node, bool is_input, uint32_t row)
    {
        const float y = std::max(size.y - (static_cast<float>(row) + 1.5f) * graph_cell, 0.0f);
        nodes.push_back({component.id, node.index, is_input, node.get_type(),
                         component.position + mm_vec2{is_input ? 0 : size.x, y}});
    };
    uint32_t row = 0;
    for (const c_microprocessor_logic_node_input* const input : component.inputs)
    {
        if (!input->disabled && !component.is_input_bridge())
            add(*input, true, row++);
    }
    for (const c_microprocessor_logic_node_output* const output : component.outputs)
    {
        if (!component.is_output_bridge())
            add(*output, false, output->index);
    }
    return nodes;
}

c_node_graph::c_node_graph(c_microprocessor_definition& definition)
    : definition(definition), recorded_design(write_design())
{
}

std::vector<c_microprocessor_component_base*> c_node_graph::get_boxes() const
{
    std::vector<c_microprocessor_component_base*> boxes;
    for (const auto& component : definition.group.components)
        boxes.push_back(component.get());
    for (const auto& node : definition.nodes)
    {
        if (node->bridge)
            boxes.push_back(node->bridge);
    }
    return boxes;
}

const c_microprocessor_definition_node* c_node_graph::find_bridge_node(uint32_t component_id) const
{
    for (const auto& node : definition.nodes)
    {
        if (node->bridge && node->component_id == component_id)
            return node.get();
    }
    return nullptr;
}

bool c_node_graph::is_selected(uint32_t id) const
{
    return std::ranges::find(selection, id) != selection.end();
}

void c_node_graph::relink()
{
    definition.resolve_node_components();
    ++revision;
    if (!watched.empty())
        watch(watched.front().id);
}

// ---- Snapshots ----

std::vector<c_node_graph::snapshot> c_node_graph::take_snapshots(const std::vector<uint32_t>& ids) const
{
    std::vector<snapshot> snapshots;
    for (const uint32_t id : ids)
    {
        c_microprocessor_component_base* const component = definition.find_component(id);
        if (!component || component->is_bridge())
            continue;
        snapshots.push_back(
            {id, component->get_type(),
             write_binary([&](mm_archive& archive) { component->serialize(archive, snapshot_context); })});
    }
    return snapshots;
}

std::unique_ptr<c_microprocessor_component_base> c_node_graph::make_component(const snapshot& stored)
{
    std::unique_ptr<c_microprocessor_component_base> component = create_microprocessor_component(stored.type);
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(stored.bytes);
    component->serialize(archive, snapshot_context);
    return component;
}

c_microprocessor_component_base& c_node_graph::restore(const snapshot& stored)
{
    return *definition.group.components.emplace_back(make_component(stored));
}

void c_node_graph::replace(const snapshot& stored)
{
    if (before_removal)
        before_removal(stored.id);
    for (std::unique_ptr<c_microprocessor_component_base>& component : definition.group.components)
        if (component->id == stored.id)
            component = make_component(stored);
}

// Takes all snapshots before the first removal, which clears the links between the components.
void c_node_graph::take_out(edit_record& record)
{
    record.snapshots = take_snapshots(record.ids);
    record.links.clear();
    for (const snapshot& stored : record.snapshots)
    {
        if (before_removal)
            before_removal(stored.id);
        std::erase(selection, stored.id);
        definition.remove_component(stored.id, &record.links);
    }
}

void c_node_graph::put_back(const edit_record& record)
{
    for (const snapshot& stored : record.snapshots)
        restore(stored);
    for (const c_microprocessor_link& link : record.links)
        store_link(link);
}

// Clears the input if the link has no source, or if the source has been deleted since.
void c_node_graph::store_link(const c_microprocessor_link& link)
{
    c_microprocessor_component_base* const receiver = definition.find_component(link.receiver_id);
    if (!receiver || link.input_index >= receiver->inputs.size())
        return;
    const c_microprocessor_component_base* const source = definition.find_component(link.source_id);
    const bool is_valid = source && link.output_index < source->outputs.size();
    receiver->inputs[link.input_index]->link_component_id = is_valid ? link.source_id : 0;
    receiver->inputs[link.input_index]->link_node_index = is_valid ? link.output_index : 0;
}

// ---- Edits ----

uint32_t c_node_graph::place(uint32_t type, mm_vec2 position)
{
    auto component = create_microprocessor_component(type);
    if (!component || definition.id_counter == UINT32_MAX)
        return 0;
    const uint32_t id = component->id = ++definition.id_counter;
    component->position = position;
    definition.group.components.push_back(std::move(component));
    push({edit_record::place, {id}});
    return id;
}

void c_node_graph::remove(std::vector<uint32_t> ids)
{
    edit_record record = {edit_record::removal, std::move(ids)};
    take_out(record);
    if (!record.snapshots.empty())
        push(std::move(record));
}

void c_node_graph::toggle_link(const c_graph_node& a, const c_graph_node& b)
{
    const c_graph_node &to = a.is_input ? a : b, &from = a.is_input ? b : a;
    c_microprocessor_component_base* const receiver = definition.find_component(to.component_id);
    if (a.type != b.type || a.is_input == b.is_input || !receiver || to.index >= receiver->inputs.size())
        return;
    const c_microprocessor_logic_node_input& input = *receiver->inputs[to.index];
    const c_microprocessor_link before = {to.component_id, to.index, input.link_component_id, input.link_node_index};
    c_microprocessor_link after = {to.component_id, to.index, from.component_id, from.index};
    if (before.source_id == after.source_id && before.output_index == after.output_index)
        after.source_id = after.output_index = 0;
    store_link(after);
    push({.kind = edit_record::link_change, .links = {before, after}});
}

void c_node_graph::move(const std::vector<uint32_t>& ids, mm_vec2 offset)
{
    for (const uint32_t id : ids)
    {
        if (c_microprocessor_component_base* const component = definition.find_component(id))
            component->position = snap_to_graph_grid(component->position + offset);
    }
}

void c_node_graph::record_move(const std::vector<uint32_t>& ids, mm_vec2 offset)
{
    if (offset != mm_vec2())
        push({.kind = edit_record::move, .ids = ids, .offset = offset});
}

void c_node_graph::watch(uint32_t id)
{
    watched = take_snapshots({id});
}

bool c_node_graph::record_change(bool extends_last)
{
    if (watched.empty())
        return false;
    std::vector<snapshot> now = take_snapshots({watched.front().id});
    if (now.empty() || now.front().bytes == watched.front().bytes)
        return false;
    snapshot before = watched.front();
    if (extends_last && can_undo())
        if (const edit_record& last = history[history_position - 1];
            last.kind == edit_record::change && last.snapshots.front().id == before.id)
        {
            before = last.snapshots.front();
            --history_position;
        }
    push({.kind = edit_record::change, .snapshots = {std::move(before), std::move(now.front())}});
    return true;
}

bool c_node_graph::record_design(bool extends_last)
{
    if (write_design() == recorded_design)
        return false;
    if (extends_last && can_undo() && history[history_position - 1].kind == edit_record::design_change)
    {
        recorded_design = std::move(history[history_position - 1].design);
        --history_position;
    }
    push({.kind = edit_record::design_change, .design = std::move(recorded_design)});
    return true;
}

void c_node_graph::copy_selection(bool cut)
{
    clipboard = take_snapshots(selection);
    mm_vec2 low = {INFINITY, INFINITY}, high = -low;
    for (const snapshot& copy : clipboard)
    {
        const mm_vec2 position = definition.find_component(copy.id)->position;
        low = {std::min(low.x, position.x), std::min(low.y, position.y)};
        high = {std::max(high.x, position.x), std::max(high.y, position.y)};
    }
    clipboard_center = clipboard.empty() ? mm_vec2() : low / 2 + high / 2;
    if (cut)
        remove(std::exchange(selection, {}));
}

void c_node_graph::paste(mm_vec2 position)
{
    if (clipboard.empty() || clipboard.size() > UINT32_MAX - definition.id_counter)
        return;
    std::map<uint32_t, uint32_t> new_ids;
    for (const snapshot& copy : clipboard)
        new_ids[copy.id] = ++definition.id_counter;
    selection.clear();
    for (const snapshot& copy : clipboard)
    {
        c_microprocessor_component_base& component = restore(copy);
        component.id = new_ids[copy.id];
        component.position = snap_to_graph_grid(component.position - clipboard_center + get_graph_cell_at(position));
        for (c_microprocessor_logic_node_input* const input : component.inputs)
        {
            if (const auto source = new_ids.find(input->link_component_id); source != new_ids.end())
                input->link_component_id = source->second;
            else
                input->link_component_id = input->link_node_index = 0;
        }
        selection.push_back(component.id);
    }
    move(selection, {0, -get_overlap_below(selection)});
    push({edit_record::place, selection});
}

float c_node_graph::get_overlap_below(const std::vector<uint32_t>& ids) const
{
    struct region
    {
        mm_vec2 min, max;
    };
    std::vector<region> others;
    region area = {{INFINITY, INFINITY}, {-INFINITY, -INFINITY}};
    for (const c_microprocessor_component_base* const box : get_boxes())
    {
        const region own = {box->position, box->position + get_microprocessor_component_size(*box)};
        if (std::ranges::find(ids, box->id) == ids.end())
            others.push_back(own);
        else
            area = {{std::min(area.min.x, own.min.x), std::min(area.min.y, own.min.y)},
                    {std::max(area.max.x, own.max.x), std::max(area.max.y, own.max.y)}};
    }
    std::ranges::sort(others, std::ranges::greater(), [](const region& other) { return other.max.y; });
    float distance = 0;
    for (const region& other : others)
    {
        const bool is_beside = other.max.x <= area.min.x || other.min.x >= area.max.x;
        if (!is_beside && other.min.y < area.max.y - distance && other.max.y > area.min.y - distance)
            distance = area.max.y - other.min.y + graph_cell;
    }
    return distance;
}

// ---- History ----

void c_node_graph::push(edit_record record)
{
    history.erase(history.begin() + static_cast<ptrdiff_t>(history_position), history.end());
    history.push_back(std::move(record));
    ++history_position;
    relink();
    recorded_design = write_design();
}

mm_buffer c_node_graph::write_design() const
{
    return write_binary([&](mm_archive& archive) { definition.serialize(archive, snapshot_context); });
}

void c_node_graph::exchange_design(mm_buffer& stored)
{
    mm_buffer current = write_design();
    for (const c_microprocessor_component_base* const box : get_boxes())
        if (before_removal)
            before_removal(box->id);
    definition.reset();
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(stored);
    definition.serialize(archive, snapshot_context);
    std::erase_if(selection, [&](uint32_t id) { return !definition.find_component(id); });
    stored = std::move(current);
}

void c_node_graph::apply(edit_record& record, bool is_redo)
{
    if (record.kind == edit_record::move)
        move(record.ids, is_redo ? record.offset : -record.offset);
    else if (record.kind == edit_record::link_change)
        store_link(record.links[is_redo]);
    else if (record.kind == edit_record::change)
        replace(record.snapshots[is_redo]);
    else if (record.kind == edit_record::design_change)
        exchange_design(record.design);
    else if ((record.kind == edit_record::place) == is_redo)
        put_back(record);
    else
        take_out(record);
    if (record.kind == edit_record::place && !is_redo)
        selection.clear();
    relink();
    recorded_design = write_design();
}

void c_node_graph::undo()
{
    if (can_undo())
        apply(history[--history_position], false);
}

void c_node_graph::redo()
{
    if (can_redo())
        apply(history[history_position++], true);
}

void c_node_graph::clear_history()
{
    history.clear();
    history_position = 0;
    recorded_design = write_design();
}

void c_node_graph::clear_graph_history()
{
    history.resize(history_position);
    const auto is_graph_step = [](const edit_record& record) { return record.kind != edit_record::design_change; };
    history.erase(history.begin(), std::ranges::find_if(history.rbegin(), history.rend(), is_graph_step).base());
    history_position = history.size();
}

bool c_node_graph::is_design_step(bool is_redo) const
{
    return (is_redo ? can_redo() : can_undo()) &&
           history[is_redo ? history_position : history_position - 1].kind == edit_record::design_change;
}
