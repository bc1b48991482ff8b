#include "editor/panels/vehicle/vehicle_developer_panel.h"

#include "editor/vehicle/vehicle_editor.h"

c_vehicle_developer_panel::c_vehicle_developer_panel(mm_platform& platform, mm_resource_manager& resources)
    : root(platform, resources)
{
    constexpr int32_t width = 250, spacing = 10;
    column = &root.add<mm_dev_ui_layout_column>(e_ui_anchor::right, mm_vec2i{-5, 0}, width, spacing, spacing,
                                                mm_color8{0, 0, 0, 255});
    const auto add_toggle = [this](const char* label)
    { return &column->add<mm_dev_ui_item_button_toggle>(label, 0u, 0u); };
    hold_autosave = add_toggle("hold autosave");
    hide_interface = add_toggle("hide interface");
    draw_buoyancy = add_toggle("buoyancy");
    auto& row = column->add<mm_dev_ui_layout_row>(spacing);
    export_name = &row.add_column().add<mm_dev_ui_item_editbox>("vehicle", 0u);
    row.add_column().add<mm_dev_ui_item_button_press>("export", 0u,
                                                      static_cast<uint32_t>(e_editor_action::developer_export));
    show(false);
}

// Texts are laid out when the panel is first shown.
void c_vehicle_developer_panel::show(bool is_now_shown)
{
    column->is_visible = is_now_shown;
    if (is_now_shown)
        root.refresh();
}
