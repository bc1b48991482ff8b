// A creature's health, oxygen and radiation. Rates are per second, and harm is negative.
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/values.h"
#include "game/ai/creature_ai.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "scene/harm.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/framework/definition/component_definition.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static float get_creature_seat_healing(const c_scene_object_creature& creature)
{
    if (!creature.seat || creature.seat->damage != 0 || creature.owner.pseudo_incapacitated_ticks <= 0)
        return 0;
    return creature.seat->definition->settings->seat_health_per_sec;
}

// Updates the oxygen, and returns the rate of drowning and of water pressure.
static float breathe_as_creature(c_scene_object_creature& creature, float seconds)
{
    c_pseudo_object& record = creature.owner;
    if (creature.has_flag(creature_is_swimmer))
        return 0;
    const float drowning = record.pseudo_health > 0 && record.pseudo_oxygen <= 0 ? -10 : 0;
    record.pseudo_oxygen =
        clamped(record.pseudo_oxygen + (creature.submersion > 0.95f ? -10 : 50) * seconds, 0.0f, 100.0f);
    const float pressure =
        inverse_lerp_clamped(creature.water_level - static_cast<float>(creature.get_position().y), 20.0f, 70.0f);
    return drowning - (pressure > 0 ? pressure * 9.5f + 0.5f : 0);
}

// Returns the health that a sudden change of velocity costs.
static float take_creature_impact(c_scene_object_creature& creature)
{
    const float change = vec3_length(creature.velocity - creature.previous_velocity);
    const float threshold = creature.seat ? 50 : 12;
    if (change <= threshold || creature.impact_cooldown != 0 || creature.settling_ticks != 0)
        return 0;
    creature.impact_cooldown = 10;
    return 10 + 9 * std::floor(inverse_lerp_clamped(change, threshold, threshold + 18) * 10 + 0.5f);
}

// Takes the damage of the rotors, exhausts and moving parts that touch the creature.
static void take_vehicle_contacts(const c_scene& scene, c_scene_object_creature& creature)
{
    for (const c_vehicle_contact_effect& contact : scene.local_vehicles->contact_effects)
    {
        if (contact.object != creature.body || !creature.alive)
            continue;
        if (contact.kind == e_contact_effect::blade)
        {
            const float strength = inverse_lerp_clamped(std::abs(contact.value), contact.harmless_blade_speed, 10.0f);
            creature.direct_damage -= 1000 * strength * strength;
        }
        else if (contact.kind == e_contact_effect::injury)
            creature.damage_rate = -contact.value;
        else
            creature.burn_rate = -contact.value;
    }
}

void update_creature_survival(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature)
{
    constexpr uint32_t hazard_interval = 64, oxygen_sync_interval = 60; // ticks
    constexpr int32_t min_revival_ticks = 301;

    c_pseudo_object& record = creature.owner;
    float& health = record.pseudo_health;
    int32_t& ticks_left = record.pseudo_incapacitated_ticks;
    const float old_health = health, old_oxygen = record.pseudo_oxygen;
    const bool was_damaged = record.pseudo_damaged;
    const int32_t old_ticks_left = ticks_left;
    const float seconds = static_cast<float>(scene.clock->get_character_rate()) / ticks_per_second;

    take_vehicle_contacts(scene, creature);
    const float healing = get_creature_seat_healing(creature);
    float rate = healing + std::exchange(creature.damage_rate, 0.0f) + std::exchange(creature.burn_rate, 0.0f) +
                 breathe_as_creature(creature, seconds);
    if ((record.id + record.time_alive) % hazard_interval == 0)
    {
        const mm_vec3d& position = creature.get_position();
        rate += get_fire_rate(scene, position) * hazard_interval;
        const float exposure =
            get_radiation_level(position, *scene.env_data, nullptr, 0) - tolerable_radiation - 2 * healing;
        record.pseudo_radiation = clamped(record.pseudo_radiation + exposure * seconds * hazard_interval, 0.0f, 100.0f);
    }
    if (record.pseudo_radiation > 10)
        rate -= record.pseudo_radiation * 0.01f;
    health += rate * seconds + std::exchange(creature.direct_damage, 0.0f) - take_creature_impact(creature);
    if (float& pending = record.pseudo_health_factor; health > 0 && pending != 0)
    {
        health += pending * 0.05f;
        pending = pending * 0.95f < 0.01f ? 0 : pending * 0.95f;
    }

    // Damage beyond zero shortens the time left for a revival.
    if (health <= 0 && ticks_left > min_revival_ticks)
        ticks_left = max(ticks_left + round_to_int_f32(max(health, -1000.0f) * 100), min_revival_ticks);
    clamp(health, 0.0f, record.pseudo_max_health);
    if (health <= 0 && creature.has_flag(creature_is_zombie))
        ticks_left = 0;
    if (ticks_left == 0)
        record.mark_discarded();

    record.pseudo_damaged = health < old_health;
    if (record.pseudo_damaged)
    {
        const bool has_hurt_sounds = !creature.definition.hurt_sounds.empty();
        creature.play_alert_sound(network, has_hurt_sounds ? e_creature_sound::hurt : e_creature_sound::alert);
        if (!creature.has_flag(creature_is_zombie) && creature.behaviour_mode != e_creature_mode::panic)
            creature.set_behaviour_mode(e_creature_mode::panic);
    }
    const float oxygen = record.pseudo_oxygen; // its last change is sent too
    const bool is_oxygen_due = record.time_alive % oxygen_sync_interval == 0 || oxygen == 0 || oxygen == 100;
    if (health != old_health || ticks_left != old_ticks_left || record.pseudo_damaged != was_damaged ||
        (oxygen != old_oxygen && is_oxygen_due))
        network.send_to_remote_peers<c_server_to_client_event_sync_character_health>(
            record.id, record.pseudo_damaged, health, ticks_left, oxygen, record.pseudo_temp);
}
