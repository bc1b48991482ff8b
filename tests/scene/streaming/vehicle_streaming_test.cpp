#include "scene/streaming/vehicle_streaming.h"

#include "foundation/io/file_system.h"
#include "network/events/interface_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "support/captured_log.h"
#include "support/near.h"
#include "support/run_until.h"
#include "support/stored_vehicle.h"
#include "support/test_addon.h"
#include "support/test_folder.h"
#include "support/values.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <gtest/gtest.h>

namespace
{
// A world with one player, who starts at its middle.
class vehicle_streaming : public testing::Test
{
protected:
    vehicle_streaming()
    {
        g_is_server = true;
        server_directory_override() = folder.path + "/";
        scene.physics->init(nullptr, nullptr);
        scene.tech_tree->load_definitions(files);
        player.character = &scene.dynamics->spawn_character(at(0, 0, 0), e_char_type::player, 0, 0, {});
        scene.dynamics->unregister_object(*player.character); // no search finds it
        player.state = mm_network_peer::joined;
    }
    ~vehicle_streaming() override
    {
        g_is_server = false;
        server_directory_override() = mm_string();
    }

    c_vehicle_record& add_vehicle(const mm_mat4d& transform, const std::string& components)
    {
        return store_vehicle(scene, files, transform.columns[3].xyz, components);
    }
    // A search for what is to be loaded, and time to load it.
    void search()
    {
        player.open_update(0, 16);
        stream_world(scene, files, network);
        scene.physics->apply_commands();
    }

    test_folder folder;
    mm_file_system files;
    mm_network_api network;
    mm_network_peer& player = network.add_peer(1, 42);
    c_scene scene;
};

constexpr const char* two_blocks =
    R"(<c><o r="1,0,0,0,1,0,0,0,1"/></c><c><o r="1,0,0,0,1,0,0,0,1"><vp x="4"/></o></c>)";
} // namespace

TEST_F(vehicle_streaming, keeps_vehicles_where_they_were_left)
{
    c_vehicle_record& record = add_vehicle(at(100, 5, 0), two_blocks);
    search();
    ASSERT_TRUE(record.entry);
    mm_mat4d transform;
    ASSERT_TRUE(scene.local_vehicles->get_vehicle_transform(record.id, transform));
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    EXPECT_TRUE(near(vehicle.bodies[0]->physics_object->transform.columns[3].xyz, {100.5, 5, 0}, 1e-6));
    vehicle.bodies[0]->components[1]->damage = 3;

    for (int visit = 0; visit < 3; ++visit)
    {
        scene.post_physics_sync();
        player.sync_position = {5000, 0, 0};
        search();
        EXPECT_FALSE(record.entry) << "left behind";
        EXPECT_EQ(scene.physics->compound_shapes.size(), 0u);
        player.sync_position = {};
        search();
        ASSERT_TRUE(record.entry);
        const c_scene_vehicle_body& body = *record.entry->vehicle->bodies[0];
        EXPECT_TRUE(near(body.physics_object->transform.columns[3].xyz, {100.5, 5, 0}, 1e-5)) << visit;
        EXPECT_EQ(body.components[1]->damage, 3u);
    }

    scene.local_vehicles->is_being_saved = true;
    player.sync_position = {5000, 0, 0};
    search();
    EXPECT_TRUE(record.entry) << "not while it's being saved";

    record.request_removal();
    search();
    EXPECT_FALSE(record.entry);
}

TEST_F(vehicle_streaming, leaves_files_alone_that_hold_more_than_it_knows)
{
    c_vehicle_record& missing = add_vehicle(at(100, 5, 0), R"(<c d="gone"><o/></c><c><o r="1,0,0,0,1,0,0,0,1"/></c>)");
    const mm_string state_path = get_vehicle_state_file_path(missing.id);
    const mm_string state = R"(<vehicle_state><b_0><c_0 damage="9"/></b_0></vehicle_state>)";
    ASSERT_TRUE(files.write_user_text_file(state_path, state));
    missing.is_first_spawn = false;
    c_vehicle_record& overlapping =
        add_vehicle(at(150, 5, 0), R"(<c><o r="1,0,0,0,1,0,0,0,1"/></c><c><o r="1,0,0,0,1,0,0,0,1" sc="6"/></c>)");
    overlapping.is_first_spawn = false;
    mm_string overlapping_file;
    ASSERT_TRUE(files.read_user_text_file_bin(get_vehicle_file_path(overlapping.id), overlapping_file));
    c_vehicle_record& damaged = add_vehicle(at(200, 5, 0), "<c");
    const c_vehicle_record& new_one = add_vehicle(at(300, 5, 0), R"(<c d="gone"><o/></c>)");
    search();
    ASSERT_TRUE(missing.entry);
    EXPECT_TRUE(new_one.is_first_spawn) << "it hasn't really been there";
    EXPECT_EQ(missing.entry->vehicle->bodies[0]->components[0]->damage, 0u) << "the state was another one's";
    EXPECT_FALSE(damaged.entry);
    player.sync_position = {5000, 0, 0};
    search();
    EXPECT_FALSE(missing.entry);
    mm_string kept;
    EXPECT_TRUE(files.read_user_text_file(state_path, kept));
    EXPECT_EQ(kept, state);
    EXPECT_TRUE(files.read_user_text_file_bin(get_vehicle_file_path(damaged.id), kept));
    EXPECT_TRUE(files.read_user_text_file_bin(get_vehicle_file_path(overlapping.id), kept));
    EXPECT_EQ(kept, overlapping_file) << "the definition of a component has grown, and may change back";
}

TEST_F(vehicle_streaming, leaves_files_alone_while_a_definition_has_another_type)
{
    c_vehicle_record& record = add_vehicle(at(100, 5, 0), R"(<c d="battery_small"><o r="1,0,0,0,1,0,0,0,1"/></c>)");
    search();
    ASSERT_TRUE(record.entry);
    const auto leave = [&]
    {
        player.sync_position = {5000, 0, 0};
        search();
        EXPECT_FALSE(record.entry);
        mm_string state;
        EXPECT_TRUE(files.read_user_text_file(get_vehicle_state_file_path(record.id), state));
        return std::string(state.view());
    };
    std::string state = leave();
    const size_t type = state.find("definition_type=\"") + std::strlen("definition_type=\"");
    ASSERT_LT(type, state.size()) << state;
    state.insert(type, "9"); // as if a battery had been something else
    ASSERT_TRUE(files.write_user_text_file(get_vehicle_state_file_path(record.id), state.c_str()));

    const captured_log log;
    player.sync_position = {};
    search();
    ASSERT_TRUE(record.entry);
    EXPECT_NE(log.text().find("no longer fit: battery_small"), std::string::npos) << log.text();
    EXPECT_EQ(leave(), state);
}

TEST_F(vehicle_streaming, tells_the_addons_what_comes_and_goes)
{
    test_addon addon(*scene.scripts);
    const auto heard_after_a_search = [&]
    {
        search();
        scene.scripts->tick({}, 1);
        return addon.take_calls();
    };
    add_vehicle(at(100, 5, 0), two_blocks);
    add_vehicle(at(200, 5, 0), two_blocks).is_discard = true;
    EXPECT_THAT(heard_after_a_search(), testing::ElementsAre("onVehicleLoad 1", "onVehicleLoad 2"));
    player.sync_position = {5000, 0, 0};
    EXPECT_THAT(heard_after_a_search(),
                testing::ElementsAre("onVehicleUnload 2", "onVehicleDespawn 2 -1", "onVehicleUnload 1"));

    add_vehicle(at(-5000, 5, 0), two_blocks).is_discard = true; // as after a restart
    EXPECT_THAT(heard_after_a_search(), testing::ElementsAre("onVehicleDespawn 3 -1"));
    EXPECT_EQ(scene.vehicles->find_record(3), nullptr);
}

TEST_F(vehicle_streaming, a_fire_is_as_it_was_left_whatever_the_vehicle_came_with)
{
    c_vehicle_record& record = add_vehicle(at(100, 5, 0), R"(<c><o r="1,0,0,0,1,0,0,0,1"/></c></components>
        <outer_compartment_fires count="1"><active_fire0><nodes><f type="2" active="true"/></nodes></active_fire0>
        </outer_compartment_fires><components>)");
    const auto come_back = [&]() -> c_scene_vehicle_body&
    {
        player.sync_position = {5000, 0, 0};
        search();
        player.sync_position = {};
        search();
        return *record.entry->vehicle->bodies[0];
    };
    c_scene_vehicle_body& body = come_back();
    ASSERT_EQ(body.fire.active_faces.size(), 1u);
    body.fire.active_faces[0]->timer = 123;
    body.fire.ignite(body.simulation, {}, 0);
    scene.post_physics_sync();

    c_vehicle_body_fire& fire = come_back().fire;
    ASSERT_EQ(fire.active_faces.size(), 2u);
    EXPECT_EQ(fire.active_faces[0]->timer, 123u);
    fire.clear();
    scene.post_physics_sync();
    EXPECT_EQ(come_back().fire.count_cells(), 0u);
}

TEST_F(vehicle_streaming, brings_and_takes_a_vehicle_together_with_what_lies_on_it)
{
    c_vehicle_record& ship = add_vehicle(at(1920, 5, 0), block_at(-60, 0, 0) + block_at(60, 0, 0));
    ship.bounds = {{-30, 0, 0}, {30, 1, 1}};
    const c_vehicle_record& apart = add_vehicle(at(1920, 5, 50), two_blocks);
    const c_pseudo_object& near_crate = *scene.dynamics->spawn_object(at(1895, 6, 0), e_dynamic_object_type::loot);
    const c_pseudo_object& far_crate = *scene.dynamics->spawn_object(at(1945, 6, 0), e_dynamic_object_type::loot);
    ASSERT_TRUE(poll_until([&] { return near_crate.live != nullptr; },
                           [&] { scene.range_table->update(scene, files, network); }));
    EXPECT_TRUE(scene.local_vehicles->find_vehicle(ship.id)) << "in the same update";
    EXPECT_TRUE(far_crate.live);
    EXPECT_FALSE(apart.entry);

    player.sync_position = {-190, 0, 0}; // the near crate alone would stay
    search();
    EXPECT_FALSE(ship.entry || near_crate.live || far_crate.live);
}

TEST_F(vehicle_streaming, loads_a_ship_that_never_sleeps_together_with_its_cargo)
{
    c_vehicle_record& ship = add_vehicle(at(9000, 5, 0), two_blocks);
    ship.is_no_sleep = true;
    const c_pseudo_object& crate = *scene.dynamics->spawn_object(at(9000, 5.5, 0), e_dynamic_object_type::loot);
    search();
    EXPECT_TRUE(ship.entry && crate.live);
}

TEST_F(vehicle_streaming, keeps_the_surroundings_of_a_vehicle_that_never_sleeps)
{
    add_vehicle(at(9000, 5, 0), two_blocks).is_no_sleep = true;
    const c_vehicle_record& neighbour = add_vehicle(at(10000, 5, 0), two_blocks);
    const c_pseudo_object& crate = *scene.dynamics->spawn_object(at(8000, 0, 0), e_dynamic_object_type::loot);
    const c_vehicle_record& distant = add_vehicle(at(11000, 5, 0), two_blocks);
    for (int round = 0; round < 3; ++round)
        search();
    EXPECT_TRUE(neighbour.entry && crate.live);
    EXPECT_FALSE(distant.entry);
}

TEST_F(vehicle_streaming, removes_a_discarded_vehicle_that_never_sleeps_when_the_players_leave)
{
    const std::string active_block = R"(<c d="no_sleep"><o r="1,0,0,0,1,0,0,0,1"/></c>)";
    const uint32_t by_part = add_vehicle(at(100, 5, 0), active_block.c_str()).id;
    c_vehicle_record& by_addon = add_vehicle(at(200, 5, 0), two_blocks);
    by_addon.is_no_sleep = true;
    const c_vehicle_record& neighbor = add_vehicle(at(300, 5, 0), two_blocks);
    const auto search_and_refresh = [&]
    {
        search();
        scene.vehicles->refresh_from_container(*scene.local_vehicles);
    };
    search_and_refresh();
    player.sync_position = {5000, 0, 0};
    search_and_refresh();
    ASSERT_TRUE(scene.vehicles->find_record(by_part)->entry && by_addon.entry && neighbor.entry);

    player.sync_position = {};
    for (const uint32_t id : {by_part, by_addon.id})
        scene.vehicles->find_record(id)->is_discard = true;
    search_and_refresh();
    EXPECT_TRUE(scene.vehicles->find_record(by_part)->entry && by_addon.entry) << "a player is near";
    player.sync_position = {5000, 0, 0};
    search_and_refresh();
    search_and_refresh();
    EXPECT_EQ(scene.vehicles->records.size(), 1u);
    EXPECT_FALSE(neighbor.entry);
}

TEST_F(vehicle_streaming, warns_once_of_vehicles_that_no_workbench_holds)
{
    const auto count_warnings = [&]
    {
        search();
        return std::ranges::count_if(
            *player.get_events(), [](const auto& event)
            { return event->type_id == network_record_id<c_server_to_client_event_add_hud_notification>; });
    };
    const auto add_beam = [&](int length) -> c_vehicle_record&
    { return add_vehicle(at(100, 5, 0), block_at(0, 0, 0) + block_at(length, 0, 0)); };
    add_beam(149);
    EXPECT_EQ(count_warnings(), 0);
    add_beam(150).is_static = true;
    EXPECT_EQ(count_warnings(), 0);
    add_beam(150);
    EXPECT_EQ(count_warnings(), 1);
    player.sync_position = {5000, 0, 0};
    search();
    player.sync_position = {};
    EXPECT_EQ(count_warnings(), 0) << "it is loaded again";

    constexpr uint64_t other_account = 43;
    for (const auto& [owner, expected] : {std::pair{other_account, 1}, {other_account, 0}, {player.steam_id, 1}})
        for (int vehicle = 0; vehicle < (owner == player.steam_id ? 2 : 1); ++vehicle)
        {
            add_beam(150).spawner_account = owner;
            EXPECT_EQ(count_warnings(), expected) << "vehicle " << vehicle << " of account " << owner;
        }
}
