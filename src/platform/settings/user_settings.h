// The local player's preferences. A dedicated server keeps the defaults.
#pragma once

#include "platform/settings/vehicle_editor_options.h"

#include <array>
#include <memory>

struct c_character_visual_data;

enum e_input_flag : uint32_t
{
    input_flag_invert_mouse_x = 1 << 0,
    input_flag_invert_mouse_y = 1 << 1,
    input_flag_vehicle_foam = 1 << 2 // not an input setting, but stored with these
};

enum e_volume : uint32_t
{
    volume_master,
    volume_sounds,
    volume_environment,
    volume_music,
    volume_voice_chat,
    volume_count
};

enum class e_third_person_camera_mode : uint32_t
{
    fixed_yaw,
    fixed,
    free
};

struct c_user_settings
{
    uint32_t input_flags = 0; // e_input_flag
    bool show_clock = true;
    bool show_player_names = true;
    bool show_keybind_hints = true;
    bool show_new_chat_messages = true;
    uint32_t tooltip_detail = 1;
    std::array<float, volume_count> volumes = {1, 1, 1, 1, 1}; // 0 to 1, by e_volume
    bool mouse_smoothing = true;
    float mouse_sensitivity = 0.2f;
    float mouse_aspect = 1;         // ratio of horizontal to vertical sensitivity
    uint32_t fov_first_person = 70; // all three in degrees
    uint32_t fov_first_person_vehicle = 70;
    uint32_t fov_third_person = 70;
    e_third_person_camera_mode vehicle_camera_mode = e_third_person_camera_mode::fixed_yaw;
    c_vehicle_editor_options editor_options;
    std::shared_ptr<c_character_visual_data> character_looks; // of the player's own character
};
