// The per-tick update of a sea animal: obstacle probes, thrust, turning and buoyancy.
#include "characters/character.h"
#include "environment/ocean/water_query.h"
#include "environment/particles/particle_manager.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/sea_animals/animal_wake.h"
#include "wildlife/wildlife_math.h"

// One ray per tick sweeps a 4 x 4 grid ahead; the last ten results are kept.
void c_scene_object_animal::cast_probe(mm_physics_scene& physics, uint32_t tick, const axes& frame)
{
    constexpr uint32_t kept_probes = 10;
    const mm_vec2 cell = mm_vec2{static_cast<float>(tick % 4) - 1.5f, static_cast<float>(tick % 16 / 4) - 1.5f} *
                         (hunts_vehicles() ? 0.1f : 0.5f);
    const mm_vec3d start =
        get_position() + vec3d_init_from_vec3(frame.forward * ((is_kraken() ? 1.5f : 2.75f) * get_size()));
    const mm_vec3 reach = (frame.forward + frame.up * cell.y + frame.side * cell.x) * (10 * get_size());
    const mm_ray ray = {start, start + vec3d_init_from_vec3(reach)};
    mm_vec3d point;
    mm_physics_scene_object* object = nullptr;
    const bool is_hit = physics.raycast_closest(ray, point, object);
    // Vehicles and objects are prey, not obstacles.
    const c_physics_user_record* const hit_owner = object ? object->owner : nullptr;
    probes.push_back({cell, is_hit && !(hit_owner && (hit_owner->id != 0 || hit_owner->object_id != 0)), ray});
    if (probes.size() > kept_probes)
        probes.pop_front();
}

mm_vec3 c_scene_object_animal::choose_direction(const axes& frame, float& blocked_share) const
{
    float left = 0, right = 0, pitch = 0, hits = 0;
    for (const probe& sample : probes)
    {
        if (!sample.is_hit)
            continue;
        (sample.cell.x < 0 ? left : right) += 0.1f;
        pitch += sample.cell.y > 0 ? 0.1f : -0.1f;
        ++hits;
    }
    blocked_share = hits / static_cast<float>(max(probes.size(), 1u));
    if (hits == 0)
        return target_forward;

    // Facing a wall, the two sides would cancel out, so commit to one.
    const float yaw = (blocked_share <= 0.5f ? left - right : right > left ? -right : left) * pi / 4;
    pitch *= pi / 4;
    mm_vec3 direction =
        (frame.forward * std::cos(pitch) - frame.up * std::sin(pitch)) * std::cos(yaw) + frame.side * std::sin(yaw);
    if (get_position().y > -5) // don't leap out of the water
        direction = vec3_normalized({direction.x, min(direction.y, 0.1f), direction.z});
    return direction;
}

void c_scene_object_animal::apply_thrust(mm_physics_scene& physics, const axes& frame, float blocked_share)
{
    const float strength = submersion * scale * get_size();
    if (is_kraken())
    {
        // Its jet points where it wants to go, because its tentacles make it too slow to turn by thrust along its axis.
        const float nearness =
            min(static_cast<float>(vec3d_distance(get_position(), target_location)) / get_size() / 5, 1.0f);
        const float thrust = state == e_animal_state::bite ? 16000 * nearness : (ragdoll.stroke + 0.9f) * 10000;
        physics.set_impulse_clamped(&get_steering_capsule(),
                                    steer_direction * (thrust * strength) - ragdoll.stroke_reaction,
                                    frame.forward * (5 * scale), true, 40, get_mass());
        return;
    }
    const bool is_charging = kind == e_animal_descriptor_type::shark && blocked_share < 0.5f &&
                             (state == e_animal_state::lunge || state == e_animal_state::bite);
    float thrust = (is_charging ? 12000.0f : 4000.0f) * (is_megalodon() ? 3 : 1);
    if (is_charging) // at full thrust it would orbit a prey that is inside its turning circle
        thrust *= max(inverse_lerp_clamped(vec3_dot(steer_direction, frame.forward), 0.7f, 1.0f), 0.1f);
    physics.set_impulse_clamped(body, frame.forward * (thrust * strength), {}, true, 20, get_mass());
}

float c_scene_object_animal::apply_turning(mm_physics_scene& physics, const axes& frame)
{
    const bool is_behind = vec3_dot(steer_direction, frame.forward) < 0;
    const auto get_input = [&](const mm_vec3& axis)
    {
        const float share = vec3_dot(steer_direction, axis);
        return is_behind ? (share > 0 ? 0.5f : -0.5f) : clamped(share, -0.5f, 0.5f);
    };
    const auto apply_couple = [&](const mm_vec3& force, const mm_vec3& axis)
    {
        for (const float sign : {1.0f, -1.0f})
            physics.set_impulse_clamped(&get_steering_capsule(), force * (sign * scale * get_size()),
                                        axis * (sign * 2 * get_size()), true, 20, get_mass());
    };
    const bool is_large = hunts_vehicles();
    const float yaw = get_input(frame.side);
    const float roll = (frame.side.y > 0 ? 1.0f : -1.0f) * (1 - frame.up.y) / 2;
    apply_couple(frame.side * (yaw * (is_large ? 7500 : 5000)), frame.forward);
    apply_couple(frame.up * (get_input(frame.up) * (is_large ? 3000 : 1000)), frame.forward);
    apply_couple(frame.side * (roll * (is_large ? 300 : 200)), frame.up);
    return yaw;
}

void c_scene_object_animal::hold_prey(c_scene& scene, const axes& frame)
{
    constexpr uint32_t shark_blood = 7; // particle definition
    if (hunts_vehicles())
    {
        const float pull = (is_kraken() ? 500.0f : 75.0f) * get_size() * ticks_per_second;
        scene.physics->set_impulse(&get_steering_capsule(), {0, -pull, 0}, {}, true);
    }
    else if (wake && scene.particles->is_blood_shown)
    {
        scene.particles->renew_emitter(blood_emitter, shark_blood);
        blood_emitter->emit({.position = seized_character->get_position(),
                             .axis_x = frame.side,
                             .axis_y = frame.up,
                             .axis_z = frame.forward},
                            1);
    }
}

void c_scene_object_animal::step_tentacles(mm_physics_scene& physics, uint32_t tick)
{
    constexpr double strike_range_squared = 1000;
    ragdoll.tentacle_mode = e_tentacle_mode::idle;
    if (state != e_animal_state::bite)
        ragdoll.idle_flag = true;
    else if (vec3d_distance_squared(get_position(), target_location) < strike_range_squared)
        ragdoll.tentacle_mode = e_tentacle_mode::attack;
    else
        ragdoll.tentacle_mode = e_tentacle_mode::pursuit;
    if (std::abs(agitation) > 0.5f)
        agitation -= std::copysign(0.5f, agitation);
    ragdoll.update_tentacles(physics, tick, target_location);
}

void c_scene_object_animal::step(c_scene& scene, uint32_t tick)
{
    mm_physics_scene& physics = *scene.physics;
    if (is_kraken())
        step_tentacles(physics, tick);
    if (!(submersion > 0))
        return set_animation_slot(e_animal_slot::beached);

    const mm_mat4d& leading = get_steering_capsule().transform;
    const axes frame = {get_axis(leading, 1), get_axis(leading, 0), get_axis(leading, 2)};
    cast_probe(physics, tick, frame);
    float blocked_share = 0;
    steer_direction = choose_direction(frame, blocked_share);
    apply_thrust(physics, frame, blocked_share);
    float yaw = apply_turning(physics, frame);

    const bool is_whale = kind == e_animal_descriptor_type::whale;
    if (is_whale)
        yaw = vec3_dot(frame.side, target_forward);
    if (!is_whale && state == e_animal_state::drag)
    {
        set_animation_slot(e_animal_slot::aggressive);
        if (is_holding_prey())
            hold_prey(scene, frame);
    }
    else if (std::abs(yaw) > 0.25f)
        set_animation_slot(yaw > 0 ? e_animal_slot::turn_right : e_animal_slot::turn_left);
    else
        set_animation_slot(is_whale || state == e_animal_state::roam ? e_animal_slot::calm : e_animal_slot::aggressive);
}

void c_scene_object_animal::float_in_water(c_scene& scene)
{
    mm_physics_scene& physics = *scene.physics;
    const mm_vec3d point = get_position() + mm_vec3d{0, 0.25, 0};
    const c_water_at_point water = get_water_at(point, *scene.ocean, scene.local_vehicles->hulls);
    const float height = static_cast<float>(point.y) - water.level;
    submersion = get_submerged_share(height, get_size());

    // The drag of one tick must not reverse a tiny animal's motion.
    const mm_vec3 drag = (water.velocity - body->linear_velocity) * (min(get_mass() / 2, 2.0f) * submersion);
    const mm_vec3 lift = {0, submersion * 82 * scale * get_size(), 0};
    physics.set_impulse(body, (drag + lift) * ticks_per_second, {}, true);
    const float damping = get_submerged_share(height - 1, 1.6f * get_size());
    physics.set_damping(0.7f * damping + 0.05f, 0.93f * damping + 0.05f, body);

    if (drag.y > 2)
        splash.feed(*scene.particle_groups, get_position(), drag.y - 2);
    splash.update(submersion > 0);
    if (!wake)
        return;
    const float submerged_share = get_submerged_share(height, 2 * get_size());
    const float sinking = wake->add_waterline(*body, submerged_share);
    const bool is_at_surface = submerged_share > 0 && submerged_share < 1;
    wake->update(is_at_surface ? -body->linear_velocity.y / 0.1f + sinking / 0.05f : 0);
}

void c_scene_object_animal::update(c_scene& scene, uint32_t tick)
{
    advance_animation();
    if (is_alive)
        step(scene, tick);
    else
        set_animation_slot(e_animal_slot::dead);
    if (!is_kraken())
        return float_in_water(scene);
    ragdoll.update(*scene.physics, *scene.ocean, wake.get(), is_alive);
    submersion = state == e_animal_state::bite ? ragdoll.head_submersion : ragdoll.root_submersion;
}
