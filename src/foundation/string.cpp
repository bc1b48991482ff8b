#include "foundation/string.h"

#include <charconv>
#include <cmath>
#include <cstdio>

#include "foundation/containers/ring_queue.h"

mm_string::mm_string(const char* text) : mm_string(text ? std::string_view(text) : std::string_view(), 0) {}

void mm_string::set_capacity(uint32_t n)
{
    block = static_cast<char*>(mm_aligned_realloc(block, n));
    block_size = n;
}

void mm_string::reserve(uint32_t size)
{
    const uint32_t wanted = mm_string_capacity_for(size);
    if (wanted != block_size)
        set_capacity(wanted);
}

void mm_string::assign(const mm_string& other)
{
    if (this == &other)
        return;
    reserve(other.block_size);
    text_length = other.text_length;
    std::memcpy(block, other.c_str(), text_length + 1);
}

void mm_string::assign(std::string_view text)
{
    const uint32_t n = static_cast<uint32_t>(text.size());
    if (text.data() >= block && text.data() < block + block_size)
    {
        std::memmove(block, text.data(), n);
        set_length(n);
    }
    else
    {
        set_length(n);
        if (n)
            std::memcpy(block, text.data(), n);
    }
}

void mm_string::append(std::string_view rhs)
{
    const uint32_t old_length = text_length;
    const uint32_t n = static_cast<uint32_t>(rhs.size());
    const bool own = rhs.data() >= block && rhs.data() < block + block_size;
    const size_t offset = own ? static_cast<size_t>(rhs.data() - block) : 0;
    set_length(old_length + n);
    if (n)
        std::memcpy(block + old_length, own ? block + offset : rhs.data(), n);
}

mm_string mm_string::concat(std::string_view rhs) const
{
    return *this + rhs;
}

mm_string mm_string::substr(uint32_t start, int32_t count) const
{
    return view().substr(start, count < 0 ? std::string_view::npos : static_cast<size_t>(count));
}

mm_string mm_string::replace_all(std::string_view find, std::string_view replacement) const
{
    mm_string result;
    size_t position = 0;
    for (size_t found; (found = view().find(find, position)) != std::string_view::npos; position = found + find.size())
    {
        result.append(view().substr(position, found - position));
        result.append(replacement);
    }
    result.append(view().substr(position));
    return result;
}

mm_string mm_string::keep_chars(std::string_view allowed) const
{
    mm_string result;
    for (char c : *this)
    {
        if (allowed.find(c) != std::string_view::npos)
            result.append_char(c);
    }
    return result;
}

mm_string mm_string::remove_chars(std::string_view removed) const
{
    mm_string result;
    for (char c : *this)
    {
        if (removed.find(c) == std::string_view::npos)
            result.append_char(c);
    }
    return result;
}

mm_string mm_string::to_lower() const
{
    mm_string result = view();
    for (char& c : result)
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
    return result;
}

mm_string mm_string::to_upper() const
{
    mm_string result = view();
    for (char& c : result)
        c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    return result;
}

mm_string mm_string::trim_right() const
{
    return view().substr(0, view().find_last_not_of(' ') + 1);
}

void mm_string::append_utf8(uint32_t code_point)
{
    const auto continuation = [&](uint32_t shift)
    { append_char(static_cast<char>(0x80 | (code_point >> shift & 0x3F))); };
    if (code_point < 0x80)
    {
        append_char(static_cast<char>(code_point));
    }
    else if (code_point < 0x800)
    {
        append_char(static_cast<char>(0xC0 | code_point >> 6));
        continuation(0);
    }
    else if (code_point <= 0xFFFF)
    {
        append_char(static_cast<char>(0xE0 | code_point >> 12));
        continuation(6);
        continuation(0);
    }
    else if (code_point <= 0x1FFFFF)
    {
        append_char(static_cast<char>(0xF0 | code_point >> 18));
        continuation(12);
        continuation(6);
        continuation(0);
    }
}

void mm_string::insert_char(char c, uint32_t position)
{
    set_length(text_length + 1);
    std::memmove(block + position + 1, block + position, text_length - 1 - position);
    block[position] = c;
}

void mm_string::erase_char(uint32_t position)
{
    std::memmove(block + position, block + position + 1, text_length - 1 - position);
    set_length(text_length - 1);
}

// `out` may contain this string: the loop only reads its heap block, which doesn't move when `out` grows.
void mm_string::split(std::string_view delimiter, mm_ring_queue<mm_string>& out) const
{
    const std::string_view text = view();
    size_t position = 0;
    for (size_t found; (found = text.find(delimiter, position)) != std::string_view::npos;
         position = found + delimiter.size())
        out.push_back(text.substr(position, found - position));
    out.push_back(text.substr(position));
}

int32_t mm_string::find_last(std::string_view needle, uint32_t from_end) const
{
    const size_t found = view().substr(0, text_length - from_end).rfind(needle);
    return found == std::string_view::npos ? -1 : static_cast<int32_t>(found);
}

template <class number> static mm_string formatted(number value, const char* format)
{
    mm_string text;
    text.resize(31);
    const int length = std::snprintf(text.data(), 32, format, value);
    text.resize(length > 0 ? static_cast<uint32_t>(length) : 0);
    if (length > 31)
        std::snprintf(text.data(), text.length() + 1, format, value);
    return text;
}

mm_string mm_string::from_float(float value, const char* format)
{
    mm_string text = formatted(static_cast<double>(value), format);
    if (std::signbit(value) && value > -1 &&
        std::string_view(text).find_first_of("123456789") == std::string_view::npos)
        text = formatted(0.0, format); // no "-0.0"
    return text;
}

mm_string mm_string::from_int(int32_t value, const char* format)
{
    // std::to_chars is much faster than snprintf, which matters for the files of large vehicles.
    const std::string_view conversion = format;
    char digits[16] = {};
    if (conversion == "%d")
        return std::string_view(digits, std::to_chars(digits, std::end(digits), value).ptr);
    if (conversion == "%u")
        return std::string_view(digits, std::to_chars(digits, std::end(digits), static_cast<uint32_t>(value)).ptr);
    return formatted(value, format);
}

static constexpr uint32_t replacement_character = 0xFFFD;

// Removes and decodes the first UTF-8 sequence of `text`. If it is malformed, removes its longest valid prefix.
static uint32_t take_code_point(std::string_view& text)
{
    const auto byte = [&](size_t i) { return i < text.size() ? static_cast<uint8_t>(text[i]) : 0u; };
    const uint32_t first = byte(0);
    const uint32_t following = first < 0x80                    ? 0
                               : first >= 0xC2 && first < 0xE0 ? 1
                               : (first & 0xF0) == 0xE0        ? 2
                               : first >= 0xF0 && first < 0xF5 ? 3
                                                               : 4;
    if (following == 0 || following == 4)
    {
        text.remove_prefix(1);
        return following ? replacement_character : first;
    }
    // The first continuation byte is narrower where overlong forms, surrogates or values above U+10FFFF would begin.
    uint32_t lowest = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
    uint32_t highest = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
    uint32_t code_point = first & (0x3F >> following);
    for (uint32_t i = 1; i <= following; ++i)
    {
        if (byte(i) < lowest || byte(i) > highest)
        {
            text.remove_prefix(i);
            return replacement_character;
        }
        code_point = code_point << 6 | (byte(i) & 0x3F);
        lowest = 0x80;
        highest = 0xBF;
    }
    text.remove_prefix(following + 1);
    return code_point;
}

mm_wstring mm_string::to_wstring() const
{
    mm_wstring wide;
    for (std::string_view rest = c_str(); !rest.empty();)
    {
        const uint32_t code_point = take_code_point(rest);
        if (code_point > 0xFFFF)
        {
            wide += static_cast<char16_t>(0xD7C0 + (code_point >> 10));
            wide += static_cast<char16_t>(0xDC00 | (code_point & 0x3FF));
        }
        else
        {
            wide += static_cast<char16_t>(code_point);
        }
    }
    return wide;
}

void mm_string::assign_wstring(const mm_wstring& text)
{
    const auto is_surrogate = [](uint32_t unit, uint32_t kind) { return (unit & 0xFC00) == kind; };
    mm_string narrow;
    for (size_t i = 0; i < text.size() && text[i]; ++i)
    {
        uint32_t code_point = text[i];
        if (is_surrogate(code_point, 0xD800) && i + 1 < text.size() && is_surrogate(text[i + 1], 0xDC00))
            code_point = ((code_point - 0xD7C0) << 10) + (text[++i] & 0x3FF);
        else if ((code_point & 0xF800) == 0xD800)
            code_point = replacement_character;
        narrow.append_utf8(code_point);
    }
    *this = std::move(narrow);
}

bool mm_string::is_valid_utf8() const
{
    for (uint32_t i = 0; i < text_length;)
    {
        const uint8_t first = static_cast<uint8_t>(block[i++]);
        if (first < 0x80)
            continue;
        const uint32_t following = (first & 0xE0) == 0xC0   ? 1
                                   : (first & 0xF0) == 0xE0 ? 2
                                   : (first & 0xF8) == 0xF0 ? 3
                                                            : 0;
        if (following == 0 || following > text_length - i)
            return false;
        if (first == 0xED && (block[i] & 0x20))
            return false;
        for (const uint32_t end = i + following; i < end; ++i)
        {
            if ((block[i] & 0xC0) != 0x80)
                return false;
        }
    }
    return true;
}

void mm_string::remove_malformed_utf8()
{
    const std::string_view text = view();
    std::string valid;
    size_t copied = 0; // all before it is in `valid` or malformed
    for (std::string_view rest = text; !rest.empty();)
    {
        const size_t start = text.size() - rest.size();
        if (take_code_point(rest) != replacement_character)
            continue;
        const size_t end = text.size() - rest.size();
        if (text.substr(start, end - start) == "\uFFFD")
            continue;
        valid += text.substr(copied, start - copied);
        copied = end;
    }
    if (copied != 0)
        *this = valid += text.substr(copied);
}

uint32_t mm_utf8_iterator::get_code_point() const
{
    const auto byte = [&](uint32_t i)
    { return i < text->length() - index ? static_cast<uint8_t>((*text)[index + i]) : 0u; };
    const auto continuation = [&](uint32_t i) { return byte(i) & 0x3F; };
    const uint32_t first = index < text->length() ? byte(0) : 0;
    if (first < 0x80)
        return first;
    if (first >= 0xF0)
        return (first & 0x07) << 18 | continuation(1) << 12 | continuation(2) << 6 | continuation(3);
    if (first >= 0xE0)
        return (first & 0x0F) << 12 | continuation(1) << 6 | continuation(2);
    return (first & 0x1F) << 6 | continuation(1);
}

mm_buffer& mm_buffer::operator=(mm_buffer&& other) noexcept
{
    mm_buffer taken(std::move(other));
    swap(taken);
    return *this;
}

void mm_buffer::swap(mm_buffer& other) noexcept
{
    std::swap(data, other.data);
    std::swap(size, other.size);
}

void mm_buffer::free()
{
    mm_aligned_free(data);
    data = nullptr;
    size = 0;
}

void mm_buffer::assign(const void* bytes, uint32_t count)
{
    mm_buffer copy;
    if (count)
    {
        copy.data = static_cast<uint8_t*>(mm_aligned_alloc(count));
        copy.size = count;
        std::memcpy(copy.data, bytes, count);
    }
    swap(copy);
}

void mm_buffer::resize(uint32_t count)
{
    if (count == 0)
    {
        free();
        return;
    }
    data = static_cast<uint8_t*>(mm_aligned_realloc(data, count));
    if (count > size)
        std::memset(data + size, 0, count - size);
    size = count;
}
