// The flash of the latest lightning strike: an animated bolt and a flickering light that fades out.
#pragma once

#include "audio/audio_positional_manager.h"
#include "foundation/math/matrix.h"

class c_scene_lightning
{
public:
    void initialise();                     // Creates the thunder sounds.
    void strike(const mm_vec3d& position); // Restarts the flash at this position.
    void update();                         // once a tick

    bool is_animating() const { return frame_counter < frame_count; }
    bool is_visible() const { return visible; }

    static constexpr uint32_t mesh_count = 3;
    uint32_t bolt_mesh_index = 0;
    mm_mat3 bolt_rotation;

    static constexpr uint32_t thunder_count = 6; // Sounds per distance class.
    c_audio_sound_handle close_thunder[thunder_count];
    c_audio_sound_handle mid_thunder[thunder_count];
    c_audio_sound_handle far_thunder[thunder_count];

    struct
    {
        mm_vec3d position = {0, 100, 0};
        mm_vec3 color = {100, 100, 100};
        float range = 10000;
        bool is_on = false;
        float intensity_factor = 0.5f;
    } light;

private:
    static constexpr uint32_t frame_count = 15;
    uint32_t frame_counter = 0;
    bool visible = false;
};
