// The map screen. It has its own interface root, and turns input into requests to the server.
//
// Main thread only. `update` and the input handlers read the world, so their caller holds the world lock.
#pragma once

#include <optional>

#include "render/base/ui/ui.h"
#include "scene/events/logic_to_game_events.h"
#include "ui/screens/map/map_renderer.h"
#include "ui/screens/map/ui_element_map_interface.h"

class c_ui_element_hud_marker;
class mm_platform;

class c_mission_map
{
public:
    static constexpr float min_view_height = 100, max_view_height = 100000; // meters
    static constexpr mm_color8 sea_color = {40, 100, 110, 255};

    c_mission_map(mm_platform& platform, mm_resource_manager& resources, c_application_data& application_data,
                  c_game_to_logic_queue& game_to_logic);

    bool is_minimised() const { return minimised; }
    void toggle();
    void close();
    void go_back(); // Closes the context menu or dialog that is open, otherwise the map.
    void apply_event(const c_event_logic_to_game& event); // Ignores events that don't concern the map.
    void show_vehicle_popup(bool is_workbench_occupied);

    // Call once per frame while the map is open or has an active mission: carries out the queued actions, reads the
    // scene and moves the camera.
    void update(c_scene& scene, uint32_t now_ms);
    // Call each frame while the world is shown.
    void place_hud_markers(const mm_camera& world_camera, uint64_t now_ns);
    void render(); // The map if it is open, then the interface.
    // Clears the bound target to the color and draws the islands, as a vehicle's monitor shows them.
    void draw_map_to_video_surface(const c_map_view_settings& surface, mm_color8 color)
    {
        renderer.render(surface, color);
    }

    // These return true if the map consumed the event. Pointers and sticks have y downwards.
    bool handle_mouse_move(mm_vec2 pointer, mm_vec2 moved, int32_t wheel_steps);
    bool handle_mouse_button(mm_vec2 pointer, int32_t button, int32_t action);
    bool handle_gamepad_axes(mm_vec2 left_stick, mm_vec2 right_stick);
    bool handle_gamepad_buttons(int32_t pad, int32_t button, int32_t action);

    mm_ui root;
    c_map_renderer renderer;
    c_ui_element_map_interface* screen = nullptr;
    c_map_view_settings view;
    mm_vec3d target_centre;
    float target_view_height = 1000;
    std::optional<mm_vec3d>& waypoint; // Both are in the application data, which outlives the session.
    std::optional<uint32_t>& active_mission;
    uint32_t debug_flags = 0; // See map_debug_lines.h.
    c_map_hover_data hover;
    // What the notifications cover, in interface units from the middle. Set by the owner.
    std::optional<mm_ui_region> notices;

private:
    template <class request, class... field> void send(const field&... fields);
    void set_minimised(bool is_now_minimised);
    void show(e_map_view mode, bool immediate = false) { screen->set_view_mode(root.context, mode, immediate); }
    bool is_modal() const;
    void pan(mm_vec2 meters);
    void open_context_menu(mm_vec2 point);
    void mark_mission();
    void follow_active_mission(const c_scene& scene);
    bool is_on_mission() const;
    bool has_right_to_hovered_vehicle() const;
    bool can_take_covered_vehicles() const;
    void activate_hover();
    void handle_action(uint32_t action);
    void read_research(const c_scene& scene);
    void read_fog(const c_scene& scene);
    void read_weather(const c_scene& scene);
    void show_hover_tooltip(const c_scene& scene);
    mm_string describe_mission(const c_scene& scene) const; // what a click on it adds to the tooltip

    c_application_data& application_data;
    c_game_to_logic_queue& game_to_logic;
    c_ui_element_hud_marker *waypoint_marker = nullptr, *mission_marker = nullptr;
    c_ui_element_circle* reticle = nullptr;
    bool minimised = true;
    bool follow = true;       // Opening centers the player, until the map is panned.
    bool is_dragging = false; // The left button went down over the map.
    bool is_gamepad_active = false;
    bool is_research_populated = false, is_research_stale = false;
    float zoom_blend = 1;                   // The part of the way to the targets that the camera covers per frame.
    std::optional<uint32_t> fog_tile_count; // Revealed tiles when the fog was built.
    std::optional<mm_vec2> hover_pointer;   // Where it was last over the map or a dialog.
    mm_vec2 coordinate_point;               // On the screen; the map shows the coordinates of the place there.
    mm_vec3d player_position, context_menu_position, fast_travel_target, mission_position;
    uint32_t context_menu_mission = 0; // The map object under the opened context menu.
    std::vector<c_map_covered_vehicle> context_menu_vehicles;
    bool shows_mission_details = false; // Of the mission under the pointer.
    bool is_mission_on_map = false;     // The active one, which scripts send some time after the player has joined.
    float player_heading = 0;
    mm_vec2i purchase_tile;
    uint32_t teleport_vehicle_id = 0;
    mm_string teleport_vehicle_name;
    uint64_t markers_placed_ns = 0;
};
