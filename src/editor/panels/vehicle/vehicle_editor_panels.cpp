#include "editor/panels/vehicle/vehicle_editor_panels.h"

c_vehicle_editor_panels::c_vehicle_editor_panels(const c_vehicle_editor_services& services) : services(services) {}

c_vehicle_editor_panels::~c_vehicle_editor_panels() = default;

void c_vehicle_editor_panels::enter() {}

void c_vehicle_editor_panels::update() {}

bool c_vehicle_editor_panels::handle_action(uint32_t action)
{
    return false;
}

bool c_vehicle_editor_panels::on_key(int32_t key, int32_t action)
{
    return false;
}

void c_vehicle_editor_panels::on_mouse_move(mm_vec2 position, mm_vec2 moved) {}

void c_vehicle_editor_panels::on_mouse_button(int32_t button, int32_t action) {}

bool c_vehicle_editor_panels::is_pointer_blocked() const
{
    return false;
}
