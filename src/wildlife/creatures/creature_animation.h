// The twelve animation clips of a creature: which one plays, and how it is blended with the one before.
#pragma once

#include <array>
#include <cstdint>

class c_skeletal_animation;

enum class e_creature_clip : uint32_t
{
    idle,
    walk,
    run,
    jump_idle,
    sit, // plays once, then sit_idle takes over
    laydown,
    laydown_sit,
    sit_idle,
    swim_idle,
    swim,
    picked_up,
    idle_happy,
    count
};

struct c_creature_animation_clip
{
    int32_t clip_index = 0; // in the source skeleton
    uint16_t phase = 0;     // 0 to 65535 spans one play
};

struct c_creature_animation_input
{
    float speed = 0;
    float submersion = 0;
    float walk_rate = 0;
    float run_rate = 0;
    bool is_picked_up = false;
    bool is_happy = false;
    bool is_lying = false;
    bool is_sitting = false;
    bool is_on_ground = true;
};

class c_creature_animation_set
{
public:
    // Looks the clips up by name. A missing one plays the skeleton's first clip.
    void build(const c_skeletal_animation& source);
    void update(const c_creature_animation_input& input); // once per tick

    const c_creature_animation_clip& get(e_creature_clip clip) const { return clips[static_cast<size_t>(clip)]; }

    e_creature_clip current_clip = e_creature_clip::idle;
    e_creature_clip previous_clip = e_creature_clip::idle;
    float blend = 0; // weight of the current clip

private:
    void switch_to(e_creature_clip clip);
    bool advance(e_creature_clip clip, const c_creature_animation_input& input); // true when a one-shot clip ends

    std::array<c_creature_animation_clip, static_cast<size_t>(e_creature_clip::count)> clips;
};
