// The built-in particle effects for fires, forest fires and flares. Logic thread only.
//
// A burning object owns a handle and calls emit() every tick. The first call creates the effect, which the particle
// manager owns and which may outlive the object, so smoke drifts on after the fire is out. If the effect ends first,
// the next emit() creates a new one.
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

// ---- The handles ----

class c_particle_effect_object_base
{
public:
    c_particle_effect_object_base() = default;
    c_particle_effect_object_base(const c_particle_effect_object_base&) = delete;
    c_particle_effect_object_base& operator=(const c_particle_effect_object_base&) = delete;

    virtual void on_effect_destroyed() = 0;

protected:
    ~c_particle_effect_object_base() = default;
};

template <class effect_type> class c_particle_effect_object final : public c_particle_effect_object_base
{
public:
    using effect_list = mm_ring_queue<std::unique_ptr<effect_type>>;

    explicit c_particle_effect_object(effect_list& list) : manager_list(list) {}
    ~c_particle_effect_object()
    {
        if (effect)
            effect->owners.remove_value(this);
    }

    template <class... arguments> void emit(const arguments&... values) // Forwards to the effect's emit().
    {
        if (!effect)
        {
            effect = manager_list.push_back(std::make_unique<effect_type>()).get();
            effect->owners.push_back(this);
        }
        effect->emit(values...);
    }
    void on_effect_destroyed() override { effect = nullptr; }

    effect_type* get_effect() const { return effect; } // Null before the first emit and after the effect ends.

private:
    effect_type* effect = nullptr;
    effect_list& manager_list;
};

// ---- The effects ----

struct c_particle_effect
{
    c_particle_effect() = default;
    c_particle_effect(const c_particle_effect&) = delete;
    c_particle_effect& operator=(const c_particle_effect&) = delete;
    ~c_particle_effect()
    {
        for (c_particle_effect_object_base* owner : owners)
            owner->on_effect_destroyed();
    }

    mm_ring_queue<c_particle_effect_object_base*> owners;
    float spawn_accumulator = 0;
    mm_vec3d position; // Position of the last emit.
};

struct c_particle_fire
{
    mm_vec3d position;
    mm_vec3 velocity; // Meters per tick, like all velocities in this file.
    uint32_t ticks_left = 0;
    uint32_t ticks_total = 0;
    float heat = 1;
    float random_a = 0; // 0 to 1, for the shaders
    float random_b = 0;
    float size = 1;
};

struct c_particle_effect_fire : c_particle_effect
{
    static constexpr uint32_t life_base = 80; // ticks

    // Emits exactly one particle if `force_one` is set, otherwise a number that depends on the intensity.
    void emit(const mm_vec3d& from, const mm_vec3& velocity, float new_intensity, float spread, bool force_one,
              float size);
    void update(const mm_vec3& wind);
    bool is_spent() const { return particles.empty() && (owners.empty() || intensity <= 0); }

    mm_ring_queue<c_particle_fire> particles; // Oldest first.
    float intensity = 0;
    float feed = 0;
};

struct c_particle_effect_forest_fire : c_particle_effect
{
    static constexpr uint32_t life_base = 80; // ticks

    void emit(const mm_vec3d& from, const mm_vec3& velocity, float new_intensity, float new_size_scale);
    void update(const mm_vec3& wind);
    bool is_spent() const { return particles.empty() && (owners.empty() || intensity <= 0); }

    mm_ring_queue<c_particle_fire> particles;
    float intensity = 0;
    float size_scale = 0;
};

struct c_particle_flare
{
    mm_vec3d position;
    mm_vec3 velocity;
    uint32_t ticks_left = 0;
    uint32_t ticks_total = 1;
    float fade_in = 0.1f;
    float dissolve = 0.25f;
    mm_vec3 color;
    float size = 0;
    float random_a = 0;
    float random_b = 0;
};

struct c_particle_effect_flare : c_particle_effect
{
    void emit(const mm_vec3d& from, mm_color8 color, bool makes_smoke, float new_intensity);
    void update(const mm_vec3& wind);
    bool is_spent() const { return particles.empty() && (owners.empty() || !active); }

    mm_ring_queue<c_particle_flare> particles;
    mm_vec3 smoke_color;
    mm_vec3 light_color;
    mm_vec3 light_color_smoothed; // The flickering color of the flare's light.
    float light_radius_smoothed = 0;
    bool active = false; // Cleared by the owner when it burns out.
    bool is_smoke = false;
    float intensity = 0; // 0 to 1
};

using c_particle_effect_fire_object = c_particle_effect_object<c_particle_effect_fire>;
using c_particle_effect_forest_fire_object = c_particle_effect_object<c_particle_effect_forest_fire>;
using c_particle_effect_flare_object = c_particle_effect_object<c_particle_effect_flare>;
