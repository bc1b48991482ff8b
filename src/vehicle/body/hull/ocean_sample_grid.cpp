#include "vehicle/body/hull/ocean_sample_grid.h"

#include "environment/ocean/scene_ocean.h"

static constexpr float smallest_cell = 3.25f;

void c_ocean_sample_grid::axis::cover(double min, double max)
{
    constexpr double border = 0.25;
    const double first = std::floor((min - border) / smallest_cell);
    const double last = std::max(std::ceil((max + border) / smallest_cell), first + 1);
    origin = first * smallest_cell;
    cells = last - first > max_cells ? max_cells : static_cast<uint32_t>(last - first);
    cell_size = static_cast<float>((last - first) / cells) * smallest_cell;
}

bool c_ocean_sample_grid::axis::find(double position, uint32_t& cell, float& fraction) const
{
    const float cell_position = static_cast<float>(position - origin) / cell_size;
    if (!(cell_position > 0 && cell_position < static_cast<float>(cells)))
        return false;
    cell = static_cast<uint32_t>(cell_position);
    fraction = cell_position - static_cast<float>(cell);
    return true;
}

void c_ocean_sample_grid::make_flat(float level, const mm_vec3& velocity)
{
    is_flat = true;
    flat_velocity = velocity;
    min_height = max_height = level;
}

void c_ocean_sample_grid::build(const c_scene_ocean& ocean, const mm_aabb& box)
{
    is_flat = false;
    x_axis.cover(box.min.x, box.max.x);
    z_axis.cover(box.min.z, box.max.z);

    struct
    {
        float height;
        mm_vec3 velocity;
    } points[max_cells + 1][max_cells + 1];
    min_height = std::numeric_limits<float>::max();
    max_height = std::numeric_limits<float>::lowest();
    for (uint32_t i = 0; i <= x_axis.cells; ++i)
    {
        for (uint32_t j = 0; j <= z_axis.cells; ++j)
        {
            auto& point = points[i][j];
            const mm_vec3d position = {x_axis.origin + i * double(x_axis.cell_size), box.max.y,
                                       z_axis.origin + j * double(z_axis.cell_size)};
            point.height = ocean.get_surface_height_and_velocity(position, point.velocity);
            min_height = std::min(min_height, point.height);
            max_height = std::max(max_height, point.height);
        }
    }

    // Split each cell into two triangles along the diagonal from its high-x corner to its high-z corner.
    for (uint32_t i = 0; i < x_axis.cells; ++i)
    {
        for (uint32_t j = 0; j < z_axis.cells; ++j)
        {
            const auto& high_x = points[i + 1][j];
            const auto& high_z = points[i][j + 1];
            for (const bool is_far : {false, true})
            {
                const auto& third = is_far ? points[i + 1][j + 1] : points[i][j];
                triangle& t = triangles[2 * (i * z_axis.cells + j) + is_far];
                const float rise_x = is_far ? third.height - high_z.height : high_x.height - third.height;
                const float rise_z = is_far ? third.height - high_x.height : high_z.height - third.height;
                t.height = is_far ? high_x.height + high_z.height - third.height : third.height;
                t.slope_x = rise_x;
                t.slope_z = rise_z;
                t.normal = vec3_normalized({-rise_x / x_axis.cell_size, 1, -rise_z / z_axis.cell_size});
                t.velocity = (high_x.velocity + high_z.velocity + third.velocity) / 3;
            }
        }
    }
}

const c_ocean_sample_grid::triangle* c_ocean_sample_grid::find(double x, double z, float& height) const
{
    height = 0;
    uint32_t i, j;
    float u, v;
    if (!x_axis.find(x, i, u) || !z_axis.find(z, j, v))
        return nullptr;
    const triangle& t = triangles[2 * (i * z_axis.cells + j) + (u + v > 1)];
    height = t.height + t.slope_x * u + t.slope_z * v;
    return &t;
}

bool c_ocean_sample_grid::get_height(double x, double z, float& height) const
{
    height = max_height;
    return is_flat || find(x, z, height);
}

bool c_ocean_sample_grid::sample(double x, double z, c_ocean_sample& result) const
{
    result = {};
    result.height = max_height;
    if (is_flat)
    {
        result.velocity = flat_velocity;
        return true;
    }
    const triangle* t = find(x, z, result.height);
    if (t)
    {
        result.normal = t->normal;
        result.velocity = t->velocity;
    }
    return t;
}

void c_ocean_sample_grid::for_each_triangle(
    const std::function<void(const mm_vec3d (&corners)[3], const mm_vec3& velocity)>& visit) const
{
    for (uint32_t index = 0; !is_flat && index < 2 * x_axis.cells * z_axis.cells; ++index)
    {
        const triangle& t = triangles[index];
        const uint32_t i = index / 2 / z_axis.cells, j = index / 2 % z_axis.cells;
        const auto corner = [&](double u, double v) -> mm_vec3d
        {
            return {x_axis.origin + (i + u) * x_axis.cell_size, t.height + t.slope_x * u + t.slope_z * v,
                    z_axis.origin + (j + v) * z_axis.cell_size};
        };
        const mm_vec3d corners[3] = {corner(1, 0), corner(0, 1), corner(index % 2, index % 2)};
        visit(corners, t.velocity);
    }
}
