// GPU resources for the ocean, the sky and particles. They live for one session and only in a process that renders; the
// dedicated server never creates them.
#pragma once

#include <span>

#include "environment/ocean/ocean_mesh.h"
#include "environment/particles/particle_draw_data.h"

class c_scene_sky;
class c_scene_weather;
struct c_vehicle_spray;

struct c_sky_disc_vertex
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec2 uv;
};
static_assert(sizeof(c_sky_disc_vertex) == 24);

// The quads of the wind streaks. Their vertices are all zero; the shader places them.
struct c_wind_particles : c_quad_buffer<std::array<float, 11>>
{
    c_wind_particles() : c_quad_buffer(20 * 400) {}
};

class c_environment_resources
{
public:
    c_environment_resources(mm_file_system& files, c_resource_manager_deferred& resources, const c_scene_sky& sky);

    void send_stars(const c_scene_sky& sky); // Call again whenever the stars change.

    // ---- Uploads: call once per frame, outside the tick. `color` is the light color on the water ----

    void send(const c_particle_manager& particles, const c_particle_view& view);
    void send(const c_particle_group_list& list, const c_particle_view& view, mm_color8 color);
    void send(const c_particle_ambient_field& field, const mm_vec3d& camera, const c_particle_view& view);
    void send(const c_particle_water_trail_list& water, const c_particle_view& view, mm_color8 color,
              float width_factor);
    void send(std::span<const c_vehicle_spray* const> bodies, const c_particle_view& view, mm_color8 color,
              float width_factor, uint32_t level_of_detail);
    void send(const c_scene_weather& weather, const c_particle_view& view); // Uploads tornado debris.
    void send(const c_scene_weather_particles& weather, const c_particle_view& view);

    // ---- Ocean: one index buffer per level of detail ----

    c_owned_geometry water[std::size(ocean_mesh_sides)];

    // ---- The sky ----

    static constexpr uint32_t disc_count = 5; // Number of textures for the sun, and for the moon.

    c_owned_mesh sky_dome;
    c_owned_texture sun[disc_count], moon[disc_count];
    c_owned_geometry disc;
    c_owned_geometry stars;
    std::vector<c_owned_mesh> clouds; // Indexed by a cloud's mesh_index.
    std::vector<c_owned_mesh> lightning_bolts;

    // ---- Rain and snow: index buffers only; a drop has six vertices, a flake four ----

    c_owned_geometry weather_pools[3];
    c_quad_buffer<c_weather_burst_vertex> bursts{5423};

    c_wind_particles wind_particles;
    c_owned_texture wind_streak_texture;

    // ---- Particles ----

    struct group
    {
        c_quad_buffer<c_particle_sprite_vertex> splash_geometry{128};
        c_quad_buffer<mm_vec3> droplet_geometry{1024};
    };

    struct body_spray
    {
        c_quad_buffer<c_wake_vertex> wake_patches{500};
        c_quad_buffer<c_particle_sprite_vertex> particles{1024};
        c_quad_buffer<mm_vec3> droplets{1024};
        c_quad_buffer<c_particle_sprite_vertex> water_trails{1024};
    };

    c_particle_draw_buffers particles;
    c_quad_buffer<mm_vec3> ambient{512};
    mm_vec3d ambient_origin; // The motes' vertices are relative to it.
    c_quad_buffer<c_particle_sprite_vertex> water_trails{1024};
    std::vector<group> groups; // Parallel to the particle group list; unused entries are kept for reuse.
    std::vector<c_quad_buffer<c_particle_sprite_vertex>> tornadoes; // Parallel to the weather's tornadoes.
    std::vector<body_spray> body_sprays;                            // Parallel to the bodies passed to send().

private:
    void create_sea();
    void create_disc(const c_scene_sky& sky);
    void create_weather_pools();

    c_resource_manager_deferred& resources;
};
