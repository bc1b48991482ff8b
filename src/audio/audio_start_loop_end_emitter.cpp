#include "audio/audio_start_loop_end_emitter.h"

#include "foundation/math/random.h"

void c_audio_start_loop_end_emitter::update(const mm_vec3d& new_position, bool on)
{
    if (on != is_on)
    {
        mm_rand(); // Draws the sound variant, to keep the random sequence the same as with audio output.
        (on ? start_sound : end_sound) = {};
    }
    else
    {
        if (on)
            loop_sound = {};
        fade.set_target(on ? 1.0f : 0.0f);
    }
    fade.update();
    is_on = on;
    position = new_position;
}
