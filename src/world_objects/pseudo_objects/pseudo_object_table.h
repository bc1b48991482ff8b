// All pseudo objects of the world: it owns them, gives them their ids and finds them by id and by place.
#pragma once

#include "world_objects/pseudo_objects/pseudo_object.h"

class c_scene_object;
class mm_physics_scene;

class c_pseudo_object_table
{
public:
    c_pseudo_object_table();
    ~c_pseudo_object_table();

    c_pseudo_object* find_object(uint32_t id) const;     // null when there is none
    c_scene_object* find_live_object(uint32_t id) const; // null, too, for one that is dormant or has no body

    // ---- Making them. The spawning ones can be found by their place at once ----

    c_pseudo_object& add_object(const mm_mat4d& transform, e_dynamic_object_type type);
    c_pseudo_object* spawn_object(const mm_mat4d& transform, e_dynamic_object_type type); // null for no known type
    c_pseudo_object& spawn_character(const mm_mat4d& transform, int32_t char_type, int32_t char_outfit,
                                     uint32_t char_color_seed, const mm_vec2& orientation);
    c_pseudo_object* spawn_animal(float scale, const mm_mat4d& transform, int32_t kind); // null for no known kind
    // Null for no known type, and in a world without the arid content.
    c_pseudo_object* spawn_creature(float scale, const mm_mat4d& transform, int32_t creature_type);

    // ---- Dormant objects lie in the tree, live ones in the list ----

    void register_object(c_pseudo_object& object);
    void unregister_object(c_pseudo_object& object); // nothing when it isn't registered
    void move_object(c_pseudo_object& object, const mm_vec3d& position);
    void register_all();                                     // after a load; players' characters become nobody's
    void make_live(c_scene& scene, c_pseudo_object& object); // one that isn't registered
    void make_live_on_client(c_scene& scene, c_pseudo_object& object);
    // Appends the registered objects whose place is within 10 m of the box.
    void query_box(mm_ring_queue<c_pseudo_object*>& result, const mm_vec3d& min, const mm_vec3d& max) const;

    // Ends the live object, takes the record out of all lists and deletes it.
    void remove_object(c_scene& scene, uint32_t id);

    void update_live_objects(c_scene& scene, mm_network_api& network); // once a tick

    // ---- What a server tells its clients ----

    c_pseudo_object& apply_object_data(uint32_t id, const mm_buffer& data); // a new one; a known one stays as it is
    void read_object_data(uint32_t id, const mm_buffer& data);
    void apply_physics_sync(mm_physics_scene& physics, uint32_t id, const mm_buffer& state); // to one that is live

    void serialize(mm_archive& archive);

    uint32_t object_counter = 0;                             // the last id handed out
    mm_ring_queue<std::unique_ptr<c_pseudo_object>> objects; // by ascending id
    mm_ring_queue<c_pseudo_object*> live_objects;            // in the order in which they went live

private:
    uint32_t lower_bound(uint32_t id) const;
    void attach_pending_bombs(c_scene& scene);
    void sort_after_load();

    mm_loose_octree<c_pseudo_object*> tree;
};
