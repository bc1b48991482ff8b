// Positional sounds, and the handles that their owners use to stop them.
//
// The program has no audio output, so `play` returns an empty handle. Reference counts are not atomic: all handles to
// one sample must stay on one thread.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/string.h"

struct mm_vec3d;

struct c_audio_sample
{
    mm_string file; // Relative to rom/.
    mm_buffer data; // Always empty, because sound files are never read.
};

struct c_audio_sound_handle
{
    mm_shared_ptr<c_audio_sample> sample; // Null for an empty handle.
    uint32_t tag = 0;
};

// Creates a handle to a new, unshared sample.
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
    // Plays a sound. Ranges are in meters: full volume within the inner one, silence beyond the outer one.
    c_audio_sound_handle play(const mm_string& file, const mm_vec3d& position, float inner_range, float outer_range,
                              float gain, float pitch, float priority);

    // Removes the sample from all channels and from the queue.
    void stop_sample(const c_audio_sample* sample) override;

    mm_ring_queue<c_audio_sound_handle> queue; // Sounds waiting for a channel.
    mm_shared_ptr<c_audio_sample> channels[16];
    float scale = 1; // Gain applied to all channels.
};
