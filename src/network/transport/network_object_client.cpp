#include "network/transport/network_object_client.h"

#include "network/transport/packet_carrier.h"

void mm_network_object_client::post(mm_network_client_command command)
{
    commands.push(std::make_unique<mm_network_client_command>(std::move(command)));
}

void mm_network_object_client::post_event(mm_network_client_event event)
{
    events.push(std::make_unique<mm_network_client_event>(std::move(event)));
}

void mm_network_object_client::post_connect(uint64_t server)
{
    post({.type = e_network_client_command::connect, .server = server});
}

void mm_network_object_client::post_send(mm_buffer payload, uint8_t channel)
{
    post({.type = e_network_client_command::send, .payload = std::move(payload), .channel = channel});
}

void mm_network_object_client::post_disconnect()
{
    post({.type = e_network_client_command::disconnect});
}

bool mm_network_object_client::tick(uint32_t now)
{
    run_commands(now);
    if (closed || state == e_state::idle)
        return !closed;
    if (state == e_state::connecting)
        receive_accept(now);
    else
        receive_packets(now);
    if (closed)
        return false;
    if (state == e_state::disconnecting)
        link.repeat_disconnect(now);
    link.send_due_packets(packet, now);
    deliver();
    check_timeout(now);
    return !closed;
}

void mm_network_object_client::run_commands(uint32_t now)
{
    std::unique_ptr<mm_network_client_command> command;
    while (!closed && commands.pop(command))
    {
        switch (command->type)
        {
        case e_network_client_command::connect:
            if (state == e_state::idle)
                connect(command->server, now);
            break;
        case e_network_client_command::send:
            if (state != e_state::connected)
                break;
            link.channels.send_payload(std::move(command->payload), command->channel);
            if (link.channels.is_backlog_too_large())
                disconnect(e_disconnect_reason::link_timeout);
            break;
        case e_network_client_command::disconnect:
            if (state == e_state::connected)
                start_disconnecting(now);
            else if (state != e_state::disconnecting)
                disconnect(e_disconnect_reason::requested);
            break;
        }
    }
}

void mm_network_object_client::connect(uint64_t server, uint32_t now)
{
    state = e_state::connecting;
    last_heard_ms = now;
    last_connect_ms = now;
    link.account = server;
    link.channel_pair = {0, 1};
    link.own_token = make_network_token();
    link.channels.control().push_connect(link.own_token);
}

void mm_network_object_client::start_disconnecting(uint32_t now)
{
    state = e_state::disconnecting;
    last_heard_ms = now;
    link.push_disconnect(now);
}

void mm_network_object_client::disconnect(e_disconnect_reason reason)
{
    post_event({.type = e_network_client_event::disconnected, .reason = reason});
    closed = true;
}

// Waits for the accept, and repeats the connect record because either may be lost.
void mm_network_object_client::receive_accept(uint32_t now)
{
    struct
    {
        uint64_t host_token;
        uint16_t channel;
    } content = {};
    constexpr uint32_t content_size = sizeof(content.host_token) + sizeof(content.channel);
    for (uint32_t i = 0; i < packet.max_packets_per_iteration && packet.receive(link.channel_pair); ++i)
    {
        mm_network_record record;
        if (!link.owns(packet) || !record.read(packet.records) || record.type != e_network_record_type::accept ||
            record.payload.size != content_size)
            continue;
        std::memcpy(&content, record.payload.data, content_size);
        link.remote_token = content.host_token;
        link.channel_pair = {content.channel, static_cast<uint16_t>(content.channel + 1)};
        link.channels.clear_outgoing(); // a connect record that is no longer needed
        state = e_state::connected;
        last_heard_ms = now;
        lost_sessions = packet.carrier.count_lost_sessions(link.account);
        post_event({.type = e_network_client_event::connected});
        return;
    }
    if (now - last_connect_ms >= connect_interval_ms)
    {
        last_connect_ms = now;
        link.channels.control().push_connect(link.own_token);
    }
}

void mm_network_object_client::receive_packets(uint32_t now)
{
    for (uint32_t i = 0; i < packet.max_packets_per_iteration && !closed && packet.receive(link.channel_pair); ++i)
    {
        if (link.owns(packet))
            handle_packet(now);
    }
}

void mm_network_object_client::handle_packet(uint32_t now)
{
    while (packet.records.bytes_left > 0)
    {
        mm_network_record record;
        if (!record.read(packet.records))
            continue;
        if (state == e_state::disconnecting)
        {
            if (link.is_disconnect_acknowledged(record))
                return disconnect(e_disconnect_reason::requested);
            continue;
        }
        if (record.type == e_network_record_type::disconnect)
        {
            link.acknowledge_disconnect(record, packet, now);
            deliver();
            return disconnect(e_disconnect_reason::by_server);
        }
        if (record.type == e_network_record_type::ping)
            last_heard_ms = now;
        if (!link.channels.receive_record(std::move(record), now))
            start_disconnecting(now);
    }
}

void mm_network_object_client::deliver()
{
    link.deliver([this](mm_buffer&& payload)
                 { post_event({.type = e_network_client_event::data, .payload = std::move(payload)}); });
}

void mm_network_object_client::check_timeout(uint32_t now)
{
    const uint32_t silence = now - last_heard_ms;
    if (state == e_state::connecting && silence > link_timeout_ms)
        disconnect(e_disconnect_reason::not_accepted);
    else if (state == e_state::connected && silence > link_timeout_ms)
        disconnect(e_disconnect_reason::link_timeout);
    else if (state == e_state::connected && packet.carrier.count_lost_sessions(link.account) != lost_sessions)
        disconnect(packet.carrier.is_session_replaced(link.account) ? e_disconnect_reason::replaced
                                                                    : e_disconnect_reason::by_server);
    else if (state == e_state::disconnecting && silence > disconnect_timeout_ms)
        disconnect(e_disconnect_reason::requested);
}
