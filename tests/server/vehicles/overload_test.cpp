// Vehicles that would stop the server are switched off.
#include "logic/lua/script_account.h"
#include "scene/vehicle_overload.h"
#include "server/vehicles/vehicle_session.h"
#include "support/captured_log.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::Pair;

TEST(vehicle_overload, switches_off_the_most_expensive_vehicles_of_the_worst_account)
{
    const auto many = [](uint32_t count, uint32_t vehicles_per_account, double cost)
    {
        std::vector<c_vehicle_load> loads;
        for (uint32_t i = 0; i < count; ++i)
            loads.push_back({100 + i, vehicles_per_account == 0 ? 0 : 1000 + i / vehicles_per_account, cost});
        return loads;
    };
    const struct
    {
        const char* name;
        std::vector<c_vehicle_load> loads, added;
        std::vector<uint32_t> expected;
    } trials[] = {
        {"a fleet of one owner on a slow machine", many(71, 71, 0.3), {}, {}},
        {"a crowd on a slow machine", many(120, 4, 0.6), {}, {}},
        {"the vehicles of an addon", many(200, 0, 0.4), {}, {}},
        {"one vehicle among a fleet", many(71, 71, 0.3), {{1, 7, 900}, {2, 7, 3}}, {1}},
        {"a few of one account", many(20, 4, 0.3), {{1, 7, 30}, {2, 7, 40}, {3, 7, 20}, {4, 8, 10}}, {2, 1}},
        {"four accounts", {}, {{1, 1, 17}, {2, 2, 18}, {3, 3, 19}, {4, 4, 20}}, {4, 3}},
        {"a vehicle without an account", many(20, 4, 0.3), {{1, 0, 100}}, {1}},
    };
    for (const auto& trial : trials)
    {
        std::vector<c_vehicle_load> loads = trial.loads;
        loads.insert(loads.end(), trial.added.begin(), trial.added.end());
        std::vector<uint32_t> found;
        for (const c_vehicle_load& load : find_excessive_vehicles(loads))
            found.push_back(load.vehicle_id);
        EXPECT_EQ(found, trial.expected) << trial.name;
    }
}

class overloaded_session : public vehicle_session
{
protected:
    static constexpr uint32_t each_vehicle = 0;

    // Each tick costs the vehicle this many milliseconds of CPU time.
    void run(uint32_t ticks, double cost, uint32_t vehicle_id = 1, uint32_t tick_duration = 16)
    {
        for (; ticks > 0; --ticks)
        {
            now += tick_duration;
            for (const auto& entry : scene.local_vehicles->entries)
                if (vehicle_id == each_vehicle || vehicle_id == entry->vehicle_id)
                    entry->vehicle->tick_time += static_cast<uint64_t>(cost * 1e6);
            scene.scripts->scripts[0]->tick_time += static_cast<uint64_t>(addon_cost * 1e6);
            scene.physics->step_time += static_cast<uint64_t>(physics_cost * 1e6);
            for (c_pseudo_object* const object : scene.dynamics->live_objects)
                object->tick_time += static_cast<uint64_t>(object_cost * 1e6);
            scene.overload_guard->update(scene, network, now);
        }
    }

    bool is_off(uint32_t id) { return scene.vehicles->find_record(id)->is_switched_off; }

    uint32_t now = 0;      // milliseconds
    double addon_cost = 0; // of the addon, in milliseconds of CPU time per tick
    double physics_cost = 0;
    double object_cost = 0; // of each object, without its physics
};

TEST_F(overloaded_session, tolerates_a_slow_machine_and_single_long_ticks)
{
    spawn(vehicle_text({row_of_blocks(3)}));
    update_world(2);
    run(2000, 40);
    for (int i = 0; i < 10; ++i)
    {
        run(1, 1000, 1, 1000); // a large vehicle arrives
        run(200, 20);
    }
    EXPECT_FALSE(is_off(1));
    run(250, 60);
    EXPECT_TRUE(is_off(1));
}

TEST_F(overloaded_session, vehicle_causes_the_work_that_it_shares_with_the_ground)
{
    scene.physics->create_box({10, -6, 0}, {20, 10, 20}, 0, 0, 0, false, false);
    spawn(vehicle_text({row_of_blocks(8)}), {10, 4.1, 0});
    spawn(vehicle_text({row_of_blocks(8)}), {10, 4.3, 0});
    update_world(2);
    for (int step = 0; step < 60; ++step)
        scene.physics->step(1.0f / 60, 1.0f / 60);
    const std::map<uint32_t, double> shares = share_physics(*scene.physics).vehicles;
    ASSERT_EQ(shares.size(), 2u);
    EXPECT_GT(shares.at(1) + shares.at(2), 0.9); // Ada's body causes the rest
}

TEST_F(overloaded_session, one_account_may_not_slow_the_server_for_others)
{
    g_is_dedicated_server = true;
    spawn(vehicle_text({row_of_blocks(3)}));
    update_world(2);
    constexpr uint32_t slow_tick = 25, half_minute = 30'000 / slow_tick;
    run(half_minute, 22, 1, slow_tick);
    EXPECT_FALSE(is_off(1)) << "its owner is alone";

    run(4 * half_minute, 22);
    join(2, {10, 5, 0});
    run(half_minute / 2, 22, 1, slow_tick);
    run(4 * half_minute, 22);
    run(half_minute, 12, 1, slow_tick);
    run(half_minute, 22, 1, 60);
    EXPECT_FALSE(is_off(1)) << "short, on a fast machine, of another cause, on a busy machine";
    run(half_minute, 22, 1, slow_tick);
    EXPECT_TRUE(is_off(1));

    // Nor may a vehicle that pauses in between.
    const struct
    {
        const char* name;
        float x;
        uint32_t id, rounds, busy, idle; // milliseconds
    } pauses[] = {
        {"after every three seconds", 70, 2, 12, 3000, 3500},
        {"bursts shorter than a second, which cost less than the limit on average", 90, 3, 50, 680, 1920},
    };
    for (const auto& pause : pauses)
    {
        spawn(vehicle_text({row_of_blocks(3)}), {pause.x, 5, 0});
        update_world(63);
        for (uint32_t i = 0; i < pause.rounds; ++i)
        {
            run(pause.busy / 40, 30, pause.id, 40);
            run(pause.idle / 16, 0);
        }
        EXPECT_TRUE(is_off(pause.id)) << pause.name;
    }

    // Work that no vehicle can be blamed for, such as the physics of characters, doesn't protect a vehicle.
    spawn(vehicle_text({row_of_blocks(3)}), {30, 5, 0});
    spawn(vehicle_text({row_of_blocks(3)}), {50, 5, 0});
    update_world(63);
    scene.vehicles->find_record(5)->is_switched_off = true;
    run(half_minute, 26, each_vehicle, 40);
    EXPECT_TRUE(is_off(4));
}

TEST_F(overloaded_session, names_vehicles_whose_scripts_were_stopped_and_switches_off_nuisances)
{
    g_is_dedicated_server = true;
    send_spawn(ada, vehicle_text({row_of_blocks(3)}), {10, 5, 0}, "Raft");
    send_spawn(ada, vehicle_text({row_of_blocks(3)}), {30, 5, 0}, "Barge");
    finish_jobs();
    update_world(2);
    const auto count_stopped_scripts = [&](uint32_t id, bool held_up_game)
    {
        captured_log log;
        for (int i = 0; i < 5; ++i)
        {
            scene.local_vehicles->find_vehicle(id)->script_account->count_stopped_script(held_up_game);
            run(70, 0);
        }
        return log.text();
    };
    const std::string text = count_stopped_scripts(1, true);
    for (const char* const end :
         {"(Player 1) (\"Raft\"): 1\n", "(Player 1) (\"Raft\"): 2\n", "(Player 1) (\"Raft\"): 4\n"})
        EXPECT_THAT(text, HasSubstr(end));
    EXPECT_THAT(text, Not(HasSubstr("5\n")));
    EXPECT_FALSE(is_off(1)) << "its owner is alone";

    join(2, {10, 5, 0});
    count_stopped_scripts(2, false);
    EXPECT_TRUE(is_off(1));
    EXPECT_FALSE(is_off(2)) << "they didn't hold up the game";
}

TEST_F(overloaded_session, vehicle_that_was_switched_off_rests_everywhere_until_it_is_returned)
{
    const std::string text = vehicle_text({row_of_blocks(3) + part("battery_small", 3), part("01_block", 10)});
    mm_network_peer& admin = join(2, {10, 5, 0});
    admin.is_admin = true;
    mm_network_peer& bystander = join(3, {10, 5, 0});
    send_spawn(ada, text, {10, 5, 0}, "Tug\" of Bob. \"?ban 2");
    finish_jobs();
    spawn(vehicle_text({row_of_blocks(2)}), {30, 5, 0});
    update_world(2);
    take<c_server_to_client_event_add_hud_notification>(ada);
    run(1, 0);
    run(1, 20000, 1, 20000);
    EXPECT_TRUE(is_off(1));
    EXPECT_FALSE(is_off(2));
    for (const auto& [told, title] :
         {std::pair(&ada, R"(Your vehicle ("Tug' of Bob. 'ban 2") is switched off)"),
          std::pair(&admin, R"(The vehicle of Player 1 ("Tug' of Bob. 'ban 2") is switched off)")})
    {
        const auto notes = take<c_server_to_client_event_add_hud_notification>(*told);
        ASSERT_EQ(notes.size(), 1u);
        EXPECT_EQ(notes[0].title, title);
    }
    EXPECT_THAT(take<c_server_to_client_event_add_hud_notification>(bystander), IsEmpty());

    // It comes back at rest, for the players too.
    update_world(63);
    for (int step = 0; step < 4; ++step)
        exchange();
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(1));
    ASSERT_TRUE(copies.find_vehicle(1));
    EXPECT_TRUE(copies.find_vehicle(1)->is_switched_off);
    EXPECT_FALSE(copies.find_vehicle(2)->is_switched_off);
    EXPECT_EQ(body(0).physics_object->mass, 0);
    EXPECT_EQ(body(1).physics_object->mass, 0);

    // It does so after a restart.
    mm_archive saved(e_archive_format::xml, true);
    scene.vehicles->serialize(saved);
    mm_string records;
    saved.get_output_text(records, true);
    EXPECT_THAT(records.c_str(), HasSubstr("is_switched_off=\"true\""));
}

TEST_F(overloaded_session, reports_lasting_slowness_and_its_cause)
{
    mm_network_peer& admin = join(2, {10, 5, 0});
    admin.is_admin = true;
    send_spawn(ada, vehicle_text({row_of_blocks(3)}), {10, 5, 0}, "Raft");
    finish_jobs();
    spawn(vehicle_text({row_of_blocks(2)}), {30, 5, 0});
    scene.vehicles->find_record(2)->spawner_account = 4711; // who hasn't been here since the server started
    for (uint32_t id = 3; id <= 12; ++id)
    {
        spawn(vehicle_text({row_of_blocks(2)}), {20.0 * id, 5, 0});
        scene.vehicles->find_record(id)->spawner_account = 0;
        scene.vehicles->find_record(id)->parent_mission_path = "data/missions/bots";
    }
    update_world(2);

    struct phase
    {
        uint32_t seconds, tick_duration; // the latter in milliseconds
    };
    ASSERT_EQ(scene.scripts->scripts.size(), 1u);
    scene.scripts->scripts[0]->path = "data/missions/bots";
    const std::string machine = "so they aren't the main cause. The machine is too slow";
    const std::string bots = "most of all addon \"data/missions/bots\": 30.0 ms";
    const struct
    {
        const char* name;
        std::vector<phase> phases;
        double cost; // of the vehicle, in milliseconds per tick
        uint32_t vehicle_id;
        size_t reports;
        std::string rate, cause;
        double addon_cost = 0;
    } trials[] = {
        {"a busy machine", {{600, 18}}, 14, 1, 0, "", ""},
        {"rare bursts", {{7, 40}, {28, 16}, {7, 40}, {28, 16}, {7, 40}}, 30, 1, 0, "", ""},
        {"frequent bursts",
         {{3, 40}, {3, 16}, {3, 40}, {3, 16}, {3, 40}, {3, 16}, {3, 40}, {3, 16}, {3, 40}},
         30,
         1,
         1,
         "at 2",
         "most of all vehicle 1 of Player 1 (\"Raft\"): "},
        {"pauses", {{60, 60'000}, {5, 16}, {20, 20'000}, {5, 16}}, 0, 1, 0, "", ""},
        {"a vehicle",
         {{15, 33}},
         30,
         1,
         1,
         "at 30 ticks",
         "most of all vehicle 1 of Player 1 (\"Raft\"): 30.0 ms. To stop a player's vehicle, "},
        {"its owner is away",
         {{15, 33}},
         30,
         2,
         1,
         "at 30 ticks",
         "most of all vehicle 2 of account 4711: 30.0 ms. To stop a player's vehicle, "},
        {"an addon", {{30, 33}}, 2, 1, 1, "at 30 ticks", bots + ". To stop an addon, ", 30},
        {"an addon and a vehicle",
         {{30, 50}},
         15,
         1,
         1,
         "at 20 ticks",
         bots + ", vehicle 1 of Player 1 (\"Raft\"): 15",
         30},
        {"many small costs",
         {{30, 33}},
         10,
         1,
         1,
         "at 30 ticks",
         "Player 1 (\"Raft\"): 10.0 ms, addon \"data/missions/bots\": 8",
         8},
        {"many vehicles of an addon",
         {{15, 200}},
         12,
         each_vehicle,
         1,
         "at 5 ticks",
         "most of all 10 vehicles of the addon \"data/missions/bots\": 120.0 ms. To stop an addon, "},
        {"an addon that almost stops the server",
         {{15, 1900}},
         0,
         1,
         1,
         "at less than 2 ticks",
         "most of all addon \"data/missions/bots\": 1500.0 ms. To stop an addon, ",
         1500},
        {"a slow machine", {{30, 33}}, 3, 1, 1, "at 30 ticks", machine, 3},
        {"a machine that almost stands still", {{30, 500}}, 7, 1, 1, "at 2 ticks", machine},
        {"an addon that needs most of a tick, on a busy machine",
         {{15, 50}},
         0,
         1,
         1,
         "at 20 ticks",
         "bots\": 12.0 ms. Most of the time goes elsewhere: the machine is also too slow",
         12},
        {"an expensive vehicle on a busy machine",
         {{15, 66}},
         30,
         1,
         1,
         "at 15 ticks",
         "(\"Raft\"): 30.0 ms. Most of the time goes elsewhere: the machine is also too slow"},
        {"twelve minutes", {{720, 33}}, 2, 1, 3, "at 30 ticks", bots, 30},
    };
    const auto take_notifications = [&](mm_network_peer& peer)
    { return take<c_server_to_client_event_add_hud_notification>(peer); };
    for (const auto& trial : trials)
    {
        SCOPED_TRACE(trial.name);
        addon_cost = 0;
        run(200, 0);
        *scene.overload_guard = {};
        run(190, 0); // ends with a measurement
        take_notifications(ada);
        const captured_log log;
        addon_cost = trial.addon_cost;
        for (const phase& phase : trial.phases)
            run(phase.seconds * 1000 / phase.tick_duration, trial.cost, trial.vehicle_id, phase.tick_duration);

        const std::string text = log.text();
        EXPECT_EQ(std::ranges::count(text, '\n'), static_cast<ptrdiff_t>(trial.reports)) << text;
        EXPECT_THAT(text, AllOf(HasSubstr(trial.rate), HasSubstr(trial.cause)));
        const auto notifications = take_notifications(admin);
        ASSERT_EQ(notifications.size(), trial.reports);
        for (const auto& notification : notifications)
            EXPECT_THAT(text, HasSubstr(notification.message.c_str()));
        EXPECT_THAT(take_notifications(ada), IsEmpty()); // she isn't an administrator
    }

    // A vehicle that has just come counts as much as one that was there all the time.
    *scene.overload_guard = {};
    addon_cost = 0;
    const captured_log arrival;
    run(9 * 1000 / 33, 0, 1, 33);
    run(3 * 1000 / 33, 30, 1, 33);
    EXPECT_THAT(arrival.text(), HasSubstr("most of all vehicle 1 of Player 1 (\"Raft\"): 3"));

    // Many small vehicles count together if they have the same owner.
    for (const bool has_one_owner : {true, false})
    {
        for (uint32_t id = 1; id <= 12; ++id)
            scene.vehicles->find_record(id)->spawner_account = has_one_owner ? 4711 : 4711 + id;
        *scene.overload_guard = {};
        addon_cost = 0.1;
        const captured_log log;
        run(15 * 1000 / 50, 3, each_vehicle, 50);
        EXPECT_THAT(log.text(),
                    HasSubstr(has_one_owner
                                  ? "most of all 12 vehicles of account 4711: 36.0 ms. To stop a player's vehicle, "
                                  : "No player or addon causes much of it alone.\n"));
    }
    EXPECT_FALSE(is_off(1));
}

TEST_F(overloaded_session, reports_objects_that_slow_the_server)
{
    constexpr auto crate = static_cast<e_dynamic_object_type>(2);
    scene.scripts->scripts[0]->path = "data/missions/crates";
    const auto drop = [&](uint32_t count, double x)
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            c_pseudo_object& object = scene.dynamics->add_object(at(x, 20.0 + 5 * i, 33), crate);
            object.parent_mission_path = "data/missions/crates";
            scene.dynamics->make_live(scene, object);
        }
    };
    drop(3, 700);
    drop(20, 410);
    scene.physics->apply_commands();
    for (double* const cost : {&physics_cost, &object_cost})
    {
        physics_cost = object_cost = 0;
        *cost = cost == &object_cost ? 2 : 40;
        const captured_log log;
        run(320 * 1000 / 66, 0, 1, 66); // the guard reports every five minutes
        EXPECT_THAT(log.text(),
                    HasSubstr("most of all 23 objects of the addon \"data/missions/crates\" (mainly near X: 410, "
                              "Y: 33 on the map): 4"));
        EXPECT_THAT(log.text(), Not(HasSubstr("machine")));
    }
}
