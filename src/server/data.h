// The server's top-level objects. server_main owns the only instance.
#pragma once

#include <memory>

#include "platform/p2p/p2p_service.h"
#include "platform/platform.h"

class c_application_data;
class c_application_state_game;
class mm_network_api;

namespace tidewright_server
{

class data final : public mm_platform
{
public:
    data();
    ~data();

    const std::shared_ptr<mm_network_api> network;
    const std::unique_ptr<c_application_data> application_data;
    const std::unique_ptr<c_application_state_game> application_state;

private:
    void on_servers_connected(const mm_p2p_event& event);

    mm_p2p_callback servers_connected;
};

} // namespace tidewright_server

// Updates what the query port reports about the server.
void update_steam_server_values(bool has_password, uint32_t max_players, const mm_string& name, bool is_custom);
