#include "editor/vehicle/view/vehicle_editor_view.h"

c_vehicle_editor_view::c_vehicle_editor_view(const c_vehicle_editor_services& services) : services(services) {}

c_vehicle_editor_view::~c_vehicle_editor_view() = default;

void c_vehicle_editor_view::enter() {}

void c_vehicle_editor_view::update() {}

void c_vehicle_editor_view::on_mouse_move(mm_vec2 position, mm_vec2 moved) {}

bool c_vehicle_editor_view::on_mouse_button(int32_t button, int32_t action)
{
    return false;
}

void c_vehicle_editor_view::render(c_renderer& renderer, const mm_resource_target* output) {}
