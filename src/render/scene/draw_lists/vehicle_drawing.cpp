// Draws ropes and vehicles: hull volumes, chunk meshes, moving parts, lights and water effects.
#include "characters/character.h"
#include "environment/drawing/environment_resources.h"
#include "environment/particles/particle_manager.h"
#include "render/scene/draw_lists/hull_volumes.h"
#include "render/scene/draw_lists/world_build.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_resources.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/rope_mesh.h"
#include "world_objects/ropes/ropes.h"

namespace
{
c_draw_placement with_local_bounds(const c_draw_placement& at, const mm_aabb& local)
{
    return {at.transform, at.previous_transform, aabb_transform(at.transform, local)};
}

void draw_hull_volumes(const c_world_build& build, const c_scene_vehicle_body& body, const c_draw_placement& at)
{
    const c_vehicle_hull& hull = body.simulation;
    auto& entry = build.cache.hulls[&body];
    c_hull_volume_meshes& meshes = entry.value;
    if (entry.frame == 0 || meshes.vehicle_id != body.vehicle->vehicle_id || meshes.body_id != body.unique_id ||
        meshes.compartments.size() != hull.compartments.size())
    {
        meshes = build_hull_volume_meshes(*build.scene.resources, hull);
        meshes.vehicle_id = body.vehicle->vehicle_id;
        meshes.body_id = body.unique_id;
    }
    entry.frame = build.cache.frame;
    if (build.set.camera_underwater)
        return;

    for (const c_owned_geometry& part : meshes.outer.parts)
        build.set.add_water_exclusion_volume({part.get()}, with_local_bounds(at, meshes.outer.bounds));
    for (uint32_t i = 0; i < hull.compartments.size(); ++i)
    {
        const c_vehicle_compartment& compartment = *hull.compartments[i];
        const c_draw_placement room = with_local_bounds(at, meshes.compartments[i].bounds);
        for (const c_owned_geometry& part : meshes.compartments[i].parts)
        {
            // From inside, the sea begins behind the hull, not in front of what stands at the compartment's wall.
            build.set.add_water_exclusion_volume_stencil({part.get()}, room);
            if (compartment.fill > 0.01f)
                build.set.add_water_volume({part.get()}, room, compartment.get_water_level());
        }
    }
}

void draw_chunks(const c_world_build& build, const c_vehicle_body_meshes& meshes, const c_draw_placement& body)
{
    c_draw_list_set& set = build.set;
    for (const c_vehicle_body_mesh_chunk& chunk : meshes.main_chunk_meshes.chunks)
        for (const c_vehicle_body_mesh_record& record : chunk.records)
        {
            const c_draw_placement at = with_local_bounds(body, record.bounds);
            const c_draw_range opaque = {record.geometry[mesh_material_opaque].get()};
            set.add_late_opaque_item(opaque, at, {.is_disable_color_replace = true});
            set.add_shadow_caster(opaque, at);
            set.add_extra_shadow_caster(opaque, at);
            if (const c_geometry_handle& glass = record.geometry[mesh_material_glass].get(); glass.object)
                set.add_glass_item(build.camera, {glass}, at, {.color_1 = glass_color});
            if (const c_geometry_handle& glow = record.geometry[mesh_material_additive].get(); glow.object)
                set.add_sorted_mesh_instance(build.camera, {glow}, at, {.opacity = 5, .is_force_color = true});
        }
    for (const c_vehicle_body_mesh_chunk& chunk : meshes.damage_chunk_meshes.chunks)
        for (const c_vehicle_body_mesh_record& record : chunk.records)
            set.add_damaged_item({record.geometry[0].get()}, with_local_bounds(body, record.bounds));
}

void draw_moving_part(const c_world_build& build, const c_mesh_render_instance& item)
{
    c_draw_list_set& set = build.set;
    const c_draw_range range = {build.scene.component_resources->get_geometry(item), item.first_index,
                                item.index_count};
    const c_draw_placement at = {item.world_transform, item.second_transform, item.bounds};
    if (item.has_motion_vectors)
        set.add_vertex_animated_item(range, at, {.color_1 = item.colors.a, .cull_front = item.cull_front});
    else if (item.layer == mesh_material_glass)
    {
        set.add_glass_item(build.camera, range, at, {.color_1 = glass_color, .cull_front = item.cull_front});
        set.add_shadow_caster(range, at, item.cull_front, /*rain only*/ true);
    }
    else if (item.layer == mesh_material_additive)
        set.add_sorted_mesh_instance(
            build.camera, range, at,
            {.color_1 = item.colors.a, .opacity = item.value, .is_force_color = true, .cull_front = item.cull_front});
    else
    {
        if (item.option)
            set.add_damaged_item(range, at, item.cull_front);
        set.add_late_opaque_item(range, at,
                                 {.color_1 = item.colors.a,
                                  .color_2 = item.colors.b,
                                  .color_3 = item.colors.c,
                                  .cull_front = item.cull_front});
        set.add_shadow_caster(range, at, item.cull_front);
        set.add_extra_shadow_caster(range, at, item.cull_front);
    }
}

void draw_collected_items(const c_world_build& build, const c_draw_item_collector& collector)
{
    c_draw_list_set& set = build.set;
    for (const c_draw_item_light& light : collector.lights)
    {
        if (light.is_infrared && !build.has_night_vision)
            continue;
        c_draw_omni_light& added =
            build.add_light(light.position, light.previous_position, light.color * build.light_gain, light.radius);
        added.render_halo = light.render_halo;
        added.water_fog_density = set.fog_density;
    }
    for (const c_draw_item_screen& screen : collector.screens)
    {
        set.add_monitor(
            screen.transform, screen.previous_transform,
            {.video = screen.video_target,
             .overlay = screen.overlay_target,
             .screen_transform = mat4_init_from_mat4d(make_scaling(screen.size.x / 2, screen.size.y / 2, 1)),
             .video_on = screen.is_on && screen.brightness > 0,
             .cull_front = screen.cull_front,
             .alpha = screen.brightness});
        set.add_monitor_source(screen.video ? *screen.video : c_vehicle_logic_data_video());
    }
    for (const c_draw_item_laser& laser : collector.lasers)
    {
        constexpr float mesh_length = 8;
        const mm_mat4d transform = laser.transform * make_scaling(1, laser.length / mesh_length, 1);
        if (!laser.is_infrared || build.has_night_vision)
            build.add_glow(
                build.resources.laser.get(), transform, transform,
                {.color_1 = {255, 32, 32, 255}, .opacity = 1 + 4 * set.beam_fog_density, .is_force_color = true});
    }
    for (const c_mesh_render_instance& item : collector.items)
        draw_moving_part(build, item);
}

// `lamp` is the same component as `source`, or null for an indicator.
void draw_light_source(const c_world_build& build, c_light_source_component& source,
                       const c_scene_vehicle_component_light* lamp, const mm_mat4d& body_transform)
{
    if (!build.is_frozen)
        source.update_transforms(body_transform);
    const float intensity = source.get_intensity(build.set.editor_view);
    if (!source.is_on || !(intensity > 0.01f) || (lamp && lamp->is_infrared && !build.has_night_vision))
        return;
    const c_component_settings& settings = *source.definition->settings;
    const mm_color8 paint = source.get_color();
    const mm_vec3 color = vec3i_to_vec3({paint.r, paint.g, paint.b}) *
                          ((lamp ? settings.light_intensity : 1) * intensity * build.light_gain / 255);
    if (lamp && lamp->spot)
    {
        return build.add_spot_light(source.transform, source.previous_transform,
                                    {.camera = lamp->spot->camera,
                                     .cone_transform = mat4_init_from_mat4d(lamp->spot->cone_transform),
                                     .color = color,
                                     .ies_texture = lamp->spot->ies_texture.get(),
                                     .has_volume = true});
    }
    c_draw_omni_light& light =
        build.add_light(mat4d_get_translation(source.transform), mat4d_get_translation(source.previous_transform),
                        color, settings.light_range);
    if (source.is_flare_off)
        light.fog_density = light.water_fog_density = 0.0009f;
}

// `part_count` counts the moving parts of all bodies in this frame.
void draw_body_parts(const c_world_build& build, c_scene_vehicle_body& body, const c_draw_placement& at,
                     double distance, uint32_t& part_count)
{
    constexpr double parts_range = 750, detail_range = 150;
    // Each takes about 10 microseconds.
    constexpr uint32_t max_detailed_parts = 4096, max_parts = 8192;
    if (distance < parts_range)
    {
        c_draw_item_collector collector;
        collector.mode = build.has_night_vision;
        collector.max_detailed_items = max_detailed_parts - min(part_count, max_detailed_parts);
        collector.max_items = max_parts - min(part_count, max_parts);
        render_body(body, collector.items, at.transform, at.previous_transform,
                    {.is_forced = distance < detail_range, .collector = &collector});
        draw_collected_items(build, collector);
        part_count += collector.items.size() + collector.lasers.size();
    }
    for (c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
    {
        if (c_scene_vehicle_component_light* const lamp = component->as_light())
            draw_light_source(build, *lamp, lamp, at.transform);
        else if (c_scene_vehicle_component_indicator* const indicator = component->as_indicator();
                 indicator && indicator->is_lamp())
            draw_light_source(build, *indicator, nullptr, at.transform);
    }
}

void draw_body_sprays(const c_world_build& build, std::span<const c_vehicle_spray* const> sprays)
{
    constexpr uint32_t full_detail = 8;
    c_draw_list_set& set = build.set;
    if (!build.is_frozen)
        build.environment.send(sprays, build.particle_view, build.particle_tint, /*width factor*/ 1, full_detail);
    for (size_t i = 0; i < min(sprays.size(), build.environment.body_sprays.size()); ++i)
    {
        const c_environment_resources::body_spray& buffers = build.environment.body_sprays[i];
        with_quads(buffers.wake_patches,
                   [&](const c_draw_range& range) { set.add_foam_particles(range, build.surface_offset); });
        if (!build.scene.particles->particles_suppressed)
            with_quads(buffers.particles, [&](const c_draw_range& range) { set.add_spray_particles(range, {}); });
        with_quads(buffers.droplets,
                   [&](const c_draw_range& range) {
                       set.add_bubble_particles(range, {}, {255, 255, 255, 255});
                   });
        with_quads(buffers.water_trails, [&](const c_draw_range& range) { set.add_smoke_particles(range, {}); });
    }
}

// Returns how far back the rope's holder or vehicle was in the previous frame.
mm_vec3d get_rope_lag(const c_world_build& build, const c_rope& rope)
{
    const c_scene_object_character* const holder =
        rope.holding_character != 0 ? build.scene.dynamics->find_character(rope.holding_character) : nullptr;
    if (holder)
    {
        const mm_vec3d& hand = mat4d_get_translation(holder->held_item_transform);
        return build.get_previous(&holder->held_item_transform, hand) - hand;
    }
    const c_scene_vehicle* const vehicle = build.scene.local_vehicles->find_vehicle(rope.anchor_a.vehicle_id);
    if (!vehicle)
        return {};
    const mm_vec3d& position = mat4d_get_translation(vehicle->transform);
    return build.get_previous(vehicle, position) - position;
}

// A burning hull lights its surroundings, the farther the larger the fire is.
void add_hull_fire_light(const c_world_build& build, const c_vehicle_body_fire_region& region)
{
    constexpr float max_radius = 20; // meters
    const c_particle_effect_fire* const flames = region.get_flames();
    if (!flames || region.empty())
        return;
    build.add_light(flames->position, build.get_previous(flames, flames->position),
                    mm_vec3{3, 0.8f, 0.1f} * build.light_gain,
                    min(max_radius, std::sqrt(static_cast<float>(region.count()))));
}
} // namespace

void draw_ropes(const c_world_build& build)
{
    for (const std::unique_ptr<c_rope>& rope : build.scene.ropes->active)
    {
        if (!rope->mesh)
            continue;
        const mm_vec3d& origin = rope->mesh->origin;
        build.set.add_vertex_animated_item(
            {rope->mesh->geometry.get()},
            {make_translation(origin), make_translation(origin + get_rope_lag(build, *rope))},
            {.color_1 = {32, 32, 32, 255}});
    }
}

void draw_vehicles(const c_world_build& build)
{
    struct c_drawn_body
    {
        c_scene_vehicle_body* body;
        c_draw_placement at;
        double distance;
    };
    std::vector<c_drawn_body> drawn;
    std::vector<const c_vehicle_spray*> sprays;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : build.scene.local_vehicles->entries)
    {
        if (!entry->is_render_vehicle || !entry->is_ready())
            continue;
        const c_scene_vehicle& vehicle = *entry->vehicle;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        {
            if (!body->meshes)
                continue;
            const mm_mat4d transform = vehicle.transform * mat4d_init_from_mat4(body->local_transform);
            const c_draw_placement at = {transform, build.get_previous(body.get(), transform),
                                         aabb_transform(transform, body->local_bounds)};
            body->previous_local_transform = body->local_transform;
            draw_hull_volumes(build, *body, at);
            add_hull_fire_light(build, body->fire.outer_region);
            if (build.set.has_flag(render_flag_merged_vehicle_meshes))
            {
                build.set.add_late_opaque_item({body->meshes->debug_mesh.geometry.get()}, at);
                continue;
            }
            draw_chunks(build, *body->meshes, at);
            drawn.push_back({body.get(), at, vec3d_distance(build.camera, transform.columns[3].xyz)});
            sprays.push_back(&body->spray);
        }
    }
    // The nearest first, because the number of parts is limited.
    std::ranges::sort(drawn, {}, &c_drawn_body::distance);
    uint32_t part_count = 0;
    for (const c_drawn_body& near : drawn)
        draw_body_parts(build, *near.body, near.at, near.distance, part_count);
    draw_body_sprays(build, sprays);
}
