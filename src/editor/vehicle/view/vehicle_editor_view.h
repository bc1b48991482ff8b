// Draws the vehicle under edit with its gizmos, markers and labels. The game state creates it in its first `enter`.
#pragma once

#include "editor/vehicle/editor_services.h"
#include "foundation/math/vector.h"

class c_renderer;
class mm_resource_target;

class c_vehicle_editor_view
{
public:
    explicit c_vehicle_editor_view(const c_vehicle_editor_services& services);
    ~c_vehicle_editor_view(); // Releases the graphics resources.

    void enter();
    void update(); // Called every tick, after the editor's own update.

    // Positions run from -1 to 1, with y downwards. A gizmo receives each move after the camera has.
    void on_mouse_move(mm_vec2 position, mm_vec2 moved);
    // Called for buttons that no panel took. Returning true keeps the event from the tools.
    bool on_mouse_button(int32_t button, int32_t action);

    void render(c_renderer& renderer, const mm_resource_target* output); // Everything below the interface.

private:
    const c_vehicle_editor_services services;
};
