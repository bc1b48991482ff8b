#include "network/transport/network_object_host.h"

#include "foundation/log.h"
#include "network/transport/packet_carrier.h"
#include "platform/p2p/p2p_event.h"

namespace
{

constexpr mm_network_channel_pair listen_channels = {1, 0};

} // namespace

void mm_network_object_host::post(mm_network_host_command command)
{
    commands.push(std::make_unique<mm_network_host_command>(std::move(command)));
}

void mm_network_object_host::post_event(mm_network_host_event event)
{
    events.push(std::make_unique<mm_network_host_event>(std::move(event)));
}

void mm_network_object_host::post_start()
{
    post({.type = e_network_host_command::start});
}

void mm_network_object_host::post_send(uint16_t connection_id, mm_buffer payload, uint8_t channel)
{
    if (channel != 0)
    {
        const std::lock_guard guard(download_lock);
        downloads[connection_id].posted += payload.size;
    }
    post({.type = e_network_host_command::send,
          .connection_id = connection_id,
          .payload = std::move(payload),
          .channel = channel});
}

uint64_t mm_network_object_host::get_download_backlog(uint16_t connection_id) const
{
    const std::lock_guard guard(download_lock);
    const auto found = downloads.find(connection_id);
    return found == downloads.end() ? 0 : found->second.posted + found->second.unacknowledged;
}

void mm_network_object_host::update_download(mm_network_connection& connection, uint64_t taken_bytes)
{
    uint64_t unacknowledged = 0;
    for (mm_network_channel& channel : connection.channels.data().subspan<1>())
        unacknowledged += channel.get_backlog_bytes();
    const std::lock_guard guard(download_lock);
    const auto found = downloads.find(connection.id);
    if (found == downloads.end())
        return;
    found->second.posted -= taken_bytes;
    found->second.unacknowledged = unacknowledged;
}

void mm_network_object_host::post_admit(uint16_t connection_id)
{
    post({.type = e_network_host_command::admit, .connection_id = connection_id});
}

void mm_network_object_host::post_close_connection(uint16_t connection_id)
{
    post({.type = e_network_host_command::close_connection, .connection_id = connection_id});
}

void mm_network_object_host::post_shutdown()
{
    post({.type = e_network_host_command::shutdown});
}

void mm_network_object_host::listen_for_sessions(mm_p2p_service& service)
{
    session_request.open<&mm_network_object_host::on_callback_p2p_session_request>(service,
                                                                                   e_p2p_event::session_request, *this);
    session_connect_fail.open<&mm_network_object_host::on_callback_p2p_session_connect_fail>(
        service, e_p2p_event::session_connect_fail, *this);
}

// Accepts every session. Admission is decided when the handshake arrives.
void mm_network_object_host::on_callback_p2p_session_request(const mm_p2p_event& event)
{
    packet.carrier.accept_session(event.account);
}

void mm_network_object_host::on_callback_p2p_session_connect_fail(const mm_p2p_event& event)
{
    post({.type = e_network_host_command::session_failed, .account = event.account});
}

bool mm_network_object_host::tick(uint32_t now)
{
    run_commands(now);
    if (state == e_state::created)
        return !closed;
    if (state == e_state::running)
        accept_clients(now);
    receive_packets(now);
    if (state == e_state::closing)
        return update_shutdown(now);
    for (mm_network_connection& connection : connections)
        update_connection(connection, now);
    for (uint32_t i = 0; i < connections.size();)
    {
        const mm_network_connection& connection = connections[i];
        const bool is_silent = now - connection.last_heard_ms > link_timeout_ms;
        if (is_silent && connection.is_admitted && !connection.closing)
            log_line("Disconnecting peer %u: it hasn't answered for a minute.", connection.id);
        if (is_silent || (connection.closing && now - connection.closing_start_ms > closing_timeout_ms))
            remove_connection(connection.id);
        else
            ++i;
    }
    return true;
}

void mm_network_object_host::run_commands(uint32_t now)
{
    std::unique_ptr<mm_network_host_command> command;
    while (state != e_state::closing && !closed && commands.pop(command))
        run_command(*command, now);
}

void mm_network_object_host::run_command(mm_network_host_command& command, uint32_t now)
{
    mm_network_connection* const connection = find_connection(command.connection_id);
    switch (command.type)
    {
    case e_network_host_command::start:
        state = e_state::running;
        break;
    case e_network_host_command::shutdown:
        if (state == e_state::created)
        {
            close(0);
            break;
        }
        state = e_state::closing;
        closing_start_ms = now;
        for (mm_network_connection& closed_connection : connections)
            start_closing(closed_connection, now);
        break;
    case e_network_host_command::send:
    {
        if (!connection || connection->closing)
            break;
        const uint32_t size = command.payload.size;
        connection->channels.send_payload(std::move(command.payload), command.channel);
        if (command.channel != 0)
            update_download(*connection, size);
        if (connection->channels.is_backlog_too_large())
        {
            log_line("Disconnecting peer %u: it doesn't keep up with the data sent to it.", connection->id);
            start_closing(*connection, now);
        }
        break;
    }
    case e_network_host_command::admit:
        if (!connection)
            break;
        connection->is_admitted = true;
        packet.carrier.protect_session(connection->account, true);
        break;
    case e_network_host_command::close_connection:
        if (connection)
            start_closing(*connection, now);
        break;
    case e_network_host_command::session_failed:
        for (mm_network_connection& failed : connections)
        {
            if (failed.account == command.account)
                start_closing(failed, now);
        }
        break;
    }
}

// Answers every connect record, including repeated ones, because the accept may have been lost.
void mm_network_object_host::accept_clients(uint32_t now)
{
    for (uint32_t i = 0; i < packet.max_packets_per_iteration && packet.receive(listen_channels); ++i)
    {
        mm_network_record record;
        uint64_t client_token = 0;
        if (!record.read(packet.records) || record.type != e_network_record_type::connect || record.sequence != 0 ||
            record.payload.size != sizeof(client_token))
            continue;
        std::memcpy(&client_token, record.payload.data, sizeof(client_token));

        mm_network_connection* connection = nullptr;
        for (mm_network_connection& known : connections)
        {
            if (known.account == packet.sender &&
                (known.remote_token == client_token || known.own_token == packet.token))
                connection = &known;
        }
        if (!connection)
            connection = add_connection(packet.sender, client_token, now);
        if (connection)
            send_accept(*connection);
    }
}

void mm_network_object_host::send_accept(mm_network_connection& connection)
{
    struct
    {
        uint64_t host_token;
        uint16_t channel;
    } content = {connection.own_token, connection.channel_pair.receive};
    mm_network_record record;
    record.type = e_network_record_type::accept;
    record.payload.assign(&content, sizeof(content.host_token) + sizeof(content.channel));

    mm_byte_stream stream(packet.bytes, true);
    stream.serialize_value(connection.remote_token);
    if (record.write(stream))
        packet.carrier.send(connection.account, {packet.bytes.data, stream.bytes_used()}, listen_channels.send);
}

void mm_network_object_host::receive_packets(uint32_t now)
{
    for (uint32_t i = 0; i < connections.size();)
    {
        bool is_here = true;
        for (uint32_t left = packet.max_packets_per_iteration;
             left > 0 && is_here && packet.receive(connections[i].channel_pair); --left)
            is_here = !connections[i].owns(packet) || handle_packet(connections[i], now);
        if (is_here)
            ++i; // otherwise the last connection has moved to this index
    }
}

bool mm_network_object_host::handle_packet(mm_network_connection& connection, uint32_t now)
{
    while (packet.records.bytes_left > 0)
    {
        mm_network_record record;
        if (!record.read(packet.records))
            continue;
        if (record.type == e_network_record_type::disconnect && record.channel == mm_network_record::control_channel)
        {
            connection.acknowledge_disconnect(record, packet, now);
            deliver(connection);
            remove_connection(connection.id);
            return false;
        }
        if (connection.closing)
        {
            if (!connection.is_disconnect_acknowledged(record))
                continue;
            remove_connection(connection.id);
            return false;
        }
        handle_acknowledged_ping(connection, record, now);
        const bool is_valid = connection.channels.receive_record(std::move(record), now);
        if (!is_valid && connection.is_admitted)
            log_line("Disconnecting peer %u: it sent invalid data.", connection.id);
        if (!is_valid ||
            (!connection.is_admitted && connection.channels.get_received_bytes() > max_bytes_before_admission))
            start_closing(connection, now);
    }
    return true;
}

void mm_network_object_host::handle_acknowledged_ping(mm_network_connection& connection,
                                                      const mm_network_record& received, uint32_t now)
{
    if (received.type != e_network_record_type::ack || received.channel != mm_network_record::control_channel)
        return;
    const mm_network_record* ping = connection.channels.control().find_unacknowledged(received.sequence);
    if (!ping || ping->type != e_network_record_type::ping)
        return;
    connection.last_heard_ms = now;
    report_round_trip(connection, now - ping->last_send_ms);
}

void mm_network_object_host::report_round_trip(const mm_network_connection& connection, uint32_t milliseconds)
{
    post_event(
        {.type = e_network_host_event::round_trip, .connection_id = connection.id, .round_trip_ms = milliseconds});
}

void mm_network_object_host::update_connection(mm_network_connection& connection, uint32_t now)
{
    if (!connection.closing && now - connection.last_ping_ms > ping_interval_ms)
    {
        connection.last_ping_ms = now;
        connection.channels.control().push_ping();
        if (const uint32_t silence = now - connection.last_heard_ms; silence > 2 * ping_interval_ms)
            report_round_trip(connection, silence);
    }
    if (connection.closing)
        connection.repeat_disconnect(now);
    connection.send_due_packets(packet, now);
    update_download(connection, 0);
    deliver(connection);
}

bool mm_network_object_host::update_shutdown(uint32_t now)
{
    for (mm_network_connection& connection : connections)
    {
        connection.repeat_disconnect(now);
        connection.send_primary_packet(packet, now);
    }
    if (!connections.empty() && now - closing_start_ms <= shutdown_timeout_ms)
        return true;
    close(0);
    return false;
}

void mm_network_object_host::deliver(mm_network_connection& connection)
{
    connection.deliver(
        [&](mm_buffer&& payload) {
            post_event(
                {.type = e_network_host_event::data, .connection_id = connection.id, .payload = std::move(payload)});
        });
}

mm_network_connection* mm_network_object_host::find_connection(uint16_t id)
{
    for (mm_network_connection& connection : connections)
    {
        if (connection.id == id)
            return &connection;
    }
    return nullptr;
}

mm_network_connection* mm_network_object_host::find_connection_of(uint64_t account)
{
    for (mm_network_connection& connection : connections)
    {
        if (connection.account == account)
            return &connection;
    }
    return nullptr;
}

// Returns null if all ids are in use or the account has too many connections. Ids are reused as late as possible, so
// that a late event can't refer to a new peer.
mm_network_connection* mm_network_object_host::add_connection(uint64_t account, uint64_t client_token, uint32_t now)
{
    if (connections.size() == max_connection_id ||
        std::ranges::count(connections, account, &mm_network_connection::account) >= max_connections_per_account)
        return nullptr;
    do
        last_connection_id = last_connection_id == max_connection_id ? 1 : last_connection_id + 1;
    while (find_connection(last_connection_id));

    mm_network_connection& connection = connections.emplace_back();
    connection.id = last_connection_id;
    connection.account = account;
    connection.own_token = make_network_token();
    connection.remote_token = client_token;
    connection.channel_pair = {static_cast<uint16_t>(4 * connection.id + 5),
                               static_cast<uint16_t>(4 * connection.id + 4)};
    connection.last_heard_ms = now;
    connection.last_ping_ms = now - ping_interval_ms - 1; // the first one goes out at once
    post_event({.type = e_network_host_event::connected, .connection_id = connection.id, .account = account});
    return &connection;
}

void mm_network_object_host::start_closing(mm_network_connection& connection, uint32_t now)
{
    if (connection.closing)
        return;
    connection.closing = true;
    connection.closing_start_ms = now;
    connection.push_disconnect(now);
}

void mm_network_object_host::remove_connection(uint16_t id)
{
    post_event({.type = e_network_host_event::disconnected, .connection_id = id});
    {
        const std::lock_guard guard(download_lock);
        downloads.erase(id);
    }
    for (uint32_t i = 0; i < connections.size(); ++i)
    {
        if (connections[i].id != id)
            continue;
        const uint64_t account = connections[i].account;
        connections.remove_at_swap(i);
        if (!find_connection_of(account)) // the player may already have reconnected
            packet.carrier.close_session(account);
        else if (std::ranges::none_of(connections, [&](const mm_network_connection& other)
                                      { return other.account == account && other.is_admitted; }))
            packet.carrier.protect_session(account, false);
        return;
    }
}

void mm_network_object_host::close(uint32_t reason)
{
    for (const mm_network_connection& connection : connections)
        packet.carrier.close_session(connection.account);
    post_event({.type = e_network_host_event::closed, .reason = reason});
    closed = true;
}
