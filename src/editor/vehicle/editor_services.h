// What the vehicle editor's panels and view are built from. All of it outlives them.
#pragma once

class c_application_data;
class c_microprocessor_editor;
class c_render_resource_set;
class c_resource_manager_deferred;
class c_scene;
class c_vehicle_editor;
class mm_platform;
class mm_resource_manager;
class mm_ui;

struct c_vehicle_editor_services
{
    c_vehicle_editor& editor;
    c_microprocessor_editor& microcontroller; // Open while the editor's tool is e_editor_tool::microcontroller.
    mm_ui& ui;                                // context.actions is the queue of panel actions.
    c_scene& scene;
    mm_platform& platform;
    c_application_data& application_data;
    mm_resource_manager& resource_manager;
    c_resource_manager_deferred& deferred_resources;
    const c_render_resource_set& render_resources;
};
