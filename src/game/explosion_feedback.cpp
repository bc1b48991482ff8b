// What the local player and the wildlife notice of impacts and explosion waves.
#include "audio/audio_positional_manager.h"
#include "audio/sound_bank.h"
#include "game/game_logic.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

static void feel_impact(c_scene& scene, const c_explosion_feedback& impact, float distance,
                        c_logic_to_game_queue& logic_to_game)
{
    const float shake = impact.intensity * (1 - clamped(distance / (impact.radius * 0.1f), 0.0f, 1.0f));
    post_event(logic_to_game, c_event_logic_to_game_add_camera_shake{shake, true});
    if (impact.sound != c_projectile_type_data::no_effect)
        scene.positional_audio->play(scene.sound_bank->get_slot(impact.sound), impact.position, impact.radius * 0.1f,
                                     impact.radius, 1, 1, 1);
}

static void feel_wave(c_scene& scene, c_explosion_record& wave, float distance, c_logic_to_game_queue& logic_to_game)
{
    wave.shaken = true;
    post_event(logic_to_game, c_event_logic_to_game_add_camera_shake{wave.intensity, true});
    // The distant sound takes over between 100 m and 500 m.
    const float remoteness = clamped((distance * distance - 10000) / 240000, 0.0f, 1.0f);
    const float range = wave.magnitude * 250;
    scene.positional_audio->play(wave.close_sound, wave.position, distance, range, 1 - remoteness, 1, 1);
    scene.positional_audio->play(wave.distant_sound, wave.position, distance, range, remoteness, 1, 1);
}

void c_game_logic::update_explosion_feedback(c_logic_to_game_queue& logic_to_game)
{
    const c_pseudo_object* const player = scene.local_player && scene.local_player->live ? scene.local_player : nullptr;
    const auto get_distance = [&](const mm_vec3d& position)
    { return player ? static_cast<float>(vec3d_distance(position, player->get_position())) : INFINITY; };
    for (const c_explosion_feedback& impact : scene.projectiles->explosion_feedback)
    {
        if (const float distance = get_distance(impact.position); distance < impact.radius)
            feel_impact(scene, impact, distance, logic_to_game);
        scene.wildlife->add_disturbance(impact.position, impact.radius);
    }
    scene.projectiles->explosion_feedback.clear();
    for (c_explosion_record& wave : scene.explosions->records)
    {
        if (const float distance = get_distance(wave.position); !wave.shaken && distance < wave.radius)
            feel_wave(scene, wave, distance, logic_to_game);
    }
}
