#include "ui/screens/map/mission_map.h"

#include <cmath>

#include "environment/weather/scene_weather.h"
#include "game/interaction/interaction_rules.h"
#include "game/map/map_hover.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "platform/platform.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/map_data.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/screens/map/map_debug_lines.h"
#include "ui/screens/map/ui_element_hud_marker.h"
#include "ui/screens/map/ui_element_mission_tooltip.h"
#include "ui/screens/research/ui_map_research_view.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "ui/widgets/ui_helpers.h"
#include "ui/widgets/ui_images.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
constexpr float eased_zoom_blend = 0.2f, stick_dead_zone_squared = 0.09f;
} // namespace

c_mission_map::c_mission_map(mm_platform& platform, mm_resource_manager& resources,
                             c_application_data& application_data, c_game_to_logic_queue& game_to_logic)
    : root(platform, resources, application_data),
      renderer(root),
      waypoint(application_data.map_marks.waypoint),
      active_mission(application_data.map_marks.mission),
      application_data(application_data),
      game_to_logic(game_to_logic)
{
    mm_ui_draw_context& ui = root.context;
    ui.load_atlas(platform.file_system, "graphics/ui/map/atlas_mapicons.xml");
    register_main_ui_images(platform.file_system, ui);
    waypoint_marker =
        &root.add_child(ui, std::make_unique<c_ui_element_hud_marker>(c_ui_element_hud_marker::waypoint_kind,
                                                                      get_localized_text(e_text::waypoint)));
    mission_marker = &root.add_child(ui, std::make_unique<c_ui_element_hud_marker>(0, ""));
    screen = &root.add_child(ui, std::make_unique<c_ui_element_map_interface>());
    reticle =
        &screen->add<c_ui_element_circle>(ui, {}, 0.03f, e_ui_anchor::centre, with_opacity(ui_color::pure_white, 128));
    screen->is_visible = waypoint_marker->is_visible = mission_marker->is_visible = false;
    view.show_detail_layers = view.show_line_pieces = view.show_fog = true;
}

template <class request, class... field> void c_mission_map::send(const field&... fields)
{
    send_record<request>(application_data.network->requests, fields...);
}

// ---- Opening and closing ----

void c_mission_map::set_minimised(bool is_now_minimised)
{
    if (std::exchange(minimised, is_now_minimised) != is_now_minimised)
        send<c_client_to_server_request_set_map_state>(!minimised);
    post_event(game_to_logic, c_event_game_to_logic_set_map_minimised{minimised});
    root.clear_interaction();
    screen->context_menu->close();
    screen->is_visible = !minimised;
    hover = {};
    hover_pointer.reset();
    is_dragging = false;
    if (minimised)
        return;
    waypoint_marker->is_visible = mission_marker->is_visible = false;
    is_research_stale = true;
    if (follow)
    {
        target_centre = player_position;
        zoom_blend = 1;
    }
}

void c_mission_map::toggle()
{
    set_minimised(!minimised);
}

void c_mission_map::close()
{
    set_minimised(true);
    show(e_map_view::none, true);
}

void c_mission_map::go_back()
{
    const e_map_view mode = screen->get_view_mode();
    const bool is_page = mode == e_map_view::none || mode == e_map_view::research;
    if (is_page && !screen->context_menu->is_open())
        return close();
    screen->context_menu->close();
    show(mode == e_map_view::begin_research ? e_map_view::research : e_map_view::none);
}

void c_mission_map::show_vehicle_popup(bool is_workbench_occupied)
{
    if (screen->get_view_mode() != e_map_view::none)
        return;
    screen->workbench_dialog->set_message(
        root.context,
        escape_style_tags(teleport_vehicle_name) + (teleport_vehicle_name.empty() ? "" : "\n") +
            get_localized_text(is_workbench_occupied ? e_text::workbench_occupied_question
                                                     : e_text::take_to_workbench_question),
        is_workbench_occupied ? mm_color8{255, 55, 0, 255} : ui_color::light);
    show(e_map_view::workbench);
    screen->context_menu->close();
}

void c_mission_map::apply_event(const c_event_logic_to_game& event)
{
    if (const auto* camera = event.get_if<c_event_logic_to_game_set_map_camera_transforms>())
    {
        player_position = mat4d_get_translation(camera->transform);
        player_heading = std::atan2(camera->rotation.columns[2].x, camera->rotation.columns[2].z);
    }
    else if (const auto* date = event.get_if<c_event_logic_to_game_set_time_and_date>())
        screen->date_display->set_text(root.context, format_clock_date(date->time));
    else if (const auto* hovered = event.get_if<c_event_logic_to_game_map_update_hover_data>())
    {
        shows_mission_details &= hover.kind == hovered->data.kind && hover.value_2 == hovered->data.value_2;
        hover = hovered->data;
    }
    else if (event.is<c_event_logic_to_game_toggle_map>())
    {
        if (minimised || screen->get_view_mode() == e_map_view::none)
            toggle();
        show(e_map_view::none, true);
    }
    else if (const auto* offer = event.get_if<c_event_logic_to_game_show_island_purchase_screen>())
    {
        set_minimised(false);
        screen->purchase_view->set_values(root.context, offer->price, offer->currency);
        purchase_tile = {offer->tile_x, offer->tile_z};
        show(e_map_view::purchase, true);
    }
    else if (const auto* death = event.get_if<c_event_logic_to_game_set_is_death_screen>();
             (death && death->shown) || event.is<c_event_logic_to_game_hide_map>())
        close();
    else if (const auto* content = event.get_if<c_event_logic_to_game_set_map_render_data>())
    {
        renderer.set_data(content->data);
        fog_tile_count.reset();
        if (application_data.map_marks.world_seed != content->world_seed)
        {
            application_data.select_map_marks(content->world_seed);
            is_mission_on_map = false; // another mission may have had the same id
        }
    }
    else if (const auto* labels = event.get_if<c_event_logic_to_game_set_map_label_render_data>())
    {
        if (labels->data)
            renderer.add_custom_labels(*labels->data);
    }
    else if (const auto* removal = event.get_if<c_event_logic_to_game_remove_map_label_render_data>())
        renderer.remove_custom_labels(removal->label_id);
    else if (event.is<c_event_logic_to_game_refresh_research_ui>())
        is_research_stale = true;
}

// ---- The frame ----

void c_mission_map::update(c_scene& scene, uint32_t now_ms)
{
    const mm_ring_queue<uint32_t> actions = std::move(root.context.actions);
    for (const uint32_t action : actions)
        handle_action(action);
    follow_active_mission(scene);
    if (!minimised)
    {
        if (const std::optional<uint32_t> popup = std::exchange(scene.map_data->pending_vehicle_popup, {}))
            show_vehicle_popup(*popup != 0);
        c_map_camera& camera = view.camera;
        camera.aspect = root.context.platform.aspect_ratio;
        camera.height += (target_view_height - camera.height) * zoom_blend;
        camera.centre += (target_centre - camera.centre) * double{zoom_blend};
        view.pixel_height = static_cast<float>(root.context.platform.window_height);
        const float scale = view.pixel_height / root.size.y;
        view.covered_areas = screen->get_covered_areas(root.size, scale);
        if (notices)
            view.covered_areas.push_back({notices->min * scale, notices->max * scale});
        ++view.counter;
        if (screen->get_view_mode() == e_map_view::none) // also while the pointer rests, since the map moves
            screen->set_coordinates(root.context, camera.to_world(coordinate_point));
        if (hover_pointer) // also while it rests, since icons move and vanish
        {
            const std::optional<mm_vec3d> place = find_place_of_edge_marker(view, *hover_pointer);
            post_event(game_to_logic,
                       c_event_game_to_logic_map_hover{place ? camera.to_screen(*place) : *hover_pointer,
                                                       camera.get_view_projection(), waypoint.value_or(mm_vec3d{}),
                                                       waypoint.has_value(), place.has_value()});
        }

        collect_map_markers(scene, view);
        if (get_difficulty_settings().map_show_players)
            view.markers.push_back(
                {player_position, nullptr, ui_color::light, c_map_marker::e_style::heading, 0.8f, player_heading});
        if (waypoint)
            view.markers.push_back({*waypoint, "waypoint", ui_color::light, c_map_marker::e_style::clamped});
        if (debug_flags & debug_flag_path_nodes)
            add_path_graph_lines(scene, view);
        if (debug_flags & debug_flag_path_finding && waypoint)
            add_route_lines(scene, *waypoint, view);
        screen->set_currency(root.context, scene.game_data->currency, scene.game_data->research_points);
        read_research(scene);
        read_fog(scene);
        read_weather(scene);
        show_hover_tooltip(scene);
        if (notices)
            screen->keep_clear_of(*notices);
        reticle->is_visible = is_gamepad_active && !is_modal();
    }
    root.update(now_ms);
}

void c_mission_map::read_research(const c_scene& scene)
{
    const c_vehicle_component_definition_library& library = *scene.tech_tree;
    c_ui_map_research_view& research = *screen->research_view;
    if (!std::exchange(is_research_populated, true))
        research.populate(root.context, library);
    if (std::exchange(is_research_stale, false))
        research.refresh(root.context);
    if (library.local_active_research.empty())
        return research.set_active_research(root.context, nullptr, 0);
    const c_active_research& active = library.local_active_research[0];
    research.set_active_research(
        root.context,
        library.find_research_node(active.type, static_cast<uint32_t>(active.tech_id), active.component_name),
        active.ticks);
}

void c_mission_map::read_fog(const c_scene& scene)
{
    constexpr uint32_t side = c_map_renderer::fog_size;
    const auto& revealed = scene.tiles->revealed_tiles;
    if (std::exchange(fog_tile_count, revealed.count()) == revealed.count())
        return;
    std::vector<mm_color8> texels(side * side, {52, 60, 66, 255});
    revealed.for_each(
        [&](const mm_vec2i& tile, bool)
        {
            texels[static_cast<uint32_t>(tile.y - min_tile_index) * side +
                   static_cast<uint32_t>(tile.x - min_tile_index)]
                .a = 0;
        });
    renderer.set_fog(texels);
}

// Samples the weather over the view.
void c_mission_map::read_weather(const c_scene& scene)
{
    constexpr uint32_t side = c_map_renderer::overlay_size;
    view.show_overlay = screen->overlay_mode != e_map_overlay::none;
    if (!view.show_overlay)
        return;
    const auto to_byte = [](float value) { return static_cast<uint8_t>(std::clamp(value, 0.0f, 1.0f) * 255); };
    const auto to_screen = [](uint32_t texel) { return (static_cast<float>(texel) + 0.5f) * 2 / side - 1; };
    std::vector<mm_color8> texels(side * side);
    for (uint32_t i = 0; i < texels.size(); ++i)
    {
        const mm_vec3d point = view.camera.to_world({to_screen(i % side), to_screen(i / side)});
        const c_weather_sample weather = scene.weather->sample(point);
        if (screen->overlay_mode == e_map_overlay::temperature)
            texels[i] = {to_byte(weather.temp), 70, to_byte(1 - weather.temp), 130};
        else if (screen->overlay_mode == e_map_overlay::rain)
            texels[i] = {20, 50, 220, to_byte(0.7f * weather.rain)};
        else if (screen->overlay_mode == e_map_overlay::fog)
            texels[i] = {235, 235, 235, to_byte(0.7f * weather.fog)};
        else
            texels[i] = {244, 226, 60, to_byte(0.7f * weather.wind)};
    }
    renderer.set_overlay(texels, view.camera);
}

mm_string c_mission_map::describe_mission(const c_scene& scene) const
{
    mm_string details = mm_string::from_float(static_cast<float>(hover.position.x), "X: %.0f") +
                        mm_string::from_float(static_cast<float>(hover.position.z), "  Y: %.0f");
    const auto& objects = scene.map_data->map_objects;
    const auto mission = std::ranges::find_if(
        objects, [this](const c_map_object& object)
        { return object.map_object_id == static_cast<uint32_t>(hover.value_2) && object.radius > 0; });
    if (mission != objects.end())
        details += "\n" + get_localized_text_arg(e_text::radius_of, format_distance(mission->radius));
    return details;
}

// True if the player could take the vehicle under the pointer to its workbench, unless the rules forbid it.
bool c_mission_map::has_right_to_hovered_vehicle() const
{
    return hover.kind == map_hover_vehicle && !hover.flag_1 && hover.flag_2 &&
           is_local_player_authorized(*application_data.network);
}

bool c_mission_map::can_take_covered_vehicles() const
{
    return !hover.covered_vehicles.empty() && get_difficulty_settings().teleport_vehicle &&
           is_local_player_authorized(*application_data.network);
}

void c_mission_map::show_hover_tooltip(const c_scene& scene)
{
    mm_string title = hover.title, text = hover.text;
    const c_difficulty_settings& rules = get_difficulty_settings();
    if (hover.kind == map_hover_vehicle || hover.kind == map_hover_player) // players chose the names
    {
        title = escape_style_tags(title + (text.empty() ? "" : "\n") + text);
        text = "";
    }
    if (hover.kind == map_hover_fast_travel)
    {
        title = get_localized_text(e_text::fast_travel_title);
        text = rules.fast_travel ? text : mm_string("The rules of this world forbid it.");
    }
    else if (has_right_to_hovered_vehicle())
        text = rules.teleport_vehicle ? get_localized_text(e_text::take_to_workbench)
                                      : mm_string("The rules of this world forbid taking it to its workbench.");
    else if (hover.kind == map_hover_waypoint)
        title = get_localized_text(e_text::waypoint);
    else if (hover.kind == map_hover_for_sale)
    {
        title = get_localized_text(e_text::purchase_property_title);
        text = mm_string::from_int(hover.value, "$ %d") + "\nGo there and use the sign to buy it.";
    }
    if (!is_gamepad_active && (hover.covered_mission || can_take_covered_vehicles()))
        text += mm_string(text.empty() ? "" : "\n") + "Right-click for the other icons here";
    const mm_vec2 on_screen = get_point_in_sight(view, hover.position),
                  point = {on_screen.x * view.camera.aspect, on_screen.y};
    const bool is_hidden = is_modal() || is_on_mission();
    screen->set_tooltip(root.context,
                        is_hidden ? mm_string() : title + (title.empty() || text.empty() ? "" : "\n<1>") + text, point);
    screen->mission_tooltip->is_visible = false;
    const mm_vec3d way = hover.position - player_position; // marks are high above the ground
    const bool can_mark = rules.show_3d_waypoints && !is_gamepad_active;
    const mm_string details =
        shows_mission_details ? describe_mission(scene) : get_localized_text(e_text::click_for_more_details);
    const mm_string way_hint = "\nRight-click for: " + get_localized_text(e_text::mark_active_mission);
    if (is_on_mission() && !is_modal())
        screen->mission_tooltip->show(root.context, hover.title, hover.text,
                                      static_cast<float>(std::hypot(way.x, way.z)), point,
                                      details + (can_mark ? way_hint : mm_string()));
}

void c_mission_map::place_hud_markers(const mm_camera& world_camera, uint64_t now_ns)
{
    const float seconds = static_cast<float>(now_ns - std::exchange(markers_placed_ns, now_ns)) / 1e9f;
    const bool is_shown = minimised && get_difficulty_settings().show_3d_waypoints;
    waypoint_marker->is_visible = is_shown && waypoint;
    if (waypoint_marker->is_visible)
        waypoint_marker->place(root.context, *waypoint, world_camera, seconds);
    mission_marker->is_visible = is_shown && is_mission_on_map;
    if (mission_marker->is_visible)
        mission_marker->place(root.context, mission_position, world_camera, seconds);
}

// ---- The active mission ----

bool c_mission_map::is_on_mission() const
{
    return hover.kind == map_hover_object && hover.flag_1;
}

// Marking the active mission again ends the marking.
void c_mission_map::mark_mission()
{
    if (active_mission == context_menu_mission)
        active_mission.reset();
    else
        active_mission = context_menu_mission;
}

void c_mission_map::follow_active_mission(const c_scene& scene)
{
    const auto& objects = scene.map_data->map_objects;
    const auto found =
        std::find_if(objects.begin(), objects.end(),
                     [this](const c_map_object& object) { return active_mission == object.map_object_id; });
    const bool was_on_map = std::exchange(is_mission_on_map, found != objects.end());
    if (is_mission_on_map)
    {
        mission_position = get_map_object_position(scene, *found);
        // A place on the map has no height of its own, so its marker is as high as the player.
        if (mission_position == found->position)
            mission_position.y = min(mission_position.y, max(player_position.y, 0.0));
        mission_marker->configure(root.context, found->marker_type, found->label);
    }
    else if (was_on_map) // The script has removed it.
        active_mission.reset();
}

void c_mission_map::render()
{
    if (!minimised)
        renderer.render(view, sea_color);
    root.render();
}

// ---- Actions ----

void c_mission_map::handle_action(uint32_t action)
{
    const c_research_node* const research = screen->research_view->get_selected();
    screen->context_menu->close();
    if (const uint32_t index = action - map_action_first_covered_vehicle; index < context_menu_vehicles.size())
    {
        teleport_vehicle_id = context_menu_vehicles[index].id;
        teleport_vehicle_name = context_menu_vehicles[index].name;
        return handle_action(map_action_vehicle_pressed);
    }
    switch (action)
    {
    case map_action_back:
        if (screen->get_view_mode() == e_map_view::none)
            screen->overlay_mode = e_map_overlay::none;
        break;
    case map_action_temperature:
    case map_action_rain:
    case map_action_fog:
    case map_action_wind:
        screen->overlay_mode = static_cast<e_map_overlay>(action - map_action_temperature + 1);
        break;
    case map_action_set_waypoint:
        waypoint = context_menu_position;
        break;
    case map_action_remove_waypoint:
        waypoint.reset();
        break;
    case map_action_centre_waypoint:
    case map_action_centre_player:
        follow = action == map_action_centre_player;
        target_centre = follow ? player_position : waypoint.value_or(target_centre);
        zoom_blend = 1;
        break;
    case map_action_centre_mission:
        follow = false;
        target_centre = mission_position;
        zoom_blend = 1;
        break;
    case map_action_mark_mission:
        mark_mission();
        break;
    case map_action_teleport:
        send<c_client_to_server_request_fast_travel>(context_menu_position, /*snap_pending*/ true);
        break;
    case map_action_fast_travel:
        send<c_client_to_server_request_fast_travel>(fast_travel_target, false);
        break;
    case map_action_purchase:
        send<c_client_to_server_request_purchase_island>(purchase_tile.x, purchase_tile.y, false);
        break;
    case map_action_vehicle_pressed:
        send<c_client_to_server_request_map_vehicle_pressed>(teleport_vehicle_id);
        break;
    case map_action_ask_clean_up:
        screen->clean_up_dialog->set_subject(root.context, get_short_name(teleport_vehicle_name));
        return show(e_map_view::confirm_clean_up);
    case map_action_take_to_workbench:
    case map_action_clean_up_vehicle:
        send<c_client_to_server_request_teleport_vehicle>(teleport_vehicle_id, action == map_action_clean_up_vehicle);
        break;
    case map_action_begin_research:
        if (!research)
            return;
        screen->begin_research_dialog->set_message(
            root.context, get_localized_text_arg(e_text::begin_research_question, research->name), ui_color::light);
        return show(e_map_view::begin_research);
    case map_action_confirm_research:
        if (research)
            send<c_client_to_server_request_begin_research>(static_cast<uint32_t>(research->type), research->tech_id,
                                                            research->component_name);
        [[fallthrough]];
    case map_action_research:
    case map_action_cancel_research:
        return show(e_map_view::research);
    }
    show(e_map_view::none);
}

// ---- Input ----

bool c_mission_map::is_modal() const
{
    return screen->get_view_mode() != e_map_view::none || screen->context_menu->is_open();
}

void c_mission_map::pan(mm_vec2 meters)
{
    const mm_vec3d way = {meters.x, 0, meters.y};
    view.camera.centre += way;
    target_centre += way;
    follow &= meters == mm_vec2{};
}

void c_mission_map::open_context_menu(mm_vec2 point)
{
    context_menu_mission = hover.covered_mission.value_or(static_cast<uint32_t>(hover.value_2));
    context_menu_vehicles = can_take_covered_vehicles() ? hover.covered_vehicles : std::vector<c_map_covered_vehicle>();
    constexpr uint32_t max_name_length = 32; // which the menu has space for
    std::vector<mm_string> names;
    for (const c_map_covered_vehicle& vehicle : context_menu_vehicles)
        names.push_back(vehicle.name.empty() ? "Vehicle" : get_short_name(vehicle.name, max_name_length));
    screen->context_menu->open(
        root.context,
        {waypoint.has_value(), is_mission_on_map, is_on_mission() || hover.covered_mission, std::move(names)},
        {point.x * view.camera.aspect, point.y});
    root.context.preferred_hover = screen->context_menu->entries.front()->button;
    context_menu_position = view.camera.to_world(point);
}

void c_mission_map::activate_hover()
{
    screen->context_menu->close();
    if (screen->get_view_mode() != e_map_view::none)
        return;
    shows_mission_details = is_on_mission() && !shows_mission_details;
    if (hover.kind == map_hover_fast_travel && get_difficulty_settings().fast_travel)
    {
        fast_travel_target = hover.position;
        show(e_map_view::fast_travel);
    }
    else if (has_right_to_hovered_vehicle() && get_difficulty_settings().teleport_vehicle)
    {
        teleport_vehicle_id = static_cast<uint32_t>(hover.value_2);
        teleport_vehicle_name = hover.text;
        root.context.post_action(map_action_vehicle_pressed);
    }
}

bool c_mission_map::handle_mouse_move(mm_vec2 pointer, mm_vec2 moved, int32_t wheel_steps)
{
    is_gamepad_active = false;
    if (minimised)
        return false;
    const mm_vec2 point = {pointer.x, -pointer.y};
    coordinate_point = point;
    const bool is_taken = root.handle_mouse_move(pointer, moved, wheel_steps);
    if (!is_taken || is_modal())
        hover_pointer = point;
    if (is_taken || screen->get_view_mode() != e_map_view::none)
        return true;
    const c_map_camera& camera = view.camera;
    if (is_dragging)
        pan(mm_vec2{-moved.x * camera.aspect, moved.y} * (camera.height / 2));
    if (wheel_steps != 0)
    {
        // The point under the pointer stays there.
        const float height = std::clamp(target_view_height * std::pow(0.9f, static_cast<float>(wheel_steps)),
                                        min_view_height, max_view_height);
        const float shift = (std::exchange(target_view_height, height) - height) / 2;
        target_centre += mm_vec3d{point.x * camera.aspect * shift, 0, point.y * shift};
        zoom_blend = eased_zoom_blend;
    }
    return true;
}

bool c_mission_map::handle_mouse_button(mm_vec2 pointer, int32_t button, int32_t action)
{
    constexpr int32_t right_button = 1;
    if (minimised)
        return false;
    const bool is_taken = root.handle_mouse_button(pointer, button, action);
    is_dragging = !is_taken && button == 0 && action == press_action;
    if (is_taken || action == press_action || !root.context.actions.empty())
        return true;
    if (button == right_button && screen->get_view_mode() == e_map_view::none)
        open_context_menu({pointer.x, -pointer.y});
    else
        activate_hover();
    return true;
}

bool c_mission_map::handle_gamepad_axes(mm_vec2 left_stick, mm_vec2 right_stick)
{
    if (minimised)
        return false;
    if (is_modal())
        return root.handle_gamepad_axes(left_stick);
    if (std::exchange(root.context.is_navigating, false)) // The sticks and buttons act on the map again.
        root.context.set_hover(nullptr);
    if (vec2_length_squared(left_stick) > stick_dead_zone_squared)
    {
        is_gamepad_active = true;
        pan(mm_vec2{left_stick.x, -left_stick.y} * (0.025f * target_view_height));
    }
    if (vec2_length_squared(right_stick) > stick_dead_zone_squared)
    {
        is_gamepad_active = true;
        target_view_height = std::clamp(target_view_height * (1 + 0.05f * std::clamp(right_stick.y, -1.0f, 1.0f)),
                                        min_view_height, max_view_height);
        zoom_blend = eased_zoom_blend;
    }
    if (is_gamepad_active)
        hover_pointer = coordinate_point = {};
    return true;
}

bool c_mission_map::handle_gamepad_buttons(int32_t pad, int32_t button, int32_t action)
{
    is_gamepad_active = true;
    if (minimised)
        return false;
    uint32_t flags = 0;
    for (uint32_t i = action_ui_select; i <= action_ui_tab_right; ++i)
        if (const mm_input_action& binding = get_input_action_table().actions[i];
            binding.pad == pad && binding.pad_button == button)
            flags |= 1 << (i - action_ui_select); // e_ui_gamepad_flag
    const uint32_t pressed = action == press_action ? flags : 0;

    if (pressed & (ui_gamepad_tab_left | ui_gamepad_tab_right))
    {
        const uint32_t count = get_game_mode_settings().unlock_all_components ? 5 : 6; // The last is research.
        const bool is_research = screen->get_view_mode() == e_map_view::research;
        const uint32_t shown = is_research ? count - 1 : static_cast<uint32_t>(screen->overlay_mode);
        if (is_research)
            show(e_map_view::none);
        const uint32_t step = pressed & ui_gamepad_tab_left ? count - 1 : 1;
        root.context.post_action(c_ui_element_map_interface::button_actions[(shown + step) % count]);
    }
    else if (is_modal())
    {
        if (!(pressed & ui_gamepad_back))
            return root.handle_gamepad_buttons(flags, pad, button, action);
        show(e_map_view::none, true);
        screen->context_menu->close();
    }
    else if (pressed & ui_gamepad_select)
        activate_hover();
    else if (pressed & ui_gamepad_context)
        open_context_menu({});
    else if (pressed & ui_gamepad_back)
        close();
    else
        return false;
    return true;
}
