#include "ui/screens/map/ui_element_map_interface.h"

#include "platform/platform_api.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "ui/screens/map/ui_element_mission_tooltip.h"
#include "ui/screens/research/ui_map_research_view.h"
#include "ui/widgets/display/ui_element_text_icon.h"

// ---- The purchase view ----

void c_ui_map_purchase_view::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    const c_ui_text_look look = ui_look::plain(e_ui_anchor::left);
    c_ui_screen_view::init(ui);
    add_title(*page, ui, 0, get_localized_text(e_text::purchase_property_title));
    add_line(*page, ui, -ui_size::below_title);
    const auto add_row = [&](float y, e_text text_id, c_ui_element_text_icon*& value)
    {
        value = &page->add<c_ui_element_text_icon>(ui, {size.x / 3, y}, {size.x * 2 / 3, ui_size::row}, corner, "money",
                                                   " ", e_circle_style::none, look);
        value->set_colors(ui_color::dark, ui_color::light);
        return &page->add<c_ui_element_text>(ui, {0, y}, {size.x / 3, ui_size::row}, corner,
                                             get_localized_text(text_id), look);
    };
    add_row(-0.19f, e_text::bank, bank_value);
    add_row(-0.315f, e_text::cost, cost_value);
    total_label = add_row(-0.44f, e_text::total, total_value);
    for (const float y : {-0.29f, -0.415f})
        page->add<c_ui_element_rectangle>(ui, {0.14f, y}, {size.x - 0.28f, ui_size::line}, corner, ui_color::dark);
    prompt = &page->add<c_ui_element_text>(ui, {0, -0.565f}, {size.x, size.y - 0.755f}, corner, "", look);
    add_line(*page, ui, ui_size::below_title - size.y);
    cancel_button =
        &add_cancel_button(*page, ui, {-ui_size::button, ui_size::button - size.y}, map_action_cancel_purchase);
    confirm_button = &add_confirm_button(*page, ui, {ui_size::button, ui_size::button - size.y}, map_action_purchase);
}

void c_ui_map_purchase_view::set_values(mm_ui_draw_context& ui, int32_t cost, int32_t money)
{
    const bool is_infinite = get_game_mode_settings().infinite_money;
    const auto format = [&](int32_t amount)
    { return is_infinite ? get_localized_text(e_text::infinite) : mm_string::from_int(amount, "%d"); };
    can_confirm = is_infinite || money >= cost;
    cost_value->set_text(ui, mm_string::from_int(cost, "%d"));
    bank_value->set_text(ui, format(money));
    total_value->set_text(ui, format(money - cost));
    const mm_color8 color = can_confirm ? affordable_color : ui_color::error;
    total_label->set_color(ui, color);
    total_value->set_colors(ui_color::dark, color);
    prompt->set_text(
        ui, get_localized_text(can_confirm ? e_text::purchase_property_question : e_text::cannot_afford_property));
    cancel_button->position.x = can_confirm ? -ui_size::button : 0;
    confirm_button->set_enabled(ui, can_confirm);
}

void c_ui_map_purchase_view::set_content_opacity(mm_ui_draw_context& ui, uint8_t opacity)
{
    c_ui_screen_view::set_content_opacity(ui, opacity);
    if (!can_confirm)
        confirm_button->set_visible(ui, 0);
}

// ---- The context menu ----

void c_ui_element_map_context_menu::init(mm_ui_draw_context& ui)
{
    c_ui_screen_view::init(ui);
    closed_offset = {0.01f, -0.01f};
    background = &page->add<c_ui_element_rectangle>(ui, {}, size, e_ui_anchor::top_left, ui_color::backdrop);
}

void c_ui_element_map_context_menu::open(mm_ui_draw_context& ui, const targets& available, mm_vec2 pointer)
{
    constexpr float row_height = 0.1f, width = 0.45f, width_with_names = 1;
    size.x = available.vehicles.empty() ? width : width_with_names;
    for (c_ui_label_button* const entry : std::exchange(entries, {}))
        page->remove_child(ui, *entry);
    size.y = 0;
    const auto add_entry = [&](bool is_offered, const mm_string& text, uint32_t action)
    {
        if (!is_offered)
            return;
        entries.push_back(&page->add<c_ui_label_button>(ui, {0, -size.y}, {size.x, row_height}, e_ui_anchor::top_left,
                                                        text, action, ui_color::none));
        size.y += row_height;
    };
    add_entry(available.is_on_mission, get_localized_text(e_text::mark_active_mission), map_action_mark_mission);
    add_entry(true, get_localized_text(e_text::set_waypoint), map_action_set_waypoint);
    add_entry(available.has_waypoint, get_localized_text(e_text::remove_waypoint), map_action_remove_waypoint);
    add_entry(available.has_waypoint, get_localized_text(e_text::center_waypoint), map_action_centre_waypoint);
    add_entry(available.has_active_mission, get_localized_text(e_text::center_active_mission),
              map_action_centre_mission);
    add_entry(get_difficulty_settings().map_show_players, get_localized_text(e_text::center_player),
              map_action_centre_player);
    add_entry(get_game_mode_settings().dev_goto, "Teleport Here", map_action_teleport);
    for (uint32_t i = 0; i < available.vehicles.size(); ++i)
        add_entry(true, "Take to Workbench: " + available.vehicles[i], map_action_first_covered_vehicle + i);
    page->size = background->size = size;

    // The menu hangs to the lower right of the pointer, unless it would leave the screen.
    position = {pointer.x + (pointer.x + size.x > ui.platform.aspect_ratio ? -size.x : size.x) / 2,
                pointer.y + (pointer.y - size.y < -1 ? size.y : -size.y) / 2};
    set_open(true, false);
}

// ---- The root ----

void c_ui_element_map_interface::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    const auto add_counter = [&](const char* icon, e_ui_anchor from, mm_vec2 at, float width, mm_color8 tint)
    {
        auto& counter = add_child(ui, create_text_icon(icon, "", e_circle_style::none, from, at, width));
        counter.set_colors(ui_color::dark, tint);
        counter.label->set_color(ui, ui_color::light);
        return &counter;
    };
    const auto add_dialog = [&](e_text title_id, uint32_t confirm, uint32_t cancel)
    {
        // Each message follows its title in the text table.
        return &add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog_basic>(
                                  get_localized_text(title_id), get_localized_text(title_id + 1), confirm, cancel));
    };

    constexpr float edge = 0.05f; // The interface is as wide as a 4:3 screen.
    coordinates = add_counter("map", bottom_right, {-edge, edge}, 0.56f, ui_color::light);
    tooltip = &add<c_ui_element_rounded_rectangle>(ui, {}, {0.7f, 0.085f}, centre, ui_color::dark);
    tooltip_text = &add<c_ui_element_text>(ui, {}, {0.615f, 0.085f}, centre, "", ui_look::wrapped(centre));
    tooltip_text->geometry.styles[1].color = ui_color::orange;
    tooltip->is_visible = false;
    mission_tooltip = &add_child(ui, std::make_unique<c_ui_element_mission_tooltip>());
    background = &add<c_ui_element_background>(ui, {}, ui_size::beyond_screen, centre, ui_color::backdrop, false);
    research_view = &add<c_ui_map_research_view>(ui, {0, -0.4f}, {size.x - 0.1f, size.y - 0.8f}, e_ui_anchor::top,
                                                 map_action_begin_research);
    fast_travel_view = add_dialog(e_text::fast_travel_title, map_action_fast_travel, map_action_back);
    workbench_dialog = add_dialog(e_text::take_to_workbench, map_action_take_to_workbench, map_action_back);
    clean_up = &add<c_ui_screen_part>(ui, {-0.1f, 0}, {0.6f, 0.15f}, right);
    clean_up->add<c_ui_element_point_button>(ui, {}, 0.15f, left, map_action_ask_clean_up, "activate");
    clean_up->add<c_ui_element_text>(ui, {}, {0.42f, 0.15f}, right, "Cleanup Vehicle", ui_look::plain(left));
    clean_up_dialog = &add_child(
        ui, std::make_unique<c_ui_element_confirm_cancel_dialog_basic>(
                "CLEANUP VEHICLE",
                "Are you sure you want to remove this vehicle from the world? This cannot be undone, and its "
                "price is lost. A workbench would refund it.",
                map_action_clean_up_vehicle, map_action_back));
    purchase_view = &add<c_ui_map_purchase_view>(ui, {}, {0.8f, 1}, centre);

    constexpr std::pair<const char*, e_text> looks[] = {{"map", e_text::map},      {"cold", e_text::temperature},
                                                        {"wet", e_text::rain},     {"fog", e_text::fog},
                                                        {"tsunami", e_text::wind}, {"research", e_text::research}};
    for (size_t i = 0; i < buttons.size(); ++i)
    {
        const float x = edge + 0.19f * static_cast<float>(i);
        bars[i] = &add<c_ui_element_capsule>(ui, {x, -0.19f}, {ui_size::button, 0.02f}, top_left, ui_color::orange);
        bars[i]->set_visible(ui, 0);
        buttons[i] = &add_icon_button(*this, ui, looks[i].first, looks[i].second, button_actions[i], top_left,
                                      {x, -0.05f}, e_ui_side::below);
    }
    begin_research_dialog =
        add_dialog(e_text::begin_research_title, map_action_confirm_research, map_action_cancel_research);
    begin_research_dialog->set_title(ui, get_localized_text(e_text::begin_research_title), affordable_color);
    date_display = add_counter("calendar", top_right, {-edge, -edge}, 0.47f, ui_color::light);
    date_display->set_text(ui, "01/01/2032"); // The first day of every new world.
    money_counter = add_counter("money", top_right, {-edge - 0.51f, -edge}, 0.47f, affordable_color);
    research_counter = add_counter("research", top_right, {-edge - 1.02f, -edge}, 0.33f, {244, 60, 160, 255});
    context_menu = &add<c_ui_element_map_context_menu>(ui, {}, {0.45f, 0.5f}, centre);
    set_view_mode(ui, e_map_view::none, true);
}

void c_ui_element_map_interface::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    const c_game_mode_settings& rules = get_game_mode_settings();
    money_counter->is_visible = !rules.infinite_money;
    research_counter->is_visible = buttons.back()->is_visible = !rules.unlock_all_components;
    const bool is_researching = !rules.unlock_all_components && view_mode == e_map_view::research;
    const size_t highlighted = is_researching ? bars.size() - 1 : static_cast<size_t>(overlay_mode);
    for (size_t i = 0; i < bars.size(); ++i)
    {
        bar_fades[i].is_shown = i == highlighted;
        bars[i]->set_visible(ui, bar_fades[i].advance());
    }
}

void c_ui_element_map_interface::set_view_mode(mm_ui_draw_context& ui, e_map_view mode, bool immediate)
{
    using enum e_map_view;
    view_mode = mode;
    background->set_shown(mode != none);
    for (uint32_t i = 0; immediate && i < c_ui_element_background::fade_steps; ++i)
        background->update(ui);
    clean_up->is_visible = mode == workbench && get_game_mode_settings().cleanup_vehicle;
    workbench_dialog->set_open(mode == workbench, immediate);
    clean_up_dialog->set_open(mode == confirm_clean_up, immediate);
    purchase_view->set_open(mode == purchase, immediate);
    fast_travel_view->set_open(mode == fast_travel, immediate);
    begin_research_dialog->set_open(mode == begin_research, immediate);
    research_view->set_open(mode == research, immediate);
}

void c_ui_element_map_interface::set_currency(mm_ui_draw_context& ui, int32_t money, int32_t research_points)
{
    money_counter->set_text(ui, mm_string::from_int(money, "$ %d"));
    research_counter->set_text(ui, mm_string::from_int(research_points, "%d"));
    research_view->available_research_points = static_cast<uint32_t>(std::max(research_points, 0));
}

void c_ui_element_map_interface::set_coordinates(mm_ui_draw_context& ui, const mm_vec3d& point)
{
    const auto round = [](double value)
    { return static_cast<float>(std::round(value * 10) / 10) + 0.0f; }; // No "-0.0".
    coordinates->set_text(ui, mm_string::from_float(round(point.x), "X: %10.1f") +
                                  mm_string::from_float(round(point.z), "\nY: %10.1f"));
}

std::vector<mm_ui_region> c_ui_element_map_interface::get_covered_areas(mm_vec2 root_size, float scale) const
{
    std::vector<mm_ui_region> areas;
    const auto add_area = [&](const mm_ui_element& element)
    {
        const mm_vec2 low = element.get_absolute_position() - root_size * 0.5f;
        if (element.is_visible)
            areas.push_back({low * scale, (low + element.size) * scale});
    };
    for (const c_ui_element_text_icon* const counter : {coordinates, date_display, money_counter, research_counter})
        add_area(*counter);
    for (const c_ui_element_point_button* const button : buttons)
        add_area(*button);
    return areas;
}

void c_ui_element_map_interface::set_tooltip(mm_ui_draw_context& ui, const mm_string& text, mm_vec2 point)
{
    tooltip->is_visible = tooltip_text->is_visible = !text.empty();
    tooltip_text->set_text(ui, text);
    tooltip->set_size(ui, {tooltip->size.x, tooltip_text->size.y + ui_size::gap * 2});
    tooltip->position = tooltip_text->position = place_map_tooltip(ui, point, tooltip->size);
}

void c_ui_element_map_interface::keep_clear_of(const mm_ui_region& box)
{
    for (mm_ui_element* const element : std::initializer_list<mm_ui_element*>{tooltip, mission_tooltip, context_menu})
    {
        const mm_vec2 half = element->size * 0.5f;
        if (box.overlaps({element->position - half, element->position + half}))
            element->position.x = box.min.x - ui_size::gap - half.x;
    }
    tooltip_text->position = tooltip->position;
}
