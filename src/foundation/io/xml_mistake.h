// Explains to an operator or an author why a text isn't XML.
#pragma once

#include <string>
#include <string_view>

class mm_string;

// Returns "line 12: expected >", for example, or an empty string if the text can be parsed.
std::string find_xml_mistake(const mm_string& text);

// Returns the line, from 1, of a position in the text.
size_t get_line_number(std::string_view text, size_t position);
