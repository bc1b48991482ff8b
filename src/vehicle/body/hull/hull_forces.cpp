#include "vehicle/body/hull/hull_forces.h"

#include "foundation/math/values.h"
#include "vehicle/body/effects/vehicle_spray.h"

static constexpr float air_density = 1.225f; // kg/m3
static constexpr float calm_speed = 15;      // m/s; slower air causes no drag
static constexpr float air_viscosity_factor = 55248.62f;
static constexpr float water_viscosity_factor = 1000000;

c_hull_forces::c_hull_forces(const c_hull_motion& motion, const mm_mat4d& world_transform,
                             c_spray_sources* spray_sources)
    : motion(motion),
      spray_sources(spray_sources),
      mass_drag(1 + 4 * hull_heaviness(motion.mass)),
      has_air_drag(vec3_length_squared(motion.linear_velocity - motion.wind) >= calm_speed * calm_speed)
{
    for (uint32_t i = 0; i < 3; ++i)
        rotation[i] = vec3_init_from_vec3d(world_transform.columns[i].xyz);
    for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
        normals[kind] = rotate(voxel_face_kind_unit_normal(kind));
}

void c_hull_forces::add(const mm_vec3& offset, const mm_vec3& pushed)
{
    force += vec3d_init_from_vec3(pushed);
    torque += vec3d_cross(vec3d_init_from_vec3(offset), vec3d_init_from_vec3(pushed));
}

void c_hull_forces::add_faces(std::span<const c_hull_tree_face> faces, float wet, const c_ocean_sample& surface)
{
    if (!(wet > 0) && !has_air_drag)
        return;
    for (const c_hull_tree_face& face : faces)
    {
        const mm_vec3 offset = rotate(face.center - motion.center_of_mass);
        const mm_vec3 velocity = get_velocity_at(offset);
        if (wet > 0)
            add_water_drag(normals[face.kind], offset, face.area, velocity, wet, surface);
        if (spray_sources && wet > 0 && wet < 1)
            add_spray_sources(normals[face.kind], offset, velocity, surface);
        if (wet < 1 && has_air_drag)
            add(offset, air_force(normals[face.kind], face.area, velocity - motion.wind));
    }
}

void c_hull_forces::add_spray_sources(std::span<const c_hull_tree_face> faces, float wet,
                                      const c_ocean_sample& surface) const
{
    if (!spray_sources || !(wet > 0 && wet < 1))
        return;
    for (const c_hull_tree_face& face : faces)
    {
        const mm_vec3 offset = rotate(face.center - motion.center_of_mass);
        add_spray_sources(normals[face.kind], offset, get_velocity_at(offset), surface);
    }
}

// Returns the skin friction of a flat plate parallel to the flow. The viscosity factors above are density / viscosity.
static float friction(float reynolds_number, float density, float area, float speed)
{
    return (20 / (reynolds_number + 10) + 1.5f) * 0.00075f * density * area * speed * speed;
}

// A floating body moves with the water of a wave. Drag towards water that moves less would hold it above a falling
// surface and throw it off a rising one.
static mm_vec3 through_water(const mm_vec3& velocity, const c_ocean_sample& surface)
{
    return velocity - surface.velocity;
}

void c_hull_forces::add_water_drag(const mm_vec3& normal, const mm_vec3& offset, float area, const mm_vec3& velocity,
                                   float wet, const c_ocean_sample& surface)
{
    const mm_vec3 relative = through_water(velocity, surface);
    const float speed = vec3_length(relative);
    if (!(speed > 0))
        return;
    const float head_on = vec3_dot(relative, normal) / speed;
    mm_vec3 result =
        relative * (-mass_drag / speed *
                    friction(motion.length * speed * water_viscosity_factor, water_density, area * 0.5f, speed));
    if (head_on <= 0)
    {
        result += normal * (std::pow(-head_on, 0.3f) * (5 * speed + 12) * speed * area);
    }
    else
    {
        result -= normal * (head_on * head_on * std::sqrt(head_on) * (17 * speed + 15) * speed * area);
        if (const float slam = wet < 1 ? get_slam(normal, offset, relative, surface) : 0; slam > 0)
        {
            const float flatness = -vec3_dot(surface.normal, normal);
            result += surface.normal * (flatness * slam * slam * motion.mass * (2 * area / motion.outer_area) * 100);
        }
    }
    drag.force += vec3d_init_from_vec3(result);
    drag.torque += vec3d_cross(vec3d_init_from_vec3(offset), vec3d_init_from_vec3(result));
    drag.power += vec3_dot(result, relative);
}

void c_hull_forces::add_drag(const mm_vec3& half_extents)
{
    // The change of velocity in one tick is drag / mass, and the inertia is that of a box, as Bullet computes it.
    const mm_vec3d squares = vec3d_init_from_vec3(half_extents * half_extents);
    const mm_vec3d inertia =
        mm_vec3d{squares.y + squares.z, squares.x + squares.z, squares.x + squares.y} * (motion.mass / 3.0);
    double response = vec3d_dot(drag.force, drag.force) / motion.mass;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const double component = vec3d_dot(drag.torque, vec3d_init_from_vec3(rotation[axis]));
        response += component * component / inertia[axis];
    }
    // `stopping` times this drag would take all the energy that it can within a tick. Half of that is the limit.
    const double stopping = -drag.power * ticks_per_second / response;
    const double share = response > 0 ? clamped(stopping / 2, 0.0, 1.0) : 0;
    force += drag.force * share;
    torque += drag.torque * share;
}

// Returns how hard a face hits the water surface, 0 to 1.
float c_hull_forces::get_slam(const mm_vec3& normal, const mm_vec3& offset, const mm_vec3& relative,
                              const c_ocean_sample& surface) const
{
    const float impact = -vec3_dot(surface.normal, relative);
    const float height = static_cast<float>(motion.position.y) + offset.y;
    const bool is_slam =
        vec3_dot(surface.normal, normal) < 0 && impact > 0 && surface.normal.y * (surface.height - height) < impact;
    return is_slam ? std::min(impact, 5.0f) / 5 : 0;
}

// Adds the spray sources of a face at the waterline.
void c_hull_forces::add_spray_sources(const mm_vec3& normal, const mm_vec3& offset, const mm_vec3& velocity,
                                      const c_ocean_sample& surface) const
{
    constexpr float tearing_speed = 5; // m/s
    constexpr float hard_slam = 0.5f;

    const mm_vec3 relative = through_water(velocity, surface);
    const mm_vec3d position = {motion.position.x + offset.x, surface.height, motion.position.z + offset.z};
    const c_spray_source source = {position, velocity, normal + surface.normal, vec3_length(relative)};
    spray_sources->spray.push_back(source);
    const float approach = vec3_dot(normal, relative);
    if (approach < -tearing_speed)
        spray_sources->splash.push_back(source);
    if (const float slam = get_slam(normal, offset, relative, surface); approach > 0 && slam > hard_slam)
        spray_sources->trail.push_back({position, velocity, surface.normal, slam});
}

mm_vec3 c_hull_forces::air_force(const mm_vec3& normal, float area, const mm_vec3& relative) const
{
    const float speed = vec3_length(relative);
    if (speed <= calm_speed)
        return {};
    const float excess = speed - calm_speed;
    const float head_on = vec3_dot(relative, normal) / speed;
    const float steepness = std::abs(head_on);
    const float fast = 1 + 8 * std::max(0.0f, speed - 50);
    // The force acts unchanged for a whole tick, in which a light part that spins fast turns over. It would be thrown
    // ever faster, so the force takes at most a tenth of the speed of the face's share of the body.
    const float most_drag = motion.mass * area / motion.outer_area * speed * ticks_per_second * 0.1f;
    const float drag =
        min(friction(motion.length * excess * air_viscosity_factor, air_density, area * 0.25f, excess) * 0.2f * fast,
            most_drag);
    const float pressure = head_on > 0 ? std::pow(steepness, 0.6f) * (0.1f * excess + 0.05f) * excess
                                       : std::pow(steepness, 0.4f) * (0.05f * excess + 0.025f) * excess;
    const float lift = 0.25f * (1 - steepness) * clamped(normal.y, 0.0f, 1.0f) * std::min(excess * excess, 2500.0f);
    return normal * ((lift - pressure) * area) - relative * (drag / speed);
}
