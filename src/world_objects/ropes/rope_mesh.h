// The six-sided tube that a rope is drawn as. It is rebuilt every tick.
#pragma once

#include <vector>

#include "foundation/math/vector.h"
#include "render/base/resources/owned_resource.h"

struct mm_physics_rope;

struct c_rope_vertex
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec3 normal;
    mm_vec3 motion; // displacement since the previous build
};
static_assert(sizeof(c_rope_vertex) == 40);

class c_rope_mesh
{
public:
    static constexpr uint32_t side_count = 6;
    static constexpr uint32_t vertices_per_node = side_count * 4;

    void build(const mm_physics_rope& rope, mm_color8 color, float width);
    void upload(c_resource_manager_deferred& resources);

    // The vertices are relative to it: far from the world's center, a float's step is almost as wide as a rope.
    mm_vec3d origin;
    std::vector<c_rope_vertex> vertices; // one ring of quads per node; that of the last node is degenerate
    c_owned_geometry geometry;
};
