// The weather at any place: a climate that follows the calendar, tornadoes, and what the server's settings put in its
// place. It draws no random numbers, so all machines have the same.
//
// The logic thread changes it; any thread may ask for the weather, but not during update().
#pragma once

#include "environment/weather/weather_tornado.h"
#include "foundation/io/texture_file.h"

class c_scene_ocean;
class c_world_clock;
class mm_network_api;
class mm_physics_scene;
struct c_client_to_server_request;
struct c_server_to_client_event;
template <class T> class locked_queue;

struct c_weather_sample
{
    float temp = 0; // warmth, from 0 at the pole to 1
    float rain = 0; // these three 0 to 1
    float fog = 0;
    float wind_direction = 0; // that it blows towards: 0 is +z, and a quarter turn is -x
    float wind = 0;
    mm_vec3 wind_velocity; // m/s
};

// Where buildings keep the wind off.
struct c_weather_shelter_zone
{
    mm_vec2i tile;      // with which it comes and goes
    mm_mat4d transform; // from the world to the zone's frame, in which the boxes are
    mm_aabb inner;      // full shelter
    mm_aabb outer;      // around it, where the shelter fades
};

class c_scene_weather
{
public:
    // Without both textures the climate is calm and cold.
    void load_climate_noise(mm_file_system& file_system);
    void destroy_noise_textures();

    // Once a tick. What tornadoes hit goes to the requests, as if a player had fired at it.
    void update(uint32_t network_tick, const c_world_clock& clock, mm_physics_scene& physics,
                const c_scene_ocean& ocean, locked_queue<c_client_to_server_request>& requests);

    c_weather_sample sample(const mm_vec3d& position, bool include_tornadoes = true) const;
    c_weather_sample sample_climate(double x, double z) const; // without tornadoes and settings

    // Degrees Celsius. These follow the climate alone.
    float get_air_temperature(const mm_vec3d& position, bool sheltered) const;
    float get_water_temperature(const mm_vec3d& position) const;
    float get_snow_factor(const mm_vec3d& position) const; // 0 from 0 degrees up, 1 from -5 down

    float get_wind_shelter(const mm_vec3d& position) const; // the part of the wind that is kept off
    bool has_active_tornado() const;

    // What the weather is to be while the settings override it. The server tells the players.
    void set_weather(float fog, float rain, float wind, mm_network_api& network);
    void set_wind_direction(float direction, mm_network_api& network);
    void tell(mm_ring_queue<std::unique_ptr<c_server_to_client_event>>& events) const;

    void spawn_tornado(double x, double ground_height, double z);
    void despawn_tornadoes(); // they fade away

    void serialize(mm_archive& archive);

    mm_texture_data climate_noise_a, climate_noise_b;
    mm_ring_queue<c_weather_tornado> tornadoes;
    mm_ring_queue<c_weather_shelter_zone> shelter_zones;

    // In place of the climate while the game settings say so. The weather moves slowly to its targets.
    struct override_value
    {
        float current = 0, target = 0;
    };
    override_value fog_override, rain_override, wind_override;
    float wind_direction_override = 0;

    // Where in its course the climate is, 0 to 1; set by update().
    float year_phase = 0;
    float month_phase = 0;
    float day_phase = 0;

private:
    void tell_peers(mm_network_api& network) const;
};
