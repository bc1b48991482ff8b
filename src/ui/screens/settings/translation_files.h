// The player's translations: "languages/NAME.tsv" in the user data folder, with a line "id<tab>text" for each text.
// A line break within a text is written as "\n".
#pragma once

#include <vector>

#include "foundation/string.h"

class mm_file_system;

struct c_translation
{
    bool is_complete() const;

    mm_string name;
    std::vector<mm_string> texts; // By text id; empty where the file has none.
};

std::vector<c_translation> load_translations(mm_file_system& files);
// Writes the English texts as a starting point. Fails if the file exists or can't be written.
[[nodiscard]] bool create_translation(mm_file_system& files, const mm_string& name);
// Missing texts become English. No other thread may be reading texts, so only the main menu offers this.
void apply_translation(const c_translation& translation);
