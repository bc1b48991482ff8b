// Draws the sun, the moon, the stars, the clouds, the sky dome and the patches of the ocean's surface.
#include "environment/drawing/environment_resources.h"
#include "environment/ocean/ocean_surface_table.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_sky.h"
#include "render/scene/draw_lists/world_build.h"
#include "scene/sky_state.h"

namespace
{
constexpr double ocean_cell_side = c_ocean_surface_table::patch_length;

struct ocean_vertex
{
    mm_vec3 position;
    mm_vec2 uv; // x is the foam, 0 to 1.
    mm_vec3 normal;
};

// Uploads this tick's waves at every level of detail. The sea is flat until the first waves are computed.
void send_ocean_vertices(const c_world_build& build)
{
    using table = c_ocean_surface_table;
    const table* const waves = build.scene.ocean->get_surface_table();
    for (uint32_t level = 0; level < std::size(ocean_mesh_sides); ++level)
    {
        const uint32_t side = ocean_mesh_sides[level], step = table::side / side;
        mm_geometry_data<ocean_vertex> data((side + 1) * (side + 1), 0);
        ocean_vertex* next = data.get_vertices();
        for (uint32_t row = 0; row <= table::side; row += step)
            for (uint32_t column = 0; column <= table::side; column += step)
            {
                if (!waves)
                {
                    const auto at_rest = [](uint32_t node)
                    { return static_cast<float>(node) * table::spacing - table::patch_length / 2; };
                    *next++ = {{at_rest(column), 0, at_rest(row)}, {}, {0, 1, 0}};
                    continue;
                }
                const table::nodes& nodes = waves->get_nodes();
                const uint32_t i = row * table::nodes::row_length + column;
                *next++ = {{nodes.x[i], nodes.surface[i].height, nodes.z[i]}, {nodes.foam[i], 0}, nodes.normal[i]};
            }
        build.deferred.update_object_geometry_vertices(build.environment.water[level].get(), data);
    }
}

// Returns how far the waves reach beyond the edges and the height of a patch at rest.
mm_vec3d get_wave_reach(const c_ocean_surface_table* waves)
{
    mm_vec3 reach = {ocean_cell_side / 2, 1, ocean_cell_side / 2};
    for (uint32_t i = 0; waves && i < c_ocean_surface_table::nodes::count; ++i)
    {
        const c_ocean_surface_table::nodes& nodes = waves->get_nodes();
        reach = {max(reach.x, std::abs(nodes.x[i])), max(reach.y, std::abs(nodes.surface[i].height)),
                 max(reach.z, std::abs(nodes.z[i]))};
    }
    return vec3d_init_from_vec3(reach) - mm_vec3d{ocean_cell_side / 2, 0, ocean_cell_side / 2};
}

// A square of cells. Cell (0, 0) is the one under the camera.
struct ocean_node
{
    int32_t x, z, size;
};

// Returns the distance in cells from the camera to the node's nearer edge on one axis.
int32_t get_nearer_edge(int32_t start, int32_t size)
{
    return min(std::abs(start), std::abs(start + size));
}

void add_ocean_node(const c_world_build& build, const ocean_node& node, int32_t remoteness, const mm_vec3d& reach)
{
    const double size = node.size, half = ocean_cell_side * size / 2;
    const auto get_center = [&](double camera, int32_t start)
    { return (std::floor(camera / ocean_cell_side + 0.5) + start - 0.5) * ocean_cell_side + half; };
    const double x = get_center(build.camera.x, node.x), z = get_center(build.camera.z, node.z);

    mm_mat4d transform;
    double height = mat4d_get_translation(build.surface_offset).y;
    if (node.size > 1)
    {
        // Coarse patches are flatter, lie lower and reach towards the camera, which hides the cracks between sizes.
        const int32_t dx = get_nearer_edge(node.x, node.size), dz = get_nearer_edge(node.z, node.size);
        transform = make_scaling(size * (dx > dz ? 1.05 : 1), 1 / std::log2(size), size * (dx < dz ? 1.05 : 1));
        height -= 0.5 * std::log2(size);
    }
    mat4d_get_translation(transform) = {x, height, z};
    const uint32_t level = min(truncate_to_u32(remoteness * 0.4), 5u);
    const mm_vec3d extent = {half + reach.x * size, reach.y, half + reach.z * size}, center = {x, 0, z};
    build.set.add_ocean_patch(build.environment.water[level].get(), transform,
                              build.scene.ocean->expand_bounds_for_tsunami({center - extent, center + extent}), level);
}
} // namespace

void draw_sun_moon_and_stars(const c_world_build& build)
{
    constexpr float light_scale = 3;
    const c_sky_state& sky = *build.scene.sky_state;
    const c_environment_resources& environment = build.environment;
    // Thicker fog and clouds select hazier textures.
    const float haze = 4 * max(build.set.haze, build.set.cloud_cover);
    const uint32_t index = min(truncate_to_u32(haze), 3u);
    const float blend = clamped(haze - static_cast<float>(index), 0.0f, 1.0f);
    const mm_vec3 color = vec3_normalized(sky.colors[2]) * (clamped(vec3_length(sky.colors[2]), 0.5f, 1.0f) *
                                                            build.sky_gain * (1 - build.set.cloud_cover) / light_scale);
    const auto add_disc = [&](const c_owned_texture* textures, mm_mat4d transform, float brightness)
    {
        mat4d_get_translation(transform) += build.camera;
        for (uint32_t i = 0; i < 2; ++i)
            build.set.add_additive_textured_item(textures[index + i].get(), environment.disc.get(), transform,
                                                 color * (std::pow(i ? blend : 1 - blend, 1 / 2.2f) * brightness));
    };
    add_disc(environment.sun, sky.sun_transform, 3);
    add_disc(environment.moon, sky.moon_transform, 5);

    mm_mat4d stars = sky.moon_transform;
    mat4d_get_translation(stars) = build.camera;
    // Not from the clock, since photo mode can show another time.
    const float night = (1 - static_cast<float>(sky.sun_transform.columns[2].xyz.y)) / 2;
    build.set.add_stars(environment.stars.get(), stars,
                        max(1 - 4 * build.set.haze, 0.0f) * night * (1 - build.set.cloud_cover));
}

void draw_clouds(const c_world_build& build)
{
    for (const c_scene_cloud& cloud : build.scene.clouds->clouds)
        if (cloud.mesh_index < build.environment.clouds.size())
            submit_smoke_mesh(build.set, build.environment.clouds[cloud.mesh_index].get(), cloud.transform,
                              cloud.previous_transform);
}

void draw_sky_dome(const c_world_build& build)
{
    mm_mat4d& transform = build.scene.sky->dome_transform;
    mat4d_get_translation(transform) = build.camera;
    submit_sky_mesh(build.set, build.environment.sky_dome.get(), transform, transform, /*light factor*/ 0);
}

void draw_ocean_patches(const c_world_build& build)
{
    if (!build.is_frozen)
        send_ocean_vertices(build);
    const int32_t reach =
        1 << truncate_to_u32(clamped(std::ceil(std::log2(build.set.draw_distance / ocean_cell_side)), 0.0, 16.0));
    const int32_t altitude = round_to_int(clamped(build.camera.y - 1000, 0.0, 1e6) / 50);
    const mm_vec3d wave_reach = get_wave_reach(build.scene.ocean->get_surface_table());
    std::vector<ocean_node> queue = {{-reach, -reach, 2 * reach}};
    for (size_t i = 0; i < queue.size(); ++i)
    {
        const ocean_node node = queue[i];
        const int32_t remoteness =
            max(get_nearer_edge(node.x, node.size), get_nearer_edge(node.z, node.size)) + altitude;
        if (node.size == 1 || node.size <= remoteness - 6)
        {
            add_ocean_node(build, node, remoteness, wave_reach);
            continue;
        }
        const int32_t half = node.size / 2;
        for (const int32_t x : {node.x, node.x + half})
            for (const int32_t z : {node.z, node.z + half})
                queue.push_back({x, z, half});
    }
}
