// A loose thing with one rigid body: a crate, an item lying about, a flare, a drill rod.
//
// Its body goes only with release_physics, never with the object: at the end of a session the physics world goes first.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "physics/physics_user_record.h"
#include "scene/objects/scene_object.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/object_motion.h"

class c_owned_mesh;
class c_particle_group_list;
class c_resource_manager_deferred;
class c_scene_ocean;
class c_vehicle_hull;
class mm_file_system;
struct mm_physics_constraint;
struct mm_physics_scene_object;

// Where the meshes of movables come from, on a machine that draws.
struct c_movable_resources
{
    mm_file_system& files;
    c_resource_manager_deferred& manager;
};

struct c_movable_hit
{
    c_scene_object_movable* object;
    mm_ray_hit hit;
};

class c_scene_object_movable final : public c_scene_object
{
public:
    // Only a drill rod has several segments. Without resources it has no mesh.
    c_scene_object_movable(const c_movable_resources* resources, mm_physics_scene& physics, const mm_mat4d& placement,
                           uint32_t object_id, e_movable_type movable_type, float scale, uint32_t segments);
    ~c_scene_object_movable() override;
    void release_physics(mm_physics_scene& physics);

    c_scene_object_movable* as_movable() override { return this; }
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;

    // Once a tick: it follows its body, on which the sea or the water in a vehicle's room acts.
    void update_in_water(mm_physics_scene& physics, c_particle_group_list& splashes, const c_scene_ocean& ocean,
                         const mm_ring_queue<const c_vehicle_hull*>& hulls);

    // It sticks to the other body as the two lie now.
    void attach(mm_physics_scene& physics, mm_physics_scene_object& holder);
    void detach(mm_physics_scene& physics); // nothing when it's loose
    bool is_attached() const { return attachment != nullptr; }

    bool raycast_box(mm_ring_queue<c_movable_hit>& hits, const mm_ray_dir& ray); // appends the hit

    const e_movable_type type;
    const uint32_t segment_count;
    mm_vec3 size; // metres, edge to edge
    float mass;
    mm_physics_scene_object* body = nullptr;
    std::unique_ptr<c_owned_mesh> mesh;
    mm_ring_queue<c_motion_peer_state> peer_states; // of a drill rod: on the server
    c_snapshot_buffer snapshots;                    // and on a client

private:
    void create_physics(mm_physics_scene& physics);

    c_physics_user_record physics_user;
    mm_physics_constraint* attachment = nullptr;
    uint32_t dry_ticks = 0; // since it last touched water
};

// A drill rod is held by one of its ends; `along` is a place on its long axis, from its centre. All else can be held
// anywhere, and is carried by its centre.
bool drill_rod_can_grab_at(const c_scene_object_movable& movable, float along);
mm_vec3 drill_rod_grab_offset(const c_scene_object_movable& movable, float along);
