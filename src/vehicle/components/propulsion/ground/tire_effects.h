// The skid sound and smoke of a slipping tire.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "foundation/containers/shared_ptr.h"

class c_particle_emitter;
class c_particle_manager;

struct c_tire_slip
{
    float speed_squared = 0; // at most 25; 0 without contact
    mm_vec3d point;
    mm_vec3 normal;
    mm_vec3 velocity; // of the tire at the point
};

class c_tire_effects
{
public:
    static constexpr uint32_t smoke_definition = 6;

    c_tire_effects();
    ~c_tire_effects();

    // Both effects start when the squared slip speed exceeds the threshold.
    void update(c_particle_manager& particles, const mm_vec3d& wheel_position, const c_tire_slip& slip,
                float threshold);

    c_audio_loop_emitter sound;

private:
    mm_shared_ptr<c_particle_emitter> smoke_emitter;
};
