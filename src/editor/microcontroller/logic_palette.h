// The component types that can be placed on the LOGIC screen: a searchable chooser, a hotbar, and dragging between
// them.
#pragma once

#include <array>

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_editbox;
class c_ui_element_scroll_container;
class c_ui_element_text;
class c_ui_label_button;
struct c_microprocessor_component_descriptor;

class c_ui_logic_palette final : public c_ui_element_composite_ext
{
public:
    using item = const c_microprocessor_component_descriptor*;
    static constexpr size_t slot_count = 10, no_slot = slot_count;

    c_ui_logic_palette() : c_ui_element_composite_ext({}, {2.6f, 2}, e_ui_anchor::centre) {}

    bool is_chooser_open() const { return chooser->is_visible; }
    void set_chooser_open(mm_ui_draw_context& ui, bool open); // Also clears the highlighted slot.
    // Uses the highlighted slot, or else the first empty one unless the hotbar already has the item.
    void put_on_hotbar(item added);

    void arm_drag();               // Remembers the item under the pressed button.
    void drag_to(mm_vec2 pointer); // Starts an armed drag. The pointer runs from -1 to 1.
    void drop(const mm_platform_api& platform, mm_vec2 pointer);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    item picked = nullptr;       // The type that a click on the graph places.
    item clicked_item = nullptr; // In the chooser.
    std::array<item, slot_count> hotbar = {};
    size_t clicked_slot = 0, highlighted_slot = no_slot;

private:
    void assign(item added, size_t slot);
    void filter(mm_ui_draw_context& ui);

    c_ui_element_composite_ext *chooser = nullptr, *grid = nullptr;
    c_ui_element_scroll_container* scroll = nullptr;
    c_ui_element_editbox* search_box = nullptr;
    c_ui_element_text *info = nullptr, *drag_label = nullptr;
    std::vector<std::pair<item, c_ui_label_button*>> item_buttons;
    std::array<c_ui_label_button*, slot_count> slot_buttons = {};
    mm_string search_text;
    item armed = nullptr, dragged = nullptr;
    size_t armed_slot = no_slot;
};
