// The weather at any position: a calendar-driven climate, tornadoes, and the overrides of the game settings. It is
// deterministic, so all machines agree.
//
// Only the logic thread changes it. Any thread may sample it, except during update().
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
    float temp = 0; // Relative warmth, from 0 at the pole to 1.
    float rain = 0; // Rain, fog and wind range from 0 to 1.
    float fog = 0;
    float wind_direction = 0; // Radians; the wind blows towards +z at 0 and towards -x at pi / 2.
    float wind = 0;
    mm_vec3 wind_velocity; // m/s
};

// A volume in which buildings block the wind.
struct c_weather_shelter_zone
{
    mm_vec2i tile;      // The tile that owns the zone.
    mm_mat4d transform; // World to zone space, in which the boxes are given.
    mm_aabb inner;      // full shelter
    mm_aabb outer;      // The shelter fades out between `inner` and this box.
};

class c_scene_weather
{
public:
    // Loads the two noise textures. If either is missing, the climate is calm and cold.
    void load_climate_noise(mm_file_system& file_system);
    void destroy_noise_textures();

    // Advances one tick. Tornado damage is queued as ray cast requests.
    void update(uint32_t network_tick, const c_world_clock& clock, mm_physics_scene& physics,
                const c_scene_ocean& ocean, locked_queue<c_client_to_server_request>& requests);

    c_weather_sample sample(const mm_vec3d& position, bool include_tornadoes = true) const;
    c_weather_sample sample_climate(double x, double z) const; // Ignores tornadoes and overrides.

    // Return degrees Celsius, based on the climate only.
    float get_air_temperature(const mm_vec3d& position, bool sheltered) const;
    float get_water_temperature(const mm_vec3d& position) const;
    float get_snow_factor(const mm_vec3d& position) const; // 0 at or above 0 degrees, 1 at or below -5.

    float get_wind_shelter(const mm_vec3d& position) const; // The fraction of the wind that is blocked.
    bool has_active_tornado() const;

    // Set the values used while the game settings override the weather. The server also sends them to the players.
    void set_weather(float fog, float rain, float wind, mm_network_api& network);
    void set_wind_direction(float direction, mm_network_api& network);
    void tell(mm_ring_queue<std::unique_ptr<c_server_to_client_event>>& events) const;

    void spawn_tornado(double x, double ground_height, double z);
    void despawn_tornadoes(); // Makes all tornadoes fade out.

    void serialize(mm_archive& archive);
    void serialize_tornadoes(mm_archive& archive); // for players who join

    mm_texture_data climate_noise_a, climate_noise_b;
    mm_ring_queue<c_weather_tornado> tornadoes;
    mm_ring_queue<c_weather_shelter_zone> shelter_zones;

    // Replaces a climate value while the override setting is on. `current` moves slowly towards `target`.
    struct override_value
    {
        float current = 0, target = 0;
    };
    override_value fog_override, rain_override, wind_override;
    float wind_direction_override = 0;

    // Climate cycle phases, 0 to 1; set by update().
    float year_phase = 0;
    float max_wind = 1; // of the climate, 0 to 1
    float month_phase = 0;
    float day_phase = 0;

private:
    void tell_peers(mm_network_api& network) const;
};
