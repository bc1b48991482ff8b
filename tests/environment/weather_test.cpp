#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "network/events/environment_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/p2p/p2p_service.h"
#include "platform/role.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"

#include <gtest/gtest.h>

namespace
{

mm_texture_data make_noise(uint16_t width, uint16_t height, uint8_t value, uint32_t type = 2)
{
    mm_texture_data texture;
    texture.type = type;
    texture.width = width;
    texture.height = height;
    mm_buffer& texels = texture.levels.emplace_back();
    texels.resize(width * height * 4u);
    for (uint8_t& byte : texels)
        byte = value;
    return texture;
}

// The first moment of a new world, with the same weather everywhere.
class weather : public testing::Test
{
protected:
    weather()
    {
        get_game_settings() = {};
        sky.climate_noise_a = make_noise(4, 4, 128);
        sky.climate_noise_b = make_noise(4, 4, 128);
        clock.day_length = 60 * 3600;
        clock.time = clock.day_length * 715 / 1440; // 11:55
        physics.init(nullptr, nullptr);
    }
    ~weather() override
    {
        get_game_settings() = {};
        g_is_server = false;
    }

    void tick(uint32_t count = 1)
    {
        for (; count > 0; --count)
            sky.update(++ticks, clock, physics, ocean, requests);
    }

    c_scene_weather sky;
    c_scene_ocean ocean; // level
    c_world_clock clock;
    mm_physics_scene physics;
    c_request_queue requests;
    uint32_t ticks = 0;
};

} // namespace

TEST_F(weather, follows_the_climate)
{
    tick();
    EXPECT_NEAR(sky.sample({}).wind, 0.2f, 0.001f) << "a new world begins calmly";
    clock.total_ticks = 10 * clock.day_length;
    tick();
    const struct
    {
        double z;
        float temp;
    } cases[] = {{0, 0.952f}, {16000, 0.452f}, {32000, 0}};
    for (const auto& c : cases)
    {
        const c_weather_sample sample = sky.sample({-70000, 5, c.z});
        EXPECT_NEAR(sample.temp, c.temp, 0.001f);
        EXPECT_NEAR(sample.fog, 0.756f, 0.001f);
        EXPECT_NEAR(sample.rain, 0.510f, 0.001f);
        EXPECT_EQ(sample.wind, 1);
        EXPECT_NEAR(vec3_length(sample.wind_velocity), 40, 0.01f);
    }
    const float sea_level = sky.get_air_temperature({0, 0, 0}, false);
    EXPECT_NEAR(sky.get_air_temperature({0, 1000, 0}, false), sea_level - 6.5f, 1e-4f);
    EXPECT_EQ(sky.get_air_temperature({0, -1000, 0}, false), sea_level);
    EXPECT_GT(sky.get_air_temperature({0, 0, 0}, true), sea_level); // out of the wind
    EXPECT_EQ(sky.get_snow_factor({0, 0, 0}), 0);
    EXPECT_EQ(sky.get_snow_factor({0, 0, 90000}), 1);
    // Warm water cools with the depth, polar water warms.
    EXPECT_LT(sky.get_water_temperature({0, -1000, 0}), sky.get_water_temperature({0, 0, 0}));
    EXPECT_GT(sky.get_water_temperature({0, -1000, 90000}), sky.get_water_temperature({0, 0, 90000}));
}

TEST_F(weather, blends_the_noise_and_repeats_it)
{
    // One bright texel; at the first moment of the year the middle of the world lies on texel 0.
    sky.climate_noise_a = make_noise(4, 4, 0);
    for (int channel = 0; channel < 3; ++channel)
        sky.climate_noise_a.levels[0].data[channel] = 255;
    const double texel = 512000 / 16.0, period = 128000;
    const auto fog = [&](double x, double z) { return sky.sample_climate(x, z).fog; };
    EXPECT_EQ(fog(0, 0), 1);
    EXPECT_EQ(fog(texel, 0), 0);
    EXPECT_NEAR(fog(texel / 2, texel / 2), 3.0f / 16, 1e-5f); // a quarter of it, in both layers
    EXPECT_NEAR(fog(-texel / 2 + 3 * period, texel / 2 - 100 * period), 3.0f / 16, 1e-5f);
}

TEST_F(weather, is_calm_without_two_fitting_textures)
{
    const mm_texture_data good = make_noise(4, 4, 128);
    const mm_texture_data bad[] = {{}, make_noise(2, 2, 128), make_noise(4, 2, 128), make_noise(4, 4, 128, 1)};
    for (const mm_texture_data& texture : bad)
    {
        for (const bool is_first : {true, false})
        {
            sky.climate_noise_a = is_first ? texture : good;
            sky.climate_noise_b = is_first ? good : texture;
            const c_weather_sample sample = sky.sample({1e300, 0, 3});
            EXPECT_EQ(sample.fog + sample.rain + sample.wind + sample.temp, 0);
            EXPECT_NEAR(sample.wind_velocity.z, 0.01f, 1e-6f);
        }
    }
}

TEST_F(weather, shipped_climate_has_dry_and_wet_days)
{
    mm_file_system file_system;
    sky.load_climate_noise(file_system);
    int dry = 0, pouring = 0, calm = 0, rough = 0, foggy = 0;
    for (int i = 0; i < 1000; ++i)
    {
        clock.total_ticks = i * 311039;
        tick();
        const c_weather_sample sample = sky.sample({i * 700.0, 0, 0});
        EXPECT_GT(sample.temp, 0.4f);
        dry += sample.rain == 0;
        pouring += sample.rain == 1;
        calm += sample.wind < 0.25f;
        rough += sample.wind > 0.375f;
        foggy += sample.fog > 0.5f;
    }
    for (const int days : {dry, pouring, rough, foggy})
    {
        EXPECT_GT(days, 20);
        EXPECT_LT(days, 600);
    }
    EXPECT_GT(calm, 500) << "below 10 m/s";
    EXPECT_LT(rough, 100) << "above 15 m/s";
}

TEST_F(weather, is_overridden_by_settings)
{
    sky.fog_override.target = 1;
    sky.wind_direction_override = 0.5f;
    tick();
    EXPECT_EQ(sky.fog_override.current, 0); // the setting is off
    get_game_mode_settings().override_weather = true;
    get_game_mode_settings().override_wind = true;
    sky.spawn_tornado(0, 0, 0);
    sky.tornadoes[0].active_factor = 1;
    tick(100);
    const c_weather_sample sample = sky.sample({500, 0, 0});
    EXPECT_NEAR(sample.fog, 1 - std::pow(0.99f, 100.0f), 1e-4f);
    EXPECT_EQ(sample.rain, 0); // not even the tornado's
    EXPECT_EQ(sample.wind_direction, 0.5f);
    EXPECT_GT(vec3_length(sample.wind_velocity), 10); // The tornado's wind still applies.

    mm_archive writer(e_archive_format::binary, true), reader(e_archive_format::binary, false);
    sky.serialize(writer);
    mm_buffer saved;
    writer.get_output_buffer(saved);
    reader.load_buffer(saved);
    c_scene_weather loaded;
    loaded.spawn_tornado(0, 0, 0);
    loaded.serialize(reader);
    EXPECT_EQ(loaded.fog_override.target, 1);
    EXPECT_EQ(loaded.fog_override.current, 0);
    ASSERT_EQ(loaded.tornadoes.size(), 1u);
    EXPECT_EQ(loaded.tornadoes[0].top_pos, sky.tornadoes[0].top_pos);
    EXPECT_EQ(loaded.tornadoes[0].lifespan, sky.tornadoes[0].lifespan);
}

TEST_F(weather, is_sent_to_joined_peers)
{
    mm_p2p_service service;
    mm_network_api network{service};
    const auto join = [&](uint16_t id)
    {
        mm_network_peer& peer = network.add_peer(id, id);
        peer.state = mm_network_peer::joined;
        peer.open_update(1, 16);
        return &peer;
    };
    const mm_network_peer* const player = join(5);
    join(0)->is_loopback = true;
    join(6);
    network.peers_to_remove.push_back(6);
    network.add_peer(7, 7); // hasn't joined

    sky.set_weather(0.1f, 0.2f, 0.3f, network); // a client only Adopts the saved beacon.
    EXPECT_TRUE(player->update_message->events.empty());
    g_is_server = true;
    sky.set_weather(0.1f, std::nanf(""), 7, network);
    sky.set_wind_direction(2, network);
    for (const auto& peer : network.peers)
    {
        const c_event_list* const events = peer->get_events();
        EXPECT_EQ(events ? events->size() : 0, peer->peer_id == 5 ? 2u : 0u);
    }
    auto& event = dynamic_cast<c_server_to_client_event_set_weather_parameters&>(*player->update_message->events[1]);
    EXPECT_EQ(event.fields(), std::make_tuple(0.0f, 0.1f, 1.0f, 2.0f)); // rain, fog, wind, direction
}

TEST_F(weather, shelter_zones_block_wind)
{
    c_weather_shelter_zone& zone = sky.shelter_zones.emplace_back();
    zone.transform.columns[3].xyz = {-100, 0, 0}; // around x = 100
    zone.inner = {{-5, 0, -5}, {5, 5, 5}};
    zone.outer = {{-10, 0, -10}, {10, 10, 10}};
    EXPECT_EQ(sky.get_wind_shelter({100, 5, 5}), 1);
    EXPECT_FLOAT_EQ(sky.get_wind_shelter({107.5, 2, 0}), 0.5f);
    EXPECT_FLOAT_EQ(sky.get_wind_shelter({107.5, 9, 0}), 0.2f); // the axis that shelters least
    EXPECT_EQ(sky.get_wind_shelter({111, 2, 0}), 0);
    EXPECT_EQ(sky.get_wind_shelter({0, 2, 0}), 0);
}

TEST_F(weather, tornadoes_form_and_fade)
{
    sky.spawn_tornado(0, 2900, 0);
    EXPECT_EQ(sky.tornadoes[0].top_pos.y, 3000);
    sky.tornadoes.clear();
    sky.spawn_tornado(0, -100, 0);
    EXPECT_EQ(sky.tornadoes[0].top_pos.y, 750);

    tick(2000);
    EXPECT_NEAR(sky.tornadoes[0].active_factor, 1, 1e-3f);
    EXPECT_NEAR(sky.tornadoes[0].base_pos.y, -10, 0.1); // down to the sea
    const mm_vec3d base = sky.tornadoes[0].base_pos;
    float strongest = 0;
    for (double distance = 0; distance < 3000; distance += 7)
    {
        const mm_vec3 wind = sky.tornadoes[0].get_wind(base + mm_vec3d{distance, 5, 0});
        EXPECT_LE(vec3_length(wind), 100.01f);
        strongest = std::max(strongest, vec3_length(wind));
    }
    EXPECT_GT(strongest, 90);
    const mm_vec3d top = sky.tornadoes[0].top_pos;
    EXPECT_EQ(sky.tornadoes[0].get_wind(top + mm_vec3d{3001, 0, 0}), mm_vec3());
    EXPECT_EQ(sky.sample(top).rain, 1);
    EXPECT_FALSE(sky.tornadoes[0].debris.empty());

    tick(11300);
    EXPECT_FALSE(sky.has_active_tornado());
    EXPECT_EQ(sky.tornadoes.size(), 1u);
    tick(2000);
    EXPECT_EQ(sky.tornadoes.size(), 0u);
}

TEST_F(weather, tornadoes_queue_damage_rays)
{
    physics.create_box({0, 25, 0}, {5000, 25, 5000}, 0, 0, 0, false, false); // an island 50 m high
    physics.apply_commands();
    sky.spawn_tornado(0, 50, 0);
    std::unique_ptr<c_client_to_server_request> request;
    tick(10);
    EXPECT_FALSE(requests.pop(request)); // A client queues no damage.

    g_is_server = true;
    tick(2000);
    EXPECT_NEAR(sky.tornadoes[0].base_pos.y, 40, 0.1);
    EXPECT_FALSE(requests.pop(request)); // Nor does a server with vehicle damage off.

    get_difficulty_settings().vehicle_damage = true;
    tick();
    ASSERT_TRUE(requests.pop(request));
    const auto& ray = dynamic_cast<c_client_to_server_request_damage_raycast&>(*request);
    EXPECT_EQ(ray.damage, 2500);
    for (const mm_vec3d& end : {ray.ray_start, ray.ray_end})
    {
        EXPECT_LT(vec3d_distance(end, sky.tornadoes[0].base_pos), 400);
        EXPECT_GT(end.y, 39);
    }
    EXPECT_FALSE(requests.pop(request));
}
