#include "ui/screens/settings/ui_main_menu_settings_view.h"

#include "platform/application_data.h"
#include "platform/input/key_codes.h"
#include "platform/role.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui.h"
#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/display/ui_element_indicators.h"

namespace
{
// The captions of single controls are given by their text ids where the controls are added.
constexpr e_ui_anchor top_left = e_ui_anchor::top_left;
constexpr float tab_bar_height = 0.09375f, column_pitch = 0.625f, columns_top = -0.19f;
constexpr mm_vec2 control_size = {0.425f, 0.15f};

// Each option is a value and its label.
using option_list = std::initializer_list<std::pair<uint32_t, e_text>>;
} // namespace

// A tab or the dialog.
class c_ui_main_menu_settings_view::panel final : public c_ui_screen_view
{
public:
    using c_ui_screen_view::c_ui_screen_view;
    using c_ui_screen_view::page;

    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override
    {
        const bool goes_back = is_open() && action == press_action && ui.gamepad_flags & ui_gamepad_back;
        if (goes_back)
            ui.post_action(escape_action);
        return goes_back;
    }
};

// Adds controls below each other, and binds each to a field.
struct c_ui_main_menu_settings_view::column
{
    column(c_ui_main_menu_settings_view& view, mm_ui_draw_context& ui, e_tab tab, uint32_t index, e_text heading_id)
        : view(view), ui(ui), page(*view.tabs[tab]->page), at{column_pitch * static_cast<float>(index), columns_top}
    {
        if (heading_id != e_text{})
            page.add<c_ui_element_heading>(ui, at, control_size.x, top_left, get_localized_text(heading_id), 0.0005f,
                                           0.05f);
        at.y -= 0.1f;
    }

    template <class control, class argument> control& add(e_text caption, const argument& more)
    {
        control& added = page.add<control>(ui, at, control_size, top_left, get_localized_text(caption), more);
        view.controls[caption] = &added;
        at.y -= 0.175f;
        return added;
    }

    // The slider shows the field multiplied by `scale`.
    template <class type> void slider(e_text caption, type& field, const c_slider_range& range, float scale = 1)
    {
        c_ui_element_slider* const control = add<c_ui_element_named_slider>(caption, range).slider;
        view.bindings.push_back({[control, &field, scale](mm_ui_draw_context& context)
                                 { control->set_value(context, static_cast<float>(field) * scale, true); },
                                 [control, &field, scale]
                                 { field = static_cast<type>(control->get_value() / scale); }});
    }

    c_ui_element_selector<uint32_t>* add_selector(e_text caption, option_list options)
    {
        auto* const control = add<c_ui_element_named_selector<uint32_t>>(caption, 0u).selector;
        for (const auto& [value, label] : options)
            control->add_option(ui, value, get_localized_text(label));
        return control;
    }

    template <class type> void selector(e_text caption, type& field, option_list options)
    {
        auto* const control = add_selector(caption, options);
        view.bindings.push_back({[control, &field](mm_ui_draw_context&)
                                 { control->set_value(static_cast<uint32_t>(field)); },
                                 [control, &field] { field = static_cast<type>(control->get_value()); }});
    }

    void flag(e_text caption, uint32_t& flags, uint32_t bit)
    {
        auto* const control = add_selector(caption, {{0, e_text::disabled}, {bit, e_text::enabled}});
        view.bindings.push_back({[control, &flags, bit](mm_ui_draw_context&) { control->set_value(flags & bit); },
                                 [control, &flags, bit] { flags = (flags & ~bit) | control->get_value(); }});
    }

    template <class type> void dropdown(e_text caption, type& field, option_list options)
    {
        auto* const control = add<c_ui_element_named_dropdown_list<uint32_t>>(caption, 0u).dropdown;
        for (const auto& [value, label] : options)
            control->add_entry(ui, value, get_localized_text(label));
        view.bindings.push_back({[control, &field](mm_ui_draw_context& context)
                                 { control->set_value(context, static_cast<uint32_t>(field)); },
                                 [control, &field] { field = static_cast<type>(control->get_value()); }});
    }

    void quality(e_text caption, e_graphics_quality& field)
    {
        dropdown(caption, field,
                 {{0, e_text::disabled}, {1, e_text::low}, {2, e_text::medium}, {3, e_text::high}, {4, e_text::ultra}});
    }

    c_ui_main_menu_settings_view& view;
    mm_ui_draw_context& ui;
    c_ui_screen_part& page;
    mm_vec2 at;
};

// ---- Building ----

void c_ui_main_menu_settings_view::init(mm_ui_draw_context& ui)
{
    constexpr e_text headings[tab_count] = {e_text::graphics_title, e_text::audio_title, e_text::controls,
                                            e_text::general, e_text::language};
    const mm_vec2 tab_size = {2.3f, size.y - tab_bar_height - ui_size::button};
    c_ui_screen_view::init(ui);
    actions = get_input_action_table();
    tab_bar = &page->add<c_ui_element_tab_button_group>(ui, {0.05f, 0}, {tab_size.x, tab_bar_height}, top_left);
    for (uint32_t i = 0; i < tab_count; ++i)
    {
        tab_bar->add_tab(ui, get_localized_text(e_text::graphics + i));
        tabs[i] = &page->add<panel>(ui, {0.05f, -tab_bar_height}, tab_size, top_left);
        tabs[i]->page->add<c_ui_element_heading>(ui, {0, -0.05f}, tab_size.x, top_left, get_localized_text(headings[i]),
                                                 0.0006f, 0.1f);
    }
    build_graphics_tab(ui);
    build_audio_tab(ui);
    build_controls_tab(ui);
    build_general_tab(ui);
    build_language_tab(ui);

    page->add<c_ui_element_text>(ui, {}, {size.x, ui_size::button}, e_ui_anchor::bottom,
                                 get_localized_text(e_text::settings_must_be_saved),
                                 ui_look::plain(e_ui_anchor::centre, ui_color::orange));
    add_icon_button(*page, ui, "arrow_left", e_text::back, back_action, e_ui_anchor::bottom_left, {}).is_navigable =
        false;
    apply_button = &add_icon_button(*page, ui, "save", e_text::apply_save, apply_action, e_ui_anchor::bottom_right,
                                    {-ui_size::button, 0});
    result_text = &page->add<c_ui_element_text>(ui, {-ui_size::button * 2 - ui_size::gap, 0}, {0.3f, ui_size::button},
                                                e_ui_anchor::bottom_right, "", ui_look::plain(e_ui_anchor::right));
    reset_button = &add_icon_button(*page, ui, "action_cross", e_text::reset, 0, e_ui_anchor::bottom_right, {});
    const callback reset = [this](mm_ui_draw_context& context)
    {
        edited = {};
        actions = mm_input_action_table();
        actions.read_display_texts();
        show_values(context);
    };
    reset_button->callback = [this, reset](mm_ui_draw_context& context)
    { open_dialog(context, e_text::reset_to_defaults, get_localized_text(e_text::reset_to_defaults_question), reset); };
    build_dialog(ui);
    show_values(ui);
    key_target = &add_child(ui, std::make_unique<c_ui_key_target>(actions));
}

void c_ui_main_menu_settings_view::build_graphics_tab(mm_ui_draw_context& ui)
{
    c_persistent_data_graphics::data& graphics = edited.graphics;
    column display(*this, ui, graphics_tab, 0, e_text::quality);
    display.selector(e_text::window_mode, graphics.window_mode, {{0, e_text::windowed}, {1, e_text::fullscreen}});
    auto* const resolution = display.add<c_ui_element_named_dropdown_list<mm_vec2i>>(e_text::resolution, 0u).dropdown;
    const auto add_resolution = [resolution](mm_ui_draw_context& context, mm_vec2i pixels)
    {
        if (std::ranges::count(resolution->get_values(), pixels) == 0)
            resolution->add_entry(context, pixels,
                                  mm_string::from_int(pixels.x, "%d x ") + mm_string::from_int(pixels.y, "%d"));
    };
    for (const mm_vec2i pixels :
         {mm_vec2i{1280, 720}, {1366, 768}, {1600, 900}, {1920, 1080}, {2560, 1440}, {3840, 2160}})
        add_resolution(ui, pixels);
    bindings.push_back({[=, &graphics](mm_ui_draw_context& context)
                        {
                            const mm_vec2i current = {static_cast<int32_t>(graphics.resolution_width),
                                                      static_cast<int32_t>(graphics.resolution_height)};
                            add_resolution(context, current);
                            resolution->set_value(context, current);
                        },
                        [resolution, &graphics]
                        {
                            graphics.resolution_width = static_cast<uint32_t>(resolution->get_value().x);
                            graphics.resolution_height = static_cast<uint32_t>(resolution->get_value().y);
                        }});
    display.dropdown(e_text::antialiasing_mode, graphics.antialiasing_mode,
                     {{0, e_text::none}, {1, e_text::fxaa}, {2, e_text::taa}});
    display.flag(e_text::vsync, graphics.flags, graphics_flag_vsync);
    display.slider(e_text::view_distance, graphics.view_distance,
                   {4000, 20000, 1000, "%.0f " + get_localized_text(e_text::meters).replace_all("%", "%%")});
    display.slider(e_text::camera_shake, graphics.camera_shake, {0, 100, 10, "%.0f%%"});

    column light(*this, ui, graphics_tab, 1, {});
    light.flag(e_text::motion_blur, graphics.flags, graphics_flag_motion_blur);
    light.flag(e_text::bloom, graphics.flags, graphics_flag_bloom);
    light.quality(e_text::shadow_quality, graphics.shadow_quality);
    light.quality(e_text::shadow_resolution, graphics.shadow_resolution);
    light.quality(e_text::light_volume_quality, graphics.light_volume_quality);
    light.quality(e_text::ssao_quality, graphics.ssao_quality);

    column detail(*this, ui, graphics_tab, 2, {});
    detail.flag(e_text::vehicle_foam, edited.user.input_flags, input_flag_vehicle_foam);
    detail.flag(e_text::ocean_foam, graphics.flags, graphics_flag_ocean_foam);
    detail.flag(e_text::ocean_reflections, graphics.flags, graphics_flag_ocean_reflections);
    detail.quality(e_text::tree_quality, graphics.tree_quality);
    detail.quality(e_text::monitor_quality, graphics.monitor_quality);

    const c_slider_range degrees = {60, 110, 1, "%.0f " + get_localized_text(e_text::degrees).replace_all("%", "%%")};
    column field_of_view(*this, ui, graphics_tab, 3, e_text::fov_title);
    field_of_view.slider(e_text::first_person, edited.user.fov_first_person, degrees);
    field_of_view.slider(e_text::first_person_vehicle, edited.user.fov_first_person_vehicle, degrees);
    field_of_view.slider(e_text::third_person, edited.user.fov_third_person, degrees);
}

void c_ui_main_menu_settings_view::build_audio_tab(mm_ui_draw_context& ui)
{
    constexpr e_text captions[volume_count] = {e_text::master, e_text::sounds, e_text::environment, e_text::music,
                                               e_text::voice_chat};
    column volumes(*this, ui, audio_tab, 0, e_text::volume);
    for (uint32_t i = 0; i < volume_count; ++i)
        volumes.slider(captions[i], edited.user.volumes[i], {0, 100, 1, "%.0f%%"}, 100);
}

void c_ui_main_menu_settings_view::build_controls_tab(mm_ui_draw_context& ui)
{
    c_user_settings& user = edited.user;
    column mouse(*this, ui, controls_tab, 0, e_text::mouse);
    mouse.flag(e_text::invert_y, user.input_flags, input_flag_invert_mouse_y);
    mouse.flag(e_text::invert_x, user.input_flags, input_flag_invert_mouse_x);
    mouse.slider(e_text::sensitivity, user.mouse_sensitivity, {1, 100, 1, "%.0f"}, 100);
    mouse.slider(e_text::aspect, user.mouse_aspect, {0.5f, 2, 0.01f, "%.2f"});
    mouse.selector(e_text::smoothing, user.mouse_smoothing, {{0, e_text::disabled}, {1, e_text::enabled}});
    mouse.dropdown(e_text::vehicle_camera_mode, user.vehicle_camera_mode,
                   {{0, e_text::fixed_yaw}, {1, e_text::fixed}, {2, e_text::free}});

    c_ui_screen_part& tab = mouse.page;
    auto& list = tab.add<c_ui_element_scroll_container>(
        ui, {0, columns_top}, {tab.size.x - column_pitch, tab.size.y + columns_top - ui_size::button},
        e_ui_anchor::top_right, 0.01f);
    for (mm_input_action& action : actions.actions)
    {
        c_ui_key_row& row = list.add_content(ui, std::make_unique<c_ui_key_row>(list.size.x - 0.04f, action));
        key_rows[static_cast<size_t>(&action - actions.actions.data())] = &row;
        if (action.is_axis)
            continue;
        const auto wire = [&](bool is_pad, c_ui_label_button& rebind, c_ui_element_point_button* clear)
        {
            rebind.button->callback = [this, &action, is_pad](mm_ui_draw_context& context)
            { key_target->begin_capture(context, action, is_pad); };
            const callback unbind = [&action, is_pad](mm_ui_draw_context&)
            {
                if (is_pad)
                    action.pad_button = no_pad_button;
                else
                    std::tie(action.key, action.mouse_button) = std::pair(no_key, no_mouse_button);
            };
            if (clear)
                clear->callback = [this, &action, unbind](mm_ui_draw_context& context)
                {
                    open_dialog(
                        context, e_text::clear_binding,
                        get_localized_text_arg(e_text::clear_binding_question, to_capitals(action.display_text)),
                        unbind);
                };
        };
        wire(false, *row.key_button, row.clear_key_button);
        wire(true, *row.pad_button, row.clear_pad_button);
    }
}

void c_ui_main_menu_settings_view::build_general_tab(mm_ui_draw_context& ui)
{
    c_user_settings& user = edited.user;
    const option_list visibility = {{0, e_text::hide}, {1, e_text::show}};
    column hud(*this, ui, general_tab, 0, e_text::hud);
    hud.selector(e_text::clock, user.show_clock, visibility);
    hud.selector(e_text::player_names, user.show_player_names, visibility);
    hud.selector(e_text::new_chat_messages, user.show_new_chat_messages, visibility);
    hud.selector(e_text::keybind_hints, user.show_keybind_hints, visibility);
    hud.selector(e_text::tooltip_detail, user.tooltip_detail,
                 {{0, e_text::minimal}, {1, e_text::normal}, {2, e_text::detailed}});

    column accessibility(*this, ui, general_tab, 1, e_text::accessibility);
    accessibility.selector(e_text::color_palette, edited.graphics.color_palette,
                           {{0, e_text::classic},
                            {1, e_text::unambiguous},
                            {2, e_text::deuteranopia},
                            {3, e_text::protanopia},
                            {4, e_text::tritanopia}});
    accessibility.selector(e_text::blood_effects, edited.graphics.blood_effect_level,
                           {{0, e_text::normal}, {1, e_text::reduced}, {2, e_text::disabled}});
    accessibility.selector(e_text::particle_effects, edited.graphics.particle_effect_level,
                           {{0, e_text::normal}, {1, e_text::reduced}});

    column physics(*this, ui, general_tab, 2, e_text::physics);
    physics.selector(e_text::physics_detail, edited.physics_rate,
                     {{0, e_text::normal}, {60, e_text::low}, {120, e_text::medium}, {180, e_text::high}});

    column gameplay(*this, ui, general_tab, 3, e_text::gameplay);
    gameplay.selector(e_text::wildlife, edited.wildlife_enabled, {{0, e_text::disabled}, {1, e_text::enabled}});
    gameplay.selector(e_text::fish_spawn_rate, edited.fish_spawn_rate,
                      {{0, e_text::disabled}, {1, e_text::low}, {2, e_text::medium}, {3, e_text::high}});
}

void c_ui_main_menu_settings_view::build_language_tab(mm_ui_draw_context& ui)
{
    c_ui_screen_part& tab = *tabs[language_tab]->page;
    const mm_vec2 line = {tab.size.x, ui_size::row};
    if (!is_main_menu)
    {
        language_notice = &tab.add<c_ui_element_text>(ui, {0, columns_top}, line, top_left,
                                                      get_localized_text(e_text::language_fixed_during_session),
                                                      ui_look::plain(e_ui_anchor::left, ui_color::error));
        return;
    }
    tab.add<c_ui_element_heading>(ui, {0, columns_top}, tab.size.x - 0.28f, top_left,
                                  get_localized_text(e_text::available_languages), 0.0005f, 0.05f);
    add_icon_button(tab, ui, "redo", e_text::refresh_list, 0, e_ui_anchor::top_right, {-ui_size::button, columns_top})
        .callback = [this](mm_ui_draw_context& context) { list_languages(context); };
    const callback create = [this](mm_ui_draw_context& context)
    {
        const bool is_created = create_translation(files, name_box->get_text().to_lower().remove_chars(" "));
        list_languages(context);
        if (!is_created)
            language_warning->set_text(context, "The translation exists already or could not be written.");
    };
    add_icon_button(tab, ui, "new", e_text::new_translation, 0, e_ui_anchor::top_right, {0, columns_top}).callback =
        [this, create](mm_ui_draw_context& context)
    { open_dialog(context, e_text::new_translation_title, get_localized_text(e_text::language_name), create, true); };
    language_list = &tab.add<c_ui_element_scroll_container>(ui, {0, columns_top - 0.165f},
                                                            {tab.size.x, tab.size.y - 0.5f}, top_left, 0.01f);
    language_warning = &tab.add<c_ui_element_text>(ui, {}, line, e_ui_anchor::bottom, "",
                                                   ui_look::plain(e_ui_anchor::left, {244, 226, 60, 255}));
    list_languages(ui);
}

void c_ui_main_menu_settings_view::list_languages(mm_ui_draw_context& ui)
{
    translations = load_translations(files);
    translations.insert(translations.begin(), c_translation{"English", {}});
    language_list->clear_content(ui);
    language_buttons.clear();
    for (const c_translation& translation : translations)
    {
        auto& entry = language_list->add_content(
            ui, std::make_unique<c_ui_label_button>(mm_vec2{}, mm_vec2{language_list->size.x - 0.04f, 0.1f}, top_left,
                                                    translation.name, 0, ui_color::dark));
        language_buttons.push_back(&entry);
        entry.button->callback = [this, &translation](mm_ui_draw_context& context)
        {
            open_dialog(context, e_text::change_language, get_localized_text(e_text::change_language_question),
                        [translation](mm_ui_draw_context&)
                        {
                            apply_translation(translation);
                            get_input_action_table().read_display_texts();
                        });
        };
    }
    language_warning->set_text(ui, std::ranges::all_of(translations, &c_translation::is_complete)
                                       ? mm_string()
                                       : get_localized_text(e_text::translations_incomplete));
}

// ---- The dialog ----

void c_ui_main_menu_settings_view::build_dialog(mm_ui_draw_context& ui)
{
    background =
        &add<c_ui_element_background>(ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, ui_color::backdrop, false);
    dialog = &add<panel>(ui, {}, {0.9f, 0.7f}, e_ui_anchor::centre);
    dialog->escape_action = back_action;
    c_ui_screen_part& content = *dialog->page;
    dialog_title = &add_title(content, ui, 0, "");
    add_line(content, ui, -ui_size::below_title);
    dialog_message =
        &content.add<c_ui_element_text>(ui, {0, -0.2f}, {content.size.x, 0.3f}, top_left, "", ui_look::plain(top_left));
    name_row = &content.add<c_ui_screen_part>(ui, {0, -0.35f}, {content.size.x, ui_size::row}, top_left);
    name_box = &name_row->add<c_ui_element_editbox>(ui, {}, name_row->size, top_left, "english", 0u);
    name_box->content->selects_all_on_click = true;
    add_line(content, ui, -0.535f);
    cancel_button = &add_cancel_button(content, ui, {-ui_size::button, -0.56f}, 0);
    confirm_button = &add_confirm_button(content, ui, {ui_size::button, -0.56f}, 0);
    cancel_button->callback = [this](mm_ui_draw_context&) { close_dialog(); };
    confirm_button->callback = [this](mm_ui_draw_context& context)
    {
        if (dialog->is_open())
            confirmed(context);
        close_dialog();
    };
}

void c_ui_main_menu_settings_view::open_dialog(mm_ui_draw_context& ui, e_text title_id, const mm_string& message,
                                               callback on_confirm, bool asks_for_name)
{
    confirmed = std::move(on_confirm);
    dialog_title->set_text(ui, get_localized_text(title_id));
    dialog_message->set_text(ui, message);
    name_row->is_visible = asks_for_name;
    background->set_shown(true);
    dialog->set_open(true, false);
}

bool c_ui_main_menu_settings_view::close_dialog()
{
    const bool was_open = dialog->is_open();
    background->set_shown(false);
    dialog->set_open(false, false);
    return was_open;
}

bool c_ui_main_menu_settings_view::is_modal() const
{
    return dialog->is_open() || key_target->is_capturing() ||
           std::ranges::any_of(key_rows, &c_ui_key_row::is_listening);
}

// ---- Values ----

void c_ui_main_menu_settings_view::show_values(mm_ui_draw_context& ui)
{
    for (const binding& bound : bindings)
        bound.show(ui);
}

void c_ui_main_menu_settings_view::on_open(mm_ui_draw_context& ui, const c_application_data& application_data)
{
    edited = {application_data.settings, application_data.graphics, application_data.physics_rate,
              application_data.wildlife_enabled, application_data.fish_spawn_rate};
    actions = get_input_action_table();
    show_values(ui);
}

void c_ui_main_menu_settings_view::apply(c_application_data& application_data)
{
    // The page doesn't show these two, so a reset must not touch them.
    edited.user.editor_options = application_data.settings.editor_options;
    edited.user.character_looks = application_data.settings.character_looks;
    for (const binding& bound : bindings)
        bound.read();
    application_data.settings = edited.user;
    application_data.graphics = edited.graphics;
    application_data.physics_rate = edited.physics_rate;
    application_data.wildlife_enabled = edited.wildlife_enabled;
    application_data.fish_spawn_rate = edited.fish_spawn_rate;
    get_input_action_table() = actions;
}

void c_ui_main_menu_settings_view::show_result(mm_ui_draw_context& ui, bool is_saved)
{
    result_text->set_text(ui, is_saved ? "Saved" : "Not saved");
    result_text->set_color(ui, is_saved ? ui_color::good : ui_color::error);
    result_updates = 180;
}

void c_ui_main_menu_settings_view::update(mm_ui_draw_context& ui)
{
    if (result_updates > 0 && --result_updates == 0)
        result_text->set_text(ui, "");
    const auto get_dropdown = [this](e_text caption)
    { return static_cast<c_ui_element_named_dropdown_list<uint32_t>*>(controls.at(caption))->dropdown; };
    get_dropdown(e_text::shadow_resolution)
        ->open_button->set_obstacle(ui, get_dropdown(e_text::shadow_quality)->get_value() != 0 ? nullptr
                                                                                               : "Shadows are off.");
    for (const e_text caption : {e_text::physics_detail, e_text::wildlife, e_text::fish_spawn_rate})
        static_cast<c_ui_element_named_selector<uint32_t>*>(controls.at(caption))
            ->selector->set_obstacle(ui,
                                     is_main_menu || g_is_server ? nullptr : "Only the host of a session sets this.");
    for (uint32_t i = 0; i < tab_count; ++i)
        tabs[i]->set_open(i == tab_bar->get_selected_index(), false);
    const bool has_name = !name_row->is_visible || !name_box->get_text().remove_chars(" ").empty();
    confirm_button->set_obstacle(ui, has_name ? nullptr : "The translation needs a name.");
    if (dialog->is_open())
        ui.navigation_scope = dialog;
    c_ui_screen_view::update(ui);
}
