// What all scripts have in common, those of microcontrollers and those of addons: a Lua state of their own, with
// limits.
//
// Scripts come from players. Nothing that one does may end the process, stall it or fill its memory, so
// - each entry into the state is a protected call: at the limit of memory even pushing a text raises an error;
// - the state's memory is counted, and what lies above the limit is refused;
// - test_time runs every few instructions, and also within the library functions that can take long (script_library.h).
// Errors are C++ exceptions: native functions may hold objects with destructors, and none is noexcept.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"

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

// Of the kind that the value's type suggests.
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

// A position is three numbers, a list of texts one argument each.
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
    virtual ~c_lua_script(); // derived classes with a close_state of their own call it in their destructor

    // A fresh state with the libraries that scripts may use and what register_api adds. False when there is no memory
    // for it; then there is none.
    [[nodiscard]] bool create_script_state();
    virtual void close_state();

    // Text only. False when it doesn't compile or fails; the reason is the last of `errors`.
    virtual bool run_source(const mm_string& source);

    // A function that the script doesn't have is no error.
    bool call_function(const char* name, const mm_ring_queue<c_lua_script_argument>& arguments = {});

    lua_State* get_state() const { return state; }
    size_t get_memory_used() const { return memory_used; }

    // Library functions count what they do: a step is about a nanosecond of work.
    void count_steps(uint64_t steps)
    {
        steps_since_test += steps;
        if (steps_since_test > steps_between_tests)
            count_many_steps();
    }

    static c_lua_script& get_script(lua_State* lua); // whose state it is

    uint64_t random_state[2]; // of the script's own generator

    mm_ring_queue<mm_string> errors; // the last 11, oldest first, without the name of the source

protected:
    explicit c_lua_script(size_t max_memory) : max_memory(max_memory) {}

    virtual void register_api(lua_State* lua) {}

    // What lies above max_memory never gets here. False refuses the memory.
    virtual bool take_memory(size_t bytes) { return true; }
    virtual void give_back_memory(size_t bytes) {}

    // Raises an error to stop the script.
    virtual void test_time(lua_State* lua) {}

    // Makes a global table of native functions, which find the pointer at lua_upvalueindex(1).
    static void register_functions(lua_State* lua, const char* table, const luaL_Reg* functions, void* upvalue);

    // Runs work(lua) so that its errors end here: they give false and are recorded.
    template <class work_function> bool run_protected(work_function work)
    {
        return run_protected([](lua_State* lua, void* context) { (*static_cast<work_function*>(context))(lua); },
                             &work);
    }

private:
    static constexpr uint64_t steps_between_tests = 100'000;

    bool run_protected(void (*work)(lua_State*, void*), void* context);
    static void* allocate(void* owner, void* block, size_t old_size, size_t new_size);
    bool reserve_memory(size_t growth);
    void watch_large_block(size_t size);
    static void on_hook(lua_State* lua, lua_Debug* record);
    void count_many_steps();
    void report_error();

    lua_State* state = nullptr;
    const size_t max_memory;
    size_t memory_used = 0;
    size_t memory_reserved = 0; // taken from take_memory in larger pieces
    size_t largest_block = 0;
    uint64_t steps_since_test = 0;
};

// The ways of native functions to fail and to handle numbers and matrices.

// The message gets the line of the script that called the function.
[[noreturn]] void raise_script_error(lua_State* lua, const mm_string& message);

// The line from which the running function was called. Where nothing in the script did, the one it is at.
int32_t get_calling_line(lua_State* lua);

float read_lua_float(lua_State* lua, int32_t index); // 0 for what is no number

// A table with the elements 1 to 16, column by column; missing ones are those of the identity.
mm_mat4d read_lua_matrix(lua_State* lua, int32_t index);
void push_lua_matrix(lua_State* lua, const mm_mat4d& matrix);

// In the table on top of the stack.
void set_lua_field(lua_State* lua, const char* name, const c_lua_script_argument& value);
template <class value_type> void set_lua_field(lua_State* lua, const char* name, const value_type& value)
{
    set_lua_field(lua, name, make_script_argument(value));
}
