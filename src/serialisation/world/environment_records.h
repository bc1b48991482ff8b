// The environment's records of meteors, oil deposits and drill rods.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

class c_scene_vehicle_component_base;
class mm_archive;
struct mm_physics_scene_object;

struct c_env_meteor
{
    mm_vec3d pos;
    mm_vec3d vel;
    float scale = 0;
    bool tsunami_impact = false;

    void serialize(mm_archive& archive);
};

struct c_scene_oil_deposit
{
    mm_vec3d pos;
    float radius = 0;
    float oil = 0;
    float oil_max = 0;

    void serialize(mm_archive& archive);
};

// A vehicle's component that holds a drill rod.
struct c_env_vehicle_constraint
{
    mm_vec3i voxel_position;
    uint32_t vehicle_id = 0;
    uint32_t body_id = 0;
    bool invert_alignment = false;
    bool storage_constraint = false;

    c_scene_vehicle_component_base* component = nullptr; // not saved; resolved again from the ids

    void serialize(mm_archive& archive);
};

struct c_env_drill_rod
{
    bool removed = false;
    bool destroy = false;
    uint32_t pseudo_id = UINT32_MAX;
    mm_vec3d p1; // the two ends
    mm_vec3d p2;
    uint32_t segments = 1;
    mm_ring_queue<c_env_vehicle_constraint> vehicle_constraints;

    mm_physics_scene_object* body = nullptr; // not saved; the live object's body

    void serialize(mm_archive& archive);
};
