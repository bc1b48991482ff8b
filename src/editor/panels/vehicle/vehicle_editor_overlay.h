// What the vehicle editor writes over the view: key hints, sizes, rotation keys, logic nodes and warnings.
#pragma once

#include "editor/vehicle/vehicle_editor.h"
#include "ui/widgets/display/ui_component_warning.h"
#include "ui/widgets/ui_element_composite_ext.h"

#include <unordered_map>

class c_ui_element_capsule_tooltip;
class c_ui_element_text;
class c_ui_vehicle_editor_logic_tooltip_content;

class c_ui_vehicle_editor_overlay final : public c_ui_element_composite_ext
{
public:
    explicit c_ui_vehicle_editor_overlay(c_vehicle_editor& editor)
        : c_ui_element_composite_ext({}, {-1, -1}, e_ui_anchor::top_left), editor(editor)
    {
    }

    void show_state(mm_ui_draw_context& ui);                                          // Call before each update.
    void forget_component(mm_ui_draw_context& ui, const c_editor_component& removed); // before it is deleted
    void focus_next_warning(); // Moves the camera to the next part with a warning, in turn.

    void init(mm_ui_draw_context& ui) override;

    std::vector<c_ui_element_text*> hints;
    c_ui_element_text *separate_bodies = nullptr, *obstacle = nullptr, *front = nullptr;
    c_ui_element_text *dimensions = nullptr, *placement_count = nullptr;
    c_ui_element_capsule_tooltip* node_tooltip = nullptr;
    bool is_summary_hovered = false; // The signs of the warnings are then shown with every tool.
    uint32_t warning_count = 0;      // also of those whose signs the tool hides
    mm_string warning_list;          // names the parts
    mm_string vehicle_warning;       // one more, which has no sign: why the vehicle falls apart or won't float
    mm_string vehicle_verdict;       // the same in two words

private:
    void show_hints(mm_ui_draw_context& ui);
    mm_string describe_obstacle() const;
    mm_string describe_link() const;
    void show_front(mm_ui_draw_context& ui);
    void show_sizes(mm_ui_draw_context& ui);
    void show_rotation_keys(mm_ui_draw_context& ui);
    e_ui_side get_tooltip_side(e_ui_side usual) const;
    void show_logic_node(mm_ui_draw_context& ui);
    void show_warnings(mm_ui_draw_context& ui);
    void update_vehicle_warning();

    c_vehicle_editor& editor;
    c_ui_element_text* rotation_keys[3] = {};
    c_ui_element_composite_ext* node_anchor = nullptr;
    c_ui_vehicle_editor_logic_tooltip_content* node_texts = nullptr;
    std::optional<c_editor_node> shown_node;
    std::unordered_map<const c_editor_component*, c_ui_component_warning> warnings;
    std::vector<c_editor_cell> warned_parts;
    std::optional<c_editor_cell> focused_part; // of warned_parts
    std::optional<c_editor_cell> marked_part;  // which vehicle_warning is about
    mm_vec2 last_count_position;
    uint32_t still_updates = 0;
    uint32_t last_commit = 0, checked_commit = 0; // counts of the document's commits
    uint32_t updates_since_commit = 0;
};

// For example "4 (1.00m)". A block is 0.25 m long.
mm_string format_block_length(int32_t blocks, const mm_string& prefix);
