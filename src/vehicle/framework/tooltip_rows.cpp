#include "vehicle/framework/tooltip_rows.h"

#include <cstdlib>

#include "foundation/containers/ring_queue.h"

namespace
{
constexpr const char* row_mark = "###0";
constexpr const char* part_mark = "###1";
constexpr uint32_t longest_label = 16; // characters
constexpr uint32_t shortened_label = 13;
constexpr size_t widest_number = 9;

mm_string without_key_hint(std::string_view label)
{
    const size_t marker = label.find("$[");
    if (marker == std::string_view::npos || marker == 0)
        return label;
    // Also remove the space before the marker.
    mm_string clean = label.substr(0, marker - 1);
    const size_t end = label.rfind(']');
    if (end != std::string_view::npos)
        clean += label.substr(end + 1);
    return clean;
}

// Returns the first `count` UTF-8 characters.
std::string_view first_characters(std::string_view text, uint32_t count)
{
    for (size_t i = 0; i < text.size(); ++i)
    {
        const bool begins_character = (text[i] & 0xC0) != 0x80;
        if (begins_character && count-- == 0)
            return text.substr(0, i);
    }
    return text;
}

mm_string shorten(const mm_string& label)
{
    if (label == first_characters(label, longest_label))
        return label;
    return mm_string(first_characters(label, shortened_label)) + "..";
}

// Drops the decimals that would wrap into a second line.
std::string_view shorten_number(std::string_view value)
{
    const size_t point = value.find('.');
    const bool is_number = point != value.npos && value.find_first_not_of("-.0123456789") == value.npos;
    if (!is_number || value.size() <= widest_number)
        return value;
    return value.substr(0, point + 1 < widest_number ? widest_number : point);
}

void parse_row(const mm_string& text, std::vector<c_tooltip_row>& rows)
{
    mm_ring_queue<mm_string> parts;
    text.split(part_mark, parts);
    if (parts.size() == 1)
        return rows.push_back({text});
    char* end = nullptr;
    const long type = parts.size() > 2 ? std::strtol(parts[2].c_str(), &end, 10) : 0;
    rows.push_back({shorten(parts[0]), true, shorten_number(parts[1].view()), static_cast<e_logic_node_type>(type)});
    if (end && *end == '\n')
        rows.push_back({mm_string(end + 1)}); // the component's faults follow its last node
}
} // namespace

mm_string format_logic_node_tooltip_line(e_logic_node_type type, const mm_string& label, const mm_string& value)
{
    return row_mark + without_key_hint(label) + part_mark + value + part_mark +
           mm_string::from_int(static_cast<int32_t>(type), "%u");
}

std::vector<c_tooltip_row> parse_tooltip_rows(const mm_string& text)
{
    mm_ring_queue<mm_string> lines;
    text.split(row_mark, lines);
    std::vector<c_tooltip_row> rows;
    for (const mm_string& line : lines)
        parse_row(line, rows);
    return rows;
}
