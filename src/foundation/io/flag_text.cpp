#include "foundation/io/flag_text.h"

#include <algorithm>
#include <string>

std::optional<bool> parse_flag(std::string_view text)
{
    constexpr const char* spaces = " \t\r\n";
    text = text.substr(0, text.find_last_not_of(spaces) + 1);
    std::string word(text.substr(std::min(text.find_first_not_of(spaces), text.size())));
    std::ranges::transform(word, word.begin(),
                           [](char letter)
                           { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter; });
    if (word == "true" || word == "yes" || word == "on" || word == "1")
        return true;
    if (word == "false" || word == "no" || word == "off" || word == "0")
        return false;
    return std::nullopt;
}
