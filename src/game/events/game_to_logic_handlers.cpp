#include "game/events/game_to_logic_handlers.h"

#include "audio/audio_environment_manager.h"
#include "audio/audio_positional_manager.h"
#include "audio/music_state.h"
#include "characters/character.h"
#include "environment/drawing/environment_resources.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/particle_manager.h"
#include "environment/sky/scene_sky.h"
#include "foundation/math/values.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction.h"
#include "game/interaction/interaction_state.h"
#include "game/interaction/listener.h"
#include "network/creative_rules.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void c_game_logic::set_photo_mode(bool is_on, c_logic_to_game_queue& logic_to_game)
{
    constexpr int32_t step_photo_mode = 5, step_none = 0;
    is_photo_mode = is_on;
    is_photo_mode_paused |= is_on;
    if (c_scene_object_character* const character = scene.get_local_character())
        character->is_photo_mode = is_on;
    post_event(logic_to_game, c_event_logic_to_game_set_is_photo_mode{is_on});
    const bool has_character = scene.local_player && scene.local_player->state == e_pseudo_object_state::live;
    if (is_on || has_character)
        post_event(logic_to_game, c_event_logic_to_game_analytics_progress{is_on ? step_photo_mode : step_none});
    if (has_character)
        post_event(logic_to_game, c_event_logic_to_game_set_camera_to_photo_mode_ui{});
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_is_simulation_paused& event)
{
    session.logic.is_simulation_paused = event.paused;
}

void apply_event(const c_session& session, const c_event_game_to_logic_save_scene&)
{
    session.logic.start_save(session.platform.file_system, "");
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_is_photo_mode& event)
{
    session.logic.set_photo_mode(event.enabled, session.logic_to_game);
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_photo_mode_camera_parameters& event)
{
    session.logic.local_player->is_roll_with_player = event.roll_with_player;
    session.logic.local_player->is_render_player = event.render_player;
}

void apply_event(const c_session& session, const c_event_game_to_logic_reset_photo_mode&)
{
    reset_photo_mode(session);
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_is_roll_with_player& event)
{
    session.logic.local_player->is_roll_with_player = event.enabled;
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_is_render_player& event)
{
    session.logic.local_player->is_render_player = event.enabled;
}

void apply_event(const c_session& session, const c_event_game_to_logic_toggle_cinematic_camera&)
{
    c_local_view& view = session.logic.local_player->view;
    view.is_cinematic_camera = !view.is_cinematic_camera;
}

void apply_event(const c_session& session, const c_event_game_to_logic_key_action& event)
{
    on_key_action(session, event.action, event.state);
}

void apply_event(const c_session& session, const c_event_game_to_logic_toggle_photo_mode_paused&)
{
    session.logic.is_photo_mode_paused = !session.logic.is_photo_mode_paused;
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_map_minimised& event)
{
    session.logic.is_map_minimised = event.minimised;
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_audio_volumes& event)
{
    const c_scene& scene = session.scene;
    scene.positional_audio->scale = event.volumes[volume_sounds];
    scene.environment_audio->set_volume(event.volumes[volume_environment]);
    scene.music_state.scale = clamped(event.volumes[volume_music] * event.volumes[volume_master], 0.0f, 1.0f);
}

void apply_event(const c_session& session, const c_event_game_to_logic_set_camera_controller_status& event)
{
    session.logic.camera_position = event.position;
    c_local_player& player = *session.logic.local_player;
    player.camera_rotation = event.rotation;
    player.camera_offset = event.offset;
    player.camera_distance = event.target_offset;
    c_scene_object_character* const character = session.scene.get_local_character();
    if (character && !session.logic.is_photo_mode)
        character->set_look({event.yaw, event.pitch});
}

void apply_event(const c_session& session, const c_event_game_to_logic_clear_keypad_button&)
{
    session.logic.interaction->keypad_button.reset();
}

void apply_event(const c_session& session, const c_event_game_to_logic_unlock_components&)
{
    get_game_mode_settings().unlock_all_components = true;
    session.scene.tech_tree->update_unlock_states(*session.scene.game_data);
    if (g_is_server)
        send_unlisted_rules(session.network);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_set_is_scene_paused& event)
{
    session.logic.is_scene_paused = event.paused;
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_scene_step&)
{
    session.logic.is_scene_step_requested = true;
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_reload_particles&)
{
    c_scene& scene = session.scene;
    scene.particles->load_definitions(session.platform.file_system);
    if (!scene.environment_resources)
        return;
    uint32_t random_state = 0;
    scene.sky->build_stars(random_state);
    scene.environment_resources->send_stars(*scene.sky);
}

void apply_event(const c_session& session, const c_event_game_to_logic_oil_spill&)
{
    session.scene.oil_spill->add_oil(200, -1, session.logic.camera_position);
}
