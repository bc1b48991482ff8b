// The scene objects and effects that represent a pseudo object while it is live. Each member is null if the object has
// no such part.
#pragma once

#include <memory>
#include <optional>

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/geometry.h"

class c_pseudo_object;
class c_scene;
class c_scene_object;
class c_scene_object_animal;
class c_scene_object_character;
class c_scene_object_creature;
class c_scene_object_movable;
class mm_archive;
class mm_network_api;
class mm_physics_scene;
enum class e_movable_type : int32_t;
struct c_animated_mesh_state;
struct c_scene_fire_source;
struct c_scene_flare;
struct c_scene_light;
struct mm_physics_scene_object;

struct c_pseudo_object_live
{
    c_pseudo_object_live(c_scene& scene, c_pseudo_object& record);
    ~c_pseudo_object_live();

    c_scene_object* get_scene_object() const; // null if it has no body

    void update(c_scene& scene, mm_network_api& network); // once per tick
    void set_position(mm_physics_scene& physics, const mm_vec3d& position);
    void await_ground(); // for an object that has been moved: holds it there until the ground is loaded
    mm_physics_scene_object* get_body() const;    // the main body; null for a fire
    bool get_local_bounds(mm_aabb& bounds) const; // returns false and writes nothing if it has no extent

    // The state that the server sends periodically to correct the clients' copies.
    bool has_state() const;
    bool is_at_rest() const; // nothing moves it, so its copies need no correction
    // Returns whether it is a loose thing too small to be seen from there. Such copies aren't simulated.
    bool is_out_of_sight(const mm_vec3d& viewer) const;
    void serialize_state(mm_archive& archive, mm_physics_scene& physics);
    // Returns null unless clients follow the server's snapshots, as for animals, creatures and drill rods.
    c_animated_mesh_state* get_motion() const;

    std::unique_ptr<c_scene_object_character> character;
    std::unique_ptr<c_scene_object_animal> animal;
    std::unique_ptr<c_scene_object_creature> creature;
    std::unique_ptr<c_scene_object_movable> movable;
    mm_shared_ptr<c_scene_fire_source> fire;
    mm_shared_ptr<c_scene_flare> flare; // this and the light follow the movable
    mm_shared_ptr<c_scene_light> light;

private:
    void pause_out_of_sight(const c_scene& scene);
    void hold_until_ground_loads(const c_scene& scene);
    void return_to_rest(mm_physics_scene& physics);
    void return_character_to_rest(mm_physics_scene& physics);
    void forget_rest(mm_physics_scene& physics);
    void create_character(c_scene& scene, c_pseudo_object& record);
    void create_animal(c_scene& scene, c_pseudo_object& record);
    void create_creature(c_scene& scene, c_pseudo_object& record);
    void create_movable(c_scene& scene, const c_pseudo_object& record);
    void create_fire(c_scene& scene, const c_pseudo_object& record);
    void create_flare(c_scene& scene, const c_pseudo_object& record);

    bool is_waiting_for_ground = false;
    mm_vec3d waiting_position;          // of a character or creature that waits
    std::optional<mm_mat4d> rest_place; // on a client: where the object is at rest on the server
    uint32_t disturbed_ticks = 0;       // since something woke the sleeping copy
    uint32_t still_ticks = 0;           // since the copy of somebody who lies came to rest
};

e_movable_type get_movable_type(const c_pseudo_object& record);
e_movable_type get_material_movable_type(int32_t material); // 0 coal, then ores and ingots
