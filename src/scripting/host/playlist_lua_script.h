// The script of one addon: its Lua state, what it can call, its saved data, and what becomes of it when it fails.
#pragma once

#include "foundation/io/file_system.h"
#include "logic/lua/lua_script.h"

#include <optional>
#include <set>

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

// Only a running script gets ticks. All but a stopped one get the other callbacks.
enum class e_playlist_script_state : uint32_t
{
    running = 0,
    tick_failed = 2,     // until the scripts are reloaded
    source_failed = 3,   // until the scripts are reloaded
    callback_failed = 5, // for one tick
    stopped = 6          // by the time limit or for lack of its data, until the scripts are reloaded
};

class c_playlist_lua_script final : public c_lua_script
{
public:
    static constexpr size_t max_memory = 256 << 20;
    static constexpr size_t max_reported_errors = 64; // different texts per load

    c_playlist_lua_script() : c_lua_script(max_memory) {}

    // Forgets what ran before, with its errors, and runs the source in a new state.
    void start(const mm_string& source);
    bool run_source(const mm_string& source) override;

    // Returns whether the game calls a function of that name.
    static bool is_callback(std::string_view name);

    // Also tells the players what has failed.
    void call_on_tick(const mm_ring_queue<mm_network_peer*>& peers, int32_t game_ticks);
    // Any other callback. It may come while the script is in another one, whose time it then shares.
    void call_callback(const char* name, const mm_ring_queue<c_lua_script_argument>& arguments);

    // Returns false once an error has ended the ticks until the scripts are reloaded.
    bool gets_ticks() const
    {
        return state == e_playlist_script_state::running || state == e_playlist_script_state::callback_failed;
    }

    // Returns false while nothing but a failed or missing source could have set "g_savedata", and hasn't. To save it
    // then would take away the values that the mended source gives it.
    bool has_savedata();
    // The table "g_savedata" as XML. On failure neither changes anything.
    [[nodiscard]] bool save_savedata(mm_string& xml);
    [[nodiscard]] bool load_savedata(const mm_string& xml);
    // Drops the state, so that the script neither runs nor replaces its saved data until the scripts are reloaded.
    // `file` is the data's path in the save's folder.
    void stop_without_savedata(const mm_string& file);

    // Logs why a function without a result had no effect. The same text is logged once for each line of the script.
    void note_call_without_effect(const std::string& reason);

    c_playlist_script_context context;
    mm_string path; // the addon's folder
    mm_file_root store = mm_file_root::user;
    e_playlist_script_state state = e_playlist_script_state::running;
    int32_t addon_count = 1;  // the number of scripts in the host
    int32_t addon_index = -1; // this one's position among them
    uint64_t last_tick_ns = 0;
    uint64_t server_calls = 0; // of functions of the table "server"

    // Processor time of one call into the script, including the callbacks that it causes.
    uint32_t busy_call_ms = 15;        // many longer calls slow the world and are logged
    uint32_t slow_call_ms = 1000;      // a longer call is logged
    uint32_t max_call_time_ms = 10000; // a longer call stops the script

private:
    void register_api(lua_State* lua) override;
    void test_time(lua_State* lua) override;

    template <class function> bool run_timed(e_playlist_script_state state_on_failure, function call);
    void note_error(const mm_string& error);
    void report_uncalled_functions(std::string_view source);
    void report_errors(const mm_ring_queue<mm_network_peer*>& peers);

    std::set<mm_string> known_errors;           // since the load
    mm_ring_queue<mm_string> unreported_errors; // logged, but no player has received them yet
    mm_ring_queue<mm_string> unreported_hints;  // logged, but no administrator has received them yet
    std::set<std::string> calls_without_effect; // logged since the load
    mm_string end_reason;                       // why the script gets no more ticks; for administrators
    std::set<uint64_t> informed_admins;         // accounts that have received it
    bool is_slow_call_logged = false;           // since the load
    bool has_own_savedata = false;              // it was loaded, or the whole source has run
    uint32_t busy_call_count = 0, busy_since_ms = 0;
    bool is_call_busy = false; // the running call is counted
    uint32_t call_depth = 0;
    std::optional<uint32_t> call_start_ms; // set at the call's first time check, so short calls read no clock
    uint64_t call_start_work = 0;          // by the thread's processor clock; 0 until the call has run for a while
};
