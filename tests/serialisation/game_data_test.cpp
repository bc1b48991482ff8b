#include "serialisation/game_data.h"

#include "platform/settings/server_playlist_entry.h"
#include "serialisation/game_settings.h"
#include "support/record_copy.h"

namespace
{

c_game_data make_full_game_data()
{
    c_game_data data;
    data.reset({{"rom/data/missions/one"}, {"addons/two <&> \"three\""}});
    data.is_create_character = true;
    data.player_pos = {-12000.5, 3.25, 1e7};
    data.mission_difficulty = 3;
    data.minute = 0;
    data.hour = 23;
    data.day = 30;
    data.month = 0;
    data.year = 2100;
    data.weather = 2;
    data.total_playtime = 123456;
    data.total_missions_completed = 4;
    data.total_missions_failed = -1;
    data.total_loot_found = 6;
    data.unlocked_research = {0, 7, 4294967295};
    data.currency = -500;
    data.debts = {{18446744073709551615u, 5'000'000'000}, {7, -20}};
    data.research_points = 0;
    data.missions = {"", "rescue"};
    data.rogue_mode_save = "one life";
    return data;
}

void expect_equal(const c_game_data& a, const c_game_data& b)
{
    EXPECT_EQ(a.is_create_character, b.is_create_character);
    EXPECT_EQ(a.player_pos, b.player_pos);
    EXPECT_EQ(a.mission_difficulty, b.mission_difficulty);
    EXPECT_EQ(a.minute, b.minute);
    EXPECT_EQ(a.hour, b.hour);
    EXPECT_EQ(a.day, b.day);
    EXPECT_EQ(a.month, b.month);
    EXPECT_EQ(a.year, b.year);
    EXPECT_EQ(a.weather, b.weather);
    EXPECT_EQ(a.total_playtime, b.total_playtime);
    EXPECT_EQ(a.total_missions_completed, b.total_missions_completed);
    EXPECT_EQ(a.total_missions_failed, b.total_missions_failed);
    EXPECT_EQ(a.total_loot_found, b.total_loot_found);
    EXPECT_TRUE(a.active_playlists == b.active_playlists);
    EXPECT_TRUE(a.unlocked_components == b.unlocked_components);
    EXPECT_TRUE(a.unlocked_research == b.unlocked_research);
    EXPECT_EQ(a.currency, b.currency);
    EXPECT_EQ(a.debts, b.debts);
    EXPECT_EQ(a.research_points, b.research_points);
    EXPECT_TRUE(a.missions == b.missions);
    EXPECT_STREQ(a.rogue_mode_save.c_str(), b.rogue_mode_save.c_str());
    EXPECT_EQ(a.character_visual_data.color_skin, b.character_visual_data.color_skin);
    EXPECT_EQ(a.character_visual_data.color_chest, b.character_visual_data.color_chest);
}

} // namespace

TEST(game_data, round_trips_with_the_settings)
{
    c_game_data data = make_full_game_data();
    c_game_settings settings;
    settings.mode.ceasefire = true;
    settings.difficulty.rogue_mode = true;
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const c_game_settings live = get_game_settings();
        c_game_data copy = make_full_game_data(); // reading must replace these lists
        c_game_settings copied_settings;
        read_record(format, write_record(format, data, settings), copy, copied_settings);
        expect_equal(copy, data);
        EXPECT_TRUE(copied_settings == settings);
        EXPECT_TRUE(get_game_settings() == live);
    }
}

TEST(game_data, older_save_gets_defaults)
{
    c_game_data data = make_full_game_data();
    c_game_settings settings;
    read_xml(R"(<record hour="7" currency="900" gone="1">
                    <difficulty_settings sharks="true"/>
                    <unlocked_components><component_name value="Engine"/><old/></unlocked_components>
                </record>)",
             data, settings);
    EXPECT_EQ(data.hour, 7);
    EXPECT_EQ(data.currency, 900);
    EXPECT_EQ(data.research_points, 5);
    EXPECT_EQ(data.year, 0u);
    EXPECT_TRUE(settings.difficulty.megalodon);
    EXPECT_TRUE(data.missions.empty() && data.active_playlists.empty());
    ASSERT_EQ(data.unlocked_components.size(), 1u);
    EXPECT_TRUE(data.is_component_unlocked("engine"));
}

TEST(game_data, truncated_data_reads_safely)
{
    c_game_data data = make_full_game_data();
    c_game_settings settings;
    const mm_buffer whole = write_record(e_archive_format::binary, data, settings);
    for (uint32_t size = 0; size < whole.size; ++size)
    {
        c_game_data copy;
        read_record(e_archive_format::binary, mm_buffer(whole.data, size), copy, settings);
        EXPECT_LE(copy.unlocked_components.size(), data.unlocked_components.size());
    }
}

TEST(game_data, unlocks_a_component_once_whatever_its_case)
{
    c_game_data data;
    data.reset({});
    EXPECT_EQ(data.currency, static_cast<int32_t>(get_difficulty_settings().starting_currency));
    ASSERT_EQ(data.unlocked_components.size(), 13u);
    data.add_unlocked_component("Engine");
    EXPECT_EQ(data.unlocked_components.size(), 13u);
    EXPECT_FALSE(data.is_component_unlocked("Engin"));
    data.add_unlocked_component("Wheel_01");
    EXPECT_STREQ(data.unlocked_components.back().c_str(), "wheel_01");
}

TEST(game_data, takes_only_a_plain_name_for_a_save)
{
    for (const char* name : {"my world", "..a", "a.b", ".hidden"})
        EXPECT_STREQ(get_save_name(name).c_str(), name);
    for (const std::string_view name : {"", ".", "..", "../..", "a/b", "/etc", "a\\b", "..\\.."})
        EXPECT_STREQ(get_save_name(name).c_str(), "autosave_server") << name;
    EXPECT_STREQ(get_save_name(std::string_view("a\0b", 3)).c_str(), "autosave_server");

    c_game_data data;
    c_game_settings settings;
    read_xml("<record rogue_mode_save='../../home'/>", data, settings);
    EXPECT_STREQ(data.rogue_mode_save.c_str(), "autosave_server");
}
