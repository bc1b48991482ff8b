#include <filesystem>

#include "characters/character_actions.h"
#include "environment/particles/particle_groups.h"
#include "network/events/object_events.h"
#include "render/base/resources/owned_resource.h"
#include "serialisation/game_settings.h"
#include "support/live_world.h"
#include "support/run_until.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

using e_type = e_dynamic_object_type;
using live_objects = live_world;

TEST(movable_types, follow_from_the_record)
{
    struct row
    {
        int32_t type;
        int32_t kind; // of the item, the cartridge or the loot
        int32_t uses; // of the item; for a cartridge, non-zero means spent
        const char* mesh;
    };
    const row rows[] = {
        {0, 0, 0, "crate"},
        {6, 0, 0, "prop_barrel_blue"},
        {12, 0, 0, "collectable"},
        {13, 0, 0, "prop_chair_office"},
        {56, 0, 0, "prop_toxic_barrel"},
        {60, 0, 0, "crate"},
        {24, 1, 0, "collectable_chest"},
        {64, 6, 1, "component_cart_xs_spent"},
        {64, 9, 0, "component_cart_m"},
        {64, 14, 1, "component_cart_l_spent"},
        {64, 10, 1, "component_cart_s"},
        {65, 1, 0, "dynamic_outfit_diving"},
        {65, 14, 0, "equipment_flaregun_ammo"},
        {65, 15, 0, "equipment_flashlight"},
        {65, 28, 0, "component_steam_coal"},
        {65, 28, 11, "equipment_uranium_ingot"},
        {65, 28, 12, "crate"},
        {65, 30, 0, "equipment_geiger_counter"},
        {65, 32, 0, "equipment_c4_detonator"},
        {65, 33, 0, "equipment_speargun_unloaded"},
        {65, 33, 1, "equipment_speargun"},
        {65, 73, 0, "equipment_whistle"},
        {65, 78, 0, "dynamic_outfit_armour_vest"},
        {65, 79, 0, "equipment_binoculars"},
        {65, -1, 0, "equipment_binoculars"},
        {68, 0, 0, "prop_big_flare"},
        {69, 0, 1, "equipment_iron_ore"},
    };
    get_seasonal_flags() = 0;
    for (const row& given : rows)
    {
        c_pseudo_object record(1, {}, e_type(given.type));
        record.item = {.item = c_item_data::e_item(given.kind), .uses = given.uses};
        record.loot_type = record.weapon_cartridge_type = given.kind;
        record.weapon_cartridge_spent = given.uses != 0;
        EXPECT_EQ(movable_type_mesh(get_movable_type(record)), mm_string("meshes/") + given.mesh + ".mesh")
            << given.type << " " << given.kind;
    }
    EXPECT_EQ(movable_type_mesh(e_movable_type(200)), "meshes/crate.mesh");
    EXPECT_EQ(movable_type_mass(e_movable_type(-1)), 40);
    EXPECT_TRUE(is_item_type(e_movable_type::coal));
    EXPECT_FALSE(is_item_type(e_movable_type::burning_glow_stick));
}

TEST(movable_types, all_have_a_mesh_in_every_season)
{
    mm_file_system files;
    c_resource_manager_deferred resources;
    for (const uint32_t season : {uint32_t{seasonal_flag_christmas}, 0u})
    {
        get_seasonal_flags() = season;
        EXPECT_EQ(movable_type_mesh(e_movable_type::loot_chest) == "meshes/crate_xmas.mesh", season != 0);
        for (int32_t type = 0; type <= static_cast<int32_t>(e_movable_type::drill_rod); ++type)
        {
            const c_owned_mesh mesh(files, resources, movable_type_mesh(e_movable_type(type)));
            EXPECT_EQ(mesh.get().submeshes.size(), 1u) << mesh.get().name.c_str();
        }
    }
}

TEST_F(live_objects, character_of_a_returning_player_takes_off_the_costume_of_the_season)
{
    get_seasonal_flags() = seasonal_flag_christmas;
    c_pseudo_object& record =
        add(e_type::character, at(0, 5, 0), [](c_pseudo_object& person) { person.char_type = e_char_type::npc; });
    const c_character_visual_data& shown = record.get_character()->visual_data;
    EXPECT_NE(shown.hat_mesh, record.visual_data.hat_mesh);
    record.char_type = e_char_type::player;
    update_character_controller(scene, record);
    EXPECT_EQ(shown.hat_mesh, record.visual_data.hat_mesh);
}

TEST_F(live_objects, character_of_a_departed_player_keeps_their_clothes_at_christmas)
{
    get_seasonal_flags() = seasonal_flag_christmas;
    const c_pseudo_object& record = add(e_type::character, at(0, 5, 0),
                                        [](c_pseudo_object& person)
                                        {
                                            person.char_type = e_char_type::npc;
                                            person.char_steam_id = 5;
                                        });
    EXPECT_EQ(record.get_character()->visual_data.hat_mesh, record.visual_data.hat_mesh);
    EXPECT_EQ(record.get_character()->visual_data.clothing_mesh, record.visual_data.clothing_mesh);
}

TEST_F(live_objects, uniforms_have_the_same_colors_also_on_characters_of_older_saves)
{
    const auto get_color = [&](e_character_type outfit, uint32_t seed, bool is_saved)
    {
        const auto dress = [&](c_pseudo_object& person)
        {
            person.char_type = e_char_type::npc;
            person.char_outfit = static_cast<int32_t>(outfit);
            person.char_color_seed = seed;
            person.visual_data.color_mesh_clothing = {1, 2, 3, 255};
            person.visual_data.is_generated = is_saved;
        };
        const c_character_visual_data& shown = add(e_type::character, at(0, 5, 0), dress).get_character()->visual_data;
        return std::pair(shown.color_mesh_clothing, shown.color_legs_upper);
    };
    const auto soldier = get_color(e_character_type::military, 0, false);
    EXPECT_NE(soldier, get_color(e_character_type::police, 0, false));
    for (uint32_t seed = 1; seed < 5; ++seed)
        EXPECT_EQ(soldier, get_color(e_character_type::military, seed, seed % 2 == 0));
}

TEST_F(live_objects, meshes_are_loaded_only_for_drawing_and_may_be_missing)
{
    EXPECT_FALSE(add(e_type::none, at(0, 5, 0)).live->movable->mesh);

    c_resource_manager_deferred resources;
    scene.movable_resources = std::make_unique<c_movable_resources>(files, resources);
    c_pseudo_object& drawn = add(e_type::none, at(5, 5, 0));
    EXPECT_TRUE(drawn.live->movable->mesh->get().loaded);
    objects.remove_object(scene, drawn.id);

    const std::filesystem::path root = std::filesystem::current_path();
    std::filesystem::current_path(folder.path.c_str()); // where there is no game data
    mm_file_system no_files;
    scene.movable_resources = std::make_unique<c_movable_resources>(no_files, resources);
    c_pseudo_object& unseen = add(e_type::none, at(10, 5, 0));
    std::filesystem::current_path(root);
    EXPECT_FALSE(unseen.live->movable->mesh->get().loaded);
    run(30);
    EXPECT_LT(unseen.get_position().y, 4);
    objects.remove_object(scene, unseen.id);
}

TEST_F(live_objects, fall_splash_and_then_float_or_sink)
{
    const c_pseudo_object& crate = add(e_type::loot, at(0, 10, 0));
    const c_pseudo_object& chest = add(e_type::loot, at(5, 10, 0), [](c_pseudo_object& loot) { loot.loot_type = 1; });
    run(61);
    EXPECT_NEAR(crate.get_position().y, 5, 0.1) << "after a second";
    EXPECT_NEAR(crate.movable_velocity.y, -10, 0.01);
    EXPECT_TRUE(scene.particle_groups->groups.empty());

    run(600);
    EXPECT_EQ(scene.particle_groups->groups.size(), 2u) << "one splash each";
    // Under water the lift is 18 m/s^2 and the drag 12 /s, against a gravity of 10.
    EXPECT_NEAR(crate.get_position().y, 0.5 - 10.0 / 18, 0.03);
    EXPECT_NEAR(chest.movable_velocity.y, (1.8 - 10) / 12, 0.01);
    EXPECT_TRUE(near(crate.bounds.max, {0.5, 0.5, 0.5}, 0));
}

TEST_F(live_objects, take_the_size_and_the_type_that_the_editor_sets)
{
    constexpr e_movable_type ball{2};
    scene.physics->create_box({0, 19, 0}, {10, 1, 10}, 0, 0, 0, false, false);
    c_pseudo_object& object = add(e_type::none, at(0, 21, 0));
    c_scene_object_movable& movable = *object.live->movable;
    const auto expect_height = [&](double height)
    {
        run(120);
        EXPECT_NEAR(object.get_position().y, 20 + height / 2, 0.06); // contacts may be 0.05 deep
    };
    expect_height(0.95);
    movable.set_size({2, 2, 2});
    expect_height(2);

    c_resource_manager_deferred resources;
    movable.set_type_and_reload(ball, {files, resources});
    expect_height(0.55);
    EXPECT_EQ(movable.body->mass, 2);
    objects.remove_object(scene, object.id);
}

TEST_F(live_objects, resume_their_motion_after_unloading)
{
    const c_pseudo_object& thrown = add(e_type::none, at(0, 3000, 0),
                                        [](c_pseudo_object& crate) {
                                            crate.movable_velocity = {3, 0, 0};
                                        });
    player.sync_position = {0, 3000, 0};
    run(30);
    player.sync_position = {9000, 3000, 0};
    run(61);
    ASSERT_FALSE(thrown.live);
    EXPECT_TRUE(scene.physics->boxes.empty());
    const mm_vec3d left_at = thrown.get_position();
    const mm_vec3 left_with = thrown.movable_velocity;
    EXPECT_NEAR(left_at.x, 3, 0.1);

    player.sync_position = {0, 3000, 0};
    ASSERT_TRUE(step_until([&] { return thrown.live != nullptr; }, [&] { run(1); }, 1000));
    EXPECT_EQ(thrown.get_position(), left_at);
    run(61);
    EXPECT_NEAR(thrown.get_position().x, left_at.x + 3, 0.01);
    EXPECT_NEAR(thrown.movable_velocity.y, left_with.y - 10, 0.01);
}

TEST_F(live_objects, stay_finite_for_any_record)
{
    mm_mat4d flat, huge, mirrored;
    mat4d_set_scale(flat, 0, 0, 0);
    mat4d_set_scale(huge, 1e200, 1e200, 1e200);
    mat4d_set_scale(mirrored, -3, 2, 50);
    for (const mm_mat4d& transform : {flat, huge, mirrored, at(1e300, -1e300, 0), at(0, -1, 0)})
    {
        for (const float value : {0.0f, -1.0f, 3e38f})
            add(e_type::none, transform,
                [&](c_pseudo_object& crate)
                {
                    crate.movable_scale = value;
                    crate.movable_velocity = {value, value, value};
                });
    }
    for (int tick = 0; tick < 30; ++tick)
    {
        objects.update_live_objects(scene, network);
        scene.physics->apply_commands();
        scene.physics->step(1.0f / 60, 1.0f / 180);
        scene.physics->sync_from_world();
    }
    for (const c_pseudo_object* crate : objects.live_objects)
    {
        const mm_vec4d* const axes = crate->transform.columns;
        EXPECT_LT(vec3d_length(crate->get_position()), 1e8) << crate->id;
        EXPECT_NEAR(vec3d_dot(vec3d_cross(axes[0].xyz, axes[1].xyz), axes[2].xyz), 1, 1e-6) << crate->id;
    }
}

TEST_F(live_objects, glow_stick_fades_and_expires_with_its_lifespan)
{
    const uint32_t id = add(e_type::glow_stick, at(0, 50, 0), [](c_pseudo_object& stick) { stick.lifespan = 100; }).id;
    run(50);
    const c_scene_light& light = *scene.flares_and_lights->lights[0];
    EXPECT_FLOAT_EQ(light.intensity, 0.5f);
    EXPECT_NEAR(light.fade_in, 0.25f, 1e-5);
    EXPECT_EQ(light.position, objects.find_object(id)->get_position());
    EXPECT_EQ(light.origin, (mm_vec3d{0, 50, 0}));
    run(50);
    EXPECT_TRUE(objects.find_object(id));
    run(1);
    EXPECT_FALSE(objects.find_object(id));
    run(1);
    EXPECT_TRUE(scene.flares_and_lights->lights.empty());
    EXPECT_TRUE(scene.physics->boxes.empty());
}

TEST_F(live_objects, flare_waits_until_lit_and_is_removed_when_spent)
{
    c_pseudo_object& flare =
        add(e_type::small_flare, at(0, 0, 0), [](c_pseudo_object& unlit) { unlit.flare_state = 1; });
    const uint32_t id = flare.id;
    run(60);
    EXPECT_EQ(flare.flare_state, 1);
    flare.flare_state = 2;
    run(20);
    EXPECT_EQ(flare.flare_state, 3);
    run(60 * 89); // a short one smokes for 60 to 72 seconds and smoulders for 30
    EXPECT_TRUE(objects.find_object(id));
    run(60 * 14);
    EXPECT_FALSE(objects.find_object(id));
    EXPECT_TRUE(scene.flares_and_lights->flares.empty());
}

TEST_F(live_objects, chaff_bursts_once_after_half_a_second)
{
    const uint32_t id = add(e_type::chaff, at(7, 50, 0)).id;
    run(30);
    EXPECT_TRUE(told<c_server_to_client_event_spawn_chaff>().empty());
    objects.update_live_objects(scene, network);
    run(5);
    const auto clouds = told<c_server_to_client_event_spawn_chaff>();
    ASSERT_EQ(clouds.size(), 1u);
    EXPECT_EQ(clouds[0].position.x, 7);
    EXPECT_FALSE(objects.find_object(id));
}

TEST_F(live_objects, a_fire_copies_its_magnitude_to_its_saved_record)
{
    c_pseudo_object& lit = add(e_type::fire, at(0, 5, 0));
    const c_pseudo_object& unlit = add(e_type::fire, at(100, 5, 0),
                                       [](c_pseudo_object& fire)
                                       {
                                           fire.is_fire_lit = false;
                                           fire.fire_magnitude = 0.9f;
                                       });
    run(1001);
    EXPECT_NEAR(lit.fire_magnitude, 0.3, 0.001);
    EXPECT_EQ(unlit.fire_magnitude, 0);
    lit.mark_for_removal();
    run(2);
    EXPECT_EQ(scene.env_data->fire_sources.size(), 1u);
}

TEST_F(live_objects, ore_can_be_found_by_hoppers_as_long_as_it_is_there)
{
    const auto make_ore = [](c_pseudo_object& ore)
    { ore.item = {.item = c_item_data::inventory_equipment_coal, .uses = 3}; };
    c_pseudo_object& ore = add(e_type::item, at(0, 5, 0), make_ore);
    run(30);
    const mm_shared_ptr<c_scene_object_point> piece = scene.env_data->object_points[0];
    EXPECT_EQ(piece->object, &ore);
    EXPECT_EQ(piece->resource_type, 3u);
    EXPECT_EQ(piece->position, ore.get_position());
    objects.remove_object(scene, ore.id);
    EXPECT_EQ(piece->object, nullptr);
}

TEST_F(live_objects, a_drill_rod_is_as_long_as_its_segments)
{
    c_pseudo_object& rod = add(e_type::drill_rod, at(0, 100, 0));
    rod.set_drill_segments(scene, 3);
    run(1);
    c_scene_object_movable& movable = *rod.live->movable;
    ASSERT_EQ(scene.physics->cylinders.size(), 1u);
    EXPECT_NEAR(movable.body->local_bounds.max.z, 15, 1e-6);
    EXPECT_EQ(movable.body->mass, 300);
    EXPECT_FALSE(drill_rod_can_grab_at(movable, 14.7f));
    EXPECT_TRUE(drill_rod_can_grab_at(movable, -14.8f));
    EXPECT_EQ(drill_rod_grab_offset(movable, -14.8f), (mm_vec3{0, 0, -14.875f}));
    mm_ring_queue<c_movable_hit> hits;
    EXPECT_FALSE(movable.raycast_box(hits, {{0, 0, 15.1}, {0, 1, 0}}));
    ASSERT_TRUE(movable.raycast_box(hits, {{0, 0, 14.9}, {0, 1, 0}}));
    EXPECT_NEAR(hits[0].hit.point.y, 99.875, 1e-6);

    ASSERT_EQ(scene.env_data->drill_rods.size(), 1u);
    const mm_shared_ptr<c_env_drill_rod> data = scene.env_data->drill_rods[0];
    EXPECT_TRUE(near(data->p2, {0, 100, 15}, 1e-6));
    player.sync_position.x = 9000;
    run(61);
    EXPECT_EQ(data->body, nullptr) << "it is unloaded";
    EXPECT_EQ(scene.env_data->drill_rods.size(), 1u);
    objects.remove_object(scene, rod.id);
    run(1);
    EXPECT_TRUE(scene.env_data->drill_rods.empty());
}

TEST_F(live_objects, states_are_sent_and_correct_client_copies)
{
    network.joined_peers.push_back(&player);
    objects.unregister_object(*player.character);
    objects.make_live(scene, *player.character);
    // A player has no state to send, and keeps nobody waiting.
    add(e_type::character, at(0, 0, 0), [](c_pseudo_object& other) { other.char_type = e_char_type::player; });
    add(e_type::drill_rod, at(0, 500, 50));
    const c_pseudo_object& crate = add(e_type::none, at(0, 500, 0));
    const c_pseudo_object& fire = add(e_type::fire, at(0, 5, 0));
    c_scene copy;
    copy.env_data->particles = copy.particles.get();
    for (const c_pseudo_object* known : {&crate, &fire})
        copy.dynamics->make_live(copy, copy.dynamics->add_object({}, known->type));
    const c_pseudo_object_live& copied_crate = *copy.dynamics->find_object(1)->live;
    const c_pseudo_object_live& copied_fire = *copy.dynamics->find_object(2)->live;

    fire.live->fire->size = 4;
    fire.live->fire->parent_id = 77;
    mm_buffer fire_state, crate_state;
    for (int i = 0; i < 20 && crate_state.empty(); ++i)
    {
        run(1);
        for (const auto& state : told<c_server_to_client_event_sync_object_physics>())
        {
            if (state.object_id == fire.id)
                fire_state = state.physics_data;
            if (state.object_id == crate.id)
                crate_state = state.physics_data;
        }
    }
    ASSERT_FALSE(fire_state.empty() || crate_state.empty());

    copy.dynamics->apply_physics_sync(*copy.physics, *copy.local_vehicles, 2, fire_state);
    copy.dynamics->apply_physics_sync(*copy.physics, *copy.local_vehicles, 1, crate_state);
    EXPECT_EQ(copied_fire.fire->size, 4);
    EXPECT_EQ(copied_fire.fire->parent_id, 77u);
    EXPECT_TRUE(near(position_of(copied_crate.movable->body), crate.get_position(), 1e-9));
    EXPECT_EQ(copied_crate.movable->body->linear_velocity, crate.movable_velocity);
}

// Otherwise, things that lie far away in a heap would slow down every player.
TEST_F(live_objects, copies_that_nobody_can_see_only_follow_the_server)
{
    const c_pseudo_object& item = add(e_type::item, at(0, 500, 0));
    const c_pseudo_object& touching = add(e_type::item, at(0, 499.95, 0));
    const c_pseudo_object& crate = add(e_type::none, at(50, 500, 0));
    run(10);
    const mm_vec3d place = item.get_position(), touching_place = touching.get_position();
    const mm_buffer state =
        write_binary([&](mm_archive& archive) { item.live->serialize_state(archive, *scene.physics); });

    g_is_server = false;
    c_pseudo_object viewer(999, at(900, 500, 0), e_type::character);
    scene.local_player = &viewer;
    run(60);
    EXPECT_TRUE(near(item.get_position(), place, 0.1));
    EXPECT_TRUE(near(touching.get_position(), touching_place, 0.1));
    EXPECT_LT(crate.get_position().y, 495) << "it can be seen from there";

    item.live->set_position(*scene.physics, {0, 300, 0});
    objects.apply_physics_sync(*scene.physics, *scene.local_vehicles, item.id, state);
    run(60);
    EXPECT_TRUE(near(item.get_position(), place, 0.1));

    viewer.transform = at(10, 500, 0);
    run(60);
    EXPECT_LT(item.get_position().y, 499);
    scene.local_player = nullptr;
}

// Otherwise, a thousand things in the waves would stop the server.
TEST_F(live_objects, equipment_in_a_large_heap_passes_through_itself)
{
    scene.physics->create_box({0, 99, 0}, {1000, 1, 1000}, 0, 0, 0, false, false);
    network.network_tick = 59; // the next tick looks for heaps
    const auto get_spread = [&](int count, double x, const c_item_data& item)
    {
        std::vector<const c_pseudo_object*> heap;
        for (int i = 0; i < count; ++i)
            heap.push_back(
                &add(e_type::item, at(x + 0.01 * i, 100.5, 2), [&](c_pseudo_object& one) { one.item = item; }));
        run(120);
        double spread = 0;
        for (const c_pseudo_object* const one : heap)
            spread = std::max(spread, vec3d_distance(one->get_position(), heap[0]->get_position()));
        return spread;
    };
    const c_item_data extinguisher = {.item = c_item_data::inventory_equipment_fire_extinguisher};
    EXPECT_LT(get_spread(40, 2, extinguisher), 0.6);
    EXPECT_GT(get_spread(20, 50, extinguisher), 1);
    EXPECT_GT(get_spread(40, 98, {.item = c_item_data::inventory_equipment_coal}), 1);
}

TEST_F(live_objects, states_of_what_moves_out_of_sight_are_sent_rarely)
{
    network.joined_peers.push_back(&player);
    const c_pseudo_object& item = add(e_type::item, at(0, 5000, 0));
    const auto count_states = [&](double distance)
    {
        player.sync_position = item.get_position() + mm_vec3d{distance, 0, 0};
        const size_t before = told<c_server_to_client_event_sync_object_physics>().size();
        run(900);
        return told<c_server_to_client_event_sync_object_physics>().size() - before;
    };
    EXPECT_EQ(count_states(1800), 1u);
    EXPECT_GE(count_states(10), 5u);
}

TEST_F(live_objects, characters_who_stand_are_hardly_corrected_and_those_who_move_are)
{
    constexpr int count = 20;
    network.joined_peers.push_back(&player);
    scene.physics->create_box({0, -10, 0}, {1000, 10, 1000}, 0, 0, 0, false, false);
    std::vector<const c_pseudo_object*> crowd;
    for (int i = 0; i < count; ++i)
        crowd.push_back(&add(e_type::character, at(3.0 * i, 1.5, 0),
                             [](c_pseudo_object& npc) { npc.char_type = e_char_type::npc; }));
    const auto count_corrections = [&](int ticks)
    {
        const size_t before = told<c_server_to_client_event_sync_object_physics>().size();
        run(ticks);
        return told<c_server_to_client_event_sync_object_physics>().size() - before;
    };
    run(300); // they come to rest
    EXPECT_LT(count_corrections(600), count);
    for (const c_pseudo_object* npc : crowd)
        scene.physics->set_linear_velocity(npc->live->character->get_body(), {0, 3, 0});
    EXPECT_GE(count_corrections(90), count / 2);
}

TEST_F(live_objects, load_and_unload_with_the_vehicle_under_them)
{
    c_vehicle_record& vehicle = add_vehicle(at(1905, 0, 0));
    vehicle.is_static = true;
    vehicle.bounds = {{-10, -1, -1}, {10, 1, 1}};
    const c_pseudo_object& near = *objects.spawn_object(at(1896, 1, 0), e_type::none);
    const c_pseudo_object& far = *objects.spawn_object(at(1914, 1, 0), e_type::none);
    ASSERT_TRUE(poll_until([&] { return scene.local_vehicles->find_vehicle(vehicle.id) != nullptr; },
                           [&]
                           {
                               ASSERT_FALSE(near.live || far.live) << "they would fall through its deck";
                               scene.range_table->update(scene, files, network);
                               ASSERT_TRUE(vehicle.entry) << "it is out of reach itself";
                           }));
    EXPECT_TRUE(near.live && far.live);

    const auto search_from = [&](double x)
    {
        player.sync_position.x = x;
        for (int i = 0; i < 61; ++i)
            scene.range_table->update(scene, files, network);
    };
    search_from(-180);
    EXPECT_TRUE(vehicle.entry && near.live && far.live);
    search_from(-190); // the far one is left behind
    EXPECT_FALSE(vehicle.entry);
    EXPECT_FALSE(near.live || far.live);
}

TEST_F(live_objects, stay_around_a_vehicle_that_never_sleeps)
{
    c_vehicle_record& vehicle = add_vehicle(at(9000, 0, 0));
    vehicle.is_no_sleep = true;
    const c_pseudo_object& near = *objects.spawn_object(at(10000, 0, 0), e_type::none);
    const c_pseudo_object& far = *objects.spawn_object(at(11000, 0, 0), e_type::none);
    wait_until_loaded(vehicle);
    run(130);
    EXPECT_TRUE(near.live);
    EXPECT_FALSE(far.live);
}

TEST_F(live_objects, a_character_waits_in_the_air_until_its_ground_is_loaded)
{
    c_pseudo_object& object = add(e_type::character, at(0, 20, 0));
    scene.tiles->on_event_add_tile({}, false); // Nothing loads it here.
    run(60);
    EXPECT_NEAR(object.get_position().y, 20, 0.05);
    scene.tiles->find_tile_at({})->state = e_tile_state::simulating;
    run(60);
    EXPECT_LT(object.get_position().y, 16);
    scene.tiles->find_tile_at({})->state = e_tile_state::stored;
}

TEST_F(live_objects, vehicles_keep_their_ground_until_they_are_unloaded)
{
    const auto move_player = [&](double x)
    {
        player.sync_position.x = x;
        for (int i = 0; i < 10; ++i) // each update releases some of the distant tiles
        {
            scene.tiles->update_player_tiles(scene, network);
            scene.tiles->update(scene, network);
            scene.physics->apply_commands();
        }
    };
    const c_vehicle_record& vehicle = add_vehicle(at(3490, 0, 0));
    player.sync_position.x = 3000;
    wait_until_loaded(vehicle);
    move_player(3000);
    const c_pseudo_data_tile& ground = *scene.tiles->find_tile_at({3000, 0, 0});
    ASSERT_TRUE(ground.is_simulating());
    move_player(5560); // far enough for the tile to leave, but not for the vehicle
    EXPECT_TRUE(ground.is_simulating());

    player.sync_position.x = 50000;
    for (int i = 0; i < 61; ++i)
        scene.range_table->update(scene, files, network);
    ASSERT_FALSE(vehicle.entry);
    move_player(50000);
    EXPECT_FALSE(ground.is_simulating());
}

TEST_F(live_objects, a_vehicle_that_never_sleeps_waits_for_its_ground)
{
    scene.files = &files;
    c_vehicle_record& vehicle = add_vehicle(at(9000, 5, 0));
    vehicle.is_no_sleep = true;
    scene.tiles->on_event_add_tile({9, 0}, false);
    scene.tiles->queue_tile_removal({9, 0});
    c_pseudo_data_tile& ground = *scene.tiles->find_tile_at({9000, 0, 0});
    ground.name = "data/tiles/missing.xml";

    const auto update = [&]
    {
        scene.tiles->update(scene, network);
        scene.tiles->update_player_tiles(scene, network);
        scene.physics->apply_commands();
        scene.range_table->update(scene, files, network);
    };
    ASSERT_TRUE(poll_until([&] { return vehicle.entry && vehicle.entry->is_ready(); }, update));
    EXPECT_TRUE(ground.is_simulating());
}
