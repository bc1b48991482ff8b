// A vehicle's visible surfaces and parts as one colored triangle mesh, for exports and pictures.
#pragma once

#include "foundation/math/vector.h"

#include <vector>

class c_scene_vehicle;

struct c_triangle_mesh
{
    struct vertex
    {
        mm_vec3d position; // meters, in the vehicle's frame
        mm_vec3 normal;
        mm_color8 color;
    };

    std::vector<vertex> vertices;
    std::vector<uint32_t> indices; // three per triangle
};

c_triangle_mesh build_triangle_mesh(c_scene_vehicle& vehicle);
