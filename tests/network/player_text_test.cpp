#include "foundation/io/file_system.h"
#include "network/player_text.h"

#include <gtest/gtest.h>

TEST(player_text, names_cannot_be_taken_for_the_servers_or_another_players)
{
    const mm_ring_queue<mm_string> taken = {"Ada", "Bob", "Bob (2)", "Zoë", "Carl Miller", std::string(64, 'x')};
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
        {"\xE2\x80\xAE]revreS[", "revreS"},
        {"[]", "Player"},
        {"", "Player"},
        {" \t ", "Player"},
        {"李", "Player 李"}, // the fonts don't have it
        {"Ж[Server]Ж", "ЖServerЖ"},
        {"[Sеrvеr]", "Sеrvеr"}, // with two Cyrillic letters
        {"АdаӜ", "АdаӜ (2)"},   // with two, and one that the fonts don't have
        {"\xEF\xB8\x8F[Server]\xEF\xB8\x8F", "\xEF\xB8\x8FServer\xEF\xB8\x8F"}, // a variation selector
        {"[Server", "Server"},
        {"Eve          [ server ]", "Eve server"},
        {"[crew]  Eve", "[crew] Eve"},
        {"BobЖ", "BobЖ"},
        {"Who? Me?", "Who? Me?"},
        {"me, type: ?李add_admin 5", "me, type: 李add_admin 5"},
        {"ada", "ada (2)"},
        {"A\xC2\xAD"
         "da ",
         "Ada (2)"},
        {"Bob", "Bob (3)"},
        {"ZOë", "ZOë (2)"},
        {"CarI MiIIer", "CarI MiIIer (2)"}, // with capital I
        {"Car1 Mi||er", "Car1 Mi||er (2)"},
        {"CARL MILLER", "CARL MILLER (2)"},
        {"B0b", "B0b (3)"},
        {"(Server)", "Server"},
        {"{ Server }", "Server"},
        {"Eve <Server> (2)", "Eve Server 2"},
        {"(Rescue)", "Rescue"}, // addons speak as "[Rescue]"
        {"Eve (crew)", "Eve (crew)"},
        {"Eve, account 5525300927033201619", "Eve, account"}, // as in the log
        {"Eve, Аccount: 3", "Eve, Аccount:"},                 // with a Cyrillic letter
        {"Eve 5525300927033201619", "Eve"},
        {"5525300927033201619", "Player"},
        {"Eve ?1kick, account 3", "Eve kick, account"},
        {"Eve ?x, acc?ount 3", "Eve x, account"},
        {"Ada<3>", "Ada<3> (2)"}, // a style tag, which some lines don't show
        {"A<>da", "A<>da (2)"},
        {"[<1>Server]", "1Server"},
        {"Ada <3", "Ada <3"},
        {"Accountant 007", "Accountant 007"},
        {"Eve 24.12.2001", "Eve 24.12.2001"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(clean_player_name(row.name, taken), row.shown) << row.name;
    EXPECT_EQ(clean_player_name(std::string(70, 'x'), taken), std::string(60, 'x') + " (2)");
    EXPECT_EQ(clean_player_name(std::string(63, 'x') + "ë"), std::string(63, 'x')) << "no half character";
}

TEST(player_text, similar_names_get_a_number)
{
    constexpr std::pair<std::string_view, std::string_view> pairs[] = {
        {"Ian", "lan"}, {"Cameron", "Carneron"}, {"William", "VVilliam"}, {"Otto 10", "Otto IO"}, {"Đan", "Ðan"}};
    for (const auto& [first, second] : pairs)
    {
        EXPECT_EQ(clean_player_name(second, {first}), std::string(second) + " (2)");
        EXPECT_EQ(clean_player_name(first, {second}), std::string(first) + " (2)");
    }
}

TEST(player_text, names_differ_only_by_characters_that_the_font_has)
{
    mm_file_system files;
    mm_string text;
    ASSERT_FALSE(files.read_text_file(mm_file_root::rom, "graphics/fonts/interface.xml", text));
    for (uint32_t code = 0xA1; code < 0x800; ++code)
    {
        if (code == 0xAD)
            continue; // is removed
        const std::string letter = {static_cast<char>(0xC0 | code >> 6), static_cast<char>(0x80 | (code & 0x3F))};
        const bool is_drawn = text.view().find("<char id=\"" + std::to_string(code) + "\"") != std::string_view::npos;
        EXPECT_EQ(clean_player_name("Ada" + letter, {"Ada"}), "Ada" + letter + (is_drawn ? "" : " (2)")) << code;
    }
}

TEST(player_text, vehicle_names_are_short_and_printable)
{
    EXPECT_EQ(clean_vehicle_name("data/vehicles/Zoë's raft.xml"), "data/vehicles/Zoë's raft.xml");
    EXPECT_EQ(clean_vehicle_name("raft\n\x1B[2J\xC2\x9B"
                                 "2J"),
              "raft[2J2J");
    const std::string accents = "é" + std::string(252, 'x') + "éé";
    EXPECT_EQ(clean_vehicle_name(accents), accents.substr(0, 254)) << "no character is cut in two";
}

TEST(player_text, quoted_texts_cannot_be_taken_for_the_servers_words)
{
    const struct
    {
        const char *text, *quoted;
    } rows[] = {
        {"Zoë's raft 2", "\"Zoë's raft 2\""},
        {"Boat\" of Ada. To ban them, type \"?ban 1", "\"Boat' of Ada. To ban them, type 'ban 1\""},
        {"Tug“ of account 5 (Ada)", "\"Tug' of account (Ada)\""},
        {"Tug of 76561198000000000", "\"Tug of\""},
        {"a\n2027-01-02\xE2\x80\xAE     b", "\"a2027-01-02 b\""},
        {" \t ", ""},
    };
    for (const auto& row : rows)
        EXPECT_EQ(quote_player_text(row.text), row.quoted) << row.text;
}

TEST(player_text, chat_lines_stay_one_line)
{
    EXPECT_EQ(clean_chat_line("Ahoy!\n[Server]: the server\tstops"), "Ahoy! [Server]: the server stops");
    EXPECT_EQ(clean_chat_line("a\x1B[31m\x7F\xC2\x85\xE2\x80\xA8\xE2\x80\xAE ¿é? \xE2\x82\xAC"), "a[31m ¿é? €");
    EXPECT_EQ(clean_chat_line("\x01\x02"), "");
    EXPECT_EQ(clean_chat_line(std::string(30000, 'a')).length(), 128u);
}
