#include "environment/hazards/scene_emitter_registry.h"
#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_sky.h"
#include "environment/weather/scene_weather.h"
#include "platform/role.h"
#include "scene/sky_state.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

namespace
{

class sky_state : public testing::Test
{
protected:
    sky_state()
    {
        g_is_server = true;
        get_game_settings().reset(false);
        get_seasonal_flags() = 0;
        get_game_mode_settings().override_weather = true;
        clock.prepare();
        for (mm_texture_data* noise : {&weather.climate_noise_a, &weather.climate_noise_b}) // a warm sea
        {
            noise->type = 2;
            noise->width = noise->height = 2;
            noise->levels.emplace_back(std::string(16, '\xff').data(), 16u);
        }
        for (int i = 0; i < 3; ++i)
            clouds.clouds.emplace_back().position = {1000.0 * i, 500, 0};
    }
    ~sky_state() override
    {
        g_is_server = false;
        get_game_settings().reset(true);
    }

    std::vector<float> times(float sunrise, float sunset)
    {
        get_game_mode_settings().sunrise = sunrise;
        get_game_mode_settings().sunset = sunset;
        sky.rebuild_keyframes();
        std::vector<float> found;
        for (const c_sky_keyframe& key : sky.keyframes)
            found.push_back(std::round(key.time * 10000) / 10000);
        return found;
    }

    // Runs `ticks` ticks of steady rain and returns the number of strikes.
    int count_strikes(float rain, int ticks)
    {
        weather.rain_override.current = weather.rain_override.target = rain;
        int strikes = 0;
        for (int i = 0; i < ticks; ++i)
        {
            if (const auto strike = sky.update_lightning(weather, clouds, vehicles, players))
            {
                EXPECT_GT(vec3d_distance(strike->position, players[0]), 500);
                if (strike->struck_vehicle)
                    aimed_strikes.push_back(*strike);
                ++strikes;
            }
        }
        return strikes;
    }

    c_sky_state sky;
    c_world_clock clock;
    c_scene_weather weather;
    c_scene_emitter_registry env_data;
    c_scene_sky drawn;
    c_scene_clouds clouds;
    c_vehicle_local_container vehicles;
    std::vector<mm_vec3d> players = {{}};
    std::vector<c_lightning_strike> aimed_strikes;
};

} // namespace

TEST_F(sky_state, colors_follow_the_sun)
{
    EXPECT_EQ(times(0.25f, 0.79f), (std::vector<float>{0, 0.25f, 0.3125f, 0.375f, 0.5f, 0.665f, 0.7275f, 0.79f, 1}));
    EXPECT_EQ(times(0.45f, 0.55f)[7], 0.7f) << "daylight lasts at least a quarter of the day";
    const std::vector<float> late = times(0.9f, 0.95f);
    EXPECT_EQ(late[1], 0.75f);
    EXPECT_EQ(late[7], 1);

    times(0.25f, 0.79f);
    sky.sample_keyframes(0.5f, {}, 0);
    const mm_vec3 noon = sky.colors[2];
    sky.sample_keyframes(0, {}, 0);
    EXPECT_GT(noon.x, 10 * sky.colors[2].x);
    EXPECT_GE(vec3_length(sky.colors[2]), 0.0149f);
}

TEST_F(sky_state, strikes_in_heavy_storms_only)
{
    EXPECT_EQ(count_strikes(0.8f, 20000), 0);
    const int light = count_strikes(0.81f, 100000);
    EXPECT_GE(light, 100000 / 14400);
    EXPECT_LE(light, 100000 / 3000);
    EXPECT_GT(count_strikes(1, 100000), 3 * light);
    get_difficulty_settings().lightning = false;
    EXPECT_EQ(count_strikes(1, 20000), 0);
    get_difficulty_settings().lightning = true;
    clouds.clouds.clear();
    EXPECT_EQ(count_strikes(1, 20000), 0);
}

TEST_F(sky_state, strikes_near_each_player_of_a_dedicated_server)
{
    weather.rain_override = {1, 1};
    g_is_dedicated_server = true;
    players = {{50000, 0, -50000}, {0, 0, -90000}};
    int strikes[2] = {};
    for (int i = 0; i < 100000; ++i)
    {
        if (const auto strike = sky.update_lightning(weather, clouds, vehicles, players))
        {
            const bool is_second = strike->position.z < -70000;
            const double distance = vec3d_distance(strike->position, players[is_second]);
            EXPECT_TRUE(distance > 500 && distance < 4500) << distance;
            ++strikes[is_second];
        }
    }
    g_is_dedicated_server = false;
    EXPECT_GT(strikes[0], 5);
    EXPECT_GT(strikes[1], 5);
}

TEST_F(sky_state, one_strike_in_four_targets_a_high_vehicle)
{
    for (const uint32_t height : {120, 121})
    {
        mm_mat4d transform;
        transform.columns[3].xyz = {9000, static_cast<double>(height), 0};
        c_vehicle_local_container_entry& entry = vehicles.add_entry(height, transform);
        entry.vehicle->add_body(1);
        entry.state = e_vehicle_entry_state::ready;
    }
    clouds.clouds.emplace_back().position = {8000, 500, 0};
    const int strikes = count_strikes(1, 200000);
    EXPECT_NEAR(static_cast<double>(aimed_strikes.size()) / strikes, 0.25, 0.1);
    for (const c_lightning_strike& strike : aimed_strikes)
    {
        EXPECT_EQ(strike.struck_vehicle->y, 121);
        EXPECT_EQ(strike.position.x, 8000);
    }
}

TEST_F(sky_state, deep_water_is_darker_than_the_surface_by_day_and_by_night)
{
    for (const float time : {0.5f, 0.0f})
    {
        sky.set_underwater_tint(false, 0);
        sky.show_time(time, weather, env_data, drawn, {});
        const float surface = vec3_length(sky.view_color);
        EXPECT_EQ(sky.view_color, sky.colors[3]);
        sky.set_underwater_tint(true, 0.5f);
        const float middle = vec3_length(sky.view_color);
        sky.set_underwater_tint(true, 1);
        EXPECT_LT(middle, 0.7f * surface);
        EXPECT_LT(vec3_length(sky.view_color), 0.5f * surface);
    }
}
