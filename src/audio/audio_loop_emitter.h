// Looping sound emitter for engines, wheels, doors, winches and characters.
//
// The owner calls `update` once per tick. There is no audio output, but states and fades are computed all the same.
#pragma once

#include "audio/audio_positional_manager.h"
#include "foundation/math/blend_value.h"
#include "foundation/math/vector.h"

struct c_sfx_definition;

class c_audio_loop_emitter
{
public:
    enum class e_state : uint32_t
    {
        idle = 0,
        start_requested = 1,
        looping = 2,
        stop_requested = 3
    };

    // The operation that started the sound.
    enum class e_mode : uint32_t
    {
        none = 0,
        once = 1, // play
        loop = 4  // set_playing
    };

    // Sets the sound definition, which must outlive the emitter's use of it.
    void set_definition(uint32_t new_owner, const c_sfx_definition* new_definition);
    void clear();

    // Advances one tick. The level (0 to 1) selects the definition's layer and moves at most 0.1 per call.
    void update(float new_gain, bool on, const mm_vec3d& new_position, float new_pitch, float target_level);

    void set_playing(bool on, const mm_vec3d& new_position);
    void play(float new_gain, float new_pitch, const mm_vec3d& new_position, bool is_stopped);
    void set_level(float new_gain, float new_pitch, float target_level);
    void update_layer(uint32_t layer); // Advances the state and both fades by one step.

    c_audio_sound_handle sounds[3][2];
    uint32_t owner = 0;
    const c_sfx_definition* definition = nullptr;
    e_state state = e_state::idle;
    e_mode mode = e_mode::none;
    mm_vec3d position;
    float gain = 1;
    float pitch = 1;
    c_math_blend_value<float> loop_blend{20};
    c_math_blend_value<float> fade{10};
    float level = 0;
};
