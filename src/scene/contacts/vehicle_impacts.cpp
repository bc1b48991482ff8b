#include "scene/contacts/vehicle_impacts.h"

#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{

constexpr float damaging_strength = 5; // weaker contacts cause no damage

// Slower contacts cause no damage, either. A vehicle that is stuck between two surfaces gets large impulses from both
// in each step, though it doesn't move. Even a full rebound changes the speed by no more than twice the closing speed.
constexpr float damaging_closing_speed = damaging_strength / 2;

bool is_owned_by(const c_physics_contact::side& side, e_physics_user kind)
{
    return side.object->owner && side.object->owner->kind == kind;
}

bool involves(const c_physics_contact& contact, e_physics_user kind)
{
    return is_owned_by(contact.a, kind) || is_owned_by(contact.b, kind);
}

// Returns the lighter object's change of speed, assuming a mass of at least one tonne.
float get_speed_change(const c_physics_contact& contact)
{
    return std::min(0.001f, std::max(contact.a.object->inverse_mass, contact.b.object->inverse_mass)) * contact.impulse;
}

float get_strength(const c_physics_contact& contact)
{
    constexpr float component_strength = 6;
    if (involves(contact, e_physics_user::component))
        return component_strength;
    return involves(contact, e_physics_user::vehicle_body) ? get_speed_change(contact) : 0;
}

// Returns how fast the object moved towards the other one at the contact before the physics step.
float get_approach_speed(const c_physics_contact::side& side)
{
    const mm_physics_scene_object& object = *side.object;
    const mm_vec3 offset = vec3_init_from_vec3d(side.point - mat4d_get_translation(object.transform));
    const mm_vec3 velocity = object.previous_linear_velocity + vec3_cross(object.previous_angular_velocity, offset);
    return -vec3_dot(velocity,
                     vec3_init_from_vec3d(mat4d_transform_vector(object.transform, vec3d_init_from_vec3(side.inward))));
}

float get_closing_speed(const c_physics_contact& contact)
{
    return get_approach_speed(contact.a) + get_approach_speed(contact.b);
}

bool is_vehicle(const c_physics_contact::side& side)
{
    return is_owned_by(side, e_physics_user::vehicle_body) || is_owned_by(side, e_physics_user::component);
}

// Returns the id of the other side's vehicle if that ran into this one, or else this one's. In a head-on collision,
// each ran into the other.
uint32_t find_causer(const c_physics_contact::side& own, const c_physics_contact::side& other)
{
    constexpr float min_share = 0.25f; // of the closing speed
    const float speed = get_approach_speed(other);
    return is_vehicle(other) && speed > min_share * (speed + get_approach_speed(own)) ? other.object->owner->id
                                                                                      : own.object->owner->id;
}

// Returns the mass of the lighter object, ignoring static ones.
float get_moving_mass(const c_physics_contact& contact)
{
    const auto [lighter, heavier] = std::minmax(contact.a.object->mass, contact.b.object->mass);
    return lighter != 0 ? lighter : heavier;
}

// Returns null unless the side belongs to a vehicle that can be damaged. New vehicles get time to settle first.
const c_scene_vehicle_body* find_vulnerable_body(const c_vehicle_local_container& vehicles,
                                                 const c_physics_contact::side& side)
{
    constexpr uint32_t settling_updates = 300;
    if (!is_vehicle(side))
        return nullptr;
    const c_physics_user_record& owner = *side.object->owner;
    const c_scene_vehicle* const vehicle = vehicles.find_vehicle(owner.id);
    if (!vehicle || vehicle->is_invulnerable || vehicle->update_count <= settling_updates ||
        owner.index >= vehicle->bodies.size())
        return nullptr;
    return vehicle->bodies[owner.index].get();
}

// Returns a point just below the surface, so that it is inside the voxel that was hit. It is relative to the body's
// center of mass, also if a wheel or a door's leaf was hit.
mm_vec3 get_hit_point(const c_scene_vehicle_body& body, const c_physics_contact::side& side)
{
    const mm_vec3 point = side.local_point + side.inward * 0.05f;
    if (side.object == body.physics_object)
        return point;
    return vec3_init_from_vec3d(mat4d_inverse_transform_point(body.physics_object->transform,
                                                              side.object->transform * vec3d_init_from_vec3(point)));
}

bool is_burning_there(const c_vehicle_local_container& vehicles, const c_physics_contact::side& side)
{
    const c_scene_vehicle_body* const body = find_vulnerable_body(vehicles, side);
    return body && is_owned_by(side, e_physics_user::vehicle_body) &&
           body->fire.has_fire_at(
               position_to_voxel(vec3d_init_from_vec3(get_hit_point(*body, side) + body->centre_of_mass)));
}

} // namespace

uint32_t find_vehicle_that_hits(const c_physics_contact::side& character, const c_physics_contact::side& other)
{
    constexpr float min_speed = 5; // m/s; slower vehicles push players without harm
    const float speed = get_approach_speed(other);
    return is_vehicle(other) && speed > min_speed && speed + get_approach_speed(character) > min_speed
               ? other.object->owner->id
               : 0;
}

void c_vehicle_impacts::add(const c_physics_contact& contact)
{
    constexpr float min_impulse = 500;
    constexpr float min_strength = 0.1f;

    if (!(contact.impulse > min_impulse && get_strength(contact) > min_strength))
        return;
    for (auto known = impacts.rbegin(); known != impacts.rend() && known->substep == contact.substep; ++known)
    {
        if (std::minmax(known->a.object, known->b.object) != std::minmax(contact.a.object, contact.b.object))
            continue;
        if (contact.impulse > known->impulse)
            *known = contact;
        return;
    }
    impacts.push_back(contact);
}

void c_vehicle_impacts::apply(const c_vehicle_local_container& vehicles)
{
    for (const c_physics_contact& impact : impacts)
    {
        apply(vehicles, impact, impact.a, impact.b);
        apply(vehicles, impact, impact.b, impact.a);
    }
    impacts.clear();
}

void c_vehicle_impacts::add_collision(const c_vehicle_collision& collision)
{
    const auto is_same = [&](const c_vehicle_collision& known)
    { return known.victim_id == collision.victim_id && known.causer_id == collision.causer_id; };
    if (const auto known = std::ranges::find_if(collisions, is_same); known != collisions.end())
        known->is_heavy |= collision.is_heavy;
    else
        collisions.push_back(collision);
}

void c_vehicle_impacts::apply(const c_vehicle_local_container& vehicles, const c_physics_contact& impact,
                              const c_physics_contact::side& own, const c_physics_contact::side& other)
{
    constexpr float amount_per_voxel = 2000; // damage per voxel of radius
    constexpr float largest_radius = 4;
    constexpr float min_collision_speed = 1; // m/s; moored boats touch each other in waves

    const c_scene_vehicle_body* const body = find_vulnerable_body(vehicles, own);
    if (!body)
        return;
    const c_physics_user_record& owner = *own.object->owner;
    const bool is_component = owner.kind == e_physics_user::component;
    const bool can_damage = get_difficulty_settings().vehicle_damage;
    const float closing_speed = get_closing_speed(impact);
    const bool is_hit =
        can_damage && get_strength(impact) > damaging_strength && closing_speed > damaging_closing_speed;
    const bool is_incendiary = can_damage && is_burning_there(vehicles, other);
    const float force = is_component ? impact.impulse * 0.01f : get_speed_change(impact);
    const float amount = is_hit ? (force - damaging_strength) * get_moving_mass(impact) : 0;
    if (closing_speed > min_collision_speed)
        add_collision({owner.id, find_causer(own, other), amount > amount_per_voxel});
    if (is_hit ? !(amount > 0) : !is_incendiary)
        return;

    c_vehicle_contact& result =
        results.emplace_back(c_vehicle_contact{.vehicle_id = owner.id,
                                               .body_index = owner.index,
                                               .radius = std::min(amount / amount_per_voxel, largest_radius),
                                               .amount = amount,
                                               .position = get_hit_point(*body, own),
                                               .is_incendiary = is_incendiary});
    if (!is_component)
        return;
    const mm_vec3i& voxel = static_cast<const c_scene_vehicle_component_base*>(owner.owner)->voxel_position;
    result.kind = c_vehicle_contact::on_component;
    result.position = voxel_to_position(voxel, body->centre_of_mass);
    result.local_point = own.local_point;
}

void c_vehicle_impacts::touch_lava(const c_vehicle_local_container& vehicles, const c_physics_contact::side& victim)
{
    if (const c_scene_vehicle_body* const body = find_vulnerable_body(vehicles, victim))
        results.push_back({.vehicle_id = victim.object->owner->id,
                           .body_index = victim.object->owner->index,
                           .position = get_hit_point(*body, victim),
                           .is_incendiary = true});
}

void c_vehicle_impacts::broadcast(mm_network_api& network)
{
    for (const c_vehicle_contact& hit : results)
        network.send_to_all<c_server_to_client_event_add_vehicle_physics_contact>(
            static_cast<int32_t>(hit.kind), hit.vehicle_id, static_cast<int32_t>(hit.body_index), hit.position,
            hit.local_point, hit.amount, hit.is_incendiary, hit.radius);
    results.clear();
    collisions.clear();
}
