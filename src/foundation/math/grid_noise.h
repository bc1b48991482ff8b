// Smooth noise over a grid of cells: the game samples it for variation from place to place.
#pragma once

#include "foundation/math/vector.h"

// The same place, cell size and seed always give the same value; neighboring cells join without seams.
float gradient_noise_2d_seeded(mm_vec2i cell_size, float x, float y, uint32_t seed);

// Repeats from cell to cell and grows with the cell size; 0 at the corners and centers of the cells.
float gradient_noise_2d(mm_vec2i cell_size, float x, float y);
float gradient_noise_2d_at(mm_vec2i cell_size, int32_t x, int32_t y);
