// The meshes and textures that rendering needs and that belong to no single object of the world.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "render/base/resources/owned_resource.h"
#include "serialisation/characters/item_data.h"

class c_skeletal_animation;
class c_world_draw_cache;

// A shared mesh that reads as an empty one while it isn't loaded.
class c_mesh_slot
{
public:
    void load(mm_file_system& files, c_resource_manager_deferred& resources, const mm_string& name)
    {
        mesh.emplace(files, resources, name);
    }
    const c_resource_mesh& get() const;
    const c_resource_submesh& get_first_piece() const { return get_first_piece(get()); }
    static const c_resource_submesh& get_first_piece(const c_resource_mesh& of); // Without one, an empty piece.

private:
    std::optional<c_owned_mesh> mesh;
};

class c_render_resource_set
{
public:
    static constexpr uint32_t item_count = c_item_data::item_count;
    static constexpr uint32_t material_count = 12;

    c_render_resource_set();
    ~c_render_resource_set();

    // Loads nothing on a dedicated server. `resources` must stay alive until release or destruction.
    void load(mm_file_system& files, c_resource_manager_deferred& resources);
    void release();

    // These return an empty mesh for a kind outside the table, since kinds come from peers and saves.
    const c_resource_mesh& item_mesh(const c_item_data& item) const;
    const c_resource_mesh& item_hand_mesh(const c_item_data& item) const;
    const c_resource_mesh& tree_mesh(uint32_t kind, uint32_t level_of_detail) const; // living, burnt, snowy
    const c_resource_mesh& deposit_mesh(int32_t kind, uint32_t stage) const;         // low, mid, full
    const c_skeletal_animation* hands(c_item_data::e_item item, bool is_male) const; // Null outside the table.

    c_owned_texture texture_zero, texture_one, ies_default, jet_texture;
    c_mesh_slot sky_sphere, unit_cube, smoke_particle;
    c_mesh_slot laser, tracer, muzzle_flash, speargun_projectile, rocket, meteor, meteor_additive, ash_dome;
    c_mesh_slot tree_meshes[3 * 3];
    c_mesh_slot item_meshes[item_count], item_hand_meshes[item_count];
    c_mesh_slot speargun_unloaded, speargun_unloaded_hand;
    c_mesh_slot compass_needle, geiger_dial, geiger_screen, pistol_slide;
    uint32_t geiger_screen_index_count = 0;
    c_mesh_slot resource_meshes[material_count];
    c_mesh_slot deposit_meshes[material_count * 3];
    std::shared_ptr<c_skeletal_animation> hands_male[item_count], hands_female[item_count];
    c_owned_geometry billboard_quad, spot_cone, light_quad, tornado_funnel;
    mm_aabb spot_cone_bounds;

    // What the world build remembers from one frame to the next. Only the building thread touches it.
    std::unique_ptr<c_world_draw_cache> cache;

private:
    void load_items(mm_file_system& files, c_resource_manager_deferred& resources);
    void create_geometry(c_resource_manager_deferred& resources);
};
