#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/rigid_transform.h"
#include "game/events/event_handlers.h"
#include "network/events/component_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void apply_event(const c_session& session, c_server_to_client_event_add_object& event)
{
    c_scene& scene = session.scene;
    scene.dynamics->make_live_on_client(scene, scene.dynamics->apply_object_data(event.object_id, event.object_data));
}

void apply_event(const c_session& session, c_server_to_client_event_update_object& event)
{
    session.scene.dynamics->read_object_data(event.object_id, event.object_data);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_object& event)
{
    if (const c_pseudo_object* const object = session.scene.dynamics->find_object(event.object_id))
        session.scene.remove_pseudo_object(session.network, *object);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_object_physics& event)
{
    const c_scene& scene = session.scene;
    if (event.object_id == c_pseudo_object::no_id)
        apply_tile_box_state(scene, event.physics_data);
    else
        scene.dynamics->apply_physics_sync(*scene.physics, *scene.local_vehicles, event.object_id, event.physics_data);
}

static void add_motion_snapshot(const c_scene& scene, uint32_t object_id, uint32_t tick, const mm_mat4d& transform,
                                const c_motion_ground& ground)
{
    const c_pseudo_object* const object = scene.dynamics->find_object(object_id);
    if (object && object->live && object->live->movable)
        object->live->movable->start_following_snapshots(*scene.physics);
    if (c_animated_mesh_state* const motion = object && object->live ? object->live->get_motion() : nullptr)
        motion->snapshots.add(tick, transform, ground);
}

void apply_event(const c_session& session, c_server_to_client_event_set_dynamic_motion_state& event)
{
    add_motion_snapshot(session.scene, event.object_id, event.tick,
                        make_rigid_transform(event.position, event.rotation), {});
}

void apply_event(const c_session& session, c_server_to_client_event_set_dynamic_motion_state_grounded_vehicle& event)
{
    add_motion_snapshot(session.scene, event.object_id, event.tick,
                        make_rigid_transform(event.position, event.rotation),
                        {event.ground_vehicle_id, event.ground_body_index, event.ground_offset});
}

void apply_event(const c_session& session, c_server_to_client_event_set_flare_lit& event)
{
    if (c_pseudo_object* const flare = session.scene.dynamics->find_object(event.object_id))
        flare->flare_state = event.lit ? 2 : 1;
}

void apply_event(const c_session& session, c_server_to_client_event_set_fire_lit& event)
{
    c_pseudo_object* const object = session.scene.dynamics->find_object(event.object_id);
    if (!object)
        return;
    object->is_fire_lit = event.lit;
    if (object->live)
        set_fire_lit(object->live->fire, event.lit);
}

void apply_event(const c_session& session, c_server_to_client_event_set_fire_explode& event)
{
    const c_pseudo_object* const object = session.scene.dynamics->find_object(event.object_id);
    if (object && object->live)
        explode_fire(object->live->fire);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_fire_magnitude& event)
{
    c_pseudo_object* const object = session.scene.dynamics->find_object(event.object_id);
    if (!object)
        return;
    object->fire_magnitude = event.magnitude;
    object->is_fire_lit = event.is_lit;
    if (!object->live)
        return;
    set_fire_lit(object->live->fire, event.is_lit); // must come first: lighting a fire raises its magnitude
    set_fire_magnitude(object->live->fire, event.magnitude);
}
