// Requests and events for drill rods: welding, cutting, taking one from a storage, and the rigs that hold them. The
// server uses the rods' actual lengths, not those in a request.
#include "game/characters/rod_welding.h"
#include "game/events/event_handlers.h"
#include "game/requests/object_budget.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/pseudo_objects/vehicle_output.h"

namespace
{

using rod_links = std::vector<c_env_vehicle_constraint>;

c_pseudo_object* find_live_rod(const c_scene& scene, uint32_t id)
{
    c_pseudo_object* const rod = scene.dynamics->find_object(id);
    const bool is_rod = rod && rod->type == e_dynamic_object_type::drill_rod && !rod->is_marked_for_removal();
    return is_rod && rod->live ? rod : nullptr;
}

c_scene_vehicle_component_oil_rig* find_rig(const c_scene& scene, uint32_t vehicle_id, uint32_t body_id,
                                            const mm_vec3i& voxel)
{
    const c_vehicle_voxel_entry* const entry = scene.local_vehicles->find_voxel_entry(vehicle_id, body_id, voxel);
    return entry ? entry->component->as_oil_rig() : nullptr;
}

double get_segment_length()
{
    return movable_type_size(e_movable_type::drill_rod).z;
}

// Returns the point between the given number of segments and the rest of the rod.
mm_vec3d get_joint(const c_pseudo_object& rod, double segments)
{
    return rod.get_position() +
           rod.transform.columns[2].xyz * ((segments - rod.drill_segments / 2.0) * get_segment_length());
}

// Returns whether the sender is beside two rods whose ends meet.
bool can_weld(const mm_network_peer& sender, const c_pseudo_object& kept, const c_pseudo_object& added)
{
    constexpr double max_gap = 1; // meters; more than on the client, because the rods may have moved since
    const mm_vec3d direction = kept.transform.columns[2].xyz;
    return added.drill_rod && std::ranges::any_of(std::initializer_list{0u, kept.drill_segments},
                                                  [&](uint32_t segments)
                                                  {
                                                      const mm_vec3d end = get_joint(kept, segments);
                                                      return is_near(sender, end) &&
                                                             adjoins(*added.drill_rod, end, direction, max_gap);
                                                  });
}

// Returns the center transform of a rod after it grows by `segments` at its +z end.
mm_mat4d shift_center(mm_mat4d transform, double segments)
{
    transform.columns[3].xyz += transform.columns[2].xyz * (segments * get_segment_length() / 2);
    return transform;
}

// Applies a change of a link on the server and sends it to the clients.
void change_rod_link(const c_session& session, e_rod_link_action action, uint32_t rod_id,
                     const c_env_vehicle_constraint& link)
{
    auto event = make_event<c_server_to_client_event_component_drill_rod_constraint>(
        action, rod_id, link.vehicle_id, link.body_id, link.voxel_position, link.invert_alignment);
    session.network.send_to_remote_peers<c_server_to_client_event_component_drill_rod_constraint>(event);
    apply_event(session, event);
}

void log_use_of_rod(const c_session& session, const mm_network_peer& sender, const char* action,
                    const c_pseudo_object& rod)
{
    if (rod.drill_rod)
        for (const c_env_vehicle_constraint& link : rod.drill_rod->vehicle_constraints)
            log_use_of_vehicle(session, sender, action, link.vehicle_id);
}

// Releases the rod from the loaded rigs that `is_moved` selects, and returns their links.
template <class predicate>
rod_links take_rod_links(const c_session& session, const c_pseudo_object& rod, predicate is_moved)
{
    rod_links moved;
    for (uint32_t i = rod.drill_rod ? rod.drill_rod->vehicle_constraints.size() : 0; i-- > 0;)
    {
        const c_env_vehicle_constraint link = rod.drill_rod->vehicle_constraints[i];
        if (!link.component || !is_moved(*link.component->as_oil_rig()))
            continue;
        moved.push_back(link);
        change_rod_link(session, rod_link_remove, rod.id, link);
    }
    return moved;
}

void rebuild_rod(c_scene& scene, c_pseudo_object& rod, const mm_mat4d& transform, uint32_t segments)
{
    rod.transform = transform;
    rod.set_drill_segments(scene, segments);
    if (!rod.drill_rod)
        return;
    for (const c_env_vehicle_constraint& link : rod.drill_rod->vehicle_constraints)
    {
        c_scene_vehicle_component_oil_rig* const rig =
            find_rig(scene, link.vehicle_id, link.body_id, link.voxel_position);
        if (rig && rig->drill_data.get() == rod.drill_rod.get())
            rig->rebuild_rod_constraint(*scene.physics);
    }
}

void reshape_rod(const c_session& session, c_pseudo_object& rod, const mm_mat4d& transform, uint32_t segments)
{
    rebuild_rod(session.scene, rod, transform, segments);
    resend_object(session.network, rod);
    session.network.send_to_remote_peers<c_server_to_client_event_update_drill_rod_constraints>(rod.id, transform);
}

} // namespace

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_weld_drill_rods& request)
{
    c_pseudo_object* const kept = find_live_rod(session.scene, request.rod_a_id);
    c_pseudo_object* const added = find_live_rod(session.scene, request.rod_b_id);
    if (!kept || !added || kept == added ||
        kept->drill_segments + added->drill_segments > c_pseudo_object::max_drill_segments ||
        !can_weld(sender, *kept, *added))
        return;
    for (const c_pseudo_object* const rod : {kept, added})
        log_use_of_rod(session, sender, "welded a drill rod", *rod);
    rod_links moved = take_rod_links(session, *added, [](const auto&) { return true; });
    added->mark_for_removal();
    added->mark_discarded();
    const mm_vec3d axis = kept->transform.columns[2].xyz;
    const double side = vec3d_dot(axis, added->get_position() - kept->get_position()) > 0 ? 1 : -1;
    reshape_rod(session, *kept, shift_center(kept->transform, side * added->drill_segments),
                kept->drill_segments + added->drill_segments);
    for (c_env_vehicle_constraint& link : moved)
    {
        link.invert_alignment =
            !(vec3d_dot(vec3d_init_from_vec3(link.component->as_oil_rig()->get_drill_axis()), axis) > 0);
        change_rod_link(session, rod_link_add, kept->id, link);
    }
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_unweld_drill_rods& request)
{
    c_scene& scene = session.scene;
    c_pseudo_object* const rod = find_live_rod(scene, request.rod_id);
    if (!rod || request.segments_kept == 0 || request.segments_split == 0 ||
        uint32_t{request.segments_kept} + request.segments_split != rod->drill_segments ||
        !is_near(sender, get_joint(*rod, request.keeps_far_end ? request.segments_split : request.segments_kept)))
        return;
    const double side = request.keeps_far_end ? 1 : -1;
    c_pseudo_object* const split =
        add_player_object(scene, session.network, sender, shift_center(rod->transform, -side * request.segments_kept),
                          e_dynamic_object_type::drill_rod);
    if (!split)
        return;
    log_use_of_rod(session, sender, "cut a drill rod", *rod);
    split->drill_segments = request.segments_split;
    split->movable_velocity = rod->movable_velocity;
    const double cut =
        side * (rod->drill_segments / 2.0 - request.segments_kept) * get_segment_length(); // along the rod
    const rod_links moved = take_rod_links(session, *rod,
                                           [&](const c_scene_vehicle_component_oil_rig& rig)
                                           { return side * (cut - rig.get_drill_position()) > 0; });
    reshape_rod(session, *rod, shift_center(rod->transform, side * request.segments_split), request.segments_kept);
    scene.add_live_object(session.network, *split);
    for (const c_env_vehicle_constraint& link : moved)
        change_rod_link(session, rod_link_add, split->id, link);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_spawn_drill_rod_storage& request)
{
    c_scene& scene = session.scene;
    const c_scene_vehicle_component_oil_rig* const rig =
        find_rig(scene, request.vehicle_id, request.body_id, request.voxel);
    if (!rig || rig->get_kind() != e_oil_rig_kind::storage || rig->drill_data)
        return;
    mm_mat4d transform = make_rigid_transform(rig->get_world_transform());
    transform.columns[3].xyz = rig->get_world_position(rig->definition->magnet_offset * voxel_size);
    c_pseudo_object& rod =
        add_vehicle_object(scene, session.network, request.vehicle_id, transform, e_dynamic_object_type::drill_rod);
    scene.add_live_object(session.network, rod);
    change_rod_link(session, rod_link_new_rod, rod.id, {rig->voxel_position, request.vehicle_id, request.body_id});
}

// Rebuilds a rod that was welded or cut. Its record already has the new length.
void apply_event(const c_session& session, c_server_to_client_event_update_drill_rod_constraints& event)
{
    if (c_pseudo_object* const rod = find_live_rod(session.scene, event.object_id))
        rebuild_rod(session.scene, *rod, event.transform, rod->drill_segments);
}

void apply_event(const c_session& session, c_server_to_client_event_component_drill_rod_constraint& event)
{
    const c_pseudo_object* const rod = session.scene.dynamics->find_object(event.rod_id);
    if (!rod || !rod->drill_rod || event.mode < rod_link_new_rod || event.mode > rod_link_remove)
        return;
    c_scene_vehicle_component_oil_rig* const rig =
        find_rig(session.scene, event.vehicle_id, event.body_id, event.voxel);
    if (rig && event.mode != rod_link_remove)
        return rig->weld_rod(*session.scene.physics, rod->drill_rod, event.is_flipped);
    if (rig && rig->drill_data.get() == rod->drill_rod.get())
        return rig->unweld_rod(*session.scene.physics);
    remove_rod_link(*rod->drill_rod, event.vehicle_id, event.body_id, event.voxel);
    if (event.mode != rod_link_remove)
        rod->drill_rod->vehicle_constraints.push_back(
            {event.voxel, event.vehicle_id, event.body_id, event.is_flipped, event.mode == rod_link_new_rod});
}

void apply_event(const c_session& session, c_server_to_client_event_remove_drill_rod_data& event)
{
    const c_scene& scene = session.scene;
    if (c_pseudo_object* const rod = scene.dynamics->find_object(event.object_id))
        rod->drill_rod = {};
    for (const mm_shared_ptr<c_env_drill_rod>& data : scene.env_data->drill_rods)
    {
        if (data && data->pseudo_id == event.object_id)
            data->removed = true;
    }
}
