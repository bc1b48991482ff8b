// The sign over a vehicle's component that lacks an input, with a bubble that says which.
#pragma once

#include "foundation/math/vector.h"

class c_scene_vehicle_component_base;
class c_ui_element_capsule_tooltip;
class c_ui_element_icon;
class c_ui_element_text;
class mm_camera;
class mm_ui_element_composite;
struct mm_ui_draw_context;

// An editor keeps one for each component. Its elements are made when they're first needed, and belong to the container.
class c_ui_component_warning
{
public:
    // The container covers the screen. The position is the component's, in the world.
    void update_warning_icon(mm_ui_draw_context& ui, mm_ui_element_composite& container,
                             const c_scene_vehicle_component_base& component, const mm_vec3d& position,
                             const mm_camera& camera, bool is_hovered, bool show);

    // Asks the component what is wrong with it. One that has no icon yet, or never had anything to say, gets no bubble.
    void update_error_tooltip(mm_ui_draw_context& ui, const c_scene_vehicle_component_base& component);

    void remove(mm_ui_draw_context& ui); // when the component goes before the container does

private:
    c_ui_element_icon* warning_icon = nullptr;
    c_ui_element_capsule_tooltip* error_tooltip = nullptr;
    c_ui_element_text* error_text = nullptr;
};
