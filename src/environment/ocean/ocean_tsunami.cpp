#include "environment/ocean/ocean_tsunami.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"

#include <array>

static constexpr float magnitude_step = 1.0f / 1800; // Reaches full strength in 30 s.
static constexpr uint32_t shape_count = 512;

// Tabulates the profile of a forward-leaning wave: for d from -pi to pi, the solution e of e - 0.8 sin(e) = d.
static std::array<float, shape_count> make_wave_shape()
{
    std::array<float, shape_count> shape;
    for (uint32_t i = 0; i < shape_count; ++i)
    {
        const float d = static_cast<float>(i) * (2 * pi / shape_count) - pi;
        float e = d;
        for (float error; std::abs(error = d - (e - 0.8f * std::sin(e))) > 1e-5f;)
            e += error * 0.2f;
        shape[i] = e;
    }
    return shape;
}

static mm_vec2 rotate(const mm_vec2& v, float angle)
{
    const float c = std::cos(angle), s = std::sin(angle);
    return {v.x * c - v.y * s, v.x * s + v.y * c};
}

void c_ocean_tsunami::update(uint32_t tick, float sea_floor_height)
{
    const float depth_limit = sea_floor_height * -0.009f; // shallow water holds a weaker whirlpool
    const float last_magnitude = magnitude;
    drift = {};
    switch (state)
    {
    case e_tsunami_state::rising:
        magnitude = min(scale, magnitude + magnitude_step);
        if (magnitude == scale || (type == e_tsunami_type::whirlpool && depth_limit - magnitude < 0.001f))
            state = e_tsunami_state::holding;
        break;
    case e_tsunami_state::holding:
        if (lifetime > 0)
            --lifetime;
        else
            state = e_tsunami_state::fading;
        break;
    default:
        magnitude = max(0.0f, magnitude - magnitude_step);
    }
    if (type == e_tsunami_type::whirlpool && state != e_tsunami_state::fading && lifetime > 0)
    {
        // The sea floor has steps. A funnel that followed them at once would bury what floats in it.
        const float target = min(state == e_tsunami_state::rising ? magnitude : scale, depth_limit);
        magnitude = max(0.0f, last_magnitude + clamped(target - last_magnitude, -magnitude_step, magnitude_step));
        const double angle = tick * 0.0005;
        const mm_vec2 step = {static_cast<float>(-0.05 * std::sin(angle)), static_cast<float>(0.05 * std::cos(angle))};
        origin += step;
        drift = step * ticks_per_second;
    }
    growth = (magnitude - last_magnitude) * ticks_per_second;
}

void c_ocean_tsunami::serialize(mm_archive& archive)
{
    archive.serialize("tsunami_origin", origin);
    archive.serialize("tsunami_magnitude", magnitude);
    archive.serialize("tsunami_scale", scale, 1.0f);
    archive.serialize("tsunami_offset", offset);
    archive.serialize("tsunami_lifetime", lifetime);
    archive.serialize("tsunami_state", state, e_tsunami_state::fading);
    archive.serialize("tsunami_base_time", base_time);
    archive.serialize("tsunami_type", type);
    clamp(magnitude, 0.0f, 1.0f);
    clamp(scale, 0.0f, 1.0f);
}

c_ocean_tsunami_sample::c_ocean_tsunami_sample(const c_ocean_tsunami& tsunami, uint32_t ocean_time,
                                               const mm_vec3d& position)
{
    const float magnitude = tsunami.magnitude;
    if (!(magnitude > 0))
        return;
    const mm_vec2 from_origin = {static_cast<float>(position.x - tsunami.origin.x),
                                 static_cast<float>(position.z - tsunami.origin.y)};
    const float distance = std::sqrt(vec2_length_squared(from_origin));
    const mm_vec2 outwards = distance > 0 ? from_origin / distance : mm_vec2{1, 0};

    if (tsunami.type == e_tsunami_type::tsunami)
    {
        constexpr float crest_speed = 20; // m/s, outwards
        constexpr float max_speed = 12;   // of the water; more of it would carry floating things along with the crest
        const float seconds = static_cast<float>(ocean_time - tsunami.base_time) / ticks_per_second;
        const float phase = 0.01f * (distance - crest_speed * seconds);
        if (!(std::abs(phase) < pi - 0.1f))
            return;
        static const std::array<float, shape_count> shape = make_wave_shape();
        const float at = (phase + pi) * (shape_count / (2 * pi));
        const uint32_t i = static_cast<uint32_t>(at);
        const float lean = lerp(shape[i], shape[(i + 1) % shape_count], at - static_cast<float>(i));
        const float speed = min(12 * magnitude * (1 + std::cos(lean)), max_speed);
        const float crest = 1 / (phase * phase + 1);
        const float slope = -2 * phase * crest * crest * magnitude;
        height = (crest - 0.1f) * 100 * magnitude;
        velocity = {speed * outwards.x, (crest - 0.1f) * 100 * tsunami.growth + slope * (speed - crest_speed),
                    speed * outwards.y};
    }
    else
    {
        const float near = 0.01f * distance;
        const float far = 0.5f * near;
        if (!(far < pi))
            return;
        // The waves are rotated around the center: sampled at their source position and displaced to the rotated one.
        const float swirl = (std::cos(far) + 1) * 0.5f * magnitude * 500 / (distance + 50);
        lookup_offset = rotate(from_origin, -swirl) - from_origin;
        displacement = rotate(from_origin, swirl) - from_origin;

        constexpr float core_radius = 20; // m; slower towards the center, where the currents from all sides meet
        const float funnel = 0.33f / (near * near + 0.33f) - 0.033f;
        const float speed =
            50 * magnitude * (std::sin(1 / (far * far + 0.35f)) - 0.1f) * min(distance / core_radius, 1.0f);
        const mm_vec3 inwards = vec3_normalized({-outwards.x, -funnel, -outwards.y});
        velocity = mm_vec3{inwards.x - outwards.y, 0, inwards.z + outwards.x} * speed;
        if (near < pi)
        {
            const float slope = 0.66f * near / ((near * near + 0.33f) * (near * near + 0.33f)) * magnitude;
            const mm_vec2 relative = vec3_get_xz(velocity) - tsunami.drift;
            height = -funnel * 100 * magnitude;
            velocity.y = slope * (relative.x * outwards.x + relative.y * outwards.y) - funnel * 100 * tsunami.growth;
        }
    }
    velocity *= static_cast<float>(clamped((position.y - (height - 100)) / 100, 0.0, 1.0));
}
