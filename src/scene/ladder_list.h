// Everything that characters can climb: the ladders of tiles and of vehicles. Logic thread only.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"

class c_scene_object;
struct mm_physics_scene_object;

// A climber may keep a handle: once the segment is removed, its object is null.
struct c_scene_ladder_segment
{
    mm_vec3d start, end; // in the object's frame
    mm_mat3 orientation; // in the object's frame
    mm_physics_scene_object* object = nullptr;
    float reach = 0;                         // the segment's length plus 2 m
    mm_ring_queue<c_scene_object*> climbers; // the characters add and remove themselves
    mm_vec3d climber_shift;                  // from the line to the climbers' path; set when somebody takes the ladder
};

class c_scene_ladder_list
{
public:
    mm_shared_ptr<c_scene_ladder_segment> add(mm_physics_scene_object& object, const mm_vec3d& start,
                                              const mm_vec3d& end, const mm_mat3& orientation);
    // Removes the segment and empties the handle. Call before the physics object is destroyed.
    void remove(mm_shared_ptr<c_scene_ladder_segment>& segment);

    mm_ring_queue<mm_shared_ptr<c_scene_ladder_segment>> segments; // in no particular order
};
