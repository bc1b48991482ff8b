#include "platform/text/built_in_texts.h"

#include <array>
#include <cstdint>

struct text_row
{
    uint32_t id;
    const char* text;
};

static constexpr text_row text_rows[] = {
#include "platform/texts.inc"
};

static constexpr auto texts_by_id = []() consteval
{
    std::array<const char*, std::size(text_rows)> texts{};
    uint32_t next_id = 0;
    for (const text_row& row : text_rows)
    {
        if (row.id != next_id++)
            throw "texts.tsv must hold every id once, in ascending order";
        texts[row.id] = row.text;
    }
    return texts;
}
();

constinit const std::span<const char* const> built_in_texts = texts_by_id;
