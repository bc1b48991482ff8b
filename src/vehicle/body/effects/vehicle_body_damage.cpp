// Damage and repair of a body's components. Server and clients run it alike, on the logic thread.
#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "physics/physics_scene_object.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{
constexpr uint32_t debris_particle_definition = 11;

int32_t voxel_length_squared(const mm_vec3i& v)
{
    return v.x * v.x + v.y * v.y + v.z * v.z;
}

// The voxels of a body within a radius, and the components that occupy them.
struct damage_sphere
{
    struct hit_voxel
    {
        mm_vec3i voxel;
        c_scene_vehicle_component_base* component;
    };
    struct hit_component
    {
        c_scene_vehicle_component_base* component;
        int32_t distance_squared; // of its nearest voxel
    };

    damage_sphere(const c_scene_vehicle_body& body, const mm_vec3i& center, float meters)
        : center(center), radius(1 + truncate_to_i32(clamped(4 * meters, -1.0f, 15.0f)))
    {
        std::unordered_map<const c_scene_vehicle_component_base*, size_t> indices;
        for (int32_t x = -radius; x < radius; ++x)
            for (int32_t y = -radius; y < radius; ++y)
                for (int32_t z = -radius; z < radius; ++z)
                {
                    const mm_vec3i voxel = center + mm_vec3i{x, y, z};
                    c_scene_vehicle_component_base* const component =
                        contains(voxel) ? body.find_component_at_voxel(voxel) : nullptr;
                    if (!component)
                        continue;
                    voxels.push_back({voxel, component});
                    const int32_t distance_squared = voxel_length_squared({x, y, z});
                    const auto [found, is_new] = indices.emplace(component, components.size());
                    if (is_new)
                        components.push_back({component, distance_squared});
                    int32_t& nearest = components[found->second].distance_squared;
                    nearest = min(nearest, distance_squared);
                }
    }

    bool contains(const mm_vec3i& voxel) const { return voxel_length_squared(voxel - center) < radius * radius; }

    const mm_vec3i center;
    const int32_t radius; // voxels
    std::vector<hit_voxel> voxels;
    std::vector<hit_component> components;
};

// Lists, for each compartment and for the outside, the damaged blocks that border on it inside the sphere.
c_vehicle_body_breach find_breach(const c_scene_vehicle_body& body, const damage_sphere& sphere,
                                  const mm_vec3& position)
{
    c_vehicle_body_breach breach = {{}, position, sphere.voxels[0].voxel, sphere.voxels[0].voxel};
    for (const auto& [voxel, component] : sphere.voxels)
    {
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            breach.voxel_min[axis] = min(breach.voxel_min[axis], voxel[axis]);
            breach.voxel_max[axis] = max(breach.voxel_max[axis], voxel[axis]);
        }
        if (component->damage == 0 ||
            component->get_type() != uint32_t(e_component_type::c_scene_vehicle_component_block))
            continue;
        for (uint32_t direction = 0; direction < 6; ++direction)
        {
            const mm_vec3i neighbor = voxel + voxel_direction(direction);
            if (!sphere.contains(neighbor))
                continue;
            const uint32_t compartment = body.simulation.find_compartment(neighbor);
            if (compartment == c_vehicle_hull::no_compartment && body.find_component_at_voxel(neighbor))
                continue;
            auto& faces = breach.find_or_add_side(static_cast<int32_t>(compartment)).faces;
            if (faces.empty() || faces.back().voxel != voxel)
                faces.push_back({component, voxel});
        }
    }
    return breach;
}

// There is no audio output. A crash still draws the two random numbers for its sound's variant and pitch.
void report_crash()
{
    mm_rand();
    mm_rand();
}

void emit_debris(c_particle_manager& particles, const mm_vec3d& position, float size, float spread)
{
    particles.emit_once(debris_particle_definition, {.position = position, .extents = {spread, spread, spread}}, size);
}

void emit_repair_sparks(c_particle_manager& particles, const mm_vec3d& position)
{
    particles.add_light_flash(position, {24, 22, 16}, 1.5f, 5);
    const mm_shared_ptr<c_particle_spark_set> sparks = particles.add_spark_set();
    for (uint32_t i = 0; i < 10; ++i)
    {
        const float length = random_range_f32(0.1f, 0.3f);
        const float time = random_range_f32(0.2f, 0.4f);
        const float speed = random_range_f32(10, 15);
        particles.add_spark(sparks, position, random_vec3(1), speed, length, time);
    }
}

// Positions come from the network, so far ones are limited before they become integers.
mm_vec3i impact_voxel(const c_scene_vehicle_body& body, const mm_vec3& position)
{
    constexpr double far = 1000; // meters; outside every grid
    const mm_vec3d place = vec3d_init_from_vec3(body.centre_of_mass + position);
    return position_to_voxel(vec3d_length(place) < far ? place : mm_vec3d{far, far, far});
}
} // namespace

void c_scene_vehicle_body::queue_impact(float magnitude, int32_t kind, const mm_vec3& position,
                                        const mm_vec3& local_hit, bool ignite, float radius)
{
    if (!vehicle || !vehicle->is_switched_off) // nothing would take them out
        impacts.push_back({kind, position, local_hit, magnitude, radius, ignite});
}

void c_scene_vehicle_body::apply_queued_impacts(mm_physics_scene& physics)
{
    for (const c_vehicle_body_impact& impact : std::exchange(impacts, {}))
    {
        const mm_vec3i voxel = impact_voxel(*this, impact.position);
        c_scene_vehicle_component_base* const component = find_component_at_voxel(voxel);
        if (impact.kind == c_vehicle_body_impact::rotor_hit)
        {
            mm_mat4d rotor;
            if (!component || !component->as_dynamic() ||
                !component->as_dynamic()->break_blade_at(physics, impact.local_hit, rotor))
                continue;
            report_crash();
            const float size = clamped(impact.magnitude / 1000, 0.5f, 1.0f);
            emit_debris(vehicle->services->particles, rotor * vec3d_init_from_vec3(impact.local_hit), size, 0);
            emit_debris(vehicle->services->particles, mat4d_get_translation(rotor), size, 0);
            continue;
        }

        for (uint32_t kind = 0; impact.ignite && is_in_grid(voxel) && kind < voxel_face_kind_count; ++kind)
            if (simulation.has_face(voxel, kind))
                fire.ignite(simulation, voxel, kind);
        const float magnitude =
            impact.magnitude - (component ? component->definition->settings->phys_collision_dampen : 0);
        if (magnitude > 0)
            apply_impact_damage(impact.position, magnitude, impact.radius);
    }
}

void c_scene_vehicle_body::change_damage(c_scene_vehicle_component_base& component, uint32_t damage, int32_t reported)
{
    component.set_damage(damage);
    vehicle->damages.push_back({vehicle->vehicle_id, get_index(), component.voxel_position, reported});
}

void c_scene_vehicle_body::apply_impact_damage(const mm_vec3& position, float magnitude, float radius)
{
    constexpr uint32_t crash_cooldown_ticks = 10;
    constexpr uint32_t max_drawn_damage = 5; // higher levels look the same
    constexpr uint32_t max_damage = c_scene_vehicle_component_base::max_damage;
    if (crash_cooldown == 0)
    {
        report_crash();
        crash_cooldown = crash_cooldown_ticks;
    }

    const damage_sphere sphere(*this, impact_voxel(*this, position), radius);
    const int32_t strength = truncate_to_i32(min(magnitude / 2000, 1000.0f)) * 4;
    c_vehicle_chunk_queue changed;
    for (const auto& [component, distance_squared] : sphere.components)
    {
        if (component->damage < max_drawn_damage)
            queue_component_chunks(*component, changed);
        const auto distance = static_cast<int32_t>(std::floor(std::sqrt(distance_squared) + 0.5));
        const int32_t amount = clamped((strength - distance) / 3 + 1, 0, int32_t{max_damage});
        change_damage(*component, min(component->damage, max_damage) + static_cast<uint32_t>(amount), amount);
    }
    if (!changed.empty())
        emit_debris(vehicle->services->particles, physics_object->transform * vec3d_init_from_vec3(position),
                    min(1.0f, magnitude / 1000), radius);
    if (!sphere.voxels.empty())
        breaches.add(find_breach(*this, sphere, position));
    rebuild_damage_chunks(changed);
}

void c_scene_vehicle_body::repair_area(const mm_vec3i& center, uint32_t amount, float radius)
{
    const damage_sphere sphere(*this, center, radius);
    c_vehicle_chunk_queue changed;
    bool has_repaired = false;
    for (const damage_sphere::hit_component& hit : sphere.components)
    {
        c_scene_vehicle_component_base& component = *hit.component;
        if (component.damage > 0)
        {
            const uint32_t repaired = min(amount, component.damage);
            queue_component_chunks(component, changed);
            change_damage(component, component.damage - repaired, -static_cast<int32_t>(repaired));
            has_repaired = true;
        }
        if (component.damage == 0 && component.as_dynamic())
            has_repaired |= component.as_dynamic()->repair_blade_step();
    }
    if (!has_repaired)
        return;
    rebuild_damage_chunks(changed);
    emit_repair_sparks(vehicle->services->particles,
                       physics_object->transform * vec3d_init_from_vec3(voxel_to_position(center, centre_of_mass)));
}

bool c_scene_vehicle_body::needs_repair_around(const mm_vec3i& center, float radius) const
{
    return std::ranges::any_of(damage_sphere(*this, center, radius).components,
                               [](const damage_sphere::hit_component& hit)
                               {
                                   c_scene_vehicle_component_base& component = *hit.component;
                                   return component.damage > 0 ||
                                          (component.as_dynamic() && component.as_dynamic()->lacks_blade());
                               });
}

// Fire alone only does the lowest level of damage.
void c_scene_vehicle_body::scorch(c_scene_vehicle_component_base& component)
{
    if (component.damage > 0)
        return;
    change_damage(component, 1, 1);
    c_vehicle_chunk_queue changed;
    queue_component_chunks(component, changed);
    rebuild_damage_chunks(changed);
}
