#include "logic/lua/script_account.h"

#include "foundation/math/values.h"

void c_script_account::refill()
{
    int64_t before = time_left;
    while (!time_left.compare_exchange_weak(before, min(before + time_for_a_tick, max_time)))
    {
    }
}

bool c_script_account::take_memory(size_t bytes)
{
    if (memory_taken.fetch_add(bytes) + bytes <= max_memory)
        return true;
    memory_taken -= bytes;
    return false;
}
