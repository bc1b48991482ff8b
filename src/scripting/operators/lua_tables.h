// Helpers that fill the Lua table on top of the stack.
#pragma once

#include "logic/lua/lua_script.h"

#include <lua.h>

// Leaves the field nil for an empty string.
inline void set_optional_text_field(lua_State* lua, const char* name, const mm_string& text)
{
    if (!text.empty())
        set_lua_field(lua, name, text);
}

inline void set_position_fields(lua_State* lua, const mm_vec3d& position)
{
    set_lua_field(lua, "x", position.x);
    set_lua_field(lua, "y", position.y);
    set_lua_field(lua, "z", position.z);
}

inline mm_ring_queue<mm_string> split_tags(const mm_string& text)
{
    mm_ring_queue<mm_string> tags;
    text.split(",", tags);
    return tags;
}

// Sets "tags_full" to the comma-separated text, and "tags" to the array of its parts.
inline void set_tag_fields(lua_State* lua, const mm_string& text)
{
    set_lua_field(lua, "tags_full", text);
    lua_newtable(lua);
    lua_Integer count = 0;
    for (const mm_string& tag : split_tags(text))
    {
        lua_pushstring(lua, tag.c_str());
        lua_rawseti(lua, -2, ++count);
    }
    lua_setfield(lua, -2, "tags");
}
