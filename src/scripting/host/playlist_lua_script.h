// The script of one addon: its Lua state, what it can call, its saved data, and what becomes of it when it fails.
#pragma once

#include "foundation/io/file_system.h"
#include "logic/lua/lua_script.h"

#include <optional>

class c_application_data;
class c_script_operators;
class mm_platform;
struct mm_network_peer;

// What the functions that a script calls reach the game through. It outlives the Lua state.
struct c_playlist_script_context
{
    c_application_data* application_data = nullptr;
    c_script_operators* operators = nullptr;
    mm_platform* platform = nullptr;
};

// Only a running script gets ticks; all get the other callbacks.
enum class e_playlist_script_state : uint32_t
{
    running = 0,
    tick_failed = 2, // until the scripts are reloaded, as the next
    source_failed = 3,
    callback_failed = 5 // until a player has been told
};

class c_playlist_lua_script final : public c_lua_script
{
public:
    static constexpr size_t max_memory = 256 << 20;
    static constexpr uint32_t max_call_time_ms = 1000;

    c_playlist_lua_script() : c_lua_script(max_memory) {}

    // Forgets what ran before, with its errors, and runs the source in a new state.
    void start(const mm_string& source);
    bool run_source(const mm_string& source) override;

    // Also tells the players what has failed.
    void call_on_tick(const mm_ring_queue<mm_network_peer*>& peers, int32_t game_ticks);
    // Any other callback. It may come while the script is in another one, whose time it then shares.
    void call_callback(const char* name, const mm_ring_queue<c_lua_script_argument>& arguments);

    // The table "g_savedata" as XML. On failure neither changes anything.
    [[nodiscard]] bool save_savedata(mm_string& xml);
    [[nodiscard]] bool load_savedata(const mm_string& xml);

    c_playlist_script_context context;
    mm_string path; // the addon's folder
    mm_file_root store = mm_file_root::user;
    e_playlist_script_state state = e_playlist_script_state::running;
    bool errors_reported = false;

private:
    void register_api(lua_State* lua) override;
    void test_time(lua_State* lua) override;

    template <class function> bool run_timed(e_playlist_script_state state_on_failure, function call);
    void report_errors(const mm_ring_queue<mm_network_peer*>& peers);

    uint32_t call_depth = 0;
    std::optional<uint32_t> call_start_ms; // set at the call's first time check, so short calls read no clock
    uint64_t call_start_work = 0;          // by the thread's processor clock; 0 until the call has run for a while
};
