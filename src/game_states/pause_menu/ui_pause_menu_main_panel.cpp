#include "game_states/pause_menu/ui_pause_menu_main_panel.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text_icon.h"

namespace
{

struct menu_entry
{
    const char* icon_name;
    e_text text_id;
    e_pause_menu_action action;
    bool begins_group = false;
};

constexpr menu_entry menu_buttons[] = {{"resume", e_text::resume, pause_action_resume},
                                       {"save", e_text::save, pause_action_save},
                                       {"load", e_text::load, pause_action_load},
                                       {"mechanics", e_text::settings, pause_action_settings},
                                       {"camera", e_text::photo_mode, pause_action_photo_mode, true},
                                       {"wake", e_text::custom_menu, pause_action_custom_menu},
                                       {"mission", e_text::addon_editor, pause_action_addon_editor},
                                       {"mainmenu", e_text::quit_to_menu, pause_action_quit, true}};

constexpr menu_entry menu_links[] = {{"video_logic", e_text::video_tutorials, pause_action_tutorials},
                                     {"bugs", e_text::report_bug, pause_action_report_bug},
                                     {"discord", e_text::join_discord, pause_action_community},
                                     {"steam", e_text::steam_workshop, pause_action_workshop},
                                     {"outfit_fire", e_text::merch_store, pause_action_store}};

constexpr e_text volume_text_ids[volume_count] = {e_text::master, e_text::sounds, e_text::environment, e_text::music,
                                                  e_text::voice_chat};

constexpr float menu_gap = 0.05f;
constexpr float links_closed_x = 0.4f; // The links slide in from the right.
constexpr float percent = 100;

} // namespace

void c_ui_pause_menu_main_panel::init(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::init(ui);
    auto& column = add<c_ui_element_composite_ext>(ui, {}, {column_width, 0}, e_ui_anchor::centre);
    float y = add_heading(ui, column, 0, e_text::menu);
    y = add_buttons(ui, column, y);
    y = add_heading(ui, column, y, e_text::audio_title);
    column.size.y = -add_volumes(ui, column, y);
    add_links(ui);
    set_open(false, true);
}

float c_ui_pause_menu_main_panel::add_heading(mm_ui_draw_context& ui, c_ui_element_composite_ext& column, float y,
                                              e_text text_id)
{
    fading_parts.push_back(&add_title(column, ui, y, get_localized_text(text_id)));
    fading_parts.push_back(&add_line(column, ui, y - ui_size::below_title));
    return y - ui_size::below_title - menu_gap;
}

float c_ui_pause_menu_main_panel::add_buttons(mm_ui_draw_context& ui, c_ui_element_composite_ext& column, float y)
{
    auto& shelf = column.add<c_ui_element_tool_shelf>(ui, {0, y}, ui_size::button, e_ui_anchor::top);
    fading_parts.push_back(&shelf);
    for (const menu_entry& entry : menu_buttons)
    {
        if (entry.begins_group)
            shelf.add_separator(ui, menu_gap);
        auto& button =
            shelf.add_tool(ui, std::make_unique<c_ui_element_point_button>(
                                   mm_vec2(), ui_size::button, e_ui_anchor::top_left, entry.action, entry.icon_name));
        button.set_tooltip(ui, get_localized_text(entry.text_id), e_ui_side::above);
        buttons.push_back(&button);
        fading_parts.push_back(&button);
    }
    return y - shelf.size.y - 2 * menu_gap;
}

float c_ui_pause_menu_main_panel::add_volumes(mm_ui_draw_context& ui, c_ui_element_composite_ext& column, float y)
{
    const mm_vec2 row = {column.size.x, ui_size::row};
    for (uint32_t i = 0; i < volume_count; ++i)
    {
        fading_parts.push_back(&column.add<c_ui_element_text>(ui, {0, y}, row, e_ui_anchor::top_left,
                                                              get_localized_text(volume_text_ids[i]),
                                                              ui_look::plain(e_ui_anchor::bottom_left)));
        sliders[i] = &column.add<c_ui_element_slider>(ui, {0, y - row.y}, row, e_ui_anchor::top_left,
                                                      c_slider_range{0, percent, 1, "%.0f%%"});
        fading_parts.push_back(sliders[i]);
        y -= 2 * row.y + menu_gap;
    }
    return y;
}

void c_ui_pause_menu_main_panel::add_links(mm_ui_draw_context& ui)
{
    link_column =
        &add<c_ui_element_composite_ext>(ui, {links_closed_x, menu_gap}, {column_width, 0}, e_ui_anchor::bottom_right);
    for (const menu_entry& entry : menu_links)
    {
        auto& link = link_column->add<c_ui_element_text_icon_button>(
            ui, {0, -link_column->size.y}, {column_width, ui_size::button}, e_ui_anchor::top_left,
            get_localized_text(entry.text_id), entry.icon_name, entry.action);
        link.set_obstacle(ui, "There is no web page for this yet.");
        link_column->size.y += link.size.y;
        fading_parts.push_back(&link);
    }
}

void c_ui_pause_menu_main_panel::update(mm_ui_draw_context& ui)
{
    ease_towards(link_column->position.x, is_open() ? -menu_gap : links_closed_x);
    c_ui_element_view_container::update(ui);
}

void c_ui_pause_menu_main_panel::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    for (c_ui_element_composite_ext* const part : fading_parts)
        part->set_visible(ui, content_opacity);
}

void c_ui_pause_menu_main_panel::set_obstacle(mm_ui_draw_context& ui, e_pause_menu_action action, const char* reason)
{
    for (c_ui_element_point_button* const button : buttons)
    {
        if (button->click_action == action)
            button->set_obstacle(ui, reason);
    }
}

void c_ui_pause_menu_main_panel::set_audio_volumes(mm_ui_draw_context& ui, const c_volumes& volumes)
{
    for (uint32_t i = 0; i < volume_count; ++i)
        sliders[i]->set_value(ui, volumes[i] * percent);
}

bool c_ui_pause_menu_main_panel::take_moved_volumes(c_volumes& volumes) const
{
    constexpr float rounding = 0.6f; // Sliders only have whole percents.
    bool has_moved = false;
    for (uint32_t i = 0; i < volume_count; ++i)
    {
        if (std::abs(sliders[i]->get_value() - volumes[i] * percent) < rounding)
            continue;
        volumes[i] = sliders[i]->get_value() / percent;
        has_moved = true;
    }
    return has_moved;
}
