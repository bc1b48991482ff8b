// Draws the static world: tiles with their lights and sea floor, trees and mineral deposits.
#include "environment/particles/particle_effects.h"
#include "environment/weather/scene_weather.h"
#include "render/scene/draw_lists/world_build.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/scenery_objects.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "world_objects/mineral_manager.h"

namespace
{
enum e_tree_kind : uint32_t
{
    tree_kind_living,
    tree_kind_burnt,
    tree_kind_snowy
};

// Returns the opacity of a tile mesh's glowing pieces. Lava follows the heat of the tile's volcano.
template <class mesh_type>
float get_tile_glow(const c_world_build& build, const c_pseudo_data_tile& tile, const mesh_type& mesh)
{
    const c_volcano_manager::volcano* const volcano =
        mesh.is_volcanic_additive ? build.scene.volcano_manager->find_by_tile(tile.index) : nullptr;
    return volcano ? volcano->volcanic_heat : mesh.additive_factor;
}

void draw_tile_lights(const c_world_build& build, const c_scene_tile_definition& objects)
{
    for (const c_scene_object_light_omni& light : objects.omni_lights)
        if (light.is_lit)
            build
                .add_light(light.get_position(), build.get_previous(&light, light.get_position()),
                           light.color * build.light_gain, light.radius)
                .render_halo = light.is_render_halo;
    for (const c_scene_object_light_spot& light : objects.spot_lights)
    {
        if (!light.is_lit)
            continue;
        c_draw_spot_light spot = {.camera = light.projector,
                                  .color = light.color * build.light_gain,
                                  .ies_texture = light.texture_handle.get(),
                                  .has_volume = true};
        mat4_set_rotation(spot.cone_transform, light.cone_scale);
        build.add_spot_light(light.transform, build.get_previous(&light, light.transform), spot);
    }
    for (const c_scene_object_light_tube& light : objects.tube_lights)
        if (light.is_lit)
            build.set.add_tube_light(light.transform, light.color * build.light_gain, light.length, 3 * light.radius);
}

void draw_simulating_tile(const c_world_build& build, const c_pseudo_data_tile& tile, const c_simulating_tile& instance)
{
    for (const c_scene_object_static_mesh& object : instance.definition.static_meshes)
        if (object.mesh && object.is_enabled)
            submit_mesh(build.set, object.mesh->get(), build.camera, object.transform,
                        build.get_previous(&object, object.transform), {.opacity = get_tile_glow(build, tile, object)});
    draw_tile_lights(build, instance.definition);
    for (const c_tile_physics_quadrant& floor : instance.quadrants)
        build.set.add_mesh_instance({floor.geometry.get()},
                                    {floor.transform, floor.transform, aabb_transform(floor.transform, floor.bounds)});
}

e_tree_kind get_living_tree_kind(const c_world_build& build, const mm_vec3d& position)
{
    const bool is_snowy =
        (get_seasonal_flags() & seasonal_flag_christmas) || build.scene.weather->get_snow_factor(position) > 0.5f;
    return is_snowy ? tree_kind_snowy : tree_kind_living;
}

void add_tree_heat(const c_world_build& build, const c_particle_effect_forest_fire_object* handle)
{
    if (const c_particle_effect_forest_fire* const fire = handle ? handle->get_effect() : nullptr)
        build.set.add_heat_source(fire->intensity * 100, fire->position);
}

void draw_tree_cell(const c_world_build& build, const c_tree_manager::tree_cell& cell)
{
    const mm_vec3d center = (cell.bounds.min + cell.bounds.max) / 2;
    const uint32_t level = build.scene.trees->get_lod(build.camera, center);
    const mm_mat4d transform = make_translation(cell.origin);
    const c_draw_placement at = {transform, transform, cell.bounds};
    for (const bool is_burnt : {false, true})
    {
        const auto& slot = cell.render_slots[is_burnt];
        if (slot.instance_count == 0)
            continue;
        const e_tree_kind kind = is_burnt ? tree_kind_burnt : get_living_tree_kind(build, center);
        const c_draw_instances instances = {slot.instances.get(), 0, slot.instance_count};
        build.set.add_foliage_batch(kind, level, /*still*/ is_burnt || level >= 2, instances, at);
        build.set.add_foliage_shadow_caster(kind, level, instances, at);
    }
    for (const auto& tree : cell.burning)
        add_tree_heat(build, tree.effect.get());
}
} // namespace

void draw_tiles(const c_world_build& build)
{
    for (const c_pseudo_data_tile* tile : build.scene.tiles->tiles)
    {
        if (const c_simulating_tile* const instance = tile->get_instance())
        {
            draw_simulating_tile(build, *tile, *instance);
            continue;
        }
        for (const c_pseudo_data_tile::static_mesh_record& proxy : tile->static_meshes)
        {
            if (!proxy.mesh)
                continue;
            const mm_mat4d transform = get_tile_transform(tile->index) * proxy.transform;
            submit_mesh(build.set, proxy.mesh->get(), build.camera, transform, transform,
                        {.opacity = get_tile_glow(build, *tile, proxy)});
        }
    }
}

void draw_trees(const c_world_build& build)
{
    const c_tree_manager& trees = *build.scene.trees;
    for (const c_tree_manager::tree_cell* cell : trees.render_list)
        draw_tree_cell(build, *cell);
    for (const c_tree_manager::dynamic_tree& tree : trees.dynamic_trees)
    {
        const mm_vec3d& position = mat4d_get_translation(tree.render_transform);
        const bool is_burnt = tree.state.flags & c_tree_manager::tree_state::burnt;
        const c_resource_mesh& mesh = build.resources.tree_mesh(
            is_burnt ? tree_kind_burnt : get_living_tree_kind(build, position), trees.get_lod(build.camera, position));
        const c_draw_range range = {c_mesh_slot::get_first_piece(mesh).geometry};
        const c_draw_placement at = {tree.render_transform, tree.render_transform,
                                     aabb_transform(tree.render_transform, mesh.bounds)};
        build.set.add_late_opaque_item(range, at, {.is_disable_color_replace = true});
        build.set.add_shadow_caster(range, at);
        if (tree.state.fire_level > 0)
            add_tree_heat(build, tree.fire_effect.get());
    }
}

void draw_minerals(const c_world_build& build)
{
    constexpr double range = 1000;
    for (const c_mineral_rock& rock : build.scene.mineral_manager->rocks)
    {
        if (rock.count == 0 ||
            !(vec3d_distance_squared(build.camera, mat4d_get_translation(rock.transform)) < range * range))
            continue;
        const c_resource_mesh& mesh = build.resources.deposit_mesh(rock.type, rock.count < 30   ? 0
                                                                              : rock.count < 60 ? 1
                                                                                                : 2);
        if (!mesh.submeshes.empty())
            build.set.add_mesh_instance({mesh.submeshes[0].geometry},
                                        {rock.transform, rock.transform, aabb_transform(rock.transform, mesh.bounds)});
    }
}
