#include "game/machinery/machinery_updates.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/tool.h"
#include "vehicle/components/machinery/torque.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "vehicle/framework/definition/component_surface.h"
#include "vehicle/framework/mesh/mesh_build_data.h"
#include "world_objects/weapons/attack_log.h"

namespace
{

// Returns the distance at which the ray hits one of the component's slanted or partial surfaces.
std::optional<float> raycast_surfaces(const c_scene_vehicle_component_base& component, const mm_ray_dir& ray)
{
    std::optional<float> nearest;
    for (const c_vehicle_component_surface& surface : component.get_surfaces())
    {
        if (surface.is_face_aligned())
            continue;
        c_mesh_build_data mesh;
        surface.build_mesh(mesh, false, true);
        if (float distance = 0; mesh.raycast(ray, component.get_world_transform(), distance))
            nearest = min(distance, nearest.value_or(distance));
    }
    return nearest;
}

uint32_t get_entry_side(const c_vehicle_voxel_hit& hit)
{
    for (uint32_t side = 0; side < 6; ++side)
    {
        if (hit.voxel + voxel_direction_to_vector(side) == hit.adjacent)
            return side;
    }
    return 1;
}

void request_button(mm_network_api& network, const c_scene_vehicle_component_base& button, const mm_vec3& point,
                    bool is_pressed, bool is_forced_release)
{
    send_record<c_client_to_server_request_use_vehicle_button>(
        network.requests, button.get_address(), is_pressed, point, is_forced_release, button.get_tooltip_name(point));
}

void press_with_tool(const c_scene& scene, mm_network_api& network, c_vehicle_tool_ray& tool,
                     c_scene_vehicle_component_base& hit)
{
    const auto log_use = [&](const char* action)
    { log_machine_use(scene, network, tool.tool.vehicle_id, action, hit.body->vehicle->vehicle_id); };
    if (hit.as_dynamic() && hit.as_dynamic()->begin_use(tool.held_point))
    {
        log_use("pressed a button");
        tool.held_component = hit.get_address();
        if (hit.as_torque() || hit.as_water()) // scripts don't count cranks, hand valves and hand pumps as buttons
            network.send_to_all<c_server_to_client_event_use_vehicle_button>(
                network.own_peer_id, *tool.held_component, /*press*/ true, tool.held_point, /*release*/ false);
        else
            request_button(network, hit, tool.held_point, true, false);
    }
    c_scene_vehicle_component_door_manual_base* door = hit.as_door_manual();
    if (!door)
        door = hit.as_door_manual_sliding();
    if (door && door->can_set_open(!door->is_open))
    {
        log_use("used a door");
        door->is_open = !door->is_open;
        send_record<c_client_to_server_request_set_manual_door>(network.requests, hit.get_address(), door->is_open,
                                                                hit.as_door_manual_sliding() != nullptr);
    }
}

// Releases what the tool holds, if it has to. A tool that no longer exists reaches nothing.
void update_held_component(const c_scene& scene, mm_network_api& network, c_vehicle_tool_ray& tool, bool exists)
{
    constexpr double release_distance_squared = 0.6625;
    if (!tool.held_component)
        return;
    const c_scene_vehicle_component_base* const held = scene.local_vehicles->find_component(*tool.held_component);
    const bool is_out_of_reach =
        !exists || !held ||
        vec3d_distance_squared(held->get_world_position(), tool.ray.from) > release_distance_squared;
    if (!is_out_of_reach && tool.pressed)
        return;
    if (held)
        request_button(network, *held, tool.held_point, false, is_out_of_reach);
    tool.held_component.reset();
}

void update_tool_ray(const c_scene& scene, mm_network_api& network, c_vehicle_tool_ray& tool)
{
    constexpr size_t tests_per_press = 2000; // all players receive it
    update_held_component(scene, network, tool, /*exists*/ true);
    const bool has_effect = tool.mode == tool.repair || tool.pressed;
    c_search_turns& turns = scene.env_data->get_turns(e_emitter_search::tools);
    if (tool.pressed == tool.pressed_before ||
        (has_effect && !turns.take(tool.owner_key, c_search_turns::tests_per_ray)))
        return;
    tool.pressed_before = tool.pressed;
    if (!has_effect)
        return;
    for (const auto& entry : scene.local_vehicles->entries)
        turns.add_tests(entry->is_ready() ? entry->vehicle->bodies.size() : 0);
    mm_vec3d point;
    c_scene_vehicle_component_base* const hit = raycast_vehicle_components(scene, tool, tool.held_point, point);
    if (!hit)
        return;
    if (tool.mode == tool.presser)
    {
        turns.add_tests(tests_per_press);
        press_with_tool(scene, network, tool, *hit);
    }
    else if (hit->body->needs_repair_around(hit->voxel_position, c_scene_vehicle_body::repair_radius))
        send_record<c_client_to_server_request_repair_vehicle>(network.requests, hit->get_address(), point, 2);
}

} // namespace

c_scene_vehicle_component_base* raycast_vehicle_components(const c_scene& scene, const c_vehicle_tool_ray& tool,
                                                           mm_vec3& local_point, mm_vec3d& world_point)
{
    const mm_vec3d span = tool.ray.to - tool.ray.from;
    const auto length = static_cast<float>(vec3d_distance(tool.ray.from, tool.ray.to));
    const mm_ray_dir ray = {tool.ray.from, vec3_init_from_vec3d(span) / length};
    c_scene_vehicle_component_base* best = nullptr;
    float best_distance = c_vehicle_tool_ray::reach;

    std::vector<c_vehicle_voxel_hit> voxels;
    for (const auto& entry : scene.local_vehicles->entries)
    {
        if (entry->is_ready())
            entry->vehicle->raycast_voxels(tool.ray, voxels, true);
    }
    for (const c_vehicle_voxel_hit& hit : voxels)
    {
        if (hit.component->get_address() == tool.tool)
            continue;
        const bool has_face =
            hit.component->find_surface_at(hit.component->to_definition_voxel(hit.voxel), get_entry_side(hit));
        const std::optional<float> distance = has_face ? hit.t * length : raycast_surfaces(*hit.component, ray);
        if (!distance || !(*distance < best_distance))
            continue;
        best = hit.component;
        best_distance = *distance;
        world_point = tool.ray.from + span * double{best_distance / length};
        local_point = vec3_init_from_vec3d(mat4d_inverse(best->get_world_transform()) * world_point);
    }

    // Door leaves and some seats are physics objects of their own.
    mm_ring_queue<mm_raycast_hit> objects;
    scene.physics->raycast_all(tool.ray, objects);
    for (const mm_raycast_hit& hit : objects)
    {
        c_scene_vehicle_component_base* const part = hit.object ? propulsion::find_part_owner(*hit.object) : nullptr;
        if (!part || !part->as_dynamic()->is_blocking_at(tool.ray) ||
            !(hit.distance_squared < best_distance * best_distance))
            continue;
        best = part;
        best_distance = std::sqrt(hit.distance_squared);
        world_point = hit.point;
        local_point = {};
    }
    return best;
}

void update_tool_rays(c_scene& scene, mm_network_api& network)
{
    std::erase_if(scene.machinery->tool_rays,
                  [&](const std::shared_ptr<c_vehicle_tool_ray>& tool)
                  {
                      const bool is_removed = tool.use_count() == 1;
                      if (is_removed)
                          update_held_component(scene, network, *tool, /*exists*/ false);
                      return is_removed;
                  });
    for (const std::shared_ptr<c_vehicle_tool_ray>& tool : scene.machinery->tool_rays)
        update_tool_ray(scene, network, *tool);
}
