// Ropes, hoses and cables between two vehicles.
#include "game/game_logic.h"
#include "game_states/simulation/simulation_state.h"
#include "network/requests/equipment_requests.h"
#include "scene/events/logic_to_game_events.h"
#include "server/world/world_session.h"
#include "support/sample_file.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/ropes/ropes.h"

namespace
{

class ropes : public world_session
{
protected:
    static constexpr mm_vec3i hook_voxel = {2, 4, 0};

    // Two boats lie 8 m apart.
    void tie_boats(const char* hook, e_rope_type type)
    {
        const std::string boat = hollow_box(6, 4, 12) + part_at(hook, hook_voxel.x, hook_voxel.y, hook_voxel.z);
        tug = add_vehicle(boat, sea + mm_vec3d{100, 0, 0});
        barge = add_vehicle(boat, sea + mm_vec3d{100, 0, 8});
        for (const c_scene* const world : {&scene, &seen()})
            world->ropes->add_pending_rope(tug, hook_voxel, barge, hook_voxel, type, 10);
        ASSERT_TRUE(
            run_until([&] { return scene.ropes->active.size() == 1 && seen().ropes->active.size() == 1; }, 100));
    }
    // Each design has its hook at the origin.
    void connect(vehicle_design source, vehicle_design target, e_rope_type type)
    {
        c_game_mode_settings& rules = server.settings.mode;
        rules.infinite_batteries = rules.infinite_fuel = false;
        tug = add_vehicle_file(source.make_static().to_xml().c_str(), sea + mm_vec3d{100, 30, 0});
        barge = add_vehicle_file(target.make_static().to_xml().c_str(), sea + mm_vec3d{100, 30, 8});
        scene.ropes->add_pending_rope(tug, {}, barge, {}, type, 10);
        run(2);
        ASSERT_EQ(scene.ropes->active.size(), 1u);
    }
    void restart_with_boats()
    {
        restart();
        wait_for_vehicle(tug);
        wait_for_vehicle(barge);
    }
    // Both vehicles are unloaded in between.
    void leave_and_return()
    {
        stop_client(*client);
        ASSERT_TRUE(run_until([&] { return scene.local_vehicles->entries.empty(); }, 100000));
        EXPECT_EQ(scene.ropes->inactive.size(), 1u);
        client = &start_client(2);
        ASSERT_TRUE(run_until([&] { return seen().local_player != nullptr; }));
        teleport_player(sea);
        ASSERT_TRUE(
            run_until([&] { return scene.ropes->active.size() == 1 && seen().ropes->active.size() == 1; }, 100000));
    }
    void despawn_barge()
    {
        const c_scene_vehicle_component_rope_hook& hook = *scene.ropes->active[0]->anchor_a.hook;
        EXPECT_EQ(hook.partner, scene.ropes->active[0]->anchor_b.hook);
        scene.vehicles->find_record(barge)->request_removal();
        ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, barge) && !find_vehicle(seen(), barge); }));
        run(10);
        EXPECT_EQ(hook.partner, nullptr);
        EXPECT_TRUE(scene.ropes->active.empty() && scene.ropes->inactive.empty() && seen().ropes->active.empty());
    }
    void expect_no_ropes_after_reload(uint32_t vehicle_id)
    {
        ASSERT_TRUE(run_until([&] { return !find_vehicle(seen(), vehicle_id); }));
        wait_for_vehicle(vehicle_id);
        run(10);
        EXPECT_TRUE(scene.ropes->active.empty());
        EXPECT_TRUE(seen().ropes->active.empty());
    }
    // Returns the world of a new client that waits for the tug.
    const c_scene& join_without_tug()
    {
        // The server sends no design while it is being written.
        const std::shared_ptr<c_vehicle_sent_design> design = scene.local_vehicles->find_entry(tug)->sent_design;
        design->compressed.free();
        design->is_being_written = true;
        const c_scene& late = *start_client(3).application.scene;
        EXPECT_TRUE(run_until([&] { return late.local_player != nullptr; }));
        return late;
    }
    void take_rope_off_barge()
    {
        const uint32_t player = get_player().character->id;
        teleport_player(mat4d_get_translation(get_body(barge).transform) + mm_vec3d{0, 2, 0});
        client->ask<c_client_to_server_request_use_rope_hook>(c_component_address{barge, 0, hook_voxel}, 0,
                                                              c_item_data(), false);
        ASSERT_TRUE(run_until(
            [&] { return scene.ropes->find_held_rope(player) && seen().ropes->find_held_rope(player); }, 100));
    }
    double get_z(uint32_t vehicle_id) const { return mat4d_get_translation(get_body(vehicle_id).transform).z; }
    void expect_towing()
    {
        const double start = get_z(barge);
        for (int tick = 0; tick < 900; ++tick, run(1))
            scene.physics->set_linear_velocity(&get_body(tug), {0, 0, -2});
        EXPECT_LT(get_z(barge), start - 10);
        EXPECT_LT(get_z(barge) - get_z(tug), 15);
    }

    uint32_t tug = 0, barge = 0;
};

using ropes_slow = ropes;

} // namespace

TEST_F(ropes, one_boat_tows_another)
{
    tie_boats("rope_hook", e_rope_type::rope);
    expect_towing();
}

TEST_F(ropes, hose_that_is_as_long_as_the_gap_does_not_pull_boats_together)
{
    constexpr mm_vec3i anchor = {-4, 7, -10};
    const std::string boat = read_sample("fishing_boat");
    tug = add_vehicle_file(boat.c_str(), sea + mm_vec3d{100, 0, 0});
    barge = add_vehicle_file(boat.c_str(), sea + mm_vec3d{107, 0, 0});
    run(120);
    const auto get_gap = [&]
    { return vec3d_distance(get_body(tug).transform.columns[3].xyz, get_body(barge).transform.columns[3].xyz); };
    const double gap = get_gap();
    scene.ropes->add_pending_rope(tug, anchor, barge, anchor, e_rope_type::hose, static_cast<float>(gap));
    run(180);
    EXPECT_EQ(scene.ropes->active.size(), 1u);
    EXPECT_GT(get_gap(), gap - 1);
}

TEST_F(ropes, player_near_a_hose_that_comes_off_is_notified)
{
    tie_boats("rope_hook_fluid", e_rope_type::hose);
    teleport_player(mat4d_get_translation(get_body(barge).transform) + mm_vec3d{0, 2, 0});
    mm_string notice;
    client->application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* const shown = event.get_if<c_event_logic_to_game_notification>())
            notice = shown->title;
    };
    for (int tick = 0; tick < 1200 && !scene.ropes->active.empty(); ++tick, run(1))
        scene.physics->set_linear_velocity(&get_body(tug), {0, 0, -10});
    EXPECT_TRUE(run_until([&] { return notice == "A hose came off"; }, 60)) << notice.c_str();
    client->application.on_logic_to_game_event = nullptr;
}

TEST_F(ropes, rope_holds_after_being_saved_and_read_back)
{
    tie_boats("rope_hook", e_rope_type::rope);
    mm_archive writer(e_archive_format::binary, true);
    scene.ropes->serialize(writer);
    mm_buffer saved;
    writer.get_output_buffer(saved);
    scene.ropes->destroy_vehicle_ropes(*scene.physics, tug);

    mm_archive reader(e_archive_format::binary, false);
    reader.load_buffer(saved);
    scene.ropes->serialize(reader);
    scene.ropes->activate_vehicle_ropes(tug);
    ASSERT_TRUE(run_until([&] { return scene.ropes->active.size() == 1; }, 10));
    expect_towing();
}

TEST_F(ropes, rope_is_kept_while_its_vehicles_are_unloaded)
{
    tie_boats("rope_hook", e_rope_type::rope);
    leave_and_return();
    expect_towing();
}

TEST_F(ropes, cable_parts_when_one_vehicle_is_despawned)
{
    tie_boats("rope_hook_composite", e_rope_type::cable);
    despawn_barge();
}

TEST_F(ropes, script_ropes_two_hooks_of_a_vehicle_that_is_still_loading)
{
    constexpr mm_vec3i first = {0, 1, 0}, second = {0, 1, 8}, designed[] = {{2, 1, 0}, {2, 1, 8}};
    vehicle_design raft;
    raft.fill({0, 0, 0}, {2, 0, 8});
    for (const mm_vec3i& hook : {first, second, designed[0], designed[1]})
        raft.add("rope_hook", hook);
    raft.link(designed[0], designed[1], e_logic_node_type::rope);
    const uint32_t id = place_vehicle(placed_at(sea + mm_vec3d{50, 0, 0}), raft.to_xml());
    ASSERT_TRUE(run_until([&] { return find_vehicle(scene, id) != nullptr; }));
    ASSERT_FALSE(find_vehicle(seen(), id));
    server.application.simulation->game_logic.script_operators.spawn_vehicle_rope(
        {.vehicle_id = id, .voxel = first}, {.vehicle_id = id, .voxel = second}, 10, 0);
    wait_for_vehicle(id);
    run(10);
    EXPECT_EQ(scene.ropes->active.size(), 2u);
    EXPECT_EQ(seen().ropes->active.size(), 2u);
}

TEST_F(ropes, new_boat_keeps_its_rope_where_it_still_loads_as_a_script_moves_it)
{
    constexpr mm_vec3i first = {0, 1, 0}, second = {0, 1, 8};
    vehicle_design raft;
    raft.fill({0, 0, 0}, {2, 0, 8}).add("rope_hook", first).add("rope_hook", second);
    raft.link(first, second, e_logic_node_type::rope);
    const uint32_t id = place_vehicle(placed_at(sea + mm_vec3d{50, 0, 0}), raft.to_xml());
    ASSERT_TRUE(run_until([&] { return find_vehicle(scene, id) != nullptr; }));
    ASSERT_FALSE(find_vehicle(seen(), id));
    ASSERT_TRUE(server.application.simulation->game_logic.script_operators.set_vehicle_pos(
        network, id, placed_at(sea + mm_vec3d{50, 0, 20}), /*is_safe*/ false));
    ASSERT_TRUE(run_until([&] { return !find_vehicle(scene, id); }));
    wait_for_vehicle(id);
    run(10);
    EXPECT_EQ(scene.ropes->active.size(), 1u);
    EXPECT_EQ(seen().ropes->active.size(), 1u);
}

TEST_F(ropes, script_ropes_vehicles_that_it_has_just_spawned)
{
    c_script_operators& script = server.application.simulation->game_logic.script_operators;
    const std::string boat = hollow_box(6, 4, 12) + part_at("rope_hook", hook_voxel.x, hook_voxel.y, hook_voxel.z);
    for (const bool is_loaded_first : {false, true}) // on the server
    {
        const uint32_t count = scene.ropes->active.size() + 1;
        const auto spawn = [&](double z) {
            return place_vehicle(placed_at(sea + mm_vec3d{count * 50.0, 0, z}), vehicle_text({boat}));
        };
        tug = spawn(0);
        barge = spawn(8);
        ASSERT_TRUE(
            run_until([&] { return !is_loaded_first || (find_vehicle(scene, tug) && find_vehicle(scene, barge)); }));
        EXPECT_FALSE(find_vehicle(seen(), tug) || find_vehicle(seen(), barge));
        script.spawn_vehicle_rope({.vehicle_id = tug, .voxel = hook_voxel}, {.vehicle_id = barge, .voxel = hook_voxel},
                                  10, 0);
        wait_for_vehicle(tug);
        wait_for_vehicle(barge);
        run(10);
        EXPECT_EQ(scene.ropes->active.size(), count);
        EXPECT_EQ(seen().ropes->active.size(), count);
    }
}

TEST_F(ropes, rope_to_a_boat_that_a_script_moves_is_gone_for_all)
{
    tie_boats("rope_hook", e_rope_type::rope);
    ASSERT_TRUE(server.application.simulation->game_logic.script_operators.set_vehicle_pos(
        network, barge, placed_at(sea + mm_vec3d{0, 0, 100}), /*is_safe*/ false));
    expect_no_ropes_after_reload(barge);
}

TEST_F(ropes, boat_that_a_script_resets_loses_its_new_ropes_for_all)
{
    constexpr mm_vec3i first = {0, 1, 0}, second = {0, 1, 8};
    vehicle_design raft;
    raft.fill({0, 0, 0}, {2, 0, 8}).add("rope_hook", first).add("rope_hook", second);
    tug = add_vehicle_file(raft.to_xml().c_str(), sea + mm_vec3d{50, 0, 0});
    barge = add_vehicle_file(raft.to_xml().c_str(), sea + mm_vec3d{50, 0, 8});
    for (const c_scene* const world : {&scene, &seen()})
    {
        world->ropes->add_pending_rope(tug, first, tug, second, e_rope_type::rope, 10);
        world->ropes->add_pending_rope(tug, first, barge, first, e_rope_type::rope, 10);
    }
    ASSERT_TRUE(run_until([&] { return scene.ropes->active.size() == 2 && seen().ropes->active.size() == 2; }, 100));
    server.application.simulation->game_logic.script_operators.reset_vehicle_state(network, server.platform.file_system,
                                                                                   tug);
    expect_no_ropes_after_reload(tug);
}

TEST_F(ropes, rope_to_a_voxel_without_a_hook_is_dropped)
{
    tie_boats("rope_hook_fluid", e_rope_type::hose);
    scene.ropes->add_pending_rope(tug, {0, 0, 0}, barge, {0, 0, 0}, e_rope_type::rope, 10);
    run(5);
    EXPECT_EQ(scene.ropes->active.size(), 1u);
    EXPECT_TRUE(scene.ropes->inactive.empty());
}

TEST_F(ropes, winch_runs_at_most_at_the_speed_that_the_editor_offers)
{
    connect(vehicle_design().add("rope_hook_winch", {}, R"(input_velocity="-1000")"),
            vehicle_design().add("rope_hook", {}), e_rope_type::rope);
    server.settings.mode.infinite_batteries = true;
    vehicle_rig::set_input(*find_vehicle(scene, tug), {1, 0, 0}, true); // up
    run(20);
    EXPECT_NEAR(scene.ropes->active[0]->rope_length, 10 + 20 * 0.1f, 0.25f);
}

TEST_F(ropes, player_sees_the_length_to_which_a_winch_has_wound_its_rope)
{
    tie_boats("rope_hook_winch", e_rope_type::rope);
    scene.ropes->active[0]->rope_length = 14; // as after a winding that the client has missed
    EXPECT_TRUE(run_until([&] { return seen().ropes->active[0]->rope_length == 14; }, 3000));
}

TEST_F(ropes, hundreds_of_ropes_are_attached_over_several_ticks)
{
    constexpr uint32_t count = 300, max_per_tick = 50;
    tie_boats("rope_hook", e_rope_type::rope);
    for (uint32_t i = 0; i < count; ++i)
        scene.ropes->add_pending_rope(tug, hook_voxel, barge, hook_voxel, e_rope_type::rope, 10);
    for (uint32_t last = 1; last < 1 + count; last = scene.ropes->active.size())
    {
        run(1);
        ASSERT_GT(scene.ropes->active.size(), last);
        ASSERT_LE(scene.ropes->active.size(), last + max_per_tick);
    }
}

TEST_F(ropes, player_ties_none_in_a_world_that_has_too_many)
{
    constexpr uint32_t max_ropes = 2000, unknown_vehicle = 99;
    tie_boats("rope_hook", e_rope_type::rope);
    teleport_player(mat4d_get_translation(get_body(barge).transform) + mm_vec3d{0, 2, 0});
    const auto can_tie = [&]
    {
        client->ask<c_client_to_server_request_use_rope_hook>(
            c_component_address{barge, 0, hook_voxel}, 0, c_item_data{.item = c_item_data::inventory_equipment_rope},
            true);
        return run_until([&] { return scene.ropes->find_held_rope(get_player().character->id); }, 30);
    };
    while (scene.ropes->active.size() + scene.ropes->inactive.size() < max_ropes)
        scene.ropes->add_pending_rope(unknown_vehicle, {}, barge, hook_voxel, e_rope_type::rope, 10);
    EXPECT_FALSE(can_tie());
    scene.ropes->destroy_vehicle_ropes(*scene.physics, unknown_vehicle);
    EXPECT_TRUE(can_tie());
}

TEST_F(ropes, one_players_vehicles_leave_ropes_for_the_others)
{
    constexpr uint32_t max_ropes_of_account = 500, unknown_vehicle = 99;
    tie_boats("rope_hook", e_rope_type::rope);
    scene.vehicles->find_record(tug)->spawner_account = 7;
    scene.vehicles->find_record(barge)->spawner_account = 8;
    teleport_player(mat4d_get_translation(get_body(barge).transform) + mm_vec3d{0, 2, 0});
    while (scene.ropes->active.size() + scene.ropes->inactive.size() < max_ropes_of_account)
        scene.ropes->add_pending_rope(unknown_vehicle, {}, tug, hook_voxel, e_rope_type::rope, 10);
    const auto can_tie_to = [&](uint32_t vehicle)
    {
        client->ask<c_client_to_server_request_use_rope_hook>(
            c_component_address{vehicle, 0, hook_voxel}, 0, c_item_data{.item = c_item_data::inventory_equipment_rope},
            true);
        return run_until([&] { return scene.ropes->find_held_rope(get_player().character->id); }, 30);
    };
    EXPECT_FALSE(can_tie_to(tug));
    EXPECT_TRUE(can_tie_to(barge));
}

TEST_F(ropes, player_takes_a_rope_off_one_hook_and_drops_it_by_leaving)
{
    tie_boats("rope_hook", e_rope_type::rope);
    take_rope_off_barge();
    EXPECT_EQ(scene.ropes->active[0]->anchor_a.vehicle_id, tug);
    stop_client(*client);
    EXPECT_TRUE(run_until([&] { return scene.ropes->active.empty(); }));
    EXPECT_TRUE(scene.ropes->inactive.empty());
}

TEST_F(ropes, player_unties_the_same_one_of_several_everywhere_also_beside_a_held_one)
{
    constexpr mm_vec3i second_hook = {2, 4, 4};
    const std::string boat = hollow_box(6, 4, 12) + part_at("rope_hook", hook_voxel.x, hook_voxel.y, hook_voxel.z) +
                             part_at("rope_hook", second_hook.x, second_hook.y, second_hook.z);
    tug = add_vehicle(boat, sea + mm_vec3d{100, 0, 0});
    barge = add_vehicle(boat, sea + mm_vec3d{100, 0, 8});
    teleport_player(mat4d_get_translation(get_body(barge).transform) + mm_vec3d{0, 2, 0});
    const auto use_hook = [&](const c_item_data& item, bool attach)
    {
        client->ask<c_client_to_server_request_use_rope_hook>(c_component_address{barge, 0, hook_voxel}, 0, item,
                                                              attach);
        run(10);
    };
    use_hook({.item = c_item_data::inventory_equipment_rope}, true);
    const uint32_t player = get_player().character->id;
    ASSERT_TRUE(scene.ropes->find_held_rope(player) && seen().ropes->find_held_rope(player));
    for (const mm_vec3i& voxel : {hook_voxel, second_hook})
        for (const c_scene* const world : {&scene, &seen()})
            world->ropes->add_pending_rope(tug, voxel, barge, hook_voxel, e_rope_type::rope, 10);
    ASSERT_TRUE(run_until([&] { return scene.ropes->active.size() == 3 && seen().ropes->active.size() == 3; }, 100));
    std::swap(seen().ropes->active[1], seen().ropes->active[2]); // as after loading the vehicles in another order

    use_hook({}, false);
    const auto get_tied_voxel = [](const c_scene& world)
    {
        const c_rope& rope = *world.ropes->active[0];
        return rope.is_held() ? mm_vec3i() : rope.anchor_a.voxel_pos;
    };
    ASSERT_EQ(scene.ropes->active.size(), 2u);
    ASSERT_EQ(seen().ropes->active.size(), 2u);
    EXPECT_EQ(get_tied_voxel(scene), second_hook);
    EXPECT_EQ(get_tied_voxel(seen()), second_hook);
}

TEST_F(ropes, player_who_still_loads_a_boat_sees_what_another_does_with_its_rope)
{
    tie_boats("rope_hook", e_rope_type::rope);
    const uint32_t player = get_player().character->id;
    const c_scene& late = join_without_tug();

    teleport_player(mat4d_get_translation(get_body(barge).transform) + mm_vec3d{0, 2, 0});
    client->ask<c_client_to_server_request_use_rope_hook>(c_component_address{barge, 0, hook_voxel}, 0, c_item_data(),
                                                          false);
    ASSERT_TRUE(run_until([&] { return scene.ropes->find_held_rope(player) != nullptr; }, 100));
    run(10);
    ASSERT_EQ(find_vehicle(late, tug), nullptr);
    ASSERT_EQ(late.ropes->inactive.size(), 1u);
    EXPECT_TRUE(late.ropes->inactive[0]->is_held());

    c_item_data dropped = scene.dynamics->find_object(player)->inventory.slots[0];
    dropped.is_active = false;
    client->ask<c_client_to_server_request_on_use_inventory_equipment>(0, dropped, mm_vec3());
    run(10);
    EXPECT_EQ(scene.ropes->find_held_rope(player), nullptr);
    EXPECT_TRUE(late.ropes->inactive.empty());
}

TEST_F(ropes, rope_that_snaps_is_gone_for_a_player_who_still_loads_its_boat)
{
    tie_boats("rope_hook", e_rope_type::rope);
    const c_scene& late = join_without_tug();
    run(10);
    ASSERT_EQ(late.ropes->inactive.size(), 1u);
    get_component<c_scene_vehicle_component_rope_hook>(*find_vehicle(scene, barge), hook_voxel).set_damage(1);
    run(10);
    EXPECT_TRUE(scene.ropes->active.empty());
    EXPECT_EQ(late.ropes->inactive.size(), 1u); // the list may be long, so it isn't sent again for each one that snaps
    scene.local_vehicles->find_entry(tug)->sent_design->is_being_written = false;
    ASSERT_TRUE(run_until([&] { return find_vehicle(late, tug) != nullptr; }));
    run(10);
    EXPECT_TRUE(late.ropes->active.empty() && late.ropes->inactive.empty());
}

TEST_F(ropes_slow, rope_between_boats_holds_through_a_restart)
{
    tie_boats("rope_hook", e_rope_type::rope);
    restart_with_boats();
    ASSERT_TRUE(run_until([&] { return scene.ropes->active.size() == 1 && seen().ropes->active.size() == 1; }, 100));
    expect_towing();
}

TEST_F(ropes_slow, scripts_rope_waits_for_vehicles_that_have_not_spawned_before_a_restart)
{
    const std::string boat = hollow_box(6, 4, 12) + part_at("rope_hook", hook_voxel.x, hook_voxel.y, hook_voxel.z);
    tug = place_vehicle(placed_at(sea + mm_vec3d{100, 0, 0}), vehicle_text({boat}));
    barge = place_vehicle(placed_at(sea + mm_vec3d{100, 0, 8}), vehicle_text({boat}));
    scene.ropes->add_pending_rope(tug, hook_voxel, barge, hook_voxel, e_rope_type::rope, 10);
    restart_with_boats();
    EXPECT_TRUE(run_until([&] { return scene.ropes->active.size() == 1 && seen().ropes->active.size() == 1; }, 100));
}

TEST_F(ropes_slow, rope_in_a_hand_is_gone_after_a_restart)
{
    tie_boats("rope_hook", e_rope_type::rope);
    take_rope_off_barge();
    restart_with_boats();
    run(60);
    for (const c_scene* const world : {&scene, &seen()})
        EXPECT_TRUE(world->ropes->active.empty() && world->ropes->inactive.empty());
}

TEST_F(ropes_slow, hose_carries_fuel_to_another_vehicle_after_a_restart_and_unloading)
{
    const auto tanker = vehicle_design()
                            .add("fluid_tank_medium", {0, 0, -3})
                            .turn("1,0,0,0,0,-1,0,1,0")
                            .add("fluid_pump", {0, 0, -2})
                            .add("rope_hook_fluid", {})
                            .turn("1,0,0,0,0,1,0,-1,0")
                            .add("battery_small", {-1, 0, -2})
                            .link({-1, 0, -2}, {0, 0, -2}, e_logic_node_type::electric);
    const auto customer = vehicle_design()
                              .add("rope_hook_fluid", {})
                              .turn("1,0,0,0,-1,0,0,0,-1")
                              .add("fluid_tank_medium", {0, 1, 0}, R"(fill_fraction="0")");
    connect(tanker, customer, e_rope_type::hose);
    using tank = c_scene_vehicle_component_water;
    get_component<tank>(*find_vehicle(scene, tug), {0, 0, -3}).set_level(100, fluid_diesel);
    const auto get_fuel = [&] {
        return get_component<tank>(*find_vehicle(scene, barge), {0, 1, 0}).contents.vol[fluid_diesel];
    };
    const auto pump = [&](float amount)
    {
        vehicle_rig::set_input(*find_vehicle(scene, tug), {0, 0, -2}, true);
        EXPECT_TRUE(run_until([&] { return get_fuel() > amount; }, 1500)) << get_fuel();
    };
    pump(5);
    restart_with_boats();
    EXPECT_LT(get_fuel(), 10);
    pump(15);
    leave_and_return();
    pump(25);
    despawn_barge();
}

TEST_F(ropes_slow, cable_carries_power_to_another_vehicle_after_a_restart_and_unloading)
{
    const auto station = vehicle_design()
                             .add("rope_hook_composite", {})
                             .add("battery_small", {1, 0, 0})
                             .link({1, 0, 0}, {}, e_logic_node_type::electric);
    connect(station, station, e_rope_type::cable);
    const auto empty_and_recharge = [&]
    {
        auto& battery = get_component<c_scene_vehicle_component_electric>(*find_vehicle(scene, barge), {1, 0, 0});
        battery.set_charge(0);
        ASSERT_EQ(battery.get_charge(), 0);
        EXPECT_TRUE(run_until([&] { return battery.get_charge() > 0.05f; }, 1500));
    };
    empty_and_recharge();
    restart_with_boats();
    empty_and_recharge();
    leave_and_return();
    empty_and_recharge();
    despawn_barge();
}
