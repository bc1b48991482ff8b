#include "environment/particles/particle_groups.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "platform/role.h"

#include <gtest/gtest.h>

// ---- Definitions ----

TEST(particle_definition, uses_defaults_for_missing_keys)
{
    mm_archive archive(e_archive_format::xml, false);
    ASSERT_TRUE(archive.load_text("<definition lifetime='x'><velocity_base x='3'/><color_start r='7'/></definition>"));
    c_particle_definition definition;
    archive.serialize("definition", definition);
    EXPECT_EQ(definition.lifetime, 0);
    EXPECT_EQ(definition.velocity_base, (mm_vec3{3, 1, 0}));
    EXPECT_EQ(definition.color_start, (mm_color8{7, 255, 255, 255}));
    EXPECT_EQ(definition.color_end, (mm_color8{255, 255, 255, 255}));
    EXPECT_TRUE(definition.is_dissolve);
}

TEST(particle_definition, reloads_in_place)
{
    mm_file_system files;
    c_particle_manager manager;
    manager.load_definitions(files);
    for (const c_particle_definition& definition : manager.definitions)
        EXPECT_NE(definition.lifetime, 1)
            << definition.name.c_str() << " is missing"; // Every shipped definition overrides the default.
    EXPECT_EQ(manager.definitions[10].name, "player_blood_splash_underwater.xml");
    EXPECT_EQ(manager.definitions[36].name, "big_splash.xml");

    const float lifetime = manager.definitions[5].lifetime;
    manager.definitions[5].lifetime = 99;
    manager.load_definitions(files);
    EXPECT_EQ(manager.definitions[5].lifetime, lifetime);

    manager.definitions[5].name = "missing.xml";
    manager.definitions[5].load(files);
    EXPECT_EQ(manager.definitions[5].lifetime, 1);
    EXPECT_EQ(manager.definitions[5].index, 5u);
}

// ---- Emitters ----

TEST(particle_emitter, emits_in_proportion_to_magnitude)
{
    c_particle_definition definition;
    c_particle_emitter emitter(definition);
    uint32_t total = 0;
    for (const uint32_t born : {2, 1, 1, 2, 1})
    {
        emitter.emit({}, 0.75f);
        EXPECT_EQ(emitter.particles.size(), total += born);
    }

    c_particle_emitter weak(definition);
    weak.emit({.position = {5, 0, 0}}, 0);
    EXPECT_EQ(weak.particles.size(), 1u);
    EXPECT_EQ(weak.particles[0].position, (mm_vec3d{5, 0, 0}));
    for (const float magnitude : {1e9f, INFINITY})
    {
        weak.emit({}, magnitude);
        EXPECT_EQ(weak.particles.size(), 4097u);
        weak.emit({}, 0);
        EXPECT_EQ(weak.particles.size(), 4097u) << "the rest is dropped";
        weak.particles.clear();
        weak.emit({}, NAN);
        EXPECT_EQ(weak.particles.size(), 0u);
        weak.particles.emplace_back();
    }
}

TEST(particle_emitter, moves_its_particles_until_they_end)
{
    c_particle_definition definition;
    definition.velocity_damping = 0.5f;
    definition.velocity_acceleration = {0, -1, 0};
    c_particle_emitter emitter(definition);
    emitter.emit({.position = {1000, 0, 0}, .velocity = {60, 0, 0}, .scale = 2, .size = 3}, 0);
    ASSERT_EQ(emitter.particles.size(), 1u);
    EXPECT_EQ(emitter.particles[0].velocity, (mm_vec3{1, 2, 0}));
    emitter.update({4, 0, 0});
    EXPECT_EQ(emitter.particles[0].position, (mm_vec3d{1002, 2, 0}));
    EXPECT_EQ(emitter.particles[0].velocity, (mm_vec3{2, -0.5f, 0})); // whatever it was before
    EXPECT_EQ(emitter.bounds_min, emitter.particles[0].position);
    uint32_t updates = 1;
    for (; !emitter.particles.empty(); ++updates)
        emitter.update({});
    EXPECT_NEAR(updates, 61, 1);

    definition.lifetime = -5; // Would never expire.
    emitter.emit({}, 1);
    emitter.update({});
    emitter.update({});
    EXPECT_TRUE(emitter.particles.empty());
}

TEST(particle_emitter, draws_ribbons)
{
    c_particle_definition definition;
    definition.is_strip = true;
    c_particle_emitter emitter(definition);
    emitter.emit({}, 0);
    EXPECT_TRUE(emitter.particles.empty());
    const auto emit_at = [&](double x) { emitter.emit({.position = {x, 0, 0}}, 1); };
    emit_at(0);
    emit_at(0);
    ASSERT_EQ(emitter.particles.size(), 2u);
    EXPECT_TRUE(emitter.particles[0].chain_start);
    EXPECT_FALSE(emitter.particles[1].chain_start);
    for (int call = 1; call < 16; ++call)
        emit_at(0.1);
    EXPECT_EQ(emitter.particles.size(), 2u);
    emit_at(0.2);
    EXPECT_EQ(emitter.particles.size(), 3u) << "after 15 calls that only moved the head";
    emit_at(9); // drags the head away
    EXPECT_EQ(emitter.particles.size(), 3u);
    emit_at(9);
    EXPECT_EQ(emitter.particles.size(), 4u);
    emitter.emit({}, 0);
    EXPECT_TRUE(emitter.particles.back().chain_end);
    emit_at(9);
    EXPECT_TRUE(emitter.particles.back().chain_start);
}

TEST(particle_color, varies_by_channel_and_in_brightness)
{
    bool has_changed = false;
    for (int i = 0; i < 1000; ++i)
    {
        const mm_color8 color = vary_color({100, 150, 250, 0}, {0, 0, 0, 20});
        EXPECT_EQ(color.g, color.r + 50);
        EXPECT_GE(color.r, 80);
        EXPECT_LE(color.r, 119);
        EXPECT_EQ(color.a, 255);
        has_changed |= color.r != 100;
    }
    EXPECT_TRUE(has_changed);
}

// ---- The manager ----

TEST(particle_manager, keeps_emitters_while_they_have_particles)
{
    c_particle_manager manager;
    EXPECT_FALSE(manager.create_emitter(37));
    manager.emit_once(0xFFFFFFFF, {}, 1);
    EXPECT_TRUE(manager.emitters.empty());

    mm_shared_ptr<c_particle_emitter> owned;
    manager.renew_emitter(owned, 3);
    const c_particle_emitter* const first = owned.get();
    manager.renew_emitter(owned, 3);
    EXPECT_NE(owned.get(), first);
    owned->emit({}, 1);
    const c_particle_emitter* const used = owned.get();
    manager.renew_emitter(owned, 3);
    EXPECT_EQ(owned.get(), used);
    manager.emit_once(4, {}, 1);
    manager.update({});
    EXPECT_EQ(manager.emitters.size(), 2u);
    for (int tick = 0; tick < 62; ++tick)
        manager.update({});
    EXPECT_TRUE(manager.emitters.empty());
    EXPECT_TRUE(owned->particles.empty());
}

TEST(particle_manager, spawns_no_particles_on_dedicated_server)
{
    g_is_dedicated_server = true;
    c_particle_manager manager;
    c_particle_group_list groups;
    manager.emit_once(0, {}, 100);
    const mm_shared_ptr<c_particle_spark_set> sparks = manager.add_spark_set();
    manager.add_spark(sparks, {}, {1, 0, 0}, 1, 1, 1);
    const mm_shared_ptr<c_particle_group> splash = groups.create_particle_group({}, 5);
    splash->emit_particle_burst(5, 1, {});
    g_is_dedicated_server = false;
    EXPECT_TRUE(manager.particles_suppressed);
    EXPECT_TRUE(manager.emitters[0]->particles.empty());
    EXPECT_TRUE(sparks->sparks.empty());
    EXPECT_TRUE(splash->splash.empty() && splash->droplets.empty());
}

TEST(particle_manager, moves_sparks)
{
    c_particle_manager manager;
    const mm_shared_ptr<c_particle_spark_set> set = manager.add_spark_set();
    manager.add_spark(nullptr, {}, {1, 0, 0}, 10, 2, 0.5f);
    for (int time = 0; time < 2; ++time) // By the second time the manager has dropped the set.
    {
        manager.add_spark(set, {}, {0, 1, 0}, 60, 2, 0.5f);
        EXPECT_EQ(set->sparks[0].side, (mm_vec3{1, 0, 0}));
        EXPECT_EQ(set->sparks[0].binormal, (mm_vec3{0, 0, -1}));
        for (int tick = 0; tick < 29; ++tick)
            manager.update({});
        ASSERT_EQ(set->sparks.size(), 1u);
        EXPECT_EQ(set->sparks[0].position.y, 29);
        EXPECT_EQ(set->bounds_max.y, 29);
        manager.update({});
        manager.update({});
        EXPECT_TRUE(set->sparks.empty());
        EXPECT_TRUE(manager.spark_sets.empty());
    }
}

TEST(particle_manager, ends_flashes_in_time_and_glows_with_their_owner)
{
    c_particle_manager manager;
    const mm_shared_ptr<c_particle_light_flash> none = manager.add_light_flash({}, {24, 22, 16}, 5, 0);
    const mm_shared_ptr<c_particle_light_flash> one = manager.add_light_flash({}, {24, 22, 16}, 5, 1);
    mm_shared_ptr<c_particle_exhaust_glow> glow = manager.add_exhaust_glow({}, {0, 1, 0}, 0);
    manager.update({});
    EXPECT_TRUE(none->expired);
    EXPECT_FALSE(one->expired);
    manager.update({});
    EXPECT_TRUE(one->expired);
    EXPECT_TRUE(manager.light_flashes.empty());
    EXPECT_EQ(manager.exhaust_glows.size(), 1u);
    glow.release();
    manager.update({});
    EXPECT_TRUE(manager.exhaust_glows.empty());

    manager.queue_explosion(1, 1, {}, 1);
    EXPECT_TRUE(manager.explosion_queue.empty()) << "only the server decides that something explodes";
}

// ---- Effects ----

TEST(particle_effects, flare_up_and_die_down)
{
    c_particle_manager manager;
    c_particle_effect_fire_object fire(manager.fire_effects);
    const auto emit = [&](float intensity, bool force_one)
    { fire.emit(mm_vec3d(), mm_vec3(), intensity, 0.1f, force_one, 1.0f); };
    for (int call = 0; call < 5; ++call)
        emit(1, false);
    EXPECT_TRUE(fire.get_effect()->particles.empty());
    emit(1, false);
    EXPECT_EQ(fire.get_effect()->particles.size(), 1u);
    for (int call = 0; call < 2000; ++call)
        emit(1, false);
    EXPECT_EQ(fire.get_effect()->particles.size(), 4096u);
    emit(1, true);
    EXPECT_EQ(fire.get_effect()->particles.size(), 4097u);

    // It burns out by itself, once its particles have gone and its intensity has faded to nothing.
    int ticks = 0;
    for (; fire.get_effect(); ++ticks)
        manager.update({0.1f, 0, 0});
    EXPECT_GT(ticks, 160);
    EXPECT_LT(ticks, 400);
    EXPECT_TRUE(manager.fire_effects.empty());
    emit(1, true);
    EXPECT_EQ(fire.get_effect()->particles.size(), 1u);

    c_particle_effect_forest_fire_object trees(manager.forest_fire_effects);
    trees.emit(mm_vec3d(), mm_vec3(), 3.0f, 1.0f);
    EXPECT_EQ(trees.get_effect()->particles.size(), 1u);
    trees.emit(mm_vec3d(), mm_vec3(), 3.0f, 1.0f);
    EXPECT_EQ(trees.get_effect()->particles.size(), 3u);
}

TEST(particle_effects, outlive_their_owners_only_while_they_have_particles)
{
    c_particle_manager manager;
    {
        c_particle_effect_flare_object flare(manager.flare_effects);
        flare.emit(mm_vec3d{1, 2, 3}, mm_color8{255, 0, 0, 255}, false, 0.0f);
        manager.update({});
        ASSERT_EQ(manager.flare_effects.size(), 1u) << "it may still light up";
        for (int tick = 0; tick < 5; ++tick)
            flare.emit(mm_vec3d{1, 2, 3}, mm_color8{255, 0, 0, 255}, false, 1.0f);
        EXPECT_EQ(flare.get_effect()->particles.size(), 1u);
        EXPECT_FLOAT_EQ(flare.get_effect()->light_color.x, 400);
        EXPECT_FLOAT_EQ(flare.get_effect()->light_color.y, 20);
    }
    int ticks = 0;
    for (; !manager.flare_effects.empty(); ++ticks)
        manager.update({});
    EXPECT_NEAR(ticks, 112, 3); // a fifth of those that make smoke

    std::unique_ptr<c_particle_manager> gone = std::make_unique<c_particle_manager>();
    c_particle_effect_fire_object fire(gone->fire_effects);
    fire.emit(mm_vec3d(), mm_vec3(), 1.0f, 0.1f, true, 1.0f);
    gone.reset();
    EXPECT_EQ(fire.get_effect(), nullptr);
}

TEST(particle_effects, flare_smoke_grows_and_dissolves)
{
    c_particle_effect_flare effect;
    effect.particles.emplace_back().ticks_total = 560;
    for (const auto& [ticks_left, fade_in, dissolve] :
         {std::tuple(476u, 0.5f, 0.25f), std::tuple(56u, 1.0f, 0.25f + 0.6f / 0.7f * 0.75f)})
    {
        effect.particles[0].ticks_left = ticks_left;
        effect.update({});
        EXPECT_FLOAT_EQ(effect.particles[0].fade_in, fade_in);
        EXPECT_FLOAT_EQ(effect.particles[0].dissolve, dissolve);
    }
}

// ---- Splashes and motes ----

TEST(particle_groups, splashes_expire)
{
    c_particle_group_list list;
    mm_shared_ptr<c_particle_group> group = list.create_particle_group({0, 5, 0}, 3);
    EXPECT_EQ(group->splash.size(), 60u);
    EXPECT_EQ(list.create_particle_group({}, 1e9f)->splash.size(), 128u);
    EXPECT_EQ(list.create_particle_group({}, 0)->splash.size(), 0u);
    group->emit_particle_burst(0.4f, 0.5f, {});
    EXPECT_EQ(group->droplets.size(), 0u);
    group->emit_particle_burst(12, 0.5f, {});
    EXPECT_EQ(group->droplets.size(), 20u);
    group->emit_particle_line(0.5f, {}, {3, 0, 0}, 0.1f);
    EXPECT_EQ(group->droplets.size(), 50u);
    group->emit_particle_line(1e9f, {}, {3, 0, 0}, 0.1f);
    EXPECT_EQ(group->droplets.size(), 1024u);
    list.update();
    EXPECT_EQ(list.groups.size(), 2u) << "the one without particles and owner is gone";
    EXPECT_LT(group->bounds_min.y, -0.9);
    EXPECT_GT(group->bounds_max.y, 6);
    for (int tick = 0; tick < 250; ++tick)
        list.update();
    EXPECT_EQ(list.groups.size(), 1u);
    EXPECT_TRUE(group->splash.empty() && group->droplets.empty());
    group.release();
    list.update();
    EXPECT_TRUE(list.groups.empty());

    c_particle_droplets droplets;
    emit_droplet_box(droplets, 2, {10, 0, 0}, {1, 0, 0}, {2, 0, 0});
    ASSERT_EQ(droplets.size(), 10u);
    update_droplets(droplets);
    EXPECT_NEAR(droplets[9].position.x, 11, 1.01);
}

TEST(ambient_field, wraps_motes)
{
    c_particle_ambient_field field;
    field.initialise();
    ASSERT_EQ(field.motes.size(), 512u);
    field.motes[0] = {{0.99995, 0.00005, 0.5}, {0.0002f, -0.0002f, 0}};
    field.update();
    EXPECT_NEAR(field.motes[0].position.x, 0.00015, 1e-9);
    EXPECT_NEAR(field.motes[0].position.y, 0.99985, 1e-9);
}
