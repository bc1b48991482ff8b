// Ambient audio: wind, rain and ocean, each with a low, a medium and a high intensity layer.
// The program has no audio output, so only the state is tracked.
#pragma once

#include "foundation/math/vector.h"

#include <cstdint>

struct c_ambient_sound_player
{
    static constexpr uint32_t layer_count = 3;
    static constexpr float layer_thresholds[layer_count] = {0.33f, 0.66f, 1}; // Upper intensity limit of each layer.

    void set_intensity(float new_intensity);
    // Moves the gain towards its value at a height above the sea, in meters. Call it once per tick.
    void update_gain(float height, bool is_underwater);

    // The gain changes with the height, up to height_gain at height_range, and drops under water.
    float height_range = 0; // meters; 0 for no change
    float height_gain = 0;  // decibels
    float underwater_gain = 0;
    float gain_response = 1; // the fraction of a change that one tick applies

    float gain = 0; // decibels, on top of the volume
    float volume = 1;
    float intensity = 0;     // 0 to 1
    uint32_t layer = 0;      // The layer that plays at this intensity.
    float indoor_factor = 0; // Blends from the outdoor mix at 0 to the indoor mix at 1.
    bool is_stopped = false;
};

class c_audio_environment_manager
{
public:
    void set_volume(float new_volume); // Sets the overall volume and that of each player.
    void set_stopped(bool is_stopped); // Stops or resumes all three players.
    void set_listener(const mm_vec3d& position, float sea_level, bool is_below); // Call once per tick.

    float volume = 1;
    c_ambient_sound_player wind = {
        .height_range = 100, .height_gain = 10, .underwater_gain = -20, .gain_response = 0.1f};
    c_ambient_sound_player rain = {.underwater_gain = -30};
    c_ambient_sound_player ocean = {.height_range = 30, .height_gain = -80, .gain_response = 0.2f};
    mm_vec3d listener_position;
    float listener_sea_level = 0;
    bool is_underwater = false;
};
