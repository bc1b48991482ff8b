// The vehicle editor's debugging menu. Its actions are e_editor_action ids.
#pragma once

#include "render/base/dev_ui/dev_ui.h"

class c_vehicle_developer_panel
{
public:
    c_vehicle_developer_panel(mm_platform& platform, mm_resource_manager& resources); // Starts hidden.

    void show(bool is_now_shown);
    bool is_shown() const { return column->is_visible; }

    mm_dev_ui root;
    mm_dev_ui_item_editbox* export_name = nullptr;
    mm_dev_ui_item_button_toggle *hold_autosave = nullptr, *hide_interface = nullptr, *draw_buoyancy = nullptr;

private:
    mm_dev_ui_layout_column* column = nullptr;
};
