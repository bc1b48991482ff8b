#include "logic/lua/script_pattern.h"

#include "logic/lua/lua_script.h"

#include <cctype>
#include <cstring>

#include <lauxlib.h>
#include <lua.h>

static bool is_in_class(unsigned char c, char letter)
{
    bool is_member;
    switch (std::tolower(static_cast<unsigned char>(letter)))
    {
    case 'a':
        is_member = std::isalpha(c);
        break;
    case 'c':
        is_member = std::iscntrl(c);
        break;
    case 'd':
        is_member = std::isdigit(c);
        break;
    case 'g':
        is_member = std::isgraph(c);
        break;
    case 'l':
        is_member = std::islower(c);
        break;
    case 'p':
        is_member = std::ispunct(c);
        break;
    case 's':
        is_member = std::isspace(c);
        break;
    case 'u':
        is_member = std::isupper(c);
        break;
    case 'w':
        is_member = std::isalnum(c);
        break;
    case 'x':
        is_member = std::isxdigit(c);
        break;
    case 'z': // deprecated class for the NUL character
        is_member = c == 0;
        break;
    default:
        return static_cast<unsigned char>(letter) == c;
    }
    return is_member != (std::isupper(static_cast<unsigned char>(letter)) != 0);
}

c_script_pattern::c_script_pattern(lua_State* lua, std::string_view subject, std::string_view pattern)
    : lua(lua),
      script(c_lua_script::get_script(lua)),
      subject(subject.data()),
      end_of_subject(subject.data() + subject.size()),
      pattern(pattern.data()),
      end_of_pattern(pattern.data() + pattern.size())
{
}

const char* c_script_pattern::match(const char* start)
{
    depth = 0;
    capture_count = 0;
    return match_here(start, pattern);
}

// Returns the position after the single character, class or set at p.
const char* c_script_pattern::end_of_item(const char* p)
{
    const char first = *p++;
    if (first == '%')
    {
        if (p == end_of_pattern)
            luaL_error(lua, "malformed pattern (ends with '%%')");
        return p + 1;
    }
    if (first != '[')
        return p;
    if (p < end_of_pattern && *p == '^')
        ++p;
    for (bool is_first = true;; is_first = false) // a leading ']' is a member of the set
    {
        script.count_steps(1);
        if (p == end_of_pattern)
            luaL_error(lua, "malformed pattern (missing ']')");
        if (*p == ']' && !is_first)
            return p + 1;
        if (*p++ == '%' && p < end_of_pattern)
            ++p;
    }
}

// Tests c against a set. `set` and `set_end` point to its opening and closing brackets.
bool c_script_pattern::is_in_set(unsigned char c, const char* set, const char* set_end)
{
    script.count_steps(static_cast<uint64_t>(set_end - set));
    const char* p = set + 1;
    const bool is_complement = *p == '^';
    if (is_complement)
        ++p;
    for (; p < set_end; ++p)
    {
        bool is_member;
        if (*p == '%')
            is_member = is_in_class(c, *++p);
        else if (p[1] == '-' && p + 2 < set_end)
        {
            is_member = static_cast<unsigned char>(*p) <= c && c <= static_cast<unsigned char>(p[2]);
            p += 2;
        }
        else
            is_member = static_cast<unsigned char>(*p) == c;
        if (is_member)
            return !is_complement;
    }
    return is_complement;
}

bool c_script_pattern::is_item(const char* s, const char* p, const char* item_end)
{
    if (s >= end_of_subject)
        return false;
    const unsigned char c = static_cast<unsigned char>(*s);
    switch (*p)
    {
    case '.':
        return true;
    case '%':
        return is_in_class(c, p[1]);
    case '[':
        return is_in_set(c, p, item_end - 1);
    default:
        return static_cast<unsigned char>(*p) == c;
    }
}

int c_script_pattern::capture_of(char digit) const
{
    const int index = digit - '1';
    if (index < 0 || index >= capture_count || captures[index].length == unfinished)
        luaL_error(lua, "invalid capture index %%%d", index + 1);
    return index;
}

const char* c_script_pattern::match_balanced(const char* s, const char* p)
{
    if (end_of_pattern - p < 2)
        luaL_error(lua, "malformed pattern (missing arguments to '%%b')");
    if (s >= end_of_subject || *s != p[0])
        return nullptr;
    const char* end = s + 1;
    for (int open = 1; end < end_of_subject; ++end)
    {
        if (*end == p[1])
        {
            if (--open == 0)
                break;
        }
        else if (*end == p[0])
            ++open;
    }
    script.count_steps(static_cast<uint64_t>(end - s));
    return end < end_of_subject ? end + 1 : nullptr;
}

const char* c_script_pattern::match_capture_again(const char* s, int index)
{
    const c_capture& capture = captures[index];
    // A position capture has a negative length, so it never matches.
    const size_t length = static_cast<size_t>(capture.length);
    if (static_cast<size_t>(end_of_subject - s) < length)
        return nullptr;
    script.count_steps(length / 16);
    return std::memcmp(capture.start, s, length) == 0 ? s + length : nullptr;
}

// Matches a repeated item, greedily or lazily, and backtracks until the rest of the pattern matches.
const char* c_script_pattern::match_repeated(const char* s, const char* p, const char* item_end, bool longest,
                                             ptrdiff_t least)
{
    const char* const rest = item_end + 1;
    if (!longest)
    {
        for (;; ++s)
        {
            if (const char* const end = match_here(s, rest))
                return end;
            if (!is_item(s, p, item_end))
                return nullptr;
        }
    }
    ptrdiff_t count = 0;
    while (is_item(s + count, p, item_end))
        ++count;
    script.count_steps(static_cast<uint64_t>(count));
    for (; count >= least; --count)
    {
        if (const char* const end = match_here(s + count, rest))
            return end;
    }
    return nullptr;
}

const char* c_script_pattern::match_here(const char* s, const char* p)
{
    struct c_level
    {
        int& depth;
        explicit c_level(int& depth) : depth(depth) { ++depth; }
        ~c_level() { --depth; }
    } const level(depth);
    if (depth > max_depth)
        luaL_error(lua, "pattern too complex");

    while (p != end_of_pattern)
    {
        script.count_steps(4);
        if (*p == '(')
        {
            const bool is_position = p + 1 < end_of_pattern && p[1] == ')';
            if (capture_count >= max_captures)
                luaL_error(lua, "too many captures");
            captures[capture_count++] = {s, is_position ? position_only : unfinished};
            const char* const end = match_here(s, p + (is_position ? 2 : 1));
            if (!end)
                --capture_count;
            return end;
        }
        if (*p == ')')
        {
            int open = capture_count - 1;
            while (open >= 0 && captures[open].length != unfinished)
                --open;
            if (open < 0)
                luaL_error(lua, "invalid pattern capture");
            captures[open].length = s - captures[open].start;
            const char* const end = match_here(s, p + 1);
            if (!end)
                captures[open].length = unfinished;
            return end;
        }
        if (*p == '$' && p + 1 == end_of_pattern)
            return s == end_of_subject ? s : nullptr;
        if (*p == '%' && p + 1 < end_of_pattern)
        {
            const char kind = p[1];
            if (kind == 'b')
            {
                s = match_balanced(s, p + 2);
                if (!s)
                    return nullptr;
                p += 4;
                continue;
            }
            if (kind == 'f')
            {
                p += 2;
                if (p == end_of_pattern || *p != '[')
                    luaL_error(lua, "missing '[' after '%%f' in pattern");
                const char* const set_end = end_of_item(p);
                const char before = s == subject ? '\0' : s[-1];
                if (is_in_set(static_cast<unsigned char>(before), p, set_end - 1) ||
                    !is_in_set(static_cast<unsigned char>(character_at(s)), p, set_end - 1))
                    return nullptr;
                p = set_end;
                continue;
            }
            if (kind >= '0' && kind <= '9')
            {
                s = match_capture_again(s, capture_of(kind));
                if (!s)
                    return nullptr;
                p += 2;
                continue;
            }
        }

        const char* const item_end = end_of_item(p);
        const char suffix = item_end < end_of_pattern ? *item_end : '\0';
        if (suffix == '*' || suffix == '+' || suffix == '-')
            return match_repeated(s, p, item_end, suffix != '-', suffix == '+');
        const bool fits = is_item(s, p, item_end);
        if (suffix == '?')
        {
            if (fits)
            {
                if (const char* const end = match_here(s + 1, item_end + 1))
                    return end;
            }
            p = item_end + 1;
            continue;
        }
        if (!fits)
            return nullptr;
        ++s;
        p = item_end;
    }
    return s;
}

void c_script_pattern::push_capture(int index, const char* start, const char* end)
{
    script.count_lookup();
    script.count_steps(static_cast<uint64_t>(index < capture_count ? std::abs(captures[index].length) : end - start) /
                       4);
    if (index >= capture_count)
    {
        if (index != 0)
            luaL_error(lua, "invalid capture index %%%d", index + 1);
        lua_pushlstring(lua, start, static_cast<size_t>(end - start));
        return;
    }
    const c_capture& capture = captures[index];
    if (capture.length == unfinished)
        luaL_error(lua, "unfinished capture");
    if (capture.length == position_only)
        lua_pushinteger(lua, capture.start - subject + 1);
    else
        lua_pushlstring(lua, capture.start, static_cast<size_t>(capture.length));
}

int c_script_pattern::push_captures(const char* start, const char* end, bool whole)
{
    const int count = capture_count == 0 && whole ? 1 : capture_count;
    luaL_checkstack(lua, count, "too many captures");
    for (int i = 0; i < count; ++i)
        push_capture(i, start, end);
    return count;
}
