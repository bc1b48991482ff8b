// The water effects of a vehicle body: foam and spray from its hull, droplets and jets from its components.
//
// Foam and spray are purely visual, so a dedicated server has none.
#pragma once

#include <vector>

#include "environment/particles/particle_groups.h"
#include "environment/particles/water_trails.h"

// A place where the hull cuts the surface.
struct c_spray_source
{
    mm_vec3d position;
    mm_vec3 velocity; // m/s
    mm_vec3 direction;
    float magnitude = 0;
};

struct c_spray_sources
{
    void clear();

    std::vector<c_spray_source> spray;  // all along the waterline
    std::vector<c_spray_source> trail;  // where the hull slams onto the water
    std::vector<c_spray_source> splash; // where the hull leaves the water
};

struct c_spray_particle
{
    mm_vec3d position;
    mm_vec3 velocity;   // meters a tick
    uint32_t life = 0;  // remaining ticks
    float jitter_a = 0; // -0.5 to 0.5, for the shaders
    float jitter_b = 0;
};

class c_spray_particle_system
{
public:
    static constexpr uint32_t most_particles = 1024;

    void update_body_spray(const c_spray_sources& sources, const mm_vec3& body_velocity); // once a tick

    void update_animal_spray(float strength, const std::vector<mm_vec3d>& sources); // once a tick

    mm_ring_queue<c_spray_particle> particles; // oldest first

private:
    uint32_t get_room() const { return most_particles - particles.size(); }
    void advance();
    void add_spray(const c_spray_source& source);
    void add_trail(const c_spray_source& source);
    void add_splash(const c_spray_source& source);
};

// A square of foam that drifts on the water and grows.
struct c_wake_patch
{
    bool is_active() const { return age < lifetime; }
    float get_half_size() const;

    uint16_t age = 0; // age and lifetime are in ticks
    uint16_t lifetime = 0;
    mm_vec3d position;
    mm_vec3 velocity; // meters a tick
    float angle = 0;  // about the vertical
    float full_half_size = 0;
};

// The size (meters) and number of foam patches.
struct c_spray_emitter_parameters
{
    float slow_size_min = 0.375f;
    float slow_size_max = 0.625f;
    float fast_size_min = 0.5f;
    float fast_size_max = 0.875f;
    float max_magnitude = 25; // the magnitude at which the patches reach their full size and number
    float min_magnitude = 15; // below this magnitude they don't shrink further
    uint32_t min_patches = 50;
};

class c_wake_patch_set : public c_spray_emitter_parameters
{
public:
    static constexpr uint32_t max_body_patches = 500;

    // Sizes the pool. A body's magnitude is its horizontal diagonal in meters.
    void configure(float magnitude, uint32_t base_count);
    // Advances the patches by one tick. An expired patch restarts at one of the sources.
    void update_body(const std::vector<c_spray_source>& sources, const mm_vec3& body_velocity);

    void update_animal(const std::vector<mm_vec3d>& sources);

    std::vector<c_wake_patch> patches;
    float scale = 0;

private:
    c_wake_patch make_patch(const c_spray_source& source, const mm_vec3& body_velocity) const;
};

struct c_vehicle_spray
{
    // Written by the body's task, and read only while none runs.
    c_spray_sources sources;
    c_wake_patch_set wake_patches;
    c_spray_particle_system particles;

    // Logic thread only. The components feed them.
    c_particle_droplets droplets;
    c_particle_water_trail_list water_trails; // the only ones that put out fires
};
