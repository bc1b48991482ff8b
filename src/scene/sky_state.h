// What the time of day and the weather make of the sky and the sea, and where lightning strikes. Logic thread only.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

#include <optional>

class c_scene_clouds;
class c_scene_emitter_registry;
class c_scene_ocean;
class c_scene_sky;
class c_scene_weather;
class c_vehicle_local_container;
class c_world_clock;

// Colours here are amounts of light.
struct c_sky_keyframe
{
    static constexpr uint32_t color_count = 5; // two of the sky, one of the light, two of the sea

    float time = 0; // 0 to 1, a part of the day
    mm_vec3 colors[color_count];
};

// The weather at a place, as one sees it.
struct c_weather_look
{
    float fog_density = 0;
    float precipitation = 0; // 0 to 1, as all that follow
    float snow_share = 0;    // of the precipitation
    float rain = 0;
    float wind_strength = 0;
    mm_vec2 wind; // m/s
    uint32_t cloud_count = 0;
    float saturation = 1; // of colours
    float brightness = 1;
};

c_weather_look sample_weather_look(const c_scene_weather& weather, const mm_vec3d& point);

struct c_lightning_strike
{
    mm_vec3d position;                      // of its cloud
    std::optional<mm_vec3d> struck_vehicle; // whose electrics it knocks out
};

class c_sky_state
{
public:
    c_sky_state() { rebuild_keyframes(); }

    void rebuild_keyframes(); // from the sunrise and sunset of the game settings

    // One tick. Returns where lightning strikes, when it does: only the server decides that.
    std::optional<c_lightning_strike> update(const c_world_clock& clock, const c_scene_weather& weather,
                                             const c_scene_emitter_registry& env_data, c_scene_ocean& ocean,
                                             c_scene_sky& sky, c_scene_clouds& clouds,
                                             const c_vehicle_local_container& vehicles,
                                             const mm_vec3d& viewer_position);

    // The colours of a time of the day, 0 to 1, in a weather. A bright light nearby takes their colour away.
    void sample_keyframes(float time, const c_weather_look& look, float nearby_light);
    void update_sun_and_moon(float day_position);

    mm_ring_queue<c_sky_keyframe> keyframes; // by time, from 0 to 1
    mm_vec3 colors[c_sky_keyframe::color_count];
    mm_mat4d sun_transform;
    mm_mat4d moon_transform;
    uint32_t lightning_countdown = 0; // ticks in which a storm strikes nowhere
    uint32_t lightning_random_state = 0;

private:
    std::optional<c_lightning_strike> update_lightning(const c_weather_look& look, const c_scene_clouds& clouds,
                                                       const c_vehicle_local_container& vehicles,
                                                       const mm_vec3d& viewer_position);
    c_lightning_strike aim_lightning(const mm_ring_queue<mm_vec3d>& clouds, const c_vehicle_local_container& vehicles);
    uint32_t draw(uint32_t count); // 0 to count - 1
};
