// The records of the emitter registry: heat, radiation, sound and other effects that objects publish for sensors.
#pragma once

#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"

class c_pseudo_object;
class c_scene_vehicle_component_base;
class mm_archive;
struct c_vehicle_compartment;
struct mm_physics_scene_object;

// ---- Heat and hazards ----

// A heater, furnace or reactor. Its owner updates the transform and the level every tick.
struct c_scene_heat_source
{
    bool is_box = false;
    mm_mat4d transform; // Local to world. A sphere is centered on the translation.
    mm_mat4d inverse_transform;
    mm_vec3 size;    // Full extents of a box; for a sphere, x is the radius.
    float level = 0; // 0 to 1
    float temperature = 40;

    float get_level_at(const mm_vec3d& point) const; // Falls off with the distance from the surface.
    bool contains(const mm_vec3d& point) const;
};

struct c_scene_radiation_source
{
    mm_vec3d position;
    float strength = 0;
    uint32_t vehicle_id = 0;
    const c_vehicle_compartment* owner = nullptr; // The compartment that contains it; updated every tick.
    // The compartments that it touches. A source in a wall or floor radiates into these only.
    std::vector<const c_vehicle_compartment*> rooms;
};

// An area contaminated by a reactor leak. It decays over time.
struct c_scene_fallout_spot
{
    static constexpr float reach = 200;

    mm_vec3d pos;
    float radius = reach;
    float rad = 0; // Radiation level at the center.

    void serialize(mm_archive& archive);
};

// Volcanic smoke, ash or lava, which reduces visibility and air quality.
struct c_scene_volcanic_source
{
    mm_vec3d position;
    float intensity = 0;
    float radius = 0;
};

// ---- Sensors and signals ----

// A player sensor: counts the characters within its volume.
struct player_sensor_entry
{
    bool is_sphere = false; // If false, the volume is the hemisphere along `axis`.
    mm_vec3d position;
    float radius = 1;
    uint32_t mask = 0;  // Character types to count: bit 0 players, bits 1 and 2 non-player characters.
    uint32_t count = 0; // Characters detected in this tick.
    mm_vec3d axis;
    uint32_t vehicle_id = 0; // The vehicle that the sensor and the characters must be on; 0 for none.
    uint32_t body_id = 0;
    uint32_t compartment_index = 0;
    uint64_t owner_key = 0; // of the sensor's vehicle, see c_search_turns
};

struct c_scene_audio_capture
{
    mm_ring_queue<int32_t> samples;
    mm_vec3d position;
    int32_t owner_id = -1;
    bool is_active = false;
};

struct c_scene_audio_source
{
    mm_ring_queue<int32_t> samples;
    float range = 20;
    float level = 0;
    mm_vec3 position;
    int32_t owner_id = -1;
    uint32_t flags = 0;
};

// A beacon on a vehicle or in an item. For an item, vehicle_global_id is 0 and body_id is the object's id.
struct c_scene_transponder
{
    int32_t vehicle_global_id = 0;
    int32_t body_id = 0;
    mm_vec3i voxel_position;
    bool is_transmitting = true;
    mm_vec3d position;
};

struct c_scene_laser_point
{
    mm_vec3d position;
    int32_t channel = 0;
    bool is_infrared = false;
};

// A chaff cloud, which radars detect as a target.
struct c_scene_radar_return
{
    // Returns the mass of an object that reflects as much. A fresh cloud outshines ships of thousands of tonnes, and
    // after four seconds still one of 2,000.
    float get_signal_size() const { return strength * 20'000; }

    mm_vec3d position;
    float strength = 0; // Also the remaining lifetime in ticks.
};

// A vehicle that isn't loaded, as radars see it.
struct c_scene_vehicle_snapshot
{
    mm_vec3d position;
    float strength = 0;
    uint32_t vehicle_id = 0;
};

// Engine noise that sonars detect.
struct c_scene_engine_noise
{
    mm_vec3d position;
    float level = 0;
    uint32_t vehicle_id = 0;
};

// Something that a radar or a sonar can detect.
struct c_signal_source
{
    float signal_size = 0; // an object's mass, or the strength of chaff or of a noise
    mm_vec3d position;
    mm_physics_scene_object* object = nullptr; // null for chaff, noises and unloaded vehicles
    uint32_t vehicle_id = 0;                   // 0 unless it is a vehicle
};

// A sound that creatures and characters notice.
struct c_scene_influence_sphere
{
    mm_vec3d position;
    float radius = 0;
    float radius_squared = 0;
    uint32_t start = 0; // the registry's tick
};

// ---- Resource collection ----

// A loose piece of ore or another resource.
struct c_scene_object_point
{
    mm_vec3d position;
    uint32_t resource_type = 0;
    c_pseudo_object* object = nullptr;
};

// The intake of a hopper or furnace, which collects loose resources.
struct c_scene_steam_entry
{
    mm_mat4d transform;
    mm_aabb box;                 // Local to `transform`.
    uint32_t accepted_types = 0; // a bit for each resource type
    c_scene_vehicle_component_base* component = nullptr;
};

// The position and radius of an explosion in this tick.
struct c_blast_marker
{
    mm_vec3d position;
    float radius = 0;
};
