#include "environment/drawing/environment_resources.h"

#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_lightning.h"
#include "environment/sky/scene_sky.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "render/base/resources/resource_texture.h"
#include "vehicle/body/effects/vehicle_spray.h"

// Builds the name of a numbered file.
static mm_string get_file(const char* start, uint32_t number, const char* end)
{
    return mm_string((start + std::to_string(number) + end).c_str());
}

c_environment_resources::c_environment_resources(mm_file_system& files, c_resource_manager_deferred& manager,
                                                 const c_scene_sky& sky)
    : sky_dome(files, manager, "meshes/sky_sphere.mesh"), resources(manager)
{
    create_sea();
    for (uint32_t i = 0; i < disc_count; ++i)
    {
        resources.create_texture(get_file("graphics/effects/sun_", i, ".txtr"), sun[i].bind(resources),
                                 e_texture_filter::linear);
        resources.create_texture(get_file("graphics/effects/moon_", i, ".txtr"), moon[i].bind(resources),
                                 e_texture_filter::linear);
    }
    create_disc(sky);
    send_stars(sky);
    for (uint32_t i = 0; i < c_scene_clouds::mesh_count; ++i)
        clouds.emplace_back(files, resources, get_file("meshes/cloud_0", i + 2, ".mesh"));
    for (uint32_t i = 0; i < c_scene_lightning::mesh_count; ++i)
        lightning_bolts.emplace_back(files, resources, get_file("meshes/lightning_state_0", i + 1, ".mesh"));
    create_weather_pools();
    wind_particles.create_resources(resources);
    resources.create_texture("graphics/effects/wind_particle_2.txtr", wind_streak_texture.bind(resources),
                             e_texture_filter::linear);

    particles.create_resources(resources);
    ambient.create_resources(resources);
    water_trails.create_resources(resources);
}

void c_environment_resources::create_sea()
{
    for (uint32_t level = 0; level < std::size(ocean_mesh_sides); ++level)
    {
        const std::vector<uint16_t> indices = create_mesh_indices(ocean_mesh_sides[level]);
        mm_geometry_data<mm_vec3> data(0, static_cast<uint32_t>(indices.size()));
        std::copy(indices.begin(), indices.end(), data.get_indices());
        resources.create_geometry(water[level].bind(resources));
        resources.update_object_geometry_indices(water[level].get(), data);
    }
}

void c_environment_resources::create_disc(const c_scene_sky& sky)
{
    static constexpr float half = 4800;

    mm_geometry_data<c_sky_disc_vertex> data(4, 6);
    c_sky_disc_vertex* const vertices = data.get_vertices();
    vertices[0] = {{-half, -half, 0}, sky.disc_color, {0, 0}};
    vertices[1] = {{-half, half, 0}, sky.disc_color, {0, 1}};
    vertices[2] = {{half, half, 0}, sky.disc_color, {1, 1}};
    vertices[3] = {{half, -half, 0}, sky.disc_color, {1, 0}};
    data.fill_quad_indices(1);
    resources.create_geometry(disc.bind(resources));
    resources.update_object_geometry(disc.get(), data);
}

void c_environment_resources::send_stars(const c_scene_sky& sky)
{
    mm_geometry_data<c_scene_sky::star_vertex> data(sky.stars.size(), sky.stars.size() / 4 * 6);
    std::copy(sky.stars.begin(), sky.stars.end(), data.get_vertices());
    data.fill_quad_indices(sky.stars.size() / 4);
    resources.create_geometry(stars.bind(resources));
    resources.update_object_geometry(stars.get(), data);
}

void c_environment_resources::create_weather_pools()
{
    // A drop is a ring of four vertices between a point above it and one below. A flake is two triangles.
    static constexpr uint32_t drop[] = {0, 1, 4, 1, 2, 4, 2, 3, 4, 3, 0, 4, 1, 0, 5, 2, 1, 5, 3, 2, 5, 0, 3, 5};
    static constexpr uint32_t flake[] = {0, 1, 2, 2, 3, 0};
    static constexpr uint32_t index_count = 96000; // 4000 drops or 16000 flakes

    for (uint32_t pool = 0; pool < 3; ++pool)
    {
        const std::span<const uint32_t> shape = pool == 0 ? std::span(drop) : std::span<const uint32_t>(flake);
        const uint32_t shape_size = static_cast<uint32_t>(shape.size()), vertex_count = pool == 0 ? 6 : 4;
        mm_geometry_data<mm_vec3> data(0, index_count);
        for (uint32_t i = 0; i < index_count; ++i)
            data.get_indices()[i] = static_cast<uint16_t>(i / shape_size * vertex_count + shape[i % shape_size]);
        resources.create_geometry(weather_pools[pool].bind(resources));
        resources.update_object_geometry_indices(weather_pools[pool].get(), data);
    }
    bursts.create_resources(resources);
}

// ---- Once a frame ----

void c_environment_resources::send(const c_particle_manager& manager, const c_particle_view& view)
{
    build_draw_data(manager, view, particles);
    particles.send(resources);
}

void c_environment_resources::send(const c_particle_group_list& list, const c_particle_view& view, mm_color8 color)
{
    while (groups.size() < list.groups.size())
    {
        group& added = groups.emplace_back();
        added.splash_geometry.create_resources(resources);
        added.droplet_geometry.create_resources(resources);
    }
    for (uint32_t i = 0; i < list.groups.size(); ++i)
    {
        build_draw_data(*list.groups[i], view, color, groups[i].splash_geometry, groups[i].droplet_geometry);
        groups[i].splash_geometry.send(resources);
        groups[i].droplet_geometry.send(resources);
    }
}

void c_environment_resources::send(const c_particle_ambient_field& field, const mm_vec3d& camera,
                                   const c_particle_view& view)
{
    ambient_origin = camera;
    build_draw_data(field, camera, view, ambient);
    ambient.send(resources);
}

void c_environment_resources::send(const c_particle_water_trail_list& water_list, const c_particle_view& view,
                                   mm_color8 color, float width_factor)
{
    build_draw_data(water_list, view, color, width_factor, water_trails);
    water_trails.send(resources);
}

void c_environment_resources::send(std::span<const c_vehicle_spray* const> bodies, const c_particle_view& view,
                                   mm_color8 color, float width_factor, uint32_t level_of_detail)
{
    const auto for_each_buffer = [](body_spray& drawn, auto visit)
    {
        visit(drawn.wake_patches);
        visit(drawn.particles);
        visit(drawn.droplets);
        visit(drawn.water_trails);
    };
    while (body_sprays.size() < bodies.size())
        for_each_buffer(body_sprays.emplace_back(), [&](auto& buffer) { buffer.create_resources(resources); });
    for (size_t i = 0; i < bodies.size(); ++i)
    {
        body_spray& drawn = body_sprays[i];
        build_geometry(bodies[i]->wake_patches, drawn.wake_patches);
        build_billboards(bodies[i]->particles, view, color, level_of_detail, drawn.particles);
        build_droplet_draw_data(bodies[i]->droplets, view, drawn.droplets);
        build_draw_data(bodies[i]->water_trails, view, color, width_factor, drawn.water_trails);
        for_each_buffer(drawn, [&](const auto& buffer) { buffer.send(resources); });
    }
}

void c_environment_resources::send(const c_scene_weather& weather, const c_particle_view& view)
{
    while (tornadoes.size() < weather.tornadoes.size())
        tornadoes.emplace_back(1024).create_resources(resources);
    for (uint32_t i = 0; i < weather.tornadoes.size(); ++i)
    {
        render_debris(weather.tornadoes[i], view, tornadoes[i]);
        tornadoes[i].send(resources);
    }
}

void c_environment_resources::send(const c_scene_weather_particles& weather, const c_particle_view& view)
{
    build_draw_data(weather, view, bursts);
    bursts.send(resources);
}
