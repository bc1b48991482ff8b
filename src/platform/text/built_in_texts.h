// The English texts that are part of the program. They are written in texts.tsv, one a line: id, tab, text, with "\n"
// for a line break. "###" marks where an argument goes, "[$[action_jump]]" where the key of an input action is shown.
#pragma once

#include <array>
#include <cstdint>

constexpr uint32_t built_in_text_count = 2408;

// By text id; never null.
extern const std::array<const char*, built_in_text_count> built_in_texts;
