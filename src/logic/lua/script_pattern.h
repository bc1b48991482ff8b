// A matcher for Lua patterns that counts its work towards the script's time limit.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

class c_lua_script;
struct lua_State;

class c_script_pattern
{
public:
    static constexpr int max_captures = 32;

    c_script_pattern(lua_State* lua, std::string_view subject, std::string_view pattern);

    // Returns the end of the match that begins at `start`, or null.
    const char* match(const char* start);

    // Pushes the captures. If there are none and `whole` is set, pushes the whole match.
    int push_captures(const char* start, const char* end, bool whole);
    void push_capture(int index, const char* start, const char* end);

    const char* subject_end() const { return end_of_subject; }

private:
    // Special values of c_capture::length.
    static constexpr ptrdiff_t unfinished = -1;
    static constexpr ptrdiff_t position_only = -2;
    static constexpr int max_depth = 200;

    const char* match_here(const char* s, const char* p);
    const char* match_repeated(const char* s, const char* p, const char* item_end, bool longest, ptrdiff_t least);
    const char* match_balanced(const char* s, const char* p);
    const char* match_capture_again(const char* s, int index);
    const char* end_of_item(const char* p);
    bool is_item(const char* s, const char* p, const char* item_end);
    bool is_in_set(unsigned char c, const char* set, const char* set_end);
    int capture_of(char digit) const;
    char character_at(const char* s) const { return s < end_of_subject ? *s : '\0'; }

    struct c_capture
    {
        const char* start;
        ptrdiff_t length;
    };

    lua_State* lua;
    c_lua_script& script;
    const char* subject;
    const char* end_of_subject;
    const char* pattern;
    const char* end_of_pattern;
    int depth = 0;
    int capture_count = 0;
    c_capture captures[max_captures];
};
