// The English texts that are part of the program. They are written in texts.tsv, one a line: id, tab, text, with "\n"
// for a line break. "###" marks where an argument goes, "[$[action_jump]]" where the key of an input action is shown.
#pragma once

#include <span>

// By text id; never null.
extern const std::span<const char* const> built_in_texts;
