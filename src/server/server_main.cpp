#include "server/server_main.h"

#include <cerrno>
#include <filesystem>
#include <thread>

#include "foundation/clock.h"
#include "foundation/io/disk_error.h"
#include "foundation/log.h"
#include "foundation/log_output.h"
#include "foundation/threads/thread.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "network/transport/network_object_host.h"
#include "platform/application_data.h"
#include "platform/machine/console.h"
#include "platform/machine/crash_handler.h"
#include "platform/machine/debug_output.h"
#include "platform/machine/folder_lock.h"
#include "platform/machine/stop_signal.h"
#include "platform/p2p/p2p_service.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/settings/script_http_ports.h"
#include "scene/save/save_task.h"
#include "scene/save/working_folder.h"
#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/data.h"
#include "server/server_options.h"
#include "server/status_screen.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

namespace
{

constexpr uint32_t frame_ms = c_application_state_game::frame_ms;
constexpr uint32_t frames_per_status = 60;
constexpr uint32_t frames_per_autosave = 36000;
constexpr int32_t max_backlog_ms = 100; // the most time that the loop catches up after a stall

std::string format_ports(const c_server_settings& settings)
{
    return std::to_string(settings.port) + ", " + std::to_string(settings.port + 1);
}

mm_string make_game_tags(uint32_t content_mask, uint32_t tick_rate)
{
    return mm_string(g_application_version) + "-" + std::to_string(content_mask) + "-" + std::to_string(tick_rate);
}

// Registers the server and opens its ports.
bool start_services(const c_server_settings& settings, uint32_t bind_address, uint32_t content_mask)
{
    mm_p2p_service& service = get_p2p_service();
    if (!service.start_server(bind_address, static_cast<uint16_t>(settings.port)))
        return false;
    service.AllowP2PPacketRelay(false);
    print_line("Players connect to UDP port " + std::to_string(settings.port) + "; port " +
               std::to_string(settings.port + 1) + " answers queries.");
    service.SetModDir("Tidewright");
    service.SetProduct("Tidewright");
    service.SetServerName(settings.name.c_str());
    service.SetGameDescription("Tidewright");
    service.SetMaxPlayerCount(settings.max_players);
    service.SetDedicatedServer(true);
    service.SetGameTags(make_game_tags(content_mask, 0).c_str());
    service.LogOnAnonymous();
    return true;
}

// Only some islands have a place where new players appear.
void warn_about_base_island(const c_tile_streaming_manager& map)
{
    const mm_string& base = get_game_mode_settings().base_island;
    bool is_on_map = false;
    for (const c_pseudo_data_tile* const tile : map.tiles)
    {
        if (tile->name != base)
            continue;
        if (tile->find_marker(c_pseudo_data_tile::marker_record::fast_travel))
            return;
        is_on_map = true;
    }
    log_line("[WARNING] base_island=\"%s\" %s; players start at the map's center.", base.c_str(),
             is_on_map ? "has no place for players to start" : "is not on the map, or its file is missing");
}

// Returns false and says why if a later save or change of the config would fail.
bool can_replace(const mm_string& folder, const mm_string& path, bool whole = true)
{
    const std::string problem = find_replacement_problem((folder + path).c_str(), whole);
    if (!problem.empty())
        print_line("[ERROR] The server can't replace its own files: " + problem + "\n>> Everything in " +
                   folder.c_str() + " must belong to the user that runs the server, and no link may lead out of it");
    return problem.empty();
}

// Applies the server settings to the session.
void prepare_session(c_application_data& application_data)
{
    mm_network_api& network = *application_data.network;
    const c_server_settings& settings = network.settings;
    network.password = settings.password;
    network.max_players = settings.max_players;
    application_data.save_name = settings.save_name;
    application_data.seed = settings.seed;
    application_data.physics_rate = settings.physics_timestep;
    application_data.wildlife_enabled = settings.wildlife_enabled;
    application_data.fish_spawn_rate = settings.fish_spawn_rate;
    for (const c_server_playlist_entry& playlist : settings.playlists)
        application_data.playlists.push_back(playlist);
    get_game_settings().reset(false);
    settings.apply_to(get_game_settings());
}

void run(tidewright_server::data& server, uint32_t content_mask)
{
    mm_p2p_service& service = get_p2p_service();
    mm_network_api& network = *server.network;
    uint32_t mark = get_time_milliseconds();
    c_server_pace pace(mark);
    while (!is_stop_requested())
    {
        service.GameServer_RunCallbacks();
        service.RunCallbacks();
        const c_server_settings& settings = network.settings;
        update_steam_server_values(!settings.password.empty(), settings.max_players, settings.name,
                                   settings.infinite_money);
        service.SetBotPlayerCount(network.count_players());
        server.application_state->tick(server, *server.application_data);

        const int32_t passed = static_cast<int32_t>(get_time_milliseconds() - mark);
        if (passed < static_cast<int32_t>(frame_ms))
            std::this_thread::sleep_for(std::chrono::milliseconds(frame_ms - passed));
        mark = passed > max_backlog_ms ? mark + passed - max_backlog_ms : mark + frame_ms;

        if (pace.count_turn(get_time_milliseconds(), network.bytes_sent, network.bytes_received))
            service.SetGameTags(make_game_tags(content_mask, pace.tick_rate).c_str());
        if (pace.turns % frames_per_autosave == 0)
        {
            save_server_config(network.settings, server.file_system);
            server.application_state->post_game_to_logic_save_scene();
        }
        if (pace.turns % frames_per_status == 0 && is_output_a_terminal())
            show_on_terminal(make_status_screen(pace, *server.application_data, *server.application_state->scene));
    }
}

// Saves the world, and the rights and bans. While only the running session has their latest state, such as on a full
// disk, it tries again until the operator stops the server once more. Returns false if the save failed.
bool save_at_stop(tidewright_server::data& server)
{
    constexpr std::chrono::seconds retry_interval(5);
    c_game_logic& logic = *server.application_state->logic;
    logic.wait_for_save();
    logic.saver.is_last_save = true;
    c_server_settings& settings = server.network->settings;
    bool is_saved = false;
    for (bool is_first = true;; is_first = false)
    {
        // An earlier write may have failed. A file that the operator has protected is no problem until it is outdated.
        const std::string lost_rights = save_server_config(settings, server.file_system)
                                            ? ""
                                            : describe_unstored_rights(settings, server.file_system);
        if (!is_saved)
            logic.start_save(server.file_system, "");
        is_saved = is_saved || logic.wait_for_save();
        const bool is_world_lost = !is_saved && logic.saver.is_state_lost;
        if (!is_world_lost && lost_rights.empty())
            return is_saved;
        if (is_first)
        {
            server.network->host->post_shutdown();                // the players would wait in a world that stands still
            std::this_thread::sleep_for(std::chrono::seconds(1)); // some supervisors send each signal twice
            let_next_stop_signal_exit();
            print_line(
                std::string("[ERROR] ") +
                (is_world_lost ? "The world isn't saved yet" : "The latest rights and bans aren't stored yet") +
                ". The server tries again every " + std::to_string(retry_interval.count()) +
                " seconds, as a service until its TimeoutStopSec is over\n>> Please repair the cause that is "
                "logged above, such as a full disk. To lose " +
                (is_world_lost ? "everything since the last save" : "them") +
                " instead, press Ctrl-C again, or type \"systemctl kill tidewright\" if it runs as that service");
        }
        if (!lost_rights.empty())
            log_line("Not stored in %s yet: %s.", c_server_settings::file_name, lost_rights.c_str());
        std::this_thread::sleep_for(retry_interval);
    }
}

// Saves and ends the session. Returns false if the save failed.
bool shut_down(tidewright_server::data& server)
{
    show_on_terminal({});
    log_line("Stopping the server...");
    get_p2p_service().SetAdvertiseServerActive(false);
    c_application_state_game& application = *server.application_state;
    const bool is_saved = save_at_stop(server);
    application.dedicated_server = false; // no session follows this one
    application.leave(server, *server.application_data);
    application.stop();
    server.network->finish_connections();
    log_line("Server stopped.");
    return is_saved;
}

} // namespace

int server_main(int argc, const char* const* argv)
{
    install_crash_handler();
    watch_stop_signals();
    raise_current_thread_priority(); // inherited by the threads started later
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
    const mm_background_console background_console;
    const c_server_options options(argc, argv);
    if (options.is_help_wanted || !options.mistake.empty())
    {
        print_line((options.mistake.empty() ? "" : "[ERROR] " + options.mistake + "\n") + c_server_options::help);
        return options.mistake.empty() ? EXIT_SUCCESS : EXIT_FAILURE;
    }
    server_directory_override() = options.server_directory;
    g_script_http_ports = options.script_http_ports;
    g_show_debug_output = options.show_debug_output;
    static console_log_output console;
    g_log_output = &console;

    std::error_code error;
    if (!std::filesystem::is_directory("rom", error))
    {
        print_line("[ERROR] The game data is missing\n>> Please start the server in the folder that contains \"rom\"");
        return EXIT_FAILURE;
    }

    mm_string folder;
    folder.assign_wstring(get_user_data_folder());
    create_directory_recursive_w(get_user_data_folder());
    if (!is_folder_writable(folder.c_str()))
    {
        if (get_disk_error().text.empty()) // it exists
            record_disk_error(folder.c_str(), errno);
        print_line("[ERROR] The server's folder can't be created or written: " + get_disk_error().text);
        return EXIT_FAILURE;
    }
    set_crash_report_folder(folder.c_str());
    if (!lock_folder(folder.c_str()))
    {
        print_line("[ERROR] Another server uses the folder " + folder);
        return EXIT_FAILURE;
    }

    print_line("The world's folder is " + std::filesystem::absolute(folder.c_str(), error).string());

    tidewright_server::data server;
    c_application_data& application_data = *server.application_data;
    c_server_settings& settings = server.network->settings;
    if (!can_replace(folder, c_server_settings::file_name) || !can_replace(folder, working_folder::path) ||
        !can_replace(folder, "saves", /*whole*/ false) || !can_replace(folder, get_save_folder(default_save_name)))
        return EXIT_FAILURE;
    const bool is_config_missing = !server.file_system.user_file_exists(c_server_settings::file_name);
    if (!load_server_config(settings, server.file_system, c_server_settings::file_name))
    {
        print_line("[ERROR] Server settings failed to parse correctly\n"
                   ">> Please repair the server_config.xml and restart");
        return EXIT_FAILURE;
    }
    if (is_config_missing && has_save(server.file_system, settings.save_name))
        log_line("[WARNING] This world had no %s. The new one has default settings: no password, administrators or "
                 "bans. To restore yours, stop the server and put a backup of the file in its place.",
                 c_server_settings::file_name);
    if (!settings.save_name.empty() && !can_replace(folder, get_save_folder(settings.save_name)))
        return EXIT_FAILURE;
    get_content_pack_flags() = {settings.dlc_weapons, settings.dlc_arid};
    c_content_pack_mask content;
    content.set_from_flags();
    if (!start_services(settings, options.bind_address, content.mask))
        return EXIT_FAILURE;

    prepare_session(application_data);
    g_is_server = true;
    g_is_dedicated_server = true;
    server.network->reset_host();
    server.network->start_session(content.mask);
    print_line("Starting server on ports " + format_ports(settings) + "...");
    c_application_state_game& application = *server.application_state;
    application.dedicated_server = true;
    application.use_update_thread = false; // so the main loop, status screen and shutdown need no lock
    application.enter(server, application_data);
    if (application.logic->saver.is_save_inaccessible)
    {
        print_line(
            "[ERROR] The save \"" + application_data.save_name +
            "\" can't be opened and is left unchanged\n>> Please repair the cause that is logged above, and restart");
        return EXIT_FAILURE;
    }
    if (!application.logic->saver.is_world_on_disk())
    {
        print_line("[ERROR] The new world can't be saved\n"
                   ">> Please repair the cause that is logged above, such as a full disk, and restart");
        return EXIT_FAILURE;
    }
    if (settings.has_random_seed && settings.seed != application_data.seed)
    {
        settings.seed = application_data.seed;
        save_server_config(settings, server.file_system);
    }
    settings.report_differences(get_game_settings(), application_data.seed,
                                get_content_pack_flags().weapons_content_enabled,
                                get_content_pack_flags().arid_content_enabled);
    warn_about_base_island(*application.scene->tiles);
    print_line("Server created.");
    content.set_from_flags(); // a loaded world brings its own content packs
    get_p2p_service().SetGameTags(make_game_tags(content.mask, 0).c_str());
    get_p2p_service().set_stalled_game_tags(make_game_tags(content.mask, 0).c_str());
    get_p2p_service().SetAdvertiseServerActive(true);

    run(server, content.mask);
    return shut_down(server) ? EXIT_SUCCESS : EXIT_FAILURE;
}
