// The server's per-tick work for machinery that acts on the world outside its vehicle.
#pragma once

class c_scene;
class c_scene_vehicle_component_base;
class mm_network_api;
struct c_vehicle_tool_ray;
struct mm_vec3;
struct mm_vec3d;

// Turns the vehicle tools' presses and releases into the requests that a player's hands would send.
void update_tool_rays(c_scene& scene, mm_network_api& network);

// Returns the nearest component within the tool's reach, or null, and the hit point in its frame and in the world.
c_scene_vehicle_component_base* raycast_vehicle_components(const c_scene& scene, const c_vehicle_tool_ray& tool,
                                                           mm_vec3& local_point, mm_vec3d& world_point);

// Wears down the deposits that drill heads are in, and stores or ejects the mined units.
void update_mineral_mining(c_scene& scene, mm_network_api& network);

// Moves the loose pieces inside funnels into their stores.
void collect_loose_resources(c_scene& scene, mm_network_api& network);
