// The 58 kinds of polygon that make up a vehicle body's surfaces, and how they adjoin each other.
//
// | kinds    |                                                                                              |
// | 0 to 5   | the voxel's full faces +x, -x, +y, -y, +z, -z                                                |
// | 6 to 29  | quarters of them: kind 6 + 6 * quarter + face, a triangle from one side to the face's center |
// | 30 to 41 | slopes through two opposite edges of the voxel                                               |
// | 42 to 57 | triangles through three of its corners, 50 to 57 being 42 to 49 seen from behind             |
#pragma once

#include <cstdint>
#include <vector>

#include "foundation/math/matrix.h"

using voxel_face_kind = uint32_t;

inline constexpr uint32_t voxel_face_kind_count = 58;
inline constexpr voxel_face_kind voxel_first_slope_kind = 30; // the kinds below lie on the voxel's faces
inline constexpr uint32_t voxel_face_edge_count = 264;

// A face that continues a surface across an edge.
struct voxel_face_edge_link
{
    int32_t turn = 0; // in steps of 45 degrees: 4 goes straight on, 8 is folded back onto the other side
    mm_vec3i offset;  // from this face's voxel to the other's
    uint32_t edge = 0;
    voxel_face_kind kind = 0;
};

struct voxel_face_edge
{
    uint32_t id = 0;
    voxel_face_kind kind = 0;
    mm_vec3i start, end;                     // half voxels from the voxel's center
    std::vector<voxel_face_edge_link> links; // the sharpest turn to the inside first
};

struct voxel_face_kind_entry
{
    voxel_face_kind kind = 0;
    std::vector<voxel_face_edge> edges; // around the polygon; edge j starts at corner j
    mm_vec3 reference_point;            // from the voxel's center in meters: where forces act on the face
    mm_mat3i rotation;                  // turns the first polygon of its family (kinds 2, 8, 30, 43, 51) to this one
};

struct voxel_face_table
{
    voxel_face_kind_entry kinds[voxel_face_kind_count];
    const voxel_face_edge* edges[voxel_face_edge_count]; // by id
};

// Built by the first call, from any thread.
const voxel_face_table& get_voxel_face_table();

// Returns the outward normal, or (0, 1, 0) for an invalid kind.
mm_vec3i voxel_face_kind_normal(voxel_face_kind kind);
mm_vec3 voxel_face_kind_unit_normal(voxel_face_kind kind);
// Returns the kind that covers the same area from the other side: in the neighboring voxel for faces and quarters, in
// the same voxel for the others.
voxel_face_kind voxel_face_kind_mate(voxel_face_kind kind);
// Returns the offset from the face's voxel to its mate's.
mm_vec3i voxel_face_kind_mate_offset(voxel_face_kind kind);
// Returns the area in square meters, or 0 for an invalid kind.
float voxel_face_kind_area(voxel_face_kind kind);
const mm_mat3i& voxel_face_kind_rotation(voxel_face_kind kind);

// The kinds that a component's surface covers: none, one or two. The matrix is the component's rotation times the
// surface's own, the direction its outward normal in the body.
uint32_t surface_shape_to_face_kinds(const mm_mat3i& matrix, uint32_t shape, const mm_vec3i& direction,
                                     voxel_face_kind& first, voxel_face_kind& second);

// Returns a position in meters, slightly off the face, for drawing one end (`point`, in half voxels) of an edge.
mm_vec3 voxel_face_edge_anchor(uint32_t edge, const mm_vec3i& voxel, const mm_vec3i& point);
