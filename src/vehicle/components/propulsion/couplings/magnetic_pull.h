// The magnetic attraction between free connectors, docking doors and reactor parts.
#pragma once

#include "foundation/math/matrix.h"

#include <span>
#include <vector>

class c_scene_vehicle_component_base;
class mm_physics_scene;

struct c_attraction_target
{
    mm_vec3d point;
    float strength = 0; // the mass of the lighter of the two bodies, times the power of their magnets
};

// The connector matching fills this every tick, and the component consumes it in its next post_update.
struct c_magnetic_pull
{
    // Pulls the component's magnet point toward the center targets and its corners toward the corner targets. Only
    // targets closer than 1 m count. Corner offsets are in voxels. Does nothing on a client.
    void apply(mm_physics_scene& physics, const c_scene_vehicle_component_base& part, float force,
               std::span<const mm_vec3> corners) const;
    void clear()
    {
        center_targets.clear();
        corner_targets.clear();
    }

    mm_vec3d point; // the magnet point in the world during the matching
    std::vector<c_attraction_target> center_targets, corner_targets;
};

// Returns the world position of the definition's magnet point plus an offset in voxels.
mm_vec3d get_magnet_point(const c_scene_vehicle_component_base& part, const mm_vec3& offset = {});
// Returns the magnet point in the space of the body's physics object.
mm_vec3 get_magnet_body_point(const c_scene_vehicle_component_base& part);

// Two perpendicular directions of a coupling face, in component space.
struct c_coupling_axes
{
    mm_vec3 normal, up;
};

// Returns the frame in the second component's body that matches the first component's own frame when the first one's
// normal points along the second one's, with the roll between them snapped to the nearest quarter turn.
mm_mat4d get_snapped_frame(const c_scene_vehicle_component_base& first, const c_coupling_axes& first_axes,
                           const c_scene_vehicle_component_base& second, const c_coupling_axes& second_axes);
