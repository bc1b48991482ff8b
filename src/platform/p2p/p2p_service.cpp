#include "platform/p2p/p2p_service.h"

#include "foundation/log_output.h"
#include "platform/p2p/p2p_sessions.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

#include <sodium.h>

namespace
{

constexpr uint32_t loopback_ip = 0x7F000001;
constexpr uint64_t query_check_ms = 10;
constexpr uint64_t stall_ms = 1000;

constexpr uint32_t ticket_accepted = 0;
constexpr uint32_t ticket_invalid = 1;

void log_error(const std::string& text)
{
    if (g_log_output != nullptr)
    {
        g_log_output->print(0, ("[ERROR] " + text + "\n").c_str());
    }
}

std::string to_hexadecimal(std::span<const uint8_t> bytes)
{
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const uint8_t byte : bytes)
    {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

} // namespace

static_assert(mm_p2p_service::max_packet_size == mm_p2p_sessions::max_packet_size);

mm_p2p_service::mm_p2p_service(mm_p2p_options given)
    : options(std::move(given)),
      sessions(std::make_unique<mm_p2p_sessions>(events, options.lose_datagram, options.max_sessions)),
      query_socket(options.lose_datagram)
{
}

mm_p2p_service::~mm_p2p_service() = default;

static std::string format_address(uint32_t ip)
{
    const auto part = [ip](uint32_t shift) { return std::to_string(ip >> shift & 0xFF); };
    return part(24) + "." + part(16) + "." + part(8) + "." + part(0);
}

static const char* describe_remedy(int socket_error)
{
    switch (socket_error)
    {
    case EADDRINUSE:
        return ". Is the server already running? A second one needs another port.";
    case EACCES:
        return ". Ports below 1024 need special rights; choose a higher one.";
    case EADDRNOTAVAIL:
        return ". This machine has no such address.";
    default:
        return "";
    }
}

bool mm_p2p_service::start_server(uint32_t bind_address, uint16_t game_port)
{
    const std::lock_guard guard(lock);
    const auto query_port = static_cast<uint16_t>(game_port + 1);
    if (own_id != 0 || sodium_init() < 0)
    {
        return false;
    }
    if (game_port == 0 || query_port == 0 || !sessions->start_server({bind_address, game_port}) ||
        !query_socket.open({bind_address, query_port}))
    {
        const int socket_error = errno;
        const std::string cause = std::string(std::strerror(socket_error)) + describe_remedy(socket_error);
        sessions = std::make_unique<mm_p2p_sessions>(events, options.lose_datagram, options.max_sessions);
        log_error("UDP ports " + std::to_string(game_port) + " and " + std::to_string(query_port) + " of " +
                  format_address(bind_address) + " can't be used: " + cause);
        return false;
    }
    registration.game_port = game_port;
    own_id = make_server_id({bind_address != 0 ? bind_address : loopback_ip, game_port});
    return true;
}

bool mm_p2p_service::start_client(const std::string& key_file, const std::string& name)
{
    const std::lock_guard guard(lock);
    if (own_id != 0 || sodium_init() < 0)
    {
        return false;
    }
    const std::string used_key_file = key_file.empty() ? get_default_key_file() : key_file;
    if (!account.load_or_create(used_key_file))
    {
        log_error("No account key can be read from or written to \"" + used_key_file + "\"");
        return false;
    }
    if (!sessions->start_client(account, options.client_address))
    {
        return false;
    }
    display_name = name;
    own_id = account.id();
    return true;
}

bool mm_p2p_service::SendP2PPacket(uint64_t remote, std::span<const uint8_t> data, uint16_t channel)
{
    const std::lock_guard guard(lock);
    return sessions->send(remote, data, channel, now());
}

bool mm_p2p_service::IsP2PPacketAvailable(uint32_t& size, uint16_t channel)
{
    const std::lock_guard guard(lock);
    const mm_p2p_packet* packet = sessions->unread_packets().first(channel);
    if (packet == nullptr)
    {
        // A server has a channel for each client, and a system call for each of them would be slow.
        const uint64_t time = now();
        if (!last_update || std::exchange(*last_update, time) != time)
        {
            sessions->update(time);
            answer_queries();
            packet = sessions->unread_packets().first(channel);
        }
    }
    size = packet != nullptr ? packet->size : 0;
    return packet != nullptr;
}

bool mm_p2p_service::ReadP2PPacket(std::span<uint8_t> buffer, uint32_t& size, uint64_t& sender, uint16_t channel)
{
    const std::lock_guard guard(lock);
    mm_p2p_packet* packet = sessions->unread_packets().first(channel);
    if (packet == nullptr)
    {
        size = 0;
        return false;
    }
    size = static_cast<uint32_t>(std::min(buffer.size(), packet->data().size()));
    std::copy_n(packet->data().data(), size, buffer.data());
    sender = mm_unread_packets::sender_id(*packet);
    sessions->unread_packets().remove(*packet);
    return true;
}

void mm_p2p_service::wait_for_packets(uint32_t at_most_ms)
{
    int handle = 0;
    {
        const std::lock_guard guard(lock);
        handle = sessions->flush();
        last_update = 0;
    }
    reader_wait.wait(handle, at_most_ms);
}

std::string mm_p2p_service::get_address(uint64_t remote) const
{
    const std::lock_guard guard(lock);
    const std::optional<mm_udp_address> address = sessions ? sessions->get_address(remote) : std::nullopt;
    return address ? format_address(address->ip) : std::string();
}

bool mm_p2p_service::AcceptP2PSessionWithUser(uint64_t remote)
{
    const std::lock_guard guard(lock);
    return sessions->accept(remote);
}

bool mm_p2p_service::CloseP2PSessionWithUser(uint64_t remote)
{
    const std::lock_guard guard(lock);
    return sessions->close(remote);
}

void mm_p2p_service::protect_session(uint64_t remote, bool is_protected)
{
    const std::lock_guard guard(lock);
    sessions->protect(remote, is_protected);
}

uint32_t mm_p2p_service::count_lost_sessions(uint64_t server) const
{
    const std::lock_guard guard(lock);
    return sessions->count_lost_sessions(server);
}

bool mm_p2p_service::is_session_replaced(uint64_t server) const
{
    const std::lock_guard guard(lock);
    return sessions->is_replaced(server);
}

std::string mm_p2p_service::GetPersonaName() const
{
    const std::lock_guard guard(lock);
    return display_name;
}

std::string mm_p2p_service::GetAuthSessionTicket(uint64_t server) const
{
    const std::lock_guard guard(lock);
    const std::optional<mm_account_proof> ticket = sessions->make_ticket(server);
    return ticket ? to_hexadecimal(*ticket) : std::string();
}

void mm_p2p_service::join(const std::string& connect_text)
{
    const std::lock_guard guard(lock);
    events.post({e_p2p_event::join_requested, own_id, 0, connect_text});
}

uint32_t mm_p2p_service::BeginAuthSession(std::span<const uint8_t> ticket, uint64_t remote)
{
    const std::lock_guard guard(lock);
    if (!sessions->check_ticket(ticket, remote))
    {
        return ticket_invalid;
    }
    events.post({e_p2p_event::auth_ticket_response, remote, ticket_accepted, {}});
    return ticket_accepted;
}

void mm_p2p_service::EndAuthSession(uint64_t remote)
{
    const std::lock_guard guard(lock);
    events.remove(e_p2p_event::auth_ticket_response, remote);
}

void mm_p2p_service::SetModDir(const std::string& mod_dir)
{
    const std::lock_guard guard(lock);
    registration.mod_dir = mod_dir;
}

void mm_p2p_service::SetProduct(const std::string& product)
{
    const std::lock_guard guard(lock);
    registration.product = product;
}

void mm_p2p_service::SetGameDescription(const std::string& description)
{
    const std::lock_guard guard(lock);
    registration.game_description = description;
}

void mm_p2p_service::SetServerName(const std::string& name)
{
    const std::lock_guard guard(lock);
    registration.server_name = name;
}

void mm_p2p_service::SetMaxPlayerCount(uint32_t count)
{
    const std::lock_guard guard(lock);
    registration.max_player_count = count;
}

void mm_p2p_service::SetDedicatedServer(bool is_dedicated)
{
    const std::lock_guard guard(lock);
    registration.is_dedicated = is_dedicated;
}

void mm_p2p_service::SetGameTags(const std::string& tags)
{
    const std::lock_guard guard(lock);
    registration.game_tags = tags;
}

void mm_p2p_service::set_stalled_game_tags(const std::string& tags)
{
    const std::lock_guard guard(lock);
    registration.stalled_game_tags = tags;
}

void mm_p2p_service::SetMapName(const std::string& name)
{
    const std::lock_guard guard(lock);
    registration.map_name = name;
}

void mm_p2p_service::SetPasswordProtected(bool is_protected)
{
    const std::lock_guard guard(lock);
    registration.is_password_protected = is_protected;
}

void mm_p2p_service::SetBotPlayerCount(uint32_t count)
{
    const std::lock_guard guard(lock);
    registration.bot_player_count = count;
}

void mm_p2p_service::SetAdvertiseServerActive(bool is_active)
{
    const std::lock_guard guard(lock);
    registration.is_active = is_active;
}

void mm_p2p_service::LogOnAnonymous()
{
    const std::lock_guard guard(lock);
    events.post({e_p2p_event::servers_connected, own_id, 0, {}});
}

void mm_p2p_service::GameServer_RunCallbacks()
{
    {
        const std::lock_guard guard(lock);
        last_frame = now();
    }
    run_callbacks(true);
}

void mm_p2p_service::RunCallbacks()
{
    run_callbacks(false);
}

void mm_p2p_service::run_callbacks(bool game_server)
{
    const auto take_event = [&](mm_p2p_event& event)
    {
        const std::lock_guard guard(lock);
        return events.take(game_server, event);
    };
    for (mm_p2p_event event; take_event(event);)
    {
        const std::lock_guard running(callback_lock);
        // A callback may open and close others, and itself.
        const std::vector<mm_p2p_callback*> all = callbacks;
        for (mm_p2p_callback* callback : all)
        {
            if (std::find(callbacks.begin(), callbacks.end(), callback) != callbacks.end() && callback->id == event.id)
            {
                callback->call(callback->target, event);
            }
        }
    }
}

void mm_p2p_service::RegisterCallback(mm_p2p_callback& callback)
{
    const std::lock_guard guard(callback_lock);
    callbacks.push_back(&callback);
}

void mm_p2p_service::UnregisterCallback(mm_p2p_callback& callback)
{
    const std::lock_guard guard(callback_lock);
    std::erase(callbacks, &callback);
}

uint64_t mm_p2p_service::now() const
{
    using namespace std::chrono;
    return options.now_ms ? options.now_ms()
                          : duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

void mm_p2p_service::answer_queries()
{
    const uint64_t time = now();
    if (time - last_query_check < query_check_ms)
    {
        return;
    }
    last_query_check = time;
    registration.is_stalled = time - last_frame >= stall_ms;
    for (const mm_udp_datagram& query : query_socket.receive())
    {
        if (registration.is_active && query.data.size() == mm_server_registration::request_size)
        {
            const std::string answer = registration.write_answer();
            query_socket.send(query.from, {reinterpret_cast<const uint8_t*>(answer.data()), answer.size()});
        }
    }
    query_socket.flush();
}

mm_p2p_service& get_p2p_service()
{
    static mm_p2p_service* const service = std::make_unique<mm_p2p_service>().release();
    return *service;
}

void mm_p2p_callback::register_with(mm_p2p_service& from)
{
    service = &from;
    service->RegisterCallback(*this);
}

void mm_p2p_callback::close()
{
    if (service != nullptr)
    {
        service->UnregisterCallback(*this);
        service = nullptr;
    }
}
