// The table of land creature types. It is immutable, so any thread may read it.
#pragma once

#include <vector>

#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "wildlife/creatures/creature_type.h"

class c_skeleton_library;

enum e_creature_flag : uint32_t
{
    creature_can_be_carried = 0x1,
    creature_can_be_seated = 0x2,
    creature_answers_whistle = 0x4,
    creature_fetches = 0x8,
    creature_is_predator = 0x10,
    creature_drags_prey = 0x20,      // its bite seizes a character instead of knocking them back
    creature_finds_survivors = 0x40, // barks at them
    creature_is_shy = 0x80,          // flees from characters within 10 m
    creature_is_very_shy = 0x100,    // flees from characters within 100 m
    creature_is_swimmer = 0x200,
    creature_can_be_petted = 0x400,
    creature_is_zombie = 0x800
};

enum class e_creature_sound : uint8_t
{
    idle = 0,
    alert = 1,
    hurt = 2
};

// Lengths are in model units, which a creature's scale turns into meters.
struct c_creature_definition
{
    static constexpr float mass = 20;     // per unit of scale
    static constexpr float turn_rate = 5; // radians per second
    static constexpr int32_t axis_x = 1, axis_y = 2, axis_z = 3;

    const mm_string& get_seasonal_mesh() const;
    // Returns sound bank slots. The list is empty for an unknown kind.
    const std::vector<int32_t>& get_sounds(e_creature_sound kind) const;

    int32_t type = 0;
    int32_t animation_source_type = 0; // the type whose skeleton supplies the clips
    float capsule_radius = 0;
    float capsule_length = 0;
    float leg_height = 0; // from the body's center down to the foot spheres
    mm_vec3 model_offset; // of the mesh from the body's center
    mm_vec3 mouth_offset; // of a carried object from the jaw bone
    float scale = 1;
    float health = 1; // in hundreds of points
    float speed = 1;
    float walk_animation_rate = 0; // per unit of speed
    float run_animation_rate = 0;
    uint32_t flags = 0; // e_creature_flag
    int32_t capsule_axis = axis_z;
    mm_string mesh;
    mm_string mesh_halloween;
    mm_string mesh_christmas;
    std::vector<int32_t> idle_sounds;
    std::vector<int32_t> alert_sounds;
    std::vector<int32_t> hurt_sounds;
};

const c_creature_definition* get_creature_definition(int32_t type); // null for an unknown type
mm_string get_creature_type_name(int32_t type);                     // in the current language

// Reads the skeletons of all types for the current season, so that no tick has to.
void load_creature_skeletons(c_skeleton_library& library);
