// The particle manager: owns the scene's emitters, effects, sparks, light flashes and glows. Logic thread only.
//
// The dedicated server spawns no emitter particles or sparks. It does run fires and flares, because they heat and
// ignite.
#pragma once

#include "environment/particles/particle_definition.h"
#include "environment/particles/particle_effects.h"
#include "environment/particles/particle_emitter.h"
#include "environment/particles/particle_records.h"
#include "foundation/containers/shared_ptr.h"

enum class e_particle_effect_level : uint32_t;

class c_particle_manager
{
public:
    static constexpr uint32_t definition_count = 37;

    c_particle_manager();
    ~c_particle_manager();

    void load_definitions(mm_file_system& files); // May be called again; live emitters use the new values.

    bool is_blood_shown = true;                          // Follows the local player's graphics setting.
    void follow_settings(e_particle_effect_level level); // Applies the local player's graphics setting.
    void update(const mm_vec3& wind);                    // once a tick; meters a tick

    // ---- Emitters. An unknown definition index gives a null emitter ----

    mm_shared_ptr<c_particle_emitter> create_emitter(uint32_t definition_index);
    // Recreates `owned` if the manager has dropped it, which happens whenever it has no particles. Call before each
    // emit.
    void renew_emitter(mm_shared_ptr<c_particle_emitter>& owned, uint32_t definition_index);
    void emit_once(uint32_t definition_index, const c_particle_source& source, float magnitude);

    // ---- Sparks, lights and explosions ----

    mm_shared_ptr<c_particle_spark_set> add_spark_set();
    // Speed is in m/s, length in meters and time in seconds.
    void add_spark(const mm_shared_ptr<c_particle_spark_set>& set, const mm_vec3d& position, const mm_vec3& direction,
                   float speed, float length, float time);
    mm_shared_ptr<c_particle_light_flash> add_light_flash(const mm_vec3d& position, const mm_vec3& color, float radius,
                                                          uint32_t duration);
    mm_shared_ptr<c_particle_exhaust_glow> add_exhaust_glow(const mm_vec3d& position, const mm_vec3& axis, float size);
    // Queues an explosion that the server broadcasts at the end of the tick. Does nothing on a client.
    void queue_explosion(float magnitude, float emp_radius, const mm_vec3d& position, uint32_t emp_ticks);

    c_particle_definition definitions[definition_count];
    mm_ring_queue<mm_shared_ptr<c_particle_emitter>> emitters;
    mm_ring_queue<mm_shared_ptr<c_particle_spark_set>> spark_sets;
    c_particle_effect_fire_object::effect_list fire_effects;
    c_particle_effect_forest_fire_object::effect_list forest_fire_effects;
    c_particle_effect_flare_object::effect_list flare_effects;
    mm_ring_queue<mm_shared_ptr<c_particle_light_flash>> light_flashes;
    mm_ring_queue<mm_shared_ptr<c_particle_exhaust_glow>> exhaust_glows;
    mm_ring_queue<c_particle_explosion_request> explosion_queue;
    bool particles_suppressed; // Components with heavy particle output check this before emitting.

private:
    void update_flashes_and_glows();
};
