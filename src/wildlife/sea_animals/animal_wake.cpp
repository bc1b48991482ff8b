#include "wildlife/sea_animals/animal_wake.h"

#include "foundation/math/random.h"
#include "physics/physics_scene_object.h"
#include "wildlife/wildlife_math.h"

c_animal_wake::c_animal_wake(float scale)
{
    wake.configure(scale * 25, 512);
}

float c_animal_wake::add_waterline(const mm_physics_scene_object_capsule& capsule, float submerged_share)
{
    const float width = 1 - 2 * std::abs(submerged_share - 0.5f); // greatest when half submerged
    float total_sinking = 0;
    for (uint32_t i = truncate_to_u32(width * 16); i > 0; --i)
    {
        const float angle = random_range_f32(0, 2 * pi);
        const mm_vec3d point = capsule.transform * (mm_vec3d{0, (capsule.radius + capsule.height / 2) * std::cos(angle),
                                                             capsule.radius * std::sin(angle)} *
                                                    width);
        const float sinking =
            -capsule.get_point_velocity(get_offset(mat4d_get_translation(capsule.transform), point)).y;
        points.push_back(point);
        if (sinking > 1)
            sinking_points.push_back(point);
        total_sinking += max(sinking, 0.0f);
    }
    return total_sinking;
}

void c_animal_wake::update(float spray_strength)
{
    wake.update_animal(points);
    bubbles.update_animal_spray(spray_strength, sinking_points);
    points.clear();
    sinking_points.clear();
}
