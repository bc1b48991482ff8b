#include "wildlife/fish/fish.h"

#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "environment/particles/particle_groups.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/fish/fish_species.h"
#include "wildlife/wildlife_math.h"

float c_fish::get_length() const
{
    return fish_species_table[species].length * scale;
}

void c_fish::serialize(mm_archive& archive)
{
    archive.serialize("fish_type", species);
    archive.serialize("fish_state", state);
    archive.serialize("transform", transform);
    archive.serialize("uid", uid);
    archive.serialize("scare_timer", scare_timer);
    archive.serialize("jump_timer", jump_timer);
    archive.serialize("out_of_water_timer", out_of_water_timer);
    archive.serialize("scale", scale);
    archive.serialize("turn_factor", turn_factor);
    archive.serialize("door_stuck", door_stuck);
    archive.serialize("target_heading", target_heading);
    archive.serialize("flee_heading", flee_heading);
    archive.serialize("despawn_ticks", despawn_ticks);
}

void c_fish::create_body(mm_physics_scene& physics)
{
    constexpr float mass = 10;
    // The values may come from a file or from a request.
    clamp(scale, min_scale, max_scale);
    transform = make_rigid_transform(transform);
    mat4d_get_translation(transform) = limit_position(get_position());

    body = physics.create_capsule(get_position(), max(0.2f, 0.25f * get_length()), get_length(), mass,
                                  collision::moving | collision::loose, collision::everything, /*driven*/ !g_is_server,
                                  /*keep_awake*/ false, /*axis*/ 2);
    physics.set_transform(body, transform);
    if (!g_is_server)
        physics.set_transform_kinematic(body, transform);
    user_record = {.kind = e_physics_user::fish, .id = uid, .owner = this};
    body->owner = &user_record;
    set_state(state, /*force*/ true);
    animation_rate = c_math_blend_value<float>(120, state == e_fish_state::dead ? 0.0f : 1.0f, /*ease_mode*/ 3);
    animation_phase = random_range_f32(0, 2 * pi);
}

void c_fish::destroy_body(mm_physics_scene& physics)
{
    if (body)
        physics.destroy_capsule(std::exchange(body, nullptr));
}

void c_fish::set_state(e_fish_state new_state, bool force)
{
    if (new_state == state && !force)
        return;
    state = new_state;
    if (state == e_fish_state::fleeing)
        scare_timer = flee_ticks;
    speed_factor = state == e_fish_state::dead ? 0 : state == e_fish_state::swimming ? 1 : 2;
    animation_rate.set_target(state == e_fish_state::dead ? 0 : state == e_fish_state::stranded ? 0.5f : 1);
}

float c_fish::update_water_forces(c_scene& scene)
{
    // A living fish is held under the surface with its back up; a dead one floats belly up.
    const bool is_dead = state == e_fish_state::dead;
    const float probe_lift = is_dead ? 0 : 0.5f;
    c_water_at_point water;
    if (!find_compartment_water(get_position() + mm_vec3d{0, probe_lift, 0}, scene.local_vehicles->hulls, water))
        water.level = scene.ocean->get_surface_height_and_velocity(get_position(), water.velocity);
    const float height = static_cast<float>(get_position().y) - water.level;
    const float probe_submersion = get_submerged_share(height + probe_lift, 2 * get_length());
    const float own_submersion = get_submerged_share(height, 2 * get_length());

    const mm_vec3 flow = water.velocity - body->linear_velocity;
    const mm_vec3 drag = flow * (own_submersion * 2);
    if (g_is_server && vec3_length_squared(drag) > 0.00001f)
    {
        const float lift = 3 * probe_submersion * (height > -5 ? 0.45f : is_dead ? 0.8f : 0.6f);
        scene.physics->set_impulse(body, (drag + mm_vec3{0, lift, 0}) * ticks_per_second,
                                   get_axis(transform, 2) * (is_dead ? -0.1f : 0.1f), true);
    }
    if (probe_submersion > 0 && flow.y > 2 && ticks_out_of_water > 30)
        scene.particle_groups->create_particle_group(get_position(), flow.y - 2);
    scene.physics->set_damping(own_submersion * 0.5f + 0.05f, 0.8f, body);
    ticks_out_of_water = probe_submersion > 0 ? 0 : ticks_out_of_water + 1;
    return own_submersion;
}

void c_fish::flop(mm_physics_scene& physics)
{
    if (--jump_timer <= 0)
    {
        jump_timer = flop_ticks;
        mm_vec3d point;
        mm_physics_scene_object* ground = nullptr;
        if (physics.raycast_closest({get_position(), get_position() - mm_vec3d{0, 0.5, 0}}, point, ground))
        {
            const mm_vec3 lever = get_axis(transform, 1) * random_range_f32(-0.1f, 0.1f);
            const float z = random_range_f32(-500, 500), y = random_range_f32(2000, 4000);
            physics.set_impulse(body, {random_range_f32(-500, 500), y, z}, lever, true);
        }
    }
    if (--out_of_water_timer <= 0)
        set_state(e_fish_state::dead);
}

void c_fish::swim(mm_physics_scene& physics)
{
    if (state == e_fish_state::fleeing)
        target_heading = turn_level(target_heading, 0.025f * get_level_angle(target_heading, flee_heading));
    target_heading = get_level_direction(turn_level(target_heading, turn_factor + door_stuck));
    turn_factor *= 0.99f;
    door_stuck *= 0.98f;
    if (!g_is_server)
        return;
    // Pulling at the nose both drives the fish and turns it towards the heading.
    const mm_vec3 forward = get_axis(transform, 1);
    const float alignment = 1 - std::acos(clamped(vec3_dot(forward, target_heading), -1.0f, 1.0f)) / pi;
    physics.set_impulse(body, target_heading * (alignment * submersion * 250 * speed_factor * speed_factor),
                        forward * (get_length() / speed_factor), true);
}

void c_fish::update(c_scene& scene, const c_wildlife_disturbances& disturbances)
{
    constexpr c_wildlife_disturbance::shyness shyness = {.margin = 900, .still = 100, .movement_gain = 800};
    animation_rate.update();
    submersion = update_water_forces(scene);
    const bool is_in_water = submersion > 0;
    if (is_in_water)
        out_of_water_timer = survival_ticks;
    if (state == e_fish_state::dead)
        return;

    if (!is_in_water)
        set_state(e_fish_state::stranded);
    else if (const c_wildlife_disturbance* const scare = find_scare(disturbances, get_position(), shyness))
    {
        flee_heading = get_level_direction(get_offset(scare->position, get_position()));
        set_state(e_fish_state::fleeing);
    }
    else if (state == e_fish_state::stranded)
        set_state(e_fish_state::swimming);
    if (state == e_fish_state::fleeing && --scare_timer <= 0)
    {
        scare_timer = 0;
        set_state(e_fish_state::swimming);
    }

    if (state == e_fish_state::stranded)
        flop(*scene.physics);
    else
        swim(*scene.physics);
}

void c_fish::probe_walls(mm_physics_scene& physics)
{
    constexpr double reach = 4, spread = 0.2;
    const auto get_nearness = [&](double angle)
    {
        mm_vec3d point;
        mm_physics_scene_object* object = nullptr;
        const mm_ray ray = {get_position(), transform * (mm_vec3d{std::sin(angle), std::cos(angle), 0} * reach)};
        const bool is_hit = physics.raycast_closest(ray, point, object);
        return is_hit ? static_cast<float>(1 - vec3d_distance(point, ray.from) / reach) : 0.0f;
    };
    const float right = get_nearness(spread), left = get_nearness(-spread);
    if (right + left <= 0)
        return;
    turn_factor = right <= left ? -0.01f : 0.01f;
    door_stuck += clamped((right + left - 1.5f) * 2, 0.0f, 1.0f) * 0.01f;
}
