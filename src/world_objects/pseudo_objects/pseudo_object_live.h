// The scene objects and effects that stand for a pseudo object while players are near. Each is null where the object
// has no such part; characters, animals and creatures have none of them.
#pragma once

#include <memory>

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/geometry.h"

class c_pseudo_object;
class c_scene;
class c_scene_object_movable;
class mm_archive;
class mm_physics_scene;
enum class e_movable_type : int32_t;
struct c_scene_fire_source;
struct c_scene_flare;
struct c_scene_light;

struct c_pseudo_object_live
{
    c_pseudo_object_live(c_scene& scene, const c_pseudo_object& record);
    ~c_pseudo_object_live();

    void update(c_scene& scene); // once a tick
    void set_position(mm_physics_scene& physics, const mm_vec3d& position);
    bool get_local_bounds(mm_aabb& bounds) const; // false, and nothing is written, when it has no extent

    // What the server sends from time to time to keep the players' copies in step.
    bool has_state() const { return movable || fire; }
    void serialize_state(mm_archive& archive, mm_physics_scene& physics);
    c_scene_object_movable* get_drill_rod() const; // the one movable that clients don't simulate; null for others

    std::unique_ptr<c_scene_object_movable> movable;
    mm_shared_ptr<c_scene_fire_source> fire;
    mm_shared_ptr<c_scene_flare> flare; // on the movable, as the next
    mm_shared_ptr<c_scene_light> light;

private:
    void create_movable(c_scene& scene, const c_pseudo_object& record);
    void create_fire(c_scene& scene, const c_pseudo_object& record);
    void create_flare(c_scene& scene, const c_pseudo_object& record);
};

e_movable_type get_movable_type(const c_pseudo_object& record);
e_movable_type get_material_movable_type(int32_t material); // 0 coal, then ores and ingots
