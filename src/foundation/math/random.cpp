#include "foundation/math/random.h"

#include "foundation/assert.h"
#include "foundation/math/vector.h"

#include <atomic>

static constexpr float largest = 32767.0f;

static std::atomic<uint32_t> shared_state = 1;

void mm_srand(uint32_t seed)
{
    shared_state.store(seed, std::memory_order_relaxed);
}

int32_t mm_rand()
{
    uint32_t before = shared_state.load(std::memory_order_relaxed);
    for (;;)
    {
        uint32_t after = before;
        const int32_t value = random_lcg_next(after);
        if (shared_state.compare_exchange_weak(before, after, std::memory_order_relaxed))
            return value;
    }
}

float random_range_f32(float min, float max)
{
    return min + static_cast<float>(mm_rand()) / largest * (max - min);
}

uint16_t random_range_u16(uint16_t min, uint16_t max)
{
    mm_assert(min < max);
    return static_cast<uint16_t>(min + mm_rand() % (max - min));
}

mm_vec3 random_vec3(float extent)
{
    const float x = random_range_f32(-extent, extent), y = random_range_f32(-extent, extent);
    return {x, y, random_range_f32(-extent, extent)};
}

int32_t random_lcg_next(uint32_t& state)
{
    state = state * 214013 + 2531011;
    return static_cast<int32_t>(state >> 16 & 0x7FFF);
}

float random_lcg_range_f32(uint32_t& state, float min, float max)
{
    return min + static_cast<float>(random_lcg_next(state)) / largest * (max - min);
}

uint16_t random_lcg_range_u16(uint32_t& state, uint16_t min, uint16_t max)
{
    return static_cast<uint16_t>(min + random_lcg_next(state) % (max - min + 1));
}

int16_t random_lcg_range_i16(uint32_t& state, int16_t min, int16_t max)
{
    return static_cast<int16_t>(min + random_lcg_next(state) % (max - min + 1));
}
