#include "ui/screens/settings/key_binding.h"

#include "platform/input/key_codes.h"
#include "platform/platform_api.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui.h"

namespace
{
constexpr int32_t profiler_key = 48; // F1
constexpr uint32_t updates_per_second = 60, pad_capture_updates = 10 * updates_per_second;
} // namespace

// ---- Capturing ----

void c_ui_key_target::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor centre = e_ui_anchor::centre;
    constexpr mm_vec2 line = {2, ui_size::row};
    add<c_ui_element_rectangle>(ui, {}, size, centre, ui_color::backdrop);
    status_text = &add<c_ui_element_text>(ui, {0, 0.1f}, line, centre, "", ui_look::plain(centre));
    prompt_text = &add<c_ui_element_text>(ui, {}, line, centre, "", ui_look::plain(centre, ui_color::orange));
    add<c_ui_element_text>(ui, {0, -0.125f}, line, centre, get_localized_text(e_text::press_escape_to_cancel),
                           ui_look::plain(centre));
    pad_hint_text = &add<c_ui_element_text>(ui, {0, -0.2f}, line, centre, "", ui_look::plain(centre));
    set_visible(ui, 0);
}

// A player without a keyboard must get out, too. Every pad button can be bound, so only time ends that capture.
void c_ui_key_target::update_pad_hint(mm_ui_draw_context& ui)
{
    const mm_input_action& back = get_input_action_table().actions[action_ui_back];
    if (is_pad && --updates_left == 0)
        captured = nullptr;
    const uint32_t seconds_left = (updates_left + updates_per_second - 1) / updates_per_second;
    pad_hint_text->set_text(ui, is_pad              ? "(or wait " + mm_string::from_int(seconds_left, "%d s)")
                                : g_is_gamepad_used ? "(or " + back.get_pad_binding_text() + ")"
                                                    : mm_string());
}

void c_ui_key_target::update(mm_ui_draw_context& ui)
{
    if (is_capturing() != (ui.focus_element == this))
        ui.set_focus(is_capturing() ? this : nullptr);
    if (is_capturing())
    {
        ui.navigation_scope = this;
        update_pad_hint(ui);
    }
    fade.is_shown = is_capturing();
    set_visible(ui, fade.advance());
    c_ui_screen_part::update(ui);
}

void c_ui_key_target::begin_capture(mm_ui_draw_context& ui, mm_input_action& action, bool is_for_pad)
{
    if (action.is_axis || (is_for_pad && !action.pad_bindable))
        return;
    captured = &action;
    is_pad = is_for_pad;
    updates_left = pad_capture_updates;
    pending_key = no_key;
    pending_mouse_button = no_mouse_button;
    pending_pad_button = no_pad_button;
    status_text->set_color(ui, ui_color::light);
    status_text->set_text(
        ui, get_localized_text_args(e_text::is_bound_to, to_capitals(action.display_text),
                                    is_pad ? action.get_pad_binding_text() : action.get_key_or_mouse_binding_text()));
    prompt_text->set_text(
        ui, get_localized_text(is_pad ? e_text::press_pad_button_to_rebind : e_text::press_key_to_rebind));
}

bool c_ui_key_target::confirm(mm_ui_draw_context& ui, const mm_input_action* holder, int32_t& pending, int32_t input)
{
    if (!holder || holder == captured || std::exchange(pending, input) == input)
        return true;
    updates_left = pad_capture_updates;
    const mm_string binding = is_pad ? holder->get_pad_binding_text() : holder->get_key_or_mouse_binding_text();
    status_text->set_color(ui, ui_color::error);
    status_text->set_text(
        ui, get_localized_text_args(e_text::is_already_bound_to, to_capitals(holder->display_text), binding));
    prompt_text->set_text(ui, get_localized_text_arg(e_text::press_again_to_replace_binding, binding));
    return false;
}

void c_ui_key_target::bind_key_or_mouse(mm_input_action* holder, int32_t key, int32_t mouse_button)
{
    if (holder)
    {
        holder->key = no_key;
        holder->mouse_button = no_mouse_button;
    }
    captured->key = key;
    captured->mouse_button = mouse_button;
    captured = nullptr;
}

bool c_ui_key_target::handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action)
{
    if (key == key_escape)
        captured = nullptr;
    if (!captured || is_pad || action == press_action)
        return true;
    if (key == profiler_key)
    {
        status_text->set_color(ui, ui_color::error);
        status_text->set_text(ui, get_localized_text_arg(e_text::key_reserved_for_profiler, get_key_name(key)));
        prompt_text->set_text(ui, get_localized_text(e_text::choose_another_key));
    }
    else if (mm_input_action* const holder = table.find_by_key(key, captured->group);
             confirm(ui, holder, pending_key, key))
        bind_key_or_mouse(holder, key, no_mouse_button);
    return true;
}

void c_ui_key_target::handle_mouse_button(mm_ui_draw_context& ui, int32_t button, int32_t action)
{
    if (!captured || is_pad || action == press_action)
        return;
    mm_input_action* const holder = table.find_by_mouse_button(button, captured->group);
    if (confirm(ui, holder, pending_mouse_button, button))
        bind_key_or_mouse(holder, no_key, button);
}

bool c_ui_key_target::handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action)
{
    if (!is_pad && action != press_action && ui.gamepad_flags & ui_gamepad_back)
        captured = nullptr;
    if (!captured || !is_pad || action == press_action)
        return true;
    mm_input_action* const holder = table.find_by_pad_button(pad, button, captured->group);
    if (!confirm(ui, holder, pending_pad_button, button))
        return true;
    if (holder)
    {
        holder->pad_button = no_pad_button;
        holder->pad = -1;
    }
    captured->pad_button = button;
    captured->pad = pad;
    captured = nullptr;
    return true;
}

// ---- Rows ----

static std::vector<float> read_all_axes(const mm_platform_api& platform)
{
    std::vector<float> axes;
    for (const mm_joystick_state& joystick : platform.input.joysticks)
        for (const float axis : joystick.axes)
            axes.push_back(axis);
    return axes;
}

void c_ui_key_row::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor left = e_ui_anchor::left;
    constexpr float cell = 0.42f, name_width = 0.6f, pad_x = name_width + cell + 0.1f;
    const auto add_cell = [&](float x) {
        return &add<c_ui_label_button>(ui, {x, 0}, {cell, size.y}, left, "", 0u, ui_color::dark);
    };
    const auto add_clear = [&](float x) {
        return &add<c_ui_element_point_button>(ui, {x + cell + 0.005f, 0}, size.y, left, 0u, "action_cross");
    };
    add<c_ui_element_text>(ui, {}, {name_width, size.y}, left, action.display_text, ui_look::small(left));
    key_button = add_cell(name_width);
    pad_button = add_cell(pad_x);
    pad_button->is_visible = action.pad_bindable;
    if (action.is_axis)
    {
        key_button->button->callback = [this](mm_ui_draw_context&) { action.invert_axis = !action.invert_axis; };
        pad_button->button->callback = [this](mm_ui_draw_context& context)
        { resting_axes = is_listening() ? std::vector<float>() : read_all_axes(context.platform); };
        return;
    }
    clear_key_button = add_clear(name_width);
    if (action.pad_bindable)
        clear_pad_button = add_clear(pad_x);
}

void c_ui_key_row::listen_for_axis(const mm_platform_api& platform)
{
    constexpr float threshold = 0.5f;
    const std::vector<float> axes = read_all_axes(platform);
    const size_t axes_per_pad = platform.input.joysticks[0].axes.size();
    for (size_t i = 0; i < resting_axes.size(); ++i)
    {
        if (std::abs(axes[i] - resting_axes[i]) < threshold)
            continue;
        action.pad = static_cast<int32_t>(i / axes_per_pad);
        action.pad_axis = static_cast<int32_t>(i % axes_per_pad);
        resting_axes.clear();
    }
}

// While the row waits for an axis, any button only cancels that.
bool c_ui_key_row::handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action)
{
    if (is_listening())
    {
        ui.set_focus(nullptr);
        ui.set_hover(ui.hover_element); // Highlights the cell again.
    }
    return is_listening();
}

void c_ui_key_row::update(mm_ui_draw_context& ui)
{
    if (ui.focus_element != pad_button->button) // The player went elsewhere, or closed the page.
        resting_axes.clear();
    if (is_listening())
    {
        ui.navigation_scope = this;
        listen_for_axis(ui.platform);
    }
    key_button->label->set_text(ui, action.is_axis ? (action.invert_axis ? "[x] " : "[ ] ") +
                                                         get_localized_text(e_text::invert_axis)
                                                   : action.get_key_or_mouse_binding_text());
    pad_button->label->set_text(ui, is_listening() ? mm_string("...") : action.get_pad_binding_text());
    c_ui_screen_part::update(ui);
}
