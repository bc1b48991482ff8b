// The work that scripts leave for the end of their tick: HTTP requests and component actions.
#include "scripting/host/script_host.h"

#include "environment/expiring_records.h"
#include "platform/http_task.h"
#include "platform/platform.h"
#include "scripting/operators/script_operators.h"

void c_playlist_script_host::queue_http_request(uint32_t port, const mm_string& request)
{
    constexpr uint32_t timeout_ms = 5000;
    if (http_pending.size() >= max_pending_http_requests)
    {
        http_refused.push_back({port, request});
        return;
    }
    http_pending.push_back(std::make_unique<mm_http_manager_task>())
        ->set_request("127.0.0.1", request, timeout_ms, port);
}

void c_playlist_script_host::process_http_requests(mm_platform& platform)
{
    http_platform = &platform;
    if (!http_pending.empty() && http_in_flight.size() < max_http_requests_in_flight)
        platform.http_thread.push_task(http_in_flight.push_back(http_pending.pop_front()).get());
    for (uint32_t i = 0; i < http_in_flight.size();)
    {
        if (http_in_flight[i]->get_result() == http_unfinished)
        {
            ++i;
            continue;
        }
        const std::unique_ptr<mm_http_manager_task> task = http_in_flight.take_at(i);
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
