// The input actions in id order: name, group, label text id and default bindings. Keys are given by their display
// names. The 48 hotkeys come between the two lists.
#pragma once

// clang-format off
#define INPUT_ACTIONS_BEFORE_HOTKEYS(row) \
    row(action_axis_ui_navigate_x, interface, 2103, .pad_axis = 0) \
    row(action_axis_ui_navigate_y, interface, 2104, .pad_axis = 1) \
    row(action_ui_select, interface, 2109, .pad_button = 0) \
    row(action_ui_back, interface, 555, .pad_button = 1) \
    row(action_ui_context, interface, 2110, .pad_button = 2) \
    row(action_ui_tab_left, interface, 2111, .pad_button = 4) \
    row(action_ui_tab_right, interface, 2112, .pad_button = 5) \
    row(action_axis_move_x, on_foot, 2094, .pad_axis = 0) \
    row(action_axis_move_y, on_foot, 2095, .pad_axis = 1) \
    row(action_axis_view_x, on_foot, 2096, .pad_axis = 2) \
    row(action_axis_view_y, on_foot, 2097, .pad_axis = 3) \
    row(action_up, on_foot, 851, .key = "w") \
    row(action_down, on_foot, 852, .key = "s") \
    row(action_left, on_foot, 849, .key = "a") \
    row(action_right, on_foot, 850, .key = "d") \
    row(action_crouch, on_foot, 854, .key = "lctrl", .pad_button = 8) \
    row(action_jump, on_foot, 853, .key = "space", .pad_button = 0) \
    row(action_sprint, on_foot, 856, .key = "lshift", .pad_button = 4) \
    row(action_walk, on_foot, 857) \
    row(action_interact_left, on_foot, 858, .key = "q") \
    row(action_interact_right, on_foot, 859, .key = "e", .pad_button = 2) \
    row(action_equipment_use, on_foot, 860, .mouse_button = 0, .pad_button = 5) \
    row(action_equipment_secondary, on_foot, 861, .key = "b", .pad_button = 10) \
    row(action_equipment_drop, on_foot, 862, .key = "backspace", .pad_button = 12) \
    row(action_equipment_cycle_next, on_foot, 863, .key = "v", .pad_button = 11) \
    row(action_equipment_cycle_prev, on_foot, 864, .key = "c", .pad_button = 13) \
    row(action_use_seat, on_foot, 865, .key = "f", .pad_button = 3) \
    row(action_return_to_workbench, on_foot, 403, .key = "b") \
    row(action_axis_1, vehicle, 886, .pad_axis = 0) \
    row(action_axis_2, vehicle, 887, .pad_axis = 1) \
    row(action_axis_3, vehicle, 888, .pad_axis = 2) \
    row(action_axis_4, vehicle, 889, .pad_axis = 3) \
    row(action_axis_5, vehicle, 890, .pad_axis = 4) \
    row(action_axis_6, vehicle, 891, .pad_axis = 5) \
    row(action_axis_7, vehicle, 892, .pad_axis = 6) \
    row(action_axis_8, vehicle, 893, .pad_axis = 7) \
    row(action_throttle_up, vehicle, 868, .key = "up") \
    row(action_throttle_down, vehicle, 869, .key = "down") \
    row(action_pedal_left, vehicle, 866, .key = "left") \
    row(action_pedal_right, vehicle, 867, .key = "right") \
    row(action_trim, vehicle, 855, .key = "lalt") \
    row(action_hide_seat_ui, vehicle, 880, .key = "h") \
    row(action_pad_look_left, vehicle, 895) \
    row(action_pad_look_right, vehicle, 896) \
    row(action_pad_look_down, vehicle, 897) \
    row(action_pad_look_up, vehicle, 898) \
    row(action_free_view, vehicle, 2113, .pad_button = 4) \
    row(action_trigger, vehicle, 2024, .key = "space")

#define INPUT_ACTIONS_AFTER_HOTKEYS(row) \
    row(action_camera_mode, camera, 879, .key = "tab", .pad_button = 1) \
    row(action_zoom, camera, 878, .mouse_button = 1, .pad_button = 9) \
    row(action_photo_crane_up, photo_mode, 1255, .key = "up", .pad_button = 5) \
    row(action_photo_crane_down, photo_mode, 1256, .key = "down", .pad_button = 4) \
    row(action_photo_slow, photo_mode, 2100, .key = "lctrl", .pad_button = 9) \
    row(action_photo_fast, photo_mode, 2101, .key = "lshift", .pad_button = 8) \
    row(action_photo_very_fast, photo_mode, 2102, .key = "lalt", .pad = 0) \
    row(action_photo_pause, photo_mode, 2099, .key = "p", .pad_button = 3) \
    row(action_photo_hide, photo_mode, 527, .key = "h", .pad_button = 2) \
    row(action_photo_reset, photo_mode, 557, .key = "r", .pad_button = 6) \
    row(action_player_list, social, 882, .key = "`") \
    row(action_emote_wheel, social, 881) \
    row(action_quick_chat, social, 883, .key = "enter") \
    row(action_voice_chat, social, 885, .key = "'") \
    row(action_pause, menus, 2099, .pad_button = 7) \
    row(action_map, menus, 444, .key = "m", .pad_button = 6) \
    row(action_creative_menu, menus, 876) \
    row(action_photo_mode, menus, 877) \
    row(action_labels_detailed, menus, 884, .key = "page up") \
    row(action_noclip, menus, 2221, .key = "home") \
    row(action_editor_camera_forward, vehicle_editor, 2190, .key = "w") \
    row(action_editor_camera_back, vehicle_editor, 2191, .key = "s") \
    row(action_editor_camera_left, vehicle_editor, 2192, .key = "a") \
    row(action_editor_camera_right, vehicle_editor, 2193, .key = "d") \
    row(action_editor_camera_up, vehicle_editor, 2194, .key = "e") \
    row(action_editor_camera_down, vehicle_editor, 2195, .key = "q") \
    row(action_editor_camera_zoom_in, vehicle_editor, 2196, .key = "=") \
    row(action_editor_camera_zoom_out, vehicle_editor, 2197, .key = "-") \
    row(action_editor_camera_set_origin, vehicle_editor, 2198, .key = "f") \
    row(action_editor_rotate_x, vehicle_editor, 2199, .key = "j") \
    row(action_editor_rotate_y, vehicle_editor, 2200, .key = "k") \
    row(action_editor_rotate_z, vehicle_editor, 2201, .key = "l") \
    row(action_editor_flip_x, vehicle_editor, 2202, .key = "u") \
    row(action_editor_flip_y, vehicle_editor, 2203, .key = "i") \
    row(action_editor_flip_z, vehicle_editor, 2204, .key = "o") \
    row(action_editor_show_rotation_ui, vehicle_editor, 2205, .key = "p") \
    row(action_editor_toggle_eraser, vehicle_editor, 2207, .key = "x") \
    row(action_editor_show_hide_vehicle, vehicle_editor, 2206, .key = "h") \
    row(action_editor_spawn_vehicle, vehicle_editor, 1915, .key = "enter")
// clang-format on
