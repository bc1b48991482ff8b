// The server's damage model for projectile impacts. It pushes bodies at once and sends the damage as events, which
// every machine, the server included, then applies.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "world_objects/weapons/projectile_types.h"

class c_scene;
class mm_network_api;
struct c_engulfed_vehicle;
struct c_projectile_impact;

inline constexpr float max_force_per_kg = 30000; // limits a hit or blast to 500 m/s on light bodies

constexpr bool is_explosive_ammunition(e_ammunition kind)
{
    return kind == e_ammunition::high_explosive || kind == e_ammunition::fragmentation;
}

// Damages the object that was hit directly.
void apply_impact_hit(c_scene& scene, mm_network_api& network, const c_projectile_impact& impact);
// Damages everything else within the blast radius. Appends the vehicles that lie wholly within the fireball, unless
// they are listed already.
void apply_blast_damage(c_scene& scene, mm_network_api& network, const c_projectile_impact& impact,
                        mm_ring_queue<c_engulfed_vehicle>& engulfed_vehicles);
