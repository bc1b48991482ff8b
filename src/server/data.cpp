#include "server/data.h"

#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/machine/console.h"
#include "platform/p2p/p2p_service.h"
#include "serialisation/characters/character_visual_data.h"
#include "server/application/application_state_game.h"

tidewright_server::data::data()
    : network(std::make_shared<mm_network_api>()),
      application_data(std::make_unique<c_application_data>(network, network->connect_target_steam_id,
                                                            std::make_shared<c_character_visual_data>())),
      application_state(std::make_unique<c_application_state_game>())
{
    servers_connected.open<&data::on_servers_connected>(get_p2p_service(), e_p2p_event::servers_connected, *this);
}

tidewright_server::data::~data() = default;

void tidewright_server::data::on_servers_connected(const mm_p2p_event&)
{
    print_line("Ready for players.");
    update_steam_server_values(false, 32, "Tidewright Server", false);
}

void update_steam_server_values(bool has_password, uint32_t max_players, const mm_string& name, bool is_custom)
{
    mm_p2p_service& service = get_p2p_service();
    service.SetMapName(is_custom ? "Custom" : "Career");
    service.SetPasswordProtected(has_password);
    service.SetServerName(name.c_str());
    service.SetGameDescription("Tidewright");
    service.SetMaxPlayerCount(max_players);
}
