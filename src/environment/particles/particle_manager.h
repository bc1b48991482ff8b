// All particles of the scene that things let out, and what goes with them: sparks, flashes and glows. Logic thread
// only.
//
// What only a viewer would see costs a dedicated server nothing: it has no particles of emitters and no sparks. Fires
// and flares it has, because they warm and ignite.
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

    void load_definitions(mm_file_system& files); // again at any time: what is alive follows the new values

    void follow_settings(e_particle_effect_level level); // of whoever looks at them
    void update(const mm_vec3& wind);                    // once a tick; metres a tick

    // ---- Emitters. A definition that doesn't exist gives none ----

    mm_shared_ptr<c_particle_emitter> create_emitter(uint32_t definition_index);
    // Before each emit: the manager lets go of an emitter that has no particles, and its owner then needs a new one.
    void renew_emitter(mm_shared_ptr<c_particle_emitter>& owned, uint32_t definition_index);
    void emit_once(uint32_t definition_index, const c_particle_source& source, float magnitude);

    // ---- The rest ----

    mm_shared_ptr<c_particle_spark_set> add_spark_set();
    // Metres a second, metres and seconds.
    void add_spark(const mm_shared_ptr<c_particle_spark_set>& set, const mm_vec3d& position, const mm_vec3& direction,
                   float speed, float length, float time);
    mm_shared_ptr<c_particle_light_flash> add_light_flash(const mm_vec3d& position, const mm_vec3& color, float radius,
                                                          uint32_t duration);
    mm_shared_ptr<c_particle_exhaust_glow> add_exhaust_glow(const mm_vec3d& position, const mm_vec3& axis, float size);
    // The server tells the players at the end of the tick; a client does nothing.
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
    bool particles_suppressed; // whoever has much to emit looks here first

private:
    void update_flashes_and_glows();
};
