// What a script keeps in its table "g_savedata", as the tree that goes into its file.
//
// Integers up to 2^53 come back as floats. Only numbers, strings, booleans and tables are saved, and no tables as keys.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

#include <vector>

class mm_archive;
struct lua_State;

enum class e_script_savedata_type : int32_t
{
    number = 0,
    string = 2,
    boolean = 3,
    string_with_zeros = 4 // has "\\0" for a zero byte, which XML can't hold, and "\\\\" for a backslash
};

struct c_script_savedata_value
{
    void serialize(mm_archive& archive);

    e_script_savedata_type key_type = e_script_savedata_type::string;
    e_script_savedata_type type = e_script_savedata_type::number;
    mm_string name;
    mm_string value;
};

struct c_script_savedata_table
{
    void serialize(mm_archive& archive);

    std::vector<c_script_savedata_table> tables;
    std::vector<c_script_savedata_value> values;
    e_script_savedata_type key_type = e_script_savedata_type::string;
    mm_string name;
};

inline constexpr uint32_t max_savedata_depth = 256;   // a table costs two levels of XML, of which 1024 are read
inline constexpr size_t max_savedata_size = 64 << 20; // about the bytes of the file

enum class e_savedata_result
{
    whole,
    values_left_out, // functions, or entries that have a table or a function as their key
    tables_emptied,  // those that hold themselves or lie too deep; where it would be too large, all but the first use
    too_large        // the tree is of no use
};

// Both only within a protected call. The first reads the table on top of the stack, and names the key of one of the
// values that it leaves out. The second pushes the table.
e_savedata_result savedata_from_lua(lua_State* lua, c_script_savedata_table& root, mm_string& left_out);
void savedata_to_lua(lua_State* lua, const c_script_savedata_table& table);
