#include "foundation/math/values.h"
#include "logic/lua/lua_script.h"
#include "logic/lua/script_library.h"

#include <bit>

#include <lauxlib.h>
#include <lua.h>

// Scripts cannot set metatables, so all table access here is raw.

static lua_Integer check_table_length(lua_State* lua, int argument)
{
    luaL_checktype(lua, argument, LUA_TTABLE);
    return static_cast<lua_Integer>(lua_rawlen(lua, argument));
}

static int script_table_insert(lua_State* lua)
{
    const lua_Integer end = static_cast<lua_Integer>(static_cast<lua_Unsigned>(check_table_length(lua, 1)) + 1);
    lua_Integer place = end;
    if (const int count = lua_gettop(lua); count == 3)
    {
        place = luaL_checkinteger(lua, 2);
        luaL_argcheck(lua, static_cast<lua_Unsigned>(place) - 1 < static_cast<lua_Unsigned>(end), 2,
                      "position out of bounds");
        c_lua_script& script = c_lua_script::get_script(lua);
        for (lua_Integer i = end; i > place; --i)
        {
            script.count_lookup();
            lua_rawgeti(lua, 1, i - 1);
            lua_rawseti(lua, 1, i);
        }
    }
    else if (count != 2)
        return luaL_error(lua, "wrong number of arguments to 'insert'");
    lua_rawseti(lua, 1, place);
    return 0;
}

static int script_table_remove(lua_State* lua)
{
    const lua_Integer size = check_table_length(lua, 1);
    lua_Integer place = luaL_optinteger(lua, 2, size);
    if (place != size)
        luaL_argcheck(lua, static_cast<lua_Unsigned>(place) - 1 <= static_cast<lua_Unsigned>(size), 1,
                      "position out of bounds");
    lua_rawgeti(lua, 1, place);
    c_lua_script& script = c_lua_script::get_script(lua);
    for (; place < size; ++place)
    {
        script.count_lookup();
        lua_rawgeti(lua, 1, place + 1);
        lua_rawseti(lua, 1, place);
    }
    lua_pushnil(lua);
    lua_rawseti(lua, 1, place);
    return 1;
}

static int script_table_move(lua_State* lua)
{
    const lua_Integer first = luaL_checkinteger(lua, 2);
    const lua_Integer last = luaL_checkinteger(lua, 3);
    const lua_Integer place = luaL_checkinteger(lua, 4);
    const int target = lua_isnoneornil(lua, 5) ? 1 : 5;
    luaL_checktype(lua, 1, LUA_TTABLE);
    luaL_checktype(lua, target, LUA_TTABLE);
    if (last >= first)
    {
        luaL_argcheck(lua, first > 0 || last < LUA_MAXINTEGER + first, 3, "too many elements to move");
        const lua_Integer count = last - first + 1;
        luaL_argcheck(lua, place <= LUA_MAXINTEGER - count + 1, 4, "destination wrap around");
        // Copy backwards if a forward copy would overwrite elements before reading them.
        const bool from_back = place > first && place <= last && (target == 1 || lua_rawequal(lua, 1, target));
        c_lua_script& script = c_lua_script::get_script(lua);
        for (lua_Integer n = 0; n < count; ++n)
        {
            const lua_Integer i = from_back ? count - 1 - n : n;
            script.count_lookup();
            lua_rawgeti(lua, 1, first + i);
            lua_rawseti(lua, target, place + i);
        }
    }
    lua_pushvalue(lua, target);
    return 1;
}

static int script_table_concat(lua_State* lua)
{
    const lua_Integer size = check_table_length(lua, 1);
    size_t separator_length;
    const char* const separator = luaL_optlstring(lua, 2, "", &separator_length);
    const lua_Integer first = luaL_optinteger(lua, 3, 1);
    const lua_Integer last = luaL_optinteger(lua, 4, size);
    c_lua_script& script = c_lua_script::get_script(lua);
    luaL_Buffer result;
    luaL_buffinit(lua, &result);
    for (lua_Integer i = first; i <= last; ++i)
    {
        lua_rawgeti(lua, 1, i);
        if (!lua_isstring(lua, -1))
            return luaL_error(lua, "invalid value (%s) at index %d in table for 'concat'", luaL_typename(lua, -1),
                              static_cast<int>(i));
        script.count_lookup();
        script.count_steps(16 + (lua_rawlen(lua, -1) + separator_length) / 16);
        luaL_addvalue(&result);
        if (i == last)
            break; // incrementing the largest integer would overflow
        luaL_addlstring(&result, separator, separator_length);
    }
    luaL_pushresult(&result);
    return 1;
}

static int script_table_unpack(lua_State* lua)
{
    const lua_Integer first = luaL_optinteger(lua, 2, 1);
    const lua_Integer last = lua_isnoneornil(lua, 3) ? luaL_len(lua, 1) : luaL_checkinteger(lua, 3);
    if (first > last)
        return 0;
    const lua_Unsigned others = static_cast<lua_Unsigned>(last) - static_cast<lua_Unsigned>(first);
    if (others >= std::numeric_limits<int>::max() || !lua_checkstack(lua, static_cast<int>(others) + 1))
        return luaL_error(lua, "too many results to unpack");
    const int count = static_cast<int>(others) + 1;
    c_lua_script& script = c_lua_script::get_script(lua);
    for (int i = 0; i < count; ++i)
    {
        script.count_lookup();
        lua_geti(lua, 1, first + i);
    }
    return count;
}

// ---- Sorting: in-place quicksort with a median-of-three pivot ----

namespace
{
class c_table_sorter
{
public:
    c_table_sorter(lua_State* lua, bool has_function)
        : lua(lua),
          script(c_lua_script::get_script(lua)),
          has_function(has_function),
          is_native(lua_iscfunction(lua, 2))
    {
    }

    void sort(lua_Unsigned low, lua_Unsigned high)
    {
        while (low < high)
        {
            const lua_Unsigned middle = low + (high - low) / 2;
            put_in_order(low, high);
            if (high - low == 1)
                return;
            put_in_order(low, middle);
            put_in_order(middle, high);
            if (high - low == 2)
                return;
            const lua_Unsigned pivot = partition(low, middle, high);
            if (pivot - low < high - pivot)
            {
                sort(low, pivot - 1);
                low = pivot + 1;
            }
            else
            {
                sort(pivot + 1, high);
                high = pivot - 1;
            }
        }
    }

private:
    void get(lua_Unsigned i) { lua_rawgeti(lua, 1, static_cast<lua_Integer>(i)); }
    void set(lua_Unsigned i) { lua_rawseti(lua, 1, static_cast<lua_Integer>(i)); }

    // Returns whether the value at stack index a sorts before the one at b.
    bool is_less(int a, int b)
    {
        script.count_lookup();
        if (!has_function)
        {
            if (lua_type(lua, a) == LUA_TSTRING && lua_type(lua, b) == LUA_TSTRING)
                script.count_steps(min(lua_rawlen(lua, a), lua_rawlen(lua, b)));
            return lua_compare(lua, a, b, LUA_OPLT);
        }
        a = lua_absindex(lua, a);
        b = lua_absindex(lua, b);
        lua_pushvalue(lua, 2);
        lua_pushvalue(lua, a);
        lua_pushvalue(lua, b);
        lua_call(lua, 2, 1);
        if (is_native) // it runs no instructions, so the hook doesn't see it
            script.count_many_steps();
        const bool result = lua_toboolean(lua, -1);
        lua_pop(lua, 1);
        return result;
    }

    void put_in_order(lua_Unsigned first, lua_Unsigned second)
    {
        get(first);
        get(second);
        if (is_less(-1, -2))
        {
            set(first);
            set(second);
        }
        else
            lua_pop(lua, 2);
    }

    // Partitions the range around the middle element and returns that element's final index.
    lua_Unsigned partition(lua_Unsigned low, lua_Unsigned middle, lua_Unsigned high)
    {
        get(middle); // stays on the stack
        lua_pushvalue(lua, -1);
        get(high - 1);
        set(middle);
        set(high - 1);
        lua_Unsigned i = low, j = high - 1;
        for (;;)
        {
            for (get(++i); is_less(-1, -2); get(++i))
            {
                if (i == high - 1)
                    luaL_error(lua, "invalid order function for sorting");
                lua_pop(lua, 1);
            }
            for (get(--j); is_less(-3, -1); get(--j))
            {
                if (j < i)
                    luaL_error(lua, "invalid order function for sorting");
                lua_pop(lua, 1);
            }
            if (j < i)
                break;
            set(i);
            set(j);
        }
        lua_pop(lua, 2);
        get(high - 1);
        get(i);
        set(high - 1);
        set(i);
        lua_pop(lua, 1);
        return i;
    }

    lua_State* lua;
    c_lua_script& script;
    bool has_function;
    bool is_native;
};
} // namespace

static int script_table_sort(lua_State* lua)
{
    const lua_Integer size = check_table_length(lua, 1);
    if (size > 1)
    {
        luaL_argcheck(lua, size < std::numeric_limits<int>::max(), 1, "array too big");
        const bool has_function = !lua_isnoneornil(lua, 2);
        if (has_function)
            luaL_checktype(lua, 2, LUA_TFUNCTION);
        lua_settop(lua, 2);
        luaL_checkstack(lua, 40, nullptr);
        c_table_sorter(lua, has_function).sort(1, static_cast<lua_Unsigned>(size));
    }
    return 0;
}

const luaL_Reg script_table_functions[] = {{"insert", script_table_insert},
                                           {"remove", script_table_remove},
                                           {"move", script_table_move},
                                           {"concat", script_table_concat},
                                           {"sort", script_table_sort},
                                           {"unpack", script_table_unpack},
                                           {nullptr, nullptr}};

// ---- Random numbers ----

// xoroshiro128+ by David Blackman and Sebastiano Vigna.
static uint64_t draw(c_lua_script& script)
{
    uint64_t* const s = script.random_state;
    const uint64_t result = s[0] + s[1];
    const uint64_t mixed = s[0] ^ s[1];
    s[0] = std::rotl(s[0], 24) ^ mixed ^ mixed << 16;
    s[1] = std::rotl(mixed, 37);
    return result;
}

static int script_math_random(lua_State* lua)
{
    const double fraction = static_cast<double>(draw(c_lua_script::get_script(lua)) >> 11) * 0x1p-53;
    lua_Integer low = 1, high;
    switch (lua_gettop(lua))
    {
    case 0:
        lua_pushnumber(lua, fraction);
        return 1;
    case 1:
        high = luaL_checkinteger(lua, 1);
        break;
    case 2:
        low = luaL_checkinteger(lua, 1);
        high = luaL_checkinteger(lua, 2);
        break;
    default:
        return luaL_error(lua, "wrong number of arguments");
    }
    luaL_argcheck(lua, low <= high, 1, "interval is empty");
    luaL_argcheck(lua, low >= 0 || high <= LUA_MAXINTEGER + low, 1, "interval too large");
    lua_pushinteger(lua, low + static_cast<lua_Integer>(fraction * (static_cast<double>(high - low) + 1)));
    return 1;
}

static int script_math_randomseed(lua_State* lua)
{
    // SplitMix64 expands the seed, so that the state is never all zero and similar seeds diverge at once.
    uint64_t seed = std::bit_cast<uint64_t>(luaL_checknumber(lua, 1));
    for (uint64_t& part : c_lua_script::get_script(lua).random_state)
    {
        seed += 0x9E3779B97F4A7C15;
        uint64_t mixed = (seed ^ seed >> 30) * 0xBF58476D1CE4E5B9;
        mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
        part = mixed ^ mixed >> 31;
    }
    return 0;
}

const luaL_Reg script_math_functions[] = {
    {"random", script_math_random}, {"randomseed", script_math_randomseed}, {nullptr, nullptr}};
