// The table of all pseudo objects. It owns them, assigns their ids and finds them by id or by position.
#pragma once

#include "world_objects/pseudo_objects/pseudo_object.h"

class c_scene_object;
class c_scene_object_animal;
class c_scene_object_creature;
class c_vehicle_local_container;
class mm_physics_scene;

class c_pseudo_object_table
{
public:
    c_pseudo_object_table();
    ~c_pseudo_object_table();

    c_pseudo_object* find_object(uint32_t id) const;             // null if there is none
    c_scene_object* find_live_object(uint32_t id) const;         // also null if it is dormant or has no body
    c_scene_object_character* find_character(uint32_t id) const; // null unless it is a character with a body
    c_scene_object_animal* find_animal(uint32_t id) const;
    c_scene_object_creature* find_creature(uint32_t id) const;

    // ---- Creation. The spawn functions also register the record in the octree ----

    c_pseudo_object& add_object(const mm_mat4d& transform, e_dynamic_object_type type);
    c_pseudo_object* spawn_object(const mm_mat4d& transform, e_dynamic_object_type type); // null for an unknown type
    c_pseudo_object& spawn_character(const mm_mat4d& transform, e_char_type char_type, int32_t char_outfit,
                                     uint32_t char_color_seed, const mm_vec2& orientation);
    c_pseudo_object* spawn_animal(float scale, const mm_mat4d& transform, int32_t kind); // null for an unknown kind
    // Returns null for an unknown type, or if the arid content is disabled.
    c_pseudo_object* spawn_creature(float scale, const mm_mat4d& transform, int32_t creature_type);

    // ---- Dormant objects are in the octree, live objects in the live list ----

    void register_object(c_pseudo_object& object);
    void unregister_object(c_pseudo_object& object); // does nothing if it isn't registered
    void move_object(c_pseudo_object& object, const mm_vec3d& position);
    void register_all(); // after a load; players' characters become non-player characters
    void make_live(c_scene& scene, c_pseudo_object& object); // the object must not be registered
    void make_live_on_client(c_scene& scene, c_pseudo_object& object);
    // Appends the registered objects whose position is within 10 m of the box.
    void query_box(mm_ring_queue<c_pseudo_object*>& result, const mm_vec3d& min, const mm_vec3d& max) const;

    // Destroys the live objects, removes the record from all lists and deletes it.
    void remove_object(c_scene& scene, uint32_t id);

    void update_live_objects(c_scene& scene, mm_network_api& network); // once per tick

    // ---- Updates that a client receives from the server ----

    c_pseudo_object& apply_object_data(uint32_t id, const mm_buffer& data); // an existing record is left unchanged
    void read_object_data(uint32_t id, const mm_buffer& data);
    // ignored unless the object is live
    void apply_physics_sync(mm_physics_scene& physics, const c_vehicle_local_container& vehicles, uint32_t id,
                            const mm_buffer& state);

    void serialize(mm_archive& archive);

    uint32_t object_counter = 0;                             // the last id handed out
    mm_ring_queue<std::unique_ptr<c_pseudo_object>> objects; // by ascending id
    mm_ring_queue<c_pseudo_object*> live_objects;            // in the order in which they went live

private:
    uint32_t lower_bound(uint32_t id) const;
    void attach_pending_bombs(c_scene& scene);
    void sort_after_load();

    mm_loose_octree<c_pseudo_object*> tree;
    mm_ring_queue<mm_string> unknown_objects; // XML elements of a newer program or a removed addon, for the next save
};
