// The modes and interface actions of the addon editor.
#pragma once

#include <cstdint>

enum class e_mission_editor_mode : uint32_t
{
    overview = 0, // the addon's locations
    load = 1,
    save = 2,
    confirm_overwrite = 3,
    confirm_delete_addon = 4,
    confirm_discard = 5,
    save_name = 6,
    confirm_delete_location = 7,
    loading = 8,
    location_settings = 9,
    upload_failed = 11,
    upload_update_failed = 12,
    upload_complete = 13,
    upload_update_complete = 14,
    uploading = 15,
    upload_errors = 16,
    confirm_test = 17,
    test_errors = 18,
    choose_vehicle = 19,
    message = 20,
    delete_component = 22, // never stays current
    pick_parent = 25,
    browse = 26, // a location
    component = 27,
    place = 28,
    script = 30,
    link_nodes = 31
};

enum e_mission_editor_action : uint32_t
{
    mission_action_back = 1,
    mission_action_leave,
    mission_action_confirm_leave,
    mission_action_new_addon,
    mission_action_open_load,
    mission_action_load,
    mission_action_open_save,
    mission_action_open_save_name,
    mission_action_save_as,
    mission_action_pick_file,
    mission_action_overwrite,
    mission_action_request_delete_addon,
    mission_action_delete_addon,
    mission_action_open_script,
    mission_action_add_location,
    mission_action_edit_location,
    mission_action_location_settings,
    mission_action_confirm_location,
    mission_action_request_delete_location,
    mission_action_delete_location,
    mission_action_request_test,
    mission_action_test,
    mission_action_choose_vehicle_file,
    mission_action_move_gizmo,
    mission_action_rotate_gizmo,
    mission_action_scale_gizmo,
    mission_action_delete_component,
    mission_action_link_nodes,
    mission_action_pick_parent,
    mission_action_toggle_properties,
    mission_action_change_vehicle,
    mission_action_first_type = 100 // plus the e_addon_component_type to place
};
