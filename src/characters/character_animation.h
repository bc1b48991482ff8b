// Chooses the clip that a character shows and cross-fades between clips. It also runs without a skeleton.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

class c_scene_object_character;
class c_skeletal_animation;

// The values of `primary` and `secondary`. They are sent between peers, and each is named after its clip.
enum e_character_animation : int16_t
{
    character_animation_none = -1,
    character_animation_idle,
    character_animation_jump,
    character_animation_fall,
    character_animation_parachute,
    character_animation_walk,
    character_animation_run,
    character_animation_crouch_idle,
    character_animation_crouch_walk,
    character_animation_swim_idle,
    character_animation_swim,
    character_animation_ladder,
    character_animation_sit,
    character_animation_seat_bed,
    character_animation_carried,
    character_animation_lie,
    character_animation_emote_wave = 20, // followed by emotes 1 to 8
    character_animation_count = 29
};

class c_character_animation_state
{
public:
    enum e_flag : uint32_t
    {
        flag_grounded,
        flag_swimming,
        flag_crouching,
        flag_unused
    };

    c_character_animation_state() { state_clips.fill(-1); }

    // Looks up the clips of all states. Call it whenever the character's skeleton changes.
    void bind(const c_skeletal_animation& skeleton);

    void set_primary_animation(int16_t state) { primary = state; }
    void set_secondary_animation(int16_t state) { secondary = state; }
    // Plays emote 1 to 8 once. Any other index waves.
    void play_emote(uint32_t index);

    static void get_idle_animations(const c_skeletal_animation& skeleton, std::vector<int32_t>& clips);
    static int32_t get_default_idle(const c_skeletal_animation& skeleton);
    bool can_idle(const c_scene_object_character& character) const;
    void start_idle(int32_t idle) { idle_clip = idle; } // plays it once

    void update(const c_scene_object_character& character); // once per tick

    int16_t primary = character_animation_idle;   // the movement
    int16_t secondary = character_animation_none; // an emote that replaces it
    std::array<bool, 4> flags = {};
    bool is_default_idle = false; // play only the default idle clip while no player is near

    // What is drawn. Phases run from 0 to 65535 over one play.
    int32_t clip = -1;
    int32_t previous_clip = -1;
    uint16_t phase = 0;
    uint16_t previous_phase = 0;
    float blend = 1; // the weight of `clip`

private:
    int32_t get_state_clip(int16_t state) const;

    std::array<int32_t, character_animation_count> state_clips;
    int16_t shown_state = character_animation_idle;
    int32_t idle_clip = -1;
};
