// Per-frame drawing of a vehicle's moving parts and debug overlays. The renderer submits the chunk meshes
// itself.
#pragma once

#include "environment/particles/particle_draw_data.h"
#include "vehicle/framework/mesh/component_mesh.h"

#include <span>

class c_scene_vehicle;
class c_scene_vehicle_body;
class c_vehicle_hull;
class mm_camera;
class mm_immediate_drawing;
struct c_component_render_options;

// Adds the body's moving parts. The transforms are those of the body's voxel grid in this frame and the previous one.
// With an `extra_list`, each component also adds its editor-only mesh to it.
void render_body(c_scene_vehicle_body& body, c_mesh_render_list& list, const mm_mat4d& world_transform,
                 const mm_mat4d& previous_transform, const c_component_render_options& options,
                 c_mesh_render_list* extra_list = nullptr);

// Bits of the debug flags.
inline constexpr uint32_t vehicle_debug_hull_volume = 1;
inline constexpr uint32_t vehicle_debug_hull_forces = 2;
inline constexpr uint32_t vehicle_debug_hull_faces = 4;
inline constexpr uint32_t vehicle_debug_water_samples = 8;
inline constexpr uint32_t vehicle_debug_bodies = 0x10; // the four above need it too
inline constexpr uint32_t vehicle_debug_records = 0x1000;

// `enabled_types` says, by component type id, which components draw their overlay.
void draw_vehicle_debug(const c_scene_vehicle& vehicle, mm_immediate_drawing& drawing, const mm_camera& camera,
                        uint32_t flags, std::span<const bool> enabled_types);

// Draws ticks along an arc, from red at its start to green at its end.
void draw_debug_angle_arc(mm_immediate_drawing& drawing, const mm_camera& camera, const mm_vec3d& center,
                          const mm_vec3& axis, const mm_vec3& start_direction, float angle, float radius);
