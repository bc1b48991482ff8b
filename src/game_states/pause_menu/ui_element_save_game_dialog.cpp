#include "game_states/pause_menu/ui_element_save_game_dialog.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_element_shapes.h"

static constexpr float save_dialog_width = 0.8f;

c_ui_element_save_game_dialog::c_ui_element_save_game_dialog(uint32_t confirm_action, uint32_t cancel_action)
    : c_ui_element_view_container({}, {save_dialog_width, 0}, e_ui_anchor::centre),
      confirm_action(confirm_action),
      cancel_action(cancel_action)
{
}

void c_ui_element_save_game_dialog::init(mm_ui_draw_context& ui)
{
    constexpr float gap = 0.025f;
    constexpr c_ui_text_look label_look = {ui_color::light, ui_look::title.scale, ui_look::title.line_spacing,
                                           e_ui_anchor::left, true};
    c_ui_element_view_container::init(ui);
    const mm_vec2 row = {size.x, ui_size::row};
    parts = {&add_title(*this, ui, 0, get_localized_text(e_text::save_game)),
             &add_line(*this, ui, -ui_size::below_title)};

    float y = -ui_size::below_title - 2 * gap;
    auto& label = add<c_ui_element_text>(ui, {0, y}, row, e_ui_anchor::top_left, get_localized_text(e_text::save_name),
                                         label_look);
    y -= label.size.y + gap;
    name_box = &add<c_ui_element_editbox>(ui, {0, y}, row, e_ui_anchor::top_left, "my save", confirm_action);
    name_box->content->selects_all_on_click = true;
    y -= row.y + 2 * gap;
    parts.insert(parts.end(), {&label, name_box, &add_line(*this, ui, y),
                               &add_cancel_button(*this, ui, {-ui_size::button, y - gap}, cancel_action),
                               &add_confirm_button(*this, ui, {ui_size::button, y - gap}, confirm_action)});
    size.y = -y + gap + ui_size::button;
    escape_action = cancel_action;
    set_open(false, true);
}

void c_ui_element_save_game_dialog::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    for (c_ui_element_composite_ext* const part : parts)
        part->set_visible(ui, content_opacity);
}
