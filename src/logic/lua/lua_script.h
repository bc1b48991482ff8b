// Base class of microcontroller and addon scripts: a Lua state with memory and time limits.
//
// Scripts are untrusted and must not be able to crash, stall or exhaust the process, so
// - every entry into the state is a protected call, since at the memory limit even pushing a string raises an error;
// - allocations are counted and refused above the limit;
// - test_time runs every few instructions, and inside library functions that can be slow (script_library.h).
// A script that may pause runs in a coroutine of its own, so that a long call can take several ticks.
// Lua errors are C++ exceptions: native functions may hold objects with destructors and must not be noexcept.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"
#include "logic/lua/lua_heap.h"

struct luaL_Reg;
struct lua_Debug;
struct lua_State;

struct c_lua_script_argument
{
    enum class e_type : uint32_t
    {
        number = 0,
        integer = 1,
        string = 2,
        boolean = 3,
        integer2 = 4,
        matrix = 5
    };

    e_type type = e_type::number;
    mm_mat4d matrix;
    double number = 0;
    int64_t integer = 0;
    int64_t integer2 = 0;
    mm_string text;
    bool boolean = false;
};

// Builds an argument whose type follows from the C++ type of the value.
template <class value_type> c_lua_script_argument make_script_argument(const value_type& value)
{
    using enum c_lua_script_argument::e_type;
    if constexpr (std::is_same_v<value_type, bool>)
        return {.type = boolean, .boolean = value};
    else if constexpr (std::is_integral_v<value_type>)
        return {.type = integer, .integer = static_cast<int64_t>(value)};
    else if constexpr (std::is_floating_point_v<value_type>)
        return {.type = number, .number = value};
    else if constexpr (mm_text<value_type>)
        return {.type = string, .text = value};
    else
        return {.type = matrix, .matrix = value};
}

// Appends a value. A position becomes three numbers, and a list of strings one argument per string.
template <class value_type>
void add_script_argument(mm_ring_queue<c_lua_script_argument>& arguments, const value_type& value)
{
    if constexpr (std::is_same_v<value_type, mm_vec3d>)
        for (const double coordinate : {value.x, value.y, value.z})
            arguments.push_back(make_script_argument(coordinate));
    else if constexpr (std::is_same_v<value_type, mm_ring_queue<mm_string>>)
        for (const mm_string& text : value)
            arguments.push_back(make_script_argument(text));
    else
        arguments.push_back(make_script_argument(value));
}

template <class... value_types> mm_ring_queue<c_lua_script_argument> make_script_arguments(const value_types&... values)
{
    mm_ring_queue<c_lua_script_argument> arguments;
    (add_script_argument(arguments, values), ...);
    return arguments;
}

class c_lua_script
{
public:
    c_lua_script(const c_lua_script&) = delete;
    c_lua_script& operator=(const c_lua_script&) = delete;
    virtual ~c_lua_script(); // a class that overrides close_state must call it in its own destructor

    // Creates a new state with the permitted libraries and the functions of register_api. Returns false and leaves no
    // state if memory runs out.
    [[nodiscard]] bool create_script_state();
    virtual void close_state();

    // Compiles and runs source text; bytecode is refused. On failure, returns false and appends the reason to `errors`.
    virtual bool run_source(const mm_string& source);

    // Calls a global function. A missing function counts as success.
    bool call_function(const char* name, const mm_ring_queue<c_lua_script_argument>& arguments = {});

    lua_State* get_state() const { return state; }
    size_t get_memory_used() const { return memory_used; }

    // Returns whether the last call has paused. No other pausable call may begin until continue_call has finished it.
    bool is_paused() const { return is_call_paused; }

    // Records work done by a library function, so that the time limit is checked. A step is about a nanosecond.
    void count_steps(uint64_t steps)
    {
        steps_since_test += steps;
        if (steps_since_test > steps_between_tests)
            count_many_steps();
    }

    // Records one table lookup or string creation. With colliding keys either can walk the whole of a table.
    void count_lookup() { count_steps(8 + heap.get_longest_lookup() / 1024); }

    // Checks the time limit now, after work whose cost can't be estimated.
    void count_many_steps();

    static c_lua_script& get_script(lua_State* lua); // returns the owner of the state

    const size_t max_string_size; // bytes; one instruction can process a whole string
    uint64_t random_state[2];     // state of this script's math.random

    mm_ring_queue<mm_string> errors; // the last 11, oldest first, without the chunk name
    int32_t last_error_line = 0;     // 0 if unknown; the text lacks its line if it has a colon

protected:
    // The largest string also decides how long a script may run on between two time checks.
    explicit c_lua_script(size_t max_memory, size_t max_string_size = 8 << 20)
        : max_string_size(max_string_size), max_memory(max_memory)
    {
    }

    virtual void register_api(lua_State* lua) {}

    // Called for allocations within max_memory. Returning false refuses the allocation.
    virtual bool take_memory(size_t bytes) { return true; }
    virtual void release_memory(size_t bytes) {}

    // Checks the time limit. An override raises a Lua error to stop the script.
    virtual void test_time(lua_State* lua) {}

    // Returns whether run_source and call_function may return before their work is done, and whether the running one
    // should do so now. Library functions don't pause, but the script does so after them.
    virtual bool can_pause() const { return false; }
    virtual bool must_pause() const { return false; }
    [[nodiscard]] bool continue_call(); // returns false on an error, as the call would have

    // Creates a global table of native functions. Each receives `upvalue` at lua_upvalueindex(1).
    static void register_functions(lua_State* lua, const char* table, const luaL_Reg* functions, void* upvalue);

    // Runs work(lua) in a protected call. On a Lua error, records it in `errors` and returns false.
    template <class work_function> bool run_protected(work_function work)
    {
        return run_protected([](lua_State* lua, void* context) { (*static_cast<work_function*>(context))(lua); },
                             &work);
    }

private:
    static constexpr uint64_t steps_between_tests = 100'000;

    bool run_protected(void (*work)(lua_State*, void*), void* context);
    void call(lua_State* lua, int argument_count);
    void resume(lua_State* lua, int argument_count);
    static void* allocate(void* owner, void* block, size_t old_size, size_t new_size);
    void* refuse_memory();
    bool reserve_memory(size_t growth);
    void count_large_block(size_t size);
    int get_hook_interval() const;
    void set_hook_interval(int instructions);
    void shorten_hook_interval(int instructions);
    static void on_hook(lua_State* lua, lua_Debug* record);
    void report_error();

    lua_State* state = nullptr;
    lua_State* coroutine = nullptr; // runs the calls that may pause; created by the first
    bool is_coroutine_running = false;
    bool is_call_paused = false;
    const size_t max_memory;
    size_t memory_used = 0;
    size_t memory_reserved = 0; // obtained from take_memory in large steps
    int32_t failed_line = 0;    // of the script, at the last error or refusal of memory
    c_lua_heap heap;
    int hook_interval = 0;              // instructions between two time checks
    size_t large_blocks_since_test = 0; // bytes
    uint64_t steps_since_test = 0;
    uint64_t last_test = 0; // nanoseconds
};

// Compiles a script without running it. Returns an empty string if it is valid.
mm_string find_lua_syntax_error(const mm_string& script);

// Helpers for native functions.

// Raises a Lua error, prefixed with the script line that called the native function.
[[noreturn]] void raise_script_error(lua_State* lua, const mm_string& message);

// Returns the name by which the script called the running native function, such as "getPlayerPos".
mm_string get_called_name(lua_State* lua);

// Returns the script line that called the running function, or the current line if it has no Lua caller.
int32_t get_calling_line(lua_State* lua);

// For test_time, which also runs between two instructions of a script: returns the script line that is running, or
// raises a Lua error there. luaL_error would then name the line that called the running function.
int32_t get_running_line(lua_State* lua);
[[noreturn]] void raise_at_running_line(lua_State* lua, const mm_string& message);

float read_lua_float(lua_State* lua, int32_t index); // returns 0 if the value is not a number

// A matrix is a table with the keys 1 to 16 in column-major order. Missing elements are those of the identity.
mm_mat4d read_lua_matrix(lua_State* lua, int32_t index);
void push_lua_matrix(lua_State* lua, const mm_mat4d& matrix);

// Sets a field of the table on top of the stack.
void set_lua_field(lua_State* lua, const char* name, const c_lua_script_argument& value);
template <class value_type> void set_lua_field(lua_State* lua, const char* name, const value_type& value)
{
    set_lua_field(lua, name, make_script_argument(value));
}
