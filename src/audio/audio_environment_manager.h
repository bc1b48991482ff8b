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

    float volume = 1;
    c_ambient_sound_player wind, rain, ocean;
    mm_vec3d listener_position;
    float listener_sea_level = 0;
    bool is_underwater = false;
};
