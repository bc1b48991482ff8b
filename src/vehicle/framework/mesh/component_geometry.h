// What is drawn of a component's definition: its meshes and surfaces, placed in the world.
//
// A mirrored definition is drawn with the meshes of the file under its mirror matrix. Nothing here draws: the lists are
// for whoever does.
#pragma once

#include "vehicle/framework/mesh/component_mesh.h"

struct c_vehicle_component_definition;

/// How a component's moving parts are added to a render list.
struct c_component_drawing
{
    c_mesh_render_list& list;
    mm_mat4d world_transform;
    mm_mat4d second_transform; // of the frame before
    c_component_colours colours = {{255, 255, 255, 255}, {255, 255, 255, 255}, {255, 255, 255, 255}};
    bool flag_1 = false;
    bool option = false; // of the first layer
};

/// A whole component at rest: its meshes as its family poses them, then its surfaces.
void build_component_geometry(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                              const mm_mat4d& world_transform, bool use_outlined, const c_component_colours& colours);
void render_surfaces(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                     const mm_mat4d& world_transform, bool use_outlined, const c_component_colours& colours,
                     bool buoyancy_surfaces);
/// Into the merged mesh of a body.
void add_to_static_mesh(const c_vehicle_component_definition& definition, c_mesh_build_data& mesh,
                        const mm_mat4& transform, const c_component_colours& colours);

void render_mesh_0(const c_vehicle_component_definition& definition, const c_component_drawing& drawing);
void render_mesh_1(const c_vehicle_component_definition& definition, const c_component_drawing& drawing);
void render_mesh_2(const c_vehicle_component_definition& definition, const c_component_drawing& drawing);
/// One layer.
void render_mesh_0_pieces(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                          uint32_t layer, float value);
void render_mesh_1_pieces(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                          uint32_t layer, float value);
/// What shows in the editor only.
void render_editor_mesh(const c_vehicle_component_definition& definition, c_mesh_render_list& list,
                        const mm_mat4d& world_transform);
/// One of the meshes that several definitions share; null adds nothing.
void add_mesh_resource_to_render_list(const c_component_mesh* mesh, const c_component_drawing& drawing,
                                      bool cull_front);
