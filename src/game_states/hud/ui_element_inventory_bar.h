// The row of inventory slots at the bottom of the screen, below the name of the selected item.
#pragma once

#include "serialisation/characters/item_data.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_capsule;
class c_ui_element_icon_rectangle;
class c_ui_element_shape;
class c_ui_element_text;

// Returns the item's sprite, or the slot's placeholder for no item or an unknown one.
mm_string get_item_icon_name(c_item_data::e_item item, uint32_t slot_index);

enum class e_item_hint_place
{
    above_slots,
    right_side, // clear of the instruments in front of a seat
    hidden
};

class c_ui_element_inventory_bar final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t slot_count = 11; // Slot 0 stands for empty hands and isn't shown.

    class c_ui_element_inventory_slot final : public c_ui_element_composite_ext
    {
    public:
        explicit c_ui_element_inventory_slot(uint32_t index);

        void set_item(mm_ui_draw_context& ui, const c_item_data& new_item, int32_t compass_heading);
        void update_label(mm_ui_draw_context& ui, int32_t compass_heading);
        void apply_opacity(mm_ui_draw_context& ui, uint8_t opacity, uint8_t pulse);

        void init(mm_ui_draw_context& ui) override;

        c_item_data item;
        bool is_draining = false; // The item's charge fell with the last change.
        c_ui_element_shape *background = nullptr, *action_mark = nullptr;
        c_ui_element_text* label = nullptr;

    private:
        const uint32_t index;
        c_ui_element_icon_rectangle* icon = nullptr;
        c_ui_element_shape *drain_outline = nullptr, *suppressed_mark = nullptr, *label_back = nullptr;
        c_ui_element_capsule *charge_back = nullptr, *charge_fill = nullptr;
        c_ui_element_capsule* pips[8] = {};
    };

    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    // Both ignore an index that is out of range.
    void set_slot_item(mm_ui_draw_context& ui, uint32_t index, const c_item_data& item);
    void select_slot(mm_ui_draw_context& ui, uint32_t index);
    void restart_fade(mm_ui_draw_context& ui); // shows the bar again
    void set_compass_heading(mm_ui_draw_context& ui, int32_t degrees);
    // Call before each update: the right side depends on the size of the screen.
    void place_hint(mm_ui_draw_context& ui, e_item_hint_place place);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    c_ui_element_inventory_slot* slots[slot_count] = {};
    bool show_description = true;

private:
    void write_hint(mm_ui_draw_context& ui);
    bool is_selected_item_usable() const;

    c_ui_element_capsule* name_capsule = nullptr;
    c_ui_element_text* name_text = nullptr;
    c_ui_element_composite_ext* shelf = nullptr;
    int32_t compass_heading = 0;
    uint32_t selected_index = 0;
    bool is_hint_for_gamepad = false;
    e_item_hint_place hint_place = e_item_hint_place::above_slots;
    uint8_t opacity = 255, fade = 255;
    uint32_t display_timer = 0; // Updates until the fade starts.
    uint32_t pulse_counter = 0;
};
