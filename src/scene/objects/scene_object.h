// The base class of everything that is placed in the world, except vehicles.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"

#include <vector>

class c_properties_panel;
class c_resource_manager_deferred;
class c_scene_object_animal;
class c_scene_object_character;
class c_scene_object_container;
class c_scene_object_creature;
class c_scene_object_dynamic_marker;
class c_scene_object_edit_grid;
class c_scene_object_fire;
class c_scene_object_interactable;
class c_scene_object_ladder;
class c_scene_object_light_omni;
class c_scene_object_light_spot;
class c_scene_object_light_tube;
class c_scene_object_logic_audio;
class c_scene_object_logic_light;
class c_scene_object_logic_multi_switch;
class c_scene_object_logic_rotation;
class c_scene_object_logic_two_pos;
class c_scene_object_mineral_rock;
class c_scene_object_movable;
class c_scene_object_perch;
class c_scene_object_physics_dynamic;
class c_scene_object_physics_mesh_static;
class c_scene_object_physics_static;
class c_scene_object_screen;
class c_scene_object_static_mesh;
class c_scene_object_tile_marker;
class c_scene_object_tile_zone;
class c_scene_object_train_track;
class c_scene_object_volcano_marker;
class mm_archive;
class mm_byte_stream;
class mm_file_system;
class mm_physics_scene;

// What an object needs to link itself to its neighbors and to create its graphics.
struct c_scene_object_link_context
{
    const c_scene_object_container& objects;
    mm_file_system& files;
    c_resource_manager_deferred* resources; // null where nothing is drawn
};

class c_scene_object
{
public:
    c_scene_object() = default;
    explicit c_scene_object(const mm_mat4d& placement) : transform(placement), initial_transform(placement) {}
    virtual ~c_scene_object() = default;
    c_scene_object(const c_scene_object&) = delete;
    c_scene_object& operator=(const c_scene_object&) = delete;

    // ---- Type queries: each class returns itself from its own ----

    virtual c_scene_object_light_omni* as_light_omni() { return nullptr; }
    virtual c_scene_object_light_spot* as_light_spot() { return nullptr; }
    virtual c_scene_object_light_tube* as_light_tube() { return nullptr; }
    virtual c_scene_object_static_mesh* as_static_mesh() { return nullptr; }
    virtual c_scene_object_edit_grid* as_edit_grid() { return nullptr; }
    virtual c_scene_object_screen* as_screen() { return nullptr; }
    virtual c_scene_object_physics_mesh_static* as_physics_mesh_static() { return nullptr; }
    virtual c_scene_object_physics_static* as_physics_static() { return nullptr; }
    virtual c_scene_object_physics_dynamic* as_physics_dynamic() { return nullptr; }
    virtual c_scene_object_interactable* as_interactable() { return nullptr; }
    virtual c_scene_object_logic_two_pos* as_logic_two_pos() { return nullptr; }
    virtual c_scene_object_logic_multi_switch* as_logic_multi_switch() { return nullptr; }
    virtual c_scene_object_logic_light* as_logic_light() { return nullptr; }
    virtual c_scene_object_logic_rotation* as_logic_rotation() { return nullptr; }
    virtual c_scene_object_logic_audio* as_logic_audio() { return nullptr; }
    virtual c_scene_object_tile_marker* as_tile_marker() { return nullptr; }
    virtual c_scene_object_tile_zone* as_tile_zone() { return nullptr; }
    virtual c_scene_object_movable* as_movable() { return nullptr; }
    virtual c_scene_object_ladder* as_ladder() { return nullptr; }
    virtual c_scene_object_dynamic_marker* as_dynamic_marker() { return nullptr; }
    virtual c_scene_object_perch* as_perch() { return nullptr; }
    virtual c_scene_object_fire* as_fire() { return nullptr; }
    virtual c_scene_object_train_track* as_train_track() { return nullptr; }
    virtual c_scene_object_volcano_marker* as_volcano_marker() { return nullptr; }
    virtual c_scene_object_mineral_rock* as_mineral_rock() { return nullptr; }
    virtual c_scene_object_animal* as_animal() { return nullptr; }
    virtual c_scene_object_character* as_character() { return nullptr; }
    virtual c_scene_object_creature* as_creature() { return nullptr; }

    // ---- Logic input, from interactables and other logic objects ----

    virtual void toggle() {}
    virtual void use_alternate() {}
    virtual void set_state(int32_t) {}
    virtual bool is_on() const { return false; }

    // ---- Placement. A class with a physics body moves that too ----

    virtual void transform_by(mm_physics_scene&, const mm_mat4d&) {}
    virtual void set_position(mm_physics_scene&, const mm_vec3d& position) { transform.columns[3].xyz = position; }
    virtual void set_rotation(mm_physics_scene&, const mm_mat3& rotation) { mat4d_set_rotation(transform, rotation); }
    virtual void set_size(const mm_vec3&) {}
    virtual void get_size(mm_vec3&) const {} // leaves the argument alone if the class has no size
    const mm_vec3d& get_position() const { return transform.columns[3].xyz; }

    // Calls set_position and set_rotation unless the object is there already.
    void apply_world_transform(mm_physics_scene& physics, const mm_mat4d& target);
    void update_child_transforms(mm_physics_scene& physics);

    // ---- Life in a tile, in calling order ----

    // Reads or writes the object as a tile file stores it, with its position relative to the tile.
    virtual void serialize(mm_archive& archive);
    bool is_in_season(uint32_t active_flags) const { return seasonal_flags == 0 || (seasonal_flags & active_flags); }
    virtual void move_to_tile(mm_physics_scene& physics, const mm_vec2i& tile);
    // Resolves parent_id. A parent that would close a cycle is logged and left null.
    virtual void link_parent(const c_scene_object_link_context& context);
    // Reads or writes what can change during play. The block has the same size for every object of a class.
    virtual void serialize_state(mm_physics_scene&, mm_byte_stream&) {}
    virtual void update_root_transform(mm_physics_scene& physics); // once per tick
    // Clears every link to an object that is about to be deleted.
    virtual void unlink(const c_scene_object& removed);

    // Adds the editor's rows. They write the fields directly, without relinking or moving bodies.
    virtual void add_properties(c_properties_panel& panel);

    mm_mat4d transform;
    mm_mat4d initial_transform;
    mm_vec2i tile_coordinate;  // set by move_to_tile
    mm_string id;              // the name by which other objects of the tile refer to this one
    uint32_t object_index = 0; // from 1; identifies the object in network events
    mm_string parent_id;
    c_scene_object* parent = nullptr;
    mm_mat4d relative_transform; // to the parent
    mm_ring_queue<c_scene_object*> children;
    mm_string purchase_interactable_id; // the purchase point that unlocks this object
    bool is_enabled = true;
    uint32_t seasonal_flags = 0; // of e_seasonal_flag; 0 means all year
    // Nothing changes it during play. It is numbered after the others and has no state, so that an island can get more
    // of them without a loss to saved worlds.
    bool is_decoration = false;

protected:
    // Finds the object to forward logic input to. One that would forward it back here is logged and left null.
    c_scene_object* find_input_target(const c_scene_object_container& objects, const mm_string& target_id) const;
    virtual void append_input_targets(std::vector<const c_scene_object*>&) const {}

    // Reads or writes `transform` and `relative_transform` as part of a state block.
    void serialize_placement(mm_byte_stream& stream);
    void add_placement_rows(c_properties_panel& panel); // position and rotation
};
