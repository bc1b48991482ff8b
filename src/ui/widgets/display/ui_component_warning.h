// The warning icon over a vehicle component that lacks an input, with a tooltip that names it.
#pragma once

#include "foundation/math/vector.h"

#include <span>

enum class e_ui_side : uint32_t;
class c_scene_vehicle_component_base;
class c_ui_element_capsule_tooltip;
class c_ui_element_icon;
class c_ui_element_text;
class mm_camera;
class mm_ui_element_composite;
struct mm_ui_draw_context;

inline constexpr mm_color8 warning_yellow = {255, 235, 0, 255}, warning_black = {0, 0, 0, 255};

// An editor keeps one per component. The elements are created on first use and owned by the container.
class c_ui_component_warning
{
public:
    // Shows or hides the icon. The container must cover the screen; `position` is the component's world position. The
    // icon is beside that if it would cover one of the points to keep free, which are places on the screen.
    // `tooltip_side` is relative to the icon.
    void update_warning_icon(mm_ui_draw_context& ui, mm_ui_element_composite& container,
                             const c_scene_vehicle_component_base& component, const mm_vec3d& position,
                             const mm_camera& camera, bool is_hovered, bool show, e_ui_side tooltip_side,
                             std::span<const mm_vec2> kept_free);

    // Fetches the component's error text. The tooltip is only created once there is an icon and a message.
    void update_error_tooltip(mm_ui_draw_context& ui, const c_scene_vehicle_component_base& component);

    // Returns whether the icon is visible at this position, which runs from -1 to 1 with y downwards.
    bool is_icon_at(const mm_ui_draw_context& ui, mm_vec2 pointer) const;

    void remove(mm_ui_draw_context& ui); // Call if the component is deleted before the container.

private:
    c_ui_element_icon* warning_icon = nullptr;
    c_ui_element_capsule_tooltip* error_tooltip = nullptr;
    c_ui_element_text* error_text = nullptr;
};
