// A client's copies of the server's vehicles. Each arrives in three steps: the announcement, the design and the state.
// The client requests each step when the previous one is done, and then receives deltas.

#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "network/peer_data.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene_object.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

static void report_unreadable(uint32_t vehicle_id)
{
    log_line("Vehicle %u from the server is unreadable and is left out.", vehicle_id);
}

void c_vehicle_local_container::add_vehicle(const c_server_to_client_event_add_vehicle& event)
{
    c_vehicle_local_container_entry& entry = add_entry(event.vehicle_id, event.transform);
    entry.edit_grid_id = event.edit_grid_id;
    entry.edit_grid_position = event.edit_grid_position;
    entry.custom_tooltip = event.custom_tooltip;
    entry.map_mode = static_cast<e_vehicle_map_mode>(event.on_map);
    entry.is_render_vehicle = event.is_render_vehicle;
    entry.is_first_spawn = event.is_first_spawn;
    entry.vehicle->is_editable = event.is_editable;
    entry.vehicle->force_static = event.is_static;
    entry.vehicle->is_invulnerable = event.is_invulnerable;
}

void c_vehicle_local_container::set_vehicle_data(c_network_message_server_to_client_set_vehicle_data& message,
                                                 c_vehicle_component_definition_library& definitions)
{
    c_vehicle_local_container_entry* const entry = find_entry(message.vehicle_id);
    if (!entry || entry->state != e_vehicle_entry_state::requested)
        return;
    entry->vehicle->fills_on_spawn = message.is_first_spawn;
    entry->vehicle->charges_on_spawn = message.player_created;
    entry->vehicle->has_workbench = message.player_created && !entry->edit_grid_id.empty();
    entry->state_buffer = message.vehicle_state.get();
    const auto inflate = [data = std::move(message.vehicle_data)](mm_buffer& file, mm_string&)
    { return decompress_peer_data(data.get(), file); };
    queue_load(*entry, file_reader(inflate), definitions);
}

bool c_vehicle_local_container::is_loading_near(const mm_vec3d& position) const
{
    constexpr double reach = 50; // meters; few vehicles are longer
    const auto is_loading_there = [&](const std::unique_ptr<c_vehicle_local_container_entry>& entry)
    {
        return entry->is_loading() &&
               vec3d_distance_squared(entry->vehicle->transform.columns[3].xyz, position) < reach * reach;
    };
    return std::ranges::any_of(entries, is_loading_there);
}

void c_vehicle_local_container::request_vehicle_states(c_request_queue& requests)
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : entries)
    {
        if (entry->state != e_vehicle_entry_state::loading || !is_loaded(*entry))
            continue;
        if (entry->vehicle->load_failed)
        {
            report_unreadable(entry->vehicle_id);
            continue;
        }
        entry->state = e_vehicle_entry_state::waiting_for_state;
        send_record<c_client_to_server_request_get_vehicle_state>(requests, entry->vehicle_id);
    }
}

void c_vehicle_local_container::apply_initial_state(uint32_t vehicle_id, const mm_buffer& delta,
                                                    const c_vehicle_build_services& services,
                                                    c_vehicle_component_definition_library& definitions)
{
    c_vehicle_local_container_entry* const entry = find_entry(vehicle_id);
    if (entry && entry->state == e_vehicle_entry_state::waiting_for_state)
        make_ready(*entry, services, entry->is_first_spawn);
    apply_state_delta(vehicle_id, delta, services.physics, definitions);
    if (c_scene_vehicle* const vehicle = find_vehicle(vehicle_id))
        vehicle->rebuild_damage_meshes();
}

void c_vehicle_local_container::apply_state_delta(uint32_t vehicle_id, const mm_buffer& delta,
                                                  mm_physics_scene& physics,
                                                  c_vehicle_component_definition_library& definitions)
{
    c_scene_vehicle* const vehicle = find_vehicle(vehicle_id);
    if (!vehicle)
        return;
    mm_buffer& state = find_entry(vehicle_id)->state_buffer;
    apply_buffer_delta(state, delta.data, delta.size, state);
    vehicle->read_state({&definitions, &physics, 1 << c_vehicle_serialize_context::running}, state);
}

void c_vehicle_local_container::sync_vehicle_physics(uint32_t vehicle_id, const mm_buffer& compressed_state,
                                                     mm_physics_scene& physics,
                                                     c_vehicle_component_definition_library& definitions, uint32_t tick)
{
    c_scene_vehicle* const vehicle = find_vehicle(vehicle_id);
    mm_buffer state;
    if (!vehicle || !decompress_peer_data(compressed_state, state))
        return;
    vehicle->read_state({&definitions, &physics, 1 << c_vehicle_serialize_context::physics}, state);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
        body->motion.set_motion_target(tick, body->physics_object->transform);
    for (const c_component_motion_part& part : vehicle->collect_motion_parts())
        part.motion->set_motion_target(tick, part.object->transform);
}

void c_vehicle_local_container::set_body_motion(const c_server_to_client_event_set_vehicle_body_motion_state& event,
                                                uint32_t tick)
{
    const c_scene_vehicle* const vehicle = find_vehicle(event.vehicle_id);
    if (!vehicle || event.entries.empty())
        return;
    std::vector<c_vehicle_body_motion*> motions;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
        motions.push_back(&body->motion);
    for (const c_component_motion_part& part : vehicle->collect_motion_parts())
        motions.push_back(part.motion);

    const auto get_transform = [&](uint32_t i)
    { return make_rigid_transform(event.entries[i].position, event.entries[i].rotation); };
    const mm_mat4d main_body = get_transform(0);
    for (uint32_t i = 0; i < motions.size() && i < event.entries.size(); ++i)
    {
        c_vehicle_body_motion& motion = *motions[i];
        const c_body_motion::e_kind kind = event.entries[i].kind;
        if (kind == c_body_motion::relative)
            motion.relative_transform = get_transform(i);
        motion.set_motion_target(event.tick, kind == c_body_motion::absolute ? get_transform(i)
                                                                             : main_body * motion.relative_transform);
        motion.delay = event.tick - min(tick, event.tick);
    }
}

mm_vec3d c_vehicle_local_container::get_way_aboard(const mm_physics_scene_object& object) const
{
    constexpr double reach = 3;               // meters around the body; loads are stacked on it or hang beside it
    constexpr float max_relative_speed = 0.5; // as a share of the object's speed

    mm_vec3d way;
    float least_difference = max_relative_speed * vec3_length(object.linear_velocity);
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : entries)
    {
        if (!entry->is_ready())
            continue;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
        {
            const mm_physics_scene_object& copy = *body->physics_object;
            const float delay = static_cast<float>(body->motion.delay) / ticks_per_second;
            mm_mat4d original = copy.transform; // on the server
            mat4d_get_translation(original) += vec3d_init_from_vec3(copy.linear_velocity * delay);
            const mm_vec3d& position = mat4d_get_translation(object.transform);
            const mm_vec3 velocity =
                copy.get_point_velocity(vec3_init_from_vec3d(position - mat4d_get_translation(original)));
            const float difference = vec3_length(object.linear_velocity - velocity);
            if (difference >= least_difference)
                continue;
            const mm_vec3d place = mat4d_inverse_transform_point(original, position);
            const mm_aabb& bounds = body->bounds_about_center;
            const mm_vec3d nearest = vec3d_min(vec3d_max(place, bounds.min), bounds.max);
            if (vec3d_distance(place, nearest) > reach)
                continue;
            least_difference = difference;
            way = vec3d_init_from_vec3(velocity * -delay);
        }
    }
    return way;
}

void c_vehicle_local_container::push_vehicle_body_transforms(mm_physics_scene& physics, uint32_t tick)
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : entries)
    {
        if (entry->state != e_vehicle_entry_state::ready)
            continue;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
            if (body->motion.has_target)
                body->motion.smooth_vehicle_body(physics, *body->physics_object, tick);
        entry->vehicle->for_each_dynamic_component([&](auto& component)
                                                   { component.update_physics_object(physics, tick); });
    }
}
