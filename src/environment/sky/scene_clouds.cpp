#include "environment/sky/scene_clouds.h"

#include "environment/weather/scene_weather.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"

#include "foundation/math/values.h"

static constexpr float growing = 0.1f; // Fraction of its life in which a cloud grows, and in which it shrinks.
static constexpr float shrinking = 0.9f;

// Wraps an angle that is at most one turn out of range into [-pi, pi].
static float wrap_angle(float angle)
{
    return angle > pi ? angle - 2 * pi : angle < -pi ? angle + 2 * pi : angle;
}

float c_scene_clouds::draw(float min, float max)
{
    return random_lcg_range_f32(random_state, min, max);
}

void c_scene_clouds::initialise(uint32_t seed)
{
    random_state = seed;
    wind = {1, 1};
    clouds.clear();
    while (clouds.size() < wanted_count)
    {
        c_scene_cloud& cloud = clouds.emplace_back();
        place_cloud(cloud);
        cloud.age = 0.8f * draw(0, 1) * cloud.life_span;
        cloud.current_scale = cloud.target_scale;
    }
}

void c_scene_clouds::place_cloud(c_scene_cloud& cloud)
{
    cloud.mesh_index = static_cast<uint32_t>(random_lcg_next(random_state)) % mesh_count;
    cloud.position.z = centre.z + draw(-field_radius, field_radius);
    cloud.position.y = draw(lowest, highest);
    cloud.position.x = centre.x + draw(-field_radius, field_radius);

    const float height = static_cast<float>(cloud.position.y) / 100;
    const float smallest = std::pow(height, 1.8f), largest = std::pow(min(height, 8.0f), 2.4f);
    for (uint32_t axis = 0; axis < 3; ++axis)
        cloud.target_scale[axis] = draw(smallest, largest);
    cloud.life_span = draw(smallest, largest) * 1000;

    cloud.heading = std::atan(wind.y / wind.x) + (wind.x < 0 ? pi : 0);
    if (!std::isfinite(cloud.heading)) // Zero wind.
        cloud.heading = 0;
    cloud.tilt = draw(-1, 1) * 0.1f * pi;
    cloud.spin_angle = draw(0, 2 * pi);
    cloud.spin_speed = draw(-0.001f, 0.001f);
    cloud.age = 0;
    cloud.current_scale = {};
    update_transform(cloud);
    cloud.previous_transform = cloud.transform;
}

void c_scene_clouds::update_transform(c_scene_cloud& cloud) const
{
    mm_mat3 heading, spin;
    mat3_set_rotation_y(heading, cloud.heading);
    mat3_set_rotation_z(spin, cloud.spin_angle);
    mm_mat3 rotation = heading * spin;
    for (uint32_t axis = 0; axis < 3; ++axis)
        rotation.columns[axis] *= cloud.current_scale[axis];
    cloud.previous_transform = cloud.transform;
    mat4d_set_rotation(cloud.transform, rotation);
    mat4d_get_translation(cloud.transform) = cloud.position;
}

void c_scene_clouds::update(uint32_t time_step, const c_scene_weather& weather, const mm_vec3d& viewer_position)
{
    centre = viewer_position;
    const uint32_t wanted = min(wanted_count, most_clouds);
    while (clouds.size() < wanted)
        place_cloud(clouds.emplace_back());

    const float step = static_cast<float>(time_step);
    for (uint32_t i = 0; i < clouds.size();)
    {
        c_scene_cloud& cloud = clouds[i];
        if (i > wanted)
        {
            // This cloud is surplus. If it is still growing, skip to the point of its shrinking phase with the same
            // size.
            const float growth = cloud.age / (growing * cloud.life_span);
            if (growth < 1)
                cloud.age = (shrinking + (1 - growth) * growing) * cloud.life_span;
            if (cloud.age > shrinking * cloud.life_span)
                cloud.age += step;
            else
                cloud.age = min(cloud.age + static_cast<float>((wanted - i) % 10) * step, cloud.life_span);
        }
        else
            cloud.age += step;

        move_cloud(cloud, step, weather);
        if (std::hypot(cloud.position.x - centre.x, cloud.position.z - centre.z) > field_radius)
            cloud.age = max(cloud.age, shrinking * cloud.life_span);
        if (cloud.age > cloud.life_span)
            clouds.remove_at(i);
        else
            ++i;
    }
}

void c_scene_clouds::move_cloud(c_scene_cloud& cloud, float time_step, const c_scene_weather& weather)
{
    float drift_x = draw(0.1f, 0.5f) * wind.x;
    float drift_z = draw(0.1f, 0.5f) * wind.y;
    for (const c_weather_tornado& tornado : weather.tornadoes)
    {
        mm_vec2 outwards = {static_cast<float>(cloud.position.x - tornado.top_pos.x),
                            static_cast<float>(cloud.position.z - tornado.top_pos.z)};
        const float distance = std::sqrt(vec2_length_squared(outwards));
        if (!(distance > 0))
            continue;
        outwards /= distance;
        const float nearness = min(1.0f, 10 / distance);
        const float out = nearness * nearness * tornado.intensity, round = 50 * nearness * tornado.intensity;
        const mm_vec2 push = {outwards.x * out - outwards.y * round, outwards.y * out + outwards.x * round};
        drift_x += push.x;
        drift_z += push.y;
        const float error = wrap_angle(std::atan2(push.x, push.y) - cloud.heading);
        cloud.heading = wrap_angle(cloud.heading + error * std::sqrt(vec2_length_squared(push)) * nearness * 0.1f);
    }
    cloud.position.x += drift_x * time_step;
    cloud.position.z += drift_z * time_step;

    const float life = cloud.age / cloud.life_span;
    if (life < growing)
        cloud.current_scale = cloud.target_scale * (10 * life);
    else if (life > shrinking)
        cloud.current_scale = cloud.target_scale * (10 * (1 - life));
    else
    {
        for (uint32_t axis = 0; axis < 3; ++axis)
            cloud.current_scale[axis] += draw(-0.01f, 0.01f);
    }
    cloud.spin_angle += cloud.spin_speed;
    update_transform(cloud);
}
