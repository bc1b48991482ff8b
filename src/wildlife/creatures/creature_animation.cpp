#include "wildlife/creatures/creature_animation.h"

#include "characters/skeletal_animation.h"
#include "foundation/math/values.h"

void c_creature_animation_set::build(const c_skeletal_animation& source)
{
    static constexpr const char* names[] = {"idle",      "walk",    "run",         "jump_idle",
                                            "sit",       "laydown", "laydown_sit", "sit_idle",
                                            "swim_idle", "swim",    "picked_up",   "idle_happy"};
    static_assert(std::size(names) == static_cast<size_t>(e_creature_clip::count));
    for (size_t i = 0; i < clips.size(); ++i)
        clips[i] = {max(source.find_clip(names[i]), 0)};
}

static e_creature_clip choose_creature_clip(const c_creature_animation_input& input, e_creature_clip current)
{
    constexpr float standing_speed = 0.01f, running_speed = 0.5f;
    if (input.is_picked_up)
        return e_creature_clip::picked_up;
    if (input.is_happy)
        return e_creature_clip::idle_happy;
    if (input.is_lying)
        return e_creature_clip::laydown;
    if (input.is_sitting)
        return current == e_creature_clip::sit_idle ? current : e_creature_clip::sit;
    if (input.submersion > 0.25f)
        return input.speed < standing_speed ? e_creature_clip::swim_idle : e_creature_clip::swim;
    if (!input.is_on_ground)
        return e_creature_clip::jump_idle;
    if (input.speed >= -standing_speed && input.speed < standing_speed)
        return e_creature_clip::idle;
    return input.speed < running_speed ? e_creature_clip::walk : e_creature_clip::run;
}

void c_creature_animation_set::switch_to(e_creature_clip clip)
{
    blend = 1 - blend;
    previous_clip = current_clip;
    current_clip = clip;
    clips[static_cast<size_t>(clip)].phase = 0;
}

bool c_creature_animation_set::advance(e_creature_clip clip, const c_creature_animation_input& input)
{
    constexpr float phase_per_tick = 1500;
    const float factor = clip == e_creature_clip::walk  ? input.speed * input.walk_rate
                         : clip == e_creature_clip::run ? input.speed * input.run_rate
                                                        : 1;
    uint16_t& phase = clips[static_cast<size_t>(clip)].phase;
    const int32_t next = phase + truncate_to_i32(phase_per_tick * factor);
    const bool has_ended = clip == e_creature_clip::sit && next > UINT16_MAX;
    phase = has_ended ? UINT16_MAX : static_cast<uint16_t>(next);
    return has_ended;
}

void c_creature_animation_set::update(const c_creature_animation_input& input)
{
    blend = min(blend + 1.0f / 30, 1.0f);
    if (const e_creature_clip wanted = choose_creature_clip(input, current_clip); wanted != current_clip)
        switch_to(wanted);
    if (advance(current_clip, input))
        switch_to(e_creature_clip::sit_idle);
    if (previous_clip != current_clip)
        advance(previous_clip, input);
}
