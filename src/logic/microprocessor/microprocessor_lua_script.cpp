#include "logic/microprocessor/microprocessor_lua_script.h"

#include "foundation/clock.h"
#include "foundation/math/values.h"
#include "logic/links/logic_data.h"
#include "logic/lua/script_schedule.h"
#include "logic/microprocessor/script_property_interface.h"
#include "platform/http_task.h"
#include "platform/machine/debug_output.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/script_http_ports.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include <lauxlib.h>
#include <lua.h>

// All scripts of the process by number. Vehicles are loaded on several threads.
struct c_script_registry
{
    std::mutex lock;
    uint32_t last_number = 0;
    std::unordered_map<uint32_t, c_microprocessor_lua_script*> scripts;

    uint32_t add(c_microprocessor_lua_script* script)
    {
        const std::lock_guard guard(lock);
        scripts[++last_number] = script;
        return last_number;
    }
};

static c_script_registry& get_script_registry()
{
    static c_script_registry registry;
    return registry;
}

c_microprocessor_lua_script::c_microprocessor_lua_script()
    : c_lua_script(max_memory, max_string_size),
      number(get_script_registry().add(this)),
      account(std::make_shared<c_script_account>())
{
}

c_microprocessor_lua_script::~c_microprocessor_lua_script()
{
    c_microprocessor_lua_script::close_state();
    c_script_registry& registry = get_script_registry();
    const std::lock_guard guard(registry.lock);
    registry.scripts.erase(number);
}

c_microprocessor_lua_script* c_microprocessor_lua_script::find(uint32_t number)
{
    c_script_registry& registry = get_script_registry();
    const std::lock_guard guard(registry.lock);
    const auto found = registry.scripts.find(number);
    return found == registry.scripts.end() ? nullptr : found->second;
}

// ---- Script API ----

namespace
{

c_microprocessor_lua_script& script_of(lua_State* lua)
{
    return static_cast<c_microprocessor_lua_script&>(c_lua_script::get_script(lua));
}

// Converts a script's 1-based channel to an index. An invalid argument gives an out-of-range index.
uint32_t channel_argument(lua_State* lua, int index)
{
    return truncate_to_u32(lua_tonumber(lua, index)) - 1;
}

mm_string text_argument(lua_State* lua, int index)
{
    const char* const text = lua_tostring(lua, index);
    return text ? text : "";
}

int debug_log(lua_State* lua)
{
    if (lua_gettop(lua) == 1 && lua_isstring(lua, 1))
        write_vehicle_debug_output(lua_tostring(lua, 1));
    return 0;
}

int async_http_get(lua_State* lua)
{
    if (lua_gettop(lua) == 2)
        script_of(lua).add_request(truncate_to_u32(lua_tonumber(lua, 1)), text_argument(lua, 2));
    return 0;
}

int output_set_bool(lua_State* lua)
{
    if (lua_gettop(lua) != 2)
        return 0;
    const c_microprocessor_lua_io& io = script_of(lua).io;
    if (!io.in_tick)
        raise_script_error(lua, "attempting to use output function outside onTick");
    if (io.output)
        io.output->set_bool(channel_argument(lua, 1), lua_toboolean(lua, 2));
    return 0;
}

int output_set_number(lua_State* lua)
{
    if (lua_gettop(lua) != 2)
        return 0;
    const c_microprocessor_lua_io& io = script_of(lua).io;
    if (!io.in_tick)
        raise_script_error(lua, "attempting to use output function outside onTick");
    const uint32_t channel = channel_argument(lua, 1);
    if (io.output && channel < c_vehicle_logic_data_composite::channel_count)
        io.output->channels[channel] = read_lua_float(lua, 2);
    return 0;
}

int input_get_bool(lua_State* lua)
{
    if (lua_gettop(lua) != 1)
        return 0;
    const c_microprocessor_lua_io& io = script_of(lua).io;
    if (!io.in_tick)
        raise_script_error(lua, "attempting to use input function outside onTick");
    lua_pushboolean(lua, io.input && io.input->get_bool(channel_argument(lua, 1)));
    return 1;
}

int input_get_number(lua_State* lua)
{
    if (lua_gettop(lua) != 1)
        return 0;
    const c_microprocessor_lua_io& io = script_of(lua).io;
    if (!io.in_tick)
        raise_script_error(lua, "attempting to use input function outside onTick");
    const uint32_t channel = channel_argument(lua, 1);
    const bool is_there = io.input && channel < c_vehicle_logic_data_composite::channel_count;
    lua_pushnumber(lua, is_there ? io.input->channels[channel] : 0); // bit for bit: scripts pack data into them
    return 1;
}

// A map view: its center, the screen size, and the extent of the world that it shows.
struct c_map_view
{
    float x, y, screen_width, screen_height, width, height;

    explicit c_map_view(lua_State* lua)
        : x(read_lua_float(lua, 1)),
          y(read_lua_float(lua, 2)),
          screen_width(max(read_lua_float(lua, 4), 1.0f)),
          screen_height(max(read_lua_float(lua, 5), 1.0f)),
          width(clamped(read_lua_float(lua, 3), 0.1f, 50.0f) * 1000),
          height(width / (screen_width / screen_height))
    {
    }
};

int map_screen_to_map(lua_State* lua)
{
    if (lua_gettop(lua) != 7)
        return 0;
    const c_map_view view(lua);
    const float x = read_lua_float(lua, 6), y = read_lua_float(lua, 7);
    lua_pushnumber(lua, (view.x - view.width * 0.5f) + (x / view.screen_width) * view.width);
    lua_pushnumber(lua, (view.y - view.height * 0.5f) + ((view.screen_height - y) / view.screen_height) * view.height);
    return 2;
}

int map_map_to_screen(lua_State* lua)
{
    if (lua_gettop(lua) != 7)
        return 0;
    const c_map_view view(lua);
    const float x = read_lua_float(lua, 6), y = read_lua_float(lua, 7);
    lua_pushnumber(lua, ((x - view.x) + view.width * 0.5f) / view.width * view.screen_width);
    lua_pushnumber(lua, view.screen_height - ((y - view.y) + view.height * 0.5f) / view.height * view.screen_height);
    return 2;
}

int property_get_number(lua_State* lua)
{
    if (lua_gettop(lua) != 1)
        return 0;
    c_lua_script_property_interface* const source = script_of(lua).property_source;
    lua_pushnumber(lua, source ? source->get_property_number(text_argument(lua, 1)) : 0);
    return 1;
}

int property_get_bool(lua_State* lua)
{
    if (lua_gettop(lua) != 1)
        return 0;
    c_lua_script_property_interface* const source = script_of(lua).property_source;
    lua_pushboolean(lua, source && source->get_property_bool(text_argument(lua, 1)));
    return 1;
}

int property_get_text(lua_State* lua)
{
    if (lua_gettop(lua) != 1)
        return 0;
    c_lua_script_property_interface* const source = script_of(lua).property_source;
    const mm_string text = source ? source->get_property_text(text_argument(lua, 1)) : mm_string();
    lua_pushlstring(lua, text.c_str(), text.length());
    return 1;
}

constexpr luaL_Reg debug_functions[] = {{"log", debug_log}, {nullptr, nullptr}};
constexpr luaL_Reg async_functions[] = {{"httpGet", async_http_get}, {nullptr, nullptr}};
constexpr luaL_Reg output_functions[] = {
    {"setBool", output_set_bool}, {"setNumber", output_set_number}, {nullptr, nullptr}};
constexpr luaL_Reg input_functions[] = {
    {"getBool", input_get_bool}, {"getNumber", input_get_number}, {nullptr, nullptr}};
constexpr luaL_Reg map_functions[] = {
    {"screenToMap", map_screen_to_map}, {"mapToScreen", map_map_to_screen}, {nullptr, nullptr}};
constexpr luaL_Reg property_functions[] = {{"getNumber", property_get_number},
                                           {"getBool", property_get_bool},
                                           {"getText", property_get_text},
                                           {nullptr, nullptr}};

} // namespace

void c_microprocessor_lua_script::register_api(lua_State* lua)
{
    register_functions(lua, "debug", debug_functions, nullptr);
    register_functions(lua, "async", async_functions, nullptr);
    register_functions(lua, "screen", screen_functions, &screen);
    register_functions(lua, "output", output_functions, &io);
    register_functions(lua, "input", input_functions, &io);
    register_functions(lua, "map", map_functions, &io);
    register_functions(lua, "property", property_functions, &property_source);
}

// ---- Time ----

// A recent reading of the wall clock and the thread's CPU clock. Only the CPU clock separates script work from time in
// which the process was descheduled, but it is too expensive to read on every call.
struct c_clock_sample
{
    uint64_t time = 0;
    uint64_t work = 0;

    void take(uint64_t now) { *this = {now, get_thread_time_nanoseconds()}; }
};
static thread_local c_clock_sample last_sample;

void c_microprocessor_lua_script::start_clock()
{
    last_clock_time = get_time_nanoseconds();
    if (last_clock_time - last_sample.time > 10'000'000)
        last_sample.take(last_clock_time);
}

void c_microprocessor_lua_script::spend_time()
{
    const uint64_t now = get_time_nanoseconds();
    uint64_t passed = now - std::exchange(last_clock_time, now);
    if (passed > 1'000'000)
    {
        const uint64_t work_before = last_sample.work;
        last_sample.take(now);
        passed = min(passed, last_sample.work - min(work_before, last_sample.work));
    }
    else
        last_sample.work += passed; // keeps this interval from being charged again with a later, longer one
    const auto spent = static_cast<int64_t>(passed);
    account->spend(spent);
    if (account->share && !screen.drawing)
        account->share->spend(spent);
    call_time += spent;
    turn_time += spent;
}

bool c_microprocessor_lua_script::must_pause() const
{
    constexpr int64_t max_turn = 2'000'000; // nanoseconds, while other scripts of the owner wait
    return !account->share->has_time() || (turn_time > max_turn && account->share->are_others_waiting());
}

void c_microprocessor_lua_script::test_time(lua_State* lua)
{
    spend_time();
    const int64_t max_turn = account->get_max_turn();
    const bool must_end_turn = (account->share || screen.drawing) && turn_time > max_turn;
    if (!must_end_turn && call_time < c_script_account::max_time && account->has_time())
        return;
    const int64_t limit = must_end_turn ? max_turn : c_script_account::max_time;
    const mm_string message = mm_string("max execution time exceeded (") +
                              mm_string::from_int(static_cast<uint32_t>(limit / 1'000'000), "%u") +
                              "ms). stopped at line " + mm_string::from_int(get_calling_line(lua), "%u");
    if (must_end_turn)
        account->shorten_turns();
    is_out_of_time = true;
    held_up_game = must_end_turn;
    write_vehicle_debug_output(message);
    luaL_error(lua, "%s", message.c_str());
}

// ---- Running ----

void c_microprocessor_lua_script::fail(e_script_state state)
{
    script_state = state;
    if (std::exchange(is_out_of_time, false))
        account->count_stopped_script(held_up_game);
    if (!errors.empty())
        error_text = errors.front();
}

void c_microprocessor_lua_script::start(const mm_string& source, std::shared_ptr<c_script_account> shared_account)
{
    close_state();
    if (shared_account)
        account = std::move(shared_account);
    if (!create_script_state())
    {
        errors.push_back("not enough memory");
        return fail(e_script_state::source_failed);
    }
    waiting_source = source;
    is_source_waiting = true;
    if (!account->share) // otherwise the script waits for its turn
        run_waiting_source();
}

bool c_microprocessor_lua_script::run_waiting_source()
{
    if (!account->has_time())
        return false;
    is_source_waiting = false;
    return run_source(std::exchange(waiting_source, {}));
}

bool c_microprocessor_lua_script::run_source(const mm_string& source)
{
    call_failure = e_script_state::source_failed;
    call_time = turn_time = 0;
    start_clock();
    const bool succeeded = c_lua_script::run_source(source);
    spend_time();
    if (!succeeded)
        fail(call_failure);
    return succeeded;
}

void c_microprocessor_lua_script::call_timed(const char* function, e_script_state failure,
                                             const mm_ring_queue<c_lua_script_argument>& arguments)
{
    call_failure = failure;
    call_time = turn_time = 0;
    start_clock();
    const bool succeeded = call_function(function, arguments);
    spend_time();
    if (!succeeded)
        fail(failure);
}

void c_microprocessor_lua_script::continue_timed_call()
{
    io.in_tick = call_failure == e_script_state::tick_failed;
    turn_time = 0;
    start_clock();
    const bool succeeded = continue_call();
    spend_time();
    io.in_tick = false;
    if (!succeeded)
        fail(call_failure);
}

void c_microprocessor_lua_script::tick(mm_platform& platform)
{
    if (!get_state() || !account->has_time())
        return;
    if (account->share && !account->share->take_turn(last_turn))
        return;
    if (is_paused())
        return continue_timed_call();
    if (is_source_waiting)
        run_waiting_source();
    io.in_tick = true;
    if (script_state == e_script_state::running && !is_paused())
        call_timed("onTick", e_script_state::tick_failed);
    io.in_tick = false;
    if (!is_paused() && (!pending_requests.empty() || !active_requests.empty()))
        update_requests(platform);
}

void c_microprocessor_lua_script::draw(c_screen_draw_list& commands, uint32_t width, uint32_t height,
                                       const mm_bitmap_font& font,
                                       std::function<void(const c_screen_map& map)> draw_map)
{
    if (!get_state() || is_source_waiting || is_paused() || script_state != e_script_state::running ||
        !account->has_time())
        return;
    screen.width = width;
    screen.height = height;
    commands.size = {static_cast<float>(width), static_cast<float>(height)};
    screen.commands = &commands;
    screen.font = &font;
    screen.map_hook = std::move(draw_map);
    screen.map_drawn = false;
    screen.drawing = true;
    call_timed("onDraw", e_script_state::draw_failed);
    if (script_state == e_script_state::running && turn_time > account->get_max_turn() / 2)
        account->shorten_turns(); // if it does so again, it is stopped, since the next image would take as long
    screen.drawing = false;
    screen.commands = nullptr;
    screen.font = nullptr;
    screen.map_hook = nullptr;
}

void c_microprocessor_lua_script::close_state()
{
    while (!active_requests.empty())
        request_platform->abandon(active_requests.pop_front());
    pending_requests.clear();
    is_source_waiting = false;
    c_lua_script::close_state();
}

// ---- Requests ----

void c_microprocessor_lua_script::add_request(uint32_t port, std::string_view path)
{
    if (pending_requests.size() < max_pending_requests && path.size() <= max_request_length)
        pending_requests.push_back({port, path});
}

bool c_microprocessor_lua_script::is_http_port_allowed(uint32_t port) const
{
    if (std::ranges::find(g_script_http_ports, port) != g_script_http_ports.end())
        return true;
    constexpr uint64_t local_player = 0; // and addons
    return !g_is_dedicated_server && (g_is_server ? account->owner == local_player : is_own);
}

// Starts at most one HTTP request per tick and delivers finished replies.
void c_microprocessor_lua_script::update_requests(mm_platform& platform)
{
    if (!pending_requests.empty() && active_requests.size() < max_active_requests)
    {
        const c_request request = pending_requests.pop_front();
        if (is_http_port_allowed(request.port))
        {
            auto task = std::make_unique<mm_http_manager_task>();
            task->set_request("127.0.0.1", request.path, 1000, request.port);
            request_platform = &platform;
            platform.http_threads.push_task(task.get(), mm_http_threads::get_lane(nullptr, request.port));
            active_requests.push_back(std::move(task));
        }
        else
            call_http_reply(request.port, request.path, "port not allowed");
    }
    for (uint32_t i = 0; i < active_requests.size() && !is_paused();)
    {
        if (active_requests[i]->get_result() == http_unfinished)
        {
            ++i;
            continue;
        }
        const std::unique_ptr<mm_http_manager_task> task = active_requests.take_at(i);
        call_http_reply(task->port, task->path, task->response);
    }
}

void c_microprocessor_lua_script::call_http_reply(uint32_t port, const mm_string& path, const mm_string& reply)
{
    call_timed("httpReply", e_script_state::reply_failed, make_script_arguments(port, path, reply));
}
