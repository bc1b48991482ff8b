// The HUD: notifications, the character's condition, the clock, the currency and the inventory.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_hud_stats;
class c_ui_element_icon;
class c_ui_element_inventory_bar;
class c_ui_element_minimap_notification_panel;
class c_ui_element_notification_system;
class c_ui_element_time_date_panel;
class c_ui_element_view_container;

class c_ui_element_hud_interface final : public c_ui_element_composite_ext
{
public:
    c_ui_element_hud_interface()
        : c_ui_element_composite_ext({}, {-1, -1}, e_ui_anchor::top_left) {} // Fills its parent.

    void set_currency(mm_ui_draw_context& ui, int32_t amount);
    void show_currency(); // For three seconds.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    mm_ui_element* mask = nullptr; // The rim of a diving mask.
    c_ui_element_notification_system* notifications = nullptr;
    c_ui_element_hud_stats* stats = nullptr;
    c_ui_element_minimap_notification_panel* minimap_notifications = nullptr;
    c_ui_element_time_date_panel* time_and_date = nullptr;
    c_ui_element_icon *controller_icon = nullptr, *speaker_icon = nullptr; // hidden at first
    c_ui_element_inventory_bar* inventory_bar = nullptr;

private:
    class currency_display;

    currency_display* currency = nullptr;
    uint32_t currency_timer = 0;
};
