#include "scripting/host/script_savedata.h"

#include "foundation/io/archive.h"

#include <charconv>
#include <cstdlib>
#include <unordered_set>

#include <lauxlib.h>
#include <lua.h>

// A script's texts are longer than what the archive keeps of others.
static void serialize_whole_text(mm_archive& archive, const char* name, mm_string& text)
{
    if (mm_xml_document* const document = archive.get_xml_document())
        document->serialize_string(archive.node(), name, text, "", true, max_savedata_size);
    else
        archive.serialize(name, text);
}

void c_script_savedata_value::serialize(mm_archive& archive)
{
    archive.serialize("key_type", key_type, e_script_savedata_type::string);
    archive.serialize("type", type);
    serialize_whole_text(archive, "name", name);
    serialize_whole_text(archive, "value", value);
}

void c_script_savedata_table::serialize(mm_archive& archive)
{
    archive.serialize("key_type", key_type, e_script_savedata_type::string);
    serialize_whole_text(archive, "name", name);
    archive.serialize_list("var", "v", values);
    archive.serialize_list("table", "t", tables);
}

namespace
{

constexpr int savedata_stack_slots = 4; // for each level of tables

// One walk through a table and all below it.
class c_savedata_collector
{
public:
    // A table that is used in several places is written in each of them, unless repeats_tables is off.
    c_savedata_collector(lua_State* lua, bool repeats_tables) : lua(lua), repeats_tables(repeats_tables) {}

    e_savedata_result collect(c_script_savedata_table& root)
    {
        root = {};
        collect_table(root, 1);
        return size > max_savedata_size ? e_savedata_result::too_large
               : has_emptied            ? e_savedata_result::tables_emptied
                                        : e_savedata_result::whole;
    }

private:
    static constexpr size_t size_of_an_entry = 64; // beside its texts

    void collect_table(c_script_savedata_table& table, uint32_t depth)
    {
        const void* const identity = lua_topointer(lua, -1);
        if (depth > max_savedata_depth || !entered.insert(identity).second)
        {
            has_emptied = true;
            return;
        }
        luaL_checkstack(lua, savedata_stack_slots, nullptr);
        const int top = lua_gettop(lua);
        for (lua_pushnil(lua); size <= max_savedata_size && lua_next(lua, top); lua_pop(lua, 1))
        {
            if (lua_istable(lua, -1))
                collect_table(take_key(table.tables.emplace_back()), depth + 1);
            else
                take_value(take_key(table.values.emplace_back()));
        }
        lua_settop(lua, top);
        if (repeats_tables)
            entered.erase(identity);
    }

    template <class entry_type> entry_type& take_key(entry_type& entry)
    {
        if (lua_type(lua, -2) == LUA_TNUMBER)
            entry.key_type = e_script_savedata_type::number;
        entry.name = take_text(-2);
        size += size_of_an_entry;
        return entry;
    }

    void take_value(c_script_savedata_value& entry)
    {
        if (lua_isboolean(lua, -1))
        {
            entry.type = e_script_savedata_type::boolean;
            entry.value = lua_toboolean(lua, -1) ? "true" : "false";
            return;
        }
        if (lua_type(lua, -1) == LUA_TSTRING)
            entry.type = e_script_savedata_type::string;
        entry.value = take_text(-1);
        if (lua_type(lua, -1) == LUA_TNUMBER && !lua_isinteger(lua, -1) &&
            std::strtod(entry.value.c_str(), nullptr) != lua_tonumber(lua, -1))
        {
            char digits[32]; // Lua's own 14 digits would round it
            entry.value = std::string_view(digits, std::to_chars(digits, std::end(digits), lua_tonumber(lua, -1)).ptr);
        }
    }

    // Empty for what is neither a text nor a number.
    mm_string take_text(int index)
    {
        lua_pushvalue(lua, index); // a number is turned into a text in its place, and the walk needs it as it is
        mm_string text = lua_tostring(lua, -1);
        lua_pop(lua, 1);
        size += text.length();
        return text;
    }

    lua_State* const lua;
    const bool repeats_tables;
    std::unordered_set<const void*> entered;
    size_t size = 0;
    bool has_emptied = false;
};

// Pops the value into the table below it.
template <class entry_type> void store_under_key(lua_State* lua, const entry_type& entry)
{
    if (entry.key_type == e_script_savedata_type::number)
        lua_rawseti(lua, -2, std::strtoll(entry.name.c_str(), nullptr, 10));
    else
        lua_setfield(lua, -2, entry.name.c_str());
}

// Pushes a float, except for an integer that a float can't hold exactly, such as an account id.
void push_saved_number(lua_State* lua, const mm_string& text)
{
    constexpr int64_t largest_exact = int64_t(1) << 53;
    const char* const end = text.c_str() + text.length();
    int64_t integer = 0;
    const std::from_chars_result parsed = std::from_chars(text.c_str(), end, integer);
    if (parsed.ec == std::errc() && parsed.ptr == end && (integer > largest_exact || integer < -largest_exact))
        lua_pushinteger(lua, integer);
    else
        lua_pushnumber(lua, std::strtod(text.c_str(), nullptr));
}

// False for a type that no save has.
bool push_saved_value(lua_State* lua, const c_script_savedata_value& entry)
{
    switch (entry.type)
    {
    case e_script_savedata_type::number:
        push_saved_number(lua, entry.value);
        return true;
    case e_script_savedata_type::string:
        lua_pushstring(lua, entry.value.c_str());
        return true;
    case e_script_savedata_type::boolean:
        lua_pushboolean(lua, entry.value == "true");
        return true;
    }
    return false;
}

} // namespace

e_savedata_result savedata_from_lua(lua_State* lua, c_script_savedata_table& root)
{
    // A few dozen tables that know each other have more paths between them than any file holds.
    const e_savedata_result result = c_savedata_collector(lua, true).collect(root);
    return result == e_savedata_result::too_large ? c_savedata_collector(lua, false).collect(root) : result;
}

void savedata_to_lua(lua_State* lua, const c_script_savedata_table& table)
{
    luaL_checkstack(lua, savedata_stack_slots, nullptr);
    lua_newtable(lua);
    for (const c_script_savedata_value& value : table.values)
    {
        if (push_saved_value(lua, value))
            store_under_key(lua, value);
    }
    for (const c_script_savedata_table& child : table.tables)
    {
        savedata_to_lua(lua, child);
        store_under_key(lua, child);
    }
}
