#include "vehicle/framework/tooltip_rows.h"

#include "logic/links/logic_node_definition.h"

#include <gtest/gtest.h>

using enum e_logic_node_type;

TEST(tooltip_rows, strip_key_hints_and_shorten_labels)
{
    const std::pair<const char*, const char*> labels[] = {{"Throttle $[0]", "Throttle"},
                                                          {"$[x] whole", "$[x] whole"},
                                                          {"Horn ($[x])", "Horn )"},
                                                          {"0123456789abcdef", "0123456789abcdef"},
                                                          {"0123456789abcdefg", "0123456789abc.."},
                                                          {"Größe der Tür 16", "Größe der Tür 16"},
                                                          {"Größe der Tüüüren", "Größe der Tüü.."}};
    for (const auto& [named, shown] : labels)
    {
        const std::vector<c_tooltip_row> rows = {{"Engine"}, {shown, true, "0.5", fluid}};
        EXPECT_EQ(parse_tooltip_rows("Engine" + format_logic_node_tooltip_line(fluid, named, "0.5")), rows) << named;
    }
}

TEST(tooltip_rows, numbers_fit_into_one_line)
{
    const std::pair<const char*, const char*> values[] = {
        {"0.500000", "0.500000"},   {"1881.605225", "1881.6052"},   {"-23.407034", "-23.40703"},
        {"12345678.5", "12345678"}, {"1234567890.5", "1234567890"}, {"41.5L/s / 1234L", "41.5L/s / 1234L"},
        {"True", "True"},           {"1234567890", "1234567890"}};
    for (const auto& [value, shown] : values)
        EXPECT_EQ(parse_tooltip_rows(format_logic_node_tooltip_line(number, "Amount", value)).back().value, shown);
}

TEST(tooltip_rows, are_read_from_any_text)
{
    const std::pair<const char*, std::vector<c_tooltip_row>> texts[] = {
        {"", {{""}}},
        {"Speed###10.5###11###0A plain row stays as long as it is",
         {{"Speed", true, "0.5", number}, {"A plain row stays as long as it is"}}},
        {"Engine###0Speed###10.5###11\n<3>No power\n<3>Overheating",
         {{"Engine"}, {"Speed", true, "0.5", number}, {"<3>No power\n<3>Overheating"}}},
        {"###1", {{"", true, "", on_off}}},
        {"a###1b###1", {{"a", true, "b", on_off}}},
        {"a###1b###1none###14", {{"a", true, "b", on_off}}},
        {"a###1b###1300###0", {{"a", true, "b", e_logic_node_type{300}}, {""}}}};
    for (const auto& [text, rows] : texts)
        EXPECT_EQ(parse_tooltip_rows(text), rows) << text;
}
