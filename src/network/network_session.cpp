#include "foundation/clock.h"
#include "foundation/log.h"
#include "network/account_budget.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/stranger_log.h"
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "platform/p2p/p2p_service.h"
#include "platform/role.h"

static constexpr uint32_t max_payload_size = mm_network_channel::max_payload_size;

// ---- The session ----

void mm_network_api::reset_host()
{
    host = create_host();
    network_tick = 0;
    budgets.clear();
    address_budgets.clear();
    informed_connections.clear();
    departed_players.clear();
    bytes_sent = 0;
    bytes_received = 0;
    session_active = true;
    joined_peers.clear();
    local_player = nullptr;
    peers.clear();
}

void mm_network_api::start_session(uint32_t content_mask)
{
    disconnect_text = "";
    bytes_sent = 0;
    bytes_received = 0;
    session_active = true;

    create_host_peer();
    mm_network_peer& own_player = add_peer(0, 0);
    own_player.name = "Server";
    own_player.is_loopback = true;
    own_player.state = mm_network_peer::joined;
    local_player = &own_player;
    queue_message_client_to_server_handshake(own_player.incoming, own_player.name, password, content_mask);
    connection_state = e_connection_state::running;
}

void mm_network_api::end_session(uint32_t content_mask)
{
    if (session_active)
    {
        session_active = false;
        if (!g_is_server && host_peer)
            host_peer->list_queue.push_back(std::make_unique<c_network_message_client_to_server_disconnect>());
        flush_server_queues();
        if (!g_is_server)
            flush_client_queues();
        update_client(content_mask);
    }

    for (std::unique_ptr<c_client_to_server_request> request; requests.pop(request);)
        request.reset();
    joined_peers.clear();
    local_player = nullptr;
    peers.clear();
    host_peer.reset();
    players.clear();
    departed_characters.clear();
    peers_to_remove.clear();
    budgets.clear();
    address_budgets.clear();
    informed_connections.clear();
    departed_players.clear();
    host.reset();
    client.reset();
    if (g_is_server) // a client's session may end on the update thread while the main thread reads the role
        g_is_server = g_is_dedicated_server = false;
}

// ---- Peers ----

template <class queue> static auto find_id(queue& peers, uint16_t id) -> decltype(&*peers[0])
{
    for (auto& peer : peers)
        if (peer->peer_id == id)
            return &*peer;
    return nullptr;
}

mm_network_peer& mm_network_api::create_host_peer()
{
    host_peer = std::make_unique<mm_network_peer>();
    host_peer->name = "host";
    host_peer->is_host_link = true;
    return *host_peer;
}

mm_network_peer& mm_network_api::add_peer(uint16_t id, uint64_t steam_id)
{
    mm_network_peer& peer = *peers.push_back(std::make_unique<mm_network_peer>());
    peer.peer_id = id;
    peer.steam_id = steam_id;
    peer.address = service.get_address(steam_id);
    peer.connected_ms = get_time_milliseconds();
    peer.name = "unnamed client";
    return peer;
}

mm_network_peer* mm_network_api::find_peer(uint16_t id)
{
    return find_id(peers, id);
}

mm_network_peer* mm_network_api::find_joined_peer(uint16_t id)
{
    return find_id(joined_peers, id);
}

mm_network_peer* mm_network_api::find_joined_account(uint64_t account) const
{
    const auto found = std::ranges::find(joined_peers, account, &mm_network_peer::steam_id);
    return found != joined_peers.end() ? *found : nullptr;
}

mm_network_peer_info* mm_network_api::find_player(uint16_t id)
{
    return find_id(players, id);
}

mm_network_peer_info& mm_network_api::find_or_add_player(uint16_t id, const mm_string& name, bool is_host,
                                                         bool is_admin, bool is_authorized)
{
    if (mm_network_peer_info* const known = find_player(id))
        return *known;
    mm_network_peer_info& player = *players.push_back(std::make_unique<mm_network_peer_info>());
    player.peer_id = id;
    player.name = name;
    player.is_host = is_host;
    player.is_admin = is_admin;
    player.is_authorized = is_authorized;
    return player;
}

uint32_t mm_network_api::count_players() const
{
    const auto is_player = [](const auto& peer) { return !peer->is_host && peer->state != mm_network_peer::connected; };
    return static_cast<uint32_t>(std::count_if(peers.begin(), peers.end(), is_player));
}

void mm_network_api::remove_peer(uint16_t id)
{
    for (uint32_t i = 0; i < peers.size(); ++i)
        if (peers[i]->peer_id == id)
        {
            joined_peers.remove_value(peers[i].get());
            if (local_player == peers[i].get())
                local_player = nullptr;
            return peers.remove_at_swap(i);
        }
}

void mm_network_api::admit_peer(mm_network_peer& peer)
{
    peer.state = mm_network_peer::accepted;
    peer.admitted_tick = peer.admitted_tick.value_or(network_tick);
    peer.refused_tick.reset();
    if (host && !peer.is_loopback)
        host->post_admit(peer.peer_id);
}

c_account_budget& mm_network_api::get_budget(uint64_t account)
{
    std::unique_ptr<c_account_budget>& budget = budgets[account];
    if (!budget)
        budget = std::make_unique<c_account_budget>();
    return *budget;
}

c_address_budget& mm_network_api::get_address_budget(const mm_network_peer& peer)
{
    std::unique_ptr<c_address_budget>& budget = address_budgets[peer.address];
    if (!budget)
        budget = std::make_unique<c_address_budget>();
    return *budget;
}

bool mm_network_api::take_text(uint64_t account, const char* text, uint32_t interval_ticks)
{
    auto& next_ticks = get_budget(account).next_text_ticks;
    std::erase_if(next_ticks, [&](const auto& line) { return network_tick >= line.second; });
    return next_ticks.emplace(text, network_tick + interval_ticks).second;
}

void mm_network_api::warn_about_peer(const mm_network_peer& peer, const char* action)
{
    constexpr uint32_t interval_ticks = 625;
    if (!take_text(peer.steam_id, action, interval_ticks))
        return;
    if (peer.state != mm_network_peer::connected || take_stranger_line(peer))
        log_line("Peer %u (%s, %s) %s.", peer.peer_id, peer.name.c_str(), describe_account(peer).c_str(), action);
}

bool mm_network_api::take_stranger_line(const mm_network_peer& peer)
{
    return stranger_log->take(network_tick, peer.address);
}

std::string mm_network_api::describe_account(const mm_network_peer& peer) const
{
    return "account " + std::to_string(peer.steam_id) + (peer.address.empty() ? "" : ", address " + peer.address);
}

// The name is last, because a player can choose one that looks like another account.
std::string mm_network_api::describe_account(uint64_t account) const
{
    const std::optional<c_player_account> player = find_account(account);
    return "account " + std::to_string(account) +
           (player && !player->name.empty() ? " (" + std::string(player->name.view()) + ")" : "");
}

void mm_network_api::remove_later(mm_network_peer& peer, const char* cause)
{
    peer.removal_cause = cause;
    peers_to_remove.push_back(peer.peer_id);
}

void mm_network_api::disconnect_peer(uint16_t id, e_leave_reason reason)
{
    mm_network_peer* const leaving = find_peer(id);
    if (leaving &&
        (reason == e_leave_reason::kicked || reason == e_leave_reason::banned || reason == e_leave_reason::gave_place))
    {
        // Closing the connection discards what hasn't arrived.
        constexpr uint32_t ticks_to_arrive = 125;
        send_record<c_network_message_server_to_client_player_disconnected>(leaving->list_queue, id,
                                                                            static_cast<uint32_t>(reason));
        send_queues_to_client(*leaving);
        informed_connections.emplace_back(id, network_tick + ticks_to_arrive);
    }
    else if (host)
        host->post_close_connection(id);
    if (!leaving)
        return;
    service.EndAuthSession(leaving->steam_id);
    if (leaving->character)
        departed_characters.push_back(leaving->character);
    if (leaving->state != mm_network_peer::connected && !leaving->is_loopback)
    {
        constexpr size_t max_departed_players = 1000; // new accounts cost nothing
        departed_players.push_back({id, leaving->steam_id, leaving->name});
        if (departed_players.size() > max_departed_players)
            departed_players.pop_front();
    }
    if (leaving->state == mm_network_peer::joined)
        for (mm_network_peer* peer : joined_peers)
            if (peer != leaving)
                send_record<c_network_message_server_to_client_player_disconnected>(peer->list_queue, id,
                                                                                    static_cast<uint32_t>(reason));
    remove_peer(id);
    std::erase_if(budgets, [&](const auto& entry) { return entry.second->is_unused(network_tick); });
    std::erase_if(address_budgets, [&](const auto& entry) { return entry.second->is_unused(network_tick); });
}

// ---- Receiving ----

// Appends the payload's messages to the peer's, and returns the number of messages, requests and events read.
uint32_t mm_network_api::receive(mm_network_peer& peer, const mm_buffer& payload, uint32_t max_records)
{
    peer.bytes_received += payload.size;
    peer.last_received = payload.size;
    bytes_received += payload.size;
    mm_byte_stream stream(const_cast<mm_buffer&>(payload), false);
    stream.records_left = max_records;
    // The log, the world's files, the addons and the other players receive what a client sends.
    stream.has_players_text = !peer.is_host_link;
    serialize_message_list(peer.incoming, stream);
    return max_records - stream.records_left;
}

// Parses no more than the peer's limits allow, and disconnects a peer that exceeds them.
void mm_network_api::receive_from_client(mm_network_peer& peer, const mm_buffer& payload)
{
    if (peer.has_exceeded_limit)
        return;
    c_account_budget& budget = get_budget(peer);
    if (budget.received_bytes.take(network_tick, payload.size))
    {
        // An empty payload has a cost too.
        const uint32_t records = std::max(receive(peer, payload, max_records_per_payload + 1), 1u);
        if (peer.state == mm_network_peer::connected)
            peer.records_before_admission += records;
        if (budget.received_records.take(network_tick, records) && records <= max_records_per_payload &&
            peer.records_before_admission <= max_records_before_admission)
            return;
    }
    warn_about_peer(peer, "sent too much data and is disconnected");
    budget.next_handshake_tick = network_tick + c_account_budget::refusal_wait_ticks;
    peer.has_exceeded_limit = true;
    peer.incoming.clear();
    remove_later(peer, "they sent too much data");
    if (host)
        host->post_close_connection(peer.peer_id);
}

void mm_network_api::handle_host_event(mm_network_host_event& event)
{
    mm_network_peer* const peer = find_peer(event.connection_id);
    switch (event.type)
    {
    case e_network_host_event::connected:
        if (!peer) // ignore a repeated event
            add_peer(event.connection_id, event.account);
        break;
    case e_network_host_event::disconnected:
        peers_to_remove.push_back(event.connection_id);
        break;
    case e_network_host_event::data:
        if (peer)
            receive_from_client(*peer, event.payload);
        break;
    case e_network_host_event::round_trip:
        if (peer)
            peer->round_trip_ms = event.round_trip_ms;
        break;
    case e_network_host_event::closed:
        break;
    }
}

static const char* get_disconnect_text(e_disconnect_reason reason)
{
    switch (reason)
    {
    case e_disconnect_reason::not_accepted:
        return "Failed to connect to server.\n\n"
               "- Check that the server is running, and that its address and port are right\n"
               "- Make sure Tidewright is not being blocked by your PC's firewall, or the host's firewall\n"
               "- The host's router must forward the server's port (UDP) to the host's PC\n"
               "- You and the host need the same version of the game";
    case e_disconnect_reason::link_timeout:
        return "Network timeout";
    case e_disconnect_reason::by_server:
        return "Disconnected from server";
    case e_disconnect_reason::replaced:
        return "Your account has joined the server again from elsewhere.\n\n"
               "If that wasn't you, somebody has a copy of your file account.key";
    default:
        return "An unknown error occured";
    }
}

void mm_network_api::handle_client_event(mm_network_client_event& event, uint32_t content_mask)
{
    switch (event.type)
    {
    case e_network_client_event::connected:
        create_host_peer();
        connection_state = e_connection_state::connected;
        queue_message_client_to_server_handshake(host_peer->list_queue, service.GetPersonaName(), password,
                                                 content_mask)
            .auth_ticket = service.GetAuthSessionTicket(connected_server);
        break;
    case e_network_client_event::data:
        if (host_peer)
        {
            receive(*host_peer, event.payload, UINT32_MAX);
            connection_state = e_connection_state::running;
        }
        break;
    case e_network_client_event::disconnected:
        disconnect_text = get_disconnect_text(event.reason);
        connection_state = e_connection_state::failed;
        break;
    }
}

void mm_network_api::update_client(uint32_t content_mask)
{
    if (client)
        for (std::unique_ptr<mm_network_client_event> event; client->poll_event(event);)
            handle_client_event(*event, content_mask);
    close_unreferenced_connections();
}

// ---- Sending ----

void serialize_message_list_to_buffer(mm_buffer& out, c_network_message_list& list)
{
    // Kept between calls, because growing the buffer for each peer costs more than writing the messages.
    constexpr uint32_t max_kept_size = 4 << 20; // what a new player receives fits in
    thread_local mm_buffer room;
    if (room.empty())
        room.resize(64 << 10);
    mm_byte_stream stream(room, true);
    stream.grows = true;
    serialize_message_list(list, stream);
    if (room.size <= max_kept_size)
        return out.assign(room.data, stream.bytes_used());
    room.resize(stream.bytes_used());
    out = std::exchange(room, {});
}

// Removes and returns the second half of the list, or of the events of its only message. Returns an empty list if it
// can't be split.
static c_network_message_list take_second_half(c_network_message_list& list)
{
    c_network_message_list rest;
    if (list.size() > 1)
    {
        const uint32_t half = list.size() / 2;
        for (uint32_t i = half; i < list.size(); ++i)
            rest.push_back(std::move(list[i]));
        while (list.size() > half)
            list.pop_back();
    }
    else if (list[0]->type_id == network_record_id<c_network_message_server_to_client_update>)
    {
        auto& update = static_cast<c_network_message_server_to_client_update&>(*list[0]);
        const uint32_t half = update.events.size() / 2;
        if (half == 0)
            return rest;
        c_event_list& events = queue_message_server_to_client_update(rest, update.network_tick, 0).events;
        for (uint32_t i = half; i < update.events.size(); ++i)
            events.push_back(std::move(update.events[i]));
        while (update.events.size() > half)
            update.events.pop_back();
    }
    return rest;
}

static std::string describe(const c_network_message& message)
{
    std::string text = get_message_name(static_cast<uint32_t>(message.type_id));
    if (message.type_id == network_record_id<c_network_message_server_to_client_update>)
        for (const auto& event : static_cast<const c_network_message_server_to_client_update&>(message).events)
            text += std::string(" with ") + get_event_name(static_cast<uint32_t>(event->type_id));
    else if (message.type_id == network_record_id<c_network_message_server_to_client_set_vehicle_data>)
        text +=
            " of vehicle " +
            std::to_string(static_cast<const c_network_message_server_to_client_set_vehicle_data&>(message).vehicle_id);
    return text;
}

void send_message_list(c_network_message_list list, uint32_t max_payload_size,
                       const std::function<void(mm_buffer payload)>& send)
{
    {
        mm_buffer payload;
        serialize_message_list_to_buffer(payload, list);
        if (payload.size <= max_payload_size)
            return send(std::move(payload));
    }
    c_network_message_list rest = take_second_half(list);
    if (rest.empty())
        return log_line("Dropped a message that is too large to be sent: %s", describe(*list[0]).c_str());
    send_message_list(std::move(list), max_payload_size, send);
    send_message_list(std::move(rest), max_payload_size, send);
}

// Sends and empties both queues. Payloads for which `post` returns false aren't counted as sent.
template <class function> void mm_network_api::send_queues(mm_network_peer& peer, function post)
{
    const auto send_on = [&](uint8_t channel)
    {
        return [&peer, &post, this, channel](mm_buffer payload)
        {
            const uint32_t size = payload.size;
            if (!post(std::move(payload), channel))
                return;
            peer.bytes_sent += size;
            peer.last_sent = size;
            bytes_sent += size;
        };
    };
    peer.update_message = nullptr;
    if (!peer.list_queue.empty())
        send_message_list(std::move(peer.list_queue), max_payload_size, send_on(0));
    while (!peer.single_queue.empty())
    {
        c_network_message_list single;
        single.push_back(peer.single_queue.pop_front());
        send_message_list(std::move(single), max_payload_size, send_on(1));
    }
}

static void move_queues(mm_network_peer& from, mm_network_peer& to)
{
    from.update_message = nullptr;
    for (c_network_message_list* queue : {&from.list_queue, &from.single_queue})
    {
        for (std::unique_ptr<c_network_message>& message : *queue)
            to.incoming.push_back(std::move(message));
        queue->clear();
    }
}

void mm_network_api::send_queues_to_client(mm_network_peer& peer)
{
    send_queues(peer,
                [&](mm_buffer payload, uint8_t channel)
                {
                    if (host)
                        host->post_send(peer.peer_id, std::move(payload), channel);
                    return static_cast<bool>(host);
                });
}

void mm_network_api::flush_server_queues()
{
    for (const auto& peer : peers)
        if (!peer->is_loopback)
            send_queues_to_client(*peer);
        else if (host_peer)
            move_queues(*peer, *host_peer);
    std::erase_if(informed_connections,
                  [&](const auto& connection)
                  {
                      const bool is_due = network_tick >= connection.second;
                      if (is_due && host)
                          host->post_close_connection(connection.first);
                      return is_due;
                  });
    service.wake_reader();
}

void mm_network_api::flush_client_queues()
{
    if (!host_peer)
        return;
    if (!g_is_server)
    {
        send_queues(*host_peer,
                    [&](mm_buffer payload, uint8_t channel)
                    {
                        if (client)
                            client->post_send(std::move(payload), channel);
                        return static_cast<bool>(client);
                    });
        service.wake_reader();
    }
    else if (mm_network_peer* const own_player = find_peer(host_peer->peer_id))
        move_queues(*host_peer, *own_player);
}
