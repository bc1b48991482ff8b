// The work that scripts leave for the end of their tick: HTTP requests and component actions.
#include "scripting/host/script_host.h"

#include "environment/expiring_records.h"
#include "platform/http_task.h"
#include "platform/platform.h"
#include "scripting/operators/script_operators.h"

void c_playlist_script_host::queue_http_request(const c_lua_script& sender, uint32_t port, const mm_string& request)
{
    constexpr uint32_t timeout_ms = 5000;
    if (std::ranges::count(http_pending, &sender, &http_request::sender) >= max_pending_http_requests)
    {
        http_refused.push_back({port, request});
        return;
    }
    http_pending.push_back({&sender, std::make_unique<mm_http_manager_task>()})
        .task->set_request("127.0.0.1", request, timeout_ms, port);
}

// Starts the oldest request of each addon whose port isn't busy with an earlier one of the same addon.
void c_playlist_script_host::start_http_requests()
{
    std::set<const c_lua_script*> served;
    for (uint32_t i = 0; i < http_pending.size();)
    {
        const http_request& next = http_pending[i];
        const auto is_in_way = [&](const http_request& other)
        { return other.sender == next.sender && other.task->port == next.task->port; };
        if (served.contains(next.sender) || std::ranges::any_of(http_in_flight, is_in_way) ||
            std::ranges::count(http_in_flight, next.sender, &http_request::sender) >= max_http_requests_in_flight)
        {
            ++i;
            continue;
        }
        served.insert(next.sender);
        const http_request& started = http_in_flight.push_back(http_pending.take_at(i));
        http_platform->http_threads.push_task(started.task.get(),
                                              mm_http_threads::get_lane(started.sender, started.task->port));
    }
}

void c_playlist_script_host::process_http_requests(mm_platform& platform)
{
    http_platform = &platform;
    start_http_requests();
    for (uint32_t i = 0; i < http_in_flight.size();)
    {
        if (http_in_flight[i].task->get_result() == http_unfinished)
        {
            ++i;
            continue;
        }
        const std::unique_ptr<mm_http_manager_task> task = http_in_flight.take_at(i).task;
        call_http_reply(task->port, task->path, task->response);
    }
    for (const refused_request& refused : std::exchange(http_refused, {}))
        call_http_reply(refused.port, refused.request, "too many requests");
}

void c_playlist_script_host::process_component_actions(
    c_script_operators& operators, mm_network_api& network,
    const std::function<bool(c_scene_vehicle_component_base&)>& is_held)
{
    constexpr uint32_t lifetime = 6; // ticks for which a button stays pressed
    remove_ended(component_actions,
                 [&](c_script_component_action& action)
                 {
                     const bool has_ended = action.age == lifetime;
                     if (action.age++ == 0 || (has_ended && action.kind == c_script_component_action::button_press))
                         operators.apply_component_action(network, action, has_ended, is_held);
                     return has_ended;
                 });
}
