#include "platform/application_data.h"

#include "foundation/clock.h"
#include "platform/http_task.h"
#include "platform/p2p/p2p_event.h"
#include "platform/platform.h"

#include <algorithm>

c_application_data::c_application_data(std::shared_ptr<mm_network_api> network_api, uint64_t& target,
                                       std::shared_ptr<c_character_visual_data> character_looks,
                                       mm_p2p_service& service)
    : last_http_start(get_time_milliseconds()), network(std::move(network_api)), connect_target(target)
{
    settings.character_looks = std::move(character_looks);
    join_callback.open<&c_application_data::on_join_requested>(service, e_p2p_event::join_requested, *this);
}

c_application_data::~c_application_data() = default;

void c_application_data::select_map_marks(uint32_t world_seed)
{
    if (map_marks.world_seed == world_seed)
        return;
    const c_map_marks left = std::exchange(map_marks, {.world_seed = world_seed});
    const auto known = std::ranges::find(earlier_map_marks, world_seed, &c_map_marks::world_seed);
    if (known != earlier_map_marks.end())
    {
        map_marks = *known;
        earlier_map_marks.erase(known);
    }
    if (left.mission || left.waypoint)
        earlier_map_marks.insert(earlier_map_marks.begin(), left);
    if (earlier_map_marks.size() > max_earlier_map_marks)
        earlier_map_marks.pop_back();
}

void c_application_data::add_http_task(std::unique_ptr<mm_http_manager_task> task)
{
    pending_http_tasks.push_back(std::move(task));
}

void c_application_data::update_http_tasks(mm_platform& platform)
{
    constexpr uint32_t start_interval_ms = 2000;
    const uint32_t now = get_time_milliseconds();
    if (!pending_http_tasks.empty() && now - last_http_start > start_interval_ms)
    {
        last_http_start = now;
        running_http_tasks.push_back(pending_http_tasks.pop_front());
        const mm_http_manager_task& task = *running_http_tasks.back();
        platform.http_threads.push_task(running_http_tasks.back().get(), mm_http_threads::get_lane(nullptr, task.port));
    }
    for (uint32_t i = running_http_tasks.size(); i-- > 0;)
        if (running_http_tasks[i]->get_result() != http_unfinished)
            running_http_tasks.remove_at(i);
}

void c_application_data::on_join_requested(const mm_p2p_event& event)
{
    constexpr std::string_view command = "+connect ";
    std::string_view text = event.connect_text;
    if (!text.starts_with(command))
        return;
    text.remove_prefix(command.size());
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    uint64_t server = 0; // stays 0 without a number
    std::from_chars(text.data(), text.data() + text.size(), server);
    connect_target = server;
    join_requested = true;
}
