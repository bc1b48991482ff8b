#include "characters/character.h"
#include "characters/skeletal_animation.h"
#include "environment/drawing/environment_resources.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/ocean/ocean_surface_table.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "platform/application_data.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "render/scene/draw_lists/world_build.h"
#include "scene/sky_state.h"
#include "serialisation/game_settings.h"
#include "support/process_state.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/crew/light.h"
#include "wildlife/fish/fish.h"
#include "wildlife/fish/fish_species.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/projectiles.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>

namespace
{
struct world_draw_lists : testing::Test
{
    static constexpr uint32_t whole_world = render_flag_world_view | render_flag_draw_vehicles;

    world_draw_lists()
    {
        get_seasonal_flags() = 0;
        scene.create_resources(rig.files, deferred);
        resources.load(rig.files, deferred);
    }

    c_draw_list_set build(uint32_t flags = whole_world)
    {
        c_draw_list_set set;
        set.flags = flags;
        build_world_draw_lists(deferred, scene, view, {}, set, resources);
        return set;
    }

    template <class function> c_pseudo_object& add(e_dynamic_object_type type, function prepare)
    {
        c_pseudo_object& object = scene.dynamics->add_object(make_translation({0, 5, 5}), type);
        prepare(object);
        scene.dynamics->make_live(scene, object);
        return object;
    }

    const scoped_process_state process{e_test_role::hosting_player};
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
    c_render_resource_set resources;
    vehicle_rig rig;
    c_scene& scene = rig.scene;
    c_world_view view = {.position = {0, 50, 0}};
};
} // namespace

TEST_F(world_draw_lists, game_data_has_every_shared_mesh_and_bad_kinds_give_none)
{
    const c_render_resource_set& r = resources;
    for (const c_mesh_slot* slot :
         {&r.sky_sphere, &r.unit_cube, &r.smoke_particle, &r.laser, &r.tracer, &r.muzzle_flash, &r.speargun_projectile,
          &r.rocket, &r.meteor, &r.meteor_additive, &r.ash_dome, &r.speargun_unloaded, &r.speargun_unloaded_hand,
          &r.compass_needle, &r.geiger_dial, &r.geiger_screen, &r.pistol_slide})
        EXPECT_TRUE(slot->get().loaded) << slot->get().name.c_str();
    using table = std::span<const c_mesh_slot>;
    for (const table slots : {table(r.tree_meshes), table(r.item_meshes).subspan(1), table(r.item_hand_meshes),
                              table(r.resource_meshes), table(r.deposit_meshes).first(18)})
        for (const c_mesh_slot& slot : slots)
            EXPECT_TRUE(slot.get().loaded) << slot.get().name.c_str();
    for (uint32_t item = 0; item < r.item_count; ++item)
        EXPECT_TRUE(r.hands_male[item]->is_loaded && r.hands_female[item]->is_loaded) << item;
    for (const auto* meshes : {&scene.environment_resources->clouds, &scene.environment_resources->lightning_bolts})
        for (const c_owned_mesh& mesh : *meshes)
            EXPECT_TRUE(mesh.get().loaded) << mesh.get().name.c_str();

    std::map<std::string, std::string> names; // by content
    for (const c_mesh_slot& slot : table(r.item_meshes).subspan(1))
    {
        const std::string name = slot.get().name.c_str();
        std::ifstream file("rom/" + name, std::ios::binary);
        const auto [known, is_new] = names.try_emplace(std::string(std::istreambuf_iterator<char>(file), {}), name);
        EXPECT_TRUE(is_new || known->second == name) << name << " looks like " << known->second;
    }

    EXPECT_EQ(r.item_mesh({.item = c_item_data::inventory_equipment_coal, .uses = 3}).name,
              "meshes/equipment_gold_ore.mesh");
    EXPECT_EQ(&r.item_mesh({.item = c_item_data::inventory_equipment_speargun}), &r.speargun_unloaded.get());
    EXPECT_FALSE(
        r.item_hand_mesh({.item = c_item_data::inventory_equipment_coal, .uses = static_cast<int32_t>(4000000000u)})
            .loaded);
    EXPECT_FALSE(r.item_mesh({.item = static_cast<c_item_data::e_item>(200)}).loaded);
    EXPECT_FALSE(r.deposit_mesh(INT32_MAX, 2).loaded || r.deposit_mesh(-1, 0).loaded);

    resources.release();
    EXPECT_FALSE(resources.sky_sphere.get().loaded || resources.spot_cone.get().object);
}

TEST(render_resource_set, release_frees_all_geometry)
{
    const scoped_process_state process(e_test_role::client);
    mm_file_system files;
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
    c_render_resource_set resources;
    const auto has_geometry = [&]
    {
        deferred.flush(manager);
        return manager.geometries.find([](const mm_resource&) { return true; }) != nullptr;
    };
    resources.load(files, deferred);
    EXPECT_TRUE(has_geometry());
    resources.release();
    EXPECT_FALSE(has_geometry());
}

TEST_F(world_draw_lists, sea_and_sky_surround_the_camera)
{
    scene.sky_state->sample_keyframes(0.5f, {}, 0);
    scene.sky_state->update_sun_and_moon(0.5f);
    uint32_t random_state = 7;
    scene.weather_particles->initialise(random_state);
    scene.weather_particles->pools[0].active_count = 10;
    const c_draw_list_set set = build();
    ASSERT_EQ(set.ocean_patches.size(), 460u);
    double area = 0;
    for (const c_draw_ocean_patch& patch : set.ocean_patches)
        area += (patch.bounds.max.x - patch.bounds.min.x) * (patch.bounds.max.z - patch.bounds.min.z);
    EXPECT_EQ(area, 128.0 * 208 * 128 * 208);
    EXPECT_EQ(set.sky_items.size(), 1u);
    EXPECT_EQ(set.weather_particles[0].index_count, 240u);
    ASSERT_EQ(set.additive_textured_items.size(), 4u);
    EXPECT_GT(mat4_get_translation(set.additive_textured_items[0].transform).y, 17000); // the sun at noon
    EXPECT_LT(set.sun_orientation.columns[2].y, -0.9f);

    deferred.flush(manager);
    EXPECT_EQ(get_handle_resource(scene.environment_resources->water[0].get())->vertices.pending_count, 65u * 65);
    EXPECT_EQ(build(whole_world | render_flag_night_vision).ambient_color_low.b, 255);

    const c_draw_list_set editor = build(render_flag_draw_vehicles);
    EXPECT_TRUE(editor.ocean_patches.empty() && editor.weather_particles.empty());
    EXPECT_EQ(editor.omni_lights.size(), 1u);
    EXPECT_EQ(editor.ambient_color_low, (mm_color8{9, 26, 24, 255}));
    EXPECT_EQ(editor.ambient_color_high, (mm_color8{0, 2, 16, 255}));
}

// At night the light comes from opposite the sun, where there is nothing in the sky.
TEST_F(world_draw_lists, sea_mirrors_the_sun_by_day_and_the_moon_at_night)
{
    constexpr uint32_t sun = 0, moon = 2;
    for (const auto& [time, disc] : {std::pair{0.4f, sun}, {0.6f, sun}, {0.9f, moon}, {0.1f, moon}})
    {
        scene.sky_state->update_sun_and_moon(time);
        const c_draw_list_set set = build();
        ASSERT_EQ(set.additive_textured_items.size(), 4u);
        const mm_vec3 place = mat4_get_translation(set.additive_textured_items[disc].transform);
        EXPECT_GT(vec3_dot(vec3_normalized(place), set.glint_direction), 0.99f) << time;
    }
}

TEST_F(world_draw_lists, rain_clouds_and_fog_hide_the_sun_the_moon_and_the_stars)
{
    get_game_mode_settings().override_weather = true;
    for (const float time : {0.3f, 0.15f})
    {
        scene.sky_state->sample_keyframes(time, {}, 0);
        scene.sky_state->update_sun_and_moon(time);
        const auto get_brightness = [&](float fog, float rain)
        {
            scene.weather->fog_override.current = fog;
            scene.weather->rain_override.current = rain;
            const c_draw_list_set set = build();
            float discs = 0;
            for (const auto& disc : set.additive_textured_items)
                discs += vec3_length(disc.color);
            EXPECT_EQ(set.sun_orientation.columns[2].y < -0.99f, rain == 1); // shadows are below things
            return std::tuple(discs, vec3_length(set.glint_color), set.star_items[0].opacity);
        };
        const auto [clear_discs, clear_glint, clear_stars] = get_brightness(0, 0);
        EXPECT_GT(std::min({clear_discs, clear_glint, clear_stars}), 0) << time;
        const auto [dim_discs, dim_glint, dim_stars] = get_brightness(0, 0.25f);
        EXPECT_LT(dim_discs, 0.8f * clear_discs);
        EXPECT_LT(dim_glint, 0.8f * clear_glint);
        EXPECT_EQ(get_brightness(0, 1), std::tuple(0, 0, 0)) << time;
        const auto [foggy_discs, foggy_glint, foggy_stars] = get_brightness(1, 0); // the discs' texture is dark then
        EXPECT_GT(foggy_discs, 0);
        EXPECT_NEAR(foggy_glint + foggy_stars, 0, 1e-6);
    }
}

TEST_F(world_draw_lists, sea_patch_is_culled_by_the_extent_of_its_waves)
{
    uint32_t random_state = 7;
    scene.ocean->start_session(random_state, nullptr);
    scene.ocean->set_target_wind({20, 0});
    for (uint32_t tick = 1; tick <= 3; ++tick)
        scene.ocean->update(tick);
    const c_draw_list_set set = build();
    const auto patch = std::ranges::find_if(set.ocean_patches,
                                            [](const c_draw_ocean_patch& each) {
                                                return mat4_get_translation(each.transform) == mm_vec3{0, -0.05f, 0};
                                            });
    ASSERT_NE(patch, set.ocean_patches.end());
    const c_ocean_surface_table::nodes& nodes = scene.ocean->get_surface_table()->get_nodes();
    const auto highest = std::ranges::max_element(nodes.surface, {}, &c_ocean_surface_point::height);
    EXPECT_GT(highest->height, 1);
    EXPECT_GE(patch->bounds.max.y, highest->height);
    EXPECT_GE(patch->bounds.max.x, *std::ranges::max_element(nodes.x));
}

TEST_F(world_draw_lists, vehicle_gives_chunks_hull_volumes_and_lights)
{
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().shell({0, 0, 0}, {4, 4, 4}).add("light_spot", {2, 5, 2}), {0, 10, 0});
    auto& lamp = get_component<c_scene_vehicle_component_light>(vehicle, {2, 5, 2});
    lamp.is_on = view.editor_view = true;
    const c_draw_list_set first = build();
    ASSERT_FALSE(first.opaque_items_late.empty());
    EXPECT_EQ(first.opaque_items_late[0].transform, first.opaque_items_late[0].previous_transform);
    EXPECT_EQ(first.spot_lights.size(), 1u);
    EXPECT_EQ(first.water_exclusion_volumes.size(), 1u) << "only the outer hull, or water seems to cover instruments";
    ASSERT_EQ(first.water_exclusion_volumes_stencil.size(), 1u);
    const mm_aabb& inside = first.water_exclusion_volumes_stencil[0].bounds;
    EXPECT_NEAR(inside.max.x - inside.min.x, 0.75, 1e-6);
    EXPECT_TRUE(first.water_volumes.empty());

    c_vehicle_compartment& room = *vehicle.bodies[0]->simulation.compartments[0];
    room.fill = 0.5f;
    room.world_min_height = 2;
    room.world_max_height = 4;
    lamp.is_infrared = true;
    mat4d_get_translation(vehicle.transform).x += 2;
    for (const uint32_t flags : {whole_world, whole_world | render_flag_frozen_history})
    {
        const c_draw_list_set moved = build(flags);
        EXPECT_FLOAT_EQ(moved.opaque_items_late[0].transform[12] - moved.opaque_items_late[0].previous_transform[12],
                        2);
        EXPECT_EQ(moved.water_volumes[0].bounds.max.y, 3);
        EXPECT_TRUE(moved.spot_lights.empty());
    }

    view.camera_underwater = true;
    const c_draw_list_set merged = build(whole_world | render_flag_merged_vehicle_meshes | render_flag_night_vision);
    EXPECT_EQ(merged.opaque_items_late.size(), 1u);
    EXPECT_TRUE(merged.spot_lights.empty() && merged.water_volumes.empty() && merged.water_exclusion_volumes.empty());
    EXPECT_TRUE(build(render_flag_world_view).opaque_items_late.empty());
}

// Each instrument with segments has ten moving parts, and a player can build 20,000 panels of four.
TEST_F(world_draw_lists, only_the_nearest_moving_parts_are_drawn)
{
    constexpr int panel_count = 400;
    constexpr size_t max_parts = 8192;
    vehicle_design panels;
    const std::string radial = R"(type="8"/>)";
    for (int i = 0; i < panel_count; ++i)
        panels.add("instrument_panel", {i % 20 * 3, 0, i / 20 * 3}, "",
                   "<display_0 " + radial + "<display_1 " + radial + "<display_2 " + radial + "<display_3 " + radial);
    rig.spawn(panels.make_static(), {0, 10, 0});
    const size_t count = build().opaque_items_late.size();
    EXPECT_GT(count, max_parts / 2);
    EXPECT_LT(count, max_parts + 100);

    vehicle_design tracks; // of 800 links each
    for (int i = 0; i < 20; ++i)
        tracks.add("wheel_tank_drive_1", {-240, i * 8, 0}).add("wheel_tank_drive_1", {240, i * 8, 0});
    rig.spawn(tracks.make_static(), {0, 10, 0});
    rig.spawn(vehicle_design().add("propeller", {}).make_static(), {0, 45, 0});
    const c_draw_list_set set = build();
    EXPECT_LT(set.opaque_items_late.size(), max_parts + 1000);
    EXPECT_TRUE(std::ranges::any_of(set.opaque_items_late, [&](const c_draw_list_item& item)
                                    { return item.bounds.min.y - set.render_offset.y > 40; }));
}

TEST_F(world_draw_lists, burning_hull_lights_its_surroundings)
{
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().fill({0, 0, 0}, {4, 4, 4}).make_static(), {0, 10, 0});
    const size_t without_fire = build().omni_lights.size();
    c_scene_vehicle_body& hull = *vehicle.bodies[0];
    hull.fire.ignite_component(hull.simulation, get_component(vehicle, {2, 4, 2}));
    ASSERT_TRUE(rig.run_until([&] { return hull.fire.outer_region.get_flames() != nullptr; }, 60));
    const c_draw_list_set lit = build();
    ASSERT_EQ(lit.omni_lights.size(), without_fire + 1);
    hull.fire.clear();
    EXPECT_EQ(build().omni_lights.size(), without_fire);
}

TEST_F(world_draw_lists, heap_of_glow_sticks_is_as_bright_as_three)
{
    const auto measure = [&](int count, double interval)
    {
        scene.flares_and_lights->lights.clear();
        for (int i = 0; i < count; ++i)
            scene.flares_and_lights->add_scene_light({i * interval, 50, 0}, {255, 0, 0, 255});
        const c_draw_list_set set = build();
        float sum = 0;
        for (const c_draw_omni_light& light : set.omni_lights)
            sum += light.crowd == e_light_crowd::glow_sticks ? light.color.x : 0;
        return sum;
    };
    const float one = measure(1, 0);
    ASSERT_GT(one, 0);
    EXPECT_NEAR(measure(3, 0), 3 * one, 0.01);
    EXPECT_NEAR(measure(32, 0), 3 * one, 0.01);
    EXPECT_NEAR(measure(32, 8), 32 * one, 0.01) << "in a row";
}

TEST_F(world_draw_lists, character_is_drawn_with_items_and_lamp)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& character = *record.get_character();
    character.visual_data.is_generated = true;
    record.inventory = {};
    record.inventory.slots[1] = {.item = c_item_data::inventory_equipment_rifle, .uses = 1};
    record.inventory.active_item_index = 1;
    record.is_flashlight = true;
    character.fire_cooldown = 7;
    const c_draw_list_set set = build();
    ASSERT_FALSE(set.skinned_items.empty());
    EXPECT_EQ(set.skinned_items[0].bones.size(), character.get_skeleton().bones.size());
    EXPECT_EQ(set.skinned_items[0].bones, set.skinned_items[0].previous_bones);
    EXPECT_EQ(set.opaque_items_late.size(), 1u);
    EXPECT_EQ(set.additive_items.size(), 1u); // the muzzle flash
    EXPECT_EQ(set.spot_lights.size(), 1u);

    character.emp_ticks = 101;
    record.inventory.slots[1].item = static_cast<c_item_data::e_item>(200);
    const c_draw_list_set hostile = build();
    EXPECT_TRUE(hostile.opaque_items_late.empty() && hostile.spot_lights.empty());

    record.inventory.slots[1] = {};
    record.inventory.get_outfit_item() = {.item = c_item_data::inventory_outfit_scuba};
    record.inventory.active_item_index = c_character_inventory::outfit_slot;
    EXPECT_TRUE(build().opaque_items_late.empty()); // worn, not held
    EXPECT_TRUE(build(0).skinned_items.empty());
    record.char_render_mode = 3; // seen only during lightning
    EXPECT_TRUE(build().skinned_items.empty());
}

TEST_F(world_draw_lists, character_without_a_mesh_for_their_clothes_shows_their_body)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& character = *record.get_character();
    constexpr struct
    {
        int32_t clothing;
        bool shows_body;
    } cases[] = {{3, false}, {60, true /* only women have these */}};
    for (const auto& [clothing, shows_body] : cases)
    {
        c_character_visual_data appearance;
        appearance.is_male = appearance.is_generated = true;
        appearance.clothing_mesh = static_cast<e_clothing_mesh>(clothing);
        character.load_body_model(*scene.skeletons, appearance);
        const auto body = character.get_skeleton().meshes[0].geometry.get().object;
        const c_draw_list_set set = build();
        EXPECT_EQ(
            std::ranges::any_of(set.skinned_items, [&](const auto& item) { return item.geometry.object == body; }),
            shows_body)
            << clothing;
    }
}

TEST_F(world_draw_lists, flashlight_shines_past_the_head_and_onto_a_wall_in_front_of_it)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& character = *record.get_character();
    character.visual_data.is_generated = character.is_local = record.is_flashlight = true;
    for (const bool is_first_person : {false, true})
    {
        character.is_first_person = is_first_person;
        const c_draw_list_set set = build();
        ASSERT_EQ(set.spot_lights.size(), 1u);
        const mm_vec3d lamp = mat4d_get_translation(set.spot_lights[0].camera.transform) - set.render_offset;
        const double distance = vec3d_distance(lamp, character.get_head_position());
        if (is_first_person)
            EXPECT_LT(distance, c_scene_object_character::radius / 2) << "the wall would stay dark";
        else
            EXPECT_GT(distance, 0.15) << "the head is drawn and casts a shadow";
    }
}

TEST_F(world_draw_lists, first_person_player_has_a_head_for_other_cameras)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& character = *record.get_character();
    character.char_type = e_char_type::player;
    character.visual_data.is_generated = character.is_local = character.is_first_person = true;
    for (const double distance : {0.1, 5.0})
    {
        view.position = character.get_head_position() + mm_vec3d{0, 0, distance};
        const c_draw_list_set set = build(whole_world | render_flag_draw_local_character);
        ASSERT_FALSE(set.skinned_items.empty());
        EXPECT_EQ(set.skinned_items[0].bone_clip_index >= 0, distance < 1) << distance;
    }
}

// Climbers of one ladder pass through each other.
TEST_F(world_draw_lists, somebody_else_does_not_fill_the_view_from_inside_their_body)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& other = *record.get_character();
    other.char_type = e_char_type::player;
    other.visual_data.is_generated = true;
    constexpr struct
    {
        mm_vec3d eye; // from the other's eyes
        bool is_lying, is_drawn;
    } cases[] = {{{}, false, false},
                 {{0.2, -0.5, 0.2}, false, false},
                 {{0, 0, 2 * c_scene_object_character::radius}, false, true}, // face to face
                 {{0, 0.5, 0}, false, true},                                  // stands on the other's head
                 {{}, true, true}};
    for (const auto& [eye, is_lying, is_drawn] : cases)
    {
        other.is_ragdoll = is_lying;
        view.position = other.get_head_position() + eye;
        EXPECT_EQ(build().skinned_items.empty(), !is_drawn) << eye.x << " " << eye.y << " " << eye.z << is_lying;
    }
    other.is_ragdoll = false;
}

TEST_F(world_draw_lists, objects_depend_on_their_age_amount_and_distance)
{
    c_pseudo_object& crate = add(e_dynamic_object_type::loot, [](c_pseudo_object& object) { object.lifespan = 600; });
    crate.time_alive = 540;
    EXPECT_EQ(build().opaque_items_late.size(), 1u);
    crate.time_alive = 570;
    EXPECT_EQ(build().dither_items[0].dither_opacity, 0.5f);
    crate.time_alive = 600;

    for (const auto& [count, x] : {std::pair{20u, 0.0}, {60u, 0.0}, {0u, 0.0}, {100u, 1000.0}})
        scene.mineral_manager->rocks.push_back({make_translation({x, 50, 0}), 1, count});
    scene.projectiles->add_projectile(projectile_machine_gun, e_ammunition::kinetic, {0, 50, 1000}, {0, 0, 600},
                                      {0, 0, 1}, 0);
    get_content_pack_flags().arid_content_enabled = true;
    add(e_dynamic_object_type::creature, [](c_pseudo_object&) {});
    const c_draw_list_set set = build();
    EXPECT_TRUE(set.dither_items.empty() && set.opaque_items_late.empty());
    ASSERT_EQ(set.opaque_items.size(), 2u);
    EXPECT_EQ(set.opaque_items[0].geometry.object, resources.deposit_meshes[3].get_first_piece().geometry.object);
    EXPECT_EQ(set.opaque_items[1].geometry.object, resources.deposit_meshes[5].get_first_piece().geometry.object);
    EXPECT_NEAR(set.additive_items[0].transform[10], 20.986, 0.001);
    EXPECT_FALSE(set.skinned_items.empty());
}

TEST_F(world_draw_lists, each_fish_is_as_long_as_its_species)
{
    scene.wildlife->load_models(scene);
    for (int32_t species = 0; species < fish_species_count; ++species)
        scene.wildlife->add_fish(species, {0, -5, 5}, {0, 0, 1}, 1);
    const c_draw_list_set set = build();
    ASSERT_EQ(set.fish_items.size(), fish_species_count);
    for (int32_t species = 0; species < fish_species_count; ++species)
    {
        const mm_vec3d extent = set.fish_items[species].bounds.max - set.fish_items[species].bounds.min;
        EXPECT_NEAR(max(extent.x, max(extent.y, extent.z)), fish_species_table[species].length, 0.001) << species;
    }
}

TEST_F(world_draw_lists, first_person_player_sees_the_flash_of_their_strobe_light)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& character = *record.get_character();
    character.visual_data.is_generated = character.is_local = character.is_first_person = true;
    record.inventory = {};
    c_item_data& strobe = record.inventory.slots[1];
    strobe.item = c_item_data::inventory_equipment_strobe_light;
    while ((scene.logic_step_count + record.id) % 61 != 5) // the middle of the flash
        ++scene.logic_step_count;
    const uint32_t other_lights = build().omni_lights.size();
    strobe.is_active = true;
    const c_draw_list_set set = build();
    EXPECT_EQ(set.omni_lights.size(), other_lights + 1);
}

TEST_F(world_draw_lists, first_person_player_sees_the_hand_with_the_item_that_they_use)
{
    c_pseudo_object& record = add(e_dynamic_object_type::character, [](c_pseudo_object&) {});
    c_scene_object_character& character = *record.get_character();
    character.visual_data.is_generated = character.is_local = character.is_first_person = true;
    record.inventory = {};
    record.inventory.active_item_index = 2;
    c_item_data& held = record.inventory.get_active_item();
    const auto count_hands = [&] { return build().skinned_items.size(); };
    EXPECT_EQ(count_hands(), 0u) << "with nothing in it";
    const uint32_t shadow_casters = build().shadow_casters.size();
    held.item = c_item_data::inventory_equipment_binoculars;
    EXPECT_EQ(count_hands(), 1u);
    EXPECT_EQ(build().shadow_casters.size(), shadow_casters);
    EXPECT_TRUE(build().skinned_shadow_casters.empty());
    held.is_active = true;
    EXPECT_EQ(count_hands(), 0u) << "with raised binoculars";
    held.is_active = false;
    held.is_surpressed = true;
    EXPECT_EQ(count_hands(), 0u) << "on a ladder";
    held.is_surpressed = character.is_first_person = false;
    EXPECT_EQ(count_hands(), 0u) << "from outside, where the frame's flags show the whole body";
}
