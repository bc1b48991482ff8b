// The sound of a placed object: it starts, loops while its owner wants it, and ends. Updated once a tick.
#pragma once

#include "audio/audio_positional_manager.h"
#include "foundation/math/blend_value.h"
#include "foundation/math/vector.h"

class c_audio_logic_emitter
{
public:
    enum class e_state : uint32_t
    {
        idle = 0,
        playing = 1,
        stopping = 3
    };

    // Volume and pitch follow their targets by at most the steps. The loop begins after that part of the start sound:
    // at 1 or more there is none. The fade takes its duration in ticks.
    void update(float volume_target, bool on, const mm_vec3d& new_position, float pitch_target, float volume_step,
                float pitch_step, float loop_start_time, float fade_duration);

    c_audio_sound_handle start_sound, loop_sound, end_sound;
    mm_string start_file, loop_file, end_file; // as the sound bank gives them
    mm_vec3d position;
    float volume = 0;
    float pitch = 1;
    c_math_blend_value<float> fade{10};
    e_state state = e_state::idle;
};
