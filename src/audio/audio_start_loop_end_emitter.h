// Sound emitter with a random start sound, a loop that fades in and out, and a random end sound.
#pragma once

#include "audio/audio_positional_manager.h"
#include "foundation/math/blend_value.h"
#include "foundation/math/vector.h"

class c_audio_start_loop_end_emitter
{
public:
    static constexpr uint32_t variant_count = 3;

    void update(const mm_vec3d& new_position, bool on); // Call once per tick.

    mm_string start_files[variant_count], end_files[variant_count], loop_file; // Interned by the sound bank.
    bool is_on = false;                                                        // As of the last update.
    c_audio_sound_handle loop_sound, end_sound, start_sound;
    c_math_blend_value<float> fade{10};
    mm_vec3d position;
};
