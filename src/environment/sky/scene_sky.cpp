#include "environment/sky/scene_sky.h"

#include "foundation/math/random.h"
#include "platform/role.h"

void c_scene_sky::initialise(const mm_vec3& first, const mm_vec3& second, uint32_t& random_state)
{
    mat4d_set_scale_uniform(dome_transform, 20000);
    first_color = first;
    second_color = second;
    if (!g_is_dedicated_server)
        build_stars(random_state);
}

// Draws a random direction that avoids a gap around each pole.
static mm_vec3 draw_star_direction(uint32_t& random_state)
{
    static constexpr float north_gap_squared = 0.24f * 0.24f;
    static constexpr float south_gap_squared = 0.32f * 0.32f;
    for (;;)
    {
        mm_vec3 direction;
        direction.z = random_lcg_range_f32(random_state, -1, 1);
        direction.x = random_lcg_range_f32(random_state, -1, 1);
        direction.y = random_lcg_range_f32(random_state, -1, 1);
        const float length = vec3_length(direction);
        direction = length > 0 ? direction / length : mm_vec3{0, 0, 1};
        if (vec3_length_squared(direction - mm_vec3{0, 0, 1}) >= north_gap_squared &&
            vec3_length_squared(direction - mm_vec3{0, 0, -1}) >= south_gap_squared)
            return direction;
    }
}

void c_scene_sky::build_stars(uint32_t& random_state)
{
    stars.resize(star_count * 4);
    for (uint32_t i = 0; i < stars.size(); i += 4)
    {
        const uint8_t tag = static_cast<uint8_t>(random_lcg_next(random_state));
        const float light = random_lcg_range_f32(random_state, 0.5f, 1);
        const float brightness = light * light;
        const mm_vec3 direction = draw_star_direction(random_state);
        mm_mat3 rotation;
        mat3_rotation_z_to_direction(rotation, direction.x, direction.y, direction.z);

        const float half = 20 * brightness;
        const mm_vec3 corners[4] = {{-half, -half, star_distance},
                                    {-half, half, star_distance},
                                    {half, half, star_distance},
                                    {half, -half, star_distance}};
        for (uint32_t corner = 0; corner < 4; ++corner)
            stars[i + corner] = {rotation * corners[corner], {tag, static_cast<uint8_t>(brightness * 255), 0, 0}};
    }
}

mm_vec3 gamma_to_linear(float r, float g, float b)
{
    return {std::pow(r, 2.2f), std::pow(g, 2.2f), std::pow(b, 2.2f)};
}
