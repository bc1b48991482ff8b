#include "network/player_text.h"

#include <algorithm>
#include <span>
#include <utility>

namespace
{

constexpr size_t max_name_length = 64; // bytes

struct character_range
{
    std::string_view first, last; // in UTF-8, of the same length
};

constexpr character_range control_characters[] = {
    {{"\0", 1}, "\x1F"},
    {"\x7F", "\x7F"},
    {"\xC2\x80", "\xC2\x9F"},
    {"\xE2\x80\xA8", "\xE2\x80\xAE"}, // U+2028 to U+202E: line separators and directions
    {"\xE2\x81\xA6", "\xE2\x81\xA9"}, // U+2066 to U+2069: directions
};
constexpr character_range invisible_characters[] = {
    {"\xC2\xAD", "\xC2\xAD"},         // soft hyphen
    {"\xE2\x80\x8B", "\xE2\x80\x8F"}, // U+200B to U+200F: characters of no width
    {"\xE2\x81\xA0", "\xE2\x81\xA5"}, // U+2060 to U+2065: the same
    {"\xEF\xBB\xBF", "\xEF\xBB\xBF"}, // byte order mark
};
constexpr character_range spaces[] = {
    {"\xC2\xA0", "\xC2\xA0"},         {"\xE2\x80\x80", "\xE2\x80\x8A"}, {"\xE2\x80\xAF", "\xE2\x80\xAF"},
    {"\xE2\x81\x9F", "\xE2\x81\x9F"}, {"\xE3\x80\x80", "\xE3\x80\x80"},
};

constexpr character_range double_quotes[] = {
    {"\"", "\""},
    {"\xE2\x80\x9C", "\xE2\x80\x9F"}, // U+201C to U+201F
    {"\xE2\x80\xB3", "\xE2\x80\xB3"}, // double prime
    {"\xEF\xBC\x82", "\xEF\xBC\x82"}, // of full width
};

// Replaces each character of the ranges, also one that only the removal of another one between its bytes completes.
std::string replace(std::string_view text, std::span<const character_range> ranges, std::string_view replacement)
{
    std::string result;
    for (const char byte : text)
    {
        result += byte;
        const auto ends_result = [&](const character_range& searched)
        {
            const size_t length = searched.first.size();
            const std::string_view end =
                std::string_view(result).substr(result.size() - std::min(result.size(), length));
            return end.size() == length && end >= searched.first && end <= searched.last;
        };
        const auto range = std::ranges::find_if(ranges, ends_result);
        if (range != ranges.end())
            result.replace(result.size() - range->first.size(), std::string::npos, replacement);
    }
    return result;
}

std::string_view trim(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Doesn't cut a character in two.
std::string_view truncate(std::string_view text, size_t length)
{
    length = std::min(text.size(), length);
    while (length > 0 && length < text.size() && (text[length] & 0xC0) == 0x80)
        --length;
    return text.substr(0, length);
}

// What the interface fonts have beside Latin-1, two bytes each. They draw all other characters as nothing.
constexpr std::string_view other_letters =
    "ĀāĄąĆćČčĎďĐđĒēĖėĘęĚěĞğĢģĪīĮįİıĶķĹĺĻļĽľŁłŃńŅņŇňŐőŒœŔŕŘřŚśŞşŠšȘșŤťȚțŪūŮůŰűŲųŹźŻżŽž"
    "АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя"
    "ЁЄІЇЎҐёєіїўґ";
// Letters that look the same, mostly of both alphabets.
constexpr std::pair<std::string_view, std::string_view> look_alikes[] = {
    {"Аа", "a"}, {"В", "b"},  {"Сс", "c"}, {"Ее", "e"}, {"Н", "h"}, {"Ііıİ", "i"}, {"Кк", "k"}, {"М", "m"},  {"п", "n"},
    {"Оо", "o"}, {"Рр", "p"}, {"г", "r"},  {"Т", "t"},  {"µ", "u"}, {"Хх", "x"},   {"Уу", "y"}, {"Зз", "3"}, {"¦", "|"},
    {"Ё", "Ë"},  {"ё", "ë"},  {"Ї", "Ï"},  {"ї", "ï"},  {"Đ", "Ð"}, {"Ș", "Ş"},    {"ș", "ş"}};

// Returns the length of the style tag that the text begins with, such as "<3>", or 0.
size_t get_tag_length(std::string_view text)
{
    const size_t end = text.starts_with('<') ? text.find_first_not_of("0123456789", 1) : text.npos;
    return end != text.npos && text[end] == '>' ? end + 1 : 0;
}

// Returns what players see of a name, in lower case and with Latin letters for all that look like them. Some lines of
// the interface show no style tags.
std::string get_shown_text(std::string_view text)
{
    std::string shown;
    for (size_t i = 0; i < text.size(); ++i)
    {
        const char c = text[i];
        if (const size_t tag_length = get_tag_length(text.substr(i)))
        {
            i += tag_length - 1;
            continue;
        }
        if (c >= 'A' && c <= 'Z')
            shown += static_cast<char>(c + ('a' - 'A'));
        else if ((c > ' ' && c < '\x7F') || (c == ' ' && !shown.ends_with(' ')))
            shown += c;
        else if (c >= '\xC2' && c <= '\xDF' && i + 1 < text.size())
        {
            const std::string_view letter = text.substr(i++, 2);
            const auto known = std::ranges::find_if(look_alikes, [&](const auto& same)
                                                    { return same.first.find(letter) != same.first.npos; });
            if (known != std::end(look_alikes))
                shown += known->second;
            else if (c <= '\xC3' || other_letters.find(letter) != other_letters.npos)
                shown += letter;
        }
    }
    return std::string(trim(shown));
}

// Returns the same text for names that a reader could confuse: the interface font draws a capital I like a small L, for
// example.
std::string get_rough_look(std::string_view name)
{
    constexpr std::pair<std::string_view, std::string_view> similar[] = {{"i", "l"}, {"1", "l"},  {"|", "l"},
                                                                         {"0", "o"}, {"rn", "m"}, {"vv", "w"}};
    std::string look = get_shown_text(name);
    for (const auto& [text, replacement] : similar)
        for (size_t at = look.find(text); at != look.npos; at = look.find(text, at))
            look.replace(at, text.size(), replacement);
    return look;
}

constexpr std::string_view brackets = "[](){}<>|";

// Returns whether a name could be taken for that of the server or an addon, which are in square brackets.
bool looks_official(std::string_view name)
{
    std::string shown = get_shown_text(name);
    std::erase(shown, ' ');
    const auto is_bracket = [&](size_t at) { return at < shown.size() && brackets.find(shown[at]) != brackets.npos; };
    if (is_bracket(0) && is_bracket(shown.size() - 1))
        return true;
    constexpr std::string_view server = "server";
    for (size_t at = shown.find(server); at != shown.npos; at = shown.find(server, at + 1))
        if (is_bracket(at - 1) || is_bracket(at + server.size()))
            return true;
    return false;
}

// Returns whether a text has a chat command. The server's lines to administrators quote names, and would seem to ask
// them to type it.
bool has_command(std::string_view name)
{
    const std::string shown = get_shown_text(name);
    const auto begins_command = [](char a, char b) { return a == '?' && b >= 'a' && b <= 'z'; };
    return std::ranges::adjacent_find(shown, begins_command) != shown.end();
}

// Returns whether a name has what looks like an account's id in the log, which shows names beside the real ones. An
// operator could ban somebody else.
bool has_account(std::string_view name)
{
    constexpr size_t max_digits = 9;
    constexpr std::string_view word = "account", digits = "0123456789";
    const std::string shown = get_shown_text(name);
    for (size_t at = shown.find(word); at != shown.npos; at = shown.find(word, at + 1))
    {
        const size_t next = shown.find_first_not_of(" .,:;#=-_/()\"'", at + word.size());
        if (next != shown.npos && digits.find(shown[next]) != digits.npos)
            return true;
    }
    for (size_t at = shown.find_first_of(digits); at != shown.npos; at = shown.find_first_of(digits, at))
    {
        const size_t end = std::min(shown.find_first_not_of(digits, at), shown.size());
        if (end - at > max_digits)
            return true;
        at = end;
    }
    return false;
}

void remove_commands_and_accounts(std::string& text)
{
    if (has_command(text))
        std::erase(text, '?');
    if (has_account(text))
        std::erase_if(text, [](char c) { return c >= '0' && c <= '9'; });
}

// The chat would wrap a text with many spaces, and its end would look like another sender.
void join_spaces(std::string& text)
{
    const auto repeated = std::ranges::unique(text, [](char a, char b) { return a == ' ' && b == ' '; });
    text.erase(repeated.begin(), repeated.end());
}

// Returns the text without characters that nobody sees, and with plain spaces.
std::string remove_invisible(std::string_view text)
{
    return replace(replace(replace(text, control_characters, ""), invisible_characters, ""), spaces, " ");
}

} // namespace

mm_string clean_chat_line(std::string_view text, size_t max_length)
{
    std::string line(truncate(text, max_length));
    std::ranges::replace_if(
        line, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
    return replace(line, control_characters, "");
}

mm_string clean_vehicle_name(std::string_view name, size_t max_length)
{
    return truncate(replace(truncate(name, 2 * max_length), control_characters, ""), max_length);
}

mm_string quote_player_text(std::string_view text)
{
    std::string clean = replace(remove_invisible(text), double_quotes, "'");
    remove_commands_and_accounts(clean);
    join_spaces(clean);
    const std::string_view bare = trim(clean);
    return bare.empty() ? mm_string() : "\"" + mm_string(bare) + "\"";
}

mm_string clean_player_name(std::string_view name, const mm_ring_queue<mm_string>& taken_names)
{
    std::string clean = remove_invisible(name);
    // What one step removes can be all that kept another one from finding something.
    for (size_t length = 0; length != clean.size();)
    {
        length = clean.size();
        if (looks_official(clean))
            std::erase_if(clean, [](char c) { return brackets.find(c) != brackets.npos; });
        remove_commands_and_accounts(clean);
    }
    join_spaces(clean);
    if (get_shown_text(clean).empty())
        clean.insert(0, "Player ");
    const std::string_view bare = trim(truncate(trim(clean), max_name_length));

    const auto is_taken = [&](std::string_view wanted)
    {
        return std::ranges::any_of(taken_names, [&, look = get_rough_look(wanted)](const mm_string& taken)
                                   { return get_rough_look(taken.view()) == look; });
    };
    std::string unique(bare);
    for (uint32_t number = 2; is_taken(unique); ++number)
    {
        const std::string suffix = " (" + std::to_string(number) + ")";
        unique = std::string(truncate(bare, max_name_length - suffix.size())) + suffix;
    }
    return unique;
}
