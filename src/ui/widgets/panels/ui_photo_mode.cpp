#include "ui/widgets/panels/ui_photo_mode.h"

#include "foundation/math/values.h"
#include "platform/input/input_action.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui_element_graphic.h"
#include "render/base/ui/ui_element_image.h"
#include "render/scene/tonemap_settings.h"
#include "ui/widgets/ui_helpers.h"

#include <array>

static constexpr float photo_panel_x = 0.8f;

// Adds a child without becoming its listener.
template <class element, class... argument>
static element* add_to_photo_screen(mm_ui_element_composite& parent, mm_ui_draw_context& ui, mm_vec2 position,
                                    mm_vec2 size, e_ui_anchor anchor, const argument&... more)
{
    return &parent.add_child(ui, std::make_unique<element>(position, size, anchor, more...));
}

c_ui_photo_mode::c_ui_photo_mode(const c_photo_mode_actions& actions)
    : mm_ui_element_composite({}, {}, e_ui_anchor::centre), actions(actions)
{
}

c_ui_photo_mode::frame_bars c_ui_photo_mode::add_bars(mm_ui_draw_context& ui, mm_color8 color)
{
    const auto add_bar = [&](e_ui_anchor edge)
    { return add_to_photo_screen<mm_ui_element_graphic>(*border_frame, ui, {}, {}, edge, color); };
    return {add_bar(e_ui_anchor::top), add_bar(e_ui_anchor::left), add_bar(e_ui_anchor::right),
            add_bar(e_ui_anchor::bottom)};
}

void c_ui_photo_mode::init(mm_ui_draw_context& ui)
{
    border_frame = add_to_photo_screen<mm_ui_element_composite>(*this, ui, {}, {}, e_ui_anchor::centre);
    white_bars = add_bars(ui, ui_color::pure_white);
    black_bars = add_bars(ui, ui_color::black);
    logo_image = &add_child(
        ui, std::make_unique<mm_ui_element_image>(mm_vec2(), 0.3f, e_ui_anchor::centre, ui_color::pure_white, "logo"));
    border_frame->is_visible = logo_image->is_visible = false;
    add_panel(ui);
    add_controls(ui);
    show_dependent_parts();

    auto* const hint_bar = add_to_photo_screen<mm_ui_element_composite>(*panel, ui, {}, {2, 2}, e_ui_anchor::centre);
    hint_background = add_to_photo_screen<c_ui_element_rounded_rectangle>(*hint_bar, ui, {}, {}, e_ui_anchor::bottom,
                                                                          ui_color::backdrop);
    hint_text = add_to_photo_screen<mm_ui_element_text>(*hint_bar, ui, {0, 0.02f}, {3, 1}, e_ui_anchor::bottom,
                                                        ui_color::light, "", e_ui_anchor::bottom, 0.0005f, 1.0f);
    rebuild_hint(ui);
}

void c_ui_photo_mode::add_panel(mm_ui_draw_context& ui)
{
    constexpr e_text page_text_ids[page_count] = {e_text::camera, e_text::colorize, e_text::time_of_day,
                                                  e_text::border, e_text::vignette, e_text::film_grain};
    constexpr e_ui_anchor top = e_ui_anchor::top;
    panel = add_to_photo_screen<mm_ui_element_composite>(*this, ui, {}, {}, e_ui_anchor::centre);
    exit_button =
        &panel->add_child(ui, create_point_button_with_tooltip(
                                  {"action_cross", get_localized_text(e_text::exit), e_ui_side::below, actions.exit},
                                  ui, top, {1.08f, 0.95f}));
    add_to_photo_screen<c_ui_element_rounded_rectangle>(*panel, ui, {photo_panel_x, 0.4f}, {0.7f, 1.1f}, top,
                                                        ui_color::backdrop);
    tab_selector = add_to_photo_screen<c_ui_element_selector<uint32_t>>(*panel, ui, {photo_panel_x, 0.35f},
                                                                        {0.6f, 0.15f}, top, actions.tab);
    add_to_photo_screen<c_ui_element_rectangle>(*panel, ui, {photo_panel_x, 0.17f}, {0.6f, ui_size::line}, top,
                                                ui_color::grey);
    for (uint32_t i = 0; i < page_count; ++i)
    {
        pages[i] = add_to_photo_screen<mm_ui_element_composite>(*panel, ui, {}, {}, e_ui_anchor::centre);
        tab_selector->add_option(ui, i, get_localized_text(page_text_ids[i]));
    }
}

void c_ui_photo_mode::add_controls(mm_ui_draw_context& ui)
{
    using options = std::vector<std::pair<uint32_t, e_text>>;
    const options off_on = {{0, e_text::off}, {1, e_text::on}};
    const options color_modes = {{0, e_text::none},
                                 {1, e_text::black_and_white},
                                 {2, e_text::sepia},
                                 {4, e_text::cyan},
                                 {5, e_text::red},
                                 {6, e_text::cross_process_1},
                                 {7, e_text::cross_process_2},
                                 {8, e_text::cross_process_3},
                                 {3, e_text::grey_green}};
    options vignettes = {{0, e_text::off}, {1, e_text::black}, {2, e_text::white}, {3, e_text::original_color}};
    for (const auto& [mode, text_id] : std::span(color_modes).subspan(1))
        vignettes.emplace_back(mode + 3, text_id);

    const auto get_next_position = [&](uint32_t page) {
        return mm_vec2{photo_panel_x, 0.05f - 0.175f * static_cast<float>(pages[page]->get_children().size())};
    };
    const auto add_slider = [&](uint32_t page, e_text text_id, const c_slider_range& range)
    {
        return add_to_photo_screen<c_ui_element_named_slider>(*pages[page], ui, get_next_position(page), {0.5f, 0.12f},
                                                              e_ui_anchor::top, get_localized_text(text_id), range);
    };
    const auto add_selector =
        [&]<class control>(control*& added, uint32_t page, e_text text_id, uint32_t action, const options& choices)
    {
        added = add_to_photo_screen<control>(*pages[page], ui, get_next_position(page), {0.5f, 0.15f}, e_ui_anchor::top,
                                             get_localized_text(text_id), action);
        for (const auto& [value, option_text_id] : choices)
            added->selector->add_option(ui, value, get_localized_text(option_text_id));
    };

    field_of_view_slider = add_slider(0, e_text::field_of_view, {pi / 6, pi / 2, pi / 180, "%f"});
    add_selector(roll_with_player_selector, 0, e_text::roll_with_player, actions.roll_with_player, off_on);
    camera_roll_slider = add_slider(0, e_text::camera_roll, {-pi / 6, pi / 6, pi / 180, "%f"});
    add_selector(hide_player_selector, 0, e_text::hide_player, actions.hide_player, off_on);

    contrast_slider = add_slider(1, e_text::contrast, {0.5f, 1.5f, 0.1f, "%1.1f"});
    add_selector(color_mode_selector, 1, e_text::color_mode, actions.color_mode, color_modes);

    add_selector(override_time_selector, 2, e_text::override_time, 0, off_on);
    time_of_day_slider = add_slider(2, e_text::time_of_day, {0, 1, 1 / 1440.0f, "%.2f"});

    add_selector(border_selector, 3, e_text::border, actions.border,
                 {{0, e_text::none},
                  {1, e_text::letter_boxed},
                  {2, e_text::square},
                  {3, e_text::instant},
                  {4, e_text::white},
                  {5, e_text::black}});
    add_selector(logo_selector, 3, e_text::logo, actions.logo,
                 {{0, e_text::none},
                  {1, e_text::top_left},
                  {2, e_text::top_middle},
                  {3, e_text::top_right},
                  {4, e_text::bottom_left},
                  {5, e_text::bottom_middle},
                  {6, e_text::bottom_right}});
    add_selector(logo_color_selector, 3, e_text::logo_color, actions.logo_color,
                 {{0, e_text::white}, {1, e_text::grey}, {2, e_text::black}, {3, e_text::orange}, {4, e_text::blue}});

    add_selector(vignette_selector, 4, e_text::vignette, actions.vignette, vignettes);
    vignette_distance_slider = add_slider(4, e_text::vignette_distance, {0, 1, 0.05f, "%1.2f"});
    vignette_strength_slider = add_slider(4, e_text::vignette_strength, {0, 1, 0.05f, "%1.2f"});

    add_selector(film_grain_selector, 5, e_text::film_grain, actions.film_grain, off_on);
    film_grain_strength_slider = add_slider(5, e_text::film_grain_strength, {0, 0.2f, 0.01f, "%1.2f"});
}

// ---- State ----

void c_ui_photo_mode::set_active(bool is_now_active, bool is_panel_hidden)
{
    is_hint_dirty |= std::exchange(is_active, is_now_active) != is_now_active;
    panel->is_visible = is_active && !is_panel_hidden;
    logo_image->is_visible = is_active && logo_selector->selector->get_value() != 0;
    border_frame->is_visible = is_active && border_selector->selector->get_value() != photo_border_none;
}

void c_ui_photo_mode::show_dependent_parts()
{
    constexpr mm_color8 logo_colors[] = {
        ui_color::pure_white, {180, 180, 180, 255}, ui_color::black, ui_color::orange, ui_color::blue};
    constexpr float logo_margin = 0.05f;
    for (uint32_t i = 0; i < page_count; ++i)
        pages[i]->is_visible = tab_selector->get_value() == i;
    vignette_distance_slider->is_visible = vignette_strength_slider->is_visible =
        vignette_selector->selector->get_value() != 0;
    film_grain_strength_slider->is_visible = film_grain_selector->selector->get_value() == 1;

    const uint32_t logo = logo_selector->selector->get_value(); // 1 to 3 along the top, 4 to 6 along the bottom.
    logo_color_selector->is_visible = logo != 0;
    logo_image->color = logo_colors[logo_color_selector->selector->get_value()];
    if (logo == 0)
        return;
    const uint32_t column = (logo - 1) % 3;
    const bool is_at_top = logo <= 3;
    logo_image->anchor = static_cast<e_ui_anchor>(column + (is_at_top ? 0 : 6));
    logo_image->position = {logo_margin * (1 - static_cast<float>(column)), is_at_top ? -logo_margin : logo_margin};
}

void c_ui_photo_mode::apply_action(mm_ui_draw_context& ui, uint32_t action)
{
    show_dependent_parts();
    if (action == actions.border)
        layout_frame(size);
}

void c_ui_photo_mode::reset(mm_ui_draw_context& ui, float field_of_view, float time_of_day)
{
    tab_selector->set_index(0);
    for (auto* const named : {roll_with_player_selector, override_time_selector})
        named->selector->set_index(0);
    for (auto* const named : {logo_selector, logo_color_selector, hide_player_selector, border_selector,
                              color_mode_selector, film_grain_selector, vignette_selector})
        named->selector->set_index(0);
    const std::pair<c_ui_element_named_slider*, float> defaults[] = {{field_of_view_slider, field_of_view},
                                                                     {camera_roll_slider, 0},
                                                                     {time_of_day_slider, time_of_day},
                                                                     {film_grain_strength_slider, 0.1f},
                                                                     {vignette_distance_slider, 0.5f},
                                                                     {vignette_strength_slider, 0.5f},
                                                                     {contrast_slider, 1}};
    for (const auto& [named, value] : defaults)
        named->slider->set_value(ui, value, true);
    show_dependent_parts();
    logo_image->is_visible = border_frame->is_visible = false;
}

void c_ui_photo_mode::read_post_process(c_tonemap_settings& settings) const
{
    settings.color_mode = static_cast<int32_t>(color_mode_selector->selector->get_value());
    settings.color_mode_factor = 1;
    settings.has_film_grain = film_grain_selector->selector->get_value() == 1;
    settings.grain_strength = film_grain_strength_slider->slider->get_value();
    settings.vignette_mode = static_cast<int32_t>(vignette_selector->selector->get_value());
    settings.vignette_distance_threshold = vignette_distance_slider->slider->get_value();
    settings.vignette_strength = vignette_strength_slider->slider->get_value();
    settings.contrast = contrast_slider->slider->get_value();
}

void c_ui_photo_mode::update(mm_ui_draw_context& ui)
{
    mm_ui_element_composite::update(ui);
    if (is_hint_dirty || is_hint_for_gamepad != g_is_gamepad_used)
        rebuild_hint(ui);

    c_ui_element_slider& time = *time_of_day_slider->slider;
    time.show_time_of_day(ui);
    time.handle.button->set_enabled(ui, override_time_selector->selector->get_value());
    for (c_ui_element_slider* const angle : {field_of_view_slider->slider, camera_roll_slider->slider})
        angle->handle.set_label(ui,
                                get_localized_text_arg(e_text::number_of_degrees,
                                                       mm_string::from_float(angle->get_value() * 180 / pi, "%.0f")));
}

// ---- The border and the key hints ----

void c_ui_photo_mode::layout_frame(mm_vec2 screen_size)
{
    constexpr float band = 0.3f, edge = 0.1f, instant_bottom = 0.4f;
    size = border_frame->size = screen_size;
    hint_text->geometry.box.x = std::min(hint_text->size.x, size.x - 0.1f); // A gamepad's hints are long.
    const auto set_bars = [&](const frame_bars& bars, float top, float sides, float bottom)
    {
        bars.top->size = {size.x, top};
        bars.left->size = bars.right->size = {sides, size.y};
        bars.bottom->size = {size.x, bottom};
    };
    const float beside_square = std::max((size.x - size.y) / 2, 0.0f);
    const uint32_t border = border_selector->selector->get_value();
    border_frame->is_visible = border != photo_border_none;
    set_bars(white_bars, 0, 0, 0);
    set_bars(black_bars, 0, 0, 0);
    if (border == photo_border_letter_boxed)
        set_bars(black_bars, band, 0, band);
    if (border == photo_border_square || border == photo_border_instant)
        set_bars(black_bars, 0, beside_square, 0);
    if (border == photo_border_instant)
        set_bars(white_bars, edge, beside_square + edge, instant_bottom);
    if (border == photo_border_white || border == photo_border_black)
        set_bars(border == photo_border_white ? white_bars : black_bars, edge, edge, edge);
}

void c_ui_photo_mode::rebuild_hint(mm_ui_draw_context& ui)
{
    is_hint_for_gamepad = g_is_gamepad_used;
    const char* const keys[] = {is_hint_for_gamepad ? "[$[action_axis_view_x]]" : "[hold RMB]",
                                is_hint_for_gamepad ? "[$[action_axis_move_x]]"
                                                    : "[$[action_up]][$[action_left]][$[action_down]][$[action_right]]",
                                "[$[action_photo_crane_up]]",
                                "[$[action_photo_crane_down]]",
                                "[$[action_photo_reset]]",
                                "[$[action_photo_hide]]",
                                "[$[action_photo_pause]]"};
    constexpr uint32_t rotate = 0, move = 1, crane_up = 2, crane_down = 3, reset_view = 4, hide = 5, pause = 6;
    // While the panel is shown, a gamepad's stick works the panel and not the camera.
    const auto order = is_hint_for_gamepad ? std::array{crane_up, crane_down, reset_view, pause, hide, rotate, move}
                                           : std::array{rotate, move, crane_up, crane_down, reset_view, hide, pause};
    mm_string line;
    for (const uint32_t i : order)
    {
        if (i == pause && !g_is_server) // Clients can't pause the world.
            continue;
        line += line.empty() ? "" : is_hint_for_gamepad && i == rotate ? ", then " : "    ";
        line += expand_action_placeholders(keys[i]) + " " + get_localized_text(e_text::rotate_camera + i);
    }
    hint_text->set_text(ui, line);
    hint_background->set_size(ui, {hint_text->geometry.widest_line + 0.06f, hint_text->geometry.total_height + 0.036f});
    is_hint_dirty = false;
}
