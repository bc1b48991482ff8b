#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "server/application_state_game.h"

// What the own player does, for the next request message.
void c_application_state_game::collect_local_requests(mm_network_api& network, c_request_list& out)
{
    for (const mm_string& line : chat_lines)
        queue_send_chat_message(out, line);
    chat_lines.clear();
    for (std::unique_ptr<c_client_to_server_request> request; network.requests.pop(request);)
        out.push_back(std::move(request));

    if (++voice_state_counter == 15)
    {
        voice_state_counter = 0;
        record_sender<c_client_to_server_request_update_voice_state>()(out, is_voice_active);
    }
    if (++statistics_counter == 60)
    {
        statistics_counter = 0;
        record_sender<c_client_to_server_request_set_net_stats>()(out, network.network_tick,
                                                                  {local_step_rate, received_update_lists.size(), 0});
    }
}
