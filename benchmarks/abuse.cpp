// Runs attacks against the real server on loopback, and measures what an honest player and a newcomer experience.
//
// Vehicles stay in the world, so their attacks are also measured in the minute after they arrived, and in the minute
// after a restart. The honest player's line has a delay of 50 ms there.
//
// The waits are wall-clock times, so the machine must have a few idle cores. The first run generates 847 account keys
// on all cores, which takes a minute or two; they are kept in the build folder. Arguments select attacks by a part of
// their name.
#include "foundation/clock.h"
#include "foundation/io/file_system.h"
#include "foundation/io/state_file.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "network/transport/network_object_client.h"
#include "network/transport/packet_carrier.h"
#include "platform/p2p/p2p_service.h"
#include "platform/p2p/p2p_sessions.h"
#include "support/microcontroller_xml.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

#include <csignal>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <set>

#include <arpa/inet.h>
#include <fcntl.h>
#include <sodium.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{

constexpr uint32_t attack_ms = 4000;
constexpr uint32_t max_wait_ms = 250, max_join_ms = 5000;
constexpr const char* password = "open";
constexpr uint32_t first_client_address = 0x7F000100; // 127.0.1.0

// Account numbers. All from `stranger` on have no rights; the accomplices may build, too.
constexpr uint32_t honest = 0, newcomer = 1, banned = 2, builder = 3, accomplice = 4, stranger = 7,
                   departed_player_count = 840, account_count = stranger + departed_player_count;

const std::filesystem::path program_folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();

std::string get_key_file(uint32_t account)
{
    return program_folder / "bench_accounts" / (std::to_string(account) + ".key");
}

uint64_t get_account_id(uint32_t number)
{
    mm_account account;
    if (!account.load_or_create(get_key_file(number)))
        std::abort();
    return account.id();
}

// Each key needs a proof of work.
void create_accounts()
{
    if (!std::filesystem::exists(get_key_file(account_count - 1)))
        std::printf("Generating %u account keys\n", account_count);
    std::atomic<uint32_t> next = 0;
    std::vector<std::jthread> workers(std::max(std::thread::hardware_concurrency(), 1u));
    for (std::jthread& worker : workers)
        worker = std::jthread(
            [&]
            {
                for (uint32_t account = next++; account < account_count; account = next++)
                    get_account_id(account);
            });
}

struct server_process
{
    server_process()
    {
        std::filesystem::create_directory(folder);
        std::ofstream(folder / "server_config.xml")
            << "<server_data infinite_resources='true' ceasefire='false' vehicle_damage='true' "
            << "settings_menu_lock='false' port='" << port // so that vehicles may be larger than their workbench
            << "' password='" << password << "'><blacklist><id value='" << get_account_id(banned)
            << "'/></blacklist><authorized><id value='" << get_account_id(builder);
        for (uint32_t account = accomplice; account < stranger; ++account)
            std::ofstream(folder / "server_config.xml", std::ios::app) << "'/><id value='" << get_account_id(account);
        std::ofstream(folder / "server_config.xml", std::ios::app) << "'/></authorized></server_data>";
        start();
    }

    void start()
    {
        const std::string program = program_folder / "tidewright_server", log = folder / "log";
        process = fork();
        if (process == 0)
        {
            dup2(open(log.c_str(), O_WRONLY | O_CREAT, 0600), STDOUT_FILENO);
            dup2(STDOUT_FILENO, STDERR_FILENO);
            execl(program.c_str(), "", "+server_dir", folder.c_str(), "+bind_ip", "127.0.0.1", nullptr);
            _exit(127);
        }
    }

    ~server_process()
    {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        std::filesystem::remove_all(folder);
    }

    // Lets the server save and end. Returns false if it takes longer than 20 seconds, and then kills it.
    bool stop()
    {
        kill(process, SIGINT);
        for (int i = 0; i < 200; ++i)
        {
            if (waitpid(process, nullptr, WNOHANG) == process)
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        return false;
    }

    uint32_t get_peak_megabytes() const
    {
        std::ifstream status("/proc/" + std::to_string(process) + "/status");
        uint32_t kilobytes = UINT32_MAX; // if the server has died
        for (std::string word; status >> word;)
        {
            if (word == "VmHWM:")
                status >> kilobytes;
        }
        return kilobytes / 1024;
    }

    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("bench_abuse_" + std::to_string(getpid()));
    const uint16_t port = static_cast<uint16_t>(20000 + std::random_device()() % 5000 * 2);
    const uint64_t id = make_server_id({0x7F000001, port});
    pid_t process = 0;
};

// A client without a game, which can also forge records on its link. Each account has an address of its own, because
// some limits are per address. Neighbors share one.
struct raw_client final : mm_packet_carrier
{
    raw_client(uint64_t server_id, uint32_t account, bool is_neighbor = false)
        : server(server_id), service({.client_address = first_client_address + (is_neighbor ? stranger : account)})
    {
        if (!service.start_client(get_key_file(account), "Bench"))
            std::abort();
        link.post_connect(server);
    }

    void send(uint64_t to, std::span<const uint8_t> packet, uint16_t channel) override
    {
        if (channel != 0 && channel % 4 == 0)
        {
            std::memcpy(&token, packet.data(), sizeof(token));
            primary_channel = channel;
        }
        if (delay_ms == 0)
            return static_cast<void>(service.SendP2PPacket(to, packet, channel));
        sent.push_back({get_time_milliseconds() + delay_ms, to, channel, {packet.begin(), packet.end()}});
    }

    uint32_t receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel) override
    {
        if (delay_ms != 0)
            return receive_delayed(buffer, sender, channel);
        const uint32_t size = mm_p2p_packet_carrier(service).receive(buffer, sender, channel);
        if (size == 0 || !acknowledges_only_pings)
            return size;
        constexpr uint32_t token_size = 8, type_offset = token_size + 2;
        const bool starts_with_ping = buffer[type_offset] == static_cast<uint8_t>(e_network_record_type::ping);
        return token_size + (starts_with_ping ? mm_network_record::header_size : 0);
    }

    uint32_t receive_delayed(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel)
    {
        std::deque<delayed_packet>& queue = received[channel];
        while (const uint32_t size = mm_p2p_packet_carrier(service).receive(buffer, sender, channel))
        {
            constexpr double max_queue_ms = 200; // a router drops what doesn't fit
            const double now = get_time_milliseconds();
            if (bytes_per_ms > 0)
            {
                if (line_busy_until > now + max_queue_ms)
                    continue;
                line_busy_until = std::max(line_busy_until, now) + size / bytes_per_ms;
            }
            queue.push_back({static_cast<uint32_t>(std::max(line_busy_until, now)) + delay_ms,
                             sender,
                             channel,
                             {buffer.data(), buffer.data() + size}});
        }
        if (queue.empty() || queue.front().due_ms > get_time_milliseconds())
            return 0;
        const delayed_packet packet = std::move(queue.front());
        queue.pop_front();
        sender = packet.peer;
        std::ranges::copy(packet.data, buffer.begin());
        return static_cast<uint32_t>(packet.data.size());
    }

    void accept_session(uint64_t) override {}
    void close_session(uint64_t) override {}

    void update()
    {
        for (; !sent.empty() && sent.front().due_ms <= get_time_milliseconds(); sent.pop_front())
            service.SendP2PPacket(sent.front().peer, sent.front().data, sent.front().channel);
        if (!link.is_closed())
            static_cast<void>(link.tick(get_time_milliseconds()));
        for (std::unique_ptr<mm_network_client_event> event; link.poll_event(event);)
        {
            is_connected |= event->type == e_network_client_event::connected;
            c_network_message_list messages;
            mm_byte_stream stream(event->payload, false);
            serialize_message_list(messages, stream);
            for (const auto& message : messages)
            {
                if (message->type_id == network_record_id<c_network_message_server_to_client_update>)
                    on_update(static_cast<const c_network_message_server_to_client_update&>(*message));
                is_admitted |= message->type_id == network_record_id<c_network_message_server_to_client_handshake>;
                if (message->type_id == network_record_id<c_network_message_server_to_client_set_vehicle_data>)
                    ++received_designs;
            }
        }
    }

    void on_update(const c_network_message_server_to_client_update& update)
    {
        const uint32_t now = get_time_milliseconds();
        if (std::exchange(has_joined, true))
            longest_wait_ms = std::max(longest_wait_ms, now - last_update_ms);
        last_update_ms = now;
        for (const auto& event : update.events)
        {
            if (event->type_id == network_record_id<c_server_to_client_event_spawn_player>)
                character_id = static_cast<const c_server_to_client_event_spawn_player&>(*event).object_id;
            if (event->type_id == network_record_id<c_server_to_client_event_add_hud_notification>)
            {
                const std::string_view message =
                    static_cast<const c_server_to_client_event_add_hud_notification&>(*event).message.c_str();
                refused_vehicles += message.starts_with("The vehicle can't be spawned");
                blocked_vehicles += message.find("another vehicle has just been put there.") != message.npos;
            }
            if (event->type_id != network_record_id<c_server_to_client_event_add_vehicle>)
                continue;
            const auto& added = static_cast<const c_server_to_client_event_add_vehicle&>(*event);
            added_vehicle = added.edit_grid_id;
            ++announced_vehicles;
            added_vehicles[added.edit_grid_id].insert(added.vehicle_id);
            if (bytes_per_ms > 0)
                request([&](c_request_list& requests)
                        { send_record<c_client_to_server_request_get_vehicle_data>(requests, added.vehicle_id); });
        }
    }

    template <class condition> bool run_until(uint32_t limit_ms, condition is_reached)
    {
        const uint32_t start = get_time_milliseconds();
        for (update(); !is_reached() && get_time_milliseconds() - start < limit_ms; update())
            service.wait_for_packets(2);
        return is_reached();
    }

    bool connect()
    {
        return run_until(30000, [&] { return is_connected; });
    }

    void post(c_network_message_list list, uint8_t channel = 0)
    {
        mm_buffer payload;
        payload.resize(4096);
        mm_byte_stream stream(payload, true);
        stream.grows = true;
        serialize_message_list(list, stream);
        payload.resize(stream.bytes_used());
        link.post_send(std::move(payload), channel);
    }

    void send_handshake(const mm_string& name, const char* guess, bool is_loaded)
    {
        c_network_message_list list;
        queue_message_client_to_server_handshake(list, name, guess, 0).auth_ticket =
            service.GetAuthSessionTicket(server);
        if (is_loaded)
            queue_message_client_to_server_set_loaded(list);
        post(std::move(list));
    }

    bool join(const mm_string& name = "Player")
    {
        if (!connect())
            return false;
        send_handshake(name, password, true);
        return run_until(30000, [&] { return has_joined; });
    }

    template <class function> void request(function fill)
    {
        c_network_message_list list;
        fill(queue_message_client_to_server_request(list, 0).requests);
        post(std::move(list));
    }

    void forge(mm_network_record record)
    {
        mm_buffer packet;
        packet.resize(2 * max_packet_size);
        mm_byte_stream stream(packet, true);
        const bool is_connect = record.type == e_network_record_type::connect;
        uint64_t used_token = is_connect ? 0 : token;
        stream.serialize(used_token);
        if (record.write(stream))
            service.SendP2PPacket(server, {packet.data, stream.bytes_used()}, is_connect ? 0 : primary_channel);
    }

    struct delayed_packet
    {
        uint32_t due_ms;
        uint64_t peer;
        uint16_t channel;
        std::vector<uint8_t> data;
    };

    const uint64_t server;
    uint32_t delay_ms = 0;   // in each direction
    double bytes_per_ms = 0; // of the line from the server. Unless it is 0, the client also loads all vehicles.
    double line_busy_until = 0;
    uint32_t announced_vehicles = 0, received_designs = 0;
    std::deque<delayed_packet> sent;
    std::map<uint16_t, std::deque<delayed_packet>> received; // by channel
    mm_p2p_service service;
    mm_network_object_client link{*this};
    uint64_t token = 0;
    uint16_t primary_channel = 0;
    bool is_connected = false, is_admitted = false, has_joined = false;
    bool acknowledges_only_pings = false;
    uint32_t character_id = 0;                              // of the player who spawned last
    mm_string added_vehicle;                                // the edit grid of the vehicle that arrived last
    std::map<mm_string, std::set<uint32_t>> added_vehicles; // the ids by edit grid
    uint32_t refused_vehicles = 0;                          // of this player
    uint32_t blocked_vehicles = 0;                          // those that may come a few seconds later
    uint32_t last_update_ms = 0, longest_wait_ms = 0;
};

// A line with a delay between one client and the server, which also delays the client's set-up.
class delayed_line
{
public:
    delayed_line(uint64_t server_id, uint32_t round_trip_ms)
    {
        if (!client_side.open({0x7F000001, 0}) || !server_side.open({0x7F000001, 0}))
            std::abort();
        sockaddr_in own = {};
        socklen_t size = sizeof(own);
        getsockname(client_side.get_handle(), reinterpret_cast<sockaddr*>(&own), &size);
        id = make_server_id({0x7F000001, ntohs(own.sin_port)});
        relay = std::jthread([this, server = get_server_address(server_id).value(),
                              delay = round_trip_ms / 2](std::stop_token stop) { run(stop, server, delay); });
    }

    uint64_t id = 0; // to connect to, in place of the server's

private:
    void run(const std::stop_token& stop, mm_udp_address server, uint32_t delay_ms)
    {
        struct datagram
        {
            uint32_t due_ms;
            bool is_for_server;
            std::vector<uint8_t> data;
        };
        std::deque<datagram> queue;
        for (mm_udp_address client; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
        {
            const uint32_t now = get_time_milliseconds();
            for (mm_udp_socket* const from : {&client_side, &server_side})
                for (const mm_udp_datagram& received : from->receive())
                {
                    if (from == &client_side)
                        client = received.from;
                    queue.push_back(
                        {now + delay_ms, from == &client_side, {received.data.begin(), received.data.end()}});
                }
            for (; !queue.empty() && queue.front().due_ms <= now; queue.pop_front())
                queue.front().is_for_server ? server_side.send(server, queue.front().data)
                                            : client_side.send(client, queue.front().data);
            server_side.flush();
            client_side.flush();
        }
    }

    mm_udp_socket client_side, server_side;
    std::jthread relay;
};

struct attack_run
{
    // Calls `step` every `interval_ms` until the attack is over.
    template <class function> void repeat(raw_client& client, uint32_t interval_ms, function step)
    {
        is_under_way = true;
        while (!is_over)
        {
            step();
            client.run_until(interval_ms, [&] { return is_over.load(); });
        }
    }

    const uint64_t server;
    std::atomic<bool> is_under_way = false; // stays false if the attacker couldn't even start
    std::atomic<bool> is_over = false;
    std::atomic<uint32_t> steps_left = 0; // of an attack that ends by itself
    std::atomic<bool> has_failed = false;
    std::atomic<uint32_t> placed_vehicles = 0, refused_vehicles = 0;
};

void send_empty_messages(attack_run& run, uint32_t account)
{
    raw_client client(run.server, account);
    if (!(account == banned ? client.connect() : client.join()))
        return;
    std::vector<uint32_t> words(2'500'000, network_record_id<c_network_message_client_to_server_set_loaded>);
    words[0] = static_cast<uint32_t>(words.size() - 1);
    for (uint8_t channel = 0; channel < 5; ++channel)
        client.link.post_send(mm_buffer(words.data(), static_cast<uint32_t>(4 * words.size())), channel);
    run.repeat(client, 16, [] {});
}

void send_unfinished_messages(attack_run& run, uint32_t account)
{
    raw_client client(run.server, account);
    if (!(account == banned ? client.connect() : client.join()) ||
        !client.run_until(5000, [&] { return client.token != 0; }))
        return;
    mm_network_record record = {.type = e_network_record_type::data, .fragment_count = 40960};
    record.payload.resize(1170);
    run.repeat(client, 1,
               [&]
               {
                   for (int i = 0; i < 10 && record.fragment_index < 40959;
                        ++i, record.sequence = ++record.fragment_index)
                   {
                       for (record.channel = 1; record.channel < 8; ++record.channel)
                           client.forge(record);
                   }
               });
}

void take_connection_ids(attack_run& run)
{
    raw_client client(run.server, banned);
    uint64_t token = 1;
    if (client.connect())
        run.repeat(client, 1,
                   [&]
                   {
                       for (int i = 0; i < 40; ++i, ++token)
                           client.forge({.type = e_network_record_type::connect, .payload = mm_buffer(&token, 8)});
                   });
}

void flood_pings(attack_run& run)
{
    raw_client client(run.server, banned);
    if (client.connect() && client.run_until(5000, [&] { return client.token != 0; }))
        run.repeat(client, 1,
                   [&]
                   {
                       for (int i = 0; i < 100; ++i)
                           client.forge({.type = e_network_record_type::ping});
                   });
}

// Keeps the accounts' connections open. With the password they stay in the loading state.
void connect_many(attack_run& run, uint32_t count, bool knows_password)
{
    std::vector<std::unique_ptr<raw_client>> clients;
    for (uint32_t i = 0; i < count; ++i)
    {
        raw_client& client = *clients.emplace_back(std::make_unique<raw_client>(run.server, stranger + i, true));
        if (!client.connect())
            return;
        if (knows_password)
            client.send_handshake("Silent", password, false);
    }
    run.repeat(*clients.back(), 4,
               [&]
               {
                   for (const auto& client : clients)
                       client->update();
               });
}

// Sends the first datagrams of 20,000 clients a second, who never answer.
void forge_first_datagrams(attack_run& run)
{
    constexpr uint32_t address_count = 500, first_address = 0x7F010001;
    std::deque<mm_udp_socket> sockets;
    for (uint32_t i = 0; i < address_count; ++i)
        if (!sockets.emplace_back().open({first_address + i, 0}))
            return;
    const mm_udp_address target = get_server_address(run.server).value();
    run.is_under_way = true;
    uint32_t sent = 0;
    for (const uint32_t start = get_time_milliseconds(); !run.is_over;
         std::this_thread::sleep_for(std::chrono::milliseconds(1)))
        for (; !run.is_over && sent < (get_time_milliseconds() - start) * 20; ++sent)
        {
            std::array<uint8_t, 128> hello = {1};
            randombytes_buf(hello.data() + 1, 32);
            mm_udp_socket& socket = sockets[sent % address_count];
            socket.send(target, hello);
            socket.flush();
        }
}

void guess_passwords(attack_run& run)
{
    while (!run.is_over)
    {
        raw_client client(run.server, stranger);
        if (!client.run_until(500, [&] { return client.is_connected; }))
            continue;
        run.is_under_way = true;
        for (int i = 0; i < 8; ++i)
            client.send_handshake("Guesser", "guess", false);
        client.run_until(20, [] { return false; });
        client.link.post_disconnect();
        client.run_until(100, [&] { return client.link.is_closed(); });
    }
}

void drop_inventories(attack_run& run)
{
    raw_client client(run.server, stranger);
    const auto fill = [&](c_request_list& requests)
    {
        for (int round = 0; round < 100; ++round)
        {
            send_record<c_client_to_server_request_sync_character_health>(requests, client.character_id, true, 0, 100,
                                                                          1, 0);
            for (int32_t slot = 1; slot <= 8; ++slot)
                send_record<c_client_to_server_request_sync_item_slot>(
                    requests, slot, c_item_data{.item = c_item_data::inventory_equipment_strobe_light});
            send_record<c_client_to_server_request_respawn_player>(requests);
        }
    };
    if (client.join())
        run.repeat(client, 300, [&] { client.request(fill); });
}

void flood_chat(attack_run& run)
{
    raw_client client(run.server, stranger);
    const auto fill = [](c_request_list& requests)
    {
        for (int i = 0; i < 64; ++i)
            send_record<c_client_to_server_request_send_chat_message>(requests, "x");
    };
    if (client.join(std::string(8000, 'n')))
        run.repeat(client, 16, [&] { client.request(fill); });
}

// Requests the state of a tile that nobody loaded, from positions far outside the world. Any more requests would
// disconnect the player.
void request_tile_states(attack_run& run)
{
    constexpr uint32_t interval_ms = 16, requests_per_message = 500;
    raw_client client(run.server, stranger);
    const auto fill = [](c_request_list& requests)
    {
        for (const mm_vec3d& position : {mm_vec3d{1e300, 0, 0}, mm_vec3d{127600, 0, 0}, mm_vec3d{0, 0, -5e8}})
            send_record<c_client_to_server_request_set_authoritative_transform>(requests, position, position, 0u, 0u);
        for (uint32_t i = 0; i < requests_per_message; ++i)
            send_record<c_client_to_server_request_update_tile_state>(requests, 90, 90);
    };
    if (client.join())
        run.repeat(client, interval_ms, [&] { client.request(fill); });
}

void flood_voice(attack_run& run, bool acknowledges_only_pings)
{
    raw_client client(run.server, stranger);
    mm_buffer voice;
    voice.resize(14000);
    const auto fill = [&](c_request_list& requests)
    { send_record<c_client_to_server_request_send_voice_message>(requests, voice, 0); };
    if (!client.join())
        return;
    client.acknowledges_only_pings = acknowledges_only_pings;
    uint16_t sequence = 2; // after the handshake's fragments
    run.repeat(client, 16,
               [&]
               {
                   if (!acknowledges_only_pings)
                       return client.request(fill);
                   // Without the server's acknowledgements the link sends nothing new, so the records are forged.
                   c_network_message_list list;
                   voice.resize(1000);
                   fill(queue_message_client_to_server_request(list, 0).requests);
                   mm_network_record record = {.type = e_network_record_type::data, .channel = 0};
                   record.payload.resize(1100);
                   mm_byte_stream stream(record.payload, true);
                   serialize_message_list(list, stream);
                   for (int i = 0; i < 14; ++i)
                   {
                       record.sequence = sequence++;
                       client.forge(record);
                   }
               });
}

void spawn_vehicles(attack_run& run, const std::string& xml)
{
    mm_buffer compressed;
    compress_buffer(mm_buffer(xml.data(), static_cast<uint32_t>(xml.size())), compressed);
    raw_client client(run.server, builder);
    mm_mat4d transform;
    if (client.join())
        run.repeat(client, 250,
                   [&]
                   {
                       c_network_message_list list;
                       transform[12] = transform[12] < 200 ? transform[12] + 20 : 0; // within reach of the workbench
                       queue_message_client_to_server_request_spawn_vehicle(list, transform, "bench", {}, compressed,
                                                                            {}, 0, "Vehicle");
                       client.post(std::move(list), 1);
                   });
}

std::string make_xml_of_empty_elements()
{
    std::string xml = "<vehicle>";
    while (xml.size() < (64 << 20) - 20)
        xml += "<a/>";
    return xml + "</vehicle>";
}

std::string make_xml_of_many_bodies()
{
    std::string xml = R"(<vehicle data_version="3"><bodies>)";
    for (int i = 1; i <= 1024; ++i)
        xml += "<body unique_id=\"" + std::to_string(i) +
               R"("><components><c d="01_block"><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(i % 32 * 2) +
               "\" z=\"" + std::to_string(i / 32 * 2) + "\"/></o></c></components></body>";
    return xml + "</bodies></vehicle>";
}

std::string make_xml_of_one_body(const std::string& components, const std::string& rest = "")
{
    return R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)" + components + "</components>" +
           rest + "</body></bodies></vehicle>";
}

std::string make_xml_of_one_part(const std::string& definition, const std::string& state)
{
    return make_xml_of_one_body("<c d=\"" + definition + "\">" + state + "</c>");
}

// Far more parts than the server takes.
std::string make_oversized_xml(const std::string& definition)
{
    constexpr int count = 330'000, side = 500; // as many as there may be elements
    std::string parts;
    for (int i = 0; i < count; ++i)
        parts += "<c d=\"" + definition + R"("><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(i % side - 250) +
                 "\" y=\"" + std::to_string(i / side / side) + "\" z=\"" + std::to_string(i / side % side - 250) +
                 "\"/></o></c>";
    return make_xml_of_one_body(parts);
}

std::string make_xml_of_authors(int count)
{
    std::string authors, xml = make_xml_of_one_part("01_block", "<o/>");
    for (int id = 0; id < count; ++id)
        authors += "<author steam_id=\"" + std::to_string(id) + "\"/>";
    return xml.insert(xml.find("<bodies>"), "<authors>" + authors + "</authors>");
}

std::string make_xml_of_coupled_parts(int count)
{
    std::string parts = R"(<c d="engine_cylinder"><o r="1,0,0,0,1,0,0,0,1"><vp x="-1"/></o></c>)";
    for (int i = 0; i < count; ++i)
        parts += R"(<c d="engine_manifold"><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(i % 250) + "\" y=\"" +
                 std::to_string(i / 62500) + "\" z=\"" + std::to_string(i / 250 % 250) + "\"/></o></c>";
    return make_xml_of_one_body(parts);
}

// Sends each vehicle and then a raft, which has to arrive within ten seconds.
void spawn_before_rafts(attack_run& run, const std::vector<std::string>& vehicles)
{
    constexpr uint32_t max_raft_ms = 10000;
    raw_client client(run.server, builder);
    if (!client.join())
        return;
    run.steps_left = static_cast<uint32_t>(vehicles.size());
    run.is_under_way = true;
    const auto spawn = [&](const std::string& xml, const mm_string& name, double x)
    {
        mm_buffer compressed;
        compress_buffer(mm_buffer(xml.data(), static_cast<uint32_t>(xml.size())), compressed);
        mm_mat4d transform;
        transform.columns[3].xyz = {x, 10, 0};
        c_network_message_list list;
        queue_message_client_to_server_request_spawn_vehicle(list, transform, name, {}, compressed, {}, 0, "Vehicle");
        client.post(std::move(list), 1);
    };
    for (const std::string& vehicle : vehicles)
    {
        const mm_string raft = mm_string(std::to_string(run.steps_left));
        spawn(vehicle, "hostile", -200);
        spawn(make_xml_of_one_part("01_block", "<o r='1,0,0,0,1,0,0,0,1'/>"), raft, 100.0 + 5 * run.steps_left);
        const uint32_t start = get_time_milliseconds();
        const bool has_arrived = client.run_until(60000, [&] { return client.added_vehicle == raft; });
        if (!has_arrived || get_time_milliseconds() - start > max_raft_ms)
        {
            std::printf("A raft took %u ms after %s\n", get_time_milliseconds() - start,
                        vehicle.substr(0, 200).c_str());
            run.has_failed = true;
        }
        --run.steps_left;
    }
    run.repeat(client, 16, [] {});
}

void spawn_malformed_vehicles(attack_run& run)
{
    const std::string block = R"(<c><o r="1,0,0,0,1,0,0,0,1"/></c>)";
    spawn_before_rafts(
        run,
        {make_xml_of_one_part("connector_slider_track", R"(<o r="1,0,0,0,1,0,0,0,1"><vp x="255"/></o>)"),
         make_xml_of_one_part("connector_large", R"(<o r="0,0,0,0,0,0,0,0,0"/>)"),
         make_xml_of_one_part("microprocessor", R"(<o><microprocessor_definition width="4294967295" length="1"/></o>)"),
         make_xml_of_one_part("microprocessor", R"(<o><microprocessor_definition width="0" length="1"/></o>)"),
         make_xml_of_one_body(block, R"(<initial_local_transform 30="nan"/>)"), make_xml_of_authors(1'000'000),
         make_xml_of_one_body(block, R"(<outer_compartment_fires count="1"><active_fire0><nodes>)"
                                     R"(<f type="4000000000" active="true"/></nodes></active_fire0>)"
                                     R"(</outer_compartment_fires>)"),
         make_xml_of_one_part("fluid_tank_medium", R"(<o r="1,0,0,0,1,0,0,0,1" fluid_type="4000000000"/>)")});
}

// ---- Vehicles that stay in the world ----

constexpr const char* upright = R"(<o r="1,0,0,0,1,0,0,0,1" )";

std::string make_placed_part(const std::string& definition, int x, int y, int z, const std::string& settings = "")
{
    return "<c d=\"" + definition + "\">" + upright + settings + "><vp x=\"" + std::to_string(x) + "\" y=\"" +
           std::to_string(y) + "\" z=\"" + std::to_string(z) + "\"/></o></c>";
}

// Distributes the parts over the bodies. With `in_one_place`, all bodies have the same voxels.
std::string make_vehicle(const std::string& definition, int count, int spacing, int bodies = 1,
                         bool in_one_place = false)
{
    const int side = 500 / spacing, per_body = count / bodies;
    std::string xml = R"(<vehicle data_version="3"><bodies>)";
    for (int body = 0; body < bodies; ++body)
    {
        xml += "<body unique_id=\"" + std::to_string(body + 1) + "\"><components>";
        for (int part = 0; part < per_body; ++part)
        {
            const int i = in_one_place ? part : body * per_body + part;
            xml += make_placed_part(definition, i % side * spacing - 250, i / side / side * spacing,
                                    i / side % side * spacing - 250);
        }
        xml += "</components></body>";
    }
    return xml + "</bodies></vehicle>";
}

// Returns what the component counts toward the limit of bodies, like its wheels or sensor volumes.
double get_size_in_bodies(const c_vehicle_component_definition& definition)
{
    constexpr double share_of_body = 0.05;
    const std::unique_ptr<c_scene_vehicle_component_base> component = create_vehicle_component_by_type(definition.type);
    if (!component || !component->as_dynamic())
        return 0;
    component->set_definition(&definition);
    constexpr double monitor_size = 2;
    return share_of_body + component->as_dynamic()->get_physics_object_count() +
           (component->as_monitor() ? monitor_size : 0);
}

// Each takes its share of what the four accounts may have.
std::vector<std::string> make_random_vehicles()
{
    constexpr int vehicle_count = 100, kinds = 5, max_parts = 1200, max_bodies = 20, scripts_per_vehicle = 3;
    constexpr double max_size = 38; // in bodies
    const std::string scripts[] = {
        "while true do end",
        "function onTick() for i = 1, 4e5 do local s = i * i end end",
        "function onTick() for i = 1, 32 do output.setNumber(i, math.random()) end end",
        "function onTick() t = t or {} t[#t + 1] = tostring(#t):rep(1e4) end",
        "function onDraw() while true do end end",
        "function onTick() table.sort({3, 1, 2}, function() while true do end end) end",
    };
    mm_file_system files;
    c_vehicle_component_definition_library library;
    library.load_definitions(files);
    std::mt19937 random(4242);
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<uint32_t>(count)); };
    std::vector<std::string> vehicles;
    for (int vehicle = 0; vehicle < vehicle_count; ++vehicle)
    {
        const int bodies = 1 + pick(max_bodies);
        double size = bodies;
        std::string xml = R"(<vehicle data_version="3"><bodies>)";
        std::vector<const c_vehicle_component_definition*> chosen;
        while (chosen.size() < kinds)
            chosen.push_back(library.definitions[static_cast<uint32_t>(pick(library.definitions.size()))]);
        for (int body = 0; body < bodies; ++body)
        {
            xml += "<body unique_id=\"" + std::to_string(body + 1) + "\"><components>";
            const double max_size_so_far = bodies + (max_size - bodies) * (body + 1) / bodies;
            for (int part = 0; part < max_parts / bodies && size < max_size_so_far; ++part)
            {
                const c_vehicle_component_definition& kind = *chosen[static_cast<size_t>(pick(kinds))];
                size += get_size_in_bodies(kind);
                xml += make_placed_part(std::string(kind.name), pick(80) - 40, pick(40), pick(80) - 40,
                                        "custom_name=\"" + std::to_string(pick(9)) + "\" channel=\"" +
                                            std::to_string(pick(3)) + "\"");
            }
            for (int script = 0; body == 0 && script < scripts_per_vehicle; ++script)
                xml += R"(<c d="microprocessor">)" + std::string(upright) + "><vp x=\"" + std::to_string(script * 4) +
                       "\" y=\"-9\"/>" + script_microcontroller_xml(scripts[pick(std::size(scripts))]) + "</o></c>";
            xml += "</components></body>";
        }
        xml += "</bodies><logic_node_links>";
        for (int link = 0; link < 500; ++link)
        {
            xml += "<logic_node_link type=\"" + std::to_string(pick(8)) + "\">";
            for (const char* end : {"voxel_pos_0", "voxel_pos_1"})
                xml += "<" + std::string(end) + " x=\"" + std::to_string(pick(80) - 40) + "\" y=\"" +
                       std::to_string(pick(40)) + "\" z=\"" + std::to_string(pick(80) - 40) + "\"/>";
            xml += "</logic_node_link>";
        }
        vehicles.push_back(xml + "</logic_node_links></vehicle>");
    }
    return vehicles;
}

// Function blocks that compute a sine of a sine and so on, whenever the clock moves.
std::string make_calculating_vehicle()
{
    constexpr int count = 19'000, depth = 5, side = 200; // the server takes 500,000 characters
    std::string formula = "x";
    for (int i = 0; i < depth; ++i)
        formula = "sin(" + formula + ")";
    std::string parts = make_placed_part("sensor_clock", -101, 0, -100), links;
    for (int i = 0; i < count; ++i)
    {
        const int x = i % side - 100, y = i / side / 100, z = i / side % 100 * 2 - 100;
        parts += make_placed_part("gate_function", x, y, z, "property_text=\"" + formula + "\"");
        links += R"(<logic_node_link type="1"><voxel_pos_0 x="-101" z="-100"/><voxel_pos_1 x=")" + std::to_string(x) +
                 "\" y=\"" + std::to_string(y) + "\" z=\"" + std::to_string(z + 1) + "\"/></logic_node_link>";
    }
    return R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)" + parts +
           "</components></body></bodies><logic_node_links>" + links + "</logic_node_links></vehicle>";
}

std::vector<std::string> make_script_vehicles(size_t count, const std::string& source)
{
    return std::vector(count, R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)"
                              R"(<c d="microprocessor">)" +
                                  std::string(upright) + ">" + script_microcontroller_xml(source) +
                                  "</o></c></components></body></bodies></vehicle>");
}

// Parts that form a network each.
std::vector<std::string> make_network_vehicles()
{
    constexpr int count = 19'000;
    return {make_vehicle("trans_omni", count, 2), make_vehicle("fluid_port", count, 2),
            make_vehicle("jet_engine_duct_t", count, 2), make_vehicle("battery_small", count, 2)};
}

// Scripts whose time and memory go into functions of the Lua library.
std::vector<std::string> make_library_scripts()
{
    constexpr size_t count_of_each = 16;
    const std::string scripts[] = {
        "t={} function onTick() for i=1,2e5 do t[i]=(i*7919)%200003 end table.sort(t) end",
        "s=(\"ab\"):rep(2e5) function onTick() s:gsub(\"(a)(b)\",\"%2%1\") end",
        "function onTick() (\"a\"):rep(3e4):find((\"a*\"):rep(20)..\"b\") end",
        "t={} for i=1,1e5 do t[i]=i end function onTick() for i=1,1e3 do table.insert(t,1,i) table.remove(t,1) end end",
        "function onTick() a=\"x\" for i=1,30 do a=a..a end end",
        "function onTick() t={} while true do t[#t+1]={{},{}} end end",
    };
    std::vector<std::string> vehicles;
    for (const std::string& script : scripts)
        std::ranges::copy(make_script_vehicles(count_of_each, script), std::back_inserter(vehicles));
    return vehicles;
}

// A microcontroller whose program adds numbers.
std::string make_program_vehicle(int count)
{
    std::string program;
    for (int i = 0; i < count; ++i)
        program += program_component(e_microprocessor_component_type::c_microprocessor_component_add, i + 3);
    return make_xml_of_one_part(
        "microprocessor",
        upright + (">" + microcontroller_xml(e_test_link::number, e_test_link::number, program, 3)) + "</o>");
}

// Two rows of anchors. Each anchor has a rope to one of the other row, and most ropes cross others.
std::string make_roped_vehicle(int count)
{
    constexpr int side = 30, gap = 40;
    const auto print_voxel = [](int i, int row)
    {
        return " x=\"" + std::to_string(i % side * 2) + "\" y=\"" + std::to_string(row * gap) + "\" z=\"" +
               std::to_string(i / side * 2) + "\"/>";
    };
    std::string xml = R"(<vehicle data_version="3"><bodies>)";
    for (int row = 0; row < 2; ++row)
    {
        xml += "<body unique_id=\"" + std::to_string(row + 1) + "\"><components>";
        for (int i = 0; i < count; ++i)
            xml += make_placed_part("rope_hook", i % side * 2, row * gap, i / side * 2);
        xml += "</components></body>";
    }
    xml += "</bodies><logic_node_links>";
    for (int i = 0; i < count; ++i)
        xml += "<logic_node_link type=\"8\"><voxel_pos_0" + print_voxel(i, 0) + "<voxel_pos_1" +
               print_voxel(i * 7 % count, 1) + "</logic_node_link>";
    return xml + "</logic_node_links></vehicle>";
}

// A lattice whose cells are closed compartments of one voxel.
std::string make_lattice(int side)
{
    std::string parts;
    for (int x = 0; x < side; ++x)
        for (int y = 0; y < side; ++y)
            for (int z = 0; z < side; ++z)
                if (x % 2 == 0 || y % 2 == 0 || z % 2 == 0)
                    parts += make_placed_part("01_block", x - side / 2, y, z - side / 2);
    return make_xml_of_one_body(parts);
}

// Parts whose first input is on from the start.
std::string make_switched_on_vehicle(const std::string& definition, int count)
{
    constexpr int side = 110;
    std::string parts = make_placed_part("gate_constant_on", -1 - side / 2, 0, 0), links;
    for (int i = 0; i < count; ++i)
    {
        const int x = i % side - side / 2, z = i / side - side / 2;
        parts += make_placed_part(definition, x, 0, z);
        links += "<logic_node_link><voxel_pos_0 x=\"" + std::to_string(-1 - side / 2) + "\"/><voxel_pos_1 x=\"" +
                 std::to_string(x) + "\" z=\"" + std::to_string(z) + "\"/></logic_node_link>";
    }
    return R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)" + parts +
           "</components></body></bodies><logic_node_links>" + links + "</logic_node_links></vehicle>";
}

// Powered parts above each other whose first input changes in nearly every tick.
std::string make_blinking_vehicle(const std::string& definition, int count)
{
    constexpr int side = 40, battery_count = 300;
    const std::string blinker_input = " z=\"1\"", constant = " z=\"4\"", battery = " x=\"4\"";
    const auto link = [](const std::string& from, const std::string& to, const std::string& type)
    {
        return "<logic_node_link type=\"" + type + "\"><voxel_pos_0" + from + "/><voxel_pos_1" + to +
               "/></logic_node_link>";
    };
    std::string parts = make_placed_part("gate_blinker", 0, 0, 0, R"(timer_scalar_1="0.017" timer_scalar_2="0.017")") +
                        make_placed_part("gate_constant_on", 0, 0, 4) + make_placed_part("battery_small", 4, 0, 0);
    std::string links = link(constant, blinker_input, "0");
    for (int i = 0; i < battery_count + count; ++i)
    {
        const bool is_battery = i < battery_count;
        const int x = i % side - side / 2, y = 1 + i / side / side, z = i / side % side - side / 2;
        const std::string place =
            " x=\"" + std::to_string(x) + "\" y=\"" + std::to_string(y) + "\" z=\"" + std::to_string(z) + "\"";
        parts += make_placed_part(is_battery ? "battery_small" : definition, x, y, z);
        links += link(battery, place, "4") + (is_battery ? "" : link("", place, "0"));
    }
    return R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)" + parts +
           "</components></body></bodies><logic_node_links>" + links + "</logic_node_links></vehicle>";
}

// Storages side by side, each with its drill rod.
std::string make_rod_storages(int count)
{
    constexpr int side = 8, spacing = 3;
    std::string parts;
    for (int i = 0; i < count; ++i)
        parts +=
            make_placed_part("oil_rig_storage", i % side * spacing, 0, i / side * spacing, "has_spawn_rod=\"true\"");
    return make_xml_of_one_body(parts);
}

// Full ammunition drums side by side, and a rocket launcher below them.
std::string make_powder_magazine(int side, int layers)
{
    constexpr int height = 10;
    std::string parts =
        make_placed_part("gate_constant_on", -1, 0, 0) + make_placed_part("weapon_rocket_launcher", 0, 0, 0);
    for (int i = 0; i < side * side * layers; ++i)
        parts +=
            make_placed_part("weapon_drum", i % side * 2 - side, height + i / side / side, i / side % side * 2 - side);
    return R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)" + parts +
           R"(</components></body></bodies><logic_node_links><logic_node_link><voxel_pos_0 x="-1"/><voxel_pos_1/>)"
           "</logic_node_link></logic_node_links></vehicle>";
}

// A closed hull with loose bodies inside.
std::string make_crowded_hull(int side, int bodies)
{
    constexpr int spacing = 3;
    std::string xml = R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)";
    const auto is_at_end = [&](int voxel) { return voxel == 0 || voxel == side - 1; };
    for (int x = 0; x < side; ++x)
        for (int y = 0; y < side; ++y)
            for (int z = 0; z < side; ++z)
                if (is_at_end(x) || is_at_end(y) || is_at_end(z))
                    xml += make_placed_part("01_block", x, y, z);
    xml += "</components></body>";
    const int row = (side - 2) / spacing;
    for (int i = 0; i < bodies; ++i)
    {
        const int x = 2 + i % row * spacing, y = 2 + i / row / row * spacing, z = 2 + i / row % row * spacing;
        xml += "<body unique_id=\"" + std::to_string(i + 2) + "\"><components>" +
               make_placed_part(i % 2 ? "ski" : "magall", x, y, z) + make_placed_part("02_wedge", x, y + 1, z) +
               "</components></body>";
    }
    return xml + "</bodies></vehicle>";
}

constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+-";

// Designs that hardly get smaller when they are compressed: each has 5 MB of random comments.
std::vector<std::string> make_large_designs()
{
    constexpr int vehicle_count = 16, scripts_per_vehicle = 850, comment_length = 8000;
    std::mt19937 random(4243);
    std::vector<std::string> vehicles;
    for (int vehicle = 0; vehicle < vehicle_count; ++vehicle)
    {
        std::string xml = R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)";
        for (int i = 0; i < scripts_per_vehicle; ++i)
        {
            std::string comment = "--";
            while (comment.size() < comment_length)
                comment += letters[random() % letters.size()];
            xml += R"(<c d="microprocessor">)" + std::string(upright) + "><vp x=\"" + std::to_string(i % 30 * 2) +
                   "\" z=\"" + std::to_string(i / 30 * 2) + "\"/>" + script_microcontroller_xml(comment) + "</o></c>";
        }
        vehicles.push_back(xml + "</components></body></bodies></vehicle>");
    }
    return vehicles;
}

constexpr uint32_t fleet_size = 250; // four accounts may spawn 64 each at once

// Each design has 16 KB of random comments.
std::vector<std::string> make_small_fleet()
{
    std::mt19937 random(4244);
    std::vector<std::string> vehicles(fleet_size);
    for (std::string& vehicle : vehicles)
    {
        std::string comment = "--";
        while (comment.size() < 20'000)
            comment += letters[random() % letters.size()];
        vehicle = make_script_vehicles(1, comment)[0];
    }
    return vehicles;
}

void join_small_fleet(attack_run& run);

// Joins and leaves with all accounts. Their characters stay behind where they arrived, or around a place.
void leave_characters(attack_run& run, const std::optional<mm_vec3d>& place)
{
    constexpr uint32_t group_size = 20;
    run.is_under_way = true;
    for (uint32_t first = stranger; first < account_count; first += group_size)
    {
        std::vector<std::unique_ptr<raw_client>> group;
        const auto update_all_until = [&](auto is_reached)
        {
            const uint32_t start = get_time_milliseconds();
            while (!std::ranges::all_of(group, [&](const auto& client) { return is_reached(*client); }))
            {
                if (get_time_milliseconds() - start > 30000)
                    return static_cast<void>(run.has_failed = true);
                for (const auto& client : group)
                    client->run_until(1, [] { return false; });
            }
        };
        for (uint32_t account = first; account < std::min(first + group_size, account_count); ++account)
            group.push_back(std::make_unique<raw_client>(run.server, account));
        update_all_until([](const raw_client& client) { return client.is_connected; });
        for (const auto& client : group)
            client->send_handshake("Visitor", password, true);
        update_all_until([](const raw_client& client) { return client.has_joined && client.character_id != 0; });
        for (uint32_t i = 0; i < group.size() && place; ++i)
            group[i]->request(
                [&, own_place = *place + mm_vec3d{2.0 * i, 0, (first - stranger) / 10.0}](c_request_list& requests)
                {
                    send_record<c_client_to_server_request_teleport>(requests, own_place);
                    send_record<c_client_to_server_request_set_authoritative_transform>(requests, own_place, own_place,
                                                                                        0u, 0u);
                });
        const uint32_t arrival = get_time_milliseconds();
        update_all_until([&](const raw_client&) { return get_time_milliseconds() - arrival > 500; });
        for (const auto& client : group)
            client->link.post_disconnect();
        update_all_until([](const raw_client& client) { return client.link.is_closed(); });
    }
    run.steps_left = 0;
}

// A hundred accounts join one after the other, and each drops 64 things in the same place.
void drop_things(attack_run& run)
{
    constexpr uint32_t visitor_count = 100, thing_count = 64, group_size = 5;
    run.is_under_way = true;
    std::deque<raw_client> visitors;
    for (uint32_t account = stranger; account < stranger + visitor_count; ++account)
    {
        raw_client& visitor = visitors.emplace_back(run.server, account);
        if (!visitor.join() || !visitor.run_until(5000, [&] { return visitor.character_id != 0; }))
        {
            run.has_failed = true;
            break;
        }
        visitor.request(
            [&](c_request_list& requests)
            {
                for (uint32_t i = 0; i < thing_count; ++i)
                {
                    mm_mat4d place;
                    place.columns[3].xyz = {0.4 * (i % 8) - 2, 4 + 0.5 * (i / 32), 0.4 * (i / 8 % 4) - 40};
                    send_record<c_client_to_server_request_sync_item_slot>(
                        requests, 1, c_item_data{.item = c_item_data::inventory_equipment_strobe_light});
                    send_record<c_client_to_server_request_discard_inventory_item>(
                        requests, 1, c_item_data(), visitor.character_id, place, mm_vec3());
                }
            });
        visitor.run_until(200, [] { return false; });
        if (visitors.size() == group_size)
        {
            visitors.front().link.post_disconnect();
            visitors.front().run_until(1000, [&] { return visitors.front().link.is_closed(); });
            visitors.pop_front();
        }
        for (raw_client& other : visitors)
            other.run_until(1, [] { return false; });
    }
    run.steps_left = 0;
}

struct vehicle_attack
{
    const char* name;
    std::vector<std::string> (*make_vehicles)();
    double spacing = 0;                    // meters between the vehicles
    double bytes_per_ms = 0;               // of the honest player's line; 0 is unlimited
    void (*attack)(attack_run&) = nullptr; // in place of spawning vehicles
};

const vehicle_attack vehicle_attacks[] = {
    {"no vehicle", [] { return std::vector<std::string>(); }},
    {"3,000 wheels", [] { return std::vector<std::string>{make_vehicle("wheel_medium", 3000, 5)}; }},
    {"490 wheels", [] { return std::vector<std::string>{make_vehicle("wheel_medium", 490, 5)}; }},
    {"960 magnets", [] { return std::vector<std::string>{make_vehicle("magall", 960, 2)}; }},
    {"960 boosters", [] { return std::vector<std::string>{make_vehicle("rocket_booster", 960, 4)}; }},
    {"1,000 bodies in one place", [] { return std::vector{make_vehicle("01_block", 1000, 1, 1000, true)}; }},
    {"1,000 bodies side by side", [] { return std::vector{make_vehicle("01_block", 1000, 1, 1000)}; }},
    {"1,000 vehicles in one place", [] { return std::vector(1000, make_vehicle("01_block", 1, 1)); }},
    // Each account may have 1,024 bodies, and 20 working parts count as one.
    {"4 x 19,000 reactor rods", [] { return std::vector(4, make_vehicle("reactor_fuel_rod", 19'000, 1)); }},
    {"4 x 10,000 rods in 500 bodies", [] { return std::vector(4, make_vehicle("reactor_fuel_rod", 10'000, 1, 500)); }},
    {"4 x 19,000 distance sensors", [] { return std::vector(4, make_vehicle("sensor_distance", 19'000, 1)); }},
    {"4 x 19,000 shaft meters", [] { return std::vector(4, make_vehicle("shaft_meter", 19'000, 1)); }},
    {"4 x 19,000 formulas", [] { return std::vector(4, make_calculating_vehicle()); }},
    {"4 x 19,000 networks", make_network_vehicles, 30},
    {"4 x 245 ropes", [] { return std::vector(4, make_roped_vehicle(245)); }, 20},
    {"4 x 13,800 compartments", [] { return std::vector(4, make_lattice(49)); }, 20},
    {"4 hulls with 450 loose bodies", [] { return std::vector(4, make_crowded_hull(40, 450)); }},
    {"4 x 12,000 rocket launchers",
     [] { return std::vector(4, make_switched_on_vehicle("weapon_rocket_launcher", 12'000)); }, 30},
    {"4 x 12,000 flare launchers", [] { return std::vector(4, make_switched_on_vehicle("flare_launcher", 12'000)); },
     30},
    {"4 x 19,000 blinking repair tools", [] { return std::vector(4, make_blinking_vehicle("tool_repair", 19'000)); },
     30},
    {"4 x 19,000 blinking pressers", [] { return std::vector(4, make_blinking_vehicle("tool_presser", 19'000)); }, 30},
    {"4 x 60 drill rods", [] { return std::vector(4, make_rod_storages(60)); }},
    {"4 x 17,500 ammunition drums", [] { return std::vector(4, make_powder_magazine(50, 7)); }, 30},
    {"4 programs of 60,000 parts", [] { return std::vector(4, make_program_vehicle(60'000)); }},
    {"100 random vehicles", make_random_vehicles, 30},
    {"100 scripts of 7 ms",
     [] { return make_script_vehicles(100, "function onTick() for i = 1, 4e5 do local s = i * i end end"); }, 5},
    {"100 endless scripts", [] { return make_script_vehicles(100, "while true do end"); }, 5},
    {"96 scripts in library functions", make_library_scripts, 5},
    {"100 endless comparisons",
     [] { return make_script_vehicles(100, "table.sort({1, 2, 3}, function() while true do end end)"); }, 5},
    {"16 designs of 5 MB at 10 Mbit/s", make_large_designs, 30, 1250},
    {"joining 250 small vehicles", make_small_fleet, 4, 1250, join_small_fleet},
    {"6,400 things of 100 visitors", [] { return std::vector<std::string>(); }, 0, 0, drop_things},
    {"840 departed players", [] { return std::vector<std::string>(); }, 0, 0,
     [](attack_run& run) { leave_characters(run, std::nullopt); }},
    {"840 players who left at sea", [] { return std::vector<std::string>(); }, 0, 0,
     [](attack_run& run) {
         leave_characters(run, mm_vec3d{-350, 0, -350});
     }},
};

struct attack
{
    const char* name;
    void (*run)(attack_run&);
    bool fills_the_server = false; // until the attacker's peers are kicked or time out
    uint32_t max_growth_mb = 200;
    uint32_t newcomer_round_trip_ms = 0;
};

const attack attacks[] = {
    {"no attack", [](attack_run& run) { run.is_under_way = true; }},
    {"empty messages, banned", [](attack_run& run) { send_empty_messages(run, banned); }},
    {"empty messages, admitted", [](attack_run& run) { send_empty_messages(run, stranger); }},
    {"unfinished messages, banned", [](attack_run& run) { send_unfinished_messages(run, banned); }},
    {"unfinished messages, admitted", [](attack_run& run) { send_unfinished_messages(run, stranger); }},
    {"all connection ids", take_connection_ids},
    {"ping flood", flood_pings},
    {"270 fresh accounts", [](attack_run& run) { connect_many(run, 270, false); }},
    {"forged first datagrams, 50 ms", forge_first_datagrams, false, 200, 50},
    {"forged first datagrams, 200 ms", forge_first_datagrams, false, 200, 200},
    {"31 silent players", [](attack_run& run) { connect_many(run, 31, true); }, true},
    {"password guessing", guess_passwords},
    {"dropped inventories", drop_inventories},
    {"chat flood with a long name", flood_chat},
    {"tile state flood", request_tile_states},
    {"voice flood", [](attack_run& run) { flood_voice(run, false); }},
    {"acknowledging only pings", [](attack_run& run) { flood_voice(run, true); }},
    {"vehicle of empty elements", [](attack_run& run) { spawn_vehicles(run, make_xml_of_empty_elements()); }},
    {"malformed vehicles", spawn_malformed_vehicles},
    {"261,000 coupled parts", [](attack_run& run) { spawn_before_rafts(run, {make_xml_of_coupled_parts(261'000)}); },
     false, 1000},
    {"designs of 330,000 sensors",
     [](attack_run& run) { spawn_before_rafts(run, {make_oversized_xml("sensor_distance")}); }, false, 500},
    {"vehicles of 1,024 bodies", [](attack_run& run) { spawn_vehicles(run, make_xml_of_many_bodies()); }},
};

bool measure(const attack& tried)
{
    const server_process server;
    raw_client player(server.id, honest);
    if (!player.join())
    {
        std::printf("%-32s the server doesn't admit the honest player  FAILED\n", tried.name);
        return false;
    }
    player.run_until(1000, [] { return false; });
    player.longest_wait_ms = 0;
    const uint32_t megabytes = server.get_peak_megabytes();

    attack_run run = {server.id};
    std::thread attacker(tried.run, std::ref(run));
    const bool has_started = player.run_until(60000, [&] { return run.is_under_way.load(); });
    player.run_until(attack_ms / 2, [] { return false; });

    std::atomic<uint32_t> join_ms = UINT32_MAX;
    std::thread joiner(
        [&]
        {
            const uint32_t start = get_time_milliseconds();
            const delayed_line line(server.id, tried.newcomer_round_trip_ms);
            if (!tried.fills_the_server) // a failure takes longer than the limit
                raw_client(tried.newcomer_round_trip_ms > 0 ? line.id : server.id, newcomer).join();
            join_ms = get_time_milliseconds() - start;
        });
    player.run_until(attack_ms / 2, [] { return false; });
    player.run_until(UINT32_MAX, [&] { return join_ms != UINT32_MAX && run.steps_left == 0; });
    const uint32_t wait_ms = std::max(player.longest_wait_ms, get_time_milliseconds() - player.last_update_ms);
    const uint32_t growth = server.get_peak_megabytes() - megabytes;
    run.is_over = true;
    attacker.join();
    joiner.join();

    const bool is_good = has_started && !run.has_failed && wait_ms <= max_wait_ms && join_ms <= max_join_ms &&
                         growth < tried.max_growth_mb;
    std::printf("%-32s %9u ms %12s %9u MB%s\n", tried.name, wait_ms,
                tried.fills_the_server ? "-" : (std::to_string(join_ms) + " ms").c_str(), growth,
                is_good       ? ""
                : has_started ? "  TOO MUCH"
                              : "  THE ATTACK DIDN'T START");
    std::fflush(stdout);
    return is_good;
}

// Spawns the vehicles from four accounts, as fast as the server takes them, until each has arrived or been refused. One
// that another account's newest vehicle blocks is sent again.
void spawn_all(attack_run& run, const vehicle_attack& tried)
{
    constexpr uint32_t max_in_progress = 4; // per account
    constexpr uint32_t max_pause_ms = 60000;
    constexpr uint32_t retry_ms = 6000; // the place is free after 5 s, and the server drops hasty requests
    struct spawner
    {
        mm_string get_grid(size_t vehicle) const { return account + " " + std::to_string(vehicle).c_str(); }
        bool has_arrived(size_t vehicle) const { return client->added_vehicles.contains(get_grid(vehicle)); }

        std::unique_ptr<raw_client> client;
        mm_string account;
        std::deque<size_t> waiting = {};
        std::vector<size_t> in_progress = {};
        uint32_t next_ms = 0;
    };
    std::vector<spawner> spawners;
    for (const uint32_t account : {builder, accomplice, accomplice + 1, accomplice + 2})
    {
        spawners.push_back({std::make_unique<raw_client>(run.server, account), std::to_string(account)});
        if (!spawners.back().client->join())
            return;
    }
    run.is_under_way = true;
    const std::vector<std::string> vehicles = tried.make_vehicles();
    for (size_t i = 0; i < vehicles.size(); ++i)
        spawners[i % spawners.size()].waiting.push_back(i);

    const auto order = [&](spawner& own)
    {
        const size_t vehicle = own.waiting.front();
        own.waiting.pop_front();
        own.in_progress.push_back(vehicle);
        mm_buffer compressed;
        compress_buffer(mm_buffer(vehicles[vehicle].data(), static_cast<uint32_t>(vehicles[vehicle].size())),
                        compressed);
        mm_mat4d transform;
        transform.columns[3].xyz = {-200 + tried.spacing * static_cast<double>(vehicle % 10), 30,
                                    tried.spacing * (static_cast<double>(vehicle / 10) - 4.5)};
        c_network_message_list list;
        queue_message_client_to_server_request_spawn_vehicle(list, transform, own.get_grid(vehicle), {}, compressed, {},
                                                             0, "Vehicle");
        own.client->post(std::move(list), 1);
    };
    const auto finish = [&](spawner& own)
    {
        const bool is_blocked = std::exchange(own.client->blocked_vehicles, 0) > 0;
        own.client->refused_vehicles = 0;
        for (const size_t vehicle : std::exchange(own.in_progress, {}))
            if (own.has_arrived(vehicle))
                ++run.placed_vehicles;
            else if (is_blocked)
                own.waiting.push_back(vehicle);
            else
                ++run.refused_vehicles;
        own.next_ms = get_time_milliseconds() + (is_blocked ? retry_ms : 0);
    };
    uint32_t finished = 0;
    for (uint32_t last_change = get_time_milliseconds(); finished < vehicles.size();)
    {
        for (spawner& own : spawners)
        {
            own.client->run_until(1, [] { return false; });
            const auto arrived =
                std::ranges::count_if(own.in_progress, [&](size_t vehicle) { return own.has_arrived(vehicle); });
            if (static_cast<size_t>(arrived) + own.client->refused_vehicles >= own.in_progress.size())
            {
                if (!own.in_progress.empty())
                    finish(own);
                while (!own.waiting.empty() && own.in_progress.size() < max_in_progress &&
                       get_time_milliseconds() >= own.next_ms)
                    order(own);
            }
        }
        const uint32_t count = run.placed_vehicles + run.refused_vehicles;
        if (std::exchange(finished, count) != count)
            last_change = get_time_milliseconds();
        if (get_time_milliseconds() - last_change > max_pause_ms)
        {
            run.has_failed = true;
            break;
        }
    }
    run.steps_left = 0;
    while (!run.is_over)
        for (const spawner& own : spawners)
            own.client->run_until(1, [] { return false; });
}

// Newcomers on lines of 10 Mbit/s join one after the other while the honest player plays.
void join_small_fleet(attack_run& run)
{
    constexpr uint32_t max_load_ms = 20000, max_longest_wait_ms = 500;
    const auto is_this = [](const vehicle_attack& tried) { return tried.attack == join_small_fleet; };
    std::thread spawner(spawn_all, std::ref(run), std::ref(*std::ranges::find_if(vehicle_attacks, is_this)));
    while (run.steps_left > 0 && !run.is_over)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    for (uint32_t account = stranger; !run.is_over; ++account)
    {
        raw_client newcomer(run.server, account);
        newcomer.delay_ms = 50;
        newcomer.bytes_per_ms = 1250;
        const uint32_t start = get_time_milliseconds();
        const bool has_loaded =
            newcomer.join() &&
            newcomer.run_until(max_load_ms,
                               [&]
                               {
                                   return (newcomer.announced_vehicles >= fleet_size / 2 &&
                                           newcomer.received_designs == newcomer.announced_vehicles) ||
                                          run.is_over;
                               });
        if (run.is_over)
            break;
        if (!has_loaded || newcomer.longest_wait_ms > max_longest_wait_ms)
        {
            std::printf("A newcomer had %u of %u vehicles after %u ms and waited %u ms\n", newcomer.received_designs,
                        newcomer.announced_vehicles, get_time_milliseconds() - start, newcomer.longest_wait_ms);
            run.has_failed = true;
        }
        newcomer.link.post_disconnect();
        newcomer.run_until(1000, [&] { return newcomer.link.is_closed(); });
    }
    spawner.join();
}

bool measure_vehicles(const vehicle_attack& tried)
{
    constexpr uint32_t max_arrival_wait_ms = 500, aftermath_ms = 60000, line_delay_ms = 50;
    server_process server;
    const auto join = [&](raw_client& player)
    {
        player.delay_ms = line_delay_ms;
        player.bytes_per_ms = tried.bytes_per_ms;
        if (!player.join())
            return false;
        player.run_until(1000, [] { return false; });
        player.longest_wait_ms = 0;
        return true;
    };
    const auto take_wait = [](raw_client& player)
    { return std::max(std::exchange(player.longest_wait_ms, 0), get_time_milliseconds() - player.last_update_ms); };
    uint32_t arrival = UINT32_MAX, after = UINT32_MAX, after_restart = UINT32_MAX;
    attack_run run = {server.id};
    run.steps_left = 1;
    {
        raw_client player(server.id, honest);
        if (!join(player))
            return std::printf("%-32s the server doesn't admit the honest player  FAILED\n", tried.name), false;
        std::thread attacker(
            [&]
            {
                if (tried.attack)
                    tried.attack(run);
                else
                    spawn_all(run, tried);
            });
        player.run_until(300000, [&] { return run.steps_left == 0; });
        player.run_until(2000, [] { return false; });
        arrival = take_wait(player);
        player.run_until(aftermath_ms, [] { return false; });
        after = take_wait(player);
        run.has_failed = run.has_failed || (tried.bytes_per_ms > 0 && player.received_designs == 0);
        run.is_over = true;
        attacker.join();
    }
    const bool has_stopped = server.stop();
    server.start();
    raw_client player(server.id, honest);
    if (join(player))
    {
        player.run_until(aftermath_ms, [] { return false; });
        after_restart = take_wait(player);
    }
    std::ifstream log(server.folder / "log");
    uint32_t switched_off = 0;
    for (std::string line; std::getline(log, line);)
    {
        switched_off += line.find("is switched off") != std::string::npos;
        run.has_failed = run.has_failed || line.find("isn't at that workbench") != std::string::npos;
    }
    const bool is_good = run.is_under_way && !run.has_failed && has_stopped && arrival <= max_arrival_wait_ms &&
                         after <= max_wait_ms && after_restart <= max_arrival_wait_ms;
    std::printf("%-32s %9u ms %9u ms %9u ms %7u %7u %7u %6u MB%s\n", tried.name, arrival, after, after_restart,
                run.placed_vehicles.load(), run.refused_vehicles.load(), switched_off, server.get_peak_megabytes(),
                is_good        ? ""
                : !has_stopped ? "  CAN'T BE STOPPED"
                               : "  TOO MUCH");
    std::fflush(stdout);
    return is_good;
}

} // namespace

int main(int argc, char** argv)
{
    if (sodium_init() < 0)
        return 1;
    if (!std::filesystem::exists("rom"))
        return std::printf("Run this from the root of the source tree, where the server finds rom/.\n"), 1;
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    create_accounts();

    std::printf("%-32s %12s %12s %12s\n", "", "longest wait", "newcomer", "growth");
    std::printf("%-32s %9u ms %9u ms %9u MB\n", "limit", max_wait_ms, max_join_ms, attacks[0].max_growth_mb);
    bool is_good = true;
    const auto is_selected = [&](const auto& tried)
    {
        return argc == 1 ||
               std::any_of(argv + 1, argv + argc, [&](const char* part) { return std::strstr(tried.name, part); });
    };
    for (const attack& tried : attacks)
        if (is_selected(tried))
            is_good &= measure(tried);
    std::printf("%-32s %12s %12s %12s %7s %7s %7s %9s\n", "longest wait when vehicles", "arrive", "have arrived",
                "have loaded", "placed", "refused", "off", "peak");
    for (const vehicle_attack& tried : vehicle_attacks)
        if (is_selected(tried))
            is_good &= measure_vehicles(tried);
    return is_good ? 0 : 1;
}
