// The boxes of a tile that have a meaning: edit areas, interactables and zones.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/geometry.h"
#include "scene/objects/scene_object.h"

class c_scene_emitter_registry;
struct c_scene_heat_source;

// A box in which vehicles are built, spawned or stored.
class c_scene_object_edit_grid final : public c_scene_object
{
public:
    enum e_grid_size : uint32_t
    {
        custom = 0,
        small_boat,
        large_boat,
        small_hangar,
        large_hangar,
        bed,
        player_base,
        train
    };

    c_scene_object_edit_grid* as_edit_grid() override { return this; }
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void set_size(const mm_vec3& new_size) override; // rounds to whole voxels
    void get_size(mm_vec3& result) const override { result = size; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    // Applies the preset size of grid_size and recomputes `bounds`.
    void update_bounds();

    mm_vec3 size; // meters, edge to edge
    bool is_static = false;
    bool is_invisible_vehicle = false;
    mm_string default_vehicle;              // the name of a file in "data/debris/"
    uint32_t spawned_static_vehicle_id = 0; // 0 for none
    uint32_t grid_size = custom;
    mm_aabb bounds; // world space
};

struct c_interactable_hit
{
    c_scene_object_interactable* object;
    float distance_squared;
};

// A box that players use. It forwards the input to its target.
class c_scene_object_interactable final : public c_scene_object
{
public:
    enum e_use_case : uint32_t
    {
        always = 0,
        target_active,
        target_inactive,
        development_only
    };

    enum e_interact_type : uint32_t
    {
        mechanical = 0,
        sleep,
        workbench,
        purchase,
        wardrobe
    };

    c_scene_object_interactable* as_interactable() override { return this; }
    void toggle() override;
    void use_alternate() override;
    void set_size(const mm_vec3& new_size) override;
    void get_size(mm_vec3& result) const override { result = size; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void link_parent(const c_scene_object_link_context& context) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void unlink(const c_scene_object& removed) override;

    // Derives is_enabled from the purchase point that the object names or, for a purchase point, from is_purchased.
    void update_purchase_lock(const c_scene_object_container& objects);
    // Appends a hit if the ray meets the box within 10000 times its direction.
    void pick(const mm_vec3d& origin, const mm_vec3d& direction, mm_ring_queue<c_interactable_hit>& hits);

    mm_vec3 size;   // meters, edge to edge
    mm_aabb bounds; // object space
    mm_string target_object_id;
    c_scene_object* target_object = nullptr;
    mm_string label = "use";
    uint32_t use_case = always;
    uint32_t interact_type = mechanical;
    bool is_purchased = false;
    bool is_ignore_purchased = false;

private:
    void append_input_targets(std::vector<const c_scene_object*>& result) const override;
};

// A box with an outer margin that marks an indoor space, a mission area or a heater.
class c_scene_object_tile_zone final : public c_scene_object
{
public:
    enum e_zone_type : uint32_t
    {
        audio_indoor = 0,
        deliver_mission,
        vehicle_mission,
        character_mission,
        heater
    };

    c_scene_object_tile_zone();
    ~c_scene_object_tile_zone() override;

    c_scene_object_tile_zone* as_tile_zone() override { return this; }
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void set_size(const mm_vec3& new_size) override;
    void get_size(mm_vec3& result) const override { result = size; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void link_parent(const c_scene_object_link_context& context) override;

    void update_zone(); // recomputes the bounds and the inverse transform
    void update_purchase_lock(const c_scene_object_container& objects);
    void register_heat_source(c_scene_emitter_registry& emitters); // only a heater has one

    uint32_t zone_type = audio_indoor;
    mm_vec3 size;         // of the inner box, edge to edge
    mm_vec3 outer_scale;  // of the outer box relative to the inner one
    mm_vec3 outer_offset; // the outer box's center in object space
    float audio_reverb_gain = 0;
    float audio_reverb_amount = 0;
    mm_mat4d inverse_transform;
    mm_aabb inner_bounds, outer_bounds; // object space
    mm_shared_ptr<c_scene_heat_source> heat_source;
};
