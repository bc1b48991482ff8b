#include "audio/audio_logic_emitter.h"

#include <algorithm>

void c_audio_logic_emitter::update(float volume_target, bool on, const mm_vec3d& new_position, float pitch_target,
                                   float volume_step, float pitch_step, float loop_start_time, float fade_duration)
{
    const auto approach = [](float& value, float target, float step)
    { value += std::max(-step, std::min(target - value, step)); };
    fade.duration = fade_duration;
    position = new_position;
    approach(volume, volume_target, volume_step);
    approach(pitch, pitch_target, pitch_step);

    if (on && state != e_state::playing)
    {
        state = e_state::playing;
        start_sound = {};
    }
    else if (!on && state == e_state::playing)
    {
        state = e_state::stopping;
        end_sound = {};
    }

    if (state == e_state::playing && loop_start_time < 1)
    {
        loop_sound = {};
        fade.set_target(1);
    }
    else if (state == e_state::stopping)
        fade.set_target(0);
    fade.update();
}
