// Sound emitter of a placed object, with a start, a loop and an end sound. Updated once per tick.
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

    // Moves volume and pitch towards their targets by at most the given steps. The loop begins at the fraction
    // `loop_start_time` of the start sound; 1 or more disables it. `fade_duration` is in ticks.
    void update(float volume_target, bool on, const mm_vec3d& new_position, float pitch_target, float volume_step,
                float pitch_step, float loop_start_time, float fade_duration);

    c_audio_sound_handle start_sound, loop_sound, end_sound;
    mm_string start_file, loop_file, end_file; // Interned by the sound bank.
    mm_vec3d position;
    float volume = 0;
    float pitch = 1;
    c_math_blend_value<float> fade{10};
    e_state state = e_state::idle;
};
