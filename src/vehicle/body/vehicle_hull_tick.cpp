// What the sea and the air do to a hull in one tick.
#include "foundation/values.h"
#include "physics/commands.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "vehicle/body/vehicle_hull.h"
#include "vehicle/body/voxel_face_table.h"
#include "vehicle/body/voxel_grid.h"

static constexpr float water_density = 1000; // kg/m3
static constexpr float air_density = 1.225f;

// From 0 for light bodies to 1 for heavy ones.
static float heaviness(float mass)
{
    return clamped((mass - 2000) / 23000, 0.0f, 1.0f);
}

// Masses are given in a unit of their own: water carries, and weighs, this much less.
float c_vehicle_hull::water_divisor() const
{
    return 10 + 10 * heaviness(mass);
}

static mm_vec3 rotate(const mm_vec3 (&rotation)[3], const mm_vec3& v)
{
    return rotation[0] * v.x + rotation[1] * v.y + rotation[2] * v.z;
}

// ---- logic thread, before the task ----

void c_vehicle_hull::set_tick_inputs(const c_vehicle_hull_inputs& tick_inputs, const c_scene_ocean& ocean,
                                     const mm_physics_scene_object& object)
{
    inputs = tick_inputs;
    mass = object.mass;
    gravity = object.gravity;
    physics_position = object.transform.columns[3].xyz;
    linear_velocity = object.linear_velocity;
    angular_velocity = object.angular_velocity;
    is_active = g_is_server && !inputs.is_static && !volume_tree.nodes.empty();
    has_been_sampled = true;
    force = {};
    torque = {};

    if (inputs.is_hosted)
        ocean_grid.make_flat(inputs.host_water_level);
    else if (is_active)
        ocean_grid.build(ocean, aabb_transform(inputs.world_transform, bounds));

    if (!compartments.empty())
        inverse_transform = mat4d_inverse(inputs.world_transform);
    for (const std::unique_ptr<c_vehicle_compartment>& room : compartments)
    {
        const mm_aabb box = {vec3d_init_from_vec3(voxel_to_position(room->voxel_min)),
                             vec3d_init_from_vec3(voxel_to_position(room->voxel_max))};
        const mm_aabb world_box = aabb_transform(inputs.world_transform, box);
        room->world_min_height = static_cast<float>(world_box.min.y);
        room->world_max_height = static_cast<float>(world_box.max.y);
        if (!(room->fill > 0))
            continue;
        // The water outside carries the room's whole volume, whatever is in it.
        const float volume = room->fill * room->capacity / 100;
        const mm_vec3d position = inputs.world_transform * vec3d_init_from_vec3(room->centroid) - physics_position;
        const mm_vec3 weight = {0, -2 * gravity * water_density * volume / water_divisor(), 0};
        force += weight;
        torque += vec3_cross(vec3_init_from_vec3d(position), weight);
    }
}

// ---- the task ----

// Adds up the forces on the faces of one body.
struct c_vehicle_hull::force_sampler
{
    force_sampler(const c_vehicle_hull& hull) : hull(hull)
    {
        for (uint32_t i = 0; i < 3; ++i)
            rotation[i] = vec3_init_from_vec3d(hull.inputs.world_transform.columns[i].xyz);
        for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
            normals[kind] = rotate(rotation, voxel_face_kind_unit_normal(kind));
        mass_drag = 1 + 4 * heaviness(hull.mass);
        length = static_cast<float>(hull.bounds.max.z - hull.bounds.min.z);
        has_air_drag = vec3_length_squared(hull.linear_velocity - hull.inputs.wind) >= calm_speed * calm_speed;
    }

    /// `wet` is the share of the node that lies under water.
    void add_node(const c_hull_tree_node& node, float wet, const c_ocean_sample& surface)
    {
        if (!(wet > 0) && !has_air_drag)
            return;
        for (uint32_t i = node.first_face; i < node.first_face + node.face_count; ++i)
        {
            const c_hull_tree_face& face = hull.face_tree.faces[i];
            const mm_vec3 arm = rotate(rotation, face.center - hull.inputs.center_of_mass);
            const mm_vec3 velocity = hull.linear_velocity + vec3_cross(hull.angular_velocity, arm);
            if (wet > 0)
                add(arm, water_force(normals[face.kind], arm, face.area, velocity, wet, surface));
            if (wet < 1 && has_air_drag)
                add(arm, air_force(normals[face.kind], face.area, velocity - hull.inputs.wind));
        }
    }

    void add(const mm_vec3& arm, const mm_vec3& pushed)
    {
        force += vec3d_init_from_vec3(pushed);
        torque += vec3d_cross(vec3d_init_from_vec3(arm), vec3d_init_from_vec3(pushed));
    }

    mm_vec3d force;
    mm_vec3d torque;

private:
    static constexpr float calm_speed = 15; // m/s, below which air is not felt
    static constexpr float air_viscosity_factor = 55248.62f;
    static constexpr float water_viscosity_factor = 1000000;

    // A plate along the flow. Both factors are density / viscosity.
    static float friction(float reynolds_number, float density, float area, float speed)
    {
        return (20 / (reynolds_number + 10) + 1.5f) * 0.00075f * density * area * speed * speed;
    }

    mm_vec3 water_force(const mm_vec3& normal, const mm_vec3& arm, float area, const mm_vec3& velocity, float wet,
                        const c_ocean_sample& surface) const
    {
        mm_vec3 current = surface.velocity * 0.5f;
        if (current.y < 0)
            current.y *= 0.3f;
        const mm_vec3 relative = velocity - current;
        const float speed = vec3_length(relative);
        if (!(speed > 0))
            return {};
        const float head_on = vec3_dot(relative, normal) / speed;
        mm_vec3 result =
            relative *
            (-mass_drag / speed * friction(length * speed * water_viscosity_factor, water_density, area * 0.5f, speed));
        if (head_on <= 0)
        {
            result += normal * (std::pow(-head_on, 0.3f) * (5 * speed + 12) * speed * area);
        }
        else
        {
            result -= normal * (head_on * head_on * std::sqrt(head_on) * (17 * speed + 15) * speed * area);
            if (wet < 1)
                result += slam_force(normal, arm, area, relative, surface);
        }
        // Never more than half of what would stop the body within the tick.
        const float limit = hull.mass * speed * 0.5f / 60;
        const float strength = vec3_length(result);
        return strength > limit ? result * (limit / strength) : result;
    }

    // A face that falls onto the surface.
    mm_vec3 slam_force(const mm_vec3& normal, const mm_vec3& arm, float area, const mm_vec3& relative,
                       const c_ocean_sample& surface) const
    {
        const float flatness = -vec3_dot(surface.normal, normal);
        const float impact = -vec3_dot(surface.normal, relative);
        const float height = static_cast<float>(hull.physics_position.y) + arm.y;
        if (!(flatness > 0 && impact > 0 && surface.normal.y * (surface.height - height) < impact))
            return {};
        const float strength = std::min(impact, 5.0f) / 5;
        return surface.normal * (flatness * strength * strength * hull.mass * (2 * area / hull.outer_area) * 100);
    }

    mm_vec3 air_force(const mm_vec3& normal, float area, const mm_vec3& relative) const
    {
        const float speed = vec3_length(relative);
        if (speed <= calm_speed)
            return {};
        const float excess = speed - calm_speed;
        const float head_on = vec3_dot(relative, normal) / speed;
        const float steepness = std::abs(head_on);
        const float fast = 1 + 8 * std::max(0.0f, speed - 50);
        const float drag =
            friction(length * excess * air_viscosity_factor, air_density, area * 0.25f, excess) * 0.2f * fast;
        const float pressure = head_on > 0 ? std::pow(steepness, 0.6f) * (0.1f * excess + 0.05f) * excess
                                           : std::pow(steepness, 0.4f) * (0.05f * excess + 0.025f) * excess;
        const float lift = 0.25f * (1 - steepness) * clamped(normal.y, 0.0f, 1.0f) * std::min(excess * excess, 2500.0f);
        return normal * ((lift - pressure) * area) - relative * (drag / speed);
    }

    const c_vehicle_hull& hull;
    mm_vec3 rotation[3];
    mm_vec3 normals[voxel_face_kind_count]; // in the world
    float mass_drag;
    float length;
    bool has_air_drag;
};

// visit(node, share under water, surface) for each node that isn't cut by the surface or is one of the smallest.
template <class function>
static void walk_hull_tree(const c_hull_tree& tree, const c_ocean_sample_grid& grid, const mm_mat4d& transform,
                           function visit)
{
    constexpr float certain_depth = 100; // however the surface is shaped between the samples
    c_ocean_sample surface;
    for (uint32_t i = 0; i < tree.nodes.size();)
    {
        const c_hull_tree_node& node = tree.nodes[i];
        const mm_vec3d center = transform * vec3d_init_from_vec3(node.center);
        const float height = static_cast<float>(center.y);
        const float half = node.half_size;
        if (grid.min_height - certain_depth > height + half)
            visit(node, 1, c_ocean_sample());
        else if (height - half > grid.max_height)
            visit(node, 0, c_ocean_sample());
        else
        {
            grid.sample(center.x, center.z, surface);
            const float wet = (surface.height - height + half) / (2 * half);
            if (!node.is_leaf(i) && wet > 0 && wet < 1)
            {
                ++i;
                continue;
            }
            visit(node, clamped(wet, 0.0f, 1.0f), surface);
        }
        i = node.next;
    }
}

void c_vehicle_hull::sample_water()
{
    if (!is_active)
    {
        linear_damping = 0.4f;
        return;
    }
    double volume = 0;
    mm_vec3d weighted_center;
    walk_hull_tree(volume_tree, ocean_grid, inputs.world_transform,
                   [&](const c_hull_tree_node& node, float wet, const c_ocean_sample&)
                   {
                       const double wet_volume = double(node.volume) * wet;
                       volume += wet_volume;
                       weighted_center += vec3d_init_from_vec3(node.center) * wet_volume;
                   });

    force_sampler sampler(*this);
    if (volume > 0)
    {
        const mm_vec3d center = inputs.world_transform * (weighted_center / volume);
        const float lift = static_cast<float>(gravity * water_density * volume / water_divisor());
        sampler.add(vec3_init_from_vec3d(center - physics_position), {0, lift, 0});
    }
    walk_hull_tree(face_tree, ocean_grid, inputs.world_transform,
                   [&](const c_hull_tree_node& node, float wet, const c_ocean_sample& surface)
                   { sampler.add_node(node, wet, surface); });
    force += vec3_init_from_vec3d(sampler.force);
    torque += vec3_init_from_vec3d(sampler.torque);

    const float wet_share = total_volume > 0.01f ? static_cast<float>(volume / total_volume) : 0;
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
    physics.set_damping(std::max(0.1f, linear_damping), std::max({0.1f, 0.1f * angular_damping, speed_damping}),
                        &object);
    physics.post(mm_physics_scene::event_set_impulse_threshold{&object, force, impulse_memory, {}});
    physics.set_torque(&object, torque);
}

bool c_vehicle_hull::get_water_level_at(const mm_vec3d& point, float& level, uint32_t& compartment) const
{
    if (!has_been_sampled || compartments.empty())
        return false;
    const mm_vec3d center = inputs.world_transform * ((bounds.min + bounds.max) / 2);
    if (vec3d_distance_squared(center, point) > vec3d_distance_squared(bounds.min, bounds.max))
        return false;
    const uint32_t index = find_compartment(position_to_voxel(inverse_transform * point));
    if (index == no_compartment)
        return false;
    const c_vehicle_compartment& room = *compartments[index];
    compartment = index;
    level = room.fill < 0.001f ? room.world_min_height - 10 : room.get_water_level();
    return true;
}
