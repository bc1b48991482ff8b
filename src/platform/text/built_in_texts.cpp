#include "platform/text/built_in_texts.h"

struct text_row
{
    uint32_t id;
    const char* text;
};

static constexpr text_row text_rows[] = {
#include "platform/texts.inc"
};

static consteval std::array<const char*, built_in_text_count> index_texts()
{
    std::array<const char*, built_in_text_count> texts{};
    uint32_t next_id = 0;
    for (const text_row& row : text_rows)
    {
        if (row.id != next_id++)
            throw "texts.tsv must hold every id once, in ascending order";
        texts[row.id] = row.text;
    }
    if (next_id != built_in_text_count)
        throw "texts.tsv lacks the last texts";
    return texts;
}

constexpr std::array<const char*, built_in_text_count> built_in_texts = index_texts();
