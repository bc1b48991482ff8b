#include "environment/sky/scene_lightning.h"

#include "foundation/math/random.h"

#include "foundation/math/values.h"

static constexpr float brightest = 90000;

void c_scene_lightning::initialise()
{
    const auto create = [](c_audio_sound_handle(&sounds)[thunder_count], const std::string& distance)
    {
        for (uint32_t i = 0; i < thunder_count; ++i)
            sounds[i] = create_sound_handle(
                mm_string("audio/fx5/lightning_" + distance + "_0" + std::to_string(i + 1) + ".ogg"));
    };
    create(close_thunder, "close");
    create(mid_thunder, "mid");
    create(far_thunder, "far");
}

void c_scene_lightning::strike(const mm_vec3d& position)
{
    frame_counter = 0;
    visible = true;
    light.is_on = true;
    light.intensity_factor = 1;
    light.position = position;
}

void c_scene_lightning::update()
{
    if (is_animating())
    {
        const bool is_last = frame_counter == frame_count - 1;
        const float flicker = random_range_f32(0.00001f, 1);
        const float brightness = is_last ? brightest : brightest * flicker;
        light.range = is_last ? 10000 : 10000 * flicker;
        light.color = {brightness, brightness, brightness};
        if (frame_counter % 5 == 0)
        {
            bolt_mesh_index = static_cast<uint32_t>(mm_rand()) % mesh_count;
            mat3_set_rotation_y(bolt_rotation, random_range_f32(-pi, pi));
        }
        light.intensity_factor = 0.5f;
        ++frame_counter;
    }
    light.intensity_factor *= 0.85f;
    if (light.intensity_factor < 0.0001f)
        visible = light.is_on = false;
}
