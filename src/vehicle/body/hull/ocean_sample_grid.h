// A grid of ocean surface samples around one vehicle body. It is filled once per tick and read for every hull node.
#pragma once

#include "foundation/math/geometry.h"
#include <functional>

class c_scene_ocean;

struct c_ocean_sample
{
    float height = 0;
    mm_vec3 normal = {0, 1, 0};
    mm_vec3 velocity;
};

class c_ocean_sample_grid
{
public:
    // Samples the ocean over the box's horizontal extent. Its velocity is that at the top of the box.
    void build(const c_scene_ocean& ocean, const mm_aabb& box);
    // Replaces the samples with unbounded flat water at the given level.
    void make_flat(float level, const mm_vec3& velocity);

    // Both return false, and a height of 0, outside the sampled area and before the first build or make_flat.
    bool get_height(double x, double z, float& height) const;
    bool sample(double x, double z, c_ocean_sample& result) const;

    // Visits the sampled surface, for the debug view. A flat grid has no triangles.
    void
    for_each_triangle(const std::function<void(const mm_vec3d (&corners)[3], const mm_vec3& velocity)>& visit) const;

    float min_height = 0;
    float max_height = 0;

private:
    static constexpr uint32_t max_cells = 5; // per side; a larger box gets larger cells

    struct triangle
    {
        float height = 0; // at the cell's origin
        float slope_x = 0, slope_z = 0;
        mm_vec3 normal;
        mm_vec3 velocity;
    };

    struct axis
    {
        double origin = 0;
        float cell_size = 0;
        uint32_t cells = 0;

        void cover(double min, double max);
        bool find(double position, uint32_t& cell, float& fraction) const;
    };

    const triangle* find(double x, double z, float& height) const;

    bool is_flat = false;
    mm_vec3 flat_velocity;
    axis x_axis, z_axis;
    triangle triangles[2 * max_cells * max_cells]; // two per cell, ordered by x, then z
};
