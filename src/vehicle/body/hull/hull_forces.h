// The forces of water and air on the faces of one hull.
#pragma once

#include <span>

#include "foundation/math/values.h"
#include "vehicle/body/hull/hull_tree.h"
#include "vehicle/body/hull/ocean_sample_grid.h"
#include "vehicle/body/voxels/voxel_face_table.h"

struct c_spray_sources;

inline constexpr float water_density = 1000; // kg/m3
inline constexpr float contents_heaviness =
    2; // weight of the liquid in a compartment, relative to the lift of its volume

// Returns 0 for bodies up to 2,000 kg, rising linearly to 1 at 25,000 kg.
constexpr float hull_heaviness(float mass)
{
    return clamped((mass - 2000) / 23000, 0.0f, 1.0f);
}

// Returns the factor by which buoyancy and water weight are reduced, because component masses are unrealistically low.
constexpr float get_water_divisor(float body_mass)
{
    return 10 + 10 * hull_heaviness(body_mass);
}

// The motion of a hull relative to water and air.
struct c_hull_motion
{
    float mass = 0;
    mm_vec3 linear_velocity; // m/s
    mm_vec3 angular_velocity;
    mm_vec3 wind;
    mm_vec3 center_of_mass; // body space
    mm_vec3d position;      // world position of the center of mass
    float length = 0;       // hull length, meters
    float outer_area = 0;
};

class c_hull_forces
{
public:
    // Spray sources are appended to `spray_sources` unless it is null.
    c_hull_forces(const c_hull_motion& motion, const mm_mat4d& world_transform, c_spray_sources* spray_sources);

    // Adds the drag and the spray sources of the faces. `wet` is the submerged fraction, 0 to 1.
    void add_faces(std::span<const c_hull_tree_face> faces, float wet, const c_ocean_sample& surface);
    // Adds only their spray sources.
    void add_spray_sources(std::span<const c_hull_tree_face> faces, float wet, const c_ocean_sample& surface) const;
    // Adds a force that acts at an offset from the center of mass.
    void add(const mm_vec3& offset, const mm_vec3& pushed);
    // Adds the sum of the water's drag on all faces so far. It is limited, because it acts unchanged for a whole tick
    // and would otherwise throw a light body back.
    void add_drag(const mm_vec3& half_extents);

    mm_vec3d force;
    mm_vec3d torque;

private:
    mm_vec3 rotate(const mm_vec3& v) const { return rotation[0] * v.x + rotation[1] * v.y + rotation[2] * v.z; }
    void add_water_drag(const mm_vec3& normal, const mm_vec3& offset, float area, const mm_vec3& velocity, float wet,
                        const c_ocean_sample& surface);
    float get_slam(const mm_vec3& normal, const mm_vec3& offset, const mm_vec3& relative,
                   const c_ocean_sample& surface) const;
    mm_vec3 get_velocity_at(const mm_vec3& offset) const // inline, for speed
    {
        return motion.linear_velocity + vec3_cross(motion.angular_velocity, offset);
    }
    void add_spray_sources(const mm_vec3& normal, const mm_vec3& offset, const mm_vec3& velocity,
                           const c_ocean_sample& surface) const;
    mm_vec3 air_force(const mm_vec3& normal, float area, const mm_vec3& relative) const;

    struct c_water_drag
    {
        mm_vec3d force;
        mm_vec3d torque;
        double power = 0; // negative, because it takes energy from the motion through the water
    };

    c_water_drag drag;
    c_hull_motion motion;
    c_spray_sources* spray_sources;
    mm_vec3 rotation[3];
    mm_vec3 normals[voxel_face_kind_count]; // world space
    float mass_drag;
    bool has_air_drag;
};

// Returns how much of each of the body's axes is vertical. Its product with a box's half extents is half the height of
// the box as it lies in the world.
inline mm_vec3 get_hull_steepness(const mm_mat4d& transform)
{
    const auto get_rise = [&](uint32_t axis) { return static_cast<float>(std::abs(transform.columns[axis].xyz.y)); };
    return {get_rise(0), get_rise(1), get_rise(2)};
}

// Calls visit(node, submerged fraction, surface) for every leaf and for every node that the surface doesn't cut.
template <class function>
void walk_hull_tree(const c_hull_tree& tree, const c_ocean_sample_grid& grid, const mm_mat4d& transform, function visit)
{
    constexpr float certain_depth = 100; // deep enough to be submerged whatever the waves do between samples
    const mm_vec3 steepness = get_hull_steepness(transform);
    c_ocean_sample surface;
    for (uint32_t i = 0; i < tree.nodes.size();)
    {
        const c_hull_tree_node& node = tree.nodes[i];
        const mm_vec3d center = transform * vec3d_init_from_vec3(node.center);
        const float height = static_cast<float>(center.y);
        const float half = vec3_dot(steepness, node.half_extents);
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
