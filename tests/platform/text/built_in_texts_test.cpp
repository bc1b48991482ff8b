#include "platform/text/built_in_texts.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

static uint32_t count_placeholders(std::string_view text)
{
    uint32_t count = 0;
    for (size_t at = text.find("###"); at != text.npos; at = text.find("###", at + 3))
        ++count;
    return count;
}

TEST(built_in_texts, only_the_texts_of_things_without_a_hint_are_empty)
{
    std::vector<uint32_t> empty;
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        if (!*built_in_texts[id])
            empty.push_back(id);
    EXPECT_THAT(empty, ElementsAre(1883, 1884, 1885, 1887, 1889, 1890, 1902, 1904, 1908, 1972, 1973, 2016, 2017, 2018,
                                   2019, 2020, 2021));
}

// The interface has glyphs for printable ASCII alone, and sliders print some texts as part of a format.
TEST(built_in_texts, can_be_shown_as_they_are)
{
    std::vector<uint32_t> faulty;
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        for (const char c : std::string_view(built_in_texts[id]))
            if ((c < ' ' && c != '\n') || c > '~' || c == '%')
            {
                faulty.push_back(id);
                break;
            }
    EXPECT_THAT(faulty, IsEmpty());
}

// A text with a placeholder that nobody fills would show "###" to the player, one without it would lose the argument.
TEST(built_in_texts, placeholders_stand_where_callers_give_arguments)
{
    std::vector<std::pair<uint32_t, uint32_t>> found;
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        if (const uint32_t count = count_placeholders(built_in_texts[id]))
            found.emplace_back(id, count);

    std::vector<std::pair<uint32_t, uint32_t>> wanted;
    for (const uint32_t id : {3, 5, 7, 10, 442, 563, 902, 960, 961, 962, 963, 964, 965, 966, 967})
        wanted.emplace_back(id, 1);
    for (const uint32_t id : {968, 969, 970, 971, 972, 973})
        wanted.emplace_back(id, 2);
    for (const uint32_t id : {1387, 1388, 1389, 1390})
        wanted.emplace_back(id, 1);
    for (uint32_t id = 1555; id <= 1567; ++id)
        wanted.emplace_back(id, 1);
    for (const uint32_t id : {2407, 2410})
        wanted.emplace_back(id, 1);
    EXPECT_EQ(found, wanted);
}

// Texts that stand at the edges of blocks: a line too many or too few in between would shift them.
TEST(built_in_texts, ids_name_the_texts_that_callers_expect)
{
    const std::pair<uint32_t, const char*> cases[] = {
        {0, "New Game"},         {5, "### has joined the game"},
        {73, "False"},           {322, "Open Ocean"},
        {411, "Spawning..."},    {767, "Some components do not fit or may be overlapping, they have been removed:\n"},
        {1143, "Allow "},        {1413, "Loot"},
        {1882, "Welding Torch"}, {2147, "You were disconnected due to adverse network conditions."},
        {2231, "Badger"},        {2327, "Zombie F Surgeon"},
        {2393, "Buffalo"},       {2401, "Merch Store"},
    };
    for (const auto& [id, text] : cases)
        EXPECT_STREQ(built_in_texts[id], text) << id;
}
