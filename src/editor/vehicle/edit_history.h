// The vehicle editor's undo history. c_editor_document creates the records and applies them.
#pragma once

#include "editor/vehicle/editor_voxels.h"
#include "vehicle/framework/component_construction_info.h"

#include <algorithm>

// Everything needed to find a component again or to recreate it.
struct c_component_snapshot
{
    explicit c_component_snapshot(c_editor_component& component)
        : info(component), cell(editing::get_cell(component)), body_transform(component.body->local_transform)
    {
    }

    c_scene_object_construction_info_vehicle_component info;
    c_editor_cell cell;
    mm_mat4 body_transform;
    std::shared_ptr<const c_component_snapshot> second_half; // set when the first half of a joint is removed
};

struct edit_history_record
{
    enum class e_kind
    {
        added = 2,
        removed = 3,
        states = 4,
        merged = 5,
        linked = 6,
        moved = 7
    };

    e_kind kind = e_kind::added;
    bool extends_last = false;                     // is one step with the record before it
    uint32_t id = 0;                               // unique in its history
    std::vector<c_component_snapshot> items;       // for `states`, as they were before the change
    std::vector<c_component_snapshot> after_items; // only for `states`
    c_scene_object_construction_info_merge_bodies merge;
    std::vector<c_vehicle_logic_node_link> links, after_links; // only for `linked`: the removed and the added ones
    mm_vec3d offset, after_offset;                             // only for `moved`: from the workbench's center
};

class edit_history
{
public:
    bool can_undo() const { return position > 0; }
    bool can_redo() const { return position < records.size(); }
    // Drops the records that were undone.
    void push(edit_history_record record)
    {
        record.id = next_id++;
        records.resize(position++);
        records.push_back(std::make_unique<edit_history_record>(std::move(record)));
    }
    // Whether the next record belongs to the step of the last one.
    bool is_within_step() const { return can_undo() && can_redo() && records[position]->extends_last; }
    const edit_history_record* get_last() const { return can_undo() ? records[position - 1].get() : nullptr; }
    uint32_t get_next_id() const { return next_id; }
    // Returns false for a record that was undone or cleared.
    bool is_in_effect(uint32_t id) const
    {
        return std::any_of(records.begin(), records.begin() + static_cast<ptrdiff_t>(position),
                           [&](const std::unique_ptr<edit_history_record>& record) { return record->id == id; });
    }
    // Both return the record to apply, or null at the end of the history.
    edit_history_record* step_back() { return can_undo() ? records[--position].get() : nullptr; }
    edit_history_record* step_forward() { return can_redo() ? records[position++].get() : nullptr; }
    void clear() { records.clear(), position = 0; }

private:
    std::vector<std::unique_ptr<edit_history_record>> records;
    size_t position = 0; // the number of records in effect
    uint32_t next_id = 1;
};
