#include "platform/text/localization.h"

#include "foundation/io/file_system.h"
#include "platform/text/built_in_texts.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <set>

// A working folder of its own, with definition files, and the texts filled from there.
class localization : public testing::Test
{
protected:
    localization()
    {
        std::filesystem::create_directories(folder.path + "/" + definitions);
        std::filesystem::current_path(folder.path);
    }
    ~localization()
    {
        std::filesystem::current_path(previous_folder);
        get_localization_table().keyed_texts.clear();
    }

    void add_file(const std::string& name, const char* text) { std::ofstream(definitions + name) << text; }

    const std::string definitions = "rom/data/definitions/";
    const std::filesystem::path previous_folder = std::filesystem::current_path();
    test_folder folder;
    mm_file_system file_system;
};

TEST_F(localization, puts_arguments_in_the_places_of_the_placeholders)
{
    fill_localization_table(file_system);
    EXPECT_EQ(get_localized_text(e_text::vehicle_editing_disabled), "Vehicle editing is disabled by server settings.");
    EXPECT_EQ(get_localized_text(static_cast<e_text>(1883)), "");
    EXPECT_EQ(get_localized_text(static_cast<e_text>(built_in_texts.size())), "");
    EXPECT_EQ(get_localized_text(static_cast<e_text>(UINT32_MAX)), "");

    EXPECT_EQ(get_localized_text_arg(e_text::has_joined_the_game, "Ann"), "Ann has joined the game");
    EXPECT_EQ(get_localized_text_arg(e_text::players_connected, "7"), "There are 7 players connected");
    EXPECT_EQ(get_localized_text_arg(e_text::joined, "Ann"), "Joined");
    EXPECT_EQ(get_localized_text_arg(e_text::is_bound_to, "Zoom"), "Zoom is bound to [###]");

    EXPECT_EQ(get_localized_text_args(e_text::is_bound_to, "Zoom", "rmb"), "Zoom is bound to [rmb]");
    EXPECT_EQ(get_localized_text_args(e_text::has_joined_the_game, "Ann", "Bob"), "Ann has joined the game");
    EXPECT_EQ(get_localized_text_args(e_text::is_bound_to, "a###b", "rmb"), "armbb is bound to [###]");
}

TEST_F(localization, has_a_text_for_each_name)
{
    std::ifstream names(previous_folder / "src/platform/text/text_ids.h");
    std::set<uint32_t> named;
    for (std::string line; std::getline(names, line);)
    {
        char name[100];
        uint32_t id = 0;
        if (std::sscanf(line.c_str(), " %99[a-z0-9_] = %u", name, &id) != 2)
            continue;
        EXPECT_TRUE(named.insert(id).second) << name << " has the number of another text";
        ASSERT_LT(id, built_in_texts.size()) << name << " needs a line in texts.tsv";
        EXPECT_STRNE(built_in_texts[id], "") << name;
    }
    EXPECT_GT(named.size(), 900u);
}

TEST_F(localization, reads_the_texts_of_component_definitions)
{
    add_file("01_block.xml", R"(<definition name="Block"><logic_nodes><logic_node label="In"/>
        <logic_node label="Out" description="d"/></logic_nodes></definition>)");
    add_file("seat.v2.xml", R"(<definition name="Seat"><tooltip_properties description="Long"/></definition>)");
    add_file("nameless.xml", R"(<definition><tooltip_properties short_description="Short"/></definition>)");
    add_file("other.xml", R"(<vehicle name="Not a definition"/>)");
    add_file("broken.xml", R"(<definition name="Broken">)");
    add_file("no_extension", R"(<definition name="Skipped"/>)");
    fill_localization_table(file_system);
    fill_localization_table(file_system); // replaces, adds nothing twice

    const std::pair<const char*, const char*> cases[] = {
        {"def_01_block_name", "Block"},
        {"def_01_block_node0_label", "In"},
        {"def_01_block_node0_desc", ""},
        {"def_01_block_node1_label", "Out"},
        {"def_01_block_node1_desc", "d"},
        {"def_01_block_node2_label", "def_01_block_node2_label"},
        {"def_01_block_desc", "def_01_block_desc"},
        {"def_seat.v2_name", "Seat"},
        {"def_seat.v2_desc", "Long"},
        {"def_seat.v2_s_desc", ""},
        {"def_nameless_name", "def_nameless_name"},
        {"def_nameless_s_desc", "Short"},
        {"def_other_name", "def_other_name"},
        {"def_broken_name", "def_broken_name"},
        {"def_no_extension_name", "def_no_extension_name"},
        {"DEF_01_BLOCK_NAME", "DEF_01_BLOCK_NAME"},
    };
    for (const auto& [key, text] : cases)
        EXPECT_EQ(translate_text(key), text) << key;
    EXPECT_EQ(get_localization_table().keyed_texts.size(), 10u);
}

TEST_F(localization, prefers_translations)
{
    fill_localization_table(file_system);
    mm_localization_table& table = get_localization_table();
    table.entries[2].translation = "Beigetreten";
    table.entries[4].translation = "";
    EXPECT_EQ(get_localized_text(e_text::joined), "Beigetreten");
    EXPECT_EQ(get_localized_text(e_text::player_joined), "Player Joined");

    table.add_text_translation("greeting", "Hello");
    table.add_text_translation("greeting", "Later ones don't count");
    EXPECT_EQ(translate_text("greeting"), "Hello");
    table.keyed_texts[0].translation = "Hallo";
    EXPECT_EQ(translate_text("greeting"), "Hallo");

    fill_localization_table(file_system);
    EXPECT_EQ(get_localized_text(e_text::joined), "Joined");
    EXPECT_EQ(translate_text("greeting"), "greeting");
}

TEST(text, capitals_include_the_letters_of_other_languages)
{
    const struct
    {
        const char *text, *capitals;
    } cases[] = {{"Grüße, a-z", "GRÜßE, A-Z"},
                 {"à þ ÷ ÿ É", "À Þ ÷ ÿ É"},
                 {"ąčěğıľłňőřșżž", "ĄČĚĞIĽŁŇŐŘȘŻŽ"},
                 {"привет ёїґ", "ПРИВЕТ ЁЇҐ"},
                 {"€a\xE4z\xC3z\xC3", "€A\xE4Z\xC3Z\xC3"}}; // Other bytes stay.
    for (const auto& [text, capitals] : cases)
        EXPECT_EQ(to_capitals(text), capitals);
}
