#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "render/base/resources/deferred_resources.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/save/save_task.h"
#include "scene/streaming/world_sync.h"
#include "scene/world_clock.h"
#include "serialisation/game_data.h"
#include "support/captured_log.h"
#include "support/game_session.h"
#include "support/process_state.h"
#include "support/run_until.h"
#include "support/stored_vehicle.h"
#include "support/test_folder.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <filesystem>
#include <gmock/gmock.h>

namespace
{

class ticks : public testing::Test
{
protected:
    ticks() { session.emplace(""); }

    void run(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            ++network.network_tick;
            session->logic.tick(session->platform, network, events, session->application_data);
        }
    }
    template <class payload> void tell(const payload& told)
    {
        session->logic.handle_game_to_logic_event(session->get_context(network, events),
                                                  c_event_game_to_logic::of<payload>(payload(told)));
    }

    // Adds a hollow two-meter cube that loads without a player nearby.
    c_vehicle_record& add_stored_box(const mm_vec3d& corner)
    {
        constexpr int size = 8;
        std::string blocks;
        for (int x = 0; x <= size; ++x)
            for (int y = 0; y <= size; ++y)
                for (int z = 0; z <= size; ++z)
                    if (x % size == 0 || y % size == 0 || z % size == 0)
                        blocks += block_at(x, y, z);
        c_vehicle_record& record = store_vehicle(session->scene, session->platform.file_system, corner, blocks);
        record.is_no_sleep = true;
        return record;
    }
    void load_vehicles()
    {
        stream_world(session->scene, session->platform.file_system, network);
        run(2);
    }

    test_folder folder;
    const scoped_process_state process{e_test_role::dedicated_server, &folder};
    std::optional<game_session> session;
    mm_network_api network;
    c_logic_to_game_queue events;
};

} // namespace

TEST_F(ticks, move_the_clock_and_the_bodies)
{
    mm_physics_scene& physics = *session->scene.physics;
    const mm_physics_scene_object_box* box = physics.create_box({0, 100, 0}, {1, 1, 1}, 10, 0, 0, false, true);
    const int32_t start = session->scene.clock->time;
    run(61);
    EXPECT_EQ(session->scene.clock->time - start, 60);
    const double fallen = 100 - box->transform.columns[3].xyz.y;
    EXPECT_NEAR(fallen, 4.9, 0.3); // after a second
}

TEST_F(ticks, paused_session_does_not_advance)
{
    run(1);
    const int32_t start = session->scene.clock->time;
    tell(c_event_game_to_logic_set_is_simulation_paused{true});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start);
    tell(c_event_game_to_logic_set_is_simulation_paused{false});
    tell(c_event_game_to_logic_debug_set_is_scene_paused{true});
    tell(c_event_game_to_logic_debug_scene_step{});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start + 1) << "a single step";
    session->logic.is_photo_mode = session->logic.is_photo_mode_paused = true;
    tell(c_event_game_to_logic_debug_set_is_scene_paused{false});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start + 6) << "nobody's photo stops a server";

    g_is_server = g_is_dedicated_server = false;
    tell(c_event_game_to_logic_set_is_simulation_paused{true});
    run(5);
    EXPECT_EQ(session->scene.clock->time, start + 11) << "a client keeps up with its server, whatever it shows";
}

TEST_F(ticks, save_once_more_when_asked_during_a_save)
{
    mm_network_peer& player = network.add_peer(1, 42);
    player.open_update(0, 16);
    session->scene.game_data->currency = 111;
    tell(c_event_game_to_logic_save_scene{});
    session->scene.game_data->currency = 222;
    session->scene.is_named_save_requested = true;
    session->scene.requested_save_name = "named";
    tell(c_event_game_to_logic_save_scene{});

    ASSERT_TRUE(poll_until([&] { return !session->logic.saver.save_task && !session->logic.saver.save_requested; },
                           [&] { run(1); }));
    mm_string named;
    ASSERT_TRUE(session->platform.file_system.read_user_text_file("saves/named/scene.xml", named));
    EXPECT_NE(named.view().find("currency=\"222\""), std::string::npos) << "the later save is the one asked for";
    const c_event_list& heard = *player.get_events();
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(static_cast<const c_server_to_client_event_chat_message&>(*heard[0]).message, "Saving Game..");
}

TEST_F(ticks, choose_the_physics_rate_by_the_time_spent_waiting)
{
    c_game_logic& logic = session->logic;
    const auto rate_after = [&](double milliseconds)
    {
        logic.physics_wait_samples = {}; // So many that the next real one hardly counts.
        for (uint32_t i = 0; i < c_game_logic::max_physics_wait_samples; ++i)
            logic.physics_wait_samples.push_back(static_cast<uint64_t>(milliseconds * 1'000'000));
        logic.physics_rate_countdown = 1;
        run(1);
        return logic.physics_rate;
    };
    EXPECT_EQ(rate_after(1.1), 120);
    EXPECT_EQ(rate_after(0.7), 120);
    EXPECT_EQ(rate_after(1.1), 60);
    EXPECT_EQ(rate_after(1.1), 60);
    EXPECT_EQ(rate_after(0.4), 120);
    EXPECT_EQ(rate_after(0.4), 180);
    EXPECT_EQ(rate_after(0.4), 180);
    session->application_data.physics_rate = 120;
    EXPECT_EQ(rate_after(1.1), 180) << "a fixed rate leaves it alone";
}

TEST_F(ticks, draw_the_trees_around_the_camera_also_without_a_character)
{
    g_is_dedicated_server = false;
    c_resource_manager_deferred resources;
    c_scene& scene = session->scene;
    scene.resources = &resources;
    scene.trees->add_tree(1, {40000, 10, 0});
    tell(c_event_game_to_logic_set_camera_controller_status{.position = {40000, 30, 0}});
    run(1);
    EXPECT_EQ(scene.trees->render_list.size(), 1u);
    session.reset(); // before the resources that it uses
}

TEST_F(ticks, drain_a_dropped_transponder)
{
    c_pseudo_object_table& dynamics = *session->scene.dynamics;
    c_pseudo_object& object = dynamics.add_object({}, e_dynamic_object_type::item);
    object.item = {.item = c_item_data::inventory_equipment_transponder, .oxygen = 0.002f, .is_active = true};
    dynamics.make_live(session->scene, object);
    auto& beacons = session->scene.env_data->transponders;
    mm_network_peer& player = network.add_peer(1, 1);
    player.open_update(0, 16);
    run(1);
    ASSERT_EQ(beacons.size(), 1u);
    EXPECT_TRUE(beacons[0]->is_transmitting);
    session->scene.clock->set_fast_forward(true); // sleep speeds up only the clock
    run(1);                                       // 100 units last half an hour: 0.0009 a tick
    session->scene.clock->set_fast_forward(false);
    EXPECT_TRUE(object.item.is_active);
    run(2);
    EXPECT_FALSE(object.item.is_active);
    EXPECT_EQ(object.item.oxygen, 0);
    EXPECT_FALSE(beacons[0]->is_transmitting);
    EXPECT_EQ(beacons[0].owner_count(), 1) << "only the list holds it";
    int updates = 0;
    for (const std::unique_ptr<c_server_to_client_event>& event : *player.get_events())
        updates += mm_string(get_event_name(static_cast<uint32_t>(event->type_id))) == "update_object";
    EXPECT_EQ(updates, 1) << "the players see that it went out";
}

TEST_F(ticks, drain_only_the_lamps_that_are_on_and_only_on_the_server)
{
    const struct
    {
        c_item_data::e_item item;
        bool is_active, is_server, drains;
    } cases[] = {{c_item_data::inventory_equipment_strobe_light, true, true, true},
                 {c_item_data::inventory_equipment_strobe_light_infrared, true, true, true},
                 {c_item_data::inventory_equipment_strobe_light, false, true, false},
                 {c_item_data::inventory_equipment_flashlight, true, true, false},
                 {c_item_data::inventory_equipment_transponder, true, false, false}};
    c_pseudo_object_table& dynamics = *session->scene.dynamics;
    for (const auto& lying : cases)
    {
        session->scene.physics->wait_for_step();
        g_is_server = lying.is_server;
        c_pseudo_object& object = dynamics.add_object({}, e_dynamic_object_type::item);
        object.item = {.item = lying.item, .oxygen = 50, .is_active = lying.is_active};
        dynamics.make_live(session->scene, object);
        run(2);
        EXPECT_EQ(object.item.oxygen < 50, lying.drains) << object.id;
        EXPECT_FALSE(object.item_beacon) << object.id;
    }
}

TEST_F(ticks, notify_players_waiting_to_spawn)
{
    mm_network_peer& player = network.add_peer(0, 0);
    player.open_update(0, 16);
    player.waiting_to_spawn = true;
    run(2);
    ASSERT_EQ(player.get_events()->size(), 1u);
    EXPECT_STREQ(get_event_name(static_cast<uint32_t>((*player.get_events())[0]->type_id)), "notify_ready_to_spawn");
}

TEST_F(ticks, distinguish_compartment_water_from_the_sea)
{
    c_scene& scene = session->scene;
    const c_water_sample open_sea = session->logic.sample_water_at({0, -50, 0});
    EXPECT_TRUE(open_sea.underwater && open_sea.below_ocean_surface && !open_sea.in_vehicle_water);
    EXPECT_NEAR(open_sea.depth, open_sea.water_level + 50, 1e-3);

    add_stored_box({0, 100, 0}).is_static = true;
    add_stored_box({0, -100, 0}).is_static = true;
    load_vehicles();
    c_vehicle_compartment& room = *scene.local_vehicles->entries[0]->vehicle->bodies[0]->simulation.compartments[0];
    room.fill = 0.5f;
    const c_water_sample low = session->logic.sample_water_at({1, 100.3, 1});
    EXPECT_TRUE(low.in_vehicle_water && low.underwater && !low.below_ocean_surface);
    EXPECT_NEAR(low.water_level, 101, 0.2);
    EXPECT_LT(low.depth, -80);
    const c_water_sample high = session->logic.sample_water_at({1, 101.7, 1});
    EXPECT_TRUE(high.in_vehicle_water && !high.underwater);
    const c_water_sample dry = session->logic.sample_water_at({1, -99, 1});
    EXPECT_TRUE(dry.in_vehicle_water && !dry.underwater && dry.below_ocean_surface);
}

TEST_F(ticks, fire_in_a_compartment_below_the_sea_reaches_those_inside)
{
    c_scene& scene = session->scene;
    add_stored_box({0, -100, 0}).is_static = true;
    load_vehicles();
    c_scene_vehicle_body& body = *scene.local_vehicles->entries[0]->vehicle->bodies[0];
    const c_voxel_face& wall = body.simulation.compartments[0]->faces[0];
    ASSERT_TRUE(body.fire.ignite(body.simulation, wall.voxel(), wall.kind));

    mm_mat4d inside;
    inside.columns[3].xyz = {1, -99, 1};
    c_pseudo_object& survivor = scene.dynamics->add_object(inside, e_dynamic_object_type::character);
    scene.dynamics->make_live(scene, survivor);
    run(3);
    EXPECT_TRUE(body.fire.outer_region.empty()) << "the sea puts out the hull";
    EXPECT_TRUE(survivor.live->character->is_near_fire);
    c_vehicle_local_container& vehicles = *scene.local_vehicles;
    EXPECT_THAT(vehicles.burning_bodies, testing::ElementsAre(&body));
    vehicles.remove_entry(vehicles.entries[0]->vehicle_id, *scene.dynamics, *scene.physics);
    EXPECT_TRUE(vehicles.burning_bodies.empty()) << "others may look for fires later in the same tick";
}

TEST_F(ticks, removed_vehicles_files_stay_until_the_save_ends)
{
    c_vehicle_record& record = add_stored_box({0, 100, 0});
    load_vehicles();
    mm_file_system& files = session->platform.file_system;
    files.delete_user_directory("working_server/vehicles"); // the save rewrites the files of loaded vehicles
    const auto synchronise = [&] { session->scene.range_table->update(session->scene, files, network); };

    session->logic.start_save(files, "");
    record.request_removal();
    synchronise();
    ASSERT_TRUE(session->logic.wait_for_save());
    EXPECT_TRUE(files.user_file_exists("saves/autosave_server/vehicles/1.xml.bin"));
    EXPECT_EQ(session->scene.vehicles->records.size(), 1u);
    synchronise();
    EXPECT_TRUE(session->scene.vehicles->records.empty());
    session->scene.local_vehicles->jobs.finish_all();
    EXPECT_FALSE(files.user_file_exists(get_vehicle_state_file_path(1)));
}

TEST_F(ticks, log_names_each_of_many_vehicles_that_addons_remove_in_few_lines)
{
    constexpr uint32_t count = 200;
    for (uint32_t i = 0; i < count; ++i)
        session->scene.vehicles->add_record({}).spawner_account = 77;
    const captured_log log;
    for (uint32_t id = 1; id <= count; ++id)
        session->logic.script_operators.despawn_vehicle(network, id, /*is_instant*/ true);
    run(2);
    EXPECT_EQ(std::ranges::count(log.text(), '\n'), 10);
    for (uint32_t id = 1; id <= count; ++id)
        EXPECT_THAT(log.text(), testing::ContainsRegex(" " + std::to_string(id) + "[,.]"));
}

TEST_F(ticks, failed_save_is_reported_and_not_copied)
{
    mm_network_peer& player = network.add_peer(1, 42);
    player.open_update(0, 16);
    mm_file_system& files = session->platform.file_system;
    files.delete_user_directory("working_server");
    ASSERT_TRUE(files.write_user_text_file("working_server", "in the way"));
    session->scene.is_named_save_requested = true;
    session->scene.requested_save_name = "named";
    tell(c_event_game_to_logic_save_scene{});
    session->logic.saver.save_task->wait();
    run(1);
    EXPECT_FALSE(has_save(files, "named"));
    ASSERT_EQ(player.get_events()->size(), 1u);
    EXPECT_EQ(static_cast<const c_server_to_client_event_chat_message&>(*(*player.get_events())[0]).message,
              "Save failed");

    session->scene.is_script_reload_requested = true;
    tell(c_event_game_to_logic_save_scene{});
    session->logic.saver.save_task->wait();
    run(1);
    ASSERT_EQ(player.get_events()->size(), 3u);
    EXPECT_EQ(static_cast<const c_server_to_client_event_chat_message&>(*(*player.get_events())[2]).message,
              "The scripts were not reloaded, because the world couldn't be saved.");
}

TEST_F(ticks, administrators_read_once_that_automatic_saves_fail_and_once_that_they_work_again)
{
    const auto join = [&](uint16_t id, bool is_admin) -> mm_network_peer&
    {
        mm_network_peer& player = network.add_peer(id, id);
        player.state = mm_network_peer::joined;
        player.is_admin = is_admin;
        player.open_update(0, 16);
        network.joined_peers.push_back(&player);
        return player;
    };
    const auto save = [&]
    {
        tell(c_event_game_to_logic_save_scene{});
        session->logic.saver.save_task->wait();
        run(2);
    };
    const auto read_chat = [](mm_network_peer& player)
    {
        std::string lines;
        for (const auto& event : *player.get_events())
            if (const auto* const line = dynamic_cast<const c_server_to_client_event_chat_message*>(event.get()))
                lines += std::string(line->message.view().substr(0, 23)) + '|';
        return lines;
    };
    mm_network_peer& admin = join(1, true);
    mm_network_peer& player = join(2, false);
    mm_file_system& files = session->platform.file_system;
    files.delete_user_directory("working_server");
    ASSERT_TRUE(files.write_user_text_file("working_server", "in the way"));
    save();
    save();
    EXPECT_EQ(read_chat(admin), "The automatic save fail|");
    mm_network_peer& late = join(3, true);
    run(2);
    EXPECT_EQ(read_chat(late), "The automatic save fail|");
    std::filesystem::remove(server_directory_override().c_str() + std::string("working_server"));
    save();
    save();
    EXPECT_EQ(read_chat(admin), "The automatic save fail|The world is saved agai|Somebody deleted the fo|")
        << "the working folder was replaced";
    EXPECT_EQ(read_chat(player), "");
}

TEST_F(ticks, unlock_each_component_once)
{
    c_scene& scene = session->scene;
    scene.game_data->unlocked_components = {"DOOR"};
    session->logic.unlock_all_components();
    EXPECT_TRUE(scene.tech_tree->find_definition("hatch")->unlocked);
    const auto is_door = [](const mm_string& name) { return name == "DOOR" || name == "door"; };
    EXPECT_EQ(std::ranges::count_if(scene.game_data->unlocked_components, is_door), 1);
    EXPECT_FALSE(scene.game_data->is_component_unlocked("winch_b")) << "a second half is never unlocked";
}

TEST_F(ticks, unlock_all_rule_leaves_research_unchanged)
{
    c_scene& scene = session->scene;
    scene.game_data->unlocked_components = {"DOOR"};
    get_game_mode_settings().unlock_all_components = false;
    tell(c_event_game_to_logic_unlock_components{});
    EXPECT_TRUE(get_game_mode_settings().unlock_all_components);
    EXPECT_EQ(scene.game_data->unlocked_components.size(), 1u);
    EXPECT_TRUE(scene.tech_tree->find_definition("door")->unlocked);
    EXPECT_FALSE(scene.tech_tree->find_definition("hatch")->unlocked);
}

TEST_F(ticks, post_research_progress_once_per_second)
{
    c_vehicle_component_definition_library& tech_tree = *session->scene.tech_tree;
    const c_research_node& node =
        **std::ranges::find_if(tech_tree.research_nodes, [](const auto& any)
                               { return any->type == e_research_node_type::technology && any->ticks > 100; });
    tech_tree.add_local_research({node.type, static_cast<int32_t>(node.tech_id), "", node.ticks - 100});
    run(120);
    std::vector<uint32_t> left;
    for (std::unique_ptr<c_event_logic_to_game> event; events.pop(event);)
    {
        if (const auto* research = event->get_if<c_event_logic_to_game_set_active_research>())
            left.push_back(node.ticks - research->ticks);
    }
    EXPECT_EQ(left, (std::vector<uint32_t>{41, 0}));
}

TEST_F(ticks, save_becomes_the_resume_save_except_on_a_dedicated_server)
{
    for (const bool is_dedicated : {true, false})
    {
        session->scene.physics->wait_for_step();
        g_is_dedicated_server = is_dedicated;
        tell(c_event_game_to_logic_save_scene{});
        session->logic.saver.save_task->wait();
        run(1);
        bool is_told = false;
        for (std::unique_ptr<c_event_logic_to_game> event; events.pop(event);)
            is_told |= event->is<c_event_logic_to_game_set_resume_save_name>();
        EXPECT_EQ(is_told, !is_dedicated);
    }
}

// Departed players' characters stay in the world, perhaps hundreds of them. The abuse benchmark measures their cost.
TEST_F(ticks, characters_of_departed_players_rest)
{
    constexpr uint32_t count = 200;
    constexpr int32_t all_groups = 0xFFFF;
    c_scene& scene = session->scene;
    scene.physics->create_box({30000, 98, 30000}, {100, 2, 100}, 0, 0, 0, false, false);
    std::vector<c_pseudo_object*> records;
    for (uint32_t i = 0; i < count; ++i)
    {
        mm_mat4d place;
        place.columns[3].xyz = {29980 + 2.0 * (i % 20), 101, 29980 + 2.0 * (i / 20)};
        c_pseudo_object& record = scene.dynamics->spawn_character(place, e_char_type::npc, 0, 0, {});
        record.char_steam_id = 1000 + i;
        scene.dynamics->unregister_object(record);
        scene.add_live_object(network, record);
        records.push_back(&record);
    }
    const auto count_resting = [&] // a few are looking around
    {
        return std::ranges::count_if(records, [](const c_pseudo_object* record)
                                     { return record->get_character()->get_body()->is_asleep; });
    };
    for (c_pseudo_object* const record : records)
        record->char_network_peer_id = 7;
    run(160);
    EXPECT_EQ(count_resting(), 0);
    for (c_pseudo_object* const record : records)
        record->char_network_peer_id = c_pseudo_object::no_peer;
    run(110);
    EXPECT_GT(count_resting(), count * 9 / 10);

    // Something hits the first one, the ground under the second vanishes, and the owner of the third comes back.
    mm_physics_scene_object* const ball = scene.physics->create_box(
        records[0]->get_position() - mm_vec3d{2, 0, 0}, {0.3f, 0.3f, 0.3f}, 200, all_groups, -1, false, true);
    scene.physics->set_linear_velocity(ball, {10, 0, 0});
    records[1]->get_character()->set_position(*scene.physics, {30500, 150, 30000});
    records[2]->char_network_peer_id = 7;
    const mm_vec3d hit_place = records[0]->get_position();
    run(70);
    EXPECT_GT(vec3d_distance(records[0]->get_position(), hit_place), 0.2);
    EXPECT_LT(records[1]->get_position().y, 149.9) << "it notices within a second";
    EXPECT_FALSE(records[2]->get_character()->get_body()->is_asleep);
}
