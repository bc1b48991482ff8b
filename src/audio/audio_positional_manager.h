// Sounds at places in the world, and the handles by which their owners stop them.
//
// This program has no audio output: a sound that is played is an empty handle. Counts are plain integers, so the
// handles to one sample belong to one thread.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/string.h"

struct mm_vec3d;

struct c_audio_sample
{
    mm_string file; // below the game's data
    mm_buffer data; // empty: nothing is read where nothing is heard
};

struct c_audio_sound_handle
{
    mm_shared_ptr<c_audio_sample> sample; // null: nothing sounds
    uint32_t tag = 0;
};

// A handle to a sample of its own.
c_audio_sound_handle create_sound_handle(const mm_string& file);

class c_audio_positional_manager_base
{
public:
    virtual ~c_audio_positional_manager_base() = default;
    virtual void stop_sample(const c_audio_sample* sample) = 0;
};

class c_audio_positional_manager final : public c_audio_positional_manager_base
{
public:
    // Ranges in metres: full volume within the inner one, silence beyond the outer one.
    c_audio_sound_handle play(const mm_string& file, const mm_vec3d& position, float inner_range, float outer_range,
                              float gain, float pitch, float priority);

    // Lets go of the sample wherever it plays or waits.
    void stop_sample(const c_audio_sample* sample) override;

    mm_ring_queue<c_audio_sound_handle> queue; // wait for a channel
    mm_shared_ptr<c_audio_sample> channels[16];
    float scale = 1; // of all their gains
};
