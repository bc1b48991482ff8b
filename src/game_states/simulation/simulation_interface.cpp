#include "game_states/simulation/simulation_interface.h"

#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/hud_style.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_sleep_menu.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/simulation/simulation_actions.h"
#include "logic/links/logic_node_definition.h"
#include "platform/platform.h"
#include "platform/settings/palette.h"
#include "render/base/ui/ui_element_graphic.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "ui/widgets/audio_profiler.h"
#include "ui/widgets/containers/ui_element_list_container.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_vehicle_component_data_table.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/panels/ui_emote_wheel.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "ui/widgets/panels/ui_trim.h"
#include "ui/widgets/ui_images.h"
#include "vehicle/framework/tooltip_rows.h"

template <class element, class... argument> static element* add_hidden(mm_ui& root, argument&&... arguments)
{
    element& added = root.add_child(root.context, std::make_unique<element>(std::forward<argument>(arguments)...));
    added.is_visible = false;
    return &added;
}

c_simulation_interface::c_simulation_interface(mm_platform& platform, mm_resource_manager& resources,
                                               const c_application_data& fonts, c_request_queue& requests,
                                               float day_fraction)
    : hud_root(platform, resources, fonts),
      interface_root(platform, resources, fonts),
      developer_panel(platform, resources)
{
    using enum e_ui_anchor;
    register_main_ui_images(platform.file_system, ui);
    ui.load_atlas(platform.file_system, "graphics/ui/map/atlas_mapicons.xml");
    ui.load_atlas(platform.file_system, "graphics/ui/boxes/atlas_box_icon.xml");
    ui.add_sprite("slider_bar", ui.add_atlas("graphics/ui/slider/slider_bar_d.txtr", 512, 512), 16, 496, 236, 260);
    hud_root.context.sprites = ui.sprites; // The textures stay with interface_root.
    hud = &hud_root.add_child(hud_root.context, std::make_unique<c_ui_element_hud_interface>());
    hud->size = hud_root.size;

    mm_ui& root = interface_root;
    add_crosshair();
    prompts[1] = add_prompt("[e]");
    prompts[0] = add_prompt("[q]");
    driving_controls = add_hidden<c_ui_driving_controls>(root, mm_vec2{0.05f, 0.15f}, bottom_left);
    trim_display = add_hidden<c_ui_trim>(root, mm_vec2{0, -0.75f}, centre);
    const mm_vec2 below_top = {0, -0.05f};
    debug_label_background =
        add_hidden<c_ui_element_rectangle>(root, below_top, mm_vec2{1, ui_size::row}, top, ui_color::backdrop);
    debug_label =
        add_hidden<c_ui_element_text>(root, below_top, mm_vec2{1, ui_size::row}, top, "", ui_look::plain(centre));
    debug_label->geometry.styles[1].color = {0, 255, 0, 255};
    network_hud = add_hidden<c_ui_network_hud>(root);
    photo_mode = &root.add_child(ui, std::make_unique<c_ui_photo_mode>());
    photo_mode->set_active(false, false);
    emote_wheel = add_hidden<c_ui_emote_wheel>(root);
    keypad_input = add_hidden<c_ui_button_keypad_input>(root, sim_action_keypad_submit, sim_action_keypad_cancel,
                                                        sim_action_keypad_waypoint);
    creative_menu = add_hidden<c_ui_creative_menu>(root, requests, day_fraction);
    player_list = add_hidden<c_ui_network_player_list>(root);
    info_banner_background =
        add_hidden<c_ui_element_rectangle>(root, below_top, mm_vec2{1.5f, 0.15f}, top, ui_color::backdrop);
    info_banner_title = add_hidden<mm_ui_element_text>(root, mm_vec2{0, -0.1f}, mm_vec2{1.5f, 0}, top, ui_color::light,
                                                       "", centre, 0.0005f, 0.8f);
    info_banner_text = add_hidden<mm_ui_element_text>(root, mm_vec2{0, -0.15f}, mm_vec2{1.5f, 0}, top, ui_color::light,
                                                      "", centre, 0.00035f, 0.7f);
    sleep_menu = add_hidden<c_ui_element_sleep_menu>(root, sim_action_wake, sim_action_sleep);
    fade_overlay = &root.add_child(
        ui, std::make_unique<mm_ui_element_graphic>(mm_vec2(), ui_size::beyond_screen, centre, ui_color::none));
    incapacitated_menu = add_hidden<c_ui_element_incapacitated_menu>(root, sim_action_respawn);
}

void c_simulation_interface::add_crosshair()
{
    using enum e_ui_anchor;
    constexpr float diameter = 0.03f, tooltip_width = 0.49f;
    auto& group =
        interface_root.add_child(ui, std::make_unique<c_ui_element_composite_ext>(mm_vec2(), mm_vec2(), centre));
    crosshair = &group;
    crosshair_dot = &group.add<c_ui_element_circle>(ui, {}, diameter, centre, mm_color8{255, 255, 255, 128});
    crosshair_highlight = &group.add<c_ui_element_circle>(ui, {}, diameter, centre, ui_color::orange);
    crosshair_ring =
        &group.add<c_ui_element_circle>(ui, {}, diameter, centre, ui_color::orange, e_circle_style::outline);
    hover_tooltip = &group.add_child(
        ui, std::make_unique<c_ui_element_capsule_tooltip>(mm_vec2{0, -0.012f}, mm_vec2{tooltip_width, ui_size::button},
                                                           ui_color::dark_orange, e_ui_side::below));
    hover_tooltip->is_overlay = false;
    tooltip_content = &hover_tooltip->set_content(
        ui, std::make_unique<c_ui_element_list_container>(mm_vec2(), tooltip_width, top_left, 0.0f));
    hover_data_table =
        &tooltip_content->add_item(ui, std::make_unique<c_ui_vehicle_component_data_table>(mm_vec2(), tooltip_width));
    hover_data_table->columns = 1;
    hover_data_table->has_heading_gap = false;
    hover_data_table->badge_width = 0.28f;
    hover_data_table->heading_look = ui_look::plain(top);
    hover_data_table->value_look = ui_look::plain(top_left);
    const auto add_bar = [&](const char* icon, mm_color8 color)
    {
        return &tooltip_content->add_item(
            ui, std::make_unique<c_ui_element_hud_stats::stat_bar>(mm_vec2(), mm_vec2{tooltip_width - 0.1f, 0.0375f},
                                                                   top, icon, color, mm_color8{0, 0, 0, 64}));
    };
    target_warmth = add_bar("cold", hud_color::cyan);
    target_health = add_bar("", ui_color::error);
    hide_target(true);
}

c_simulation_interface::hand_prompt c_simulation_interface::add_prompt(const char* text)
{
    using enum e_ui_anchor;
    auto* const group = add_hidden<c_ui_element_composite_ext>(interface_root, mm_vec2(), mm_vec2(), centre);
    group->add<c_ui_element_circle>(ui, {}, ui_size::button, centre, ui_color::orange, e_circle_style::outline);
    return {group, &group->add<mm_ui_element_text>(ui, {0, 0.005f}, {ui_size::button, ui_size::button}, centre,
                                                   ui_color::light, text, centre, 0.0006f, 2.0f)};
}

void c_simulation_interface::set_interactable_label(const mm_string& text)
{
    constexpr uint32_t dark_text_slot = 18, light_text_slot = 19;
    if (std::exchange(interactable_label, text) == text)
        return;
    hover_data_table->clear(ui);
    for (const c_tooltip_row& row : parse_tooltip_rows(text))
    {
        if (!row.is_typed)
        {
            hover_data_table->add_heading(ui, row.label);
            continue;
        }
        const mm_color8 color = get_logic_node_type_color(row.type);
        const bool is_bright = 0.299 * color.r + 0.587 * color.g + 0.114 * color.b > 87;
        hover_data_table->add_entry(ui, row.label, row.value, color,
                                    get_palette_color(is_bright ? dark_text_slot : light_text_slot));
    }
    tooltip_content->layout();
    hover_tooltip->update_layout(ui);
}

void c_simulation_interface::show_target(const interactable_tooltip_data& target)
{
    constexpr float warm_temperature = 5;
    if ((target.text.empty() && !target.show_health) || keypad_input->is_open())
        return hide_target(false);
    target_health->set_value(target.max_health > 0 ? target.health / target.max_health : 0);
    target_health->set_open(target.show_health, true);
    target_warmth->set_value(target.temperature / warm_temperature);
    target_warmth->set_open(target.is_cold, true);
    set_interactable_label(target.text);
    tooltip_content->layout();
    hover_tooltip->update_layout(ui);
    hover_tooltip->show();
    crosshair_highlight->is_visible = target.can_interact;
    crosshair_ring->is_visible = !target.can_interact;
}

void c_simulation_interface::hide_target(bool immediately)
{
    hover_tooltip->hide(immediately);
    crosshair_highlight->is_visible = crosshair_ring->is_visible = false;
}

void c_simulation_interface::show_debug_label(const mm_string& text)
{
    debug_label->is_visible = debug_label_background->is_visible = !text.empty();
    debug_label->set_text(ui, text);
    debug_label_background->size.x = debug_label->get_text_width() + 0.05f;
}

void c_simulation_interface::toggle_audio_profilers(const c_scene& scene)
{
    if (!audio_profilers.empty())
    {
        for (const mm_ui_element* const panel : std::exchange(audio_profilers, {}))
            interface_root.remove_child(ui, *panel);
        return;
    }
    audio_profilers.push_back(
        &interface_root.add_child(ui, std::make_unique<c_ui_audio_environment_manager_profiler>(
                                          scene.sound_bank.get(), scene.environment_audio.get())));
    audio_profilers.push_back(&interface_root.add_child(
        ui, std::make_unique<c_ui_positional_channel_profiler>(scene.positional_audio.get())));
}
