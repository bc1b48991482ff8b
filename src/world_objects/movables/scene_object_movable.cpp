#include "world_objects/movables/scene_object_movable.h"

#include <btBulletDynamicsCommon.h>

#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "environment/particles/particle_groups.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "render/base/resources/owned_resource.h"
#include "vehicle/body/hull/vehicle_hull.h"

c_scene_object_movable::c_scene_object_movable(const c_movable_resources* resources, mm_physics_scene& physics,
                                               const mm_mat4d& placement, uint32_t object_id,
                                               e_movable_type movable_type, float scale, uint32_t segments)
    : c_scene_object(placement),
      segment_count(movable_type == e_movable_type::drill_rod ? segments : 1),
      base_scale(scale),
      physics_user{.kind = e_physics_user::movable, .id = object_id, .object_id = object_id, .owner = this}
{
    set_type(movable_type);
    create_physics(physics);
    if (resources)
        mesh = std::make_unique<c_owned_mesh>(resources->files, resources->manager, movable_type_mesh(type));
}

c_scene_object_movable::~c_scene_object_movable() = default;

void c_scene_object_movable::set_type(e_movable_type new_type)
{
    type = new_type;
    size = movable_type_size(type) * base_scale;
    mass = movable_type_mass(type) * base_scale * base_scale * base_scale;
    if (type == e_movable_type::drill_rod)
    {
        size.z *= static_cast<float>(segment_count);
        mass *= static_cast<float>(segment_count);
    }
}

void c_scene_object_movable::set_type_and_reload(e_movable_type new_type, const c_movable_resources& resources)
{
    set_type(new_type);
    is_body_outdated = true;
    mesh = std::make_unique<c_owned_mesh>(resources.files, resources.manager, movable_type_mesh(type));
}

void c_scene_object_movable::set_size(const mm_vec3& new_size)
{
    size = new_size * base_scale;
    is_body_outdated = true;
}

// ---- The body ----

static float get_least_extent(const mm_vec3& size)
{
    return min(size.x, min(size.y, size.z));
}

static constexpr int32_t movable_group = collision::moving | collision::loose;

void c_scene_object_movable::create_physics(mm_physics_scene& physics)
{
    constexpr int32_t small_flare_mask = ~(collision::loose | collision::strikable);
    constexpr int32_t axis_z = 3;
    constexpr float min_width = 0.2f; // smaller boxes sink into the ground
    constexpr float thin = 0.25f;     // Objects thinner than this need continuous collision detection.

    built_size = size;
    has_cylinder = type == e_movable_type::drill_rod;
    if (has_cylinder)
    {
        const bool is_driven = !g_is_server; // On a client, a rod is kinematic and follows the server.
        body = physics.create_cylinder(get_position(), size.z, min(size.x, size.y) / 2, mass,
                                       is_driven ? movable_group | collision::driven : movable_group,
                                       collision::everything, is_driven, axis_z);
        if (is_driven)
            physics.set_transform_kinematic(body, transform);
    }
    else
    {
        const int32_t mask = type == e_movable_type::small_flare ? small_flare_mask : collision::everything;
        const mm_vec3 half_size = {max(size.x, min_width) / 2, max(size.y, min_width) / 2, max(size.z, min_width) / 2};
        body = physics.create_box(get_position(), half_size, mass, movable_group, mask, false, false);
    }
    physics.set_transform(body, transform);
    body->owner = &physics_user;
    if (get_least_extent(size) < thin)
        physics.set_ccd(body, vec3_length(size) + 0.1f);
}

void c_scene_object_movable::resize_body(mm_physics_scene& physics)
{
    constexpr float least_extent = 0.01f;
    physics.wait_for_step();
    if (!body->body) // The physics world hasn't created it yet.
        return;
    is_body_outdated = false;
    const auto get_factor = [&](uint32_t axis) { return max(size[axis], least_extent) / built_size[axis]; };
    body->body->getCollisionShape()->setLocalScaling({get_factor(0), get_factor(1), get_factor(2)});
    physics.set_collision_masks(body, body->group, body->mask); // Drops the contacts of the old shape.
    physics.set_mass(mass, body);                               // The inertia depends on the shape.
    physics.set_activate(body);
}

void c_scene_object_movable::release_physics(mm_physics_scene& physics)
{
    detach(physics);
    if (has_cylinder)
        physics.destroy_cylinder(static_cast<mm_physics_scene_object_cylinder*>(body));
    else
        physics.destroy_box(static_cast<mm_physics_scene_object_box*>(body));
    body = nullptr;
}

void c_scene_object_movable::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    c_scene_object::set_position(physics, position);
    physics.set_transform(body, transform);
    physics.set_activate(body); // A sleeping body would hang in the air.
}

void c_scene_object_movable::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    c_scene_object::set_rotation(physics, rotation);
    physics.set_transform(body, transform);
}

void c_scene_object_movable::attach(mm_physics_scene& physics, mm_physics_scene_object& holder)
{
    // Match the holder's velocity. Speed gained while waiting for the holder would jolt both bodies.
    const mm_vec3 lever = vec3_init_from_vec3d(get_position() - holder.transform.columns[3].xyz);
    physics.set_linear_velocity(body, holder.get_point_velocity(lever));
    physics.set_angular_velocity(body, holder.angular_velocity);
    attachment = physics.create_constraint_fixed(&holder, body, mat4d_inverse(holder.transform) * transform, {}, true);
}

void c_scene_object_movable::detach(mm_physics_scene& physics)
{
    if (!attachment)
        return;
    physics.destroy_constraint_fixed(std::exchange(attachment, nullptr));
    physics.set_activate(body);
}

void c_scene_object_movable::set_paused(mm_physics_scene& physics, bool paused)
{
    if (std::exchange(is_body_paused, paused) == paused)
        return;
    physics.set_collision_masks(body, movable_group, paused ? collision::nothing : collision::everything);
    if (!paused)
        physics.set_activate(body);
}

// ---- Water ----

void c_scene_object_movable::start_following_snapshots(mm_physics_scene& physics)
{
    constexpr uint32_t longest_pause = 60; // ticks between two snapshots at a distance of 550 m
    if (type != e_movable_type::drill_rod && snapshot_ticks == 0)
    {
        physics.set_collision_flags(body, body->get_collision_flags() | physics_flag_driven);
        physics.set_transform_kinematic(body, body->transform);
    }
    snapshot_ticks = longest_pause;
}

void c_scene_object_movable::count_down_snapshots(mm_physics_scene& physics)
{
    if (snapshot_ticks == 0 || --snapshot_ticks > 0 || g_is_server || type == e_movable_type::drill_rod)
        return;
    motion.reset();
    physics.set_collision_flags(body, body->get_collision_flags() & ~physics_flag_driven);
}

// What falls fast can pass through the ground within one step.
void c_scene_object_movable::stop_at_ground(mm_physics_scene& physics, const mm_vec3d& last_position)
{
    constexpr float least_fall = 0.05f, longest_step = 5; // meters; more is a teleport

    const mm_vec3 step = vec3_init_from_vec3d(get_position() - last_position);
    mm_vec3d point;
    mm_physics_scene_object* ground = nullptr;
    if (attachment || has_cylinder || step.y > -least_fall || vec3_length(step) > longest_step ||
        !physics.raycast_closest({last_position, get_position()}, point, ground, collision::moving, collision::fixed))
        return;
    set_position(physics, point + mm_vec3d{0, vec3_length(size) / 2, 0});
    physics.set_linear_velocity(body, {});
}

void c_scene_object_movable::update_in_water(mm_physics_scene& physics, c_particle_group_list& splashes,
                                             const c_scene_ocean& ocean,
                                             const mm_ring_queue<const c_vehicle_hull*>& hulls)
{
    constexpr float drag_share = 0.2f; // Fraction of the relative velocity lost per tick.
    constexpr float lift = 0.3f;       // Upward m/s gained per tick.
    constexpr float least_drag_squared = 0.00001f;
    constexpr float splashing_speed = 2;
    constexpr uint32_t ticks_between_splashes = 30;

    if (is_body_paused)
    {
        transform = body->transform;
        if (!body->is_asleep) // the server's states wake it
            physics.put_to_sleep(body);
        return;
    }
    count_down_snapshots(physics);
    if (is_body_outdated)
        resize_body(physics);
    const mm_vec3d last_position = get_position();
    transform = body->transform;
    stop_at_ground(physics, last_position);
    const c_water_at_point water = get_water_at(get_position(), ocean, hulls);
    const float depth = static_cast<float>(water.level - get_position().y);
    const float submersion = clamped(0.5f + depth / get_least_extent(size), 0.0f, 1.0f);

    const mm_vec3 current = water.velocity - body->linear_velocity;
    // A bomb that sticks to something doesn't brake it: a torpedo would hardly move.
    const mm_vec3 drag = attachment ? mm_vec3() : current * (submersion * mass * drag_share);
    const mm_vec3 buoyancy = {0, mass * lift * submersion * movable_type_buoyancy(type), 0};
    // Leave objects at rest in still water asleep, unless their lift exceeds their weight.
    if (vec3_length_squared(drag) > least_drag_squared || buoyancy.y * ticks_per_second > mass * body->gravity)
        physics.set_impulse(body, (drag + buoyancy) * ticks_per_second, {}, true);
    if (submersion > 0 && current.y > splashing_speed && dry_ticks > ticks_between_splashes)
        splashes.create_particle_group(get_position(), current.y - splashing_speed);
    physics.set_damping(0, submersion * 0.8f + 0.05f, body);
    dry_ticks = submersion > 0 ? 0 : dry_ticks + 1;
}

// ---- Picking and grabbing ----

bool c_scene_object_movable::raycast_box(mm_ring_queue<c_movable_hit>& hits, const mm_ray_dir& ray)
{
    constexpr double reach = 10000;
    const mm_vec3d half = vec3d_init_from_vec3(size / 2);
    mm_ray_hit hit;
    if (!ray_hit_oriented_box({transform, {-half, half}},
                              {ray.origin, ray.origin + vec3d_init_from_vec3(ray.direction) * reach}, hit))
        return false;
    hits.push_back({this, hit});
    return true;
}

static constexpr float rod_grip = 0.25f; // meters, at each end

bool drill_rod_can_grab_at(const c_scene_object_movable& movable, float along)
{
    return movable.type != e_movable_type::drill_rod || std::abs(along) > movable.size.z / 2 - rod_grip;
}

mm_vec3 drill_rod_grab_offset(const c_scene_object_movable& movable, float along)
{
    const float end = movable.size.z / 2;
    if (movable.type != e_movable_type::drill_rod || std::abs(along) < end - rod_grip)
        return {};
    return {0, 0, std::copysign(end - rod_grip / 2, along)};
}
