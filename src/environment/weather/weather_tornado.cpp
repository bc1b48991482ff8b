#include "environment/weather/weather_tornado.h"

#include "environment/ocean/scene_ocean.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "network/requests/equipment_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"

#include "foundation/math/values.h"

static constexpr float fastest_wind = 100; // m/s

// Returns the funnel's width at a fraction of its height, relative to the base.
static float get_widening(float height_fraction)
{
    return 12 * height_fraction * height_fraction * height_fraction + 10 / (100 * height_fraction + 10);
}

c_weather_tornado::c_weather_tornado(double x, double ground_height, double z)
    : top_pos{x, clamped(ground_height + 750, 750.0, 3000.0), z}
{
    base_pos = {x, top_pos.y - 1, z}; // The base descends from the top.
}

mm_vec3d c_weather_tornado::get_axis_point(double f) const
{
    const double lean = (3 - 2 * f) * f * f;
    return {base_pos.x + (top_pos.x - base_pos.x) * lean, base_pos.y + (top_pos.y - base_pos.y) * f,
            base_pos.z + (top_pos.z - base_pos.z) * lean};
}

void c_weather_tornado::update(uint32_t network_tick, const mm_vec2& wind, mm_physics_scene& physics,
                               const c_scene_ocean& ocean, locked_queue<c_client_to_server_request>& requests)
{
    active_factor = clamped(active_factor + (is_active ? 0.0005f : -0.0005f), 0.0f, 1.0f);
    if (is_active && active_factor == 1)
    {
        lifespan -= 0.016f;
        is_active = lifespan >= 0;
    }

    top_pos += {wind.x, 0, wind.y};
    if (top_pos.y - base_pos.y > 750)
        top_pos.y -= (top_pos.y - 750) * 0.01;
    const float wobble = static_cast<float>(network_tick) * 0.005f;
    base_pos.x += (top_pos.x - base_pos.x) * 0.0025 + std::sin(wobble) * active_factor * 0.25f;
    base_pos.z += (top_pos.z - base_pos.z) * 0.0025 + std::cos(wobble) * active_factor * 0.25f;

    intensity = 1;
    base_radius_inner = 10;
    base_radius_outer = 30;
    core_reach_squared = base_radius_outer * get_widening(1);
    core_reach_squared *= core_reach_squared;

    const float water = ocean.get_surface_height(base_pos);
    mm_vec3d hit;
    mm_physics_scene_object* object = nullptr;
    const bool has_hit =
        physics.raycast_closest({base_pos + mm_vec3d{0, 100, 0}, base_pos - mm_vec3d{0, 5, 0}}, hit, object);
    const double ground = has_hit ? hit.y : 0;
    const bool is_world =
        has_hit && (!object || !object->get_owner() || object->get_owner()->kind == e_physics_user::none);
    const bool over_land = is_world && ground > water;
    const bool over_water = water > base_pos.y - 5;
    const double target = max(ground, static_cast<double>(water)) - 10;
    base_pos.y += clamped((target - base_pos.y) * 0.05, -0.5, 0.5);

    if (g_is_server && get_difficulty_settings().vehicle_damage)
        damage_surroundings(requests);
    if (g_is_dedicated_server) // The rest is only visual.
        return;
    if ((over_land || over_water) && ++debris_spawn_counter > 5)
    {
        debris_spawn_counter = 0;
        spawn_debris(over_land);
    }
    time += 0.01f;
    for (uint32_t i = 0; i < debris.size();)
    {
        c_weather_tornado_debris& piece = debris[i];
        if (--piece.remaining_life <= 0)
        {
            debris.remove_at(i);
            continue;
        }
        piece.velocity = get_wind(piece.position);
        piece.position += vec3d_init_from_vec3(piece.velocity / ticks_per_second);
        ++i;
    }
}

// Queues a damage ray between two random points of the funnel's wall near the ground.
void c_weather_tornado::damage_surroundings(locked_queue<c_client_to_server_request>& requests)
{
    const auto draw = [&] { return random_lcg_range_f32(random_state, 0, 1); };
    const float angle = draw() * 2 * pi - pi;
    const float height = 0.2f * draw();
    const auto get_point = [&](float f)
    {
        const float widening = get_widening(f);
        const float radius = widening * lerp(base_radius_inner, base_radius_outer, draw());
        return get_axis_point(f) + mm_vec3d{std::sin(angle) * radius, 0, std::cos(angle) * radius};
    };
    c_client_to_server_request_damage_raycast request;
    request.ray_start = get_point(height);
    request.ray_end = get_point(height + 0.15f);
    request.damage = intensity * 2500;
    if (random_lcg_next(random_state) & 1)
        std::swap(request.ray_start, request.ray_end);
    send_record<c_client_to_server_request_damage_raycast>(requests, std::move(request));
}

void c_weather_tornado::spawn_debris(bool over_land)
{
    const auto draw = [] { return random_range_f32(0, 1); };
    c_weather_tornado_debris& piece = debris.emplace_back();
    piece.size = (10 * draw() + 40) * active_factor;
    piece.initial_life = piece.remaining_life = mm_rand() % 120 + 180;
    const uint8_t grey = static_cast<uint8_t>(over_land ? 24 + 12 * draw() : 200 + 20 * draw());
    piece.color = {grey, grey, grey, 255};
    const float radius = lerp(base_radius_inner, base_radius_outer, draw());
    const float angle = draw() * 2 * pi - pi;
    piece.position = base_pos + mm_vec3d{-std::sin(angle) * radius, 0, std::cos(angle) * radius};
}

float c_weather_tornado::get_influence(const mm_vec3d& position) const
{
    const double distance = std::hypot(position.x - top_pos.x, position.z - top_pos.z);
    return 1 - clamped(static_cast<float>(distance) / influence_radius, 0.0f, 1.0f);
}

mm_vec3 c_weather_tornado::get_wind(const mm_vec3d& position) const
{
    const float k = get_influence(position);
    if (!(k > 0))
        return {};
    const float f = static_cast<float>(inverse_lerp_clamped(position.y, base_pos.y, top_pos.y));
    const float g = 1 - f;
    const mm_vec3d axis = get_axis_point(f);
    mm_vec2 outwards = {static_cast<float>(position.x - axis.x), static_cast<float>(position.z - axis.z)};
    vec2_normalize(outwards);
    const mm_vec2 around = {-outwards.y, outwards.x};
    const float strength = active_factor * intensity;

    const float k2 = k * k, k8 = k2 * k2 * k2 * k2;
    mm_vec2 wind = outwards * (strength * -100 * k8 * g * g) + around * (strength * 50 * k2);
    float updraft = 0;

    const double base_x = position.x - base_pos.x, base_z = position.z - base_pos.z;
    if (position.y < top_pos.y + 10 && position.y > base_pos.y - 10 &&
        base_x * base_x + base_z * base_z < 2 * core_reach_squared)
    {
        const float widening = get_widening(f);
        const float inner = widening * base_radius_inner, outer = widening * base_radius_outer;
        const float distance = static_cast<float>(vec3d_distance(position, axis));
        const bool is_inside = distance <= inner;
        // 1 at the inner wall, 0 on the axis and beyond the outer wall.
        const float m =
            is_inside ? inverse_lerp_clamped(distance, 0.0f, inner) : 1 - inverse_lerp_clamped(distance, inner, outer);
        const float v = 10 * (1 - inverse_lerp_clamped(distance, 0.0f, outer));
        const float push = (1 - m * m) * (is_inside ? 1 : -1) * (2 * v / (v * v + 1));
        wind += outwards * (strength * push * g * 200) + around * (strength * m * 200);
        updraft = strength * m * g * 100;
    }

    const mm_vec3 result = {wind.x, updraft, wind.y};
    const float speed = vec3_length(result);
    return speed > fastest_wind ? result * (fastest_wind / speed) : result;
}

void c_weather_tornado::serialize(mm_archive& archive)
{
    archive.serialize("base_pos", base_pos);
    archive.serialize("top_pos", top_pos);
    archive.serialize("base_radius_inner", base_radius_inner);
    archive.serialize("base_radius_outer", base_radius_outer);
    archive.serialize("is_active", is_active);
    archive.serialize("active_factor", active_factor);
    archive.serialize("lifespan", lifespan);
    archive.serialize("intensity", intensity);
    clamp(active_factor, 0.0f, 1.0f);
    clamp(intensity, 0.0f, 1.0f);
}
