// Explosions: the pressure waves of large blasts, the countdowns of placed bombs, and the consequences of each tick's
// projectile impacts. Every machine runs them for the effects; only the server deals damage. Nothing here is saved.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "world_objects/weapons/attack_log.h"

class c_scene;
class mm_network_api;
class mm_physics_scene;
struct c_projectile_impact;
struct mm_physics_scene_object;

// A spherical pressure front that expands at the speed of sound.
struct c_explosion_record
{
    static constexpr int32_t lifetime = 270; // ticks after the first one
    static constexpr float max_magnitude = 10;

    mm_vec3d position;
    float magnitude = 0;
    int32_t countdown = lifetime;
    float age = 0;       // seconds
    float intensity = 1; // of the camera shake at the front
    float radius = 0;    // of the front
    float base_intensity = 1;
    bool shaken = false; // the front has reached the local player
    mm_string close_sound;
    mm_string distant_sound;
    c_attacker attacker;
};

struct c_engulfed_vehicle
{
    uint32_t id = 0;
    c_attacker attacker;
};

struct c_pending_detonation
{
    static constexpr uint16_t no_peer = 0xFFFF;

    uint32_t object_id = 0; // of the bomb
    int32_t ticks = 0;
    uint16_t peer_id = no_peer; // the player who triggered it
};

class c_scene_explosions
{
public:
    // Starts a wave on this machine. To start one for everybody, use c_particle_manager::queue_explosion on the server.
    void queue_explosion_record(const mm_vec3d& position, float magnitude, float base_intensity,
                                const c_attacker& attacker = {});
    // Makes a bomb detonate within `ticks`. A countdown that is already running is only ever shortened.
    void trigger_bomb(uint32_t object_id, int32_t ticks, uint16_t peer_id);

    // Advances the waves by one tick.
    void update_explosions(c_scene& scene, mm_network_api& network);
    // Counts down the bombs and consumes the scene's impacts. Returns the vehicles that a blast has engulfed,
    // each once; the caller despawns them.
    [[nodiscard]] mm_ring_queue<c_engulfed_vehicle> process_explosions(c_scene& scene, mm_network_api& network);

    mm_ring_queue<c_explosion_record> records;
    mm_ring_queue<c_pending_detonation> pending_detonations;

private:
    void update_pending_detonations(c_scene& scene, mm_network_api& network);
    void throw_fragments(c_scene& scene, const c_projectile_impact& impact, const mm_vec3d& origin, int32_t type,
                         uint32_t count);

    uint32_t fragment_random_state = 1;
};

// The radius of the marker that sensors see for an explosion of this magnitude or damage.
constexpr float get_blast_marker_radius(float magnitude)
{
    return (magnitude + 2) * 22;
}

// Pushes a body outwards if its squared distance from the center lies strictly between the two bounds.
bool push_body_in_shell(mm_physics_scene& physics, mm_physics_scene_object& body, const c_explosion_record& explosion,
                        float inner_squared, float outer_squared);
