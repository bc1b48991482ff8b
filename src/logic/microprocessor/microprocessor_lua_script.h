// The Lua script of a microcontroller component, with its API and its limits.
//
// All scripts of a vehicle share one memory budget, and all scripts of a player one part of each tick. When that runs
// out, the running script pauses and the others wait for a later tick. A call that takes a second of CPU time
// altogether is stopped permanently.
#pragma once

#include "logic/lua/lua_script.h"
#include "logic/lua/script_account.h"
#include "logic/microprocessor/microprocessor_screen.h"

#include <memory>

class c_lua_script_property_interface;
class mm_http_manager_task;
class mm_platform;
struct c_vehicle_logic_data_composite;

// The data behind the script's `input` and `output` tables.
struct c_microprocessor_lua_io
{
    const c_vehicle_logic_data_composite* input = nullptr;
    c_vehicle_logic_data_composite* output = nullptr;
    bool in_tick = false; // the functions raise an error outside onTick
};

class c_microprocessor_lua_script final : public c_lua_script
{
public:
    enum class e_script_state : uint32_t
    {
        running = 0,
        tick_failed = 2, // every failed state stops onTick permanently
        source_failed = 3,
        draw_failed = 4,
        reply_failed = 5
    };

    static constexpr size_t max_memory = 32 << 20, max_string_size = 2 << 20; // bytes
    static constexpr uint32_t max_active_requests = 4;
    static constexpr uint32_t max_pending_requests = 1000;
    static constexpr uint32_t max_request_length = 8192;

    c_microprocessor_lua_script();
    ~c_microprocessor_lua_script() override;

    // Closes any previous state and runs the source: immediately, or in the first tick in which the account has time.
    void start(const mm_string& source, std::shared_ptr<c_script_account> account);
    void close_state() override; // abandons unfinished HTTP requests
    bool run_source(const mm_string& source) override;

    void tick(mm_platform& platform);
    // Calls onDraw, which appends to `commands`, for a monitor of this size in pixels. Does nothing if the script has
    // failed or its vehicle has no time left.
    void draw(c_screen_draw_list& commands, uint32_t width, uint32_t height, const mm_bitmap_font& font,
              std::function<void(const c_screen_map& map)> draw_map);
    void add_request(uint32_t port, std::string_view path); // queues an HTTP request; drops it if the queue is full

    const uint32_t number; // unique in this process, never 0 and never reused
    // Returns the script with this number, or null if it has been deleted. Hold the lock of the script's world.
    static c_microprocessor_lua_script* find(uint32_t number);

    c_microprocessor_screen_context screen;
    c_microprocessor_lua_io io;
    c_lua_script_property_interface* property_source = nullptr;
    bool is_own = false; // on a client: of a program that its player has spawned
    e_script_state script_state = e_script_state::running;
    mm_string error_text; // the error that stopped the script

private:
    void register_api(lua_State* lua) override;
    bool take_memory(size_t bytes) override { return account->take_memory(bytes); }
    void release_memory(size_t bytes) override { account->release_memory(bytes); }
    void test_time(lua_State* lua) override;

    bool can_pause() const override { return account->share && !screen.drawing; }
    bool must_pause() const override;

    bool run_waiting_source();
    // Calls a function of the script, which enters the state `failure` on an error, also if that comes after a pause.
    void call_timed(const char* function, e_script_state failure,
                    const mm_ring_queue<c_lua_script_argument>& arguments = {});
    void continue_timed_call();
    void start_clock();
    void spend_time();
    void fail(e_script_state state);

    bool is_http_port_allowed(uint32_t port) const;
    void update_requests(mm_platform& platform);
    void call_http_reply(uint32_t port, const mm_string& path, const mm_string& reply);

    struct c_request
    {
        uint32_t port;
        mm_string path;
    };
    mm_ring_queue<c_request> pending_requests; // oldest first
    mm_ring_queue<std::unique_ptr<mm_http_manager_task>> active_requests;
    mm_platform* request_platform = nullptr; // owns the thread that runs active_requests

    std::shared_ptr<c_script_account> account;
    uint64_t last_clock_time = 0;
    int64_t call_time = 0; // nanoseconds of CPU time that the current call has taken
    int64_t turn_time = 0; // and since it began or continued
    uint32_t last_turn = 0;
    e_script_state call_failure = e_script_state::running;
    bool is_out_of_time = false, held_up_game = false; // why the script was stopped
    mm_string waiting_source;
    bool is_source_waiting = false;
};
