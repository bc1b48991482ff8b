// A loose object with one rigid body, such as a crate, a dropped item, a flare or a drill rod.
//
// The destructor does not destroy the body, because the physics world is destroyed first at the end of a session. Call
// release_physics() to remove it.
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

// The services needed to load meshes. Only a rendering process has them.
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
    // `segments` applies only to drill rods. If `resources` is null, no mesh is loaded.
    c_scene_object_movable(const c_movable_resources* resources, mm_physics_scene& physics, const mm_mat4d& placement,
                           uint32_t object_id, e_movable_type movable_type, float scale, uint32_t segments);
    ~c_scene_object_movable() override;
    void release_physics(mm_physics_scene& physics);

    c_scene_object_movable* as_movable() override { return this; }
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;

    // ---- The editor's changes. The body follows in the next tick ----

    void set_size(const mm_vec3& new_size) override; // in meters at base scale 1; keeps the mass
    void get_size(mm_vec3& result) const override { result = size; }
    void set_type_and_reload(e_movable_type new_type, const c_movable_resources& resources);
    void add_properties(c_properties_panel& panel) override;

    // Reads back the body's transform and applies buoyancy and drag from the ocean or a flooded compartment. Call once
    // per tick.
    void update_in_water(mm_physics_scene& physics, c_particle_group_list& splashes, const c_scene_ocean& ocean,
                         const mm_ring_queue<const c_vehicle_hull*>& hulls);

    // Fixes the object to `holder` at their current relative pose.
    void attach(mm_physics_scene& physics, mm_physics_scene_object& holder);
    void detach(mm_physics_scene& physics); // Does nothing if it is not attached.
    bool is_attached() const { return attachment != nullptr; }

    // Stops simulating a client's copy, which then only follows the server's states and touches nothing.
    void set_paused(mm_physics_scene& physics, bool paused);
    bool is_paused() const { return is_body_paused; }

    bool raycast_box(mm_ring_queue<c_movable_hit>& hits, const mm_ray_dir& ray); // Appends the hit, if any.

    e_movable_type type;
    const uint32_t segment_count; // Of a drill rod; 1 for the other types.
    const float base_scale;
    mm_vec3 size; // Full extents in meters.
    float mass;
    mm_physics_scene_object* body = nullptr;
    c_scene_object* carrier = nullptr; // a character or a creature
    mm_vec3 grab_offset;               // where it is held, in its own frame
    std::unique_ptr<c_owned_mesh> mesh;
    // Clients simulate loose objects themselves, except for drill rods and what a magnet holds: these follow the
    // server's motion snapshots. For the latter, the server keeps the countdown above 0, and so do the snapshots.
    bool uses_snapshots() const { return type == e_movable_type::drill_rod || snapshot_ticks > 0; }
    void start_following_snapshots(mm_physics_scene& physics); // on a client, for each snapshot
    uint32_t snapshot_ticks = 0;
    c_animated_mesh_state motion;

private:
    void set_type(e_movable_type new_type);
    void count_down_snapshots(mm_physics_scene& physics);
    void create_physics(mm_physics_scene& physics);
    void resize_body(mm_physics_scene& physics);
    void stop_at_ground(mm_physics_scene& physics, const mm_vec3d& last_position);

    c_physics_user_record physics_user;
    mm_physics_constraint* attachment = nullptr;
    uint32_t dry_ticks = 0; // Ticks since it last touched water.
    mm_vec3 built_size;     // The extents for which the body's shape was built.
    bool has_cylinder = false;
    bool is_body_outdated = false;
    bool is_body_paused = false;
};

// A drill rod can only be held at its ends; `along` is the distance from its center on the long axis. Other movables
// can be grabbed anywhere and are carried by their center.
bool drill_rod_can_grab_at(const c_scene_object_movable& movable, float along);
mm_vec3 drill_rod_grab_offset(const c_scene_object_movable& movable, float along);
