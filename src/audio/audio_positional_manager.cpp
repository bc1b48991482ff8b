#include "audio/audio_positional_manager.h"

c_audio_sound_handle create_sound_handle(const mm_string& file)
{
    return {mm_shared_ptr<c_audio_sample>(new c_audio_sample{.file = file})};
}

c_audio_sound_handle c_audio_positional_manager::play(const mm_string& file, const mm_vec3d& position,
                                                      float inner_range, float outer_range, float gain, float pitch,
                                                      float priority)
{
    return {};
}

void c_audio_positional_manager::stop_sample(const c_audio_sample* sample)
{
    if (!sample)
        return;
    for (mm_shared_ptr<c_audio_sample>& channel : channels)
    {
        if (channel == sample)
            channel.release();
    }
    for (uint32_t i = 0; i < queue.size();)
    {
        if (queue[i].sample == sample)
            queue.remove_at(i);
        else
            ++i;
    }
}
