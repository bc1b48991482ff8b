// The content of one tile file: its objects and a few tile-wide values.
//
// The tile library keeps one unplaced definition per file. Each loaded tile has a copy of its own, which goes through
// load, place_in_world, resolve_links, update (every tick) and release_resources.
#pragma once

#include "scene/objects/scene_object_container.h"

class c_scene;
class mm_camera;
class mm_immediate_drawing;

enum e_tile_type : int32_t
{
    tile_type_none = 0,
    tile_type_player,
    tile_type_uninhabited,
    tile_type_civilian,
    tile_type_hospital,
    tile_type_police,
    tile_type_science,
    tile_type_oil_rig,
    tile_type_brinkfield,
    tile_type_airport,
    tile_type_wind_turbine,
    tile_type_wind_farm
};

enum e_tile_debug_flag : uint32_t
{
    tile_debug_objects = 0x40,
    tile_debug_solid_physics = 0x100,
    tile_debug_sea_floor = 0x800
};

// The tile-wide values of a tile file.
struct c_tile_data
{
    static constexpr float default_sea_floor_height = -6;

    bool is_island = false;
    bool is_volcanic = false;
    float sea_floor_height = default_sea_floor_height;
    int32_t tile_type = tile_type_none;
    bool is_purchasable = false;
    uint32_t purchase_cost = 0;
};

class c_scene_tile_definition : public c_scene_object_container, public c_tile_data
{
public:
    void clear();
    void serialize(mm_archive& archive); // the content of the element "definition"
    void add_properties(c_properties_panel& panel);

    // Replaces the content with that of a tile file's text. Returns false, leaving it empty, if the text isn't XML.
    [[nodiscard]] bool parse(const mm_string& text);
    // Reads a tile file (none for an empty path), drops the objects that are out of season and builds the collision
    // shapes. Safe on any thread.
    void load(mm_file_system& files, const mm_string& path, uint32_t seasonal_flags);

    // Moves the objects to the tile, creates their bodies and links their parents. Call once.
    void place_in_world(c_scene& scene, const mm_vec2i& tile);
    void resolve_links(c_scene& scene);
    void update(mm_physics_scene& physics, float wind_speed);
    // Removes the objects' bodies from the world and deletes all objects.
    void release_resources(c_scene& scene);

    // Reads or writes the state blocks of all objects, without tags or lengths.
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream);
    mm_buffer write_state(mm_physics_scene& physics);

    // Marks the purchase point as bought, unlocks the objects that name it and hides its child meshes. Does nothing if
    // it is bought already.
    void apply_purchase(mm_physics_scene& physics, c_scene_object_interactable& point);

    // `flags` is a set of e_tile_debug_flag.
    void draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags) const;

    mm_buffer pristine_state; // the state right after placement, against which clients receive differences

private:
    void update_purchase_locks();
    void spread_fires();
};
