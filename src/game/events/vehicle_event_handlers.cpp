#include "characters/character.h"
#include "game/characters/attachments.h"
#include "game/events/event_handlers.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_state.h"
#include "network/events/component_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "tiles/map_data.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

void apply_event(const c_session& session, c_server_to_client_event_add_vehicle& event)
{
    session.scene.local_vehicles->add_vehicle(event);
    send_record<c_client_to_server_request_get_vehicle_data>(session.network.requests, event.vehicle_id);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_vehicle& event)
{
    const c_scene& scene = session.scene;
    detach_characters_from_vehicle(session, event.vehicle_id);
    session.logic.interaction->forget_vehicle(session, event.vehicle_id);
    if (mm_mat4d last; scene.local_vehicles->get_vehicle_transform(event.vehicle_id, last))
        scene.map_data->leave_marks_of_vehicle(event.vehicle_id, mat4d_get_translation(last));
    scene.local_vehicles->remove_entry(event.vehicle_id, *scene.dynamics, *scene.physics);
}

void apply_event(const c_session& session, c_server_to_client_event_set_initial_vehicle_state& event)
{
    const c_scene& scene = session.scene;
    scene.local_vehicles->apply_initial_state(event.vehicle_id, event.state,
                                              get_vehicle_build_services(scene, session.network), *scene.tech_tree);
}

void apply_event(const c_session& session, c_server_to_client_event_delta_update_vehicle_state& event)
{
    const c_scene& scene = session.scene;
    scene.local_vehicles->apply_state_delta(event.vehicle_id, event.state, *scene.physics, *scene.tech_tree);
}

// The local character moves with the corrected body that it is on.
void apply_event(const c_session& session, c_server_to_client_event_sync_vehicle_physics& event)
{
    const c_scene& scene = session.scene;
    c_scene_object_character* const rider = scene.get_local_character();
    const c_body_link support = rider ? rider->get_support() : c_body_link();
    mm_mat4d before, after;
    const bool is_riding = rider && support.vehicle_id == event.vehicle_id &&
                           scene.local_vehicles->get_body_transform(support.vehicle_id, support.body_index, before);
    scene.local_vehicles->sync_vehicle_physics(event.vehicle_id, event.physics_state, *scene.physics, *scene.tech_tree,
                                               session.network.network_tick);
    if (is_riding && scene.local_vehicles->get_body_transform(support.vehicle_id, support.body_index, after))
        rider->transform_by(*scene.physics, after * mat4d_inverse(before));
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_body_motion_state& event)
{
    session.scene.local_vehicles->set_body_motion(event, session.network.network_tick);
}

void apply_event(const c_session& session, c_server_to_client_event_add_vehicle_physics_contact& event)
{
    if (c_scene_vehicle_body* const body =
            session.scene.local_vehicles->find_body(event.vehicle_id, static_cast<uint32_t>(event.body_index)))
        body->queue_impact(event.strength, event.contact_kind, event.point, event.second_point, event.is_incendiary,
                           event.radius);
}

void apply_event(const c_session& session, c_server_to_client_event_repair_vehicle& event)
{
    const c_component_address& address = event.component;
    c_scene_vehicle_body* const body =
        session.scene.local_vehicles->find_body(address.vehicle_id, static_cast<uint32_t>(address.body_index));
    if (body && body->find_component_at_voxel(address.voxel) && event.repair_mode > 0)
        body->repair_area(address.voxel, static_cast<uint32_t>(event.repair_mode), body->repair_radius);
}

// Applies a change to the vehicle's record (server only) and to its entry (if it is loaded).
template <class function> static void change_vehicle(const c_session& session, uint32_t vehicle_id, function change)
{
    const c_scene& scene = session.scene;
    if (c_vehicle_record* const record = scene.vehicles->find_record(vehicle_id))
        change(*record);
    if (c_vehicle_local_container_entry* const entry = scene.local_vehicles->find_entry(vehicle_id))
        change(*entry);
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_tooltip& event)
{
    if ((event.vehicle_id & event.map_name_flag) != 0)
        return session.scene.map_data->set_map_vehicle_name(event.vehicle_id & ~event.map_name_flag, event.tooltip);
    change_vehicle(session, event.vehicle_id, [&](auto& vehicle) { vehicle.custom_tooltip = event.tooltip; });
}

enum e_vehicle_data_kind
{
    vehicle_data_editable,
    vehicle_data_on_map,
    vehicle_data_invulnerable
};

static void set_data(c_vehicle_record& record, const c_server_to_client_event_set_vehicle_data& event)
{
    if (event.data_kind == vehicle_data_editable)
        record.is_editable = event.value;
    else if (event.data_kind == vehicle_data_on_map)
        record.on_map = event.value;
    else if (event.data_kind == vehicle_data_invulnerable)
        record.is_invulnerable = event.value;
}

static void set_data(c_vehicle_local_container_entry& entry, const c_server_to_client_event_set_vehicle_data& event)
{
    if (event.data_kind == vehicle_data_editable)
        entry.vehicle->is_editable = event.value;
    else if (event.data_kind == vehicle_data_on_map)
        entry.map_mode = event.value ? e_vehicle_map_mode::shown : e_vehicle_map_mode::hidden;
    else if (event.data_kind == vehicle_data_invulnerable)
        entry.vehicle->is_invulnerable = event.value;
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_data& event)
{
    change_vehicle(session, event.vehicle_id, [&](auto& vehicle) { set_data(vehicle, event); });
    // On the map, a player can send an editable vehicle back to its workbench, even if it isn't loaded.
    for (c_map_data::map_vehicle& marker : session.scene.map_data->map_vehicles)
        if (marker.vehicle_id == event.vehicle_id && event.data_kind == vehicle_data_editable)
            marker.is_editable = event.value;
}
