// The objects of a tile, in one owning list per class. Include a class's own header to iterate over its list.
#pragma once

#include "scene/objects/scene_object.h"

#include <memory>
#include <span>

class c_scene_ladder_list;

using c_scene_object_list = mm_ring_queue<std::unique_ptr<c_scene_object>>;

// A list whose objects all have one class.
template <class object_class> struct c_typed_object_list
{
    using object_type = object_class;

    struct iterator
    {
        object_type& operator*() const { return (*list)[index]; }
        void operator++() { ++index; }
        bool operator==(const iterator&) const = default;

        const c_typed_object_list* list;
        uint32_t index;
    };

    object_type& operator[](uint32_t i) const { return static_cast<object_type&>(*objects[i]); }
    object_type& add() { return static_cast<object_type&>(*objects.push_back(std::make_unique<object_type>())); }
    uint32_t size() const { return objects.size(); }
    bool empty() const { return objects.empty(); }
    iterator begin() const { return {this, 0}; }
    iterator end() const { return {this, size()}; }

    c_scene_object_list objects;
};

class c_scene_object_container
{
public:
    // Gives the objects the numbers 1, 2, ... by which network events refer to them.
    void number_objects();
    c_scene_object* find_object(uint32_t object_index) const;
    // Returns the first match; ids need not be unique.
    c_scene_object* find_object_by_id(const mm_string& id) const;

    // Releases the object's physics, clears all links to it and deletes it. The last object of its list takes its
    // place. Returns false if no list holds it.
    bool remove_object(c_scene_object& object, mm_physics_scene& physics, c_scene_ladder_list& ladder_list);

    void for_each_object(const std::function<void(c_scene_object&)>& visit) const;

    c_typed_object_list<c_scene_object_static_mesh> static_meshes;
    c_typed_object_list<c_scene_object_physics_static> physics_statics;
    c_typed_object_list<c_scene_object_physics_mesh_static> physics_meshes;
    c_typed_object_list<c_scene_object_physics_dynamic> physics_dynamics;
    c_typed_object_list<c_scene_object_light_omni> omni_lights;
    c_typed_object_list<c_scene_object_light_spot> spot_lights;
    c_typed_object_list<c_scene_object_light_tube> tube_lights;
    c_typed_object_list<c_scene_object_screen> screens;
    c_typed_object_list<c_scene_object_edit_grid> edit_areas;
    c_typed_object_list<c_scene_object_interactable> interactables;
    c_typed_object_list<c_scene_object_logic_two_pos> door_logic;
    c_typed_object_list<c_scene_object_logic_light> light_logic;
    c_typed_object_list<c_scene_object_logic_rotation> rotation_logic;
    c_typed_object_list<c_scene_object_logic_multi_switch> hangar_door_logic;
    c_typed_object_list<c_scene_object_logic_audio> audio_logic;
    c_typed_object_list<c_scene_object_tile_marker> tile_markers;
    c_typed_object_list<c_scene_object_tile_zone> mission_zones;
    c_typed_object_list<c_scene_object_ladder> ladders;
    c_typed_object_list<c_scene_object_perch> perches;
    c_typed_object_list<c_scene_object_dynamic_marker> dynamic_markers;
    c_typed_object_list<c_scene_object_fire> fires;
    c_typed_object_list<c_scene_object_train_track> train_tracks;
    c_typed_object_list<c_scene_object_volcano_marker> volcano_markers;
    c_typed_object_list<c_scene_object_mineral_rock> mineral_rocks;
    uint32_t object_counter = 0; // the last number handed out

protected:
    void serialize_lists(mm_archive& archive); // reading appends
    void serialize_object_states(mm_physics_scene& physics, mm_byte_stream& stream);
    void remove_out_of_season(uint32_t seasonal_flags);
    void clear_lists();
};
