#include "audio/audio_environment_manager.h"

void c_ambient_sound_player::set_intensity(float new_intensity)
{
    intensity = new_intensity;
    layer = 0;
    while (layer + 1 < layer_count && intensity > layer_thresholds[layer])
        ++layer;
}

void c_audio_environment_manager::set_volume(float new_volume)
{
    volume = wind.volume = rain.volume = ocean.volume = new_volume;
}

void c_audio_environment_manager::set_stopped(bool is_stopped)
{
    wind.is_stopped = rain.is_stopped = ocean.is_stopped = is_stopped;
}
