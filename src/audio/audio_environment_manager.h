// The sound of the surroundings: wind, rain and the sea, each in three layers from a whisper to a roar.
//
// As with all sounds of this program, only the state is kept.
#pragma once

#include <cstdint>

struct c_ambient_sound_player
{
    static constexpr uint32_t layer_count = 3;
    static constexpr float layer_thresholds[layer_count] = {0.33f, 0.66f, 1}; // the highest intensity of each

    void set_intensity(float new_intensity);

    float volume = 1;
    float intensity = 0; // 0 to 1
    uint32_t layer = 0;  // that sounds at this intensity
    bool is_stopped = false;
};

class c_audio_environment_manager
{
public:
    void set_volume(float new_volume); // of the whole and of each player
    void set_stopped(bool is_stopped); // all three: the world is heard only while it is shown

    float volume = 1;
    c_ambient_sound_player wind, rain, ocean;
};
