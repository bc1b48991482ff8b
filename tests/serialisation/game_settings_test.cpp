#include "serialisation/game_settings.h"

#include "support/record_copy.h"

TEST(game_settings, initial_values_survive_a_save)
{
    c_game_settings settings, copy;
    EXPECT_EQ(write_xml(settings.mode), "<record day_night_length=\"60\" sunset=\"0.791\"/>");
    EXPECT_EQ(write_xml(settings.difficulty),
              "<record starting_currency=\"30000\" auto_refuel=\"true\" lightning=\"true\" map_show_players=\"false\" "
              "map_show_vehicles=\"false\" show_3d_waypoints=\"false\"/>");
    read_record(e_archive_format::xml, write_record(e_archive_format::xml, settings), copy);
    EXPECT_TRUE(copy == settings);
}

TEST(game_settings, missing_keys_get_the_save_format_defaults)
{
    c_game_settings settings;
    settings.difficulty.sharks = settings.difficulty.megalodon = true;
    read_xml("<record><difficulty_settings/><game_mode_settings/></record>", settings);
    EXPECT_EQ(settings.mode.day_night_length, 30u);
    EXPECT_EQ(settings.mode.sunset, 0.79f);
    EXPECT_EQ(settings.difficulty.starting_currency, 20000u);
    EXPECT_FALSE(settings.difficulty.sharks || settings.difficulty.megalodon || settings.difficulty.lightning);
    EXPECT_TRUE(settings.difficulty.map_show_players && settings.difficulty.show_3d_waypoints);

    read_xml("<record><difficulty_settings sharks='true'/></record>", settings);
    EXPECT_TRUE(settings.difficulty.megalodon);
    EXPECT_EQ(settings.mode.day_night_length, 30u); // a missing element changes nothing
}

TEST(game_settings, day_settings_are_clamped_on_read)
{
    c_game_mode_settings mode;
    read_xml("<record day_night_length='0' sunrise='-1' sunset='nan'/>", mode);
    EXPECT_EQ(mode.day_night_length, 1u);
    EXPECT_EQ(mode.sunrise, 0.01f);
    EXPECT_EQ(mode.sunset, 0.79f);
    read_xml("<record day_night_length='-1' sunrise='1' sunset='1e9'/>", mode);
    EXPECT_EQ(mode.day_night_length, 1440u);
    EXPECT_EQ(mode.sunrise, 0.99f);
    EXPECT_EQ(mode.sunset, 0.99f);

    mm_buffer bytes = write_record(e_archive_format::binary, mode);
    std::memset(bytes.data, 0, 12);
    read_record(e_archive_format::binary, bytes, mode);
    EXPECT_EQ(mode.day_night_length, 1u);
    EXPECT_EQ(mode.sunrise, 0.01f);
    EXPECT_EQ(mode.sunset, 0.01f);
}

TEST(game_settings, season_follows_the_date)
{
    const struct
    {
        uint32_t month, day, flags;
    } cases[] = {{10, 23, 0}, {10, 24, 1}, {10, 31, 1}, {11, 1, 1}, {11, 2, 0},
                 {12, 7, 0},  {12, 8, 2},  {12, 31, 2}, {1, 1, 0}};
    for (const auto& expected : cases)
        EXPECT_EQ(get_seasonal_flags_of(expected.month, expected.day), expected.flags)
            << expected.month << "-" << expected.day;

    c_game_settings settings;
    settings.seasonal_flags = seasonal_flag_halloween;
    settings.mode.base_island = "elsewhere";
    settings.reset(false);
    EXPECT_EQ(settings.seasonal_flags, seasonal_flag_halloween);
    EXPECT_STREQ(settings.mode.base_island.c_str(), "data/tiles/island12.xml");
}
