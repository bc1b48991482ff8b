#include "logic/lua/lua_script.h"
#include "logic/lua/script_library.h"
#include "logic/lua/script_pattern.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include <lauxlib.h>
#include <lua.h>

static std::string_view check_text(lua_State* lua, int argument)
{
    size_t length;
    const char* const text = luaL_checklstring(lua, argument, &length);
    return {text, length};
}

// Searches for a plain substring in chunks, so that the time limit is checked in between.
static size_t find_plain(c_lua_script& script, std::string_view text, std::string_view wanted, size_t start)
{
    constexpr size_t piece = 64 << 10;
    while (text.size() - start >= wanted.size())
    {
        const std::string_view part = text.substr(start, wanted.size() + piece);
        script.count_steps(part.size());
        // memmem runs in linear time.
        if (const void* const found = memmem(part.data(), part.size(), wanted.data(), wanted.size()))
            return static_cast<size_t>(static_cast<const char*>(found) - text.data());
        start += piece + 1;
        if (start > text.size())
            break;
    }
    return text.npos;
}

static int find_or_match(lua_State* lua, bool is_find)
{
    const std::string_view text = check_text(lua, 1);
    std::string_view pattern = check_text(lua, 2);
    const lua_Integer length = static_cast<lua_Integer>(text.size());
    lua_Integer start = luaL_optinteger(lua, 3, 1);
    if (start < 0)
        start = start < -length ? 1 : length + start + 1;
    else if (start == 0)
        start = 1;
    if (start > length + 1)
    {
        lua_pushnil(lua);
        return 1;
    }
    if (is_find && (lua_toboolean(lua, 4) || pattern.find_first_of("^$*+?.([%-") == pattern.npos))
    {
        const size_t found = find_plain(c_lua_script::get_script(lua), text, pattern, static_cast<size_t>(start - 1));
        if (found == text.npos)
        {
            lua_pushnil(lua);
            return 1;
        }
        lua_pushinteger(lua, static_cast<lua_Integer>(found) + 1);
        lua_pushinteger(lua, static_cast<lua_Integer>(found + pattern.size()));
        return 2;
    }

    const bool is_anchored = pattern.starts_with('^');
    pattern.remove_prefix(is_anchored);
    c_script_pattern matcher(lua, text, pattern);
    const char* s = text.data() + start - 1;
    do
    {
        if (const char* const end = matcher.match(s))
        {
            if (!is_find)
                return matcher.push_captures(s, end, true);
            lua_pushinteger(lua, s - text.data() + 1);
            lua_pushinteger(lua, end - text.data());
            return matcher.push_captures(nullptr, nullptr, false) + 2;
        }
    } while (!is_anchored && s++ < matcher.subject_end());
    lua_pushnil(lua);
    return 1;
}

static int script_string_find(lua_State* lua)
{
    return find_or_match(lua, true);
}

static int script_string_match(lua_State* lua)
{
    return find_or_match(lua, false);
}

// The gmatch iterator. Its upvalues are the string, the pattern, the next start position and the end of the previous
// match, where an empty match is not allowed.
static int find_next_match(lua_State* lua)
{
    const std::string_view text = check_text(lua, lua_upvalueindex(1));
    c_script_pattern matcher(lua, text, check_text(lua, lua_upvalueindex(2)));
    const char* s = text.data() + lua_tointeger(lua, lua_upvalueindex(3));
    const lua_Integer last_end = lua_tointeger(lua, lua_upvalueindex(4));
    for (; s <= matcher.subject_end(); ++s)
    {
        const char* const end = matcher.match(s);
        if (!end || end - text.data() == last_end)
            continue;
        lua_pushinteger(lua, end - text.data());
        lua_copy(lua, -1, lua_upvalueindex(3));
        lua_replace(lua, lua_upvalueindex(4));
        return matcher.push_captures(s, end, true);
    }
    return 0;
}

static int script_string_gmatch(lua_State* lua)
{
    check_text(lua, 1);
    check_text(lua, 2);
    lua_settop(lua, 2);
    lua_pushinteger(lua, 0);
    lua_pushinteger(lua, -1);
    lua_pushcclosure(lua, find_next_match, 4);
    return 1;
}

// Adds the replacement text, in which %1 to %9 stand for captures and %0 for the whole match.
static void add_replacement_text(lua_State* lua, luaL_Buffer& result, c_script_pattern& matcher, const char* start,
                                 const char* end)
{
    const std::string_view text = check_text(lua, 3);
    c_lua_script::get_script(lua).count_steps(text.size());
    for (size_t i = 0; i < text.size(); ++i)
    {
        if (text[i] != '%')
        {
            luaL_addchar(&result, text[i]);
            continue;
        }
        const char kind = ++i < text.size() ? text[i] : '\0';
        if (kind == '%')
            luaL_addchar(&result, '%');
        else if (kind == '0')
            luaL_addlstring(&result, start, static_cast<size_t>(end - start));
        else if (kind >= '1' && kind <= '9')
        {
            matcher.push_capture(kind - '1', start, end);
            luaL_tolstring(lua, -1, nullptr);
            lua_remove(lua, -2);
            luaL_addvalue(&result);
        }
        else
            luaL_error(lua, "invalid use of '%c' in replacement string", '%');
    }
}

static void add_replacement(lua_State* lua, luaL_Buffer& result, c_script_pattern& matcher, const char* start,
                            const char* end, int replacement_type)
{
    if (replacement_type == LUA_TFUNCTION)
    {
        lua_pushvalue(lua, 3);
        lua_call(lua, matcher.push_captures(start, end, true), 1);
    }
    else if (replacement_type == LUA_TTABLE)
    {
        matcher.push_capture(0, start, end);
        lua_gettable(lua, 3);
    }
    else
        return add_replacement_text(lua, result, matcher, start, end);

    // The hook sees neither a native function nor a lookup among long keys.
    c_lua_script::get_script(lua).count_many_steps();
    if (!lua_toboolean(lua, -1))
    {
        lua_pop(lua, 1);
        lua_pushlstring(lua, start, static_cast<size_t>(end - start));
    }
    else if (!lua_isstring(lua, -1))
        luaL_error(lua, "invalid replacement value (a %s)", luaL_typename(lua, -1));
    luaL_addvalue(&result);
}

static int script_string_gsub(lua_State* lua)
{
    const std::string_view text = check_text(lua, 1);
    std::string_view pattern = check_text(lua, 2);
    const int replacement_type = lua_type(lua, 3);
    luaL_argcheck(lua,
                  replacement_type == LUA_TNUMBER || replacement_type == LUA_TSTRING ||
                      replacement_type == LUA_TFUNCTION || replacement_type == LUA_TTABLE,
                  3, "string/function/table expected");
    const lua_Integer most = luaL_optinteger(lua, 4, static_cast<lua_Integer>(text.size()) + 1);
    const bool is_anchored = pattern.starts_with('^');
    pattern.remove_prefix(is_anchored);

    c_script_pattern matcher(lua, text, pattern);
    luaL_Buffer result;
    luaL_buffinit(lua, &result);
    const char* s = text.data();
    const char* last_end = nullptr; // an empty match is not allowed here
    lua_Integer count = 0;
    while (count < most)
    {
        const char* const end = matcher.match(s);
        if (end && end != last_end)
        {
            ++count;
            add_replacement(lua, result, matcher, s, end, replacement_type);
            s = last_end = end;
        }
        else if (s < matcher.subject_end())
            luaL_addchar(&result, *s++);
        else
            break;
        if (is_anchored)
            break;
    }
    luaL_addlstring(&result, s, static_cast<size_t>(matcher.subject_end() - s));
    luaL_pushresult(&result);
    lua_pushinteger(lua, count);
    return 2;
}

static int script_string_rep(lua_State* lua)
{
    const std::string_view text = check_text(lua, 1);
    const lua_Integer count = luaL_checkinteger(lua, 2);
    size_t separator_length;
    const char* const separator = luaL_optlstring(lua, 3, "", &separator_length);
    const size_t piece = text.size() + separator_length;
    if (count <= 0 || piece == 0)
    {
        lua_pushliteral(lua, "");
        return 1;
    }
    if (piece >= static_cast<size_t>(LUA_MAXINTEGER) / static_cast<size_t>(count))
        return luaL_error(lua, "resulting string too large");
    const size_t total = piece * static_cast<size_t>(count) - separator_length;
    if (total > c_lua_script::get_script(lua).max_string_size)
        return luaL_error(lua, "not enough memory");
    luaL_Buffer buffer;
    char* const out = luaL_buffinitsize(lua, &buffer, total);
    c_lua_script::get_script(lua).count_steps(total / 16);
    std::memcpy(out, text.data(), text.size());
    if (count > 1)
        std::memcpy(out + text.size(), separator, separator_length);
    // Fill the buffer by doubling the part already written.
    for (size_t filled = std::min(piece, total); filled < total; filled *= 2)
        std::memcpy(out + filled, out, std::min(filled, total - filled));
    luaL_pushresultsize(&buffer, total);
    return 1;
}

// Fills a new string of the same length from the given one in pieces, so that the time limit is checked in between.
template <class function> static int convert_text(lua_State* lua, function convert)
{
    constexpr size_t piece = 64 << 10, steps_per_byte = 4;
    const std::string_view text = check_text(lua, 1);
    luaL_Buffer buffer;
    char* const out = luaL_buffinitsize(lua, &buffer, text.size());
    for (size_t start = 0; start < text.size(); start += piece)
    {
        const size_t end = std::min(start + piece, text.size());
        for (size_t i = start; i < end; ++i)
            out[i] = convert(text, i);
        c_lua_script::get_script(lua).count_steps((end - start) * steps_per_byte);
    }
    luaL_pushresultsize(&buffer, text.size());
    return 1;
}

static int script_string_upper(lua_State* lua)
{
    return convert_text(lua, [](std::string_view text, size_t i)
                        { return static_cast<char>(std::toupper(static_cast<unsigned char>(text[i]))); });
}

static int script_string_lower(lua_State* lua)
{
    return convert_text(lua, [](std::string_view text, size_t i)
                        { return static_cast<char>(std::tolower(static_cast<unsigned char>(text[i]))); });
}

static int script_string_reverse(lua_State* lua)
{
    return convert_text(lua, [](std::string_view text, size_t i) { return text[text.size() - 1 - i]; });
}

const luaL_Reg script_string_functions[] = {
    {"find", script_string_find},   {"match", script_string_match},     {"gmatch", script_string_gmatch},
    {"gsub", script_string_gsub},   {"rep", script_string_rep},         {"upper", script_string_upper},
    {"lower", script_string_lower}, {"reverse", script_string_reverse}, {nullptr, nullptr}};

// ---- Stock functions with any number of arguments ----

// Calls the stock function in upvalue 1. One long string can be passed thousands of times, and is scanned each time.
static int call_with_bounded_strings(lua_State* lua)
{
    constexpr size_t max_extra_bytes = 8 << 20; // in all strings but the longest

    size_t total = 0, longest = 0;
    for (int i = lua_gettop(lua); i > 0; --i)
    {
        const size_t length = lua_type(lua, i) == LUA_TSTRING ? lua_rawlen(lua, i) : 0;
        total += length;
        longest = std::max(longest, length);
    }
    if (total - longest > max_extra_bytes)
        return luaL_error(lua, "string arguments too long");
    c_lua_script::get_script(lua).count_steps(total);
    return lua_tocfunction(lua, lua_upvalueindex(1))(lua);
}

// string.format also calls snprintf for each number, and for each control character that %q escapes.
static int call_bounded_format(lua_State* lua)
{
    constexpr int max_arguments = 2048;
    constexpr ptrdiff_t max_escapes = 256 << 10;

    const int count = lua_gettop(lua);
    if (count > max_arguments)
        return luaL_error(lua, "too many arguments to 'format'");
    c_lua_script& script = c_lua_script::get_script(lua);
    script.count_steps(static_cast<uint64_t>(count) * 500);
    if (check_text(lua, 1).find('q') != std::string_view::npos)
    {
        ptrdiff_t escapes = 0;
        for (int i = 2; i <= count; ++i)
        {
            const std::string_view text = lua_type(lua, i) == LUA_TSTRING ? check_text(lua, i) : "";
            script.count_steps(text.size());
            escapes += std::ranges::count_if(text, [](unsigned char c) { return (c < ' ' && c != '\n') || c == 127; });
        }
        if (escapes > max_escapes)
            return luaL_error(lua, "string arguments too long");
        script.count_steps(static_cast<uint64_t>(escapes) * 100);
    }
    return call_with_bounded_strings(lua);
}

void guard_variadic_functions(lua_State* lua)
{
    const auto guard = [lua](const char* library, const char* name, lua_CFunction wrapper)
    {
        lua_getglobal(lua, library);
        lua_getfield(lua, -1, name);
        lua_pushcclosure(lua, wrapper, 1);
        lua_setfield(lua, -2, name);
        lua_pop(lua, 1);
    };
    guard("math", "min", call_with_bounded_strings);
    guard("math", "max", call_with_bounded_strings);
    guard("string", "char", call_with_bounded_strings);
    guard("string", "pack", call_with_bounded_strings);
    guard("string", "format", call_bounded_format);
}
