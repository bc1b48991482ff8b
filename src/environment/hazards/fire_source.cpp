#include "environment/hazards/fire_source.h"

#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/values.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

static constexpr float self_sustaining = 0.2f; // Fires above this magnitude grow on their own.
static constexpr float growth = 0.0001f;       // Growth or decay per tick.

c_scene_fire_source::c_scene_fire_source(c_particle_manager& particles)
    : fire_effect(particles.fire_effects), smoke_effect(particles.flare_effects)
{
}

void set_fire_lit(const mm_shared_ptr<c_scene_fire_source>& fire, bool is_lit)
{
    static constexpr float min_lit_magnitude = 0.20005f;
    if (!fire)
        return;
    fire->is_lit = is_lit;
    fire->magnitude = is_lit ? max(fire->magnitude, min_lit_magnitude) : 0;
    fire->ignition = is_lit ? 1 : 0;
    if (!is_lit)
        fire->is_placed = false;
}

void explode_fire(const mm_shared_ptr<c_scene_fire_source>& fire)
{
    if (!fire || !fire->is_explosion_node)
        return;
    fire->is_lit = true;
    fire->ignition = 1;
    // The margin covers the decay applied before the test.
    fire->magnitude = min(fire->explosion_ignition_point + 2 * growth, 1.0f);
}

void set_fire_magnitude(const mm_shared_ptr<c_scene_fire_source>& fire, float magnitude)
{
    if (fire)
        fire->magnitude = magnitude;
}

// ---- The tick ----

static bool is_near_big_fire(const c_scene_fire_source& fire, const c_scene_fire_list& fires)
{
    for (const mm_shared_ptr<c_scene_fire_source>& other : fires)
    {
        if (other == &fire || !other->spreads || !(other->magnitude > self_sustaining))
            continue;
        const float reach = other->magnitude * other->size + fire.size;
        if (reach * reach > static_cast<float>(vec3d_distance_squared(fire.position, other->position)))
            return true;
    }
    return false;
}

static void update_explosion(c_scene_fire_source& fire, c_particle_manager& particles)
{
    static constexpr float warning = 0.1f; // Smoke starts this far below the ignition point.

    const bool is_armed = fire.is_explosion_node && fire.is_lit && !fire.is_explosion_detonated;
    if (is_armed && fire.magnitude >= fire.explosion_ignition_point - warning)
        fire.smoke_effect.emit(fire.position, mm_color8{10, 10, 10, 255}, true, 0.6f);
    else if (c_particle_effect_flare* const smoke = fire.smoke_effect.get_effect())
        smoke->active = false;
    if (is_armed && fire.magnitude >= fire.explosion_ignition_point)
    {
        fire.is_explosion_detonated = true;
        particles.queue_explosion(fire.explosion_magnitude, 1, fire.position, 1);
    }
}

void update_fires(c_scene_fire_list& fires, c_particle_manager& particles, const c_scene_ocean& ocean,
                  const mm_ring_queue<const c_vehicle_hull*>& hulls, bool checks_water)
{
    for (const mm_shared_ptr<c_scene_fire_source>& handle : fires)
    {
        c_scene_fire_source& fire = *handle;
        if (checks_water && get_water_at(fire.position, ocean, hulls).level > fire.position.y)
        {
            fire.magnitude -= 0.1f;
            fire.lost_to_water += 0.1f;
        }

        if (fire.magnitude > self_sustaining || !fire.spreads)
            fire.magnitude += growth;
        else if (!is_near_big_fire(fire, fires))
            fire.magnitude -= growth;
        else if ((fire.ignition = clamped(fire.ignition + 0.0005f, 0.0f, 1.0f)) >= 1)
        {
            fire.is_lit = true;
            fire.magnitude += growth;
        }
        clamp(fire.magnitude, 0.0f, 1.0f);

        if (fire.magnitude > 0 && fire.emits)
            fire.fire_effect.emit(fire.position, mm_vec3(), fire.magnitude, 0.1f, false, fire.size);
        update_explosion(fire, particles);
    }
}

// ---- On a vehicle ----

static void ignite_deck_below(const mm_vec3d& position, c_scene_vehicle_body& body)
{
    static constexpr int32_t depth = 8; // voxels
    static constexpr uint32_t upper_face = 2;

    mm_vec3i voxel = body.world_to_voxel(position);
    for (int32_t i = 0; i < depth; ++i, --voxel.y)
    {
        if (body.simulation.has_face(voxel, upper_face) && body.fire.ignite(body.simulation, voxel, upper_face))
            return;
    }
}

void update_fire_attachment(c_scene_fire_source& fire, const c_vehicle_local_container& vehicles)
{
    const c_scene_vehicle* const parent = fire.parent_id ? vehicles.find_vehicle(fire.parent_id) : nullptr;
    if (!parent || vehicles.find_entry(fire.parent_id)->remove_requested) // a script has moved both
        return;
    mm_aabb bounds;
    parent->get_bounds(bounds);
    const mm_vec3d offset = vec3d_init_from_vec3(fire.relative_transform.columns[3].xyz);
    fire.position = parent->transform * ((bounds.min + bounds.max) / 2 + offset);
    if (fire.is_lit && !std::exchange(fire.is_placed, true))
        ignite_deck_below(fire.position, *parent->bodies[0]);
}
