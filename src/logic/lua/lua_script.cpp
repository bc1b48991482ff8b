#include "logic/lua/lua_script.h"

#include "foundation/assert.h"
#include "foundation/clock.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "logic/lua/script_library.h"

#include <charconv>
#include <cstdlib>
#include <cstring>

#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>

static constexpr int max_instructions_between_tests = 1000;
static constexpr size_t min_large_block = 32 << 10;
static constexpr size_t memory_step = 64 << 10;

c_lua_script::~c_lua_script()
{
    c_lua_script::close_state();
}

c_lua_script& c_lua_script::get_script(lua_State* lua)
{
    return **static_cast<c_lua_script**>(lua_getextraspace(lua));
}

// ---- Memory ----

void* c_lua_script::allocate(void* owner, void* block, size_t old_size, size_t new_size)
{
    c_lua_script& script = *static_cast<c_lua_script*>(owner);
    const size_t type = block ? 0 : std::exchange(old_size, 0); // for a new block, Lua passes the object's type
    if (new_size == 0)
    {
        script.heap.free(block, old_size);
        script.memory_used -= old_size;
        return nullptr;
    }
    if (new_size > old_size && !script.reserve_memory(new_size - old_size))
        return script.refuse_memory();
    if (type == LUA_TSTRING && new_size > script.max_string_size)
        return script.refuse_memory();
    void* const result = script.heap.resize(block, old_size, new_size, type);
    if (!result)
        return new_size <= old_size ? block : script.refuse_memory(); // shrinking must not fail
    script.memory_used += new_size - old_size;
    if (new_size >= min_large_block)
        script.count_large_block(new_size);
    return result;
}

// Notes the line, because Lua calls no message handler when memory runs out. Before that, Lua collects all garbage and
// tries once more. Near the limit this can happen in every instruction.
void* c_lua_script::refuse_memory()
{
    shorten_hook_interval(1);
    failed_line = state ? get_running_line(is_coroutine_running ? coroutine : state) : 0;
    return nullptr;
}

bool c_lua_script::reserve_memory(size_t growth)
{
    if (growth > max_memory - min(memory_used, max_memory))
        return false;
    const size_t wanted = memory_used + growth;
    if (wanted <= memory_reserved)
        return true;
    const size_t missing = (wanted - memory_reserved + memory_step - 1) / memory_step * memory_step;
    if (!take_memory(missing))
        return false;
    memory_reserved += missing;
    return true;
}

// ---- Time ----

// A single instruction can process a whole string or table, so the time is checked more often while there are large
// ones. Between two checks passes little more time than one instruction needs for the largest permitted string.
int c_lua_script::get_hook_interval() const
{
    constexpr uint64_t nanoseconds_per_character = 8;
    static_assert(nanoseconds_per_character > c_lua_heap::character_cost);
    const uint64_t max_time_between_tests = max_string_size * nanoseconds_per_character;
    return static_cast<int>(clamped<uint64_t>(max_time_between_tests / max<uint64_t>(heap.get_longest_instruction(), 1),
                                              1, max_instructions_between_tests));
}

void c_lua_script::set_hook_interval(int instructions)
{
    hook_interval = instructions;
    lua_sethook(state, on_hook, LUA_MASKCOUNT, instructions);
    if (coroutine)
        lua_sethook(coroutine, on_hook, LUA_MASKCOUNT, instructions);
}

// Setting the interval also restarts the count, so outside of the hook it may only become much shorter. Otherwise a
// script could keep the hook from being called.
void c_lua_script::shorten_hook_interval(int instructions)
{
    if (instructions <= hook_interval / 2)
        set_hook_interval(instructions);
}

void c_lua_script::count_large_block(size_t size)
{
    constexpr size_t max_bytes_between_tests = 16 << 20;
    large_blocks_since_test += size;
    if (hook_interval > 1)
        shorten_hook_interval(large_blocks_since_test > max_bytes_between_tests ? 1 : get_hook_interval());
}

void c_lua_script::on_hook(lua_State* lua, lua_Debug*)
{
    c_lua_script& script = get_script(lua);
    script.large_blocks_since_test = 0;
    if (const int interval = script.get_hook_interval(); interval != script.hook_interval)
        script.set_hook_interval(interval);
    script.count_many_steps();
    if (lua == script.coroutine && lua_isyieldable(lua) && script.must_pause())
        lua_yield(lua, 0); // takes effect when this function returns
}

void c_lua_script::count_many_steps()
{
    constexpr uint64_t min_time_between_tests = 500'000; // nanoseconds; test_time may read a slow clock
    steps_since_test = 0;
    const uint64_t now = get_time_nanoseconds();
    if (now - last_test < min_time_between_tests)
        return;
    test_time(is_coroutine_running ? coroutine : state);
    last_test = now; // not after an error, which the next call raises again if a function has caught it
    if (is_coroutine_running && must_pause())
        shorten_hook_interval(1); // the hook pauses the script; a library function can't
}

// ---- The state ----

bool c_lua_script::run_protected(void (*work)(lua_State*, void*), void* context)
{
    struct c_call
    {
        void (*work)(lua_State*, void*);
        void* context;
    } call = {work, context};
    const int top = lua_gettop(state); // nonzero when a native function calls back into its script
    if (!lua_checkstack(state, 3))
        return false;
    // None of these three allocates.
    lua_pushcfunction(state,
                      [](lua_State* lua)
                      {
                          get_script(lua).failed_line = get_running_line(lua);
                          return 1; // the unchanged error
                      });
    lua_pushcfunction(state,
                      [](lua_State* lua)
                      {
                          const c_call& call = *static_cast<const c_call*>(lua_touserdata(lua, 1));
                          lua_settop(lua, 0);
                          call.work(lua, call.context);
                          return 0;
                      });
    lua_pushlightuserdata(state, &call);
    const bool succeeded = lua_pcall(state, 1, 0, top + 1) == LUA_OK;
    if (!succeeded)
        report_error();
    lua_settop(state, top);
    return succeeded;
}

static void open_library(lua_State* lua, const char* name, lua_CFunction open, const luaL_Reg* own_functions)
{
    luaL_requiref(lua, name, open, true);
    luaL_setfuncs(lua, own_functions, 0);
    lua_pop(lua, 1);
}

// Lua cannot open part of the base library, so this opens all of it and then removes all but six functions.
static void open_base_functions(lua_State* lua)
{
    static constexpr const char* names[] = {"ipairs", "next", "pairs", "tonumber", "tostring", "type"};
    lua_pushcfunction(lua, luaopen_base);
    lua_call(lua, 0, 1);
    const int globals = lua_gettop(lua);
    for (const char* name : names)
        lua_getfield(lua, globals, name);
    for (lua_pushnil(lua); lua_next(lua, globals);)
    {
        lua_pop(lua, 1);
        lua_pushvalue(lua, -1);
        lua_pushnil(lua);
        lua_rawset(lua, globals); // Lua allows clearing fields during traversal
    }
    for (size_t i = std::size(names); i-- > 0;)
        lua_setfield(lua, globals, names[i]);
    lua_pop(lua, 1);
}

bool c_lua_script::create_script_state()
{
    close_state();
    state = lua_newstate(allocate, this);
    if (!state)
    {
        close_state(); // releases the memory reserved by the failed attempt
        return false;
    }
    *static_cast<c_lua_script**>(lua_getextraspace(state)) = this;
    for (uint64_t& part : random_state)
        for (int i = 0; i < 5; ++i)
            part = part << 15 ^ static_cast<uint64_t>(mm_rand());
    const bool is_complete = run_protected(
        [&](lua_State* lua)
        {
            open_base_functions(lua);
            open_library(lua, LUA_MATHLIBNAME, luaopen_math, script_math_functions);
            open_library(lua, LUA_TABLIBNAME, luaopen_table, script_table_functions);
            open_library(lua, LUA_STRLIBNAME, luaopen_string, script_string_functions);
            guard_variadic_functions(lua);
            register_api(lua);
        });
    if (!is_complete)
    {
        close_state();
        return false;
    }
    heap.end_libraries();
    set_hook_interval(max_instructions_between_tests);
    return true;
}

void c_lua_script::close_state()
{
    coroutine = nullptr;
    is_call_paused = false;
    if (state)
        lua_close(std::exchange(state, nullptr));
    release_memory(std::exchange(memory_reserved, 0));
    memory_used = large_blocks_since_test = steps_since_test = 0;
    hook_interval = 0;
    heap = {};
}

// Skips what a file may begin with: a byte order mark, and a first line such as "#!/usr/bin/lua".
static std::string_view skip_file_header(std::string_view source)
{
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    if (source.starts_with(byte_order_mark))
        source.remove_prefix(byte_order_mark.size());
    if (source.starts_with('#'))
        source.remove_prefix(min(source.find('\n'), source.size())); // the line break keeps the line numbers right
    return source;
}

bool c_lua_script::run_source(const mm_string& source)
{
    if (!state)
        return false;
    return run_protected(
        [&](lua_State* lua)
        {
            // Error messages quote the beginning of the name. As a long string, it would shorten the hook's interval.
            const std::string name(source.view().substr(0, LUA_IDSIZE));
            const std::string_view text = skip_file_header(source.c_str());
            if (luaL_loadbufferx(lua, text.data(), text.size(), name.c_str(), "t") != LUA_OK)
                lua_error(lua);
            call(lua, 0);
        });
}

// Calls the function below the arguments on the stack.
void c_lua_script::call(lua_State* lua, int argument_count)
{
    static const char registry_key = 0; // keeps the coroutine from being collected
    if (!can_pause())
        return lua_call(lua, argument_count, 0);
    mm_assert(!is_call_paused);
    if (!coroutine)
    {
        lua_State* const created = lua_newthread(lua);
        lua_rawsetp(lua, LUA_REGISTRYINDEX, &registry_key);
        coroutine = created;
    }
    if (!lua_checkstack(coroutine, argument_count + 1))
        luaL_error(lua, "stack overflow");
    lua_xmove(lua, coroutine, argument_count + 1);
    resume(lua, argument_count);
}

void c_lua_script::resume(lua_State* lua, int argument_count)
{
    is_coroutine_running = true;
    const int result = lua_resume(coroutine, lua, argument_count);
    is_coroutine_running = false;
    is_call_paused = result == LUA_YIELD;
    if (result == LUA_OK)
        lua_settop(coroutine, 0);
    else if (result != LUA_YIELD)
    {
        lua_xmove(std::exchange(coroutine, nullptr), lua, 1); // a coroutine can't be used again after an error
        lua_error(lua);
    }
}

bool c_lua_script::continue_call()
{
    mm_assert(is_call_paused);
    return run_protected([&](lua_State* lua) { resume(lua, 0); });
}

static void push_argument(lua_State* lua, const c_lua_script_argument& argument)
{
    switch (argument.type)
    {
        using enum c_lua_script_argument::e_type;
    case number:
        return lua_pushnumber(lua, argument.number);
    case integer:
        return lua_pushinteger(lua, argument.integer);
    case string:
        lua_pushstring(lua, argument.text.c_str());
        return;
    case boolean:
        return lua_pushboolean(lua, argument.boolean);
    case integer2:
        return lua_pushinteger(lua, argument.integer2);
    case matrix:
        return push_lua_matrix(lua, argument.matrix);
    }
    lua_pushnil(lua);
}

bool c_lua_script::call_function(const char* name, const mm_ring_queue<c_lua_script_argument>& arguments)
{
    if (!state)
        return true;
    heap.load_ahead();
    return run_protected(
        [&](lua_State* lua)
        {
            if (lua_getglobal(lua, name) != LUA_TFUNCTION)
                return;
            const int count = static_cast<int>(arguments.size());
            luaL_checkstack(lua, count + 4, "too many arguments");
            for (const c_lua_script_argument& argument : arguments)
                push_argument(lua, argument);
            call(lua, count);
        });
}

void c_lua_script::register_functions(lua_State* lua, const char* table, const luaL_Reg* functions, void* upvalue)
{
    lua_newtable(lua);
    lua_pushlightuserdata(lua, upvalue);
    luaL_setfuncs(lua, functions, 1);
    lua_setglobal(lua, table);
}

// ---- Errors ----

// Strips the chunk name: '[string "..."]:3: message' becomes "3: message".
static std::string_view without_source_name(std::string_view message)
{
    const size_t last = message.rfind(':');
    if (last == message.npos || last == 0)
        return message;
    const size_t before = message.rfind(':', last - 1);
    return before == message.npos ? message : message.substr(before + 1);
}

// Returns the 3 of '[string "..."]:3: message', or 0. The quoted start of the source can hold the mark, too.
static int32_t find_error_line(std::string_view message)
{
    constexpr std::string_view mark = "\"]:";
    int32_t line = 0;
    for (size_t i = message.find(mark); line == 0 && i != message.npos; i = message.find(mark, i + 1))
        std::from_chars(message.data() + i + mark.size(), message.data() + message.size(), line);
    return line;
}

void c_lua_script::report_error()
{
    if (errors.size() > 10)
        errors.pop_front();
    // Only string errors are read, because converting a number would allocate.
    const char* const message = lua_type(state, -1) == LUA_TSTRING ? lua_tostring(state, -1) : "";
    errors.push_back(without_source_name(message));
    last_error_line = find_error_line(message);
    if (last_error_line == 0) // raised by Lua itself inside a library function, such as table.sort
        last_error_line = failed_line;
}

void raise_script_error(lua_State* lua, const mm_string& message)
{
    lua_Debug caller = {};
    if (lua_getstack(lua, 1, &caller))
        lua_getinfo(lua, "Sl", &caller);
    luaL_error(lua, "%s: %s", mm_string::from_int(caller.currentline, "%u").c_str(), message.c_str());
    std::abort(); // luaL_error never returns but is not declared noreturn
}

mm_string get_called_name(lua_State* lua)
{
    lua_Debug called = {};
    if (lua_getstack(lua, 0, &called))
        lua_getinfo(lua, "n", &called);
    const bool is_known = called.name && called.name != std::string_view("?"); // unknown after server[name]()
    return is_known ? called.name : "the function";
}

int32_t get_calling_line(lua_State* lua)
{
    lua_Debug place = {};
    for (int level = 1; level >= 0 && place.currentline <= 0; --level)
    {
        if (lua_getstack(lua, level, &place))
            lua_getinfo(lua, "l", &place);
    }
    return max(place.currentline, 0);
}

// Finds the innermost function with lines. The running one is native if it checks the time itself.
static lua_Debug find_running_place(lua_State* lua)
{
    lua_Debug place = {};
    for (int level = 0; place.currentline <= 0 && lua_getstack(lua, level, &place); ++level)
        lua_getinfo(lua, "Sl", &place);
    return place;
}

int32_t get_running_line(lua_State* lua)
{
    return max(find_running_place(lua).currentline, 0);
}

void raise_at_running_line(lua_State* lua, const mm_string& message)
{
    const lua_Debug place = find_running_place(lua);
    lua_pushfstring(lua, "%s:%d: %s", place.short_src, place.currentline, message.c_str());
    lua_error(lua);
    std::abort(); // lua_error never returns but is not declared noreturn
}

// ---- Numbers, matrices and tables ----

float read_lua_float(lua_State* lua, int32_t index)
{
    return static_cast<float>(lua_tonumber(lua, index));
}

[[noreturn]] static void raise_matrix_error(lua_State* lua, const mm_string& message)
{
    raise_script_error(lua, message + " (in " + get_called_name(lua) + ")");
}

mm_mat4d read_lua_matrix(lua_State* lua, int32_t index)
{
    if (lua_isnil(lua, index))
        raise_matrix_error(lua, "matrix was nil");
    if (!lua_istable(lua, index))
        raise_matrix_error(lua, "bad matrix input type: " + mm_string::from_int(lua_type(lua, index), "%d"));
    mm_mat4d matrix;
    luaL_checkstack(lua, 4, nullptr);
    lua_pushvalue(lua, index);
    // Other elements may be missing, but three numbers in a row are a position. A colon in the text would cost the
    // players its line number.
    if (lua_rawlen(lua, -1) == 3)
        raise_matrix_error(lua, "bad matrix of three numbers; for a position, use matrix.translation(x, y, z)");
    for (lua_pushnil(lua); lua_next(lua, -2); lua_pop(lua, 1))
    {
        c_lua_script& script = c_lua_script::get_script(lua);
        script.count_lookup();
        for (const int converted : {-2, -1})
            script.count_steps(lua_type(lua, converted) == LUA_TSTRING ? lua_rawlen(lua, converted) : 0);
        if (!lua_isnumber(lua, -1))
        {
            const char* const text = lua_tostring(lua, -1);
            raise_matrix_error(lua, mm_string("bad value in matrix: ") + (text ? text : ""));
        }
        lua_pushvalue(lua, -2); // lua_tostring would modify the key that lua_next needs
        const char* const key = lua_tostring(lua, -1);
        const long cell = key ? std::strtol(key, nullptr, 10) : 0;
        lua_pop(lua, 1);
        if (cell >= 1 && cell <= 16)
            matrix[static_cast<uint32_t>(cell - 1)] = lua_tonumber(lua, -1);
    }
    lua_pop(lua, 1);
    return matrix;
}

void push_lua_matrix(lua_State* lua, const mm_mat4d& matrix)
{
    lua_createtable(lua, 16, 0);
    for (uint32_t i = 0; i < 16; ++i)
    {
        lua_pushnumber(lua, matrix[i]);
        lua_rawseti(lua, -2, i + 1);
    }
}

void set_lua_field(lua_State* lua, const char* name, const c_lua_script_argument& value)
{
    luaL_checkstack(lua, 2, nullptr);
    push_argument(lua, value);
    lua_setfield(lua, -2, name);
}

mm_string find_lua_syntax_error(const mm_string& script)
{
    const std::unique_ptr<lua_State, void (*)(lua_State*)> lua(luaL_newstate(), lua_close);
    if (!lua)
        return "not enough memory";
    if (luaL_loadbufferx(lua.get(), script.c_str(), script.length(), "=line", "t") == LUA_OK)
        return {};
    return lua_tostring(lua.get(), -1);
}
