// The pause menu's main page: buttons, volume sliders and links.
#pragma once

#include "game_states/pause_menu/pause_menu_actions.h"
#include "platform/settings/user_settings.h"
#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_point_button;
class c_ui_element_slider;
enum class e_text : uint32_t;

class c_ui_pause_menu_main_panel final : public c_ui_element_view_container
{
public:
    static constexpr float column_width = 0.77f; // of the entries in the middle

    using c_volumes = std::array<float, volume_count>; // 0 to 1, by e_volume

    using c_ui_element_view_container::c_ui_element_view_container;

    // Disables the entry and shows the reason. Null enables it.
    void set_obstacle(mm_ui_draw_context& ui, e_pause_menu_action action, const char* reason);

    void set_audio_volumes(mm_ui_draw_context& ui, const c_volumes& volumes);
    bool take_moved_volumes(c_volumes& volumes) const; // Copies changed sliders into `volumes`; false if none changed.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;

    // Each adds its widgets at y, measured from the top of the column, and returns the y below them.
    float add_heading(mm_ui_draw_context& ui, c_ui_element_composite_ext& column, float y, e_text text_id);
    float add_buttons(mm_ui_draw_context& ui, c_ui_element_composite_ext& column, float y);
    float add_volumes(mm_ui_draw_context& ui, c_ui_element_composite_ext& column, float y);
    void add_links(mm_ui_draw_context& ui);

    std::vector<c_ui_element_composite_ext*> fading_parts;
    std::vector<c_ui_element_point_button*> buttons;
    c_ui_element_slider* sliders[volume_count] = {};
    c_ui_element_composite_ext* link_column = nullptr;
};
