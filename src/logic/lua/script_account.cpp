#include "logic/lua/script_account.h"

#include "foundation/assert.h"
#include "foundation/math/values.h"
#include "logic/lua/script_schedule.h"

void c_script_account::refill()
{
    int64_t before = time_left;
    while (!time_left.compare_exchange_weak(before, min(before + time_for_a_tick, max_time)))
    {
    }
}

void c_script_account::shorten_turns()
{
    constexpr int64_t shortest = 2 * time_for_a_tick; // A script that can pause does so after one tick's time.
    *max_turn = max(*max_turn / 2, shortest);
}

void c_script_account::count_stopped_script(bool held_up_game)
{
    ++stopped_scripts;
    nuisances += held_up_game;
}

bool c_script_account::take_memory(size_t bytes)
{
    if ((memory_taken += bytes) <= max_memory && (!share || share->take_memory(bytes)))
        return true;
    memory_taken -= bytes;
    return false;
}

void c_script_account::release_memory(size_t bytes)
{
    memory_taken -= bytes;
    if (share)
        share->release_memory(bytes);
}

void c_script_account::join(std::shared_ptr<c_script_share> owners_share)
{
    mm_assert(!share && memory_taken == 0);
    share = std::move(owners_share);
    max_turn = share->max_turn;
}
