#include "vehicle/components/propulsion/ground/tire_effects.h"

#include "environment/particles/particle_manager.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

c_tire_effects::c_tire_effects() = default;
c_tire_effects::~c_tire_effects() = default;

void c_tire_effects::update(c_particle_manager& particles, const mm_vec3d& wheel_position, const c_tire_slip& slip,
                            float threshold)
{
    const bool is_skidding = slip.speed_squared > threshold;
    sound.update(clamped((slip.speed_squared - threshold) / 25 + 0.5f, 0.0f, 1.0f), is_skidding, wheel_position,
                 clamped(slip.speed_squared / 25 + 0.5f, 0.0f, 1.0f), 0);
    if (!is_skidding || g_is_dedicated_server)
        return;
    c_particle_source source = {slip.point, -slip.velocity, {0.1f, 0.1f, 0.1f}};
    source.axis_y = slip.normal;
    source.axis_x = vec3_normalized(vec3_cross(slip.velocity, slip.normal));
    source.axis_z = vec3_cross(source.axis_x, source.axis_y);
    particles.renew_emitter(smoke_emitter, smoke_definition);
    smoke_emitter->emit(source, clamped(slip.speed_squared / 200, 0.0f, 1.0f));
}
