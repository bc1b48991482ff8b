#include "audio/audio_loop_emitter.h"

#include "audio/sfx_definition.h"

#include <algorithm>

void c_audio_loop_emitter::set_definition(uint32_t new_owner, const c_sfx_definition* new_definition)
{
    owner = new_owner;
    definition = new_definition;
    if (definition && !definition->layers.empty())
        loop_blend.duration = definition->layers.front().sfx_loop_blend_duration;
}

void c_audio_loop_emitter::clear()
{
    definition = nullptr;
    state = e_state::idle;
}

void c_audio_loop_emitter::update(float new_gain, bool on, const mm_vec3d& new_position, float new_pitch,
                                  float target_level)
{
    set_playing(on, new_position);
    position = new_position;
    set_level(new_gain, new_pitch, target_level);
}

void c_audio_loop_emitter::set_playing(bool on, const mm_vec3d& new_position)
{
    const bool is_running = state == e_state::start_requested || state == e_state::looping;
    if (on == is_running)
        return;
    if (!on)
    {
        state = mode == e_mode::loop ? e_state::stop_requested : e_state::idle;
        return;
    }
    play(1, 1, new_position, false);
    if (definition)
        mode = e_mode::loop;
}

void c_audio_loop_emitter::play(float new_gain, float new_pitch, const mm_vec3d& new_position, bool is_stopped)
{
    state = e_state::idle;
    if (!definition)
        return;
    mode = e_mode::once;
    gain = new_gain;
    pitch = new_pitch;
    position = new_position;
    state = is_stopped ? e_state::stop_requested : e_state::start_requested;
}

void c_audio_loop_emitter::set_level(float new_gain, float new_pitch, float target_level)
{
    if (!definition || definition->layers.empty())
        return;
    const float difference = target_level - level;
    // The comparison is arranged so that a NaN target lowers the level.
    level = std::clamp(level + (difference > -0.1f ? std::min(difference, 0.1f) : -0.1f), 0.0f, 1.0f);
    gain = new_gain;
    pitch = new_pitch;
    // A level between two layers plays and advances both.
    const uint32_t layer_count = static_cast<uint32_t>(definition->layers.size());
    const uint32_t layer = static_cast<uint32_t>(static_cast<float>(layer_count - 1) * level);
    update_layer(layer);
    if (layer + 1 < layer_count)
        update_layer(layer + 1);
}

void c_audio_loop_emitter::update_layer(uint32_t layer)
{
    if (!definition || layer >= definition->layers.size())
    {
        mode = e_mode::none;
        state = e_state::idle;
        return;
    }
    switch (state)
    {
    case e_state::idle:
        break;
    case e_state::start_requested:
        fade.set_target(1);
        state = mode == e_mode::loop ? e_state::looping : e_state::idle;
        break;
    case e_state::looping:
        fade.set_target(1);
        loop_blend.set_target(1);
        break;
    case e_state::stop_requested:
        state = e_state::idle;
        fade.set_target(0);
        loop_blend.set_target(0);
        break;
    }
    loop_blend.update();
    fade.update();
}
