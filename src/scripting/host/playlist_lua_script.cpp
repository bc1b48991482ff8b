#include "scripting/host/playlist_lua_script.h"

#include "foundation/assert.h"
#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "network/events/session_events.h"
#include "network/network_peer.h"
#include "platform/role.h"
#include "scripting/addons/addon_folder.h"
#include "scripting/api/script_api.h"
#include "scripting/host/script_savedata.h"

#include <lauxlib.h>
#include <lua.h>

static constexpr const char* savedata_name = "g_savedata"; // of the global and of the file's element
static constexpr size_t max_error_length = 1024;           // an error can quote a string of any size

void c_playlist_lua_script::register_api(lua_State* lua)
{
    lua_newtable(lua);
    lua_setglobal(lua, savedata_name);
    register_functions(lua, "debug", addon_debug_functions, nullptr);
    register_functions(lua, "server", addon_server_functions, &context);
    register_functions(lua, "matrix", addon_matrix_functions, &context);
    register_functions(lua, "property", addon_property_functions, &context);
}

static constexpr std::string_view callback_names =
    " httpReply onButtonPress onCharacterPickup onCharacterSit onCharacterUnsit onChatMessage onCreate "
    "onCreaturePickup onCreatureSit onCreatureUnsit onCustomCommand onDestroy onEquipmentDrop "
    "onEquipmentPickup onFireExtinguished onForestFireExtinguished onForestFireSpawned onMeteor "
    "onObjectLoad onObjectUnload onOilSpill onPlayerDie onPlayerJoin onPlayerLeave onPlayerRespawn "
    "onPlayerSit onPlayerUnsit onSpawnAddonComponent onTick onToggleMap onTornado onTsunami "
    "onVehicleDamaged onVehicleDespawn onVehicleLoad onVehicleSpawn onVehicleTeleport onVehicleUnload "
    "onVolcano onWhirlpool ";

bool c_playlist_lua_script::is_callback(std::string_view name)
{
    return callback_names.find(" " + std::string(name) + " ") != name.npos;
}

// ---- Running ----

template <class function> bool c_playlist_lua_script::run_timed(e_playlist_script_state state_on_failure, function call)
{
    if (state == e_playlist_script_state::stopped)
        return false;
    if (call_depth++ == 0)
    {
        call_start_ms.reset();
        call_start_work = 0;
        is_call_busy = false;
    }
    const bool succeeded = call();
    --call_depth;
    if (succeeded)
        return true;
    if (gets_ticks())
        state = state_on_failure;
    if (!errors.empty())
        note_error(errors.back());
    return false;
}

// Only the processor clock tells work from a process that stood still. It is too dear for the many short calls.
void c_playlist_lua_script::test_time(lua_State* lua)
{
    constexpr uint32_t max_busy_calls = 100, busy_period_ms = 600'000;
    const uint32_t now_ms = get_time_milliseconds();
    if (!call_start_ms)
        call_start_ms = now_ms;
    const uint32_t elapsed_ms = now_ms - *call_start_ms;
    if (call_start_work == 0 && elapsed_ms > 1)
        call_start_work = get_thread_time_nanoseconds();
    if (elapsed_ms <= (is_call_busy ? slow_call_ms : min(busy_call_ms, slow_call_ms)))
        return;
    const uint64_t work_ms = (get_thread_time_nanoseconds() - call_start_work) / 1'000'000;
    if (now_ms - busy_since_ms > busy_period_ms)
    {
        busy_since_ms = now_ms;
        busy_call_count = 0;
    }
    if (work_ms > busy_call_ms && !std::exchange(is_call_busy, true) && ++busy_call_count == max_busy_calls)
        log_line(
            "The addon \"%s\" slows the world: %u of its calls have taken more than %u ms, the last one at line %d.",
            path.c_str(), max_busy_calls, busy_call_ms, get_running_line(lua));
    if (work_ms > slow_call_ms && !std::exchange(is_slow_call_logged, true))
        log_line("The addon \"%s\" has been running for more than %u ms at line %d.", path.c_str(), slow_call_ms,
                 get_running_line(lua));
    if (work_ms <= max_call_time_ms)
        return;
    state = e_playlist_script_state::stopped;
    raise_at_running_line(lua, mm_string::from_int(max_call_time_ms, " max execution time exceeded (%ums) at line ") +
                                   mm_string::from_int(get_running_line(lua), "%d"));
}

// Logs an error and keeps it for the players, unless the same text has occurred since the load.
void c_playlist_lua_script::note_error(const mm_string& error)
{
    mm_string text = error.view().substr(0, max_error_length);
    if (last_error_line != 0 && std::strtol(text.c_str(), nullptr, 10) != last_error_line)
        text = mm_string::from_int(last_error_line, text.view().starts_with(' ') ? " %d:" : "%d: ") + text;
    if (!gets_ticks() && end_reason.empty())
    {
        text += state == e_playlist_script_state::stopped ? " (The addon has stopped until ?reload_scripts.)"
                                                          : " (The addon gets no more ticks until ?reload_scripts.)";
        end_reason = text;
    }
    if (known_errors.size() >= max_reported_errors || !known_errors.insert(text).second)
        return;
    log_line("Error in the addon \"%s\": %s", path.c_str(), text.c_str());
    if (known_errors.size() == max_reported_errors)
        log_line("The addon \"%s\" has too many errors. Further ones are not reported.", path.c_str());
    unreported_errors.push_back(text);
}

void c_playlist_lua_script::note_call_without_effect(const std::string& reason)
{
    const std::string text = "Line " + std::to_string(get_calling_line(get_state())) + " of the addon \"" +
                             path.c_str() + "\" has no effect: " + reason.substr(0, max_error_length);
    if (calls_without_effect.size() < max_reported_errors && calls_without_effect.insert(text).second)
        log_line("%s", text.c_str());
}

// Returns whether the name is written like a callback's, or differs from one only in its capitals.
static bool looks_like_callback(std::string_view name)
{
    if (c_playlist_lua_script::is_callback(name))
        return false;
    if (name.size() > 2 && name.starts_with("on") && name[2] >= 'A' && name[2] <= 'Z')
        return true;
    const mm_string wanted = mm_string(" " + std::string(name) + " ").to_lower();
    return mm_string(callback_names).to_lower().view().find(wanted.view()) != name.npos;
}

// Reports the global functions that are named like callbacks, such as "onPlayerJoined" or "OnTick", if neither the
// game nor the script calls them. A script that mentions one again, or reads its globals by name, may call it.
void c_playlist_lua_script::report_uncalled_functions(std::string_view source)
{
    std::set<std::string> uncalled;
    const auto collect = [&](lua_State* lua)
    {
        lua_pushglobaltable(lua);
        for (lua_pushnil(lua); lua_next(lua, -2) != 0; lua_pop(lua, 1))
        {
            if (lua_type(lua, -2) != LUA_TSTRING || !lua_isfunction(lua, -1))
                continue;
            const std::string_view name = lua_tostring(lua, -2);
            const size_t place = source.find(name);
            if (looks_like_callback(name) && place != source.npos && place == source.rfind(name))
                uncalled.emplace(name);
        }
    };
    if (source.find("_G") != source.npos || source.find("_ENV") != source.npos || !run_protected(collect))
        return;
    for (const std::string& name : uncalled)
    {
        log_line("The addon \"%s\" has a function \"%s\", which is no callback: the game never calls it.", path.c_str(),
                 name.c_str());
        if (unreported_hints.size() < max_reported_errors)
            unreported_hints.push_back(mm_string("The function \"" + name.substr(0, max_error_length) +
                                                 "\" is no callback: the game never calls it."));
    }
}

void c_playlist_lua_script::start(const mm_string& source)
{
    errors.clear();
    known_errors.clear();
    unreported_errors.clear();
    unreported_hints.clear();
    calls_without_effect.clear();
    end_reason = mm_string();
    last_error_line = 0;
    informed_admins.clear();
    is_slow_call_logged = false;
    busy_call_count = 0;
    state = e_playlist_script_state::running;
    if (!create_script_state())
        errors.push_back("not enough memory");
    has_own_savedata = run_source(source) && !source.empty();
    if (has_own_savedata)
        report_uncalled_functions(source);
}

bool c_playlist_lua_script::run_source(const mm_string& source)
{
    return run_timed(e_playlist_script_state::source_failed, [&] { return c_lua_script::run_source(source); });
}

void c_playlist_lua_script::call_callback(const char* name, const mm_ring_queue<c_lua_script_argument>& arguments)
{
    mm_assert(is_callback(name));
    run_timed(e_playlist_script_state::callback_failed, [&] { return call_function(name, arguments); });
}

void c_playlist_lua_script::call_on_tick(const mm_ring_queue<mm_network_peer*>& peers, int32_t game_ticks)
{
    if (state == e_playlist_script_state::running)
    {
        const uint64_t start = get_time_nanoseconds();
        run_timed(e_playlist_script_state::tick_failed,
                  [&] { return call_function("onTick", make_script_arguments(game_ticks)); });
        last_tick_ns = get_time_nanoseconds() - start;
    }
    if (state != e_playlist_script_state::running || !unreported_errors.empty() || !unreported_hints.empty())
        report_errors(peers);
}

void c_playlist_lua_script::report_errors(const mm_ring_queue<mm_network_peer*>& peers)
{
    // A failed callback costs one tick, even while nobody is there to read about it.
    if (state == e_playlist_script_state::callback_failed && (!peers.empty() || unreported_errors.empty()))
    {
        errors.clear();
        state = e_playlist_script_state::running;
    }
    const bool is_shipped = store != mm_file_root::user && get_full_addon_path(store, path).view().starts_with("rom/");
    bool is_reported = false, has_admin = false;
    for (mm_network_peer* peer : peers)
    {
        c_event_list* const events = peer->get_events();
        if (!events || (peer->is_loopback && g_is_dedicated_server)) // nobody would read it
            continue;
        if (!end_reason.empty() && peer->is_admin && informed_admins.insert(peer->steam_id).second &&
            std::ranges::find(unreported_errors, end_reason) == unreported_errors.end())
            send_record<c_server_to_client_event_chat_message>(*events, end_reason, path);
        for (const mm_string& error : unreported_errors)
            send_record<c_server_to_client_event_chat_message>(*events, error, path);
        if (is_shipped && peer->is_admin && !unreported_errors.empty())
            send_record<c_server_to_client_event_chat_message>(
                *events, "If your game has recently updated; ?reload_scripts may fix errors in the default scripts!",
                "[Server]");
        is_reported = true;
        if (!peer->is_admin)
            continue;
        has_admin = true;
        for (const mm_string& hint : unreported_hints)
            send_record<c_server_to_client_event_chat_message>(*events, hint, path);
    }
    if (is_reported)
        unreported_errors.clear();
    if (has_admin)
        unreported_hints.clear();
}

// ---- Saved data ----

void c_playlist_lua_script::stop_without_savedata(const mm_string& file)
{
    close_state();
    state = e_playlist_script_state::stopped;
    end_reason = "Its saved data can't be read, so it doesn't run. The save keeps them in \"" + file +
                 "\". Stop the server, then replace that file in the save's folder by one from a backup, or delete it "
                 "to reset the addon.";
    log_line("Error in the addon \"%s\": %s", path.c_str(), end_reason.c_str());
}

bool c_playlist_lua_script::has_savedata()
{
    bool is_empty = true;
    const auto look = [&](lua_State* lua)
    {
        if (lua_getglobal(lua, savedata_name) != LUA_TTABLE)
            return;
        lua_pushnil(lua);
        is_empty = lua_next(lua, -2) == 0;
    };
    return has_own_savedata || (get_state() && run_protected(look) && !is_empty);
}

bool c_playlist_lua_script::save_savedata(mm_string& xml)
{
    c_script_savedata_table root;
    e_savedata_result result = e_savedata_result::whole;
    mm_string left_out;
    const char* type = "table";
    const auto collect = [&](lua_State* lua)
    {
        if (lua_getglobal(lua, savedata_name) == LUA_TTABLE)
            result = savedata_from_lua(lua, root, left_out);
        else
            type = luaL_typename(lua, -1);
    };
    if (!get_state())
        return false;
    if (!run_protected(collect) || result == e_savedata_result::too_large)
    {
        log_line("The data of the addon \"%s\" are too large to be saved.", path.c_str());
        return false;
    }
    if (result == e_savedata_result::tables_emptied)
        log_line("The addon \"%s\" has tables that hold themselves or lie too deep. They are saved empty.",
                 path.c_str());

    if (result == e_savedata_result::values_left_out)
        log_line("The addon \"%s\" has functions or unusual keys in \"g_savedata\", such as %s. They are not saved.",
                 path.c_str(), left_out.c_str());
    if (type != std::string_view("table"))
        log_line("The addon \"%s\" has set \"g_savedata\" to a value of the type %s, not a table. Nothing is saved.",
                 path.c_str(), type);

    mm_archive archive(e_archive_format::xml, true);
    archive.serialize(savedata_name, root);
    xml = mm_string();
    archive.get_output_text(xml, false);
    return true;
}

bool c_playlist_lua_script::load_savedata(const mm_string& xml)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!get_state() || !archive.load_text(xml) || !archive.begin_object(savedata_name))
        return false;
    c_script_savedata_table root;
    root.serialize(archive);
    const auto replace = [&](lua_State* lua)
    {
        savedata_to_lua(lua, root);
        lua_setglobal(lua, savedata_name);
    };
    if (!run_protected(replace))
        return false;
    has_own_savedata = true;
    return true;
}
