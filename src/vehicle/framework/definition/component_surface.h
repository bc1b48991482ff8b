// Surfaces of a component's voxels, and its couplings to adjacent components.
#pragma once

#include <span>

#include "foundation/math/matrix.h"
#include "foundation/string.h"

class mm_archive;
struct c_mesh_build_data;

// The round ports, through which shafts and pipes connect, and the trans_type of those that pass fluids.
inline constexpr uint8_t surface_shape_round_port = 3;
inline constexpr uint8_t surface_passes_fluids = 2;

const mm_mat3i& build_surface_matrix(uint32_t orientation, uint32_t rotation);

struct c_vehicle_component_surface
{
    bool operator==(const c_vehicle_component_surface&) const = default;

    // Returns the rotation from the shape's frame (facing +y) to component space.
    const mm_mat3i& get_matrix() const { return build_surface_matrix(orientation, rotation); }
    mm_mat4 get_transform() const; // get_matrix() plus the voxel's position
    // Returns whether the surface lies in a side of its voxel rather than cutting through it.
    bool is_face_aligned() const;
    mm_vec3 get_normal() const;
    mm_vec3i get_normal_int() const; // not normalized
    // Lists up to four adjacent voxels in which the same plane can continue. Returns their number.
    uint32_t get_fill_neighbour_offsets(mm_vec3i (&offsets)[4]) const;
    // Builds the surface's mesh in component space.
    void build_mesh(c_mesh_build_data& out, bool outlined, bool double_sided) const;

    // The fields are bytes because definitions hold many surfaces.
    mm_vec3i position;       // the voxel
    uint8_t orientation = 0; // the side it faces; see voxel_direction_to_vector
    uint8_t rotation = 0;    // quarter turns around that side, 0 to 3
    uint8_t shape = 0;       // 0 to 67, see surface_shapes.h
    uint8_t trans_type = 0;  // what passes through it; selects the port color
};

// Mirrors about the origin along axis 0, 1 or 2.
void mirror_surfaces(std::span<c_vehicle_component_surface> surfaces, uint32_t axis);

// Returns false if either surface is null or sloped.
bool can_surfaces_join(const c_vehicle_component_surface* a, const c_vehicle_component_surface* b);

struct c_vehicle_component_coupling
{
    void serialize(mm_archive& archive);
    mm_mat4 get_transform() const; // at the center of its face, rotated by the alignment

    mm_vec3i position;
    uint32_t orientation = 0; // the side of the voxel that it lies on
    uint32_t alignment = 0;   // a side index
    mm_mat3i matrix;
    mm_string coupling_type; // only couples with the same type
    mm_string coupling_name;
    uint32_t coupling_gender = 0; // 1 couples with 2; 0 couples with any
    bool alignment_required = false;
    bool allow_bipolar_alignment = false;
};

mm_mat3i build_coupling_matrix(uint32_t orientation);
