// Everything that is laid over the open map: overlay buttons, counters, the context menu, the tooltip and the views.
#pragma once

#include "ui/screens/screen_parts.h"

class c_ui_element_mission_tooltip;
class c_ui_element_text_icon;
class c_ui_map_research_view;

// Action ids of the map's own interface root.
enum e_map_action : uint32_t
{
    map_action_back = 1, // Closes the open view, or else the weather overlay.
    map_action_research = 3,
    map_action_set_waypoint = 7,
    map_action_remove_waypoint = 8,
    map_action_centre_waypoint = 9,
    map_action_centre_player = 10,
    map_action_centre_mission = 11,
    map_action_mark_mission = 12,
    map_action_teleport = 13,
    map_action_fast_travel = 14,
    map_action_take_to_workbench = 15,
    map_action_purchase = 16,
    map_action_cancel_purchase = 17,
    map_action_begin_research = 21,
    map_action_cancel_research = 22,
    map_action_confirm_research = 23,
    map_action_clean_up_vehicle = 24,
    map_action_vehicle_pressed = 27,
    map_action_temperature = 28, // These four are in the order of e_map_overlay.
    map_action_rain = 29,
    map_action_fog = 30,
    map_action_wind = 31,
    map_action_ask_clean_up = 32,
    map_action_first_covered_vehicle = 33 // and one more for each of the others in the context menu
};

enum class e_map_overlay : uint32_t
{
    none,
    temperature,
    rain,
    fog,
    wind
};

enum class e_map_view : uint32_t
{
    none = 0,
    fast_travel = 2,
    purchase = 3,
    workbench = 4,
    research = 8,
    begin_research = 9,
    confirm_clean_up = 10
};

class c_ui_map_purchase_view final : public c_ui_screen_view
{
public:
    using c_ui_screen_view::c_ui_screen_view;
    void set_values(mm_ui_draw_context& ui, int32_t cost, int32_t money);
    void init(mm_ui_draw_context& ui) override;

    bool can_confirm = false;
    c_ui_element_text_icon *bank_value = nullptr, *cost_value = nullptr, *total_value = nullptr;
    c_ui_element_point_button *confirm_button = nullptr, *cancel_button = nullptr;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t opacity) override;

    c_ui_element_text *total_label = nullptr, *prompt = nullptr;
};

class c_ui_element_map_context_menu final : public c_ui_screen_view
{
public:
    // What the entries that aren't always there act on.
    struct targets
    {
        bool has_waypoint = false;
        bool has_active_mission = false;
        bool is_on_mission = false;      // A mission is under the pointer.
        std::vector<mm_string> vehicles; // Names of those that another icon covers.
    };

    using c_ui_screen_view::c_ui_screen_view;
    // The pointer is in interface units from the screen's center.
    void open(mm_ui_draw_context& ui, const targets& available, mm_vec2 pointer);
    void close() { set_open(false, false); }
    void init(mm_ui_draw_context& ui) override;

    std::vector<c_ui_label_button*> entries;

private:
    c_ui_element_rectangle* background = nullptr;
};

class c_ui_element_map_interface final : public c_ui_element_composite_ext
{
public:
    static constexpr e_map_action button_actions[] = {map_action_back, map_action_temperature, map_action_rain,
                                                      map_action_fog,  map_action_wind,        map_action_research};

    c_ui_element_map_interface() : c_ui_element_composite_ext({}, {8.0f / 3, 2}, e_ui_anchor::centre) {}

    e_map_view get_view_mode() const { return view_mode; }
    void set_view_mode(mm_ui_draw_context& ui, e_map_view mode, bool immediate);
    void set_currency(mm_ui_draw_context& ui, int32_t money, int32_t research_points);
    void set_coordinates(mm_ui_draw_context& ui, const mm_vec3d& position);
    void set_tooltip(mm_ui_draw_context& ui, const mm_string& text, mm_vec2 point); // An empty text hides it.
    // Moves the tooltips and the context menu to the left of a box that is drawn over the map.
    void keep_clear_of(const mm_ui_region& box);
    // Returns the visible buttons and counters. `scale` is in pixels per interface unit.
    std::vector<mm_ui_region> get_covered_areas(mm_vec2 root_size, float scale) const;

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    e_map_overlay overlay_mode = e_map_overlay::none;
    std::array<c_ui_element_point_button*, std::size(button_actions)> buttons = {};
    c_ui_element_text_icon *money_counter = nullptr, *research_counter = nullptr, *date_display = nullptr;
    c_ui_map_research_view* research_view = nullptr;
    c_ui_map_purchase_view* purchase_view = nullptr;
    c_ui_element_confirm_cancel_dialog_basic *fast_travel_view = nullptr, *workbench_dialog = nullptr,
                                             *begin_research_dialog = nullptr, *clean_up_dialog = nullptr;
    c_ui_element_map_context_menu* context_menu = nullptr;
    c_ui_element_text* tooltip_text = nullptr;
    c_ui_element_mission_tooltip* mission_tooltip = nullptr;

private:
    e_map_view view_mode = e_map_view::none;
    std::array<c_ui_element_capsule*, std::size(button_actions)> bars = {};
    std::array<c_ui_fade, std::size(button_actions)> bar_fades = {};
    c_ui_element_text_icon* coordinates = nullptr;
    c_ui_element_background* background = nullptr;
    c_ui_screen_part* clean_up = nullptr;
    c_ui_element_rounded_rectangle* tooltip = nullptr;
};
