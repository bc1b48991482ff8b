#include "server/status_screen.h"

#include "foundation/io/file_system.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/machine/crash_handler.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

bool c_server_pace::count_turn(uint32_t now, uint32_t bytes_sent, uint32_t bytes_received)
{
    uptime += now - std::exchange(last_turn, now);
    ++turns;
    ++turns_of_second;
    if (now - last_measured < 1000)
        return false;
    last_measured = now;
    sent_rate = format_transfer_rate(bytes_sent - last_sent);
    received_rate = format_transfer_rate(bytes_received - last_received);
    last_sent = bytes_sent;
    last_received = bytes_received;
    tick_rate = std::exchange(turns_of_second, 0);
    return true;
}

mm_string format_uptime(uint64_t milliseconds)
{
    const int32_t seconds = static_cast<int32_t>(milliseconds / 1000);
    const int32_t minutes = seconds / 60;
    const int32_t hours = minutes / 60;
    const int32_t days = hours / 24;
    char text[48];
    std::snprintf(text, sizeof(text), "%02d:%02d:%02d:%02d", days, hours - 24 * days, minutes - 60 * hours,
                  seconds - 60 * minutes);
    return text;
}

mm_string make_status_screen(const c_server_pace& pace, const c_application_data& application_data,
                             const c_scene& scene)
{
    const mm_network_api& network = *application_data.network;
    const c_server_settings& settings = network.settings;
    const c_game_mode_settings& rules = get_game_mode_settings();
    const c_clock_time time = scene.clock->get_time();
    const auto number = [](uint32_t value) { return mm_string(std::to_string(value)); };
    const auto split = [&](uint32_t active, uint32_t all)
    { return number(active) + "/" + number(all - active) + " (active / inactive)"; };
    const auto mode = [](bool is_overridden) { return mm_string(is_overridden ? "override" : "enabled"); };
    mm_string folder;
    folder.assign_wstring(get_user_data_folder());

    const std::pair<const char*, mm_string> lines[] = {
        {"Server Version  : ", g_application_version},
        {"Server Name     : ", settings.name},
        {"Server Ports    : ", number(settings.port) + " & " + number(settings.port + 1)},
        {"Server Config   : ", folder + c_server_settings::file_name},
        {"\nUptime   : ", format_uptime(pace.uptime) + " | " + number(pace.turns) + " ticks"},
        {"Tickrate : ", number(pace.tick_rate) + " tps"},
        {"Network  : ", "out ~" + pace.sent_rate + " | in ~" + pace.received_rate},
        {"Players  : ", number(network.peers.size() - 1) + " connected"},
        {"seed     : ", number(application_data.seed)},
        {"vehicles : ", split(scene.local_vehicles->entries.size(), scene.vehicles->records.size())},
        {"objects  : ", split(scene.dynamics->live_objects.size(), scene.dynamics->objects.size())},
        {"tiles    : ", number(scene.tiles->active_tiles.size())},
        {"time     : ", mode(rules.override_time) + ", " + format_clock_time(time) + ", " + format_clock_date(time)},
        {"weather  : ", mode(rules.override_weather)}};
    mm_string screen;
    for (const auto& [label, value] : lines)
        screen += label + value + "\n";
    return screen;
}
