// A sound at each change between on and off, and a loop that comes and goes within half a second: parachutes and
// characters.
#pragma once

#include "audio/audio_positional_manager.h"

class c_audio_toggle_sound
{
public:
    // Once a tick. The loop only grows louder while what makes it is more than half open.
    void update(bool on, const mm_vec3d& position, float open_amount);

    mm_string one_shot_file, loop_file; // as the sound bank gives them
    bool is_enabled = false;            // otherwise an update does nothing
    c_audio_sound_handle one_shot_sound, loop_sound;
    bool is_active = false; // as it was last switched
    float level = 0;        // of the loop, 0 to 1
};
