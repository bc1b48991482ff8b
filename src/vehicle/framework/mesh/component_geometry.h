// Adds a component definition's meshes and surfaces to render lists.
//
// A mirrored definition uses the original meshes with its mirror matrix. Nothing here calls OpenGL.
#pragma once

#include "vehicle/framework/mesh/component_mesh.h"

struct c_vehicle_component_definition;

// Parameters for adding a component's moving parts to a render list.
struct c_component_drawing
{
    c_mesh_render_list& list;
    mm_mat4d world_transform;
    mm_mat4d second_transform; // the previous frame's transform
    c_component_colors colors = {{255, 255, 255, 255}, {255, 255, 255, 255}, {255, 255, 255, 255}};
    bool flag_1 = false;
    bool option = false; // applies to layer 0 only
};

// Adds a whole component in its rest pose: first its meshes, then its surfaces.
void build_component_geometry(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                              const mm_mat4d& world_transform, bool use_outlined, const c_component_colors& colors);
void render_surfaces(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                     const mm_mat4d& world_transform, bool use_outlined, const c_component_colors& colors,
                     bool buoyancy_surfaces);
// Appends the definition's static mesh to a body's merged mesh.
void add_to_static_mesh(const c_vehicle_component_definition& definition, c_vehicle_mesh_part& mesh,
                        const mm_mat4& transform, const c_component_colors& colors);

void render_mesh_0(const c_vehicle_component_definition& definition, const c_component_drawing& drawing);
void render_mesh_1(const c_vehicle_component_definition& definition, const c_component_drawing& drawing);
// These add a single layer of the mesh.
void render_mesh_0_pieces(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                          uint32_t layer, float value);
void render_mesh_1_pieces(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                          uint32_t layer, float value);
// Adds the mesh that is only shown in the editor.
void render_editor_mesh(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                        const mm_mat4d& world_transform);
// Adds a mesh that several definitions share. Does nothing for null.
void add_mesh_resource_to_render_list(const c_component_mesh* mesh, const c_component_drawing& drawing,
                                      bool cull_front);
