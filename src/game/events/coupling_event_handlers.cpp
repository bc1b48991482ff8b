// Events about couplings, doors and magnets. A target that isn't loaded is ignored.
#include "game/events/event_handlers.h"
#include "network/events/component_events.h"
#include "network/events/vehicle_events.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/doors/door_manual.h"

static c_scene_vehicle_body* find_loaded_body_by_id(const c_session& session, uint32_t vehicle_id, uint32_t body_id)
{
    const c_scene_vehicle* const vehicle = session.scene.local_vehicles->find_vehicle(vehicle_id);
    return vehicle ? vehicle->find_body_by_id(body_id) : nullptr;
}

void apply_event(const c_session& session, c_server_to_client_event_create_connection& event)
{
    session.scene.local_vehicles->join_components(*session.scene.physics, event.vehicle_a_id, event.voxel_a,
                                                  event.vehicle_b_id, event.voxel_b);
}

void apply_event(const c_session& session, c_server_to_client_event_destroy_connection& event)
{
    session.scene.local_vehicles->part_components(*session.scene.physics, event.vehicle_id, event.voxel);
}

void apply_event(const c_session& session, c_server_to_client_event_handle_force& event)
{
    session.scene.local_vehicles->apply_body_impulse(
        *session.scene.physics, event.vehicle_id, static_cast<uint32_t>(event.body_index), event.force, event.position);
}

void apply_event(const c_session& session, c_server_to_client_event_update_door_seal_state& event)
{
    const c_scene_vehicle_body* const body = find_loaded_body_by_id(session, event.vehicle_id, event.body_id);
    const auto index = static_cast<uint32_t>(event.seal_index);
    if (!body || index >= body->door_openings.size())
        return;
    body->door_openings[index]->docked = event.is_locked;
    body->door_openings[index]->open = event.is_open;
}

void apply_event(const c_session& session, c_server_to_client_event_update_magall_state& event)
{
    const c_scene_vehicle_body* const body = find_loaded_body_by_id(session, event.vehicle_id, event.body_id);
    c_scene_vehicle_component_base* const component = body ? body->find_component_at_voxel(event.voxel) : nullptr;
    if (component && component->as_magall())
        component->as_magall()->apply_server_state(event.on, event.magnet_value);
}

void apply_event(const c_session& session, c_server_to_client_event_set_manual_door& event)
{
    const c_component_address& address = event.component;
    const c_scene_vehicle_body* const body =
        session.scene.local_vehicles->find_body(address.vehicle_id, static_cast<uint32_t>(address.body_index));
    if (auto* const door =
            body ? find_manual_door(body->find_component_at_voxel(address.voxel), event.is_sliding) : nullptr)
        door->set_open(*session.scene.physics, event.open);
}
