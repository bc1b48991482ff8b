// Fires, forest fires and flares: particles by built-in rules, which burning things feed. Logic thread only.
//
// A burning thing has a handle and calls its emit every tick. The first call makes the effect, which belongs to the
// particle manager and may outlive the thing: smoke drifts on after the fire is out. An effect may go first, too; the
// next emit makes a new one.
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

    virtual void release() = 0; // the effect is gone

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

    template <class... arguments> void emit(const arguments&... values) // those of the effect's emit
    {
        if (!effect)
        {
            effect = manager_list.push_back(std::make_unique<effect_type>()).get();
            effect->owners.push_back(this);
        }
        effect->emit(values...);
    }
    void release() override { effect = nullptr; }

    effect_type* get_effect() const { return effect; } // null before the first emit and once it's gone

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
            owner->release();
    }

    mm_ring_queue<c_particle_effect_object_base*> owners;
    float spawn_accumulator = 0;
    mm_vec3d position; // of the last emit
};

struct c_particle_fire
{
    mm_vec3d position;
    mm_vec3 velocity; // metres a tick, as everywhere here
    uint32_t ticks_left = 0;
    float heat = 1;
    float random_a = 0; // 0 to 1, for the shaders
    float random_b = 0;
    float size = 1;
};

struct c_particle_effect_fire : c_particle_effect
{
    static constexpr uint32_t life_base = 80; // ticks

    // With force_one there is exactly one new particle, otherwise as many as the intensity gives.
    void emit(const mm_vec3d& from, const mm_vec3& velocity, float new_intensity, float spread, bool force_one,
              float size);
    void update(const mm_vec3& wind);
    bool is_spent() const { return particles.empty() && (owners.empty() || intensity <= 0); }

    mm_ring_queue<c_particle_fire> particles; // oldest first, as below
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
    mm_vec3 light_color_smoothed; // of the light at its position, which flickers
    float light_radius_smoothed = 0;
    bool active = false; // until its owner has burnt out
    bool is_smoke = false;
    float intensity = 0; // 0 to 1
};

using c_particle_effect_fire_object = c_particle_effect_object<c_particle_effect_fire>;
using c_particle_effect_forest_fire_object = c_particle_effect_object<c_particle_effect_forest_fire>;
using c_particle_effect_flare_object = c_particle_effect_object<c_particle_effect_flare>;
