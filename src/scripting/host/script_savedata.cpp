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

mm_string escape_zeros(std::string_view text)
{
    std::string escaped;
    for (const char character : text)
        if (character == '\\' || character == '\0')
            escaped += character == '\0' ? "\\0" : "\\\\";
        else
            escaped += character;
    return escaped;
}

std::string unescape_zeros(std::string_view escaped)
{
    std::string text;
    for (size_t i = 0; i < escaped.size(); ++i)
        if (escaped[i] == '\\' && i + 1 < escaped.size())
            text += escaped[++i] == '0' ? '\0' : escaped[i];
        else
            text += escaped[i];
    return text;
}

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
               : !left_out.empty()      ? e_savedata_result::values_left_out
                                        : e_savedata_result::whole;
    }

    mm_string left_out; // the key of the first value that isn't saved, for messages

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
            if (!can_save(lua_type(lua, -2)) || (!lua_istable(lua, -1) && !can_save(lua_type(lua, -1))))
                note_left_out();
            else if (lua_istable(lua, -1))
                collect_table(take_key(table.tables.emplace_back()), depth + 1);
            else
                table.values.push_back(take_value());
        }
        lua_settop(lua, top);
        if (repeats_tables)
            entered.erase(identity);
    }

    void note_left_out()
    {
        constexpr size_t max_length = 100;
        if (!left_out.empty())
            return;
        mm_string key;
        if (can_save(lua_type(lua, -2)))
            take(-2, key);
        left_out = key.empty() ? mm_string("a key of the type ") + luaL_typename(lua, -2)
                               : "\"" + mm_string(key.view().substr(0, max_length)) + "\"";
    }

    static bool can_save(int type) { return type == LUA_TNUMBER || type == LUA_TSTRING || type == LUA_TBOOLEAN; }

    template <class entry_type> entry_type& take_key(entry_type& entry)
    {
        entry.key_type = take(-2, entry.name);
        size += size_of_an_entry;
        return entry;
    }

    c_script_savedata_value take_value()
    {
        c_script_savedata_value entry;
        entry.type = take(-1, entry.value);
        return take_key(entry);
    }

    // Writes the number, string or boolean at this index as text.
    e_script_savedata_type take(int index, mm_string& text)
    {
        if (lua_isboolean(lua, index))
        {
            text = lua_toboolean(lua, index) ? "true" : "false";
            return e_script_savedata_type::boolean;
        }
        lua_pushvalue(lua, index); // lua_tolstring would convert a number in place, and lua_next needs the key
        const bool is_number = lua_type(lua, -1) == LUA_TNUMBER;
        const bool is_float = is_number && !lua_isinteger(lua, -1);
        const double number = lua_tonumber(lua, -1);
        size_t length = 0;
        const char* const characters = lua_tolstring(lua, -1, &length);
        text = std::string_view(characters, length);
        lua_pop(lua, 1);
        e_script_savedata_type type = is_number ? e_script_savedata_type::number : e_script_savedata_type::string;
        if (is_float && std::strtod(text.c_str(), nullptr) != number)
        {
            char digits[32]; // Lua's own 14 digits would round it
            text = std::string_view(digits, std::to_chars(digits, std::end(digits), number).ptr);
        }
        else if (text.view().find('\0') != std::string_view::npos)
        {
            type = e_script_savedata_type::string_with_zeros;
            text = escape_zeros(text.view());
        }
        size += text.length();
        return type;
    }

    lua_State* const lua;
    const bool repeats_tables;
    std::unordered_set<const void*> entered;
    size_t size = 0;
    bool has_emptied = false;
};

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

// Returns false and pushes nothing for a type that no save has.
bool push_saved(lua_State* lua, e_script_savedata_type type, const mm_string& text)
{
    switch (type)
    {
    case e_script_savedata_type::number:
        push_saved_number(lua, text);
        return true;
    case e_script_savedata_type::string:
        lua_pushlstring(lua, text.c_str(), text.length());
        return true;
    case e_script_savedata_type::boolean:
        lua_pushboolean(lua, text == "true");
        return true;
    case e_script_savedata_type::string_with_zeros:
    {
        const std::string original = unescape_zeros(text.view());
        lua_pushlstring(lua, original.data(), original.size());
        return true;
    }
    }
    return false;
}

// Sets the entry in the table on top of the stack. `push_value` returns false if it pushes nothing.
template <class entry_type, class function> void store(lua_State* lua, const entry_type& entry, function push_value)
{
    if (!push_saved(lua, entry.key_type, entry.name))
        return;
    if (lua_type(lua, -1) == LUA_TNUMBER && lua_tonumber(lua, -1) != lua_tonumber(lua, -1))
        lua_pop(lua, 1); // no table has the key NaN
    else if (push_value())
        lua_rawset(lua, -3);
    else
        lua_pop(lua, 1);
}

} // namespace

e_savedata_result savedata_from_lua(lua_State* lua, c_script_savedata_table& root, mm_string& left_out)
{
    const auto collect = [&](bool repeats_tables)
    {
        c_savedata_collector collector(lua, repeats_tables);
        const e_savedata_result result = collector.collect(root);
        left_out = collector.left_out;
        return result;
    };
    // A few dozen tables that know each other have more paths between them than any file holds.
    const e_savedata_result result = collect(true);
    return result == e_savedata_result::too_large ? collect(false) : result;
}

void savedata_to_lua(lua_State* lua, const c_script_savedata_table& table)
{
    luaL_checkstack(lua, savedata_stack_slots, nullptr);
    lua_newtable(lua);
    for (const c_script_savedata_value& value : table.values)
        store(lua, value, [&] { return push_saved(lua, value.type, value.value); });
    for (const c_script_savedata_table& child : table.tables)
        store(lua, child,
              [&]
              {
                  savedata_to_lua(lua, child);
                  return true;
              });
}
