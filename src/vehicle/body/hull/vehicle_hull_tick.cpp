// Per-tick buoyancy and drag of a hull.
#include "foundation/math/values.h"
#include "physics/commands/commands.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/body/hull/hull_forces.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/voxels/voxel_grid.h"

float c_vehicle_hull::water_divisor() const
{
    return get_water_divisor(mass);
}

// ---- logic thread, before the task ----

void c_vehicle_hull::set_tick_inputs(const c_vehicle_hull_inputs& tick_inputs, const c_scene_ocean& ocean,
                                     const mm_physics_scene_object& object)
{
    const bool had_own_samples = inputs.is_hosted || inputs.is_burning;
    inputs = tick_inputs;
    mass = object.mass;
    gravity = object.gravity;
    physics_position = object.transform.columns[3].xyz;
    linear_velocity = object.linear_velocity;
    angular_velocity = object.angular_velocity;
    is_sampled = (g_is_server || inputs.is_drawn) && !inputs.is_static && !volume_tree.nodes.empty();
    has_forces = g_is_server && is_sampled;
    force = {};
    torque = {};

    ocean_to_sample = !inputs.is_hosted && (is_sampled || inputs.is_burning) ? &ocean : nullptr;
    if (inputs.is_hosted)
        ocean_grid.make_flat(inputs.host_water_level, inputs.host_water_velocity);
    else if (!ocean_to_sample && had_own_samples) // doors ask the ocean where there are no samples
        ocean_grid = c_ocean_sample_grid();

    if (!compartments.empty())
    {
        inverse_transform = mat4d_inverse(inputs.world_transform);
        interior_center = inputs.world_transform * ((bounds.min + bounds.max) / 2);
        interior_radius_squared = vec3d_distance_squared(bounds.min, bounds.max);
    }
    for (const std::unique_ptr<c_vehicle_compartment>& room : compartments)
    {
        const mm_aabb box = {vec3d_init_from_vec3(voxel_to_position(room->voxel_min)),
                             vec3d_init_from_vec3(voxel_to_position(room->voxel_max))};
        const mm_aabb world_box = aabb_transform(inputs.world_transform, box);
        room->world_min_height = static_cast<float>(world_box.min.y);
        room->world_max_height = static_cast<float>(world_box.max.y);
        if (!(room->fill > 0))
            continue;
        // Buoyancy counts the compartment's whole volume, so its contents have to be added as weight.
        const float volume = room->fill * room->capacity / 100;
        const mm_vec3d position = inputs.world_transform * vec3d_init_from_vec3(room->centroid) - physics_position;
        const mm_vec3 weight = {0, -contents_heaviness * gravity * water_density * volume / water_divisor(), 0};
        force += weight;
        torque += vec3_cross(vec3_init_from_vec3d(position), weight);
    }
}

// ---- the task ----

mm_mat4d c_vehicle_hull::get_transform_after_tick() const
{
    constexpr double tick_seconds = 1.0 / ticks_per_second;
    const mm_vec3d turn = vec3d_init_from_vec3(angular_velocity) * tick_seconds;
    mm_mat4d result = inputs.world_transform;
    for (uint32_t axis = 0; axis < 3; ++axis)
        result.columns[axis].xyz += vec3d_cross(turn, result.columns[axis].xyz);
    mm_vec3d& origin = result.columns[3].xyz;
    origin += vec3d_init_from_vec3(linear_velocity) * tick_seconds + vec3d_cross(turn, origin - physics_position);
    return result;
}

// Returns how far the water's pressure pushes a submerged part sideways, as a share of its lift. Buoyancy acts at right
// angles to the surface of a wave, whose pull on the center of mass it balances. A purely vertical lift would make a
// hull heel further than the wave and capsize.
static mm_vec2 get_pressure_slope(const c_ocean_sample& surface, double height)
{
    constexpr float calm_depth = 10;
    constexpr float steepest = 0.58f; // of 30 degrees, at which a wave breaks
    const float depth = surface.height - static_cast<float>(height);
    const float share = clamped(1 - depth / calm_depth, 0.0f, 1.0f) / std::max(surface.normal.y, 0.001f);
    const mm_vec2 slope = mm_vec2{surface.normal.x, surface.normal.z} * share;
    const float steepness = std::sqrt(vec2_length_squared(slope));
    return steepness > steepest ? slope * (steepest / steepness) : slope;
}

// Returns the force that keeps an idle hull in place. Most hulls have less drag ahead than astern, so the waves would
// push them ahead, by about two meters in a minute in sheltered water. The force is that of a soft spring from where
// the hull came to rest. It is too weak to stop an engine or a storm, and ends once the hull is under way. With a crew
// there is none, because it would take back every short push of the engine.
mm_vec2 c_vehicle_hull::update_rest_force()
{
    constexpr float mean_seconds = 8;
    constexpr float max_resting_speed = 0.15f; // m/s
    constexpr float stiffness = 0.05f;         // N/m for each kilogram
    constexpr float max_drift = 1;             // m; beyond it, the resting place moves along
    const mm_vec3 velocity = linear_velocity - inputs.host_water_velocity;
    const mm_vec2 horizontal = {velocity.x, velocity.z};
    mean_velocity += (horizontal - mean_velocity) * (1 / (mean_seconds * ticks_per_second));
    if (inputs.is_manned || vec2_length_squared(mean_velocity) > max_resting_speed * max_resting_speed)
    {
        drift = {};
        return {};
    }
    drift += horizontal * (1.0f / ticks_per_second);
    const float distance = std::sqrt(vec2_length_squared(drift));
    if (distance > max_drift)
        drift = drift * (max_drift / distance);
    return drift * (-stiffness * mass);
}

void c_vehicle_hull::sample_water(c_spray_sources* spray_sources)
{
    if (const c_scene_ocean* const ocean = std::exchange(ocean_to_sample, nullptr))
        ocean_grid.build(*ocean, aabb_transform(inputs.world_transform, bounds));
    if (!is_sampled)
    {
        linear_damping = 0.4f;
        return;
    }
    c_hull_forces forces({mass, linear_velocity, angular_velocity, inputs.wind, inputs.center_of_mass, physics_position,
                          static_cast<float>(bounds.max.z - bounds.min.z), outer_area},
                         inputs.world_transform, spray_sources);
    if (!has_forces)
    {
        walk_hull_tree(face_tree, ocean_grid, inputs.world_transform,
                       [&](const c_hull_tree_node& node, float wet, const c_ocean_sample& surface)
                       { forces.add_spray_sources(face_tree.faces_of(node), wet, surface); });
        return;
    }
    // The force acts for the whole tick. Taken from where the hull is at the start, it would be late and make the body
    // bob ever higher, so it is taken from where the hull will be at the end.
    const mm_mat4d end_transform = get_transform_after_tick();
    double volume = 0;
    mm_vec3d weighted_center;
    mm_vec2 weighted_slope;
    walk_hull_tree(volume_tree, ocean_grid, end_transform,
                   [&](const c_hull_tree_node& node, float wet, const c_ocean_sample& surface)
                   {
                       const double wet_volume = double(node.volume) * wet;
                       volume += wet_volume;
                       weighted_center += vec3d_init_from_vec3(node.centroid) * wet_volume;
                       weighted_slope +=
                           get_pressure_slope(surface, (end_transform * vec3d_init_from_vec3(node.center)).y) *
                           static_cast<float>(wet_volume);
                   });

    if (volume > 0)
    {
        const mm_vec3d center = end_transform * (weighted_center / volume);
        const float lift = static_cast<float>(gravity * water_density * volume / water_divisor());
        mm_vec2 push = weighted_slope * (lift / static_cast<float>(volume));
        // Waves push to and fro. What remains over several of them would carry a drifting boat away.
        constexpr float mean_seconds = 8;
        mean_push += (push - mean_push) * (1 / (mean_seconds * ticks_per_second));
        const float limit = 0.02f * lift, size = std::sqrt(vec2_length_squared(mean_push)); // in storms, let it drift
        push -= size > limit ? mean_push * (limit / size) : mean_push;
        push += update_rest_force();
        forces.add(vec3_init_from_vec3d(center - physics_position), {push.x, lift, push.y});
    }
    walk_hull_tree(face_tree, ocean_grid, inputs.world_transform,
                   [&](const c_hull_tree_node& node, float wet, const c_ocean_sample& surface)
                   { forces.add_faces(face_tree.faces_of(node), wet, surface); });
    forces.add_drag(vec3_init_from_vec3d((bounds.max - bounds.min) / 2));
    const mm_vec3 push = vec3_init_from_vec3d(forces.force);
    force += push - inputs.held_axis * vec3_dot(push, inputs.held_axis);
    torque += vec3_init_from_vec3d(forces.torque);

    const float wet_share = total_volume > 0.01f ? static_cast<float>(volume / total_volume) : 0;
    is_afloat = volume > 0;
    if (outer_area < reference_area)
        linear_damping = 0.2f + 0.4f * wet_share;
    angular_damping = 0.05f + 0.92f * wet_share;
    speed_damping = clamped((vec3_length(linear_velocity) - 50) / 100, 0.0f, 0.9f);
}

// ---- logic thread, after the task ----

void c_vehicle_hull::post_forces(mm_physics_scene& physics, mm_physics_scene_object& object)
{
    if (!g_is_server || inputs.is_static)
        return;
    const float damping = std::max(0.1f, linear_damping); // the share of its speed that the body loses in a second
    physics.set_damping(damping, std::max({0.1f, 0.1f * angular_damping, speed_damping}), &object);
    if (inputs.is_hosted && is_afloat) // or it would fall behind the vehicle that it floats in
        force += inputs.host_water_velocity * (-std::log1p(-damping) * mass);
    physics.post(mm_physics_scene::event_set_impulse_threshold{&object, force, impulse_memory, {}});
    physics.set_torque(&object, torque);
    // Bullet puts slow bodies to sleep, which would stop a floating one above or below its waterline.
    constexpr float rest_speed = 0.02f;
    if (is_afloat &&
        vec3_length_squared(linear_velocity) + vec3_length_squared(angular_velocity) > rest_speed * rest_speed)
        physics.set_activate(&object);
}

bool c_vehicle_hull::get_water_level_at(const mm_vec3d& point, float& level, uint32_t& compartment) const
{
    if (!(vec3d_distance_squared(interior_center, point) <= interior_radius_squared))
        return false;
    const uint32_t index = find_compartment(position_to_voxel(inverse_transform * point));
    if (index == no_compartment)
        return false;
    const c_vehicle_compartment& room = *compartments[index];
    compartment = index;
    level = room.is_dry() ? room.world_min_height - 10 : room.get_water_level();
    return true;
}

mm_vec3 c_vehicle_hull::get_velocity_at(const mm_vec3d& point) const
{
    return linear_velocity + vec3_cross(angular_velocity, vec3_init_from_vec3d(point - physics_position));
}
