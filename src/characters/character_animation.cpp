#include "characters/character_animation.h"

#include <strings.h>

#include "characters/character.h"
#include "characters/skeletal_animation.h"
#include "foundation/math/values.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static e_character_animation choose_movement_animation(const c_scene_object_character& character)
{
    if (character.is_held())
        return character_animation_carried;
    if (character.is_seated())
    {
        constexpr uint32_t pose_standing = 2; // a helm
        if (character.seat && character.seat->get_pose() == pose_standing)
            return character_animation_idle;
        return character.in_bed || character.is_lying_in_seat ? character_animation_seat_bed : character_animation_sit;
    }
    if (character.is_ragdoll)
        return character_animation_lie;
    if (character.is_on_ladder() || character.is_hauling_out)
        return character_animation_ladder;

    const bool is_moving = character.wanted_speed > 0;
    if (character.is_swimming())
        return is_moving ? character_animation_swim : character_animation_swim_idle;
    if (!character.is_grounded)
    {
        if (character.record->is_parachute_open)
            return character_animation_parachute;
        return character.velocity.y > character.ground_velocity.y ? character_animation_jump : character_animation_fall;
    }
    if (character.is_crouching)
        return is_moving ? character_animation_crouch_walk : character_animation_crouch_idle;
    if (character.wanted_speed > c_scene_object_character::normal_speed + 0.1f)
        return character_animation_run;
    return is_moving ? character_animation_walk : character_animation_idle;
}

void c_character_animation_state::bind(const c_skeletal_animation& skeleton)
{
    static constexpr const char* movements[] = {"idle",   "jump",        "fall",        "parachute", "walk",
                                                "run",    "crouch_idle", "crouch_walk", "swim_idle", "swim",
                                                "ladder", "sit",         "seat_bed",    "carried",   "lie"};
    static constexpr const char* emotes[] = {"emote_wave",     "emote_yes",   "emote_no",
                                             "emote_salute",   "emote_point", "emote_point_aggressive",
                                             "emote_facepalm", "emote_crash", "take_on_me"};
    for (size_t i = 0; i < std::size(movements); ++i)
        state_clips[i] = skeleton.find_clip(movements[i]);
    for (size_t i = 0; i < std::size(emotes); ++i)
        state_clips[character_animation_emote_wave + i] = skeleton.find_clip(emotes[i]);
    idle_clip = -1;
    clip = previous_clip = get_state_clip(shown_state);
}

int32_t c_character_animation_state::get_state_clip(int16_t state) const
{
    const int32_t found =
        state >= 0 && state < character_animation_count ? state_clips[static_cast<size_t>(state)] : -1;
    return found >= 0 ? found : state_clips[character_animation_idle];
}

void c_character_animation_state::play_emote(uint32_t index)
{
    constexpr uint32_t last_emote = character_animation_count - character_animation_emote_wave - 1;
    secondary = static_cast<int16_t>(character_animation_emote_wave + (index <= last_emote ? index : 0));
}

void c_character_animation_state::get_idle_animations(const c_skeletal_animation& skeleton, std::vector<int32_t>& clips)
{
    clips.clear();
    for (uint32_t i = 0; i < skeleton.clips.size(); ++i)
    {
        if (strncasecmp(skeleton.clips[i].name.c_str(), "idle_", 5) == 0)
            clips.push_back(static_cast<int32_t>(i));
    }
}

int32_t c_character_animation_state::get_default_idle(const c_skeletal_animation& skeleton)
{
    return skeleton.find_clip("idle");
}

bool c_character_animation_state::can_idle(const c_scene_object_character& character) const
{
    return secondary == character_animation_none && character.wanted_speed == 0 && character.is_grounded &&
           !character.is_swimming() && !character.is_ragdoll && character.record->pseudo_health > 0;
}

void c_character_animation_state::update(const c_scene_object_character& character)
{
    constexpr uint16_t phase_per_tick = 1500;

    if (!character.is_driven)
    {
        primary = choose_movement_animation(character);
        flags = {character.is_grounded, character.is_swimming(), character.is_crouching, false};
    }
    if (primary != character_animation_idle || secondary != character_animation_none)
        idle_clip = -1;

    const int32_t blend_ticks = shown_state == character_animation_lie ? 75 : 30; // a limp body takes longer to fall
    blend = min(blend + 1.0f / static_cast<float>(blend_ticks), 1.0f);
    const int16_t wanted_state = secondary != character_animation_none ? secondary : primary;
    const int32_t wanted_clip = idle_clip >= 0 ? idle_clip : get_state_clip(wanted_state);
    if (wanted_state != shown_state || wanted_clip != clip)
    {
        blend = 1 - blend; // keeps the pose continuous if the last fade hasn't finished
        previous_clip = std::exchange(clip, wanted_clip);
        previous_phase = std::exchange(phase, uint16_t{0});
        shown_state = wanted_state;
    }

    // Emotes and idle clips play once.
    if (phase > UINT16_MAX - phase_per_tick)
    {
        secondary = character_animation_none;
        idle_clip = -1;
    }
    phase = static_cast<uint16_t>(phase + phase_per_tick);
    previous_phase = static_cast<uint16_t>(previous_phase + phase_per_tick);
}
