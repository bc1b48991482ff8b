#include "ui/widgets/text/rich_text_layout.h"

float mm_rich_text_layout::get_line_height() const
{
    return to_units(font ? font->line_height : mm_bitmap_font::default_line_height);
}

float mm_rich_text_layout::get_start_x(float line_width) const
{
    const uint32_t column = static_cast<uint32_t>(alignment) % 3;
    return column == 0 ? -box.x / 2 : column == 1 ? -line_width / 2 : box.x / 2 - line_width;
}

float mm_rich_text_layout::get_top_y() const
{
    const uint32_t row = static_cast<uint32_t>(alignment) / 3;
    return row == 0 ? box.y / 2 : row == 1 ? total_height / 2 : total_height - box.y / 2;
}

// Line feeds and tabs have a substitute, and other characters that the font lacks have none.
const mm_font_glyph* mm_rich_text_layout::find_glyph(uint32_t code) const
{
    const mm_font_glyph* const glyph = font->find_glyph(code);
    return glyph || (code != '\n' && code != '\t') ? glyph : code == '\n' ? &newline_glyph : &tab_glyph;
}

void mm_rich_text_layout::map_characters(const mm_string& text)
{
    characters.clear();
    if (!font)
        return;
    uint32_t style = 0, previous = 0, source_index = 0;
    std::optional<mm_string> tag;
    for (uint32_t byte = 0; byte < text.length(); byte += get_utf8_length(text[byte]), ++source_index)
    {
        const uint32_t code = mm_utf8_iterator{&text, byte}.get_code_point();
        if (markup && !tag && code == '<')
        {
            tag.emplace();
            continue;
        }
        if (tag && code != '>' && code != '<')
        {
            tag->append_utf8(code);
            continue;
        }
        if (tag)
        {
            const long number = std::strtol(tag->c_str(), nullptr, 10);
            tag.reset();
            previous = 0;
            if (code == '>')
            {
                style = number >= 0 && number < long{style_count} ? static_cast<uint32_t>(number) : 0;
                continue;
            }
        }

        const mm_font_glyph* const glyph = find_glyph(code);
        if (!glyph)
            continue;
        characters.push_back({glyph, code, font->find_kerning(previous, code), style, source_index});
        previous = code;
    }
}

void mm_rich_text_layout::break_lines()
{
    lines = break_into_lines(characters, 0);
    update_size();
}

// `first` is the index of the range's first character. A line feed at the end begins another line.
std::vector<mm_rich_text_layout::line> mm_rich_text_layout::break_into_lines(std::span<const character> range,
                                                                             uint32_t first) const
{
    std::vector<line> broken = {{.first = first}};
    uint32_t word_length = 0;
    for (uint32_t i = 0; i < range.size(); ++i)
    {
        line& current = broken.back();
        ++current.count;
        const bool is_line_feed = range[i].code == '\n';
        if (!is_line_feed)
        {
            word_length = range[i].code == ' ' ? 0 : word_length + 1;
            current.width += to_units(range[i].glyph->x_advance);
            if (current.width <= box.x || current.count < 2)
                continue;
            // Move the last word to the next line, or just the overflow if the word fills the line.
            const uint32_t kept = word_length < current.count ? current.count - word_length : current.count;
            for (; current.count > 1 && (current.count > kept || current.width > box.x); --current.count, --i)
                current.width -= to_units(range[i].glyph->x_advance);
        }
        broken.push_back({.first = first + i + 1, .is_wrapped = !is_line_feed});
        word_length = 0;
    }
    return broken;
}

void mm_rich_text_layout::update_size()
{
    max_line_width = std::ranges::max(lines, {}, &line::width).width;
    total_height = static_cast<float>(lines.size() - 1) * get_line_pitch() + get_line_height();
}

// Replaces a range of the vector, and moves what follows only once.
template <class T> static void splice(std::vector<T>& target, size_t first, size_t end, const std::vector<T>& fresh)
{
    const size_t kept = std::min(end - first, fresh.size());
    std::copy_n(fresh.begin(), kept, target.begin() + first);
    target.erase(target.begin() + first + kept, target.begin() + end);
    target.insert(target.begin() + first + kept, fresh.begin() + kept, fresh.end());
}

void mm_rich_text_layout::replace_text(std::string_view text, uint32_t byte, uint32_t inserted, uint32_t first,
                                       uint32_t removed, bool is_lua)
{
    if (!font || lines.empty())
        return;
    uint32_t first_row = find_row(first), end_row = find_row(first + removed) + 1;
    while (lines[first_row].is_wrapped)
        --first_row;
    while (end_row < lines.size() && lines[end_row].is_wrapped)
        ++end_row;
    const bool is_last = end_row == lines.size();
    const uint32_t first_character = lines[first_row].first,
                   end_character = is_last ? static_cast<uint32_t>(characters.size()) : lines[end_row].first;

    const size_t begin = byte == 0 ? 0 : text.rfind('\n', byte - 1) + 1;
    const size_t line_feed = text.find('\n', byte + inserted);
    const std::string_view paragraphs = text.substr(begin, line_feed == text.npos ? text.npos : line_feed + 1 - begin);
    std::vector<character> fresh;
    uint32_t source_index = first_character == 0 ? 0 : characters[first_character - 1].source_index + 1;
    uint32_t previous = first_character == 0 ? 0 : '\n';
    const mm_string copy(paragraphs);
    for (uint32_t i = 0; i < copy.length(); i += get_utf8_length(copy[i]), ++source_index)
    {
        const uint32_t code = mm_utf8_iterator{&copy, i}.get_code_point();
        if (const mm_font_glyph* const glyph = find_glyph(code))
        {
            fresh.push_back({glyph, code, font->find_kerning(previous, code), 0, source_index});
            previous = code;
        }
    }
    std::vector<line> fresh_lines = break_into_lines(fresh, first_character);
    if (!is_last)
        fresh_lines.pop_back(); // It begins the next paragraph, which is there.
    fresh_lines[0].begins_in_comment = lines[first_row].begins_in_comment;

    splice(characters, first_character, end_character, fresh);
    splice(lines, first_row, end_row, fresh_lines);
    const auto changed_end = first_row + static_cast<uint32_t>(fresh_lines.size());
    const uint32_t next_character = first_character + static_cast<uint32_t>(fresh.size());
    for (size_t row = changed_end; row < lines.size(); ++row)
        lines[row].first += next_character - end_character;
    uint32_t moved = 0 - removed;
    for (uint32_t i = byte; i < byte + inserted; i += get_utf8_length(text[i]))
        ++moved;
    for (character& next : std::span(characters).subspan(next_character))
        next.source_index += moved;
    update_size();
    if (is_lua)
        color_lua(first_row, changed_end);
}

std::vector<mm_geometry_data<mm_vf_pos_uv_clr>> mm_rich_text_layout::build_quads(uint32_t first_row,
                                                                                 uint32_t end_row) const
{
    constexpr float slant = 0.3f;
    std::vector<mm_geometry_data<mm_vf_pos_uv_clr>> chunks;
    end_row = std::min(end_row, static_cast<uint32_t>(lines.size()));
    if (first_row >= end_row)
        return chunks;
    const uint32_t first_glyph = lines[first_row].first,
                   end_glyph = lines[end_row - 1].first + lines[end_row - 1].count;
    for (uint32_t row = first_row; row < end_row; ++row)
    {
        const float line_top = get_top_y() - get_line_pitch() * static_cast<float>(row);
        float pen = get_start_x(lines[row].width);
        for (uint32_t i = lines[row].first; i < lines[row].first + lines[row].count; ++i)
        {
            const uint32_t quad = (i - first_glyph) % max_chunk_glyphs;
            if (quad == 0)
            {
                const uint32_t count = std::min(end_glyph - i, max_chunk_glyphs);
                chunks.emplace_back(4 * count, 6 * count).fill_quad_indices(count);
            }
            const mm_font_glyph& glyph = *characters[i].glyph;
            const mm_text_geometry::style& style = styles[characters[i].style];
            pen += to_units(characters[i].kerning);
            const float left = pen + to_units(glyph.x_offset), top = line_top - to_units(glyph.y_offset);
            chunks.back().set_quad_positions(quad, left, left + to_units(glyph.width), top - to_units(glyph.height),
                                             top);
            chunks.back().set_quad_uv(quad, glyph.u_left, glyph.u_right, glyph.v_bottom, glyph.v_top);
            for (mm_vf_pos_uv_clr& vertex : chunks.back().get_vertex_span().subspan(4 * quad, 4))
            {
                vertex.color = style.color;
                if (style.is_italic)
                    vertex.position.x += slant * (vertex.position.y - line_top);
            }
            pen += to_units(glyph.x_advance);
        }
    }
    return chunks;
}

// ---- Caret queries ----

uint32_t mm_rich_text_layout::line_at_y(float y) const
{
    const float row = (get_top_y() - y) / get_line_pitch();
    return row > 0 ? static_cast<uint32_t>(std::min(row, 1e9f)) : 0;
}

float mm_rich_text_layout::line_centre_y(uint32_t line_index) const
{
    return get_top_y() - (static_cast<float>(line_index) + 0.5f) * get_line_pitch();
}

uint32_t mm_rich_text_layout::index_at_point(mm_vec2 point) const
{
    if (lines.empty() || characters.empty())
        return 0;
    const line& hit = lines[std::min<size_t>(line_at_y(point.y), lines.size() - 1)];
    // Only the last line has a caret position after its last character.
    const uint32_t last = hit.first + hit.count - (&hit == &lines.back() ? 0 : 1);
    uint32_t index = hit.first;
    for (float pen = get_start_x(hit.width); index < last; ++index)
    {
        const character& next = characters[index];
        pen += to_units(next.kerning);
        if (point.x <= pen + to_units(next.glyph->x_offset) + to_units(next.glyph->x_advance) / 2)
            break;
        pen += to_units(next.glyph->x_advance);
    }
    return index < characters.size() ? characters[index].source_index : characters.back().source_index + 1;
}

float mm_rich_text_layout::x_in_line(uint32_t source_index, const line& within) const
{
    float x = get_start_x(within.width);
    for (const character& next : std::span(characters).subspan(within.first, within.count))
    {
        x += to_units(next.kerning);
        if (next.source_index >= source_index)
            break;
        x += to_units(next.glyph->x_advance);
    }
    return x;
}

// Returns the last line whose predecessor ends before the character.
uint32_t mm_rich_text_layout::find_row(uint32_t source_index) const
{
    const auto has_begun = [&](const line& next) { return characters[next.first - 1].source_index < source_index; };
    return static_cast<uint32_t>(std::partition_point(lines.begin() + 1, lines.end(), has_begun) - lines.begin()) - 1;
}

mm_vec2 mm_rich_text_layout::caret_position(uint32_t source_index) const
{
    if (lines.empty())
        return {get_start_x(0), 0};
    const uint32_t row = find_row(source_index);
    return {x_in_line(source_index, lines[row]), line_centre_y(row)};
}
