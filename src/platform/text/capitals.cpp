#include "platform/text/capitals.h"

#include "foundation/string.h"

// Returns the code point itself if it isn't a small letter of the interface's fonts.
static uint32_t get_capital(uint32_t code_point)
{
    struct letter_range
    {
        uint32_t first, last, stride, distance;
    };
    // ASCII, Latin-1, Latin Extended and Cyrillic. The dotless i has the capital of i.
    static constexpr letter_range small_letters[] = {
        {'a', 'z', 1, 32},      {0xE0, 0xF6, 1, 32},  {0xF8, 0xFE, 1, 32},   {0x101, 0x12F, 2, 1},
        {0x131, 0x131, 1, 232}, {0x133, 0x137, 2, 1}, {0x13A, 0x148, 2, 1},  {0x14B, 0x177, 2, 1},
        {0x17A, 0x17E, 2, 1},   {0x219, 0x21B, 2, 1}, {0x430, 0x44F, 1, 32}, {0x451, 0x45F, 1, 80},
        {0x491, 0x491, 1, 1}};
    for (const letter_range& range : small_letters)
    {
        if (code_point >= range.first && code_point <= range.last && (code_point - range.first) % range.stride == 0)
            return code_point - range.distance;
    }
    return code_point;
}

mm_string to_capitals(const mm_string& text)
{
    mm_string result;
    for (uint32_t i = 0; i < text.length(); ++i)
    {
        const bool is_pair = (text[i] & 0xE0) == 0xC0 && i + 1 < text.length() && (text[i + 1] & 0xC0) == 0x80;
        const uint32_t letter = is_pair || (text[i] & 0x80) == 0 ? mm_utf8_iterator{&text, i}.get_code_point() : 0;
        if (const uint32_t capital = get_capital(letter); capital != letter)
        {
            result.append_utf8(capital);
            i += is_pair;
        }
        else // Also a byte of a longer or malformed sequence.
            result.append_char(text[i]);
    }
    return result;
}
