// One call of a function of the table "server": its arguments, its results and its way into the game.
//
// Arguments count from 1. One of the wrong type reads as 0, an empty string or false; only a malformed matrix raises
// an error.
#pragma once

#include "logic/lua/lua_script.h"
#include "scripting/operators/script_operators.h"

#include <lua.h>

class c_application_data;
class c_playlist_lua_script;

class c_script_call
{
public:
    static constexpr uint16_t every_peer = 0xFFFF;

    explicit c_script_call(lua_State* state) : lua(state), count(lua_gettop(state)) {}

    // ---- The game. These raise an error for a script that has no session ----

    c_script_operators& operators() const;
    mm_network_api& network() const;
    mm_file_system& files() const;
    mm_string get_addon_path() const; // the full path of the calling script's addon

    // Logs why the call does nothing, for a function whose result doesn't say so.
    void note_no_effect(const std::string& reason) const;

    // ---- Arguments ----

    // These three wrap around, and read a number with a fraction as 0.
    uint32_t id(int index) const { return static_cast<uint32_t>(lua_tointeger(lua, index)); }
    int32_t integer(int index) const { return static_cast<int32_t>(id(index)); }
    uint16_t peer_id(int index) const { return static_cast<uint16_t>(id(index)); }

    uint32_t code(int index) const;  // drops the fraction; UINT32_MAX for a number that is out of range
    int32_t amount(int index) const; // drops the fraction; limited to what an integer holds
    float number(int index) const;   // 0 unless it is finite as a float
    bool flag(int index) const { return lua_toboolean(lua, index); }
    mm_string text(int index) const; // up to the first zero byte
    mm_vec3i voxel(int first) const { return {integer(first), integer(first + 1), integer(first + 2)}; }
    mm_vec3 size(int first) const { return {number(first), number(first + 1), number(first + 2)}; }

    mm_mat4d matrix(int index) const { return read_lua_matrix(lua, index); }
    // Returns a matrix's translation for a query, limited to what is safe to compute with.
    mm_vec3d position(int index) const;
    // Returns a matrix for placing something, as a rigid transform. Empty if an element isn't finite.
    std::optional<mm_mat4d> placement(int index) const;

    // Reads a vehicle id and then either a component's name or its voxel.
    c_script_component_key component(int first, bool is_by_voxel) const;

    // ---- Results ----

    // Pushes the values and returns their number.
    template <class... value_types> int results(const value_types&... values) const
    {
        (push(values), ...);
        return sizeof...(values);
    }

    // Pushes the value and true, or the fallback and false.
    template <class value_type, class fallback_type>
    int result_or(const std::optional<value_type>& value, const fallback_type& fallback) const
    {
        return value ? results(*value, true) : results(fallback, false);
    }

    // Marks a new object or vehicle as the calling addon's, and pushes its id and true, or -1 and false for null.
    template <class record> int created(record* made) const
    {
        if (made)
            made->parent_mission_path = get_addon_path();
        return made ? results(made->id, true) : results(-1, false);
    }

    lua_State* const lua;
    const int count; // of the arguments

private:
    template <class value_type> void push(const value_type& value) const
    {
        if constexpr (std::is_same_v<value_type, bool>)
            lua_pushboolean(lua, value);
        else if constexpr (std::is_integral_v<value_type>)
            lua_pushinteger(lua, static_cast<lua_Integer>(value));
        else if constexpr (std::is_floating_point_v<value_type>)
            lua_pushnumber(lua, value);
        else if constexpr (std::is_null_pointer_v<value_type>)
            lua_pushnil(lua);
        else if constexpr (std::is_same_v<value_type, mm_mat4d>)
            push_lua_matrix(lua, value);
        else if constexpr (std::is_same_v<value_type, mm_string>)
            lua_pushstring(lua, value.c_str());
        else
            lua_pushstring(lua, value);
    }
};
