// Pseudo-random numbers. Results that must agree between machines use the seeded functions.
#pragma once

#include <cstdint>

struct mm_vec3;

// 0 to 32767, from one sequence that all threads share.
int32_t mm_rand();
void mm_srand(uint32_t seed); // reseeds the shared sequence

float random_range_f32(float min, float max);          // includes both ends
uint16_t random_range_u16(uint16_t min, uint16_t max); // excludes max, which must be greater than min
mm_vec3 random_vec3(float extent);                     // each component from -extent to extent

// The seeded sequence: the caller owns the state, and equal states give equal numbers.
int32_t random_lcg_next(uint32_t& state); // 0 to 32767
float random_lcg_range_f32(uint32_t& state, float min, float max);
uint16_t random_lcg_range_u16(uint32_t& state, uint16_t min, uint16_t max); // includes max
int16_t random_lcg_range_i16(uint32_t& state, int16_t min, int16_t max);
