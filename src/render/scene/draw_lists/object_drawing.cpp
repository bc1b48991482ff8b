// Draws loose objects, sea animals, land creatures, birds and fish.
#include "characters/skeletal_animation.h"
#include "environment/hazards/flares_and_lights.h"
#include "physics/physics_scene_object.h"
#include "render/scene/draw_lists/world_build.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "wildlife/birds/bird.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/creatures/creature_definition.h"
#include "wildlife/fish/fish.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/sea_animals/animal_wake.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

namespace
{
constexpr float skin_light_factor = 0.98f;
constexpr double ragdoll_reach = 5; // meters around each link

// Returns the frame of an object in a creature's mouth, relative to the creature.
mm_mat4d get_mouth_placement(const c_scene_object_creature& creature, const c_item_data& item)
{
    const mm_mat4d head = mat4d_init_from_mat4(creature.head_matrix) *
                          make_translation(vec3d_init_from_vec3(creature.definition.mouth_offset * creature.scale));
    if (item.item == c_item_data::inventory_none)
        return head * make_euler_transform({}, {pi / 2, pi / 2, 0});
    const c_item_definition& definition = get_item_definition(item.item);
    return head * make_euler_transform(vec3d_init_from_vec3(definition.mouth_offset), definition.mouth_angles * pi);
}

void draw_movable_mesh(const c_world_build& build, const c_pseudo_object& record, const c_draw_placement& at)
{
    constexpr uint32_t fade_ticks = 60;
    constexpr double rod_length = 10;
    const c_pseudo_object_live& live = *record.live;
    const c_scene_object_movable& movable = *live.movable;
    const c_resource_mesh& mesh = movable.mesh->get();
    c_mesh_appearance appearance = {.is_late = true};
    if (record.item.item != c_item_data::inventory_none)
        appearance.color = record.item.color;
    if (live.light)
        appearance = {1, live.light->intensity, live.light->source_color, true, true};
    const auto submit = [&](const c_draw_placement& frame, const mm_mat4d& local) {
        submit_mesh(build.set, mesh, build.camera, frame.transform * local, frame.previous_transform * local,
                    appearance);
    };

    if (const c_scene_object_creature* const holder = movable.carrier ? movable.carrier->as_creature() : nullptr)
    {
        const mm_mat4d frame = holder->get_transform(), mouth = get_mouth_placement(*holder, record.item);
        submit({frame, build.get_previous(holder, frame)}, mouth);
        if (live.light)
            live.light->position = mat4d_get_translation(frame * mouth);
        return;
    }

    const mm_mat4d scaling = make_scaling(record.movable_scale);
    if (record.lifespan != 0)
    {
        const double start = record.lifespan - min(record.lifespan, fade_ticks);
        const auto opacity =
            static_cast<float>(1 - inverse_lerp_clamped<double>(record.time_alive, start, record.lifespan));
        if (opacity == 1)
            submit(at, scaling);
        else if (opacity > 0)
            submit_mesh_dithered(build.set, mesh, build.camera, at.transform * scaling, at.previous_transform * scaling,
                                 appearance, opacity);
    }
    else if (movable.type == e_movable_type::drill_rod && record.movable_scale == 1 && movable.segment_count > 1)
    {
        for (uint32_t i = 0; i < movable.segment_count; ++i)
            submit(at, make_translation({0, 0, rod_length * (i - (movable.segment_count - 1) / 2.0)}));
    }
    else
        submit(at, scaling);
}

void draw_movable(const c_world_build& build, const c_pseudo_object& record)
{
    const c_scene_object_movable& movable = *record.live->movable;
    const c_draw_placement at = {movable.transform, build.get_previous(&movable, movable.transform)};
    if (movable.mesh)
        draw_movable_mesh(build, record, at);
    if (record.type == e_dynamic_object_type::item)
        build.add_strobe_light(record.item, record, at, {-0.1, -0.015, 0.04});
    if (record.type == e_dynamic_object_type::bomb)
    {
        constexpr mm_vec3d lamp = {0, 0.03, -0.085};
        const float pulse = max(std::sin(pi * static_cast<float>(build.get_blink_counter(record)) / 60), 0.0f);
        build.add_light(at.transform * lamp, at.previous_transform * lamp, mm_vec3{1, 0.1f, 0.1f} * pulse,
                        0.5f * pulse);
    }
}

void draw_animal_wake(const c_world_build& build, const c_animal_wake& wake)
{
    constexpr uint32_t spray_level = 5;
    auto& entry = build.cache.wakes[&wake];
    c_wake_buffers& buffers = entry.value;
    c_resource_manager_deferred& owner = *build.scene.resources;
    if (entry.frame == 0)
    {
        buffers.foam.create_resources(owner);
        buffers.spray.create_resources(owner);
    }
    if (std::exchange(entry.frame, build.cache.frame) != build.cache.frame)
    {
        build_geometry(wake.wake, buffers.foam);
        build_billboards(wake.bubbles, build.particle_view, build.particle_tint, spray_level, buffers.spray);
        buffers.foam.send(owner);
        buffers.spray.send(owner);
    }
    with_quads(buffers.foam,
               [&](const c_draw_range& range) { build.set.add_foam_particles(range, build.surface_offset); });
    with_quads(buffers.spray, [&](const c_draw_range& range) { build.set.add_spray_particles(range, {}); });
}

void grow_around(mm_aabb& bounds, const mm_vec3d& position)
{
    const mm_aabb around = make_cube_around(position, ragdoll_reach);
    bounds = {vec3d_min(bounds.min, around.min), vec3d_max(bounds.max, around.max)};
}

void draw_animal(const c_world_build& build, const c_pseudo_object& record, const c_scene_object_animal& animal)
{
    if (!animal.animation || !animal.animation->is_loaded)
        return;
    const mm_mat4d transform = animal.get_render_transform();
    c_draw_placement at = {transform, build.get_previous(&animal, transform), record.get_world_bounds()};
    c_bone_matrices local, palette, model;
    animal.evaluate_pose(local);
    const uint32_t count = animal.animation->compute_bone_matrices(local, &palette, model);
    for (uint32_t bone = 0; animal.is_kraken() && bone < count; ++bone)
        grow_around(at.bounds, transform * vec3d_init_from_vec3(mat4_get_translation(model[bone])));
    const std::span<const mm_mat4> bones(palette.data(), count);
    submit_skinned_mesh(build.set, *animal.animation, build.camera, at, {skin_light_factor}, {bones, bones});

    constexpr uint32_t head_bone = 4;
    if (animal.kind == e_animal_descriptor_type::shark && (get_seasonal_flags() & seasonal_flag_halloween) &&
        count > head_bone)
        for (const float side : {0.27f, -0.27f})
        {
            const mm_vec3d eye = vec3d_init_from_vec3(model[head_bone] * mm_vec3{0.5f, 0.12f, side});
            build.add_light(at.transform * eye, at.previous_transform * eye, mm_vec3{10, 1, 1} * animal.get_size(), 20);
        }
    if (animal.wake)
        draw_animal_wake(build, *animal.wake);
}

void draw_creature(const c_world_build& build, const c_pseudo_object& record, c_scene_object_creature& creature)
{
    if (!creature.skeleton || !creature.skeleton->is_loaded)
        return;
    const mm_mat4d transform = creature.get_transform(), scaling = make_scaling(creature.scale);
    c_draw_placement at = {transform * scaling, build.get_previous(&creature, transform) * scaling,
                           record.get_world_bounds()};
    for (const c_ragdoll::link& link : creature.ragdoll.links)
        grow_around(at.bounds, mat4d_get_translation(link.body->transform));
    c_bone_matrices local, palette;
    creature.evaluate_pose(local);
    const uint32_t count = creature.compute_skin_matrices(local, palette);
    const std::vector<mm_mat4> bones(palette.begin(), palette.begin() + count);
    const std::vector<mm_mat4>& previous = build.cache.advance(build.cache.palettes, &creature, bones);
    const bool glows = get_seasonal_flags() & (seasonal_flag_halloween | seasonal_flag_christmas);
    submit_skinned_mesh(build.set, *creature.skeleton, build.camera, at, {skin_light_factor, glows ? 1.0f : 0.0f},
                        {bones, previous.size() == count ? previous : bones});
}

void draw_bird(const c_world_build& build, const c_scene_bird& bird)
{
    constexpr double range = 200;
    if (!(vec3d_distance_squared(bird.get_position(), build.camera) < range * range) || bird.model.clips.size() == 0)
        return;
    c_bone_matrices local, palette, model;
    bird.evaluate_pose(local);
    local[0] = local[0] * mat4_init_from_mat4d(make_scaling(3 * get_bird_model_scale(bird.model_index)));
    const std::span<const mm_mat4> bones(palette.data(), bird.model.compute_bone_matrices(local, &palette, model));
    submit_skinned_mesh(
        build.set, bird.model, build.camera,
        {bird.transform, build.get_previous(&bird, bird.transform), make_cube_around(bird.get_position(), 2)},
        {skin_light_factor}, {bones, bones});
}

void draw_fish(const c_world_build& build, const c_fish& fish)
{
    const std::vector<c_owned_mesh>& meshes = build.scene.wildlife->fish_meshes;
    if (static_cast<size_t>(fish.species) >= meshes.size())
        return;
    // The mesh faces +z with y up; the body has y forward and z up.
    mm_mat4d facing;
    mat4d_set_rotation_scaled(facing, 5 * fish.scale, {{{-1, 0, 0}, {0, 0, 1}, {0, 1, 0}}});
    const mm_mat4d transform = fish.transform * facing;
    const c_resource_mesh& mesh = meshes[static_cast<size_t>(fish.species)].get();
    const c_draw_placement at = {transform, transform, aabb_transform(transform, mesh.bounds)};
    for (const c_resource_submesh& piece : mesh.submeshes)
    {
        build.set.add_fish({piece.geometry}, at, 1, fish.animation_rate.get(), fish.speed_factor, fish.animation_phase);
        if (piece.tag == mesh_material_additive)
            build.set.add_glowing_fish({piece.geometry}, at, 1, fish.animation_rate.get(), fish.speed_factor,
                                       fish.animation_phase);
    }
}
} // namespace

void draw_loose_object(const c_world_build& build, c_pseudo_object& record)
{
    const c_pseudo_object_live& live = *record.live;
    if (live.movable)
        draw_movable(build, record);
    else if (live.animal)
        draw_animal(build, record, *live.animal);
    else if (live.creature)
        draw_creature(build, record, *live.creature);
}

void draw_birds_and_fish(const c_world_build& build)
{
    const c_wildlife_manager& wildlife = *build.scene.wildlife;
    if (!wildlife.active)
        return;
    for (const std::unique_ptr<c_scene_bird>& bird : wildlife.birds)
        draw_bird(build, *bird);
    for (const std::unique_ptr<c_fish>& fish : wildlife.fish)
        draw_fish(build, *fish);
}
