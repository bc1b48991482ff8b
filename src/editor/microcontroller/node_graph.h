// The program of a microcontroller as an editable graph: its geometry, selection, clipboard and undo history. The
// latter also has the steps of the DESIGN screen.
//
// Components are named by id, because undo and redo delete and recreate them. One grid cell is 0.25 units.
#pragma once

#include <functional>
#include <optional>

#include "logic/microprocessor/microprocessor_definition.h"

inline constexpr float graph_cell = 0.25f;

// A node that the graph shows. A bridge shows only the node that faces the program.
struct c_graph_node
{
    bool is_same(const c_graph_node& other) const
    {
        return component_id == other.component_id && index == other.index && is_input == other.is_input;
    }

    uint32_t component_id = 0;
    uint32_t index = 0;
    bool is_input = false;
    e_logic_node_type type = e_logic_node_type::on_off;
    mm_vec2 position;
};

mm_vec2 snap_to_graph_grid(mm_vec2 position); // Returns the nearest grid point.
mm_vec2 get_graph_cell_at(mm_vec2 position);  // Returns the cell's lower left corner.
mm_vec2 get_microprocessor_component_size(const c_microprocessor_component_base& component);
std::vector<c_graph_node> get_graph_nodes(const c_microprocessor_component_base& component);

class c_node_graph
{
public:
    explicit c_node_graph(c_microprocessor_definition& definition);

    std::vector<c_microprocessor_component_base*> get_boxes() const; // Components, then bridges, in drawing order.
    const c_microprocessor_definition_node* find_bridge_node(uint32_t component_id) const;

    // ---- Edits. Each is one step of the history ----

    uint32_t place(uint32_t type, mm_vec2 position); // Returns the new id, or 0 if nothing was placed.
    void remove(std::vector<uint32_t> ids);          // Bridges stay.
    // Links an input to an output, or removes that link if it exists. Ignores nodes that don't fit together.
    void toggle_link(const c_graph_node& a, const c_graph_node& b);
    void record_move(const std::vector<uint32_t>& ids, mm_vec2 offset); // For components that have already moved.
    // Records what has changed in the watched component since the last edit. `extends_last` makes one step of this and
    // the last change, if that was of the same component. Returns false if nothing has changed.
    bool record_change(bool extends_last);
    // Records what the DESIGN screen has changed since the last step: nodes, texts, size or symbol. `extends_last`
    // makes one step of this and the last one of that screen. Returns false if nothing has changed.
    bool record_design(bool extends_last);
    void copy_selection(bool cut);
    void paste(mm_vec2 position); // Selects the pasted components. They lie below what is already there.
    bool can_paste() const { return !clipboard.empty(); }

    // ---- History ----

    bool can_undo() const { return history_position > 0; }
    bool can_redo() const { return history_position < history.size(); }
    void undo();
    void redo();
    void clear_history();
    void clear_graph_history(); // Keeps the steps that the DESIGN screen has recorded since the last edit of the graph.
    bool is_design_step(bool is_redo) const; // Returns whether the next step replaces the definition's nodes.

    void watch(uint32_t id);                                     // Call before the player edits its properties.
    void move(const std::vector<uint32_t>& ids, mm_vec2 offset); // Records nothing.
    void relink();                                               // Call after changing the definition directly.
    bool is_selected(uint32_t id) const;

    std::vector<uint32_t> selection;
    std::function<void(uint32_t id)> before_removal; // Lets the owner drop its references to a component.
    uint32_t revision = 0;                           // Changes whenever components or links do.

private:
    struct snapshot
    {
        uint32_t id;
        uint32_t type;
        mm_buffer bytes;
    };

    struct edit_record
    {
        enum
        {
            place,
            removal,
            move,
            link_change,
            change,
            design_change
        } kind;
        std::vector<uint32_t> ids = {};
        // Filled while the components are out of the graph, or a changed component before and after.
        std::vector<snapshot> snapshots = {};
        std::vector<c_microprocessor_link> links = {}; // The links from them, or a changed link before and after.
        mm_vec2 offset = {};
        mm_buffer design = {}; // the whole definition on the other side of the step
    };

    std::vector<snapshot> take_snapshots(const std::vector<uint32_t>& ids) const;
    static std::unique_ptr<c_microprocessor_component_base> make_component(const snapshot& stored);
    c_microprocessor_component_base& restore(const snapshot& stored);
    void replace(const snapshot& stored); // the component with its id
    void take_out(edit_record& record);
    void put_back(const edit_record& record);
    void store_link(const c_microprocessor_link& link);
    mm_buffer write_design() const;
    void exchange_design(mm_buffer& stored);
    void apply(edit_record& record, bool is_redo);
    void push(edit_record record);
    // Returns how far down the components have to move to cover no others.
    float get_overlap_below(const std::vector<uint32_t>& ids) const;

    c_microprocessor_definition& definition;
    std::vector<edit_record> history;
    size_t history_position = 0;   // The records below it are done.
    std::vector<snapshot> watched; // at most one
    mm_buffer recorded_design;     // the whole definition after the last step
    std::vector<snapshot> clipboard;
    mm_vec2 clipboard_center;
};
