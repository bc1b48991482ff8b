// The faces of a component's voxels, and the places where it couples to its neighbours.
#pragma once

#include <span>

#include "foundation/math/matrix.h"
#include "foundation/string.h"

class mm_archive;
struct c_mesh_build_data;

const mm_mat3i& build_surface_matrix(uint32_t orientation, uint32_t rotation);

struct c_vehicle_component_surface
{
    bool operator==(const c_vehicle_component_surface&) const = default;

    /// Turns the shape, which looks to +y, into the component's frame.
    const mm_mat3i& get_matrix() const { return build_surface_matrix(orientation, rotation); }
    mm_mat4 get_transform() const; // the same with the voxel's place
    /// Whether it lies in the side of its voxel, and not across the voxel.
    bool is_face_aligned() const;
    mm_vec3 get_normal() const;
    mm_vec3i get_normal_int() const; // not normalised
    /// Voxels next to this one, at most four, where the same plane may go on. Returns how many.
    uint32_t get_fill_neighbour_offsets(mm_vec3i (&offsets)[4]) const;
    /// Its face as a mesh in the component's frame.
    void build_mesh(c_mesh_build_data& out, bool outlined, bool double_sided) const;

    // Definitions hold many of them.
    mm_vec3i position;       // the voxel
    uint8_t orientation = 0; // the side that it looks to, see voxel_direction_to_vector
    uint8_t rotation = 0;    // quarter turns around that side, 0 to 3
    uint8_t shape = 0;       // 0 to 67, see surface_shapes.h
    uint8_t trans_type = 0;  // what passes through it: the colour of its port
};

/// At the origin, along the axis 0 to 2.
void mirror_surfaces(std::span<c_vehicle_component_surface> surfaces, uint32_t axis);

/// False where one of them is null or crosses its voxel.
bool can_surfaces_join(const c_vehicle_component_surface* a, const c_vehicle_component_surface* b);

struct c_vehicle_component_coupling
{
    void serialize(mm_archive& archive);
    mm_mat4 get_transform() const; // of its face's centre, turned by the alignment

    mm_vec3i position;
    uint32_t orientation = 0; // the side of the voxel that it lies on
    uint32_t alignment = 0;   // a side
    mm_mat3i matrix;
    mm_string coupling_type; // meets its own kind only
    mm_string coupling_name;
    uint32_t coupling_gender = 0; // 1 and 2 go together, 0 with all
    bool alignment_required = false;
    bool allow_bipolar_alignment = false;
};

mm_mat3i build_coupling_matrix(uint32_t orientation);
