// The texts that players read: the built-in English ones by id, and those of the component definitions by key.
//
// There is one table. fill_localization_table must be done before another thread starts; afterwards all only read.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

#include <vector>

class mm_file_system;
enum class e_text : uint32_t; // text_ids.h

struct mm_localization_entry
{
    const char* built_in_text = nullptr; // null until the table is filled
    mm_string translation;               // shown instead when it isn't empty
};

struct mm_localization_keyed_text
{
    mm_string key;
    mm_string text;
    mm_string translation; // shown instead when it isn't empty
};

class mm_localization_table
{
public:
    mm_localization_table();

    void set_text(uint32_t id, const char* text); // keeps the pointer: for constants of the program
    void add_text_translation(const mm_string& key, const mm_string& text);

    std::vector<mm_localization_entry> entries;            // by text id
    mm_ring_queue<mm_localization_keyed_text> keyed_texts; // the first entry for a key wins
};

mm_localization_table& get_localization_table();

void fill_localization_table(mm_file_system& file_system);
// Replaces the keyed texts by those of the files in "rom/data/definitions/".
void load_definition_texts(mm_file_system& file_system);

// Empty for an unknown id. The arguments take the places of the first and the second "###".
mm_string get_localized_text(e_text id);
mm_string get_localized_text_arg(e_text id, const mm_string& argument);
mm_string get_localized_text_args(e_text id, const mm_string& argument_1, const mm_string& argument_2);

// Returns the key itself when there is no text for it.
mm_string translate_text(const mm_string& key);
