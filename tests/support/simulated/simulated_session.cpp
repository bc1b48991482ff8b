#include "support/simulated/simulated_session.h"

#include "environment/ocean/scene_ocean.h"
#include "foundation/math/random.h"
#include "game_states/simulation/simulation_state.h"
#include "platform/role.h"
#include "serialisation/characters/character_visual_data.h"
#include "server/client/session_client.h"
#include "support/file_threads.h"
#include "support/run_until.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

static constexpr uint32_t simulated_turn_ms = 16;

// The role, the settings and the user folder are globals that all machines share. A machine's file threads read them
// too, so they must be idle before another machine runs.
static void wait_for_file_threads(const simulated_machine& machine)
{
    wait_for_file_threads(*machine.application.scene);
}

template <class function> void simulated_machine::run(function work)
{
    g_is_server = g_is_dedicated_server = carrier.account == simulated_session::server_account;
    get_game_settings() = settings;
    work();
    wait_for_file_threads(*this);
    settings = get_game_settings();
}

// Runs `work` with the machine's user folder. The server's stays selected, since its save thread uses it.
template <class function> static void in_folder(const test_folder& folder, function work)
{
    const mm_string before = std::exchange(server_directory_override(), mm_string(folder.path + "/"));
    work();
    if (!g_is_server && !before.empty())
        server_directory_override() = before;
}

simulated_machine::simulated_machine(simulated_network& line, uint64_t account, const c_game_settings& rules,
                                     uint32_t seed, e_test_world world, mm_vec2i screen_size)
    : carrier(line, account),
      settings(rules),
      application_data(network, network->connect_target_steam_id, std::make_shared<c_character_visual_data>())
{
    application_data.seed = seed;
    application_data.is_bare_ocean = world == e_test_world::bare_ocean;
    application_data.physics_rate = 180;   // the automatic rate follows the machine's speed
    application.use_update_thread = false; // the thread would follow the real clock
    application.get_time_ms = [&line] { return static_cast<uint32_t>(line.time); };
    application.get_time_ns = [&line] { return line.time * 1000000; };
    application.is_ticket_valid = [](std::span<const uint8_t>, uint64_t) { return true; };
    if (screen_size != mm_vec2i())
        screen = std::make_unique<player_screen>(platform, application, screen_size);
    network->session_active = true;
    if (account == simulated_session::server_account)
        start_hosting();
    else
    {
        network->client = mm_shared_ptr<mm_network_object_client>(new mm_network_object_client(carrier));
        network->client->post_connect(simulated_session::server_account);
    }
    in_folder(folder, [&] { run([&] { application.enter(platform, application_data); }); });
    application.scene->ocean->is_drawn = screen != nullptr;
    mm_srand(static_cast<uint32_t>(account)); // the application has seeded it with the time
}

simulated_machine::~simulated_machine()
{
    const mm_shared_ptr<mm_network_object_client> link = network->client;
    wait_for_file_threads(*this);
    in_folder(folder, [&] { run([&] { application.leave(platform, application_data); }); });
    if (link)
        static_cast<void>(link->tick(static_cast<uint32_t>(carrier.network.time)));
}

void simulated_machine::start_hosting()
{
    network->host = mm_shared_ptr<mm_network_object_host>(new mm_network_object_host(carrier));
    network->host->post_start();
    network->start_session(0);
}

void simulated_machine::save()
{
    run(
        [&]
        {
            c_game_logic& logic = application.simulation->game_logic;
            EXPECT_TRUE(logic.wait_for_save());
            logic.start_save(platform.file_system, "");
            EXPECT_TRUE(logic.wait_for_save());
        });
}

void simulated_machine::restart()
{
    run([&] { application.leave(platform, application_data); });
    network->network_tick = 0;
    start_hosting();
    application_data.save_name = "autosave_server";
    run([&] { application.enter(platform, application_data); });
}

void simulated_machine::carry()
{
    const auto now = static_cast<uint32_t>(carrier.network.time);
    static_cast<void>(network->host ? network->host->tick(now) : network->client && network->client->tick(now));
}

void simulated_machine::step_when_due()
{
    const auto now = static_cast<double>(carrier.network.time);
    if (now < next_step_ms)
        return;
    carry();
    bool is_update_late = false;
    run([&] { is_update_late = application.client->is_update_late(); });
    if (is_update_late && now < next_step_ms + simulated_turn_ms)
        return;
    next_step_ms = std::max(next_step_ms, now - simulated_turn_ms);
    step();
    next_step_ms += application.client->get_step_period().count();
}

void simulated_machine::step()
{
    carry();
    run(
        [&]
        {
            application.tick(platform, application_data);
            if (screen)
                screen->update();
        });
    carry();
}

void simulated_machine::play(const std::function<void(player_screen& screen)>& act)
{
    run([&] { act(*screen); });
}

std::vector<uint16_t> simulated_machine::get_player_ids() const
{
    std::vector<uint16_t> ids;
    for (const auto& player : network->players)
        ids.push_back(player->peer_id);
    std::ranges::sort(ids);
    return ids;
}

bare_client::bare_client(simulated_network& line, uint64_t account) : carrier(line, account)
{
    link.post_connect(simulated_session::server_account);
}

void bare_client::step()
{
    if (!said.empty())
    {
        mm_buffer payload;
        serialize_message_list_to_buffer(payload, said);
        said.clear();
        link.post_send(std::move(payload), 0);
    }
    static_cast<void>(link.tick(static_cast<uint32_t>(carrier.network.time)));
    for (std::unique_ptr<mm_network_client_event> event; link.poll_event(event);)
    {
        is_connected |= event->type == e_network_client_event::connected;
        is_disconnected |= event->type == e_network_client_event::disconnected;
        mm_byte_stream stream(event->payload, false);
        serialize_message_list(heard, stream);
    }
}

c_network_message_client_to_server_handshake& bare_client::shake_hands(const char* password)
{
    return queue_message_client_to_server_handshake(said, "Player " + mm_string(std::to_string(carrier.account)),
                                                    password, 0);
}

uint16_t bare_client::get_id() const
{
    return static_cast<uint16_t>(get_messages<c_network_message_server_to_client_handshake>().at(0)->peer_id);
}

static c_game_settings make_rules(uint32_t day_night_length)
{
    get_game_settings().reset(false);
    get_game_mode_settings().day_night_length = day_night_length;
    return get_game_settings();
}

simulated_session::simulated_session(uint32_t day_night_length, uint32_t seed, e_test_world test_world)
    : world(test_world), server(line, server_account, make_rules(day_night_length), seed, world)
{
    network.max_players = 32;
    EXPECT_TRUE(run_until([&] { return !network.joined_peers.empty(); }));
}

simulated_machine& simulated_session::start_client(uint64_t account, mm_vec2i screen_size)
{
    return *clients.emplace_back(
        std::make_unique<simulated_machine>(line, account, make_rules(60), /*seed*/ 0, world, screen_size));
}

void simulated_session::stop_client(simulated_machine& client)
{
    std::erase_if(clients, [&](const auto& known) { return known.get() == &client; });
}

bare_client& simulated_session::connect(uint64_t account)
{
    bare_client& client = *bare_clients.emplace_back(std::make_unique<bare_client>(line, account));
    EXPECT_TRUE(run_until([&] { return client.is_connected; }));
    return client;
}

bare_client& simulated_session::join(uint64_t account)
{
    bare_client& client = connect(account);
    client.shake_hands(network.password.c_str());
    client.set_loaded();
    EXPECT_TRUE(run_until([&] { return !client.heard.empty(); }));
    return client;
}

void simulated_session::restart_server()
{
    clients.clear();
    bare_clients.clear();
    server.restart();
    EXPECT_TRUE(run_until([&] { return !network.joined_peers.empty(); }));
}

void simulated_session::run(uint32_t turns)
{
    wait_for_file_threads(server); // the test may have given them work
    for (; turns > 0; --turns)
    {
        for (uint32_t ms = 0; ms < simulated_turn_ms; ++ms)
        {
            ++line.time;
            for (const auto& client : clients)
                have_clients_own_pace ? client->step_when_due() : void();
        }
        for (const auto& client : bare_clients)
            client->step();
        for (const auto& client : clients)
            have_clients_own_pace ? void() : client->step();
        server.step();
        if (after_server_step)
            after_server_step();
    }
}

bool simulated_session::run_until(const std::function<bool()>& is_reached, uint32_t most_turns)
{
    return step_until(
        is_reached, [&] { run(1); }, most_turns);
}

uint32_t simulated_session::place_vehicle(const mm_mat4d& place, const std::string& design)
{
    const uint32_t id = server.application.scene->vehicles->add_record(place).id;
    if (!server.platform.file_system.write_user_text_file_bin(get_vehicle_file_path(id), mm_string(design)))
        throw std::runtime_error("the vehicle's file can't be written");
    return id;
}

bool simulated_session::run_until_loaded(uint32_t vehicle_id)
{
    const auto has_vehicle = [&](const simulated_machine& machine)
    { return machine.application.scene->local_vehicles->find_vehicle(vehicle_id) != nullptr; };
    return run_until(
        [&]
        {
            return has_vehicle(server) &&
                   std::ranges::all_of(clients, [&](const auto& client) { return has_vehicle(*client); });
        });
}
