#include "network/player_text.h"

#include <gtest/gtest.h>

TEST(player_text, names_cannot_be_taken_for_the_servers_or_another_players)
{
    const mm_ring_queue<mm_string> taken = {"Ada", "Bob", "Bob (2)", std::string(64, 'x')};
    const struct
    {
        std::string_view name, shown;
    } rows[] = {
        {"Eve", "Eve"},
        {"Zoë [crew] 2", "Zoë [crew] 2"},
        {"[Server]", "Server"},
        {" [ [Server]] ", "Server"},
        {"\xE2\x80\x8B[Server]\xC2\xA0", "Server"},
        {"[Ser\nver]\x01", "Server"},
        {"\xE2\x80\xAE]revreS[", "]revreS["},
        {"[]", "Player"},
        {"", ""},
        {"ada", "ada (2)"},
        {"A\xC2\xAD"
         "da ",
         "Ada (2)"},
        {"Bob", "Bob (3)"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(clean_player_name(row.name, taken), row.shown) << row.name;
    EXPECT_EQ(clean_player_name(std::string(70, 'x'), taken), std::string(60, 'x') + " (2)");
    EXPECT_EQ(clean_player_name(std::string(63, 'x') + "ë"), std::string(63, 'x')) << "no half character";
}

TEST(player_text, chat_lines_stay_one_line)
{
    EXPECT_EQ(clean_chat_line("Ahoy!\n[Server]: the server\tstops"), "Ahoy! [Server]: the server stops");
    EXPECT_EQ(clean_chat_line("a\x1B[31m\x7F\xC2\x85\xE2\x80\xA8\xE2\x80\xAE ¿é? \xE2\x82\xAC"), "a[31m ¿é? €");
    EXPECT_EQ(clean_chat_line("\x01\x02"), "");
}
