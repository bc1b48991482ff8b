#include "audio/audio_environment_manager.h"

#include <algorithm>

void c_ambient_sound_player::set_intensity(float new_intensity)
{
    intensity = new_intensity;
    layer = 0;
    while (layer + 1 < layer_count && intensity > layer_thresholds[layer])
        ++layer;
}

void c_ambient_sound_player::update_gain(float height, bool is_underwater)
{
    const float share = height_range > 0 ? std::clamp(height / height_range, 0.0f, 1.0f) : 0;
    const float target = height_gain * share + (is_underwater ? underwater_gain : 0);
    gain += (target - gain) * gain_response;
}

void c_audio_environment_manager::set_listener(const mm_vec3d& position, float sea_level, bool is_below)
{
    listener_position = position;
    listener_sea_level = sea_level;
    is_underwater = is_below;
    for (c_ambient_sound_player* const player : {&wind, &rain, &ocean})
        player->update_gain(static_cast<float>(position.y) - sea_level, is_underwater);
}

void c_audio_environment_manager::set_volume(float new_volume)
{
    volume = wind.volume = rain.volume = ocean.volume = new_volume;
}

void c_audio_environment_manager::set_stopped(bool is_stopped)
{
    wind.is_stopped = rain.is_stopped = ocean.is_stopped = is_stopped;
}
