#include "audio/audio_toggle_sound.h"

#include "foundation/math/random.h"

#include <algorithm>

void c_audio_toggle_sound::update(bool on, const mm_vec3d& position, float open_amount)
{
    if (!is_enabled)
        return;
    if (on != is_active)
    {
        is_active = on;
        mm_rand(); // Draws the sound variant, to keep the random sequence the same as with audio output.
        one_shot_sound = {};
    }
    constexpr float step = 1 / 30.0f;
    if (!on)
        level = std::max(level - step, 0.0f);
    else if (open_amount > 0.5f)
        level = std::min(level + step, 1.0f);
    if (level > 0.01f)
        loop_sound = {};
}
