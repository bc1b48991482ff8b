// The small objects of a tile that mark places for other systems.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/geometry.h"
#include "scene/objects/scene_object_container.h"

class c_scene_emitter_registry;
struct c_scene_fire_source;
struct c_scene_ladder_segment;
struct mm_physics_scene_object_box;

// A point of interest.
class c_scene_object_tile_marker final : public c_scene_object
{
public:
    // Types 0 to 4 and 10 are valid in files, but the editor doesn't offer them.
    enum e_marker_type : uint32_t
    {
        fast_travel = 5,
        vista_from = 6,
        vista_to = 7,
        position = 8,
        loot = 9,
        npc = 11,
        vehicle_spawn = 12,
        map_label = 13,
        fuel_purchase = 14
    };

    static constexpr float radius = 0.75f; // as drawn in the debug view

    c_scene_object_tile_marker* as_tile_marker() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    uint32_t marker_type = 0;
    uint32_t loot_type = 0; // e_loot_type
    uint32_t icon = 1;
    bool is_in_ocean = false;
    mm_string string_data;
    uint32_t fluid_type = 1; // e_fluid_type: diesel, jet fuel or oil
    bool fluid_is_sell = false;
};

struct c_ladder_hit
{
    c_scene_object_ladder* object;
    mm_ray_hit hit;
};

// A ladder that rises from its origin along its y axis and is climbed from its +z side.
class c_scene_object_ladder final : public c_scene_object
{
public:
    c_scene_object_ladder();
    ~c_scene_object_ladder() override;

    c_scene_object_ladder* as_ladder() override { return this; }
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    void create_physics(mm_physics_scene& physics, c_scene_ladder_list& ladders);
    void destroy_physics(mm_physics_scene& physics, c_scene_ladder_list& ladders);
    void set_height(float new_height);
    mm_aabb get_local_box() const;
    void raycast_box(mm_ring_queue<c_ladder_hit>& hits, const mm_ray_dir& ray); // appends a hit within 10 km

    mm_shared_ptr<c_scene_ladder_segment> segment;
    mm_physics_scene_object_box* box = nullptr;
    float height = 1; // meters

private:
    void post_transform(mm_physics_scene& physics);
};

// A place where a bird can land.
class c_scene_object_perch final : public c_scene_object
{
public:
    c_scene_object_perch* as_perch() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    bool occupied = false;
    uint32_t type = 0; // 0 is a bird
};

// A place where a prop is spawned when the world is created.
class c_scene_object_dynamic_marker final : public c_scene_object
{
public:
    c_scene_object_dynamic_marker* as_dynamic_marker() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    int32_t item_type = 0; // of e_dynamic_object_type
};

class c_scene_object_fire final : public c_scene_object
{
public:
    c_scene_object_fire();
    ~c_scene_object_fire() override;

    c_scene_object_fire* as_fire() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;
    void update_root_transform(mm_physics_scene& physics) override;

    void create_source(c_scene_emitter_registry& emitters);

    float magnitude = 0; // 0 to 1; only water lowers it
    float size = 1;      // reach in meters
    mm_shared_ptr<c_scene_fire_source> source;
};

struct train_track_link
{
    void serialize(mm_archive& archive);

    c_scene_object_train_track* target = nullptr; // set by resolve_train_tracks
    mm_string id;
};

// A node of the railway.
class c_scene_object_train_track final : public c_scene_object
{
public:
    c_scene_object_train_track* as_train_track() override { return this; }
    void serialize(mm_archive& archive) override;
    void unlink(const c_scene_object& removed) override;

    mm_ring_queue<train_track_link> links;
};

// Renames tracks with duplicate ids (the last one keeps the id), resolves the links and drops those without a target.
void resolve_train_tracks(const c_typed_object_list<c_scene_object_train_track>& tracks);

// What a tile says about its volcano. See c_volcano_manager.
class c_scene_object_volcano_marker final : public c_scene_object
{
public:
    c_scene_object_volcano_marker* as_volcano_marker() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    float radius = 0; // of the crater
    float height = 0; // only drawn in the debug view
    mm_string heightmap_filename;
    mm_vec3 heightmap_size;
    float eruption_radius = 0;
    uint32_t particle_effect = 0;
    mm_vec3 particle_offset;
    float particle_radius = 0;
};

// A place where a mineral deposit is created with the world.
class c_scene_object_mineral_rock final : public c_scene_object
{
public:
    c_scene_object_mineral_rock* as_mineral_rock() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    int32_t ore_type = 0; // see c_mineral_rock::type
};
