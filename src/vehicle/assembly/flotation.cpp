#include "vehicle/assembly/flotation.h"

#include "foundation/math/geometry.h"
#include "foundation/math/transforms.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/hull/hull_forces.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{
// In m above a calm sea. Waves reach propellers that are lower, so that these boats do start.
constexpr float min_dry_height = 0.2f;

struct floating_body
{
    c_scene_vehicle_body* body;
    mm_mat4d transform;    // to the vehicle's frame
    float carried_density; // kg per cubic meter under water
};

struct water_propeller
{
    mm_vec3d position; // in the vehicle's frame
    const c_scene_vehicle_body* body;
};

struct floating_group
{
    std::vector<floating_body> bodies;
    std::vector<water_propeller> propellers;
    float mass = 0;
    mm_vec3d center_of_mass;      // in the vehicle's frame
    bool has_other_drive = false; // such as wheels or an air screw
};

// Returns whether the part moves a vehicle that has no propeller in the water.
bool is_other_drive(c_scene_vehicle_component_dynamic_base& part)
{
    return part.as_force_emitter() || part.as_jet_engine() || part.as_solid_rocket() ||
           dynamic_cast<const c_scene_vehicle_component_wheel_base*>(&part);
}

floating_group find_heaviest_group(c_scene_vehicle& design)
{
    design.compute_body_groups();
    design.balance_body_masses();
    std::vector<floating_group> groups(design.body_group_count);
    for (uint32_t i = 0; i < design.bodies.size(); ++i)
    {
        c_scene_vehicle_body& body = *design.bodies[i];
        floating_group& group = groups[design.body_group_index[i]];
        const mm_mat4d transform = mat4d_init_from_mat4(body.local_transform);
        // A balanced body has another gravity, which its buoyancy shares.
        group.bodies.push_back(
            {&body, transform, body.gravity / 10 * water_density / get_water_divisor(body.physics_mass)});
        float fixed_mass = 0;
        const mm_vec3d center = transform * vec3d_init_from_vec3(body.compute_centre_of_mass(fixed_mass));
        group.center_of_mass += center * fixed_mass;
        group.mass += fixed_mass;
        for (c_scene_vehicle_component_dynamic_base* const component : body.dynamic_components)
        {
            const float moving_mass = component->get_moving_mass();
            const mm_vec3d position = transform * vec3d_init_from_vec3(voxel_to_position(component->voxel_position));
            group.center_of_mass += position * moving_mass;
            group.mass += moving_mass;
            if (component->as_force_emitter() &&
                component->definition->flags & c_scene_vehicle_component_force_emitter::flag_water)
                group.propellers.push_back({position, &body});
            else
                group.has_other_drive |= is_other_drive(*component);
        }
    }
    if (groups.empty())
        return {};
    floating_group& heaviest = *std::ranges::max_element(groups, {}, &floating_group::mass);
    if (heaviest.mass > 0)
        heaviest.center_of_mass = heaviest.center_of_mass / heaviest.mass;
    return std::move(heaviest);
}

// Returns the mass of what fills the compartment tanks when the design spawns, and adds it to the group. With
// `is_flooded`, each compartment with a fluid port is full, as the ballast tanks of a submarine can be.
float add_tank_contents(floating_group& group, bool is_flooded = false)
{
    float added = 0;
    for (const floating_body& floating : group.bodies)
    {
        const c_vehicle_hull& hull = floating.body->simulation;
        std::vector<float> fills(hull.compartments.size());
        for (c_scene_vehicle_component_dynamic_base* const component : floating.body->dynamic_components)
        {
            const c_scene_vehicle_component_water* const port = component->as_water();
            const uint32_t index = port ? port->find_compartment(hull) : hull.no_compartment;
            if (index >= fills.size())
                continue;
            if (is_flooded)
                fills[index] = 1;
            else if (port->get_kind() == e_water_kind::compartment_tank && is_liquid(port->fluid_type))
                fills[index] += port->fill_fraction * (1 - fills[index]); // as each port fills what is left
        }
        for (size_t i = 0; i < fills.size(); ++i)
        {
            const c_vehicle_compartment& tank = *hull.compartments[i];
            const float mass = contents_heaviness * fills[i] * tank.capacity / 100 * floating.carried_density;
            if (!(mass > 0))
                continue;
            const mm_vec3d center = floating.transform * vec3d_init_from_vec3(tank.centroid);
            group.mass += mass;
            group.center_of_mass += (center - group.center_of_mass) * (mass / group.mass);
            added += mass;
        }
    }
    return added;
}

// The water's lift on a group that is turned about its center of mass, which is at the origin.
struct lift
{
    float carried_mass = 0;
    mm_vec3d center;
    float level = 0; // the water's height
};

lift get_lift(const floating_group& group, const mm_mat4d& turn, const c_ocean_sample_grid& water)
{
    lift sum;
    for (const floating_body& floating : group.bodies)
    {
        const mm_mat4d transform = turn * make_translation(-group.center_of_mass) * floating.transform;
        walk_hull_tree(floating.body->simulation.volume_tree, water, transform,
                       [&](const c_hull_tree_node& node, float wet, const c_ocean_sample&)
                       {
                           const float mass = node.volume * wet * floating.carried_density;
                           sum.carried_mass += mass;
                           sum.center += transform * vec3d_init_from_vec3(node.centroid) * mass;
                       });
    }
    if (sum.carried_mass > 0)
        sum.center = sum.center / sum.carried_mass;
    return sum;
}

// Returns the lift at the level where the group floats.
lift get_lift_afloat(const floating_group& group, const mm_mat4d& turn)
{
    float low = -130, high = 130; // no part can be further away
    lift found;
    c_ocean_sample_grid water;
    for (uint32_t step = 0; step < 15; ++step)
    {
        const float level = (low + high) / 2;
        water.make_flat(level, {});
        found = get_lift(group, turn, water);
        found.level = level;
        (found.carried_mass < group.mass ? low : high) = level;
    }
    return found;
}

mm_mat4d make_turn(const mm_vec3d& axis, double angle)
{
    mm_mat4d turn;
    mat4d_set_rotation_axis_angle(turn, axis, angle);
    return turn;
}

// Turns the group to where the water would turn it. A boat is much stiffer along its length than across, so each of its
// axes has a step of its own, which shrinks when the torque about the axis changes sides.
mm_mat4d find_resting_turn(const floating_group& group, mm_mat4d turn)
{
    constexpr double max_step = 0.15, min_step = 0.01; // radians
    mm_vec3d steps = {max_step, max_step, max_step}, last_torque;
    for (uint32_t i = 0; i < 80 && std::max({steps.x, steps.y, steps.z}) > min_step; ++i)
    {
        const mm_vec3d arm = get_lift_afloat(group, turn).center;
        if (std::hypot(arm.x, arm.z) < 0.002)
            break;
        mm_vec3d rotation;
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            const double torque = vec3d_dot(turn.columns[axis].xyz, {-arm.z, 0, arm.x});
            const bool is_back = torque * std::exchange(last_torque[axis], torque) < 0;
            steps[axis] = std::min(steps[axis] * (is_back ? 0.5 : 1.2), max_step);
            rotation[axis] = std::copysign(steps[axis], torque);
        }
        const double angle = vec3d_length(rotation);
        turn = turn * make_turn(rotation / angle, angle);
    }
    return turn;
}

// Returns how the group lies some seconds after it was released level above the sea, as on a workbench. The fall can
// push a low deck under water, where nothing rights it. The group moves as one rigid body.
mm_mat4d simulate_launch(const floating_group& group)
{
    constexpr double release_height = 1; // of the design's origin, in m
    constexpr double gravity = 10, seconds = 6, time_step = 1.0 / ticks_per_second;
    mm_vec3d min = group.center_of_mass, max = min;
    for (const floating_body& floating : group.bodies)
    {
        for (const c_hull_tree_node& node : floating.body->simulation.volume_tree.nodes)
        {
            const mm_vec3d center = vec3d_init_from_vec3(node.center), half = vec3d_init_from_vec3(node.half_extents);
            const mm_aabb box = aabb_transform(floating.transform, {center - half, center + half});
            for (uint32_t axis = 0; axis < 3; ++axis)
            {
                min[axis] = std::min(min[axis], box.min[axis]);
                max[axis] = std::max(max[axis], box.max[axis]);
            }
        }
    }
    const mm_vec3d half_size = (max - min) * 0.5;
    const mm_vec3d squares = {half_size.x * half_size.x, half_size.y * half_size.y, half_size.z * half_size.z};
    const mm_vec3d inertia =
        mm_vec3d{squares.y + squares.z, squares.x + squares.z, squares.x + squares.y} * (group.mass / 3.0);

    mm_mat4d turn = make_turn({0, 1, 0}, 0);
    double height = group.center_of_mass.y + release_height;
    mm_vec3d velocity, angular_velocity;
    c_ocean_sample_grid water;
    for (double time = 0; time < seconds; time += time_step)
    {
        c_hull_motion motion = {.linear_velocity = vec3_init_from_vec3d(velocity),
                                .angular_velocity = vec3_init_from_vec3d(angular_velocity),
                                .length = static_cast<float>(half_size.z * 2)};
        mm_vec3d force = {0, -gravity * group.mass, 0}, torque;
        water.make_flat(static_cast<float>(-height), {});
        for (const floating_body& floating : group.bodies)
        {
            const c_vehicle_hull& hull = floating.body->simulation;
            const mm_mat4d transform = turn * make_translation(-group.center_of_mass) * floating.transform;
            motion.mass = floating.body->physics_mass;
            motion.outer_area = hull.get_outer_area();
            motion.center_of_mass = vec3_init_from_vec3d(mat4d_inverse(floating.transform) * group.center_of_mass);
            c_hull_forces drag(motion, transform, nullptr);
            walk_hull_tree(hull.face_tree, water, transform,
                           [&](const c_hull_tree_node& node, float wet, const c_ocean_sample& surface)
                           { drag.add_faces(hull.face_tree.faces_of(node), wet, surface); });
            drag.add_drag(vec3_init_from_vec3d(half_size));
            force += drag.force;
            torque += drag.torque;
        }
        const auto advance = [&]
        {
            const double speed = vec3d_length(angular_velocity);
            return speed > 0 ? make_turn(angular_velocity / speed, speed * time_step) * turn : turn;
        };
        water.make_flat(static_cast<float>(-height - velocity.y * time_step), {});
        const lift lifted = get_lift(group, advance(), water);
        force.y += gravity * lifted.carried_mass;
        torque += vec3d_cross(lifted.center, {0, gravity * lifted.carried_mass, 0});
        velocity += force * (time_step / group.mass);
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            const mm_vec3d& direction = turn.columns[axis].xyz;
            angular_velocity += direction * (vec3d_dot(torque, direction) / inertia[axis] * time_step);
        }
        height += velocity.y * time_step;
        turn = advance();
    }
    return turn;
}

struct rest
{
    c_flotation::e_posture posture;
    mm_mat4d turn;
};

rest find_rest(const floating_group& group)
{
    using enum c_flotation::e_posture;
    const auto get_posture = [](const mm_mat4d& turn)
    {
        constexpr double steep = 0.6, level = 0.8; // sine and cosine of 37 degrees, at which most decks are under water
        const double bow = turn.columns[2].xyz.y;
        return bow > steep ? on_stern : bow < -steep ? on_bow : turn.columns[1].xyz.y < level ? capsized : upright;
    };
    mm_mat4d turn = find_resting_turn(group, make_turn({0.9, 0, 0.4}, 0.05));
    if (get_posture(turn) == upright)
        turn = find_resting_turn(group, simulate_launch(group));
    return {get_posture(turn), turn};
}

// Returns how far the lowest propeller is above the water, in m.
float get_propeller_height(const floating_group& group, const mm_mat4d& turn)
{
    double lowest = std::numeric_limits<double>::max();
    for (const water_propeller& propeller : group.propellers)
        lowest = std::min(lowest, (turn * (propeller.position - group.center_of_mass)).y);
    return static_cast<float>(lowest) - get_lift_afloat(group, turn).level;
}

// Returns whether the group can lower its propellers into the water, with a joint or by flooding a ballast tank.
bool can_lower_propellers(const floating_group& group, const mm_mat4d& turn)
{
    const c_scene_vehicle_body* const hull =
        std::ranges::max_element(group.bodies, {}, [](const floating_body& each) { return each.body->physics_mass; })
            ->body;
    if (std::ranges::any_of(group.propellers, [&](const water_propeller& each) { return each.body != hull; }))
        return true;
    floating_group flooded = group;
    return add_tank_contents(flooded, /*is_flooded*/ true) > 0 && get_propeller_height(flooded, turn) < 0;
}

// At speed, a rudder heels its boat. With a shorter righting arm than this, boats rolled over, or nearly so, with
// engines that suit their length.
bool rolls_over_in_turns(const floating_group& group)
{
    constexpr double heel = 20 * pi_f64 / 180, min_righting_arm = 0.07; // in m
    const auto get_arm = [&](double angle) { return get_lift_afloat(group, make_turn({0, 0, 1}, angle)).center.x; };
    return std::min(get_arm(-heel), -get_arm(heel)) < min_righting_arm;
}

} // namespace

std::optional<c_flotation> predict_flotation(c_scene_vehicle& design, bool is_launched)
{
    floating_group group = find_heaviest_group(design);
    if (!(group.mass > 0) || (group.propellers.empty() && !is_launched))
        return std::nullopt;
    c_flotation result = {.has_propeller = !group.propellers.empty()};
    for (const floating_body& floating : group.bodies)
    {
        floating.body->build_hull(design.vehicle_id);
        result.carried_mass += floating.body->simulation.get_interior_volume() * floating.carried_density;
    }
    const floating_group empty_group = group;
    result.tank_mass = add_tank_contents(group);
    result.mass = group.mass;
    if (result.sinks())
        return result;
    const rest at_rest = find_rest(group);
    result.posture = at_rest.posture;
    result.is_tilted_by_tanks = result.tank_mass > 0 && result.posture != c_flotation::e_posture::upright &&
                                find_rest(empty_group).posture == c_flotation::e_posture::upright;
    if (!result.has_propeller || result.posture != c_flotation::e_posture::upright)
        return result;
    result.rolls_over_in_turns = rolls_over_in_turns(group);
    if (const float height = get_propeller_height(group, at_rest.turn);
        height > min_dry_height && !group.has_other_drive && !can_lower_propellers(empty_group, at_rest.turn))
        result.propeller_height = height;
    return result;
}
