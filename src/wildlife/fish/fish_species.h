// The table of fish species, and which of them live at a position. It is immutable, so any thread may read it.
#pragma once

#include <optional>

#include "foundation/math/vector.h"

inline constexpr int32_t fish_species_count = 43;

struct c_fish_species
{
    const char* display_name;
    const char* mesh_path;
    float length; // meters at scale 1
    bool flag;
    float latitude; // 0 at z = -25 km to 1 at z = +25 km
    float depth;    // 0 at the surface to 1 at 500 m
};

extern const c_fish_species fish_species_table[fish_species_count];

constexpr bool is_fish_species(int32_t species)
{
    return species >= 0 && species < fish_species_count;
}

// Returns a bit for each species that lives in a cell of the 10 x 10 habitat grid.
uint64_t get_fish_habitat_mask(uint32_t latitude_cell, uint32_t depth_cell);
// Picks a species from the four cells around the position. `random` is a 15-bit random value.
std::optional<int32_t> choose_fish_species(const mm_vec3d& position, int32_t random);
