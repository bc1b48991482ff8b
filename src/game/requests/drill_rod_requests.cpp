// Requests to weld and cut drill rods. The server uses the rods' actual lengths, not those in the request.
#include "game/requests/request_handlers.h"
#include "network/events/component_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "scene/scene.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static c_pseudo_object* find_live_rod(const c_scene& scene, uint32_t id)
{
    c_pseudo_object* const rod = scene.dynamics->find_object(id);
    const bool is_fit = rod && rod->type == e_dynamic_object_type::drill_rod && !rod->is_marked_for_removal();
    return is_fit && rod->live ? rod : nullptr;
}

// Returns the center transform of a rod after it grows by `segments` at its +z end.
static mm_mat4d shift_centre(mm_mat4d transform, double segments)
{
    const double length = movable_type_size(e_movable_type::drill_rod).z;
    transform.columns[3].xyz += transform.columns[2].xyz * (segments * length / 2);
    return transform;
}

static void reshape(const c_session& session, c_pseudo_object& rod, const mm_mat4d& transform, uint32_t segments)
{
    rod.transform = transform;
    rod.set_drill_segments(session.scene, segments);
    const mm_buffer data = pseudo_object_to_buffer(rod);
    session.network.send_to_remote_peers<c_server_to_client_event_update_object>(rod.id, data);
    session.network.send_to_remote_peers<c_server_to_client_event_update_drill_rod_constraints>(rod.id, transform);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_weld_drill_rods& request)
{
    c_pseudo_object* const kept = find_live_rod(session.scene, request.rod_a_id);
    c_pseudo_object* const added = find_live_rod(session.scene, request.rod_b_id);
    if (!kept || !added || kept == added ||
        kept->drill_segments + added->drill_segments > c_pseudo_object::max_drill_segments)
        return;
    added->mark_for_removal();
    added->mark_discarded();
    const double side =
        vec3d_dot(kept->transform.columns[2].xyz, added->get_position() - kept->get_position()) > 0 ? 1 : -1;
    reshape(session, *kept, shift_centre(kept->transform, side * added->drill_segments),
            kept->drill_segments + added->drill_segments);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_unweld_drill_rods& request)
{
    c_scene& scene = session.scene;
    c_pseudo_object* const rod = find_live_rod(scene, request.rod_id);
    if (!rod || request.segments_kept == 0 || request.segments_split == 0 ||
        uint32_t{request.segments_kept} + request.segments_split != rod->drill_segments)
        return;
    const double side = request.keeps_far_end ? 1 : -1;
    c_pseudo_object& split = scene.dynamics->add_object(shift_centre(rod->transform, -side * request.segments_kept),
                                                        e_dynamic_object_type::drill_rod);
    split.drill_segments = request.segments_split;
    split.movable_velocity = rod->movable_velocity;
    reshape(session, *rod, shift_centre(rod->transform, side * request.segments_split), request.segments_kept);
    scene.add_live_object(session.network, split);
}
