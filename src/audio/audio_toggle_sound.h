// Plays a one-shot sound at each on/off change, and a loop that fades over half a second. Used by parachutes and
// characters.
#pragma once

#include "audio/audio_positional_manager.h"

class c_audio_toggle_sound
{
public:
    // Advances one tick. The loop only gets louder while `open_amount` is above 0.5.
    void update(bool on, const mm_vec3d& position, float open_amount);

    mm_string one_shot_file, loop_file; // Interned by the sound bank.
    bool is_enabled = false;            // Updates do nothing while this is false.
    c_audio_sound_handle one_shot_sound, loop_sound;
    bool is_active = false; // The last on/off state.
    float level = 0;        // Loop volume, 0 to 1.
};
