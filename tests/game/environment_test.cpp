// Ocean, weather and fire in a full session, as seen by addons and saves.
#include "audio/audio_environment_manager.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_lightning.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/state_file.h"
#include "network/events/environment_events.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/save/working_folder.h"
#include "scene/streaming/vehicle_streaming.h"
#include "support/captured_log.h"
#include "support/game_session.h"
#include "support/process_state.h"
#include "support/stored_vehicle.h"
#include "support/test_addon.h"
#include "support/test_folder.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <thread>

using testing::ElementsAre;

namespace
{
class environment_session : public testing::Test
{
protected:
    environment_session() { session.emplace("autosave_server"); }

    c_scene& scene() { return session->scene; }
    void run(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            ++network.network_tick;
            session->logic.tick(session->platform, network, events, session->application_data);
        }
    }
    void restart()
    {
        session->save();
        session.emplace("autosave_server");
    }

    // Adds two static blocks in the air that never unload.
    void add_vehicle()
    {
        mm_mat4d transform;
        transform.columns[3].xyz = {0, 50, 0};
        c_vehicle_record& record = scene().vehicles->add_record(transform);
        record.is_static = record.is_no_sleep = true;
        ASSERT_TRUE(session->platform.file_system.write_user_text_file_bin(
            get_vehicle_file_path(record.id), R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>
            <c><o r="1,0,0,0,1,0,0,0,1"/></c><c><o r="1,0,0,0,1,0,0,0,1"><vp x="1"/></o></c>
            </components></body></bodies></vehicle>)"));
    }
    c_scene_vehicle_body& load_vehicle()
    {
        stream_world(scene(), session->platform.file_system, network);
        run(1);
        return *scene().local_vehicles->entries[0]->vehicle->bodies[0];
    }

    test_folder folder;
    const scoped_process_state process{e_test_role::dedicated_server, &folder};
    std::optional<game_session> session;
    mm_network_api network;
    c_logic_to_game_queue events;
};

// Rounds to four decimals, the precision of a float here.
constexpr const char* oil_listener = R"lua(
    function onOilSpill(x, z, change, amount, source)
        hear(string.format("oil %g %g %.4f %.4f %d", x, z, change, amount, source))
    end)lua";
} // namespace

TEST_F(environment_session, addons_are_notified_of_oil_spread_also_after_restart)
{
    for (const bool restarts : {false, true})
    {
        scene().oil_spill->start_session();
        std::optional<test_addon> addon(std::in_place, *scene().scripts, oil_listener);
        scene().oil_spill->add_oil(1000, 7, {});
        EXPECT_EQ(scene().oil_spill->get_oil_amount({}), 1000);
        run(300);
        EXPECT_THAT(addon->take_calls("oil"), ElementsAre("oil 0 0 1000.0000 1000.0000 7"));
        if (restarts)
        {
            restart();
            addon.emplace(*scene().scripts, oil_listener);
        }
        run(228);
        EXPECT_THAT(addon->take_calls("oil"), ElementsAre());
        run(1);
        EXPECT_THAT(addon->take_calls("oil"), ElementsAre("oil 0 0 -23.7500 976.2500 -1", "oil 1 0 20.6250 20.6250 -1",
                                                          "oil 0 1 0.6250 0.6250 -1", "oil 1 1 0.3125 0.3125 -1"));
    }
}

TEST_F(environment_session, addon_can_change_oil_inside_the_oil_callback)
{
    test_addon addon(*scene().scripts, R"lua(
        function onOilSpill(x, z, change) hear("oil", change) if change == 100 then skim() end end)lua");
    lua_State* const lua = addon.script.get_state();
    lua_pushlightuserdata(lua, scene().oil_spill.get());
    const lua_CFunction skim = [](lua_State* state)
    { return static_cast<c_scene_oil_spill*>(lua_touserdata(state, lua_upvalueindex(1)))->set_oil({}, 40), 0; };
    lua_pushcclosure(lua, skim, 1);
    lua_setglobal(lua, "skim");
    scene().oil_spill->add_oil(100, -1, {});
    run(1);
    EXPECT_THAT(addon.take_calls("oil"), ElementsAre("oil 100.0"));
    run(1);
    EXPECT_THAT(addon.take_calls("oil"), ElementsAre("oil 40.0"));
}

TEST_F(environment_session, compressed_oil_state_loads)
{
    mm_file_system& files = session->platform.file_system;
    scene().oil_spill->set_oil({}, 55);
    session->save();
    mm_buffer plain, packed;
    ASSERT_TRUE(files.read_user_file(working_folder::oil_spill_state_file, plain));
    EXPECT_EQ(plain.size, 2u * 256 * 256 * 4);
    ASSERT_TRUE(pack_verified_buffer(plain.data, plain.size, packed));
    ASSERT_TRUE(files.write_user_file(working_folder::oil_spill_state_file, packed));
    scene().oil_spill->set_oil({}, 0);
    ASSERT_TRUE(scene().load_oil_spill_state(files));
    EXPECT_EQ(scene().oil_spill->get_oil_amount({}), 55);
}

TEST_F(environment_session, truncated_state_files_are_reported)
{
    mm_file_system& files = session->platform.file_system;
    session->save();
    EXPECT_TRUE(scene().load_tree_state(files) && scene().load_oil_spill_state(files));
    for (const char* const path : {working_folder::tree_state_file, working_folder::oil_spill_state_file})
    {
        mm_buffer state;
        ASSERT_TRUE(files.read_user_file(path, state));
        state.resize(state.size - 1);
        ASSERT_TRUE(files.write_user_file(path, state));
    }
    const captured_log log;
    EXPECT_FALSE(scene().load_tree_state(files));
    EXPECT_FALSE(scene().load_oil_spill_state(files));
    EXPECT_THAT(log.text(), testing::HasSubstr("\"tree_state.bin\""));
    EXPECT_THAT(log.text(), testing::HasSubstr("\"oil_spill_state.bin\""));
}

TEST_F(environment_session, new_world_starts_with_summer_noon_weather)
{
    for (mm_texture_data* noise : {&scene().weather->climate_noise_a, &scene().weather->climate_noise_b})
        std::fill(noise->levels[0].begin(), noise->levels[0].end(), 128);
    run(1);
    for (const auto& [z, warmth] : {std::pair(0.0, 0.952f), {16000, 0.452f}, {32000, 0}})
    {
        const c_weather_sample sample = scene().weather->sample({z * 3, 0, z});
        EXPECT_NEAR(sample.temp, warmth, 0.001f);
        EXPECT_NEAR(sample.fog, 0.756f, 0.001f);
        EXPECT_NEAR(sample.rain, 0.510f, 0.001f);
        EXPECT_EQ(sample.wind, 0.2f) << "the first days are calm";
    }
    scene().clock->total_ticks += 10 * scene().clock->day_length;
    run(1);
    EXPECT_EQ(scene().weather->sample({}).wind, 1);
    const c_scene_lightning& lightning = *scene().lightning;
    EXPECT_EQ(lightning.close_thunder[0].sample->file, "audio/fx5/lightning_close_01.ogg");
    EXPECT_EQ(lightning.mid_thunder[2].sample->file, "audio/fx5/lightning_mid_03.ogg");
    EXPECT_EQ(lightning.far_thunder[5].sample->file, "audio/fx5/lightning_far_06.ogg");
}

TEST_F(environment_session, storm_over_a_distant_player_brings_lightning)
{
    get_seasonal_flags() = 0; // at Christmas it snows
    get_game_mode_settings().override_weather = true;
    scene().weather->rain_override = {1, 1};
    mm_network_peer& player = network.add_peer(1, 1);
    player.state = mm_network_peer::joined;
    network.joined_peers.push_back(&player);
    const mm_vec3d position = {100000, 0, -50000};
    scene().assign_player_character(player, 1, position);
    const auto count_near_strikes = [&]
    {
        player.open_update(network.network_tick, 0);
        run(1);
        uint32_t count = 0;
        for (const auto& event : *player.get_events())
        {
            if (const auto* const strike = dynamic_cast<c_server_to_client_event_strike_lightning*>(event.get()))
                count += vec3d_distance(strike->position, position) < 4500;
        }
        return count;
    };
    EXPECT_EQ(count_near_strikes(), 1u);
}

TEST_F(environment_session, ocean_is_independent_of_the_viewer_position)
{
    const auto sail = [&](const mm_vec3d& viewer)
    {
        session.emplace("");
        mm_mat4d transform;
        transform.columns[3].xyz = viewer;
        scene().local_player = &scene().dynamics->spawn_character(transform, e_char_type::player, 0, 0, {});
        network.network_tick = 0;
        run(100);
        return std::pair(scene().ocean->get_surface_height({10, 0, 20}), scene().weather->sample(viewer).wind_velocity);
    };
    const auto [height_here, wind_here] = sail({});
    const auto [height_there, wind_there] = sail({40000, 0, -30000});
    EXPECT_GT(vec3_length(wind_here - wind_there), 1);
    EXPECT_EQ(height_here, height_there);
}

TEST_F(environment_session, clouds_surround_the_camera_of_a_host_without_a_character)
{
    constexpr mm_vec3d camera = {40000, 50, -30000};
    session->logic.camera_position = camera;
    g_is_dedicated_server = false;
    run(2);
    EXPECT_EQ(scene().clouds->centre, camera);
}

TEST_F(environment_session, hull_fire_survives_restart_until_hosed)
{
    add_vehicle();
    c_scene_vehicle_body& lit = load_vehicle();
    lit.fire.ignite(lit.simulation, {}, 2);
    run(200);
    restart();
    const c_vehicle_body_fire& fire = load_vehicle().fire;
    test_addon addon(*scene().scripts);
    run(90);
    EXPECT_EQ(fire.count_cells(), 1u);
    run(20);
    EXPECT_EQ(fire.count_cells(), 2u);
    EXPECT_THAT(addon.take_calls("onVehicleDamaged"), ElementsAre("onVehicleDamaged 1 1.0 0.0 0.0 0.0 0"));

    const mm_shared_ptr<c_particle_water_trail> hose = scene().water_trails->add_trail(true);
    for (int i = 0; i < 2; ++i)
        hose->push({0, 53, 0}, {0, -0.5f, 0}, false, {}, 1);
    run(20);
    EXPECT_EQ(fire.count_cells(), 0u);
}

TEST_F(environment_session, extinguished_fire_is_reported_to_addons_once)
{
    add_vehicle();
    c_scene_vehicle_body& body = load_vehicle();
    test_addon addon(*scene().scripts);
    for (c_particle_water_trail_list* water : {&body.spray.water_trails, scene().water_trails.get()})
    {
        const mm_shared_ptr<c_scene_fire_source> fire = scene().env_data->create_fire_effect(1);
        fire->position = {100, 20, 3.5};
        fire->magnitude = 0.05f;
        const mm_shared_ptr<c_particle_water_trail> jet = water->add_trail(false);
        jet->push(fire->position, {}, false, {}, 1);
        run(5);
        EXPECT_FALSE(fire->is_lit);
        EXPECT_THAT(addon.take_calls("onFire"), ElementsAre("onFireExtinguished 100.0 20.0 3.5"));
    }
}

TEST_F(environment_session, particles_are_suppressed_when_disabled)
{
    const struct
    {
        bool is_dedicated;
        uint32_t level;
        bool is_suppressed;
    } cases[] = {{false, 0, false}, {false, 1, true}, {false, 0, false}, {true, 0, true}};
    for (const auto& row : cases)
    {
        g_is_dedicated_server = row.is_dedicated;
        session->application_data.graphics.particle_effect_level = e_particle_effect_level{row.level};
        run(1);
        EXPECT_EQ(scene().particles->particles_suppressed, row.is_suppressed);
    }
}

TEST_F(environment_session, guest_has_the_same_character_after_the_host_restarts)
{
    for (const bool is_dedicated : {true, false})
    {
        const uint64_t guest_account = is_dedicated ? 42 : 43;
        g_is_dedicated_server = is_dedicated;
        mm_network_peer guest;
        const uint32_t id = scene().assign_player_character(guest, guest_account, {0, 50, 0}).id;
        restart();
        EXPECT_EQ(scene().assign_player_character(guest, guest_account, {}).id, id);
    }
}

TEST_F(environment_session, ambient_sound_follows_the_weather)
{
    const struct
    {
        float rain, wind;
        uint32_t rain_layer, wind_layer;
    } cases[] = {{0, 1, 0, 2}, {0.5f, 0.3f, 1, 0}, {0.7f, 0.6f, 2, 1}};
    get_seasonal_flags() = 0; // at Christmas it snows, which is silent
    get_game_mode_settings().override_weather = true;
    for (const auto& weather : cases)
    {
        scene().weather->rain_override = {weather.rain, weather.rain};
        scene().weather->wind_override = {weather.wind, weather.wind};
        run(1);
        const c_audio_environment_manager& heard = *scene().environment_audio;
        EXPECT_EQ(std::pair(heard.rain.layer, heard.wind.layer), std::pair(weather.rain_layer, weather.wind_layer));
    }
}
