// Requests that act on whole vehicles. The request table has already checked the sender's rights.
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "game/requests/request_handlers.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/platform.h"
#include "scene/contacts/contact_log.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_get_vehicle_data& request)
{
    if (c_peer_vehicle* const known = sender.find_loaded_vehicle(request.vehicle_id); known && !known->wants_data)
    {
        known->wants_data = true;
        known->data_request_tick = session.network.network_tick;
    }
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_get_vehicle_state& request)
{
    if (c_peer_vehicle* const known = sender.find_loaded_vehicle(request.vehicle_id))
        known->wants_state = true;
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_debug_spawn_vehicle& request)
{
    mm_mat4d transform = make_rigid_transform(request.transform);
    mat4d_get_translation(transform) = limit_position(mat4d_get_translation(transform));
    if (const c_vehicle_record* const record = load_vehicle_file(session.scene, session.platform.file_system,
                                                                 request.vehicle_path, transform, mm_file_root::rom))
        session.scene.scripts->call_on_vehicle_spawn(record->id, c_playlist_script_host::no_peer,
                                                     record->get_position(), 0);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_damage_raycast& request)
{
    mm_vec3d point;
    mm_physics_scene_object* object = nullptr;
    if (!session.scene.physics->raycast_closest({request.ray_start, request.ray_end}, point, object) || !object ||
        !object->owner || object->owner->kind != e_physics_user::vehicle_body)
        return;
    const c_scene_vehicle_body* const body =
        session.scene.local_vehicles->find_body(object->owner->id, object->owner->index);
    if (!body || body->vehicle->is_invulnerable ||
        session.scene.local_vehicles->find_entry(object->owner->id)->remove_requested)
        return;
    session.scene.contacts->add_vehicle_damage(
        {.vehicle_id = object->owner->id,
         .body_index = object->owner->index,
         .radius = min(request.damage / 2000, 4.0f),
         .amount = request.damage,
         .position = vec3_init_from_vec3d(mat4d_inverse(body->physics_object->transform) * point)});
}
