#include "audio/audio_positional_manager.h"
#include "audio/music_state.h"
#include "audio/sound_bank.h"
#include "game/events/event_handlers.h"
#include "network/events/object_events.h"
#include "scene/scene.h"

void apply_event(const c_session& session, c_server_to_client_event_play_sfx& event)
{
    const c_scene& scene = session.scene;
    scene.positional_audio->play(scene.sound_bank->get_slot(static_cast<uint32_t>(event.sound_id)), event.position,
                                 event.inner_range, event.outer_range, event.gain, event.pitch, event.priority);
}

void apply_event(const c_session& session, c_server_to_client_event_set_audio_mood& event)
{
    session.scene.music_state.set_mood(static_cast<uint32_t>(event.mood));
}
