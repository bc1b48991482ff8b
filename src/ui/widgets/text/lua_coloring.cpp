// mm_rich_text_layout::color_lua: a scanner that assigns a style to each Lua token.
#include "ui/widgets/text/rich_text_layout.h"

namespace
{
enum e_lua_style : uint32_t
{
    lua_plain,
    lua_operator,
    lua_bracket,
    lua_number,
    lua_string,
    lua_keyword,
    lua_interface_word,
    lua_call,
    lua_comment
};

struct lua_token
{
    size_t length;
    e_lua_style style;
};

constexpr std::string_view lua_word_characters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789";
constexpr std::string_view lua_number_characters = "0123456789.";
constexpr std::string_view lua_operator_characters = "#%*+-/<=>^~";
constexpr std::string_view lua_keywords[] = {"and", "break",    "do",     "else", "elseif", "end",   "false",
                                             "for", "function", "if",     "in",   "local",  "nil",   "not",
                                             "or",  "repeat",   "return", "then", "true",   "until", "while"};
constexpr std::string_view lua_interface_words[] = {"math", "table", "screen", "input", "output"};

// Returns the length up to and including `end`, or the whole length.
size_t length_through(std::string_view text, std::string_view end, size_t from)
{
    const size_t found = text.find(end, from);
    return found == text.npos ? text.size() : found + end.size();
}

// A string ends with its quote or its line.
size_t get_string_length(std::string_view text)
{
    for (size_t i = 1; i < text.size(); ++i)
    {
        if (text[i] == text[0] || text[i] == '\n')
            return i + 1;
        if (text[i] == '\\' && !text.substr(i + 1).starts_with('\n'))
            ++i;
    }
    return text.size();
}

lua_token scan_lua_token(std::string_view text)
{
    const auto run_of = [&](std::string_view allowed) { return text.substr(0, text.find_first_not_of(allowed)); };
    if (text.starts_with("--"))
        return {length_through(text, "\n", 2), lua_comment};
    if (text[0] == '"' || text[0] == '\'')
        return {get_string_length(text), lua_string};
    if (const std::string_view number = run_of(lua_number_characters); !number.empty())
    {
        if (number == "." || number == "..")
            return {number.size(), lua_operator};
        return {number.size(), std::ranges::count(number, '.') > 1 ? lua_plain : lua_number};
    }
    if (const std::string_view word = run_of(lua_word_characters); !word.empty())
    {
        if (text.substr(word.size()).starts_with('('))
            return {word.size(), lua_call};
        if (std::ranges::count(lua_keywords, word) != 0)
            return {word.size(), lua_keyword};
        return {word.size(), std::ranges::count(lua_interface_words, word) != 0 ? lua_interface_word : lua_plain};
    }
    if (lua_operator_characters.find(text[0]) != text.npos)
        return {1, lua_operator};
    return {1, std::string_view("()[]{},").find(text[0]) != text.npos ? lua_bracket : lua_plain};
}
} // namespace

// Only block comments extend beyond a paragraph. Returns whether the next one begins in a comment.
static bool color_lua_paragraph(std::span<mm_rich_text_layout::character> characters, bool is_in_comment)
{
    std::string text; // One byte for each character.
    for (const mm_rich_text_layout::character& next : characters)
        text += next.code < 128 ? static_cast<char>(next.code) : '?';
    for (size_t start = 0; start < text.size();)
    {
        const std::string_view rest = std::string_view(text).substr(start);
        const bool is_block = is_in_comment || rest.starts_with("--[[");
        const size_t inside = is_in_comment ? 0 : 4;
        const lua_token token =
            is_block ? lua_token{length_through(rest, "]]", inside), lua_comment} : scan_lua_token(rest);
        is_in_comment = is_block && rest.find("]]", inside) == rest.npos;
        for (const size_t end = start + token.length; start < end; ++start)
            characters[start].style = token.style;
    }
    return is_in_comment;
}

void mm_rich_text_layout::color_lua(uint32_t first_row, uint32_t changed_end)
{
    bool is_in_comment = first_row != 0 && lines[first_row].begins_in_comment;
    for (uint32_t row = first_row, next; row < lines.size(); row = next)
    {
        if (row >= changed_end && lines[row].begins_in_comment == is_in_comment)
            return;
        for (next = row + 1; next < lines.size() && lines[next].is_wrapped;)
            ++next;
        lines[row].begins_in_comment = is_in_comment;
        const size_t end = next < lines.size() ? lines[next].first : characters.size();
        is_in_comment =
            color_lua_paragraph(std::span(characters).subspan(lines[row].first, end - lines[row].first), is_in_comment);
    }
}
