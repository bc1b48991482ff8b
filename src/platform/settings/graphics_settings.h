// The player's graphics settings. The server stores and reports them, and draws nothing.
#pragma once

#include <cstdint>

enum class e_graphics_quality : uint32_t
{
    disabled,
    low,
    medium,
    high,
    ultra
};

enum class e_antialiasing_mode : uint32_t
{
    none,
    fxaa,
    taa
};

enum class e_window_mode : uint32_t
{
    windowed,
    fullscreen
};

enum class e_blood_effect_level : uint32_t;
enum class e_particle_effect_level : uint32_t;

// Bits of the settings' flags.
enum e_graphics_flag : uint32_t
{
    graphics_flag_vsync = 1 << 1,
    graphics_flag_motion_blur = 1 << 3,
    graphics_flag_ocean_reflections = 1 << 4,
    graphics_flag_ocean_foam = 1 << 5,
    graphics_flag_bloom = 1 << 6
};

struct c_persistent_data_graphics
{
    struct data
    {
        uint32_t flags = 0;
        e_graphics_quality shadow_quality = e_graphics_quality::high;
        e_graphics_quality shadow_resolution = e_graphics_quality::high;
        e_graphics_quality ssao_quality = e_graphics_quality::high;
        e_graphics_quality light_volume_quality = e_graphics_quality::medium;
        e_graphics_quality tree_quality = e_graphics_quality::medium;
        e_graphics_quality monitor_quality = e_graphics_quality::medium;
        uint32_t view_distance = 8000; // meters
        uint32_t camera_shake = 100;   // percent
        e_antialiasing_mode antialiasing_mode = e_antialiasing_mode::fxaa;
        uint32_t resolution_width = 1280;
        uint32_t resolution_height = 720;
        e_window_mode window_mode = e_window_mode::fullscreen;
        uint32_t color_palette = 0;
        e_blood_effect_level blood_effect_level{};
        e_particle_effect_level particle_effect_level{};

        void set_defaults() { *this = {}; }
    };
};
