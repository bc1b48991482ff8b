#include "network/server_settings.h"

#include "foundation/io/file_system.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "support/captured_log.h"
#include "support/record_copy.h"
#include "support/test_folder.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>

namespace
{

struct server_settings : testing::Test
{
    server_settings() { server_directory_override() = folder.path.c_str(); }
    ~server_settings() override { server_directory_override() = ""; }

    std::string read_file()
    {
        mm_string text;
        EXPECT_TRUE(files.read_user_text_file(c_server_settings::file_name, text));
        return text.c_str();
    }

    void write_file(const char* text) { ASSERT_TRUE(files.write_user_text_file(c_server_settings::file_name, text)); }

    [[nodiscard]] bool load(c_server_settings& settings)
    {
        return load_server_config(settings, files, c_server_settings::file_name);
    }

    test_folder folder;
    mm_file_system files;
};

uint32_t count(const std::string& text, const char* part)
{
    uint32_t found = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++found;
    return found;
}

} // namespace

TEST_F(server_settings, new_config_is_complete_and_stable)
{
    c_server_settings first, second;
    ASSERT_TRUE(load(first));
    const std::string text = read_file();
    const std::string attributes = text.substr(text.find("<server_data"), text.find('>', text.find("<server_data")));
    EXPECT_EQ(count(attributes.substr(0, attributes.find('>')), "=\""), 51u) << text;
    EXPECT_EQ(count(attributes.substr(0, attributes.find('>')), "\n\t"), 51u) << "one setting a line" << text;
    EXPECT_GE(first.playlists.size(), 1u);
    for (const c_server_playlist_entry& playlist : first.playlists)
        EXPECT_TRUE(std::filesystem::exists(playlist.path.c_str())) << playlist.path.c_str();
    for (const char* list : {"<admins/>", "<authorized/>", "<blacklist/>", "<whitelist/>"})
        EXPECT_EQ(count(text, list), 1u) << list;
    EXPECT_EQ(std::filesystem::status(folder.path + "/" + c_server_settings::file_name).permissions(),
              std::filesystem::perms(0600))
        << "it holds the password";

    ASSERT_TRUE(load(second));
    EXPECT_TRUE(first.has_random_seed && !second.has_random_seed);
    first.has_random_seed = false;
    EXPECT_TRUE(first == second);
    EXPECT_EQ(read_file(), text);
}

TEST_F(server_settings, round_trip_through_the_file)
{
    c_server_settings settings, copy;
    settings.name = "<Tide> & \"wright\"";
    settings.password = "secret";
    settings.save_name = "world two";
    settings.seed = 4294967295;
    settings.infinite_money = settings.sharks = settings.megalodon = settings.auto_refuel = true;
    settings.sunset = 0.5f;
    settings.physics_timestep = 120;
    settings.admins = {{76561198000000001, "<Ada> & \"Bob\" '\xC3\xA9'"}, {0, "nobody"}, 0};
    settings.authorized = {5};
    settings.blacklist = {18446744073709551615u};
    settings.playlists = {{"rom/a"}, {"b"}};
    save_server_config(settings, files);
    ASSERT_TRUE(load(copy));
    EXPECT_TRUE(copy == settings) << read_file();
}

TEST_F(server_settings, are_limited)
{
    const struct
    {
        const char* attributes;
        std::function<double(const c_server_settings&)> value;
        double limited;
    } cases[] = {
        {"max_players='0'", [](auto& s) { return s.max_players; }, 1},
        {"max_players='100'", [](auto& s) { return s.max_players; }, 32},
        {"day_night_length='0'", [](auto& s) { return s.day_night_length; }, 1},
        {"day_night_length='5000'", [](auto& s) { return s.day_night_length; }, 1440},
        {"sunrise='1.5'", [](auto& s) { return s.sunrise; }, 0.99f},
        {"sunset='-2'", [](auto& s) { return s.sunset; }, 0.01f},
        {"max_players='-1'", [](auto& s) { return s.max_players; }, 1},
        {"starting_currency='-1'", [](auto& s) { return s.starting_currency; }, 0},
        {"starting_currency='5000000000'", [](auto& s) { return s.starting_currency; }, 1000000000},
        {"physics_timestep='90'", [](auto& s) { return s.physics_timestep; }, 0},
        {"physics_timestep='180'", [](auto& s) { return s.physics_timestep; }, 180},
        {"fish_spawn_rate='10'", [](auto& s) { return s.fish_spawn_rate; }, 3},
    };
    for (const auto& expected : cases)
    {
        write_file(("<server_data " + std::string(expected.attributes) + "/>").c_str());
        c_server_settings settings, reloaded;
        ASSERT_TRUE(load(settings));
        EXPECT_EQ(expected.value(settings), expected.limited) << expected.attributes;
        EXPECT_TRUE(settings.playlists.empty());
        ASSERT_TRUE(load(reloaded));
        settings.has_random_seed = false;
        EXPECT_TRUE(settings == reloaded) << expected.attributes; // the seed, too
    }
}

TEST_F(server_settings, unreadable_config_is_not_overwritten)
{
    c_server_settings settings;
    write_file("<server_data port='1'");
    EXPECT_FALSE(load(settings));
    EXPECT_EQ(read_file(), "<server_data port='1'");

    files.delete_user_path(c_server_settings::file_name, false);
    std::filesystem::create_directory(folder.path + "/" + c_server_settings::file_name); // there, but no file
    EXPECT_FALSE(load(settings));
    EXPECT_TRUE(std::filesystem::is_directory(folder.path + "/" + c_server_settings::file_name));
}

TEST_F(server_settings, account_lists_grant_rights)
{
    write_file("<server_data><admins><id value='1'/></admins><authorized><id value='2'/></authorized>"
               "<whitelist><id value='1'/><id value='3'/></whitelist></server_data>");
    c_server_settings settings;
    const captured_log log;
    ASSERT_TRUE(load(settings));
    EXPECT_EQ(count(log.text(), "no player can have the account id"), 3u) << log.text();
    EXPECT_TRUE(settings.is_admin(1) && !settings.is_admin(2));
    EXPECT_TRUE(settings.is_authorized(1) && settings.is_authorized(3) && !settings.is_authorized(4));
    EXPECT_TRUE(settings.authorized == (mm_ring_queue<c_listed_account>{2, 3})); // no administrator, nobody twice
}

TEST_F(server_settings, addon_may_be_listed_with_a_slash_at_its_end)
{
    write_file("<server_data><playlists><path path='data/missions/hello/'/></playlists></server_data>");
    c_server_settings settings;
    ASSERT_TRUE(load(settings));
    EXPECT_EQ(settings.playlists.at(0).path, "data/missions/hello");
}

TEST_F(server_settings, apply_to_the_game_settings)
{
    c_server_settings settings;
    settings.aggressive_animals = settings.infinite_resources = true;
    c_game_settings rules;
    settings.apply_to(rules);

    const mm_buffer handshake = write_record(e_archive_format::binary, rules);
    ASSERT_EQ(handshake.size, 82u);
    EXPECT_EQ(handshake.data[5], 1);  // sharks
    EXPECT_EQ(handshake.data[14], 0); // megalodon
    EXPECT_EQ(handshake.data[32], 1); // infinite money

    c_game_data progress;
    const std::string save = write_xml(progress, rules);
    for (const char* attribute : {" sharks=\"true\"", " megalodon=\"false\"", " infinite_money=\"true\""})
        EXPECT_EQ(count(save, attribute), 1u) << save;

    c_game_settings joined;
    read_record(e_archive_format::binary, handshake, joined);
    EXPECT_TRUE(joined == rules);
}

TEST_F(server_settings, damaged_config_is_refused_with_the_mistake_and_its_line)
{
    const std::pair<const char*, const char*> cases[] = {
        {"<serverdata password='x'/>", "line 1: <serverdata>"},
        {"<server_data port='107136'/>", "port=\"107136\""},
        {"<server_data port='0'/>", "port=\"0\""},
        {"<server_data port='65535'/>", "port=\"65535\""},
        {"<server_data port='4294992860'/>", "port=\"4294992860\""},
        {"<server_data port='25x'/>", "port=\"25x\""},
        {"\xFF\xFE<", "isn't UTF-8 text"},
        {"<server_data password='Gr\xF6\xDF\x65'/>", "isn't UTF-8 text"},
        {"<server_data\nPassword='x'/>", "line 2: \"Password\" must be written \"password\""},
        {"<server_data>\n<WhiteList><id value='1'/></WhiteList></server_data>", "line 2: \"WhiteList\""},
        {"", "empty"},
        {" \n", "no <server_data>"},
        {"<server_data>\n<admins>\n<id/><id></id>\n</server_data>\n\n",
         "line 4: invalid closing tag name; <admins> in line 2 isn't closed\n"},
        {"<server_data\nname='Sea Club\nseed='3'\nport='1'/>", "line 4: expected = after name= in line 2"},
        {"<server_data password='to'p=secret'/>", "line 1: expected ' or \"\n"},
        {"<server_data name = 'a>b'\nseed=3'/>", "line 2: expected ' or \" after seed=\n"},
        {"<server_data dlc_arid='false>\n<admins>\n<id value='1'/></admins></server_data>",
         "after dlc_arid= in line 1"},
        {"<server_data>\n</server_data>\n\n<server_data password='x'/>", "line 4: a second <server_data>"},
        {"<server_data password=''\npassword='x'/>", "line 2: \"password\" is given twice"},
        {"<server_data password=''>\n<password>x</password></server_data>", "line 2: \"password\""},
        {"<server_data>\n<admins/>\n<admins><id value='1'/></admins></server_data>", "line 3: \"admins\""},
        {"<server_data/>\n<!-- mine -->\n<whitelist><id value='1'/></whitelist>", "line 3: <whitelist>"},
        {"<server_data\nceasefire='ture'/>", "line 2: ceasefire=\"ture\" must be \"true\" or \"false\""},
        {"<server_data auto_refuel=''/>", "auto_refuel=\"\" must be \"true\""},
        {"<server_data>\n<settings_menu_lock>y</settings_menu_lock></server_data>", "line 2: settings_menu_lock"},
        {"<server_data max_players='ten'/>", "max_players=\"ten\" must be a whole number"},
        {"<server_data starting_currency='20,000'/>", "starting_currency=\"20,000\" must be a whole number"},
        {"<server_data starting_currency='20.000'/>", "starting_currency=\"20.000\""},
        {"<server_data seed='1e3'/>", "seed=\"1e3\""},
        {"<server_data sunrise='6:00'/>", "sunrise=\"6:00\" must be a number such as 0.5"},
        {"<server_data>\n<admins>\n<id>1</id></admins></server_data>", "line 3: an entry of <admins>"},
        {"<server_data><admins>1</admins></server_data>", "an entry of <admins>"},
        {"<server_data><blacklist><id value='Bob'/></blacklist></server_data>", "an entry of <blacklist>"},
        {"<server_data><playlists><path value='a'/></playlists></server_data>", "<path path=\"FOLDER\"/>"},
        {"<server_data>\n<whitelist id='1'/></server_data>", "line 2: an entry of <whitelist>"}};
    for (const auto& [text, mentioned] : cases)
    {
        std::ofstream(folder.path + "/" + c_server_settings::file_name) << text;
        const captured_log log;
        c_server_settings settings;
        EXPECT_FALSE(load(settings)) << text;
        EXPECT_EQ(count(log.text(), mentioned), 1u) << text << log.text();
        EXPECT_EQ(std::filesystem::file_size(folder.path + "/" + c_server_settings::file_name), std::strlen(text));
    }
}

TEST_F(server_settings, each_one_that_a_loaded_world_overrides_gets_one_line)
{
    c_server_settings settings;
    settings.seed = 5;
    settings.sharks = settings.map_teleport = settings.auto_refuel = true;
    c_game_settings world;
    settings.apply_to(world);
    {
        const captured_log log;
        settings.report_differences(world, 5, false, false);
        EXPECT_EQ(log.text(), "");
    }
    world.difficulty.sharks = world.mode.dev_goto = world.difficulty.auto_refuel = false;
    world.mode.sunset = 0.5f;
    const captured_log log;
    settings.report_differences(world, 6, true, false);
    const std::string lines = log.text();
    EXPECT_EQ(count(lines, "has no effect on this world"), 6u) << lines;
    for (const char* expected : {"aggressive_animals=\"true\"", "map_teleport=\"true\"", "auto_refuel=\"true\"",
                                 "sunset=\"0.791\"", "seed=\"5\"", "dlc_weapons=\"false\""})
        EXPECT_EQ(count(lines, expected), 1u) << expected << lines;
}

TEST_F(server_settings, whatever_is_ignored_gets_one_warning_and_is_kept_in_a_copy)
{
    const std::pair<const char*, const char*> cases[] = {
        {"<server_data port='65534' sharks='false' sunset='0.50'><password>a</password></server_data>", nullptr},
        {"<server_data pasword='x'/>", "\"pasword\" is unknown and is ignored. Did you mean \"password\"?\n"},
        {"<server_data motto='x'/>", "\"motto\" is unknown and is ignored.\n"},
        {"<server_data lightning='yes' sharks='1'/>", nullptr},
        {"<server_data max_players='64'/>", "using \"32\""},
        {"<server_data save_name='../world'/>", "using \"autosave_server\""},
        {"<server_data save_name=''/>", nullptr},
        {"<server_data><admin><id value='1'/></admin></server_data>", "Did you mean \"admins\"?"},
        {"<server_data><playlists><path path='a' enabled='false'/></playlists></server_data>", "\"enabled\" in <path>"},
        {"<server_data><admins><id value='4611686018427387905' note='x'/></admins></server_data>", "\"note\" in <id>"},
        {"<server_data><admins><id value='4611686018427387905'>Ada</id></admins></server_data>", "text in <id>"},
        {"<server_data><admins><id value='4611686018427387905'><name>Ada</name></id></admins></server_data>", nullptr},
        {"<server_data>my notes <admins/></server_data>", "text in <server_data>"},
        {"<server_data><password old='b'>a</password></server_data>", "\"old\" in <password>"}};
    uint32_t copies = 0;
    for (const auto& [text, mentioned] : cases)
    {
        write_file(text);
        const captured_log log;
        c_server_settings settings;
        ASSERT_TRUE(load(settings)) << text;
        EXPECT_EQ(count(log.text(), "[WARNING]"), mentioned ? 1u : 0u) << text << log.text();
        EXPECT_TRUE(!mentioned || count(log.text(), mentioned) == 1) << log.text();
        mm_string copy;
        copies += mentioned != nullptr;
        EXPECT_EQ(count(log.text(), "is kept as"), mentioned ? 1u : 0u) << text;
        EXPECT_TRUE(!mentioned ||
                    files.read_user_text_file("server_config.xml.edited-" + std::to_string(copies), copy));
        EXPECT_TRUE(!mentioned || copy == text) << text << copy.c_str();
    }
    const captured_log log;
    c_server_settings rewritten;
    files.delete_user_path(c_server_settings::file_name, false);
    ASSERT_TRUE(load(rewritten) && load(rewritten));
    EXPECT_EQ(log.text(), "");
}

TEST_F(server_settings, flags_are_understood_in_every_common_form)
{
    for (const char* const yes : {"true", "True", "1", "yes", "ON", " true "})
        for (const char* const no : {"false", "FALSE", "0", "No", "off"})
        {
            write_file((std::string("<server_data wildlife_enabled='") + yes + "' ceasefire='" + no +
                        "' auto_refuel='" + yes + "'><lightning>" + yes + "</lightning></server_data>")
                           .c_str());
            c_server_settings settings;
            ASSERT_TRUE(load(settings));
            EXPECT_TRUE(settings.wildlife_enabled && !settings.ceasefire && settings.auto_refuel && settings.lightning)
                << yes << no;
        }
}

TEST_F(server_settings, comments_are_kept_in_a_copy)
{
    const char* const commented = "<server_data><admins><!-- Ada --><id value='1'/></admins></server_data>";
    write_file(commented);
    c_server_settings settings;
    ASSERT_TRUE(load(settings));
    EXPECT_TRUE(settings.is_admin(1));
    mm_string copy;
    EXPECT_TRUE(files.read_user_text_file("server_config.xml.edited-1", copy));
    EXPECT_EQ(copy, commented);
}

TEST_F(server_settings, edit_while_running_keeps_the_bans_and_rights_given_meanwhile)
{
    c_server_settings settings;
    settings.admins = {1, 2};
    save_server_config(settings, files);
    const std::string written = read_file();
    std::string edited = written; // in place, so that nothing needs a copy
    edited.replace(edited.find("password=\"\""), 11, "password=\"new\"");
    for (const std::string& edit :
         {edited, std::string("<server_data password='new'><!-- mine --><admins><id value='1'/>"
                              "<id value='2'/><id value='3'/></admins></server_data>")})
    {
        write_file(edit.c_str());
        settings.set_name(1, "Ada");
        save_server_config(settings, files);
        EXPECT_EQ(read_file(), edit) << "the server has only a name to store";

        settings.blacklist.push_back({7, "Eve"});
        save_server_config(settings, files);
        settings.blacklist.push_back(8);
        settings.admins = {1};
        save_server_config(settings, files);
        c_server_settings next_start;
        ASSERT_TRUE(load(next_start));
        EXPECT_EQ(next_start.password, "new");
        EXPECT_TRUE(next_start.blacklist == (mm_ring_queue<c_listed_account>{{7, "Eve"}, 8}));
        EXPECT_TRUE(next_start.is_admin(1) && !next_start.is_admin(2));
        EXPECT_EQ(next_start.is_admin(3), edit != edited);
        EXPECT_EQ(files.user_file_exists("server_config.xml.edited-1"), edit != edited);
        EXPECT_FALSE(files.user_file_exists("server_config.xml.edited-2"));

        settings.blacklist.clear();
        settings.admins = {1, 2};
        write_file(written.c_str());
        settings.file_text = written.c_str();
    }

    edited = written;
    edited.replace(edited.find("password=\"\""), 11, "password=\"new\"");
    write_file(edited.c_str());
    settings.blacklist.push_back(6);
    save_server_config(settings, files);
    write_file("<server_data"); // half an edit
    settings.blacklist.push_back(7);
    save_server_config(settings, files);
    EXPECT_EQ(count(read_file(), "<id value=\"7\"/>"), 1u);
    EXPECT_EQ(count(read_file(), "password=\"new\""), 1u) << "the edit before it holds";
    mm_string copy;
    EXPECT_TRUE(files.read_user_text_file("server_config.xml.edited-2", copy));
    EXPECT_EQ(copy, "<server_data");
}
