// The interface actions and screens of the microcontroller editor.
#pragma once

#include <cstdint>

enum e_microprocessor_action : uint32_t
{
    mc_action_cancel = 12,
    mc_action_close = 13,
    mc_action_drag_from_chooser = 90,
    mc_action_pick_from_chooser = 91,
    mc_action_put_on_hotbar = 92,
    mc_action_drag_from_hotbar = 93,
    mc_action_pick_from_hotbar = 94,
    mc_action_open_chooser = 95,
    mc_action_close_chooser = 96,
    mc_action_leave = 101, // Handled by the editor's owner.
    mc_action_request_update = 102,
    mc_action_confirm_update = 103, // Handled by the editor's owner.
    mc_action_back = 104,
    mc_action_show_design = 105,
    mc_action_show_logic = 106,
    mc_action_add_node = 107,
    mc_action_delete_node = 108,
    mc_action_node_type = 109,
    mc_action_node_mode = 110,
    mc_action_show_load = 111,
    mc_action_show_save = 112,
    mc_action_request_new = 120,
    mc_action_confirm_new = 121,
    mc_action_show_save_as = 122,
    mc_action_save_as = 123,
    mc_action_request_overwrite = 124,
    mc_action_confirm_overwrite = 125,
    mc_action_request_delete_file = 126,
    mc_action_confirm_delete_file = 127,
    mc_action_load = 128,
    mc_action_toggle_properties = 129,
    mc_action_delete_inspected = 130,
    mc_action_undo = 131,
    mc_action_redo = 132,
    mc_action_copy = 133,
    mc_action_paste = 134,
    mc_action_cut = 135,
    mc_action_edit_script = 136,
    mc_action_dismiss_message = 1000
};

enum class e_microprocessor_screen : uint32_t
{
    inactive = 0,
    design = 1,
    confirm_new = 2,
    load = 3,
    save = 4,
    confirm_delete = 5,
    confirm_overwrite = 6,
    save_as = 7,
    confirm_update = 12,
    confirm_leave = 13,
    logic = 19,
    script = 20
};
