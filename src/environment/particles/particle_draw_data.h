// Builds camera-facing quads from particles. Called once per frame, outside the tick, and only by a rendering process.
#pragma once

#include <vector>

#include "environment/particles/particle_groups.h"
#include "render/base/resources/owned_resource.h"

class c_particle_manager;
class c_particle_water_trail_list;
class c_scene_weather_particles;
class c_spray_particle_system;
class c_wake_patch_set;
class c_weather_tornado;

// ---- Vertices, as the shaders read them ----

struct c_particle_sprite_vertex
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec2 uv;
    float values[3] = {}; // For particles: the dissolve factor and two random values.
};
static_assert(sizeof(c_particle_sprite_vertex) == 36);

struct c_particle_fire_vertex
{
    mm_vec3 position;
    mm_vec2 uv;
    float values[3] = {}; // The dissolve factor or heat, and two random values.
};
static_assert(sizeof(c_particle_fire_vertex) == 32);

struct c_particle_spark_vertex
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec3 unused; // Pads the vertex to the plain mesh layout.
};
static_assert(sizeof(c_particle_spark_vertex) == 28);

struct c_wake_vertex
{
    mm_vec3 position;
    mm_vec2 uv;
    mm_vec3 normal;
    float values[3] = {}; // The first value is the fade factor.
};
static_assert(sizeof(c_wake_vertex) == 44);

// A vertex of a rain splash.
struct c_weather_burst_vertex
{
    mm_vec3 position; // Relative to `origin`.
    mm_vec3 origin;
};

// A reusable vertex buffer with four vertices per quad and a fixed capacity.
template <class vertex_type> struct c_quad_buffer
{
    explicit c_quad_buffer(uint32_t most) : capacity(most) {}

    uint32_t count() const { return static_cast<uint32_t>(vertices.size() / 4); }
    bool has_room(uint32_t quads = 1) const { return count() + quads <= capacity; }

    // Creates the geometry and uploads the indices, which never change.
    void create_resources(c_resource_manager_deferred& resources)
    {
        resources.create_geometry(geometry.bind(resources));
        mm_geometry_data<vertex_type> data(capacity * 4, capacity * 6);
        data.fill_quad_indices(capacity);
        resources.update_object_geometry(geometry.get(), data);
    }
    // Uploads the vertices. An empty buffer uploads nothing, so draw only count() quads.
    void send(c_resource_manager_deferred& resources) const
    {
        if (vertices.empty())
            return;
        mm_geometry_data<vertex_type> data(count() * 4, 0);
        std::copy(vertices.begin(), vertices.end(), data.get_vertices());
        resources.update_object_geometry_vertices(geometry.get(), data);
    }

    std::vector<vertex_type> vertices;
    uint32_t capacity;
    c_owned_geometry geometry;
};

struct c_particle_draw_buffers
{
    static constexpr uint32_t capacity = 4096;

    void create_resources(c_resource_manager_deferred& resources);
    void send(c_resource_manager_deferred& resources) const;

    c_quad_buffer<c_particle_fire_vertex> fire{capacity};
    c_quad_buffer<c_particle_sprite_vertex> flare{capacity};
    c_quad_buffer<c_particle_fire_vertex> forest_fire{capacity};
    c_quad_buffer<c_particle_sprite_vertex> sprites{capacity}; // Also holds ribbons.
    c_quad_buffer<c_particle_spark_vertex> sparks{capacity};
};

// Two perpendicular vectors in the camera plane. They are the diagonals of each quad.
struct c_particle_view
{
    mm_vec3 a, b;
    mm_vec3d eye = {};
};

// ---- These replace the buffer's contents ----

void build_draw_data(const c_particle_manager& particles, const c_particle_view& view, c_particle_draw_buffers& out);
void build_draw_data(const c_particle_group& group, const c_particle_view& view, mm_color8 color,
                     c_quad_buffer<c_particle_sprite_vertex>& splash, c_quad_buffer<mm_vec3>& droplets);
// Relative to the camera, since a mote is smaller than a float's step far from the origin.
void build_draw_data(const c_particle_ambient_field& field, const mm_vec3d& camera, const c_particle_view& view,
                     c_quad_buffer<mm_vec3>& out);
void build_draw_data(const c_particle_water_trail_list& water, const c_particle_view& view, mm_color8 color,
                     float width_factor, c_quad_buffer<c_particle_sprite_vertex>& out);
void build_draw_data(const c_scene_weather_particles& weather, const c_particle_view& view,
                     c_quad_buffer<c_weather_burst_vertex>& out);
void render_debris(const c_weather_tornado& tornado, const c_particle_view& view,
                   c_quad_buffer<c_particle_sprite_vertex>& out);
void build_droplet_draw_data(const c_particle_droplets& droplets, const c_particle_view& view,
                             c_quad_buffer<mm_vec3>& out); // For a vehicle body's droplets.

// Each level of detail below 8 doubles the particle size.
void build_billboards(const c_spray_particle_system& spray, const c_particle_view& view, mm_color8 color,
                      uint32_t level, c_quad_buffer<c_particle_sprite_vertex>& out);
void build_geometry(const c_wake_patch_set& wake, c_quad_buffer<c_wake_vertex>& out);

// These append to the buffers. `size_factor` scales all particles.
void build_fire_draw_data(const c_particle_manager& particles, const c_particle_view& view, float size_factor,
                          c_particle_draw_buffers& out);
void build_forest_fire_draw_data(const c_particle_manager& particles, const c_particle_view& view, float size_factor,
                                 c_particle_draw_buffers& out);
void build_flare_draw_data(const c_particle_manager& particles, const c_particle_view& view,
                           c_particle_draw_buffers& out);
void build_spark_draw_data(const c_particle_manager& particles, c_particle_draw_buffers& out);
