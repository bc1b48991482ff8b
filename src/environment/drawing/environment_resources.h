// What the sea, the sky and the particles around need to be drawn. Only a machine that draws has it, for as long as a
// session lasts; a dedicated server never makes one.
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

class c_environment_resources
{
public:
    c_environment_resources(mm_file_system& files, c_resource_manager_deferred& resources, const c_scene_sky& sky);

    void send_stars(const c_scene_sky& sky); // again whenever they change

    // ---- Once a frame, and not during the tick. The colours are those of the light on the water ----

    void send(const c_particle_manager& particles, const c_particle_view& view);
    void send(const c_particle_group_list& list, const c_particle_view& view, mm_color8 color);
    void send(const c_particle_ambient_field& field, const mm_vec3d& camera, const c_particle_view& view);
    void send(const c_particle_water_trail_list& water, const c_particle_view& view, mm_color8 color,
              float width_factor);
    void send(std::span<const c_vehicle_spray* const> bodies, const c_particle_view& view, mm_color8 color,
              float width_factor, uint32_t level_of_detail);
    void send(const c_scene_weather& weather, const c_particle_view& view); // the debris of tornadoes
    void send(const c_scene_weather_particles& weather, const c_particle_view& view);

    // ---- The sea, by its levels of detail: only the triangles ----

    c_owned_geometry water[std::size(ocean_mesh_sides)];

    // ---- The sky ----

    static constexpr uint32_t disc_count = 5; // pictures each of the sun and the moon

    c_owned_mesh sky_dome;
    c_owned_texture sun[disc_count], moon[disc_count];
    c_owned_geometry disc;
    c_owned_geometry stars;
    std::vector<c_owned_mesh> clouds; // by the clouds' index, as the next by the bolt's
    std::vector<c_owned_mesh> lightning_bolts;

    // ---- Rain and snow: only the triangles, of six vertices a drop and four a flake ----

    c_owned_geometry weather_pools[3];
    c_quad_buffer<c_weather_burst_vertex> bursts{5423};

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
    c_quad_buffer<c_particle_sprite_vertex> water_trails{1024};
    std::vector<group> groups; // in the order of the list; they stay for later ones
    std::vector<c_quad_buffer<c_particle_sprite_vertex>> tornadoes; // as these do
    std::vector<body_spray> body_sprays;                            // and these

private:
    void create_sea();
    void create_disc(const c_scene_sky& sky);
    void create_weather_pools();

    c_resource_manager_deferred& resources;
};
