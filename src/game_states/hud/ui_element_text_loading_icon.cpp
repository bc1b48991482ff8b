#include "game_states/hud/ui_element_text_loading_icon.h"

#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_style.h"

static constexpr float gap = 0.05f; // From the screen corner, and between caption and spinner.
static constexpr float widest_caption = 0.8f;

c_ui_element_text_loading_icon::c_ui_element_text_loading_icon(const mm_string& caption)
    : c_ui_element_composite_ext({gap, -gap}, {widest_caption, ui_size::row}, e_ui_anchor::top_left), caption(caption)
{
}

void c_ui_element_text_loading_icon::init(mm_ui_draw_context& ui)
{
    size.x = add<c_ui_element_text>(ui, {}, size, e_ui_anchor::top_left, caption, ui_look::plain(e_ui_anchor::left))
                 .get_text_width();
    add<c_ui_element_loading_icon>(ui, {size.x + gap, 0}, size.y, e_ui_anchor::top_left);
}
