#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "tiles/tree_manager_base.h"

#include <gtest/gtest.h>

#include <lauxlib.h>
#include <lua.h>

namespace
{

// A stand-in for a compartment; only its address is used.
const c_vehicle_compartment* const some_room = reinterpret_cast<const c_vehicle_compartment*>(16);

const c_scene_ocean ocean; // flat

float outside(const mm_vec3d& position, const c_scene_emitter_registry& registry)
{
    return get_radiation_level(position, registry, nullptr, 0);
}

} // namespace

TEST(radiation, arid_site_radiates_only_with_arid_content)
{
    const c_scene_emitter_registry registry;
    const mm_vec3d site = {-15978.5, 10, -25631.5};
    EXPECT_EQ(outside(site, registry), 0);
    get_content_pack_flags().arid_content_enabled = true;
    EXPECT_EQ(outside(site, registry), 3);
    EXPECT_FLOAT_EQ(outside(site + mm_vec3d{0, 100, 0}, registry), 1.5f);
    EXPECT_EQ(outside(site + mm_vec3d{200, 0, 0}, registry), 0);
    get_content_pack_flags().arid_content_enabled = false;
}

TEST(radiation, passes_walls_only_from_strong_sources)
{
    c_scene_emitter_registry registry;
    const mm_shared_ptr<c_scene_radiation_source> source = registry.add_point_entry({0, 0, 0}, 10);
    source->owner = some_room;
    EXPECT_EQ(outside({0, 0, 0}, registry), 0);
    EXPECT_FLOAT_EQ(get_radiation_level({50, 0, 0}, registry, some_room, 2), 7);
    source->strength = 40; // reaches 200 m through the wall
    EXPECT_FLOAT_EQ(outside({100, 0, 0}, registry), 20);
    add_fallout({0, 0, 0}, registry, 5);
    EXPECT_FLOAT_EQ(outside({100, 0, 0}, registry), 22.5f);
    EXPECT_FLOAT_EQ(get_radiation_level({0, 0, 0}, registry, some_room, 0), 40); // no fallout inside
}

TEST(radiation, is_attributed_to_the_vehicle_that_adds_most)
{
    c_scene_emitter_registry registry;
    const auto near = registry.add_point_entry({1, 0, 0}, 1), far = registry.add_point_entry({5, 0, 0}, 1),
               walled = registry.add_point_entry({0, 0, 0}, 10);
    near->vehicle_id = 1;
    far->vehicle_id = 2;
    walled->vehicle_id = 3;
    walled->owner = some_room;
    EXPECT_EQ(find_radiating_vehicle({0, 0, 0}, registry, nullptr), 1u);
    EXPECT_EQ(find_radiating_vehicle({9, 0, 0}, registry, nullptr), 2u);
    EXPECT_EQ(find_radiating_vehicle({9, 0, 0}, registry, some_room), 3u);
    EXPECT_EQ(find_radiating_vehicle({90, 0, 0}, registry, nullptr), 0u);
}

TEST(fallout, fallout_merges_and_decays)
{
    c_scene_emitter_registry registry;
    add_fallout({0, 0, 0}, registry, 1);
    add_fallout({99, 0, 0}, registry, 1);
    EXPECT_EQ(registry.fallout_spots.size(), 1u);
    add_fallout({101, 0, 0}, registry, 1);
    EXPECT_EQ(registry.fallout_spots.size(), 2u);
    EXPECT_FLOAT_EQ(outside({0, 0, 0}, registry), 2 + 1 - 101 / 200.0f);
    add_fallout({0, std::nan(""), 0}, registry, 1);
    add_fallout({0, 0, 0}, registry, INFINITY);
    EXPECT_EQ(registry.fallout_spots.size(), 2u);

    registry.fallout_spots.clear();
    add_fallout({0, 0, 0}, registry, 1);
    uint32_t ticks = 0;
    for (; registry.fallout_spots.size(); ++ticks)
        (void)registry.update(ocean, {});
    EXPECT_EQ(ticks, 69063u);
    EXPECT_EQ(outside({0, 0, 0}, registry), 0);
}

TEST(oil_deposits, are_drained_removed_and_listed_for_scripts)
{
    c_scene_emitter_registry registry;
    add_oil_deposit({0, -50, 0}, registry, 300, 150);
    add_oil_deposit({50, -50, 0}, registry, 100, 10); // Merges with the first deposit.
    add_oil_deposit({120, -50, 0}, registry, 200, 80);
    ASSERT_EQ(registry.oil_deposits.size(), 2u);
    c_scene_oil_deposit* richest = find_oil_deposit({60, -50, 0}, registry);
    ASSERT_TRUE(richest);
    EXPECT_EQ(richest->oil, 400);
    EXPECT_EQ(richest->oil_max, 400);
    EXPECT_EQ(find_oil_deposit({500, -50, 0}, registry), nullptr);

    lua_State* lua = luaL_newstate();
    const int place = push_oil_deposits(lua, registry);
    EXPECT_EQ(place, lua_gettop(lua));
    lua_setglobal(lua, "deposits");
    EXPECT_EQ(luaL_dostring(lua, "d = deposits; return #d == 2 and d[1].oil == 4000 and d[2].x == 120 and "
                                 "d[2].y == -50 and d[2].z == 0 and d[2].r == 80"),
              0);
    EXPECT_TRUE(lua_toboolean(lua, -1));
    lua_close(lua);

    richest->oil = 0;
    EXPECT_EQ(find_oil_deposit({60, -50, 0}, registry)->oil, 200);
    EXPECT_EQ(registry.oil_deposits.size(), 1u);
}

TEST(emitter_registry, round_trips_through_xml_and_binary)
{
    c_scene_emitter_registry registry;
    registry.meteors.push_back({{{1, 2, 3}, {4, 5, 6}, 7, true}});
    add_fallout({10, 0, 0}, registry, 8);
    add_oil_deposit({0, -50, 0}, registry, 300, 150);
    registry.drill_rods.emplace_back(new c_env_drill_rod)->pseudo_id = 9;
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        mm_archive writer(format, true), reader(format, false);
        ASSERT_TRUE(writer.begin_object("env_data"));
        registry.serialize_env_data(writer);
        writer.end_object();
        mm_buffer saved;
        writer.get_output_buffer(saved);
        ASSERT_TRUE(reader.load_buffer(saved));
        ASSERT_TRUE(reader.begin_object("env_data"));
        c_scene_emitter_registry loaded;
        add_fallout({5000, 0, 0}, loaded, 1); // goes
        loaded.serialize_env_data(reader);
        ASSERT_EQ(loaded.meteors.size(), 1u);
        EXPECT_EQ(loaded.meteors[0].scale, 7);
        EXPECT_EQ(loaded.fallout_spots.size(), 1u);
        EXPECT_EQ(outside({10, 0, 0}, loaded), 8);
        ASSERT_TRUE(find_oil_deposit({100, -50, 0}, loaded));
        ASSERT_EQ(loaded.drill_rods.size(), 1u);
        EXPECT_EQ(loaded.drill_rods[0]->pseudo_id, 9u);
        EXPECT_EQ(loaded.drill_rods[0]->segments, 1u);
    }
}

TEST(emitter_registry, removes_entries_released_by_their_owner)
{
    c_scene_emitter_registry registry;
    const mm_shared_ptr<c_scene_heat_source> kept = registry.add_heat_source();
    registry.add_heat_source();
    registry.drill_rods.emplace_back(new c_env_drill_rod)->pseudo_id = 3;
    registry.drill_rods.emplace_back(new c_env_drill_rod)->removed = true;
    registry.drill_rods[1]->pseudo_id = 4;
    registry.radar_returns.push_back({{}, 3});
    const mm_ring_queue<uint32_t> removed = registry.update(ocean, {});
    ASSERT_EQ(removed.size(), 1u);
    EXPECT_EQ(removed[0], 4u);
    ASSERT_EQ(registry.heat_sources.size(), 1u);
    EXPECT_EQ(registry.heat_sources[0], kept);

    registry.add_influence_sphere(3, {});
    for (int tick = 0; tick < 65; ++tick)
        (void)registry.update(ocean, {});
    EXPECT_EQ(registry.influence_spheres.size(), 1u);
    (void)registry.update(ocean, {});
    EXPECT_EQ(registry.influence_spheres.size(), 0u);
    EXPECT_EQ(registry.radar_returns.size(), 0u);
}

TEST(emitter_registry, keeps_released_transponders_only_on_the_server)
{
    for (const bool is_server : {true, false})
    {
        g_is_server = is_server;
        c_scene_emitter_registry registry;
        const mm_shared_ptr<c_scene_transponder> held = registry.get_transponder(7, 1, {});
        registry.get_transponder(8, 1, {});
        (void)registry.update(ocean, {});
        EXPECT_EQ(registry.transponders.size(), is_server ? 2u : 1u);
        EXPECT_EQ(registry.transponders[0], held);
    }
}

TEST(emitter_registry, finds_beacons_by_voxel)
{
    c_scene_emitter_registry registry;
    const mm_shared_ptr<c_scene_transponder> whole = registry.get_transponder(7, -1, {});
    EXPECT_EQ(registry.get_transponder(7, 3, {1, 2, 3}), whole); // Adopts the saved beacon.
    EXPECT_EQ(registry.get_transponder(7, 3, {1, 2, 3}), whole);
    EXPECT_FALSE(registry.get_transponder(7, 4, {1, 2, 3}) == whole);
    EXPECT_EQ(registry.get_character_transponder(5), registry.get_character_transponder(5));
    EXPECT_EQ(registry.transponders.size(), 3u);

    c_scene_volcanic_source* volcano = registry.volcanic_sources.emplace_back(new c_scene_volcanic_source).get();
    *volcano = {{0, 0, 0}, 2, 5};
    EXPECT_FLOAT_EQ(registry.sample_max_intensity({20, 0, 0}), 0.5f);
    EXPECT_EQ(registry.sample_max_intensity({5, 0, 0}), 1);
    EXPECT_EQ(registry.sample_max_intensity({0, 0, 0}), 1);
}

TEST(temperature, rises_near_heat_and_fire)
{
    struct burning_wood final : c_tree_manager_base
    {
        float get_fire_intensity(const mm_vec3d& position) const override { return position.x > 900 ? 1.0f : 0.0f; }
    } wood;
    c_particle_manager particles;
    c_scene_emitter_registry registry;
    registry.particles = &particles;
    const c_scene_weather weather; // polar: air at -15 degrees, water between 1 and 2.5
    const auto at = [&](const mm_vec3d& p) { return get_local_temperature(p, registry, ocean, weather, false); };
    const float air = at({0, 1, 0});
    EXPECT_EQ(air, weather.get_air_temperature({0, 1, 0}, false));
    EXPECT_NEAR(at({0, -10, 0}), air + (weather.get_water_temperature({0, -10, 0}) - air) * (10.25f / 24), 0.01f);

    const mm_shared_ptr<c_scene_heat_source> heater = registry.add_heat_source();
    heater->size.x = 10;
    heater->level = 0.5f;
    EXPECT_FLOAT_EQ(at({9, 1, 0}), air + 20);
    EXPECT_NEAR(at({12.5, 1, 0}), air + 10, 0.2f); // it reaches 5 m beyond its surface
    heater->is_box = true;
    heater->size = {4, 4, 4};
    mat4d_get_translation(heater->inverse_transform) = {-100, -1, 0};
    EXPECT_FLOAT_EQ(at({101.9, 1, 0}), air + 20);
    EXPECT_FLOAT_EQ(at({104.5, 1, 0}), air + 10);
    EXPECT_FLOAT_EQ(at({0, 1, 0}), air);

    c_particle_effect_flare_object flare(particles.flare_effects);
    flare.emit(mm_vec3d{50, 1, 0}, mm_color8(), false, 0.5f);
    EXPECT_FLOAT_EQ(at({50, 1, 0}), air + 20);
    EXPECT_FLOAT_EQ(at({52.5, 1, 0}), air + 10);
    EXPECT_FLOAT_EQ(at({55, 1, 0}), air);

    const mm_shared_ptr<c_scene_fire_source> fire = registry.create_fire_effect(2);
    fire->magnitude = 1;
    EXPECT_FLOAT_EQ(at({1, 1, 0}), air + 500); // below 0 degrees
    heater->temperature = 80;
    heater->is_box = false;
    EXPECT_FLOAT_EQ(at({1, 1, 0}), 500);
    registry.trees = &wood;
    EXPECT_FLOAT_EQ(at({1000, 1, 0}), air + 500);
}
