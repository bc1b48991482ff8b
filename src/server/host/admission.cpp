// Admission of connecting players, and the dispatch of their messages.
#include "server/host/session_host.h"

#include "characters/character.h"
#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "network/account_budget.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/player_text.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/host/version_exempt_accounts.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

constexpr uint32_t max_waiting_ms = 60000;   // time allowed from connecting to admission
constexpr uint32_t max_loading_ticks = 7500; // 120 s from admission to joining
constexpr uint32_t max_refused_ticks = 150;  // time for the refusal to arrive
constexpr uint32_t max_handshakes = 8;       // per connection

template <class list> bool contains(const list& values, uint64_t value)
{
    return std::find(values.begin(), values.end(), value) != values.end();
}

// Decodes upper-case hexadecimal digits. Any other character truncates the ticket, which makes it invalid.
std::vector<uint8_t> decode_ticket(std::string_view text)
{
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::vector<uint8_t> ticket;
    for (size_t i = 0; i + 1 < text.size(); i += 2)
    {
        const size_t high = digits.find(text[i]);
        const size_t low = digits.find(text[i + 1]);
        if (high == digits.npos || low == digits.npos)
            break;
        ticket.push_back(static_cast<uint8_t>(high * 16 + low));
    }
    return ticket;
}

bool is_known_version(const mm_network_peer& peer, std::string_view version)
{
    return version == network_version || version.starts_with('d') || // developer builds
           contains(version_exempt_accounts(), peer.steam_id);
}

// Returns whether `other` is an admitted remote player other than `peer`.
bool is_other_player(const mm_network_peer& other, const mm_network_peer& peer)
{
    return &other != &peer && !other.is_loopback && other.state != mm_network_peer::connected;
}

// Returns the players who occupy the other places. An older connection of the same account doesn't count, since it is
// about to end, nor does a player who is being removed.
std::vector<mm_network_peer*> find_other_players(const mm_network_api& network, const mm_network_peer& peer)
{
    std::vector<mm_network_peer*> others;
    for (const auto& other : network.peers)
        if (is_other_player(*other, peer) && other->steam_id != peer.steam_id &&
            !contains(network.peers_to_remove, other->peer_id))
            others.push_back(other.get());
    return others;
}

// New accounts cost nothing, so one computer could take all places. If one address holds more than half of them, and
// more than a family needs, returns the latest of its players who have no rights, whose place somebody from elsewhere
// or with rights gets. Otherwise returns null.
mm_network_peer* find_place_to_give(mm_network_api& network, const mm_network_peer& newcomer)
{
    std::map<std::string_view, std::vector<mm_network_peer*>> players; // by address
    for (mm_network_peer* const other : find_other_players(network, newcomer))
        players[other->address].push_back(other);
    const auto crowd = std::ranges::max_element(players, {}, [](const auto& entry) { return entry.second.size(); });
    const size_t count = crowd->second.size();
    constexpr size_t family_size = 4;
    if (count <= family_size || 2 * count <= network.max_players || crowd->first.empty())
        return nullptr;
    constexpr uint32_t interval_ticks = 37500; // ten minutes
    const std::string address(crowd->first);
    if (network.take_text(/*account*/ 0, ("full: " + address).c_str(), interval_ticks))
        log_line("The server is full, and address %s holds %zu of the %u places. Its latest players without rights "
                 "make room for players from other addresses. To keep them out, block the address in the firewall, "
                 "set a password or a whitelist, or type ?ban and their peer id.",
                 address.c_str(), count, network.max_players);
    if (newcomer.address == address && !network.settings.is_authorized(newcomer.steam_id))
        return nullptr;
    std::erase_if(crowd->second, [&](const mm_network_peer* player)
                  { return player->is_admin || network.settings.is_authorized(player->steam_id); });
    const auto latest = std::ranges::max_element(crowd->second, {}, &mm_network_peer::admitted_tick);
    return latest != crowd->second.end() ? *latest : nullptr;
}

// Reasons for refusing a player. The numbers are part of the protocol.
enum e_refusal : uint32_t
{
    admitted = UINT32_MAX,
    password_missing = 0,
    password_wrong = 1,
    other_version = 2,
    server_full = 3,
    second_guest = 4, // a session hosted by a player allows only one guest
    not_on_whitelist = 5,
    banned = 6,
    already_joined = 8, // with the same account. Not sent: the handshake waits until the older connection is closed
    ticket_refused = 9
};

const char* get_refusal_text(e_refusal refusal)
{
    switch (refusal)
    {
    case password_missing:
        return "they gave no password";
    case password_wrong:
        return "the password is wrong";
    case other_version:
        return "their game has another version";
    case server_full:
        return "the server is full";
    case second_guest:
        return "the session has a guest already";
    case not_on_whitelist:
        return "they aren't on the whitelist";
    case banned:
        return "they are banned";
    case ticket_refused:
        return "their account can't be verified";
    case already_joined:
    case admitted:
        break;
    }
    return "";
}

e_refusal check_handshake(const c_session& session, const c_application_state_game& application,
                          const mm_network_peer& peer, const c_network_message_client_to_server_handshake& handshake)
{
    mm_network_api& network = session.network;
    const c_server_settings& settings = network.settings;
    if (peer.is_loopback)
        return admitted;
    if (!is_known_version(peer, handshake.version))
        return other_version;
    // Administrators must get in to remove somebody.
    const size_t player_count = find_other_players(network, peer).size();
    const bool is_full = player_count >= network.max_players && !settings.is_admin(peer.steam_id);
    mm_network_peer* const giving = is_full ? find_place_to_give(network, peer) : nullptr;
    if (is_full && !giving)
        return server_full;
    if (!g_is_dedicated_server && player_count > 0)
        return second_guest;
    if (!settings.whitelist.empty() && !contains(settings.whitelist, peer.steam_id))
        return not_on_whitelist;
    if (contains(settings.blacklist, peer.steam_id))
        return banned;
    if (g_is_dedicated_server && !network.password.empty() && handshake.password != network.password)
        return handshake.password.empty() ? password_missing : password_wrong;
    e_refusal result = admitted;
    for (const auto& other : network.peers)
    {
        if (is_other_player(*other, peer) && other->steam_id == peer.steam_id)
        {
            network.remove_later(*other, "their account joined again on another connection");
            result = already_joined;
        }
    }
    if (result == admitted && g_is_dedicated_server &&
        !application.is_ticket_valid(decode_ticket(handshake.auth_ticket), peer.steam_id))
        return ticket_refused;
    if (result == admitted && giving)
    {
        giving->leave_reason = e_leave_reason::gave_place;
        network.remove_later(*giving, "the server is full and most players have their address");
    }
    return result;
}

// Names the peer, and stores the name if the account has rights. It is theirs from then on, even if somebody without
// rights has it now.
void name_peer(mm_network_api& network, mm_network_peer& peer, const mm_string& wanted_name)
{
    mm_ring_queue<mm_string> names = network.settings.get_names_owned_by_others(peer.steam_id);
    network.settings.set_name(peer.steam_id, clean_player_name(wanted_name, names));
    for (const auto& other : network.peers)
        if (other.get() != &peer && other->state != mm_network_peer::connected)
            names.push_back(other->name);
    peer.name = clean_player_name(wanted_name, names);
}

void admit(const c_session& session, mm_network_peer& peer, const mm_string& name)
{
    c_content_pack_mask content;
    content.set_from_flags();
    auto reply = std::make_unique<c_network_message_server_to_client_handshake>();
    reply->seed = session.scene.clock->world_seed;
    reply->peer_id = peer.peer_id;
    reply->max_players = session.network.max_players;
    reply->content_mask = content.mask;
    reply->game_settings = write_binary([](mm_archive& archive) { get_game_settings().serialize(archive); });
    peer.list_queue.push_back(std::move(reply));

    peer.is_host = peer.is_loopback;
    name_peer(session.network, peer, name);
    if (!peer.is_loopback && !peer.admitted_tick)
    {
        log_line("Admitted peer %u, %s: %s", peer.peer_id, session.network.describe_account(peer).c_str(),
                 peer.name.c_str());
        static_cast<void>(session.network.get_budget(peer).admissions.take(session.network.network_tick));
        static_cast<void>(session.network.get_address_budget(peer).admissions.take(session.network.network_tick));
    }
    session.network.admit_peer(peer);
    if (peer.is_loopback)
    {
        peer.is_admin = peer.is_authorized = true;
        peer.steam_id = 0;
    }
}

// Returns false if the account's previous connection has to be closed first.
bool handle_handshake(const c_session& session, const c_application_state_game& application, mm_network_peer& peer,
                      const c_network_message_client_to_server_handshake& handshake)
{
    if (peer.state == mm_network_peer::joined && !peer.is_loopback)
        return true;
    if (++peer.handshake_count > max_handshakes)
    {
        if (peer.handshake_count == max_handshakes + 1)
        {
            session.network.warn_about_peer(peer, "tried to join too often and is disconnected");
            session.network.peers_to_remove.push_back(peer.peer_id);
        }
        peer.state = mm_network_peer::connected;
        return true;
    }
    const e_refusal refusal = check_handshake(session, application, peer, handshake);
    if (refusal == already_joined)
        return false;
    if (refusal == admitted)
        return admit(session, peer, handshake.name), true;
    if (session.network.take_stranger_line(peer))
    {
        const mm_string version = clean_chat_line(handshake.version.view().substr(0, 20));
        const mm_string versions = mm_string(" (") + version + " instead of " + network_version + ")";
        log_line("Refused %s, because %s%s: %s", session.network.describe_account(peer).c_str(),
                 get_refusal_text(refusal), refusal == other_version ? versions.c_str() : "",
                 clean_player_name(handshake.name).c_str());
    }
    const mm_ring_queue<c_listed_account>& blacklist = session.network.settings.blacklist;
    const auto times = refusal == banned ? std::count(blacklist.begin(), blacklist.end(), peer.steam_id) : 1;
    for (auto i = times; i > 0; --i)
        queue_fail_handshake(peer.list_queue, refusal);
    peer.state = mm_network_peer::connected;
    mm_network_api& network = session.network;
    peer.refused_tick = peer.refused_tick.value_or(network.network_tick);
    network.get_budget(peer).next_handshake_tick = network.network_tick + c_account_budget::refusal_wait_ticks;
    if (refusal == password_wrong)
        static_cast<void>(network.get_address_budget(peer).wrong_passwords.take(network.network_tick));
    return true;
}

// Returns whether the peer will be removed at the end of this update.
bool is_leaving(const mm_network_api& network, const mm_network_peer& peer)
{
    return contains(network.peers_to_remove, peer.peer_id) ||
           std::ranges::any_of(
               peer.incoming, [](const auto& message)
               { return message->type_id == network_record_id<c_network_message_client_to_server_disconnect>; });
}

bool has_character(const c_scene& scene, uint64_t account)
{
    return std::ranges::any_of(scene.dynamics->objects, [&](const auto& object)
                               { return object->char_steam_id == account && !object->is_marked_for_removal(); });
}

// New accounts cost nothing, so those of an address wait while too many of them have joined or have guessed the
// password. Players with rights don't, and whoever has a character has given the password before.
bool must_wait_for_address(const c_session& session, const mm_network_peer& peer,
                           const c_network_message_client_to_server_handshake& handshake)
{
    mm_network_api& network = session.network;
    if (network.settings.is_authorized(peer.steam_id))
        return false;
    const uint32_t tick = network.network_tick;
    const c_address_budget& budget = network.get_address_budget(peer);
    const bool needs_password = !network.password.empty() && !handshake.password.empty();
    return (!peer.admitted_tick && budget.admissions.get_tokens(tick) == 0) ||
           (needs_password && budget.wrong_passwords.get_tokens(tick) == 0 &&
            !has_character(session.scene, peer.steam_id));
}

// A handshake waits after the account was refused, which slows password guessing, while the account or its address has
// joined too often, and until the account's previous connection is gone if that is already leaving.
bool must_handshake_wait(const c_session& session, const mm_network_peer& peer,
                         const c_network_message_client_to_server_handshake& handshake)
{
    if (peer.is_loopback || peer.state == mm_network_peer::joined)
        return false;
    mm_network_api& network = session.network;
    const auto is_leaving_twin = [&](const auto& other)
    { return is_other_player(*other, peer) && other->steam_id == peer.steam_id && is_leaving(network, *other); };
    c_account_budget& budget = network.get_budget(peer);
    if (network.network_tick < budget.next_handshake_tick ||
        (!peer.admitted_tick && budget.admissions.get_tokens(network.network_tick) == 0) ||
        std::ranges::any_of(network.peers, is_leaving_twin))
        return true;
    if (!must_wait_for_address(session, peer, handshake))
        return false;
    network.warn_about_peer(peer, "has to wait, because too many joins or wrong passwords came from that address");
    budget.next_handshake_tick = network.network_tick + c_account_budget::refusal_wait_ticks;
    return true;
}

bool has_timed_out(const mm_network_api& network, const mm_network_peer& peer)
{
    if (peer.is_loopback || peer.state == mm_network_peer::joined)
        return false;
    if (peer.state == mm_network_peer::accepted)
        return peer.admitted_tick && network.network_tick - *peer.admitted_tick > max_loading_ticks;
    return get_time_milliseconds() - peer.connected_ms > max_waiting_ms ||
           (peer.refused_tick && network.network_tick - *peer.refused_tick > max_refused_ticks);
}

// A player who left from a seat may still be in it. Scripts know them as its occupant only under their old peer number.
void announce_join_to_scripts(c_playlist_script_host& scripts, const mm_network_peer& newcomer)
{
    scripts.call_on_player_join(newcomer);
    const c_scene_object_character* const character =
        newcomer.character ? newcomer.character->get_character() : nullptr; // a script may have moved it
    if (character && character->seat)
        scripts.call_on_player_sit(newcomer.peer_id, character->seat_link.vehicle_id, character->seat->get_name());
}

void tell_how_to_authorize(const mm_network_peer& newcomer, mm_network_api& network)
{
    for (mm_network_peer* const peer : network.joined_peers)
    {
        c_event_list* const receiver = peer->is_admin ? peer->get_events() : nullptr;
        if (receiver)
            send_record<c_server_to_client_event_chat_message>(
                *receiver,
                "To authorize " + newcomer.name + " to use workbenches and other tools, type: ?add_auth " +
                    std::to_string(newcomer.peer_id),
                "[Server]");
    }
}

} // namespace

void c_session_host::process_peer_messages()
{
    mm_network_api& network = session.network;
    for (const std::unique_ptr<mm_network_peer>& peer : network.peers)
    {
        if (has_timed_out(network, *peer))
        {
            if (peer->state == mm_network_peer::connected && !peer->refused_tick)
                network.warn_about_peer(*peer, "didn't join in time and is disconnected");
            network.remove_later(*peer, "they didn't finish loading in time");
        }
        while (!peer->incoming.empty())
        {
            if (peer->incoming.front()->type_id == network_record_id<c_network_message_client_to_server_handshake> &&
                must_handshake_wait(
                    session, *peer,
                    static_cast<const c_network_message_client_to_server_handshake&>(*peer->incoming.front())))
                break;
            std::unique_ptr<c_network_message> message = peer->incoming.pop_front();
            switch (message->type_id)
            {
            case network_record_id<c_network_message_client_to_server_handshake>:
                if (!handle_handshake(session, application, *peer,
                                      static_cast<const c_network_message_client_to_server_handshake&>(*message)))
                    peer->incoming.push_front(std::move(message)); // it has to wait now
                break;
            case network_record_id<c_network_message_client_to_server_set_loaded>:
                if (peer->state != mm_network_peer::accepted)
                    break;
                sync_new_peer(*peer);
                announce_join_to_scripts(*session.scene.scripts, *peer);
                if (!peer->is_authorized) // not even by a script
                    tell_how_to_authorize(*peer, network);
                break;
            case network_record_id<c_network_message_client_to_server_request>:
                received_request_messages.push_back(take_message<c_network_message_client_to_server_request>(message));
                received_request_messages.back()->peer_id = peer->peer_id; // never trust the id in the message
                break;
            case network_record_id<c_network_message_client_to_server_request_spawn_vehicle>:
                received_spawn_vehicle_messages.push_back(
                    take_message<c_network_message_client_to_server_request_spawn_vehicle>(message));
                received_spawn_vehicle_messages.back()->peer_id = peer->peer_id;
                break;
            case network_record_id<c_network_message_client_to_server_disconnect>:
                network.peers_to_remove.push_back(peer->peer_id);
                break;
            default:
                break;
            }
        }
    }
}
