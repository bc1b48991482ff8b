#include "characters/npc_idle.h"

#include "characters/character.h"
#include "foundation/math/random.h"

static int32_t draw_idle_countdown()
{
    return random_range_u16(c_npc_idle_state::idle_interval_min, c_npc_idle_state::idle_interval_max);
}

c_npc_idle_state::c_npc_idle_state() : idle_countdown(draw_idle_countdown()) {}

static void face_player(const c_scene_object_character* player, c_scene_object_character& character)
{
    constexpr float far_range = 50, near_range = 10; // meters
    constexpr float tolerated_angle = 1;             // radians, between the two ranges

    c_npc_idle_state& idle = character.idle;
    const bool checks_far = idle.face_far.tick() && character.action_state == e_character_action::free;
    const bool checks_near =
        idle.face_near.tick() && (character.action_state == e_character_action::free || character.is_following());
    if (!player || !(checks_far || checks_near))
        return;

    mm_vec2 to_player = vec3_get_xz(vec3_init_from_vec3d(player->get_position() - character.get_position()));
    const float distance_squared = vec2_length_squared(to_player);
    const float angle =
        vec2_signed_angle(vec2_normalize(to_player), {std::sin(character.look_yaw), std::cos(character.look_yaw)});
    if (checks_far)
        idle.player_near = distance_squared < far_range * far_range;
    if ((checks_far && idle.player_near && std::abs(angle) > tolerated_angle) ||
        (checks_near && distance_squared < near_range * near_range))
        character.target_look_yaw = character.look_yaw + angle;
}

static void play_idle_clips(c_scene_object_character& character)
{
    c_npc_idle_state& idle = character.idle;
    c_character_animation_state& animation = character.animation;
    if (idle.idle_list.tick())
    {
        const size_t old_count = idle.idle_animations.size();
        c_character_animation_state::get_idle_animations(character.get_skeleton(), idle.idle_animations);
        const auto count = static_cast<uint32_t>(idle.idle_animations.size());
        if (count != old_count)
            idle.idle_index = count == 0 ? 0 : static_cast<uint32_t>(mm_rand()) % count;
    }

    if (idle.idle_countdown-- != 0)
        return;
    idle.idle_countdown = draw_idle_countdown();
    if (idle.idle_animations.empty() || !animation.can_idle(character) || character.is_seated() || character.is_held())
        return;
    if (!idle.player_near && animation.is_default_idle)
    {
        animation.start_idle(c_character_animation_state::get_default_idle(character.get_skeleton()));
        return;
    }
    idle.idle_index = (idle.idle_index + 1) % static_cast<uint32_t>(idle.idle_animations.size());
    animation.start_idle(idle.idle_animations[idle.idle_index]);
}

void npc_idle_step(const c_scene_object_character* player, c_scene_object_character& character)
{
    if (character.is_player())
        return;

    const float easing = character.is_following()                             ? 0.5f
                         : character.action_state == e_character_action::free ? 0.1f
                                                                              : 0;
    character.look_yaw += (character.target_look_yaw - character.look_yaw) * easing;
    character.look_pitch += (character.target_look_pitch - character.look_pitch) * easing;
    face_player(player, character);
    play_idle_clips(character);
}
