#include "foundation/log.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "platform/p2p/account.h"

// Finds a joined remote peer. Peer 0 is the server itself and can't be changed.
static mm_network_peer* find_remote_peer(mm_network_api& network, uint16_t id)
{
    return id != 0 ? network.find_joined_peer(id) : nullptr;
}

// Also finds a peer that holds a place but is still loading.
static mm_network_peer* find_admitted_peer(mm_network_api& network, uint16_t id)
{
    mm_network_peer* const peer = id != 0 ? network.find_peer(id) : nullptr;
    return peer && peer->state != mm_network_peer::connected ? peer : nullptr;
}

static void store_lists(mm_network_api& network, mm_file_system& files)
{
    if (save_server_config(network.settings, files))
        return;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        c_event_list* const events = peer->is_admin ? peer->get_events() : nullptr;
        if (events)
            send_record<c_server_to_client_event_chat_message>(
                *events, "This couldn't be stored yet. The server's log says why.", "[Server]");
    }
}

void mm_network_api::announce(const mm_network_peer& peer, const char* text, bool send_rights)
{
    if (send_rights)
        log_line("Peer %u, account %s, now has %s: %s", peer.peer_id, std::to_string(peer.steam_id).c_str(),
                 peer.is_admin        ? "administrator rights"
                 : peer.is_authorized ? "the right to build"
                                      : "no rights",
                 peer.name.c_str());
    for (mm_network_peer* const told : joined_peers)
    {
        c_event_list* const events = told->get_events();
        if (!events || told->leave_reason != e_leave_reason::disconnected) // a kicked player learns it otherwise
            continue;
        if (send_rights)
            send_record<c_server_to_client_event_update_peer_data>(*events, peer.peer_id, peer.is_admin,
                                                                   peer.is_authorized);
        send_record<c_server_to_client_event_chat_message>(*events, text + peer.name, "[Server]");
    }
}

void mm_network_api::kick_peer(uint16_t id)
{
    mm_network_peer* const peer = find_admitted_peer(*this, id);
    if (!peer || settings.is_admin(peer->steam_id))
        return;
    peer->leave_reason = e_leave_reason::kicked;
    peers_to_remove.push_back(id);
    log_line("Kicked peer %u, account %s: %s", id, std::to_string(peer->steam_id).c_str(), peer->name.c_str());
    announce(*peer, "Kicked ", false);
}

void mm_network_api::ban_peer(mm_file_system& files, uint16_t id)
{
    if (const mm_network_peer* const peer = find_admitted_peer(*this, id))
        ban_account(files, {id, peer->steam_id, peer->name});
}

void mm_network_api::ban_account(mm_file_system& files, const c_player_account& player)
{
    if (settings.is_admin(player.steam_id))
        return;
    for (const auto& peer : peers)
        if (peer->steam_id == player.steam_id && !peer->is_loopback)
        {
            peer->leave_reason = e_leave_reason::banned;
            peers_to_remove.push_back(peer->peer_id);
        }
    store_ban(files, player);
    const std::string peer = player.peer_id != 0 ? "peer " + std::to_string(player.peer_id) + ", " : "";
    log_line("Banned %saccount %s%s%s", peer.c_str(), std::to_string(player.steam_id).c_str(),
             player.name.empty() ? "" : ": ", player.name.c_str());
    if (player.name.empty())
        return;
    const mm_string text = "[Server] Banned " + player.name;
    if (const mm_network_peer* const banned = player.peer_id != 0 ? find_peer(player.peer_id) : nullptr)
        send_to_others<c_server_to_client_event_chat_message>(*banned, text, mm_string("[Server]"));
    else
        send_to_all<c_server_to_client_event_chat_message>(text, mm_string("[Server]"));
}

void mm_network_api::unban_account(mm_file_system& files, uint64_t account)
{
    mm_string name;
    for (const c_listed_account& banned : settings.blacklist)
        if (banned == account && !banned.name.empty())
            name = banned.name;
    while (settings.blacklist.remove_value(account))
        ;
    store_lists(*this, files);
    log_line("Unbanned account %s%s%s", std::to_string(account).c_str(), name.empty() ? "" : ": ", name.c_str());
    if (!name.empty())
        send_to_all<c_server_to_client_event_chat_message>("Unbanned " + name, mm_string("[Server]"));
}

void mm_network_api::store_ban(mm_file_system& files, const c_player_account& player)
{
    if (settings.ban({player.steam_id, player.name}))
        log_line("The ban takes away the rights of %s.", describe_account(player.steam_id).c_str());
    store_lists(*this, files);
}

std::optional<c_player_account> mm_network_api::find_account(uint64_t number) const
{
    const auto is_wanted = [&](const c_player_account& player)
    { return player.peer_id == number || player.steam_id == number; };
    for (const auto& peer : peers)
        if (c_player_account player = {peer->peer_id, peer->steam_id, peer->name};
            !peer->is_loopback && peer->state != mm_network_peer::connected && is_wanted(player))
            return player;
    const auto departed = std::find_if(departed_players.rbegin(), departed_players.rend(), is_wanted);
    if (departed != departed_players.rend())
        return *departed;
    if (!is_account_id(number))
        return {};
    return c_player_account{.steam_id = number, .name = settings.find_name(number)};
}

void mm_network_api::add_admin(mm_file_system& files, uint16_t id)
{
    mm_network_peer* const peer = find_remote_peer(*this, id);
    if (!peer)
        return;
    if (!settings.is_admin(peer->steam_id))
        settings.admins.push_back({peer->steam_id, peer->name});
    peer->is_admin = peer->is_authorized = true;
    store_lists(*this, files);
    announce(*peer, "Admin ", true);
}

void mm_network_api::remove_admin(mm_file_system& files, uint16_t id)
{
    mm_network_peer* const peer = find_remote_peer(*this, id);
    if (!peer)
        return;
    while (settings.admins.remove_value(peer->steam_id))
    {
    }
    peer->is_admin = false;
    peer->is_authorized = settings.is_authorized(peer->steam_id);
    store_lists(*this, files);
    announce(*peer, "De-Admin ", true);
}

void mm_network_api::add_auth(mm_file_system& files, uint16_t id)
{
    mm_network_peer* const peer = find_remote_peer(*this, id);
    if (!peer)
        return;
    peer->is_authorized = true;
    settings.add_authorized({peer->steam_id, peer->name});
    store_lists(*this, files);
    announce(*peer, "Authed ", true);
}

void mm_network_api::remove_auth(mm_file_system& files, uint16_t id)
{
    mm_network_peer* const peer = find_remote_peer(*this, id);
    if (!peer)
        return;
    peer->is_authorized = false;
    while (settings.authorized.remove_value(peer->steam_id))
    {
    }
    store_lists(*this, files);
    announce(*peer, "De-Authed ", true);
}
