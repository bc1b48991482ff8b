#include "logic/lua/script_schedule.h"

#include <algorithm>
#include <vector>

bool c_script_share::take_turn(uint32_t& last_round)
{
    if (last_round == round)
        return false;
    if (!has_time())
    {
        is_script_waiting = true;
        return false;
    }
    last_round = round;
    return true;
}

bool c_script_share::take_memory(size_t bytes)
{
    const size_t taken = memory_taken += bytes, total = *total_memory += bytes;
    // The same as taken <= (max_total_memory - others) / part_of_rest, but `others` could be negative for a moment
    // while another thread takes memory.
    if (total + (part_of_rest - 1) * taken <= max_total_memory)
        return true;
    release_memory(bytes);
    was_memory_refused = true;
    return false;
}

void c_script_share::release_memory(size_t bytes)
{
    memory_taken -= bytes;
    *total_memory -= bytes;
}

std::shared_ptr<c_script_share> c_script_schedule::get_share(uint64_t owner)
{
    std::shared_ptr<c_script_share>& share = shares[owner];
    if (!share)
    {
        share = std::make_shared<c_script_share>();
        share->time_left = time_for_a_tick;
        share->tick_time = tick_time;
        share->total_memory = total_memory;
    }
    return share;
}

void c_script_schedule::begin_tick()
{
    *tick_time = 0;
    std::erase_if(shares, [](const auto& entry) { return entry.second.use_count() == 1; });
    std::vector<c_script_share*> by_need; // the least first, so that the others get what these leave
    for (const auto& [owner, share] : shares)
    {
        by_need.push_back(share.get());
        share->were_scripts_waiting = share->is_script_waiting.exchange(false);
        share->round += !share->were_scripts_waiting;
    }
    std::ranges::sort(by_need, std::greater(), [](const c_script_share* share) { return share->time_left.load(); });
    int64_t left = time_for_a_tick;
    auto waiting = static_cast<int64_t>(by_need.size());
    for (c_script_share* const share : by_need)
    {
        const int64_t need = time_for_a_tick - share->time_left;
        const int64_t given = std::clamp<int64_t>(need, 0, left / waiting--);
        share->time_left += given;
        left -= given;
    }
}

c_script_schedule& get_script_schedule()
{
    static c_script_schedule schedule;
    return schedule;
}
