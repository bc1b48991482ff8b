#include "environment/hazards/scene_emitter_registry.h"
#include "scene/scene.h"
#include "server/application_state_game.h"
#include "server/events/event_handlers.h"
#include "world_objects/pseudo_object_table.h"

void apply_event(const c_session& session, c_server_to_client_event_add_object& event)
{
    c_pseudo_object_table& objects = *session.application.scene->dynamics;
    objects.make_live_on_client(objects.apply_object_data(event.object_id, event.object_data));
}

void apply_event(const c_session& session, c_server_to_client_event_update_object& event)
{
    session.application.scene->dynamics->read_object_data(event.object_id, event.object_data);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_object& event)
{
    if (const c_pseudo_object* const object = session.application.scene->dynamics->find_object(event.object_id))
        session.application.scene->remove_pseudo_object(session.network, *object);
}

void apply_event(const c_session& session, c_server_to_client_event_set_flare_lit& event)
{
    if (c_pseudo_object* const flare = session.application.scene->dynamics->find_object(event.object_id))
        flare->flare_state = event.lit ? 2 : 1;
}

void apply_event(const c_session& session, c_server_to_client_event_set_fire_lit& event)
{
    if (c_pseudo_object* const fire = session.application.scene->dynamics->find_object(event.object_id))
        fire->is_fire_lit = event.lit;
}

void apply_event(const c_session& session, c_server_to_client_event_sync_fire_magnitude& event)
{
    if (c_pseudo_object* const fire = session.application.scene->dynamics->find_object(event.object_id))
    {
        fire->fire_magnitude = event.magnitude;
        fire->is_fire_lit = event.is_lit;
    }
}

void apply_event(const c_session& session, c_server_to_client_event_remove_drill_rod_data& event)
{
    const c_scene& scene = *session.application.scene;
    if (c_pseudo_object* const rod = scene.dynamics->find_object(event.object_id))
        rod->drill_rod = {};
    for (const mm_shared_ptr<c_env_drill_rod>& data : scene.env_data->drill_rods)
    {
        if (data && data->pseudo_id == event.object_id)
            data->removed = true;
    }
}
