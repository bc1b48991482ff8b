// The editors' ten quick-access slots, and the icon that follows the pointer while an item is dragged to one.
#pragma once

#include "ui/screens/screen_parts.h"

#include <optional>

class c_component_pictures;
class c_ui_component_chooser;
class c_ui_component_picture;
struct component_chooser_item;

class c_ui_component_hotbar final : public c_ui_screen_part
{
public:
    static constexpr uint32_t slot_count = 10;

    class hotbar_slot;

    // `keys` are the application's texts that identify the slots' items; assignments update them.
    c_ui_component_hotbar(mm_vec2 position, e_ui_anchor anchor, mm_array<mm_string>& keys,
                          c_component_pictures& pictures);

    void restore_items(mm_ui_draw_context& ui, const c_ui_component_chooser& chooser); // from the keys
    const component_chooser_item* get_item(uint32_t slot) const;
    // Puts the item into the slot, and takes it out of any other. Null empties the slot.
    void assign_item(mm_ui_draw_context& ui, const component_chooser_item* item, uint32_t slot);
    // Puts the item into the selected slot, or else into the first empty one unless it is already on the hotbar.
    void put_item(mm_ui_draw_context& ui, const component_chooser_item& item);
    void refresh_item(mm_ui_draw_context& ui, const component_chooser_item& item); // after its texts have changed
    void toggle_selection(uint32_t slot);
    std::optional<uint32_t> find_slot_at(const mm_platform_api& platform, mm_vec2 pointer) const;

    void init(mm_ui_draw_context& ui) override;

    uint32_t pressed_slot = 0;             // the last one that was pressed
    std::optional<uint32_t> selected_slot; // only while the chooser is open

private:
    mm_array<mm_string>& keys;
    c_component_pictures& pictures;
    hotbar_slot* slots[slot_count] = {};
};

class c_ui_component_drag_icon final : public c_ui_screen_part
{
public:
    c_ui_component_drag_icon(c_ui_component_hotbar& hotbar, c_component_pictures& pictures);

    // Prepares dragging an item, after a press on it. One from the hotbar leaves its slot when the drag starts.
    void arm(const component_chooser_item* item, std::optional<uint32_t> slot = {});
    // Starts the drag once the pointer has moved a little, and then follows it.
    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 pointer, mm_vec2 moved);
    // Ends the drag. Also for each press, because the item of a click within one frame is prepared after its release.
    void drop(mm_ui_draw_context& ui, mm_vec2 pointer);
    bool cancel(mm_ui_draw_context& ui); // Puts the item back into its slot. Returns false if none is dragged.
    bool is_dragging() const { return dragged != nullptr; }

    void init(mm_ui_draw_context& ui) override;

private:
    c_ui_component_hotbar& hotbar;
    c_component_pictures& pictures;
    c_ui_component_picture* picture = nullptr;
    const component_chooser_item *armed = nullptr, *dragged = nullptr;
    std::optional<uint32_t> armed_slot;
    float travel = 0;
};
