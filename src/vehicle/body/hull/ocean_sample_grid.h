// The surface of the sea around one vehicle body, sampled once a tick and read at every part of its hull.
#pragma once

#include "foundation/math/geometry.h"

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
    /// Covers the box from above.
    void build(const c_scene_ocean& ocean, const mm_aabb& box);
    /// Still water at one level, everywhere.
    void make_flat(float level);

    /// False outside the sampled area, with a height of 0.
    bool get_height(double x, double z, float& height) const;
    bool sample(double x, double z, c_ocean_sample& result) const;

    float min_height = 0;
    float max_height = 0;

private:
    static constexpr uint32_t max_cells = 5; // along each side; a larger box gets larger cells

    struct triangle
    {
        float height = 0; // at the cell's own origin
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

    bool is_flat = true;
    axis x_axis, z_axis;
    triangle triangles[2 * max_cells * max_cells]; // two for each cell, x outermost
};
