// The foam and spray of a sea animal at the surface. Only a process that renders has one.
#pragma once

#include "vehicle/body/effects/vehicle_spray.h"

struct mm_physics_scene_object_capsule;

class c_animal_wake
{
public:
    explicit c_animal_wake(float scale);

    // Adds random points of a capsule's waterline, given the share of it that is under water. Returns the sum of the
    // speeds at which they sink.
    float add_waterline(const mm_physics_scene_object_capsule& capsule, float submerged_share);
    // Advances foam and spray by one tick, using up the points.
    void update(float spray_strength);

    c_wake_patch_set wake;
    c_spray_particle_system bubbles;

private:
    std::vector<mm_vec3d> points;
    std::vector<mm_vec3d> sinking_points;
};
