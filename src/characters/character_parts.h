// The meshes that a character is drawn from, and their file names.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

struct c_character_visual_data;

enum class e_character_part : uint32_t
{
    body, // also has the skeleton and the clips
    clothing,
    special_outfit,
    hat,
    glasses,
    mask,
    hair,
    eyebrows,
    moustache,
    beard,
    parachute,
    // Loaded for every character, because a seat or an outfit can put them on.
    pilot_helmet,
    headset,
    helicopter_helmet,
    gas_mask,
    count
};

// Returns the mesh number of a part in an appearance: 0 for none, and for a number that the part doesn't have.
int32_t get_character_part_number(const c_character_visual_data& appearance, e_character_part part);

// Returns, for example, "meshes/survivor_male.anim" for the body and "meshes/survivor_male_hat_6.anim" for a hat.
mm_string get_character_part_path(bool is_male, e_character_part part, int32_t number);

// Returns the appearance's color for a mesh with a name such as "skin", "chest" or "hat". Returns null for other
// meshes, which keep their vertex colors.
const mm_color8* get_character_mesh_color(const c_character_visual_data& appearance, std::string_view mesh_name);
