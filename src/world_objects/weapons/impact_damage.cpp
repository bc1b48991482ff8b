#include "world_objects/weapons/impact_damage.h"

#include <algorithm>

#include "characters/character.h"
#include "foundation/math/random.h"
#include "network/events/character_events.h"
#include "network/events/vehicle_events.h"
#include "network/events/wildlife_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/contacts/vehicle_impacts.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

namespace
{

// One impact, with what its direct hit and its blast have in common.
struct c_impact_context
{
    // Returns the vector from the body's center to the impact point.
    mm_vec3 get_lever(const mm_physics_scene_object& body) const
    {
        return vec3_init_from_vec3d(impact.point - mat4d_get_translation(body.transform));
    }
    mm_vec3 get_local_point(const mm_physics_scene_object& body) const
    {
        return vec3_init_from_vec3d(mat4d_inverse_transform_point(body.transform, impact.point));
    }
    // Pushes the body that was hit inwards.
    void push_hit_body(mm_physics_scene_object& body) const
    {
        constexpr float force_per_damage = 100000;
        const float force = min(impact.damage * force_per_damage, body.mass * max_force_per_kg);
        scene.physics->set_impulse(&body, -impact.normal * force, get_lever(body), true);
    }
    // Pushes the body away from the impact point.
    void push(mm_physics_scene_object& body, float strength) const
    {
        const mm_vec3 lever = get_lever(body);
        scene.physics->set_impulse(&body, vec3_normalized(-lever) * strength, lever, true);
    }

    c_scene_vehicle_body* find_body(const c_physics_user_record& owner) const
    {
        const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(owner.id);
        if (!vehicle || owner.index >= vehicle->bodies.size() || !vehicle->bodies[owner.index]->physics_object)
            return nullptr;
        return vehicle->bodies[owner.index].get();
    }
    const c_scene_vehicle* find_vulnerable_vehicle(const c_physics_user_record& owner) const
    {
        const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(owner.id);
        return vehicle && get_difficulty_settings().vehicle_damage && !vehicle->is_invulnerable ? vehicle : nullptr;
    }
    // Returns the owner's record if it is live, has a body, and the settings allow it to be hurt.
    const c_pseudo_object* find_victim(const c_physics_user_record& owner) const
    {
        const c_pseudo_object* const object = scene.dynamics->find_object(owner.object_id);
        if (!object || !object->live || !object->live->get_body())
            return nullptr;
        const c_difficulty_settings& settings = get_difficulty_settings();
        const bool is_protected =
            owner.kind == e_physics_user::character &&
            !(object->char_type == e_char_type::player ? settings.player_damage : settings.npc_damage);
        return is_protected ? nullptr : object;
    }

    void send_contact(const c_physics_user_record& owner, c_vehicle_contact::e_kind kind, const mm_vec3& point,
                      const mm_vec3& component_point, float strength, bool is_incendiary) const
    {
        if (const c_vehicle_record* const record = scene.vehicles->find_record(owner.id))
            log_attack(scene, network, impact.attacker, *record);
        network.send_to_all<c_server_to_client_event_add_vehicle_physics_contact>(
            static_cast<int32_t>(kind), owner.id, static_cast<int32_t>(owner.index), point, component_point, strength,
            is_incendiary, min(strength / 2000, 4.0f));
    }
    void send_damage(const c_pseudo_object& victim, float damage, bool is_head, bool is_explosive,
                     const mm_vec3& point) const
    {
        if (damage > 0)
            log_attack(scene, network, impact.attacker, victim);
        network.send_to_all<c_server_to_client_event_damage_character>(victim.id, damage, /*is_burning*/ false, is_head,
                                                                       is_explosive, point, mm_vec3{0, 1, 0});
    }
    void trigger_if_bomb(const c_physics_user_record& owner) const
    {
        constexpr int32_t chain_reaction_ticks = 5;
        const c_pseudo_object* const object = scene.dynamics->find_object(owner.object_id);
        if (object && object->type == e_dynamic_object_type::bomb && !object->is_marked_for_removal())
            scene.explosions->trigger_bomb(object->id, chain_reaction_ticks, c_pending_detonation::no_peer);
    }

    c_scene& scene;
    mm_network_api& network;
    const c_projectile_impact& impact;
};

// ---- Direct hits ----

constexpr float hit_health_per_damage = 250;
constexpr float contact_strength_per_damage = 5000;

void hit_vehicle(const c_impact_context& context, const c_physics_user_record& owner)
{
    const c_projectile_impact& impact = context.impact;
    const c_scene_vehicle_body* const body = context.find_body(owner);
    if (!body || impact.type == projectile_spear)
        return;
    mm_physics_scene_object& object = *body->physics_object;
    context.push_hit_body(object);
    const bool is_component = owner.kind == e_physics_user::component;
    const float strength = impact.damage * contact_strength_per_damage * (impact.type <= projectile_rifle ? 0.5f : 1);
    if (!context.find_vulnerable_vehicle(owner) || strength < (is_component ? 130 : 140))
        return;
    if (is_component)
    {
        // The rotor is found by the voxel of its hub, since its blades have none.
        auto& component = *static_cast<c_scene_vehicle_component_base*>(owner.owner);
        if (component.as_force_emitter())
            context.send_contact(owner, c_vehicle_contact::on_component,
                                 voxel_to_position(component.voxel_position, body->centre_of_mass),
                                 context.get_local_point(*impact.hit_object), strength, false);
        return;
    }
    // Drawn once, so that all machines agree on whether the hull catches fire.
    const bool is_incendiary = impact.kind == e_ammunition::incendiary &&
                               random_range_f32(0, 1) <= projectile_types[impact.type].incendiary_chance;
    context.send_contact(owner, c_vehicle_contact::on_body, context.get_local_point(object), {}, strength,
                         is_incendiary);
}

void hit_living_thing(const c_impact_context& context, const c_physics_user_record& owner)
{
    const c_pseudo_object* const victim = context.find_victim(owner);
    if (!victim)
        return;
    const c_projectile_impact& impact = context.impact;
    mm_physics_scene_object& body = *victim->live->get_body();
    const bool is_character = owner.kind == e_physics_user::character;
    const bool is_limb = !is_character && impact.hit_object != &body;
    const c_scene_object_character* const character =
        is_character ? context.scene.dynamics->find_live_object(victim->id)->as_character() : nullptr;
    const bool is_head = character && impact.hit_object == character->sphere;
    const float damage = impact.damage * hit_health_per_damage * (is_limb ? 0.5f : 1);
    context.push(body, damage * 25);
    context.send_damage(*victim, damage, is_head, is_character && is_explosive_ammunition(impact.kind),
                        context.get_local_point(body));
}

constexpr float lethal_fish_damage = 50;

void hit_fish(const c_impact_context& context, const c_physics_user_record& owner)
{
    const c_projectile_impact& impact = context.impact;
    mm_physics_scene_object& body = *impact.hit_object;
    const float damage = impact.damage * hit_health_per_damage;
    const bool is_lethal =
        impact.type != projectile_spear && (impact.type > projectile_machine_gun || damage > lethal_fish_damage);
    context.push(body, damage * 10);
    context.network.send_to_all<c_server_to_client_event_damage_fish>(
        owner.id, damage, is_lethal, context.get_local_point(body), -vec3_normalized(-context.get_lever(body)));
}

// ---- Blasts ----

bool is_engulfed(const c_scene_vehicle& vehicle, const mm_vec3d& center, float radius)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        if (!body->physics_object)
            continue;
        const mm_aabb& box = body->local_bounds;
        const mm_vec3d size = box.max - box.min;
        const mm_vec3d middle =
            body->physics_object->transform * ((box.min + box.max) / 2 - vec3d_init_from_vec3(body->centre_of_mass));
        if (vec3d_distance(middle, center) + max(size.x, max(size.y, size.z)) / 2 > radius)
            return false;
    }
    return true;
}

// The broadphase query is a cube, whose corners lie outside the blast.
bool is_in_reach(const mm_physics_scene_object& object, const mm_vec3d& center, float radius)
{
    const mm_aabb box = aabb_transform(object.transform, object.local_bounds);
    return vec3d_distance(center, vec3d_min(vec3d_max(center, box.min), box.max)) <= radius;
}

struct c_blast : c_impact_context
{
    float get_radius() const { return impact.damage * 7.5f; }
    // Falls smoothly from 1 at the impact point to 0 at the blast radius.
    float get_falloff(const mm_physics_scene_object& body) const
    {
        const float nearness = max(1 - vec3_length(get_lever(body)) / get_radius(), 0.0f);
        return (3 - 2 * nearness) * nearness * nearness;
    }
    float get_force(const mm_physics_scene_object& body, float falloff) const
    {
        return min(falloff * impact.damage * 50000, body.mass * max_force_per_kg);
    }
    float get_health_damage(float falloff) const { return falloff * impact.damage * 100; }

    void reach_vehicle(const c_physics_user_record& owner, mm_ring_queue<c_engulfed_vehicle>& engulfed) const
    {
        const c_scene_vehicle* const vehicle = find_vulnerable_vehicle(owner);
        const c_scene_vehicle_body* const body = find_body(owner);
        if (!vehicle || !body)
            return;
        if (impact.type >= projectile_small_rocket &&
            std::ranges::find(engulfed, owner.id, &c_engulfed_vehicle::id) == engulfed.end() &&
            is_engulfed(*vehicle, impact.point, impact.damage * 5))
            engulfed.push_back({owner.id, impact.attacker});
        mm_physics_scene_object& object = *body->physics_object;
        send_contact(owner, c_vehicle_contact::on_body, get_local_point(object), {},
                     impact.damage * contact_strength_per_damage, false);
        push(object, get_force(object, 1));
    }

    void reach_living_thing(mm_physics_scene_object& object, mm_ring_queue<uint32_t>& hurt_characters) const
    {
        const c_pseudo_object* const victim = find_victim(*object.owner);
        if (!victim)
            return;
        const bool is_character = object.owner->kind == e_physics_user::character;
        if (is_character)
        {
            if (std::ranges::find(hurt_characters, victim->id) != hurt_characters.end())
                return;
            hurt_characters.push_back(victim->id);
        }
        mm_physics_scene_object* const main_body = victim->live->get_body();
        mm_physics_scene_object& body = is_character ? *main_body : object;
        const float falloff = get_falloff(body);
        push(body, get_force(body, falloff));
        send_damage(*victim, get_health_damage(falloff) * (&body == main_body ? 1 : 0.5f), false, is_character, {});
    }

    void reach_fish(mm_physics_scene_object& body) const
    {
        const float falloff = get_falloff(body), damage = get_health_damage(falloff);
        push(body, get_force(body, falloff) * 0.5f);
        network.send_to_all<c_server_to_client_event_damage_fish>(body.owner->id, damage, damage > lethal_fish_damage,
                                                                  mm_vec3(), mm_vec3());
    }
};

} // namespace

void apply_impact_hit(c_scene& scene, mm_network_api& network, const c_projectile_impact& impact)
{
    mm_assert(g_is_server);
    const c_physics_user_record* const owner = impact.hit_object ? impact.hit_object->owner : nullptr;
    if (!owner)
        return;
    const c_impact_context context = {scene, network, impact};
    switch (owner->kind)
    {
    case e_physics_user::vehicle_body:
    case e_physics_user::component:
        return hit_vehicle(context, *owner);
    case e_physics_user::character:
    case e_physics_user::animal:
    case e_physics_user::creature:
        return hit_living_thing(context, *owner);
    case e_physics_user::movable:
        context.push_hit_body(*impact.hit_object);
        return context.trigger_if_bomb(*owner);
    case e_physics_user::fish:
        return hit_fish(context, *owner);
    default:
        return;
    }
}

void apply_blast_damage(c_scene& scene, mm_network_api& network, const c_projectile_impact& impact,
                        mm_ring_queue<c_engulfed_vehicle>& engulfed_vehicles)
{
    mm_assert(g_is_server);
    if (!projectile_types[impact.type].explosive || !(impact.damage > 0))
        return;
    const c_blast blast = {{scene, network, impact}};
    mm_ring_queue<mm_physics_scene_object*> objects;
    scene.physics->overlap_sphere(impact.point, blast.get_radius(), objects);
    mm_ring_queue<uint32_t> hurt_characters;
    for (mm_physics_scene_object* const object : objects)
    {
        if (object == impact.hit_object || !object->owner || !is_in_reach(*object, impact.point, blast.get_radius()))
            continue;
        switch (object->owner->kind)
        {
        case e_physics_user::vehicle_body:
            blast.reach_vehicle(*object->owner, engulfed_vehicles);
            break;
        case e_physics_user::character:
        case e_physics_user::animal:
        case e_physics_user::creature:
            blast.reach_living_thing(*object, hurt_characters);
            break;
        case e_physics_user::movable:
            blast.push(*object, blast.get_force(*object, blast.get_falloff(*object)));
            blast.trigger_if_bomb(*object->owner);
            break;
        case e_physics_user::fish:
            blast.reach_fish(*object);
            break;
        default:
            break;
        }
    }
}
