// The small records through which things of the world tell others that they are there.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"

class c_pseudo_object;
class c_scene_vehicle_component_base;
class mm_archive;
struct c_vehicle_compartment;

// ---- What harms or warms ----

// Heaters, furnaces and reactors. Its owner moves it and sets its level every tick.
struct c_scene_heat_source
{
    bool is_box = false;
    mm_mat4d transform; // to the world; the centre of a sphere is its translation
    mm_mat4d inverse_transform;
    mm_vec3 size;    // of a box, edge to edge; x is the radius of a sphere
    float level = 0; // 0 to 1
    float temperature = 40;

    float get_level_at(const mm_vec3d& point) const; // fades with the distance from its surface
    bool contains(const mm_vec3d& point) const;
};

struct c_scene_radiation_source
{
    mm_vec3d position;
    float strength = 0;
    const c_vehicle_compartment* owner = nullptr; // the room of a vehicle that it's in, found again every tick
};

// Where a reactor has leaked into the world. It fades.
struct c_scene_fallout_spot
{
    static constexpr float reach = 200;

    mm_vec3d pos;
    float radius = reach;
    float rad = 0; // at the centre

    void serialize(mm_archive& archive);
};

// Smoke, ash and lava of a volcano: it takes the light and the air.
struct c_scene_volcanic_source
{
    mm_vec3d position;
    float intensity = 0;
    float radius = 0;
};

// ---- What sees and hears ----

// Counts the characters near it.
struct c_scene_logic_part_entry
{
    bool is_sphere = false; // otherwise the half of it that lies along the axis
    mm_vec3d position;
    float radius = 1;
    uint32_t mask = 0;  // of character kinds: bit 0 players, 1 and 2 others
    uint32_t count = 0; // of the tick
    mm_vec3d axis;
    uint32_t vehicle_id = 0; // of the vehicle that it and they must be on; 0: on none
    uint32_t body_id = 0;
    uint32_t compartment_index = 0;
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

// A beacon on a vehicle, or on a thing that a character carries: then the vehicle is 0 and the body the thing's id.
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

// A cloud of chaff: radars take it for a target as long as it lasts.
struct c_scene_radar_return
{
    mm_vec3d position;
    float strength = 0; // and the ticks that are left of it
};

// An engine that sonar hears.
struct c_scene_engine_noise
{
    mm_vec3d position;
    float level = 0;
};

// A sound that creatures and characters notice.
struct c_scene_influence_sphere
{
    mm_vec3d position;
    float radius = 0;
    float radius_squared = 0;
    uint32_t age = 0; // ticks
};

// ---- What is gathered ----

// A piece of ore or another resource that lies around.
struct c_scene_object_point
{
    mm_vec3d position;
    uint32_t resource_type = 0;
    c_pseudo_object* object = nullptr;
};

// The opening of a hopper or furnace that takes such pieces in.
struct c_scene_steam_entry
{
    mm_mat4d transform;
    mm_aabb box;                 // in the frame of the transform
    uint32_t accepted_types = 0; // a bit for each resource type
    c_scene_vehicle_component_base* component = nullptr;
};

// Where something has just exploded.
struct c_blast_marker
{
    mm_vec3d position;
    float radius = 0;
};
