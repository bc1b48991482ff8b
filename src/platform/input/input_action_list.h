// The input actions in id order: name, group, label text id and default bindings. Keys are given by their display
// names. The 48 hotkeys come between the two lists.
#pragma once

// clang-format off
#define INPUT_ACTIONS_BEFORE_HOTKEYS(row) \
    row(action_axis_ui_navigate_x, interface, e_text::navigate_x, .pad_axis = 0) \
    row(action_axis_ui_navigate_y, interface, e_text::navigate_y, .pad_axis = 1) \
    row(action_ui_select, interface, e_text::select_confirm, .pad_button = 0) \
    row(action_ui_back, interface, e_text::back, .pad_button = 1) \
    row(action_ui_context, interface, e_text::context, .pad_button = 2) \
    row(action_ui_tab_left, interface, e_text::tab_left, .pad_button = 4) \
    row(action_ui_tab_right, interface, e_text::tab_right, .pad_button = 5) \
    row(action_axis_move_x, on_foot, e_text::move_x, .pad_axis = 0) \
    row(action_axis_move_y, on_foot, e_text::move_y, .pad_axis = 1) \
    row(action_axis_view_x, on_foot, e_text::view_x, .pad_axis = 2) \
    row(action_axis_view_y, on_foot, e_text::view_y, .pad_axis = 3) \
    row(action_up, on_foot, e_text::forward, .key = "w") \
    row(action_down, on_foot, e_text::backward, .key = "s") \
    row(action_left, on_foot, e_text::left, .key = "a") \
    row(action_right, on_foot, e_text::right, .key = "d") \
    row(action_crouch, on_foot, e_text::crouch_swim_down, .key = "lctrl", .pad_button = 8) \
    row(action_jump, on_foot, e_text::jump_swim_up, .key = "space", .pad_button = 0) \
    row(action_sprint, on_foot, e_text::sprint, .key = "lshift", .pad_button = 4) \
    row(action_walk, on_foot, e_text::walk) \
    row(action_interact_left, on_foot, e_text::interact_left, .key = "q") \
    row(action_interact_right, on_foot, e_text::interact_right, .key = "e", .pad_button = 2) \
    row(action_equipment_use, on_foot, e_text::use_equipment, .mouse_button = 0, .pad_button = 5) \
    row(action_equipment_secondary, on_foot, e_text::use_equipment_secondary, .key = "b", .pad_button = 10) \
    row(action_equipment_drop, on_foot, e_text::drop_equipment, .key = "backspace", .pad_button = 12) \
    row(action_equipment_cycle_next, on_foot, e_text::cycle_next_equipment, .key = "v", .pad_button = 11) \
    row(action_equipment_cycle_prev, on_foot, e_text::cycle_previous_equipment, .key = "c", .pad_button = 13) \
    row(action_use_seat, on_foot, e_text::use_seat_ladder, .key = "f", .pad_button = 3) \
    row(action_return_to_workbench, on_foot, e_text::return_to_workbench, .key = "b") \
    row(action_axis_1, vehicle, e_text::axis_1, .pad_axis = 0) \
    row(action_axis_2, vehicle, e_text::axis_2, .pad_axis = 1) \
    row(action_axis_3, vehicle, e_text::axis_3, .pad_axis = 2) \
    row(action_axis_4, vehicle, e_text::axis_4, .pad_axis = 3) \
    row(action_axis_5, vehicle, e_text::axis_5, .pad_axis = 4) \
    row(action_axis_6, vehicle, e_text::axis_6, .pad_axis = 5) \
    row(action_axis_7, vehicle, e_text::axis_7, .pad_axis = 6) \
    row(action_axis_8, vehicle, e_text::axis_8, .pad_axis = 7) \
    row(action_throttle_up, vehicle, e_text::throttle_up, .key = "up") \
    row(action_throttle_down, vehicle, e_text::throttle_down, .key = "down") \
    row(action_pedal_left, vehicle, e_text::pedal_left, .key = "left") \
    row(action_pedal_right, vehicle, e_text::pedal_right, .key = "right") \
    row(action_trim, vehicle, e_text::trim_menu, .key = "lalt") \
    row(action_hide_seat_ui, vehicle, e_text::toggle_controls_ui, .key = "h") \
    row(action_pad_look_left, vehicle, e_text::view_left) \
    row(action_pad_look_right, vehicle, e_text::view_right) \
    row(action_pad_look_down, vehicle, e_text::view_down) \
    row(action_pad_look_up, vehicle, e_text::view_up) \
    row(action_free_view, vehicle, e_text::free_view, .pad_button = 4) \
    row(action_trigger, vehicle, e_text::trigger, .key = "space")

#define INPUT_ACTIONS_AFTER_HOTKEYS(row) \
    row(action_camera_mode, camera, e_text::camera_mode, .key = "tab", .pad_button = 1) \
    row(action_zoom, camera, e_text::zoom, .mouse_button = 1, .pad_button = 9) \
    row(action_photo_crane_up, photo_mode, e_text::crane_up, .key = "up", .pad_button = 5) \
    row(action_photo_crane_down, photo_mode, e_text::crane_down, .key = "down", .pad_button = 4) \
    row(action_photo_slow, photo_mode, e_text::slow, .key = "lctrl", .pad_button = 9) \
    row(action_photo_fast, photo_mode, e_text::fast, .key = "lshift", .pad_button = 8) \
    row(action_photo_very_fast, photo_mode, e_text::very_fast, .key = "lalt", .pad = 0) \
    row(action_photo_pause, photo_mode, e_text::pause, .key = "p", .pad_button = 3) \
    row(action_photo_hide, photo_mode, e_text::hide, .key = "h", .pad_button = 2) \
    row(action_photo_reset, photo_mode, e_text::reset, .key = "r", .pad_button = 6) \
    row(action_player_list, social, e_text::player_list, .key = "`") \
    row(action_emote_wheel, social, e_text::emote_wheel) \
    row(action_quick_chat, social, e_text::quick_chat, .key = "enter") \
    row(action_voice_chat, social, e_text::voice_chat, .key = "'") \
    row(action_pause, menus, e_text::pause, .pad_button = 7) \
    row(action_map, menus, e_text::map, .key = "m", .pad_button = 6) \
    row(action_creative_menu, menus, e_text::custom_menu) \
    row(action_photo_mode, menus, e_text::photo_mode) \
    row(action_labels_detailed, menus, e_text::show_detailed_data_labels, .key = "page up") \
    row(action_noclip, menus, e_text::toggle_no_clip, .key = "home") \
    row(action_editor_camera_forward, vehicle_editor, e_text::camera_forward, .key = "w") \
    row(action_editor_camera_back, vehicle_editor, e_text::camera_back, .key = "s") \
    row(action_editor_camera_left, vehicle_editor, e_text::camera_left, .key = "a") \
    row(action_editor_camera_right, vehicle_editor, e_text::camera_right, .key = "d") \
    row(action_editor_camera_up, vehicle_editor, e_text::camera_up, .key = "e") \
    row(action_editor_camera_down, vehicle_editor, e_text::camera_down, .key = "q") \
    row(action_editor_camera_zoom_in, vehicle_editor, e_text::camera_zoom_in, .key = "=") \
    row(action_editor_camera_zoom_out, vehicle_editor, e_text::camera_zoom_out, .key = "-") \
    row(action_editor_camera_set_origin, vehicle_editor, e_text::camera_set_origin, .key = "f") \
    row(action_editor_rotate_x, vehicle_editor, e_text::rotate_x, .key = "j") \
    row(action_editor_rotate_y, vehicle_editor, e_text::rotate_y, .key = "k") \
    row(action_editor_rotate_z, vehicle_editor, e_text::rotate_z, .key = "l") \
    row(action_editor_flip_x, vehicle_editor, e_text::flip_x, .key = "u") \
    row(action_editor_flip_y, vehicle_editor, e_text::flip_y, .key = "i") \
    row(action_editor_flip_z, vehicle_editor, e_text::flip_z, .key = "o") \
    row(action_editor_show_rotation_ui, vehicle_editor, e_text::show_rotation_ui, .key = "p") \
    row(action_editor_toggle_eraser, vehicle_editor, e_text::toggle_eraser, .key = "x") \
    row(action_editor_show_hide_vehicle, vehicle_editor, e_text::toggle_vehicle_in_grid, .key = "h") \
    row(action_editor_spawn_vehicle, vehicle_editor, e_text::spawn_vehicle, .key = "enter")
// clang-format on
