// The base of all that has a place of its own in the world and is no vehicle.
#pragma once

#include "foundation/math/matrix.h"

class c_scene_object_movable;
class mm_physics_scene;

class c_scene_object
{
public:
    explicit c_scene_object(const mm_mat4d& placement) : transform(placement), initial_transform(placement) {}
    virtual ~c_scene_object() = default;
    c_scene_object(const c_scene_object&) = delete;
    c_scene_object& operator=(const c_scene_object&) = delete;

    virtual c_scene_object_movable* as_movable() { return nullptr; }

    // A class with a body moves that, too.
    virtual void set_position(mm_physics_scene&, const mm_vec3d& position) { transform.columns[3].xyz = position; }
    virtual void set_rotation(mm_physics_scene&, const mm_mat3& rotation) { mat4d_set_rotation(transform, rotation); }
    const mm_vec3d& get_position() const { return transform.columns[3].xyz; }

    mm_mat4d transform;
    const mm_mat4d initial_transform;
};
