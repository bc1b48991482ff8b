// Derives sky and sea colors from the time of day and the weather, and decides lightning strikes. Logic thread only.
#pragma once

#include "audio/audio_start_loop_end_emitter.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

#include <optional>
#include <span>

class c_scene_clouds;
class c_scene_emitter_registry;
class c_scene_ocean;
class c_scene_sky;
class c_scene_weather;
class c_sound_bank;
class c_vehicle_local_container;
class c_world_clock;

// Colors are in linear space.
struct c_sky_keyframe
{
    static constexpr uint32_t color_count = 5; // two sky colors, the light color and two sea colors

    float time = 0; // fraction of the day, 0 to 1
    mm_vec3 colors[color_count];
};

// The visible properties of the weather at one position.
struct c_weather_look
{
    float fog_density = 0;
    float precipitation = 0; // this and the next three range from 0 to 1
    float snow_share = 0;    // fraction of the precipitation
    float rain = 0;
    float wind_strength = 0;
    mm_vec2 wind; // m/s
    uint32_t cloud_count = 0;
    float saturation = 1;
    float brightness = 1;
};

c_weather_look sample_weather_look(const c_scene_weather& weather, const mm_vec3d& point);

struct c_lightning_strike
{
    mm_vec3d position;                      // position of the cloud
    std::optional<mm_vec3d> struck_vehicle; // position of the vehicle whose electrics are disrupted
};

class c_sky_state
{
public:
    c_sky_state() { rebuild_keyframes(); }

    void rebuild_keyframes(); // uses the sunrise and sunset of the game settings

    void update(const c_world_clock& clock, const c_scene_weather& weather, const c_scene_emitter_registry& env_data,
                c_scene_ocean& ocean, c_scene_sky& sky, c_scene_clouds& clouds, const mm_vec3d& viewer_position);
    // Runs one tick of the server's lightning, which strikes near players in a storm. Returns a strike if there is one.
    std::optional<c_lightning_strike> update_lightning(const c_scene_weather& weather, const c_scene_clouds& clouds,
                                                       const c_vehicle_local_container& vehicles,
                                                       std::span<const mm_vec3d> players);

    // Sets the colors of sky and sea and the positions of sun and moon for a time of day (0 to 1).
    void show_time(float time, const c_scene_weather& weather, const c_scene_emitter_registry& env_data,
                   c_scene_sky& sky, const mm_vec3d& viewer_position);
    void choose_sounds(const c_sound_bank& bank);
    void set_underwater_tint(bool is_active, float tint); // 0 to 1; updates view_color

    // Computes `colors` for a time of day (0 to 1) and a weather. A bright light nearby desaturates them.
    void sample_keyframes(float time, const c_weather_look& look, float nearby_light);
    void update_sun_and_moon(float day_position);

    mm_ring_queue<c_sky_keyframe> keyframes; // sorted by time
    mm_vec3 colors[c_sky_keyframe::color_count];
    mm_vec3 view_color;       // of the sea: the first sea color, pulled towards underwater_color by the tint
    mm_vec3 underwater_color; // of deep water
    float underwater_tint = 0;
    bool underwater_tint_active = false;
    c_audio_start_loop_end_emitter underwater_sound; // plays while the tint is active
    mm_mat4d sun_transform;
    mm_mat4d moon_transform;
    uint32_t lightning_countdown = 0; // ticks until the next strike
    uint32_t lightning_random_state = 0;

private:
    mm_ring_queue<mm_vec3d> find_striking_clouds(const c_scene_clouds& clouds, const mm_vec3d& player);
    c_lightning_strike aim_lightning(const mm_ring_queue<mm_vec3d>& clouds, const c_vehicle_local_container& vehicles);
    uint32_t draw(uint32_t count); // returns a random number from 0 to count - 1
};
