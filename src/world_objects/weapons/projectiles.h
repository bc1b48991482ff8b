// Bullets, shells, rockets and fragments in flight, and their impacts. Logic thread only.
//
// A projectile is a point that casts one ray per tick. Every machine advances its own copy from the same spawn events;
// only the server turns the impacts into damage (see explosions.h). Nothing here is saved.
#pragma once

#include <map>

#include "audio/audio_positional_manager.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/matrix.h"
#include "physics/physics_user_record.h"
#include "vehicle/framework/work_share.h"
#include "world_objects/weapons/attack_log.h"
#include "world_objects/weapons/projectile_types.h"
#include "world_objects/weapons/shot_targets.h"

class c_particle_emitter;
class c_scene;
class mm_camera;
class mm_immediate_drawing;
class mm_network_api;
struct c_particle_group;
struct mm_physics_ghost_object;
struct mm_physics_scene_object;

struct c_projectile
{
    static constexpr uint16_t no_owner = 0xFFFF;

    c_projectile();
    c_projectile(c_projectile&&) noexcept;
    c_projectile& operator=(c_projectile&&) noexcept;
    ~c_projectile();

    int32_t type = 0; // an e_projectile_type
    e_ammunition kind = e_ammunition::kinetic;
    uint32_t age = 0; // ticks
    mm_vec3d position;
    mm_vec3d velocity;         // m/s
    mm_vec3 heading;           // slowly follows the direction of flight; rockets thrust along it
    uint16_t owner = no_owner; // the peer id of the player who fired it
    c_attacker attacker;       // complete from its first update on
    bool in_water = false;
    bool in_compartment = false; // fired inside a vehicle and not yet out in the open
    mm_shared_ptr<c_particle_group> bubble_trail;
    mm_shared_ptr<c_particle_emitter> trail_emitter;
    c_audio_sound_handle attached_effect;      // filled only by the presentation
    mm_physics_ghost_object* sphere = nullptr; // lets other projectiles hit a rocket
};

// Returns how far in front of its muzzle, which moves at `velocity`, a hand weapon's projectile starts. When it does,
// the physics step in flight has moved the targets on by one tick. But each of its rays covers a tick of the flight
// past targets that stand still, so half of that motion fits best.
mm_vec3d get_projectile_lead(const mm_vec3& velocity);

// A hit, or a detonation in the open.
struct c_projectile_impact
{
    int32_t type = 0;
    e_ammunition kind = e_ammunition::kinetic;
    mm_physics_scene_object* hit_object = nullptr; // null in the open
    mm_vec3d point;
    mm_vec3 normal;    // unit length
    mm_vec3 direction; // of flight; unit length
    float damage = 0;
    c_attacker attacker;
};

// A cartridge that a vehicle gun has ejected. The server's scene update turns it into a loose object.
struct c_projectile_ejection
{
    int32_t type = 0;
    mm_mat4d transform;
    mm_vec3 velocity; // of the gun
    mm_vec3 impulse;
    bool is_spent = false;
    uint32_t vehicle_id = 0;
};

// The sound and camera shake of an impact. The game logic consumes it.
struct c_explosion_feedback
{
    mm_vec3d position;
    float radius = 0;
    float intensity = 0;
    uint32_t sound = c_projectile_type_data::no_effect; // sound bank slot
};

// Where the bomb in the local player's hand would be placed. The game logic updates it every tick.
struct c_bomb_preview
{
    bool is_shown = false;
    mm_mat4d transform, previous_transform;
};

class c_scene_projectiles
{
public:
    static constexpr float max_speed = 10000; // m/s per axis

    // Returns null, and adds nothing, for an unknown type or ammunition kind.
    c_projectile* add_projectile(int32_t type, e_ammunition kind, const mm_vec3d& position, const mm_vec3& velocity,
                                 const mm_vec3& heading, uint16_t owner);
    // Normalizes both vectors; a zero vector becomes (1, 0, 0). Returns null for an unknown type.
    c_projectile_impact* add_impact(int32_t type, e_ammunition kind, mm_physics_scene_object* hit_object,
                                    const mm_vec3d& point, const mm_vec3& normal, const mm_vec3& direction,
                                    float damage);
    // Adds the impact of a projectile, with the damage that follows from its speed and ammunition.
    void apply_projectile_hit(const c_projectile& projectile, mm_physics_scene_object* hit_object,
                              const mm_vec3d& point, const mm_vec3& normal, const mm_vec3& direction);

    // Returns whether a gun or launcher of the owner's vehicles may fire now. If too many want to, they take turns.
    // The weight is what it costs, compared with a gun's shot.
    bool take_shot(uint32_t tick, uint64_t owner_key, uint32_t weight = 1);
    void update_projectiles(c_scene& scene, mm_network_api& network);
    // Turns the pending ejections into cartridge objects and sends them to the players. Server only.
    void spawn_ejected_cartridges(c_scene& scene, mm_network_api& network);
    void draw_projectiles_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const;

    mm_ring_queue<c_projectile> projectiles; // in order of creation
    mm_ring_queue<c_projectile_ejection> ejections;
    mm_ring_queue<c_explosion_feedback> explosion_feedback;
    mm_ring_queue<c_projectile_impact> impacts;
    c_bomb_preview bomb_preview;

private:
    bool advance(c_projectile& projectile, c_scene& scene, mm_network_api& network); // false when it ends
    bool cast_flight_ray(c_projectile& projectile, const mm_vec3d& step, c_scene& scene, mm_network_api& network);
    void detonate(const c_projectile& rocket);
    void shoot_down(const mm_physics_scene_object& sphere);

    c_shot_targets targets; // of the players' shots in this tick; only on the server
    c_search_turns shots;
    std::map<uint64_t, uint32_t> in_flight; // projectiles by owner, as of the last shot's tick
    uint32_t last_shot_tick = 0;
    c_physics_user_record sphere_owner = {.kind = e_physics_user::projectile};
};
