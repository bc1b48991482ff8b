#include <filesystem>
#include <fstream>

#include "foundation/io/file_system.h"
#include "server/processes.h"
#include "support/record_copy.h"
#include "vehicle/assembly/vehicle_record_list.h"

namespace
{
namespace fs = std::filesystem;

const std::string save = "saves/autosave_server/";
const std::string design_file = save + "vehicles/1.xml";
const std::string state_file = save + "vehicles/1_state.xml";

// Gives the test's programs a copy of the game data that the test may change.
struct own_game_data
{
    own_game_data()
    {
        fs::copy("rom", folder.path + "/rom", fs::copy_options::recursive);
        fs::current_path(folder.path);
    }
    ~own_game_data() { fs::current_path(project_folder); }

    const fs::path project_folder = fs::current_path();
    const test_folder folder;
};

std::string get_vehicles_element(const std::string& world)
{
    const std::string end_tag = "</vehicles>";
    const size_t start = world.find("<vehicles");
    return world.substr(start, world.find(end_tag) + end_tag.size() - start);
}

// Reads and rewrites the XML, since a number rounded to its default is omitted only on the second write.
mm_string read_vehicle_records(const running_server& server)
{
    c_vehicle_record_list records;
    mm_archive archive(e_archive_format::xml, false);
    EXPECT_TRUE(archive.load_text(get_vehicles_element(server.read(save + "scene.xml"))));
    archive.serialize("vehicles", records);
    while (records.records.size() > 1) // the world spawns vehicles of its own
        records.records.pop_back();
    EXPECT_EQ(records.records.size(), 1u);
    return write_xml(records);
}

// Adds a vehicle that never unloads, a damaged wedge and a block, to a stopped server's save.
void add_vehicle(const running_server& server)
{
    std::string world = server.read(save + "scene.xml");
    const std::string none = get_vehicles_element(world);
    world.replace(world.find(none), none.size(),
                  R"(<vehicles vehicle_counter="1"><vehicle_data><vehicle id="1" is_no_sleep="true"
                  is_first_spawn="false"><transform 30="100" 32="50"/></vehicle></vehicle_data></vehicles>)");
    std::ofstream(server.folder.path + "/" + save + "scene.xml") << world;

    mm_file_system files;
    server_directory_override() = server.folder.path + "/";
    EXPECT_TRUE(files.write_user_text_file_bin(design_file, R"(<vehicle data_version="3"><bodies><body unique_id="1">
        <components><c d="02_wedge"><o/></c><c><o><vp x="1"/></o></c></components></body></bodies></vehicle>)"));
    EXPECT_TRUE(
        files.write_user_text_file(state_file, R"(<vehicle_state><b_0><c_0 damage="9"/></b_0></vehicle_state>)"));
    server_directory_override() = mm_string();
}

// Runs the server until it has loaded the vehicle and saved it again.
void run_with_whole_vehicle(running_server& server, const player_account& player)
{
    const fs::path file = server.folder.path + "/" + state_file;
    std::ofstream(file, std::ios::app) << "<!-- old -->";
    for (int start = 0; start < 10 && server.read(state_file).ends_with("<!-- old -->"); ++start)
    {
        server.start();
        player.enter(server, 1);
        EXPECT_EQ(server.stop(), 0);
    }
    EXPECT_FALSE(server.read(state_file).ends_with("<!-- old -->"));
}
} // namespace

TEST(missing_definitions_slow, do_not_damage_a_saved_vehicle)
{
    const own_game_data game_data;
    const player_account player("Ada");
    running_server server;
    ASSERT_EQ(server.stop(), 0);
    add_vehicle(server);
    run_with_whole_vehicle(server, player);

    // With only the wedge missing, its state would be read into the block.
    for (const std::string missing : {"rom/data/definitions", "rom/data/definitions/02_wedge.xml"})
    {
        SCOPED_TRACE(missing);
        const std::string design = server.read(design_file);
        const std::string state = server.read(state_file);
        const mm_string records = read_vehicle_records(server);
        fs::rename(missing, missing + ".away");
        server.start();
        ASSERT_TRUE(server.program->prints(missing.ends_with(".xml")
                                               ? "Vehicle 1 has components that are no longer defined"
                                               : "The file of vehicle 1 can't be read"));
        player.enter(server, 1);
        ASSERT_EQ(server.stop(), 0);
        EXPECT_TRUE(server.read(design_file) == design);
        EXPECT_EQ(server.read(state_file), state);
        EXPECT_EQ(read_vehicle_records(server), records);

        fs::rename(missing + ".away", missing);
        run_with_whole_vehicle(server, player);
        EXPECT_FALSE(server.program->has_printed("no longer defined"));
        EXPECT_NE(server.read(state_file).find(R"(<c_0 damage="9"/>)"), std::string::npos);
        EXPECT_EQ(server.read(state_file).find("<c_1"), std::string::npos) << "the block is whole";
    }
}
