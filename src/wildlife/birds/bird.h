// An ambient bird. It has no physics body, and each machine that renders has its own; they are never sent or saved.
#pragma once

#include "characters/skeletal_animation.h"
#include "foundation/math/blend_value.h"
#include "scene/objects/scene_object.h"
#include "wildlife/disturbance.h"

class c_scene_object_perch;
class c_scene_ocean;
class c_tile_streaming_manager;

enum class e_bird_state : uint32_t
{
    perched,
    taking_off,
    flying,
    landing
};

enum class e_bird_animation : uint32_t
{
    sitting,
    preening,
    taking_off,
    flapping,
    gliding,
    landing,
    count
};

// The renderer scales a bird by three times this value.
constexpr float get_bird_model_scale(int32_t model_index)
{
    constexpr int32_t swallow = 4;
    return model_index == swallow ? 0.5f : 1;
}

class c_scene_bird final : public c_scene_object
{
public:
    // Creates a bird that sits on the perch and occupies it.
    c_scene_bird(c_scene_object_perch& first_perch, int32_t bird_model_index, const c_skeletal_animation& bird_model);

    void update(const c_scene_ocean& ocean, const c_tile_streaming_manager& tiles,
                const c_wildlife_disturbances& disturbances);
    void set_state(e_bird_state new_state);
    void leave_perch(); // does nothing without one
    void evaluate_pose(c_bone_matrices& local) const;

    const int32_t model_index;
    const c_skeletal_animation& model;
    e_bird_state state = e_bird_state::perched;
    e_bird_animation animation = e_bird_animation::sitting;
    mm_vec3 heading; // horizontal, of unit length
    float cruise_height;
    c_scene_object_perch* perch = nullptr; // the one that it occupies or is landing on

private:
    struct animation_slot
    {
        int32_t clip = 0;
        uint16_t phase = 0;
    };

    void play(e_bird_animation next);
    void face_heading(float pitch);
    void move(float forwards, float upwards);
    void sit(const c_scene_ocean& ocean, const c_wildlife_disturbances& disturbances);
    void fly(const c_tile_streaming_manager& tiles);
    void choose_landing_site(const c_tile_streaming_manager& tiles);
    void descend(const c_scene_ocean& ocean);
    void advance_animation();

    uint32_t timer = 0; // ticks until it next preens or, in flight, decides
    e_bird_animation previous_animation = e_bird_animation::sitting;
    c_math_blend_value<float> animation_blend{15};
    std::array<animation_slot, static_cast<size_t>(e_bird_animation::count)> animation_slots;
};
