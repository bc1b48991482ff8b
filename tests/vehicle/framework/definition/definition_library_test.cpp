#include "vehicle/framework/definition/definition_library.h"

#include "foundation/io/archive.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "platform/text/localization.h"
#include "serialisation/game_data.h"
#include "vehicle/framework/definition_folder.h"

class definition_library : public testing::Test, protected definition_folder
{
protected:
    definition_library() { fill_localization_table(files); }

    void start_game()
    {
        library->load_definitions(files);
        library->finalise_research_tree(game_data);
    }

    c_game_data game_data;
};

TEST_F(definition_library, holds_the_definitions_of_all_readable_files)
{
    add_definition("Wing.v2", R"(<definition category="3" value="7"/>)");
    add_definition("hidden", R"(<definition category="3" flags="536870912"/>)");
    add_definition("nowhere", R"(<definition category="16"/>)");
    add_definition("broken", "<definition>");
    add_definition("other", "<vehicle/>");
    add_file("data/definitions/notes.txt", "<definition/>");
    testing::internal::CaptureStderr();
    library->load_definitions(files);
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::ranges::count(log, '\n'), 2) << log;
    EXPECT_TRUE(log.find("broken.xml") != log.npos && log.find("other.xml") != log.npos) << log;
    EXPECT_EQ(library->definitions.size(), 3u);
    ASSERT_TRUE(library->find_definition("WING.v2"));
    EXPECT_EQ(library->find_definition("wing.V2")->name, "Wing.v2");
    EXPECT_FALSE(library->find_definition("broken"));
    EXPECT_FALSE(library->find_definition("notes"));
    EXPECT_TRUE(library->find_definition("hidden"));
    ASSERT_EQ(library->category_definitions[3].size(), 1u);
    EXPECT_EQ(library->category_definitions[3][0]->name, "Wing.v2");
}

TEST_F(definition_library, begins_a_session_with_what_needs_no_research)
{
    for (const char* name : {"01_block", "microprocessor", "own_part", "large_rotor", "gyro"})
        add_definition(name, R"(<definition value="250"/>)");
    add_definition("second_half", R"(<definition flags="128"/>)");
    start_game();
    EXPECT_TRUE(library->find_definition("01_block")->unlocked);
    EXPECT_TRUE(library->find_definition("own_part")->get_variant(3).unlocked);
    EXPECT_FALSE(library->find_definition("large_rotor")->unlocked);
    EXPECT_FALSE(library->find_definition("microprocessor")->unlocked);
    EXPECT_FALSE(library->find_component_node("second_half"));
    EXPECT_EQ(library->find_component_node("own_part")->depth, 0);
    EXPECT_EQ(library->find_definition("gyro")->reward_tier, 1u);

    // "Helicopters" has two visible components. Its cost is fixed, and its duration grows with their number.
    const c_research_node* const helicopters = library->find_research_node(e_research_node_type::technology, 0, "");
    EXPECT_EQ(helicopters->name, "Helicopters");
    EXPECT_EQ(helicopters->state, e_research_node_state::available);
    EXPECT_EQ(helicopters->cost, 15);
    EXPECT_EQ(helicopters->ticks, (2u + 2) * 18000);
    const c_research_node* const gyro = library->find_component_node("gyro");
    EXPECT_EQ(gyro->state, e_research_node_state::locked);
    EXPECT_EQ(gyro->cost, 2);
    EXPECT_EQ(gyro->ticks, 72000u);
    EXPECT_TRUE(library->find_research_node(e_research_node_type::technology, 5, "")->hidden);
}

TEST_F(definition_library, builds_the_whole_tree)
{
    library->load_definitions(files);
    EXPECT_EQ(library->research_nodes.size(), 59u + 653);
    const c_research_node* const jets = library->find_research_node(e_research_node_type::technology, 3, "");
    std::string names;
    for (const c_research_node* child : jets->children)
        names += (child->name + child->component_name).c_str() + std::string(",");
    EXPECT_EQ(names, "Afterburner,Jet Ducting,Large Jets,Solid Rockets,VTOL,turbine,fan_large,fan_small,"
                     "jet_engine_combustion_chamber,jet_engine_compressor,jet_engine_intake_small,"
                     "jet_engine_turbine_small,jet_engine_exhaust_basic,");
    EXPECT_EQ(library->find_research_node(e_research_node_type::technology, 48, "")->depth, 4);
    EXPECT_EQ(library->research_root.children[155 + 2]->tech_id, 5u);
}

TEST_F(definition_library, researches_one_technology_at_a_time_and_notifies_peers)
{
    for (const char* name : {"large_rotor", "aircraft_engine"})
        add_definition(name, "<definition/>");
    start_game();
    game_data.research_points = 16;
    const auto technology = [&](uint32_t id) -> c_research_node&
    { return *library->find_research_node(e_research_node_type::technology, id, ""); };
    c_research_node& helicopters = technology(0);
    c_research_node& planes = technology(1);
    EXPECT_FALSE(library->begin_research(planes, game_data)); // locked
    EXPECT_TRUE(library->begin_research(helicopters, game_data));
    EXPECT_EQ(game_data.research_points, 1);
    EXPECT_FALSE(library->begin_research(helicopters, game_data));
    EXPECT_EQ(game_data.research_points, 1);

    // It survives a save.
    mm_archive saved(e_archive_format::xml, true);
    library->serialize_research_state(saved);
    mm_string text;
    saved.get_output_text(text, false);
    library->active_research.clear();
    mm_archive loaded(e_archive_format::xml, false);
    ASSERT_TRUE(loaded.load_text(text));
    library->serialize_research_state(loaded);
    ASSERT_EQ(library->active_research.size(), 1u);

    mm_network_api network;
    network.add_peer(0, 0).is_loopback = true;
    mm_network_peer& own_player = *network.find_peer(0);
    library->advance_research(network, helicopters.ticks);
    EXPECT_EQ(library->active_research.size(), 1u);
    EXPECT_TRUE(own_player.waiting_events.empty());
    EXPECT_EQ(library->advance_research(network, 1), std::vector<const c_research_node*>{&helicopters});
    EXPECT_TRUE(library->active_research.empty());
    EXPECT_EQ(own_player.waiting_events.size(), 2u);

    library->unlock_research(helicopters, game_data);
    EXPECT_EQ(helicopters.state, e_research_node_state::researched);
    EXPECT_EQ(planes.state, e_research_node_state::available);
    EXPECT_TRUE(library->find_definition("large_rotor")->unlocked);
    EXPECT_FALSE(library->find_definition("aircraft_engine")->unlocked);

    // A new session in the same process.
    game_data = {};
    library->active_research.push_back({e_research_node_type::component, 0, "gone"});
    for (const char* name : {"gyro", "gone", "turbine", "gyro"})
        library->add_local_research({e_research_node_type::component, 0, name});
    EXPECT_EQ(library->local_active_research.size(), 2u) << "each that there is, once";
    start_game();
    EXPECT_TRUE(library->active_research.empty() && library->local_active_research.empty());
    EXPECT_EQ(technology(0).state, e_research_node_state::available);
    EXPECT_FALSE(library->find_definition("large_rotor")->unlocked);
    EXPECT_EQ(library->definitions.size(), 2u);

    library->active_research.push_back({e_research_node_type::component, 0, "gone"});
    library->advance_research(network, 1);
    EXPECT_TRUE(library->active_research.empty());
}
