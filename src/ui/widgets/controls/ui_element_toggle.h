// Toggle buttons, alone or in a group of which at most one is on.
#pragma once

#include "ui/widgets/controls/ui_element_buttons.h"

class c_ui_element_toggle_interface
{
public:
    virtual void set_toggled(bool is_on) { toggled = is_on; }
    virtual bool is_toggled() const { return toggled; }

protected:
    ~c_ui_element_toggle_interface() = default;

private:
    bool toggled = false;
};

// Owned by whoever builds the toggles, and must outlive them.
struct c_ui_element_toggle_group
{
    void select(c_ui_element_toggle_interface& member);                   // Acts like a click on the member.
    void set_selected(c_ui_element_toggle_interface* member, bool is_on); // Turns all others off; null turns all off.

    mm_ring_queue<c_ui_element_toggle_interface*> members;
    bool is_always_one = false; // Clicking the active member leaves it on.
};

// A point button with an indicator bar that slides in while it is on. Clicks only toggle it if it has an action.
class c_ui_element_point_button_toggle final : public c_ui_element_point_button, public c_ui_element_toggle_interface
{
public:
    c_ui_element_point_button_toggle(mm_vec2 position, float size, e_ui_anchor anchor, uint32_t click_action,
                                     const mm_string& icon_name, e_ui_side indicator_side,
                                     c_ui_element_toggle_group* group = nullptr);

    void init(mm_ui_draw_context& ui) override;
    void release(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

private:
    void on_click(mm_ui_draw_context& ui) override;
    mm_vec2 get_indicator_target() const;

    const e_ui_side indicator_side;
    c_ui_element_toggle_group* const group;
    c_ui_element_shape* indicator = nullptr;
};
