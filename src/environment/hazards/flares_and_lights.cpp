#include "environment/hazards/flares_and_lights.h"

#include "environment/expiring_records.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"

using e_state = c_scene_flare::e_state;

c_scene_flare::c_scene_flare(c_particle_manager& particles) : effect(particles.flare_effects) {}

// ---- Flares ----

mm_shared_ptr<c_scene_flare> c_scene_flares_and_lights::add_flare(c_particle_manager& particles,
                                                                  const mm_vec3d& position, mm_color8 color,
                                                                  e_state state, const flare_kind& kind)
{
    const auto up_to_a_fifth_more = [](float seconds) { return seconds * random_range_f32(1, 1.2f); };

    const mm_shared_ptr<c_scene_flare> flare = flares.emplace_back(new c_scene_flare(particles));
    flare->state = state;
    flare->position = position;
    flare->color = color;
    flare->is_smoke = kind.is_smoke;
    flare->is_drifting = kind.is_drifting;
    flare->is_infrared = kind.is_infrared;
    flare->ignition_time = up_to_a_fifth_more(!kind.is_drifting ? 0.2f : kind.is_short ? 2 : 4);
    flare->burn_time = up_to_a_fifth_more(kind.is_smoke ? 300 : 180) * (kind.is_short ? 0.2f : 1);
    return flare;
}

void update_flare(c_scene_flare& flare, mm_physics_scene& physics, mm_physics_scene_object& body, const mm_vec3& wind)
{
    static constexpr float step = 0.01666f; // Seconds per tick.

    if (flare.state == e_state::igniting || flare.state == e_state::burning)
    {
        physics.set_impulse(&body, wind * 0.2f, {}, false);
        physics.set_active(&body);
    }
    physics.set_damping(0.2f, 0.05f, &body);

    // Counts a timer down. When it expires, enters the next state and returns true.
    const auto count_down = [&](float& time, e_state next_state)
    {
        if ((time -= step) > 0)
            return false;
        flare.state = next_state;
        return true;
    };
    if (flare.state == e_state::igniting)
    {
        flare.effect.emit(flare.position, mm_color8{255, 232, 128, 255}, false, 0.01f);
        count_down(flare.ignition_time, e_state::burning);
    }
    else if (flare.state == e_state::burning)
    {
        flare.effect.emit(flare.position, flare.color, flare.is_smoke, min(flare.burn_time * 0.5f, 1.0f));
        if (flare.is_drifting)
        {
            physics.set_damping(0.98f, 0.05f, &body);
            physics.set_impulse(&body, wind * 5, {}, false);
        }
        if (count_down(flare.burn_time, e_state::smouldering))
            flare.effect.get_effect()->active = false;
    }
    else if (flare.state == e_state::smouldering)
        count_down(flare.smoulder_time, e_state::spent);
}

// ---- Lights ----

// Raises a color to full brightness. Hue and saturation are kept, quantized to 8 bits.
static mm_vec3 brighten(mm_color8 color)
{
    const int32_t r = color.r, g = color.g, b = color.b;
    const int32_t highest = max(r, max(g, b)), range = highest - min(r, min(g, b));
    const int32_t saturation = highest ? range * 255 / highest : 0;
    int32_t hue = 0;
    if (saturation)
        hue = highest == r   ? 43 * (g - b) / range
              : highest == g ? 85 + 43 * (b - r) / range
                             : 43 * (r - g) / range - 85;
    const mm_color8 bright =
        color8_from_hsv(static_cast<float>(hue & 255) / 255, static_cast<float>(saturation) / 255, 1);
    return mm_vec3{float(bright.r), float(bright.g), float(bright.b)} / 255;
}

mm_shared_ptr<c_scene_light> c_scene_flares_and_lights::add_scene_light(const mm_vec3d& position, mm_color8 color)
{
    return lights.emplace_back(
        new c_scene_light{.position = position, .source_color = color, .color = brighten(color)});
}

void c_scene_flares_and_lights::prune_flares_and_lights()
{
    const auto has_no_owner = [](const auto& record) { return record.owner_count() <= 1; };
    remove_ended(flares, has_no_owner);
    remove_ended(lights, has_no_owner);
}
