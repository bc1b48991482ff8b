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

TEST(tooltip_rows, are_read_from_any_text)
{
    const std::pair<const char*, std::vector<c_tooltip_row>> texts[] = {
        {"", {{""}}},
        {"Speed###10.5###11###0A plain row stays as long as it is",
         {{"Speed", true, "0.5", number}, {"A plain row stays as long as it is"}}},
        {"###1", {{"", true, "", on_off}}},
        {"a###1b###1", {{"a", true, "b", on_off}}},
        {"a###1b###1none###14", {{"a", true, "b", on_off}}},
        {"a###1b###1300###0", {{"a", true, "b", e_logic_node_type{300}}, {""}}}};
    for (const auto& [text, rows] : texts)
        EXPECT_EQ(parse_tooltip_rows(text), rows) << text;
}
