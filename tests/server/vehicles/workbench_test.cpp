// Buying vehicles at a workbench and taking them back.
#include <numbers>

#include "characters/character.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/map_events.h"
#include "network/peer_data.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/ladder_list.h"
#include "server/vehicles/vehicle_session.h"
#include "support/captured_log.h"
#include "support/near.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/framework/definition_folder.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

using testing::ElementsAre;

namespace
{
// A block, a hinge with its second half, and an island with one workbench at (10, 5, 0).
struct workbench_data
{
    workbench_data()
    {
        const std::string voxel = R"(<voxels><voxel flags="1"/></voxels></definition>)";
        rom.add_definition("01_block", R"(<definition mass="1" value="2">)" + voxel);
        rom.add_definition("hinge_a", R"(<definition type="7" mass="1" value="100" flags="64" child_name="hinge_b">
                                         <voxel_location_child y="1"/>)" +
                                          voxel);
        rom.add_definition("hinge_b", R"(<definition type="7" mass="1" value="100" flags="128">)" + voxel);
        rom.add_definition("ladder", R"(<definition type="19" mass="1" value="2">)" + voxel);
        rom.add_definition("seat", R"(<definition type="1" mass="1" value="2">)" + voxel);
        rom.add_definition("hopper", R"(<definition type="53" steam_component_type="7" mass="1" value="2">)" + voxel);
        rom.add_definition("locker", R"(<definition type="32" inventory_class="1" mass="1" value="2">)" + voxel);
        rom.add_definition(
            "flashlight",
            R"(<definition type="32" inventory_class="1" inventory_default_item="15" mass="1" value="2">)" + voxel);
        std::filesystem::create_directory("rom/data/tiles");
        rom.add_file("data/tiles/yard.xml", R"(<definition>
            <edit_areas><edit_area id="bench"><transform 30="10" 31="5"/><size x="10" y="10" z="10"/></edit_area>
            <edit_area id="fuel_station" is_static="true"><transform 30="10" 31="5"/><size x="2" y="2" z="2"/>
            </edit_area>
            <edit_area id="narrow"><transform 30="-50" 31="5"/><size x="4" y="10" z="10"/></edit_area></edit_areas>
            <interactables><interactable interact_type="2" target_object_id="narrow"><transform 30="-40" 31="1"/>
            </interactable><interactable id="terminal" interact_type="2" target_object_id="bench">
                <transform 30="20" 31="1"/><size x="2" y="2" z="2"/></interactable></interactables></definition>)");
    }

    definition_folder rom;
};

class workbench : protected workbench_data, public vehicle_session
{
protected:
    void SetUp() override
    {
        rules.unlock_all_components = true;
        currency = 10000;
        scene.files = &files;
        scene.tiles->load_tile_library(files, nullptr);
        c_pseudo_data_tile* const tile = scene.tiles->place_tile(scene, {}, "data/tiles/yard.xml", false);
        ASSERT_TRUE(tile);
        tile->is_wanted = true;
        ASSERT_TRUE(poll_until([&] { return tile->is_simulating(); }, [&] { tile->update(scene, true); }));
        grid_key = static_cast<int32_t>(tile->get_definition()->find_object_by_id("bench")->object_index);
    }

    // Returns the designs with which Ada's editor was opened.
    std::vector<std::string> take_opened_designs()
    {
        finish_jobs();
        std::vector<std::string> designs;
        for (const auto& message : c_network_message_list(std::move(ada.single_queue)))
        {
            mm_buffer text;
            EXPECT_TRUE(decompress_peer_data(
                dynamic_cast<c_network_message_server_to_client_use_workbench&>(*message).data, text));
            designs.emplace_back(text.begin(), text.end());
        }
        return designs;
    }

    c_vehicle_record_list save_and_load_vehicles()
    {
        mm_archive saved(e_archive_format::xml, true), restored(e_archive_format::xml, false);
        scene.vehicles->serialize(saved);
        mm_string text;
        saved.get_output_text(text, false);
        EXPECT_TRUE(restored.load_text(text));
        c_vehicle_record_list list;
        list.serialize(restored);
        return list;
    }

    const std::string raft = vehicle_text({row_of_blocks(3)});
    int32_t grid_key = 0;
};
} // namespace

TEST_F(workbench, refunds_a_vehicle_once)
{
    const std::string manual = " description=\"Floats.\"";
    std::string design =
        vehicle_text({row_of_blocks(10) + part("hinge_a", 10), R"(<c d="hinge_b"><o><vp x="10" y="1"/></o></c>)"});
    spawn(design.insert(design.find("<vehicle") + std::strlen("<vehicle"), manual));
    EXPECT_EQ(currency, 9880);
    EXPECT_THAT(addon.take_calls("onVehicleSpawn"), ElementsAre("onVehicleSpawn 1 1 10.0 5.0 0.0 120.0"));
    update_world(2);
    ASSERT_EQ(scene.local_vehicles->find_vehicle(1)->bodies.size(), 2u);

    c_request_list requests;
    for (int i = 0; i < 2; ++i)
        send_record<c_client_to_server_request_edit_vehicle>(requests, 1u);
    handle_client_request(session, ada, requests);
    EXPECT_EQ(currency, 10000);
    EXPECT_THAT(take_opened_designs(),
                ElementsAre(testing::AllOf(testing::HasSubstr("hinge_b"), testing::HasSubstr(manual))));
    const auto moves = take<c_server_to_client_event_teleport_player>(ada);
    ASSERT_EQ(moves.size(), 1u);
    EXPECT_TRUE(near(moves[0].position, {22, 0.9, 0}, 1e-6)) << "beside the terminal";
    update_world(2);
    scene.scripts->tick({}, 1);
    EXPECT_THAT(addon.take_calls("onVehicleDespawn"), ElementsAre("onVehicleDespawn 1 1"));
    EXPECT_TRUE(scene.vehicles->records.empty());
}

// Otherwise an administrator who switches the rule on and off makes money from nothing.
TEST_F(workbench, refunds_no_vehicle_that_was_free)
{
    rules.infinite_money = true;
    spawn(raft);
    rules.infinite_money = false;
    spawn(raft, {10, 5, 2});
    EXPECT_EQ(currency, 10000 - 6);
    EXPECT_TRUE(save_and_load_vehicles().find_record(1)->is_free);
    update_world(2);
    const int32_t money = std::exchange(currency, 5);
    ask<c_client_to_server_request_edit_vehicle>(ada, 1u);
    finish_jobs();
    EXPECT_FALSE(scene.vehicles->find_record(1)->remove_requested) << "nobody could spawn it again";
    currency = money;
    for (const uint32_t id : {1, 2})
    {
        ask<c_client_to_server_request_edit_vehicle>(ada, id);
        finish_jobs();
        ASSERT_TRUE(scene.vehicles->find_record(id)->remove_requested);
        EXPECT_EQ(currency, id == 1 ? 10000 - 6 : 10000);
    }
}

// An empty name in the spawn message stands for the one that the edited vehicle had.
TEST_F(workbench, players_maps_have_the_names_of_vehicles_also_after_editing)
{
    using name_event = c_server_to_client_event_set_vehicle_tooltip;
    const std::string long_name(100, 'x');
    const struct
    {
        std::string saved, shown;
    } cases[] = {{"Tug 1.2", "Tug 1.2"},
                 {"data/vehicles/Tug.xml", "Tug"},
                 {long_name, long_name.substr(0, 64)},
                 {"", ""},
                 {"Error", ""}}; // older worlds have it for vehicles without a name
    uint32_t id = 0;
    for (const auto& [saved, shown] : cases)
        for (const bool is_edited : {false, true})
        {
            send_spawn(ada, raft, {10, 5, 0}, is_edited ? mm_string() : mm_string(saved));
            finish_jobs();
            take<name_event>(ada);
            update_world(63);
            const auto names = take<name_event>(ada);
            ASSERT_EQ(names.size(), shown.empty() ? 0u : 1u) << saved;
            ++id;
            if (!names.empty())
            {
                EXPECT_EQ(names[0].vehicle_id, id | name_event::map_name_flag);
                EXPECT_EQ(names[0].tooltip, shown);
            }
            if (is_edited)
                scene.vehicles->find_record(id)->request_removal();
            else
            {
                ask<c_client_to_server_request_edit_vehicle>(ada, id);
                const std::string root = shown.empty() ? "<vehicle " : "<vehicle title=\"" + shown + "\"";
                EXPECT_THAT(take_opened_designs(), ElementsAre(testing::HasSubstr(root)));
            }
            update_world(2);
        }

    send_spawn(ada, raft, {10, 5, 0}, "Tug");
    finish_jobs();
    update_world(63);
    ask<c_client_to_server_request_edit_vehicle>(ada, ++id);
    update_world(2);
    send_spawn(ada, raft); // a new design instead
    finish_jobs();
    EXPECT_EQ(scene.vehicles->records.back()->source_path, "");
}

TEST_F(workbench, takes_back_a_vehicle_that_was_switched_off_and_its_copy_runs)
{
    spawn(raft);
    update_world(2);
    c_vehicle_record& record = *scene.vehicles->find_record(1);
    record.is_switched_off = record.entry->remove_requested = true;
    update_world(63);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(1));
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(1)->is_switched_off);
    ask<c_client_to_server_request_edit_vehicle>(ada, 1u);
    EXPECT_EQ(currency, 10000);
    const std::vector<std::string> designs = take_opened_designs();
    ASSERT_EQ(designs.size(), 1u);
    update_world(2);
    EXPECT_FALSE(scene.vehicles->find_record(1));

    spawn(designs[0]);
    update_world(63);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(2));
    EXPECT_FALSE(scene.local_vehicles->find_vehicle(2)->is_switched_off);
    EXPECT_GT(scene.local_vehicles->find_vehicle(2)->bodies[0]->physics_object->mass, 0);
}

TEST_F(workbench, gives_no_uranium_for_iron_ore)
{
    addon.script.context = {&application_data, &simulation.game_logic.script_operators, &platform};
    const auto get_stock = [&] { return addon.evaluate("server.getTileInventory(matrix.translation(10, 5, 0))"); };
    const std::string before = get_stock();
    EXPECT_THAT(before, testing::StartsWith("100 0 "));
    spawn(vehicle_text({part("hopper", 0)}));
    update_world(2);
    ASSERT_EQ(scene.local_vehicles->find_vehicle(1)->coal_islands.size(), 1u);
    scene.local_vehicles->find_vehicle(1)->coal_islands[0]->amount[1] = 5;
    ask<c_client_to_server_request_edit_vehicle>(ada, 1u);
    update_world(1);
    EXPECT_TRUE(scene.vehicles->records.empty());
    EXPECT_EQ(get_stock(), before);
}

TEST_F(workbench, ore_stays_with_a_vehicle_that_is_returned_or_changed)
{
    get_difficulty_settings().teleport_vehicle = true;
    // Each hopper holds one piece, and coal if there is no ore.
    const std::string cart = vehicle_text({part("hopper", 0)});
    const std::string truck = vehicle_text({part("hopper", 0), part("hopper", 1)});
    const auto get_gold_ore = [&](uint32_t id)
    {
        std::vector<int32_t> amounts;
        for (const auto& store : scene.local_vehicles->find_vehicle(id)->coal_islands)
        {
            EXPECT_EQ(store->get_total(), 1);
            amounts.push_back(store->amount[3]);
        }
        return amounts;
    };
    const auto load_gold_ore = [&](uint32_t hopper) {
        scene.local_vehicles->find_vehicle(1)->coal_islands.at(hopper)->amount = {0, 0, 0, 1};
    };
    spawn(truck);
    update_world(2);
    load_gold_ore(1);
    for (int i = 0; i < 2; ++i)
        ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    update_world(63);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(1));
    EXPECT_THAT(get_gold_ore(1), ElementsAre(0, 1)) << "the other one's coal drives the truck";

    load_gold_ore(0);
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    ask<c_client_to_server_request_edit_vehicle>(ada, 1u); // before it has been unloaded
    scene.vehicles->waiting_cargo = save_and_load_vehicles().waiting_cargo;
    for (const std::string& design : {raft, cart, truck, truck})
        spawn(design);
    update_world(63);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(5));
    EXPECT_THAT(get_gold_ore(3), ElementsAre(1));
    EXPECT_THAT(get_gold_ore(4), ElementsAre(1, 0));
    EXPECT_THAT(get_gold_ore(5), ElementsAre(0, 0));
}

TEST_F(workbench, cargo_of_a_vehicle_that_somebody_else_takes_waits_for_its_owner)
{
    const std::string cart = vehicle_text({part("hopper", 0)});
    const auto get_gold_ore = [&](uint32_t id)
    { return scene.local_vehicles->find_vehicle(id)->coal_islands.at(0)->amount[3]; };
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    bob.name = "Bob";
    const uint64_t absent = 77;
    const uint64_t banned = 78;
    network.settings.blacklist.push_back(banned);
    uint32_t id = 0;
    for (const uint64_t owner : {ada.steam_id, absent, banned, uint64_t{0}})
    {
        send_spawn(ada, cart, {10, 5, 0}, "Cart");
        finish_jobs();
        update_world(63);
        ASSERT_TRUE(scene.local_vehicles->find_vehicle(++id));
        scene.vehicles->find_record(id)->spawner_account = owner;
        scene.local_vehicles->find_vehicle(id)->coal_islands[0]->amount = {0, 0, 0, 1};
        take<c_server_to_client_event_add_hud_notification>(ada);
        for (int i = 0; i < 2; ++i) // the second request confirms it
            ask<c_client_to_server_request_edit_vehicle>(bob, id);
        const bool is_bobs = owner == banned || owner == 0;
        ASSERT_EQ(scene.vehicles->waiting_cargo.size(), 1u);
        EXPECT_EQ(scene.vehicles->waiting_cargo[0].account, is_bobs ? bob.steam_id : owner);
        update_world(63);

        const mm_string note = R"(Bob took your vehicle "Cart" into the workbench. Look for its design under )" +
                               get_localized_text(e_text::load_title) + ", also in the tab " +
                               get_localized_text(e_text::autosaves) +
                               ". What was in its hoppers and lockers comes with the next vehicle that you spawn.";
        const auto notes = take<c_server_to_client_event_add_hud_notification>(ada);
        EXPECT_EQ(std::ranges::count(notes, note, &c_server_to_client_event_add_hud_notification::message),
                  owner == ada.steam_id);
        EXPECT_EQ(save_and_load_vehicles().take_owner_notes(absent), std::vector<mm_string>(owner == absent, note));
        scene.vehicles->take_owner_notes(absent);

        send_spawn(bob, cart);
        finish_jobs();
        update_world(63);
        ASSERT_TRUE(scene.local_vehicles->find_vehicle(++id));
        EXPECT_EQ(get_gold_ore(id), is_bobs);
        scene.vehicles->find_record(id)->request_removal();
        scene.vehicles->waiting_cargo.clear();
        update_world(400);
    }
}

TEST_F(workbench, items_stay_in_the_lockers_of_a_vehicle_that_is_returned_or_changed)
{
    using enum c_item_data::e_item;
    get_difficulty_settings().teleport_vehicle = true;
    const std::string boat = vehicle_text(
        {part("locker", 0), part("locker", 1), part("locker", 2), part("flashlight", 3), part("flashlight", 4)});
    const auto get_items = [&](uint32_t id)
    {
        std::vector<c_item_data*> items;
        scene.local_vehicles->find_vehicle(id)->for_each_dynamic_component(
            [&](c_scene_vehicle_component_dynamic_base& component)
            { items.push_back(&component.as_inventory()->item_data); });
        return items;
    };
    const auto get_kinds = [&](uint32_t id)
    {
        std::vector<c_item_data::e_item> kinds;
        for (const c_item_data* const item : get_items(id))
            kinds.push_back(item->item);
        return kinds;
    };
    spawn(boat);
    update_world(2);
    const std::vector<c_item_data*> items = get_items(1);
    ASSERT_EQ(items.size(), 5u);
    *items[0] = {.item = inventory_equipment_coal, .uses = 3}; // ore
    *items[1] = {.item = inventory_equipment_shell_xs_k, .uses = 50};
    *items[3] = {.item = inventory_equipment_radio, .uses = 7};
    *items[4] = {.item = inventory_equipment_flashlight, .oxygen = 1};
    const int32_t money = currency;
    for (int i = 0; i < 2; ++i)
        ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    update_world(63);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(1));
    const auto kept = ElementsAre(inventory_equipment_coal, inventory_none, inventory_none, inventory_equipment_radio,
                                  inventory_equipment_flashlight);
    EXPECT_THAT(get_kinds(1), kept);
    EXPECT_EQ(get_items(1)[0]->uses, 3);
    EXPECT_EQ(get_items(1)[3]->uses, 7);
    EXPECT_GT(get_items(1)[4]->oxygen, 1);
    EXPECT_EQ(currency, money + 50); // for the ammunition

    ask<c_client_to_server_request_edit_vehicle>(ada, 1u);
    for (const std::string& design : {raft, boat, boat})
        spawn(design);
    update_world(63);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(4));
    EXPECT_THAT(get_kinds(3), kept);
    EXPECT_THAT(get_kinds(4), ElementsAre(inventory_none, inventory_none, inventory_none,
                                          inventory_equipment_flashlight, inventory_equipment_flashlight));
}

TEST_F(workbench, does_not_take_back_from_afar_or_what_is_too_large)
{
    spawn(raft);
    spawn(vehicle_text({part("01_block", 0) + part("01_block", 40)}));
    update_world(2);
    ask<c_client_to_server_request_edit_vehicle>(ada, 2u);
    mm_network_peer& bob = join(2, {261, 5, 0});
    bob.is_authorized = true;
    ask<c_client_to_server_request_edit_vehicle>(bob, 1u);
    update_world(1);
    EXPECT_EQ(scene.vehicles->records.size(), 2u);
}

TEST_F(workbench, players_put_vehicles_only_where_it_can_take_them_back)
{
    rules.host_lock = true;
    const auto get_answer =
        [&](const std::string& text, const mm_vec3d& place, const char* area = "bench", bool is_turned = false)
    {
        captured_log log;
        c_network_message_client_to_server_request_spawn_vehicle message;
        if (is_turned)
            mat4d_set_rotation_y(message.transform, std::numbers::pi_v<float> / 2);
        mat4d_get_translation(message.transform) = place;
        message.edit_grid_id = area;
        message.edit_grid_position = {10, 5, 0};
        compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), message.vehicle_data);
        handle_spawn_vehicle(session, ada, message);
        finish_jobs();
        return log.text();
    };
    using testing::HasSubstr;
    EXPECT_THAT(get_answer(vehicle_text({row_of_blocks(40)}), {5.125, 5, 0}), HasSubstr("spawned vehicle"));
    EXPECT_THAT(get_answer(vehicle_text({row_of_blocks(41)}), {5.125, 5, 0}), HasSubstr("doesn't fit"));
    EXPECT_THAT(get_answer(raft, {40, 5, 0}), HasSubstr("isn't there"));
    const std::string far_body = R"(<body unique_id="2"><initial_local_transform 31="30"/><components>)";
    std::string scattered = vehicle_text({row_of_blocks(1), row_of_blocks(1)});
    scattered.replace(scattered.find(R"(<body unique_id="2"><components>)"), 32, far_body);
    EXPECT_THAT(get_answer(scattered, {10, 5, 0}), HasSubstr("doesn't fit"));
    EXPECT_THAT(get_answer(vehicle_text({row_of_blocks(12)}), {-51, 5, 0}, "narrow", true),
                HasSubstr("spawned vehicle"));
    EXPECT_THAT(get_answer(vehicle_text({row_of_blocks(30)}), {-50, 5, 3}, "narrow", true), HasSubstr("doesn't fit"))
        << "its workbench couldn't take it";
    for (const char* area : {"invented", "fuel_station"})
        EXPECT_THAT(get_answer(raft, {10, 5, 0}, area), HasSubstr("no such workbench")) << area;
    EXPECT_THAT(get_answer(raft, {18.5, 1, 0}), HasSubstr("keep others away")) << "in front of the terminal";
}

// Others can remove them only one by one.
TEST_F(workbench, takes_only_a_few_vehicles_of_each_player)
{
    const auto count = [&] { return scene.vehicles->records.size(); };
    constexpr size_t limit = c_vehicle_spawner::max_vehicles_at_workbench;
    const std::string block = vehicle_text({row_of_blocks(1)});
    for (const bool is_loaded : {false, true})
    {
        for (size_t i = 0; i <= limit; ++i)
            spawn(block, {10, 5, static_cast<double>(i) / 2});
        EXPECT_EQ(count(), limit);
        if (!is_loaded)
            update_world(2);
    }
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    send_spawn(bob, block, {10, 5, -3});
    finish_jobs();
    EXPECT_EQ(count(), limit + 1);
    scene.vehicles->records[0]->request_removal();
    spawn(block, {10, 5, -4});
    EXPECT_EQ(count(), limit + 2);
    ada.is_admin = true;
    spawn(block, {10, 5, -4});
    EXPECT_EQ(count(), limit + 3);
}

TEST_F(workbench, one_builder_cannot_clear_the_world)
{
    get_difficulty_settings().teleport_vehicle = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    const auto spawn_as = [&](uint64_t owner, const mm_vec3d& place)
    {
        spawn(raft);
        update_world(310);
        c_vehicle_record& record = *scene.vehicles->records.back();
        record.spawner_account = owner;
        if (place.x != 0)
            record.transform = at(place.x, place.y, place.z);
        return record.id;
    };
    const auto is_taken = [&](uint32_t id)
    {
        for (int i = 0; i < 2; ++i) // the second request confirms it
            ask<c_client_to_server_request_edit_vehicle>(bob, id);
        return scene.vehicles->find_record(id)->remove_requested;
    };
    const uint64_t absent = 77, banned = 78;
    network.settings.blacklist.push_back(banned);
    const auto count_taken = [&](uint64_t owner, int attempts)
    {
        int count = 0;
        for (int i = 0; i < attempts; ++i)
        {
            const uint32_t id = spawn_as(owner, {});
            count += is_taken(id);
            scene.vehicles->find_record(id)->request_removal();
            update_world(2);
        }
        return count;
    };
    // Returns how many vehicles Bob removes that are far from any workbench.
    const auto count_removed = [&](int attempts)
    {
        int count = 0;
        for (int i = 0; i < attempts; ++i)
        {
            const uint32_t id = spawn_as(absent, {3000, 5, 0});
            ask<c_client_to_server_request_teleport_vehicle>(bob, id, true);
            count += scene.vehicles->find_record(id)->remove_requested;
            scene.vehicles->find_record(id)->request_removal();
            update_world(2);
        }
        return count;
    };
    get_game_mode_settings().cleanup_vehicle = get_game_mode_settings().host_lock = true;
    EXPECT_EQ(count_removed(7), 5);
    const auto notes = take<c_server_to_client_event_add_hud_notification>(bob);
    ASSERT_EQ(notes.size(), 2u);
    EXPECT_EQ(notes[0].message, "You have returned or taken 5 vehicles of other players within ten minutes. You can go "
                                "on in 10 min. Administrators can do it at once.");
    EXPECT_EQ(count_taken(absent, 12), 10) << "those that block a workbench";
    for (const uint64_t owner : {bob.steam_id, banned, uint64_t{0}})
        EXPECT_EQ(count_taken(owner, 1), 1) << owner;
    network.network_tick += 37500;
    EXPECT_EQ(count_removed(1), 1);
}

// Otherwise it could leave by itself again, and get new fuel each time.
TEST_F(workbench, returning_a_banned_players_vehicle_removes_and_refunds_it)
{
    get_difficulty_settings().teleport_vehicle = true;
    for (int i = 0; i < 5; ++i)
        spawn(raft, {10, 5, 2.0 * i});
    for (const uint32_t id : {4, 5})
        scene.vehicles->find_record(id)->is_free = true;
    update_world(400);
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    const auto is_removed_by_return = [&](uint32_t id)
    {
        ask<c_client_to_server_request_map_vehicle_pressed>(bob, id);
        EXPECT_FALSE(take<c_server_to_client_event_set_map_vehicle_popup>(bob).empty());
        const int32_t before = currency;
        for (int i = 0; i < 2; ++i)
            ask<c_client_to_server_request_teleport_vehicle>(bob, id, false);
        finish_jobs();
        const bool is_removed = scene.vehicles->find_record(id)->remove_requested;
        EXPECT_EQ(currency - before, is_removed && !scene.vehicles->find_record(id)->is_free ? 6 : 0);
        return is_removed;
    };
    EXPECT_FALSE(is_removed_by_return(1));
    update_world(400);
    network.settings.blacklist.push_back(ada.steam_id);
    const captured_log log;
    EXPECT_TRUE(is_removed_by_return(1));
    EXPECT_THAT(log.text(), testing::HasSubstr("removed vehicle 1 of account 1001 (Player 1).\n"));
    EXPECT_EQ(bob.workbench_vehicle_name, "") << "his next vehicle isn't named after it";
    for (const uint32_t id : {2, 5})
    {
        scene.vehicles->find_record(id)->edit_grid_position = {50000, 5, 0};
        EXPECT_TRUE(is_removed_by_return(id)) << "nobody is at its workbench";
    }
    for (const uint32_t id : {3, 4})
        scene.vehicles->find_record(id)->transform = at(50000, 5, 0);
    ada.sync_position = bob.sync_position = {-50000, 5, 0};
    update_world(400);
    ASSERT_FALSE(scene.vehicles->find_record(3)->entry);
    for (const uint32_t id : {3, 4})
        EXPECT_TRUE(is_removed_by_return(id)) << "it isn't loaded";
}

TEST_F(workbench, log_names_who_took_the_fuel_when_it_is_short)
{
    std::string hoppers;
    for (int32_t i = 0; i < 101; ++i)
        hoppers += part("hopper", i);
    const captured_log log;
    spawn(vehicle_text({hoppers}));
    update_world(70);
    EXPECT_THAT(log.text(), testing::HasSubstr("(account 1001) have lately taken"));
}

TEST_F(workbench, nobody_keeps_its_place_by_filling_it_again_and_again)
{
    get_difficulty_settings().teleport_vehicle = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    for (const bool is_return : {false, true})
    {
        SCOPED_TRACE(testing::Message() << "return " << is_return);
        spawn(raft);
        const auto fill_again = [&]
        {
            const uint32_t id = scene.vehicles->records.back()->id;
            if (is_return)
                return ask<c_client_to_server_request_teleport_vehicle>(ada, id, false);
            ask<c_client_to_server_request_edit_vehicle>(ada, id);
            spawn(raft);
        };
        const auto is_spawned_by_bob = [&]
        {
            send_spawn(bob, raft);
            finish_jobs();
            return scene.vehicles->records.back()->spawner_account == bob.steam_id;
        };
        std::vector<bool> answers;
        for (int i = 0; i < 5; ++i)
        {
            update_world(310);
            fill_again();
            answers.push_back(is_spawned_by_bob());
        }
        EXPECT_THAT(answers, ElementsAre(false, false, false, false, true));
        for (const auto& record : scene.vehicles->records)
            record->request_removal();
        network.network_tick += 4000;
        update_world(2);
    }

    spawn(raft);
    update_world(63);
    addon.take_calls();
    for (int i = 0; i < 2; ++i)
        ask<c_client_to_server_request_teleport_vehicle>(ada, scene.vehicles->records.back()->id, false);
    EXPECT_EQ(addon.take_calls("onVehicleTeleport").size(), 1u) << "or nobody could take it";
}

TEST_F(workbench, two_players_put_no_vehicle_into_another)
{
    get_difficulty_settings().teleport_vehicle = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    const auto count = [&] { return scene.vehicles->records.size(); };
    send_spawn(ada, raft);
    send_spawn(bob, raft, {10.5, 5, 0});
    finish_jobs();
    EXPECT_EQ(count(), 1u);
    EXPECT_EQ(currency, 10000 - 6);
    const auto notices = take<c_server_to_client_event_add_hud_notification>(bob);
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_THAT(notices[0].message.c_str(), testing::HasSubstr("just been put there. Your design is in "));
    send_spawn(bob, raft, {10, 7, 0});
    finish_jobs();
    EXPECT_EQ(count(), 2u) << "beside the other one";

    // Both vehicles have left. The first one to be returned keeps the place until it leaves.
    constexpr uint32_t long_ago = 400; // ticks
    update_world(long_ago);
    c_vehicle_record &first = *scene.vehicles->records[0], &second = *scene.vehicles->records[1];
    for (c_vehicle_record* const record : {&first, &second})
    {
        record->initial_transform = at(10, 5, 0);
        record->transform = at(100, 5, 0);
    }
    ask<c_client_to_server_request_teleport_vehicle>(ada, first.id, false);
    ask<c_client_to_server_request_teleport_vehicle>(bob, second.id, false);
    EXPECT_EQ(first.get_position().x, 10);
    EXPECT_EQ(second.get_position().x, 100);
    EXPECT_EQ(take<c_server_to_client_event_add_hud_notification>(bob).size(), 1u);
    update_world(long_ago);
    const auto is_returned = [&]
    {
        second.transform = at(100, 5, 0);
        ask<c_client_to_server_request_teleport_vehicle>(bob, second.id, false);
        return second.get_position().x == 10;
    };
    EXPECT_FALSE(is_returned());
    scene.physics->set_transform(scene.local_vehicles->find_vehicle(first.id)->bodies[0]->physics_object, at(50, 5, 0));
    update_world(2);
    EXPECT_TRUE(is_returned());
}

TEST_F(workbench, player_whose_client_hangs_puts_no_vehicle_into_one_that_it_has_not_loaded)
{
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    spawn(raft);
    update_world(500);
    const auto is_spawned = [&]
    {
        const size_t before = scene.vehicles->records.size();
        send_spawn(bob, raft);
        finish_jobs();
        return scene.vehicles->records.size() > before;
    };
    EXPECT_FALSE(is_spawned());
    EXPECT_EQ(currency, 10000 - 6);
    ask<c_client_to_server_request_get_vehicle_data>(bob, 1u);
    answer_requests();
    EXPECT_FALSE(is_spawned());
    ask<c_client_to_server_request_get_vehicle_state>(bob, 1u);
    answer_requests();
    EXPECT_TRUE(is_spawned()) << "his editor has asked him";
}

TEST_F(workbench, players_put_no_vehicle_into_one_that_they_could_not_see_yet)
{
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    constexpr uint32_t long_time = 400, minute = 3750; // ticks
    const struct
    {
        const char* name;
        uint32_t pause, loading_ticks, reading_ticks;
    } cases[] = {{"the server takes long to load the first vehicle", 0, long_time, 0},
                 {"the server takes long to read the second vehicle", minute, 0, long_time},
                 {"at the same time", minute, 0, 0},
                 {"at the same time, 20 s later", minute / 3, 0, 0}};
    for (const auto& [name, pause, loading_ticks, reading_ticks] : cases)
    {
        SCOPED_TRACE(name);
        network.network_tick += pause;
        spawn(raft);
        network.network_tick += loading_ticks;
        send_spawn(bob, raft);
        network.network_tick += reading_ticks;
        finish_jobs();
        EXPECT_EQ(scene.vehicles->records.size(), 1u);
        for (const auto& record : scene.vehicles->records)
        {
            EXPECT_EQ(record->spawner_account, ada.steam_id);
            record->request_removal();
        }
        update_world(2);
    }
}

// As after a voyage, when the player is far from the workbench and from both vehicles.
TEST_F(workbench, map_brings_no_stored_vehicle_into_another)
{
    get_difficulty_settings().teleport_vehicle = true;
    const auto add_stored = [&](double x, double wagon_distance)
    {
        c_vehicle_record& record = scene.vehicles->add_record(at(x, 5, 0));
        record.initial_transform = at(10, 5, 0);
        record.edit_grid_id = "bench";
        record.edit_grid_position = {10, 5, 0};
        record.bounds = {{-1, -1, -1}, {1, 1, 1 + wagon_distance}};
        record.is_first_spawn = false;
        return record.id;
    };
    const auto is_returned = [&](uint32_t id)
    {
        ask<c_client_to_server_request_map_vehicle_pressed>(ada, id);
        const bool is_offered = !take<c_server_to_client_event_set_map_vehicle_popup>(ada).empty();
        ask<c_client_to_server_request_teleport_vehicle>(ada, id, false);
        const bool has_returned = scene.vehicles->find_record(id)->get_position().x == 10;
        EXPECT_EQ(is_offered, has_returned) << id;
        return has_returned;
    };
    const uint32_t first = add_stored(2000, 0), second = add_stored(3000, 300);
    scene.vehicles->find_record(add_stored(10, 0))->transform = at(10, 5, 100); // is no obstacle
    scene.vehicles->find_record(add_stored(10, 0))->is_unreadable = true;       // it never appears
    EXPECT_TRUE(is_returned(first));
    EXPECT_FALSE(is_returned(second));
    scene.vehicles->find_record(first)->request_removal();
    EXPECT_TRUE(is_returned(second));
}

TEST_F(workbench, opens_with_the_vehicle_that_stands_on_it)
{
    spawn(raft, {100, 5, 0});
    update_world(2);
    ask<c_client_to_server_request_use_workbench>(ada, grid_key + 100);
    EXPECT_THAT(take_opened_designs(), ElementsAre());
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre(""));

    spawn(raft);
    spawn(raft, {10, 7, 0});
    update_world(63);
    take<c_server_to_client_event_add_hud_notification>(ada);
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre()) << "there are two";
    EXPECT_EQ(take<c_server_to_client_event_add_hud_notification>(ada).size(), 1u) << "with the reason";
    ask<c_client_to_server_request_map_vehicle_pressed>(ada, 1u);
    EXPECT_EQ(take<c_server_to_client_event_set_map_vehicle_popup>(ada).at(0).fields(), std::tuple(2u));
    scene.vehicles->find_record(1)->edit_grid_id = "missing";
    for (const bool is_player_vehicle : {false, true})
    {
        scene.vehicles->find_record(1)->player_created = is_player_vehicle;
        ask<c_client_to_server_request_map_vehicle_pressed>(ada, 1u);
        EXPECT_EQ(take<c_server_to_client_event_set_map_vehicle_popup>(ada).size(), is_player_vehicle ? 1u : 0u);
    }

    scene.vehicles->find_record(3)->request_removal();
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre(testing::HasSubstr("<body")));
    EXPECT_TRUE(scene.vehicles->find_record(2)->remove_requested);
    EXPECT_EQ(currency, 10000 - 2 * 6);
}

TEST_F(workbench, takes_the_newest_of_its_vehicles_that_sank)
{
    const auto sink = [&](uint32_t id, double x)
    {
        spawn(raft);
        update_world(63);
        scene.physics->set_transform(scene.local_vehicles->find_vehicle(id)->bodies[0]->physics_object, at(x, -20, 0));
        update_world(63);
    };
    for (const auto& [id, x] : {std::pair{1u, 10.0}, {2u, 10.0}, {3u, 10.0}, {4u, 30.0}})
        sink(id, x);
    scene.vehicles->find_record(3)->entry->edit_grid_id = "another";
    std::vector<bool> taken;
    for (uint32_t attempt = 0; attempt < 3; ++attempt)
    {
        ask<c_client_to_server_request_use_workbench>(ada, grid_key);
        update_world(63);
        for (const uint32_t id : {1u, 2u, 3u, 4u})
            taken.push_back(!scene.vehicles->find_record(id));
    }
    EXPECT_THAT(taken, ElementsAre(false, true, false, false, true, true, false, false, true, true, false, false));
    EXPECT_THAT(take_opened_designs(), ElementsAre(testing::HasSubstr("<body"), testing::HasSubstr("<body"), ""));
    EXPECT_EQ(currency, 10000 - 2 * 6) << "refunds what it takes";

    spawn(raft);
    update_world(63);
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre(testing::HasSubstr("<body"))) << "a vehicle that floats there";
}

TEST_F(workbench, leaves_what_is_too_large_or_only_has_it_between_its_parts)
{
    spawn(vehicle_text({part("01_block", 0) + part("01_block", 40)}));
    update_world(63);
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre(""));
    scene.vehicles->find_record(1)->request_removal();

    spawn(vehicle_text({row_of_blocks(3), part("01_block", 8)}));
    update_world(63);
    const c_scene_vehicle& vehicle = *scene.local_vehicles->find_vehicle(2);
    scene.physics->set_transform(vehicle.bodies[0]->physics_object, at(-50, 5, 0));
    scene.physics->set_transform(vehicle.bodies[1]->physics_object, at(70, 5, 0));
    update_world(63);
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre(""));
    EXPECT_FALSE(scene.vehicles->find_record(2)->remove_requested);

    scene.physics->set_transform(vehicle.bodies[1]->physics_object, at(10, 5, 0));
    update_world(63);
    ask<c_client_to_server_request_use_workbench>(ada, grid_key);
    EXPECT_THAT(take_opened_designs(), ElementsAre(testing::HasSubstr("<body")));
}

TEST_F(workbench, names_the_reason_why_it_leaves_a_vehicle)
{
    c_scene_object climber;
    const std::string too_large = part("01_block", 0) + part("01_block", 40);
    const std::string ladder = part("ladder", 0) + R"(<c d="ladder"><o r="1,0,0,0,1,0,0,0,1"><vp z="1"/></o></c>)";
    uint32_t id = 0;
    for (const bool is_occupied : {false, true})
    {
        spawn(vehicle_text({is_occupied ? ladder : too_large}));
        update_world(63);
        ++id;
        if (is_occupied)
        {
            ASSERT_EQ(scene.ladders->segments.size(), 1u);
            scene.ladders->segments[0]->climbers.push_back(&climber);
        }
        take<c_server_to_client_event_add_hud_notification>(ada);
        ask<c_client_to_server_request_use_workbench>(ada, grid_key);
        ask<c_client_to_server_request_edit_vehicle>(ada, id);
        const auto notes = take<c_server_to_client_event_add_hud_notification>(ada);
        ASSERT_EQ(notes.size(), 2u) << "one for each request";
        for (const auto& note : notes)
            EXPECT_THAT(note.message, testing::HasSubstr(is_occupied ? "seats or ladders" : "too large"));
        EXPECT_FALSE(scene.vehicles->find_record(id)->remove_requested);
        if (is_occupied)
            scene.ladders->segments[0]->climbers.clear();
        scene.vehicles->find_record(id)->request_removal();
    }
}

TEST_F(workbench, takes_a_vehicle_from_the_seat_or_ladder_of_a_player_whose_connection_is_silent)
{
    mm_network_peer& bob = join(2, {10, 5, 0});
    scene.dynamics->unregister_object(*bob.character);
    scene.dynamics->make_live(scene, *bob.character);
    const c_scene_object_character& rider = *bob.character->get_character();
    uint32_t& silence = network.find_or_add_player(bob.peer_id, bob.name, false, false, true).round_trip_ms;
    const std::string ladder = part("ladder", 0) + R"(<c d="ladder"><o r="1,0,0,0,1,0,0,0,1"><vp z="1"/></o></c>)";
    uint32_t id = 0;
    for (const bool is_climbing : {false, true})
    {
        for (const bool uses_terminal : {false, true})
        {
            SCOPED_TRACE(testing::Message() << "climbing " << is_climbing << ", terminal " << uses_terminal);
            silence = 0;
            spawn(vehicle_text({is_climbing ? ladder : part("seat", 0)}));
            update_world(63);
            ++id;
            c_server_to_client_event_attach_character_to_seat sit;
            c_server_to_client_event_attach_character_to_ladder climb;
            sit.character_id = climb.character_id = rider.record->id;
            sit.component = climb.component = {id, 0, {}};
            climb.ladder_id = -1;
            is_climbing ? apply_event(session, climb) : apply_event(session, sit);
            const auto is_aboard = [&] { return is_climbing ? rider.is_on_ladder() : rider.is_seated(); };
            ASSERT_TRUE(is_aboard());

            const auto take_vehicle = [&]
            {
                uses_terminal ? ask<c_client_to_server_request_use_workbench>(ada, grid_key)
                              : ask<c_client_to_server_request_edit_vehicle>(ada, id);
                return scene.vehicles->find_record(id)->remove_requested;
            };
            EXPECT_FALSE(take_vehicle());
            EXPECT_TRUE(is_aboard());
            silence = 10000;
            EXPECT_TRUE(take_vehicle());
            EXPECT_FALSE(is_aboard());
            update_world(63);
        }
    }
}

TEST_F(workbench, guests_change_no_vehicle_animal_island_or_money)
{
    rules.host_lock = true;
    const std::string path = "data/vehicles/raft.xml";
    std::filesystem::create_directory("rom/data/vehicles");
    rom.add_file(path, raft);
    get_difficulty_settings().teleport_vehicle = true;
    const auto ask_for_everything = [&](mm_network_peer& sender)
    {
        send_spawn(sender, vehicle_text({row_of_blocks(5)}), {15, 5, 0});
        ask<c_client_to_server_request_use_workbench>(sender, grid_key);
        ask<c_client_to_server_request_teleport_vehicle>(sender, 1u, false);
        ask<c_client_to_server_request_edit_vehicle>(sender, 1u);
        ask<c_client_to_server_request_purchase_islands_all>(sender);
        ask<c_client_to_server_request_debug_spawn_vehicle>(sender, at(20, 5, 0), mm_string(path));
        ask<c_client_to_server_request_debug_spawn_animal>(sender, at(30, -5, 0), 0, 1.0f);
        ask<c_client_to_server_request_spawn_meteor>(sender, mm_vec3d{10, 5, 0}, 1.0f);
        finish_jobs();
        ask<c_client_to_server_request_clear_all_vehicles>(sender);
    };
    struct world_state
    {
        int32_t money;
        size_t vehicles, living, islands, meteors, callbacks;
        auto operator<=>(const world_state&) const = default;
    };
    const auto get_state = [&]() -> world_state
    {
        return {currency,
                static_cast<size_t>(std::ranges::count_if(scene.vehicles->records, [](const auto& record)
                                                          { return !record->remove_requested; })),
                scene.dynamics->objects.size(),
                static_cast<size_t>(
                    std::ranges::count_if(scene.tiles->tiles, [](const auto* tile) { return tile->is_purchased; })),
                take<c_server_to_client_event_spawn_meteor>(ada).size(),
                addon.take_calls("onVehicle").size()};
    };
    spawn(raft);
    scene.tiles->find_tile_at({})->is_purchasable = true;
    update_world(2);
    get_state();
    mm_network_peer& bob = join(2, {10, 5, 0});
    const world_state before = get_state();
    ask_for_everything(bob);
    EXPECT_EQ(get_state(), before);

    bob.is_admin = true;
    ask_for_everything(bob);
    const world_state after = get_state();
    EXPECT_EQ(after.money, before.money - 10 + 6);
    EXPECT_EQ(after.vehicles, 0u);
    EXPECT_GT(after.living, before.living);
    EXPECT_GT(after.islands, before.islands);
    EXPECT_GT(after.meteors, 0u);
    EXPECT_GT(after.callbacks, 4u);
}

TEST_F(workbench, builders_cannot_take_what_belongs_to_an_island)
{
    spawn(raft);
    c_vehicle_record& station = *scene.vehicles->records.back();
    station.player_created = false;
    update_world(2);
    ask<c_client_to_server_request_map_vehicle_pressed>(ada, station.id);
    ask<c_client_to_server_request_edit_vehicle>(ada, station.id);
    for (const bool removes : {false, true})
        ask<c_client_to_server_request_teleport_vehicle>(ada, station.id, removes);
    EXPECT_TRUE(take<c_server_to_client_event_set_map_vehicle_popup>(ada).empty());
    EXPECT_TRUE(take_opened_designs().empty());
    EXPECT_TRUE(addon.take_calls("onVehicleTeleport").empty());
    EXPECT_FALSE(station.remove_requested);
}

TEST_F(workbench, map_offers_to_return_only_vehicles_that_came_from_one)
{
    get_difficulty_settings().teleport_vehicle = true;
    spawn(raft);
    const uint32_t scripted = scene.vehicles->add_record(at(2000, 5, 0)).id; // as spawnVehicle adds it
    update_world(2);
    std::map<uint32_t, bool> offers;
    for (const auto& marker : take<c_server_to_client_event_add_map_vehicle>(ada))
        offers[marker.vehicle_id] = marker.is_editable;
    EXPECT_THAT(offers, ElementsAre(testing::Pair(1, true), testing::Pair(scripted, false)));

    take<c_server_to_client_event_add_hud_notification>(ada);
    ask<c_client_to_server_request_map_vehicle_pressed>(ada, scripted);
    EXPECT_TRUE(take<c_server_to_client_event_set_map_vehicle_popup>(ada).empty());
    EXPECT_EQ(take<c_server_to_client_event_add_hud_notification>(ada).size(), 1u) << "with the reason";
}

TEST_F(workbench, leaves_a_vehicle_to_the_players_aboard)
{
    get_difficulty_settings().teleport_vehicle = rules.cleanup_vehicle = true;
    spawn(raft, {100, 5, 0});
    spawn(raft);
    spawn(raft, {-50, 5, 0});
    update_world(63);
    rules.host_lock = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    const mm_network_peer& cleo = join(3, {10, 5, 0});
    bob.is_authorized = true;
    for (const mm_network_peer* const player : std::initializer_list<const mm_network_peer*>{&ada, &bob, &cleo})
    {
        if (player->character->get_character())
            continue;
        scene.dynamics->unregister_object(*player->character);
        scene.dynamics->make_live(scene, *player->character);
    }
    const auto board = [](const mm_network_peer& player, uint32_t id) {
        player.character->get_character()->ground = {id, 0};
    };
    const auto was_refused = [&](mm_network_peer& sender)
    {
        const auto notes = take<c_server_to_client_event_add_hud_notification>(sender);
        return notes.size() == 1 && notes[0].message.view().ends_with(
                                        "is aboard. Only the vehicle's owner or an administrator can take it now.");
    };

    constexpr uint32_t at_sea = 1, at_workbench = 2, elsewhere = 3;
    const struct
    {
        const char* name;
        uint32_t vehicle_id;
        std::function<void()> ask;
    } refused[] = {
        {"edit at sea", at_sea, [&] { ask<c_client_to_server_request_edit_vehicle>(bob, at_sea); }},
        {"map", at_sea, [&] { ask<c_client_to_server_request_map_vehicle_pressed>(bob, at_sea); }},
        {"return", at_sea, [&] { ask<c_client_to_server_request_teleport_vehicle>(bob, at_sea, false); }},
        {"remove at sea", at_sea, [&] { ask<c_client_to_server_request_teleport_vehicle>(bob, at_sea, true); }},
        {"edit", at_workbench, [&] { ask<c_client_to_server_request_edit_vehicle>(bob, at_workbench); }},
        {"use the workbench", at_workbench, [&] { ask<c_client_to_server_request_use_workbench>(bob, grid_key); }},
        {"remove", at_workbench, [&] { ask<c_client_to_server_request_teleport_vehicle>(bob, at_workbench, true); }},
    };
    for (const auto& [name, id, request] : refused)
    {
        board(ada, id);
        take<c_server_to_client_event_add_hud_notification>(bob);
        request();
        EXPECT_TRUE(was_refused(bob)) << name;
        EXPECT_FALSE(scene.vehicles->find_record(id)->remove_requested) << name;
    }
    EXPECT_TRUE(take<c_server_to_client_event_set_map_vehicle_popup>(bob).empty());
    EXPECT_TRUE(addon.take_calls("onVehicleTeleport").empty());

    const auto is_offered_to = [&](mm_network_peer& sender)
    {
        ask<c_client_to_server_request_map_vehicle_pressed>(sender, at_sea);
        return take<c_server_to_client_event_set_map_vehicle_popup>(sender).size() == 1;
    };
    board(ada, at_sea);
    EXPECT_FALSE(is_offered_to(bob));
    bob.is_admin = true;
    EXPECT_TRUE(is_offered_to(bob));
    bob.is_admin = false;
    ada.character->pseudo_health = 0;
    ada.character->pseudo_incapacitated_ticks = 0;
    EXPECT_TRUE(is_offered_to(bob)) << "she is deceased";
    ada.character->pseudo_health = 100;
    uint32_t& silence = network.find_or_add_player(ada.peer_id, ada.name, false, false, true).round_trip_ms;
    silence = 10000;
    EXPECT_TRUE(is_offered_to(bob)) << "her connection is silent";
    silence = 0;
    EXPECT_FALSE(is_offered_to(bob));
    board(bob, at_sea);
    EXPECT_TRUE(is_offered_to(ada)) << "it is her own";

    const auto get_notes = [&](mm_network_peer& player)
    {
        std::vector<std::string> texts;
        for (const auto& note : take<c_server_to_client_event_add_hud_notification>(player))
            texts.emplace_back(note.message.view());
        return texts;
    };
    get_notes(ada);
    board(cleo, at_sea);
    EXPECT_TRUE(is_offered_to(ada));
    EXPECT_THAT(get_notes(ada), ElementsAre((bob.name + " and 1 more are aboard.").c_str()));
    board(cleo, 0);

    board(ada, at_workbench);
    get_notes(bob);
    bob.is_authorized = false;
    ask<c_client_to_server_request_map_vehicle_pressed>(bob, at_workbench);
    EXPECT_THAT(get_notes(ada), ElementsAre()) << "Bob may not build";
    bob.is_authorized = true;
    for (const char* const time : {"60 s", "30 s"})
    {
        ask<c_client_to_server_request_teleport_vehicle>(bob, at_workbench, false);
        EXPECT_THAT(get_notes(bob), ElementsAre(testing::HasSubstr(time)));
        network.network_tick += 1875;
    }
    EXPECT_THAT(get_notes(ada), ElementsAre(testing::HasSubstr("needs the workbench")));
    EXPECT_TRUE(addon.take_calls("onVehicleTeleport").empty());
    board(ada, elsewhere);
    ask<c_client_to_server_request_teleport_vehicle>(bob, elsewhere, false);
    EXPECT_THAT(get_notes(bob), ElementsAre(testing::HasSubstr("60 s"))) << "it is another workbench";
    board(ada, at_workbench);
    ask<c_client_to_server_request_teleport_vehicle>(bob, at_workbench, false);
    EXPECT_EQ(addon.take_calls("onVehicleTeleport").size(), 1u) << "nobody can block the workbench";
    update_world(310);
    const c_scene_vehicle* const returned = scene.local_vehicles->find_vehicle(at_workbench);
    ASSERT_TRUE(returned);
    scene.physics->set_transform(returned->bodies[0]->physics_object, at(18.5, 1, 0));
    update_world(2);
    board(ada, at_workbench);
    ask<c_client_to_server_request_teleport_vehicle>(bob, at_workbench, false);
    EXPECT_TRUE(scene.vehicles->find_record(at_workbench)->remove_requested) << "nor its terminal, again and again";
}

// Whoever sits in a vehicle or is on its ladder keeps it out of the workbench.
TEST_F(workbench, owner_who_returns_a_vehicle_from_under_others_boards_it_first)
{
    get_difficulty_settings().teleport_vehicle = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    scene.dynamics->unregister_object(*bob.character);
    scene.dynamics->make_live(scene, *bob.character);
    const std::string ladder = part("ladder", 0) + R"(<c d="ladder"><o r="1,0,0,0,1,0,0,0,1"><vp z="1"/></o></c>)";
    spawn(vehicle_text({part("seat", 3) + ladder}));
    const c_component_address seat = {1, 0, {3, 0, 0}}, rung = {1, 0, {}};
    const auto boards = [&](mm_network_peer& player, bool is_climbing)
    {
        const uint32_t id = player.character->id;
        is_climbing ? ask<c_client_to_server_request_attach_to_ladder>(player, id, rung, -1)
                    : ask<c_client_to_server_request_attach_character_to_seat>(player, id, seat);
        return take<c_server_to_client_event_attach_character_to_seat>(ada).size() +
                   take<c_server_to_client_event_attach_character_to_ladder>(ada).size() ==
               1;
    };
    const auto return_it = [&]
    {
        update_world(400);
        ASSERT_TRUE(scene.local_vehicles->find_vehicle(1));
        ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
        EXPECT_EQ(addon.take_calls("onVehicleTeleport").size(), 1u);
        update_world(63);
    };
    return_it();
    EXPECT_TRUE(boards(bob, false)) << "nobody was aboard";
    for (const bool is_climbing : {false, true})
    {
        SCOPED_TRACE(is_climbing);
        const auto sit_down = [&]
        {
            c_server_to_client_event_attach_character_to_seat sit;
            sit.character_id = bob.character->id;
            sit.component = seat;
            apply_event(session, sit);
            ASSERT_TRUE(bob.character->get_character()->is_seated());
        };
        sit_down();
        return_it();
        EXPECT_FALSE(boards(bob, is_climbing));
        EXPECT_TRUE(boards(ada, is_climbing));
        EXPECT_TRUE(boards(bob, is_climbing)) << "after her";
        sit_down();
        return_it();
        EXPECT_FALSE(boards(bob, is_climbing));
        network.network_tick += 1875;
        EXPECT_TRUE(boards(bob, is_climbing)) << "half a minute later";
    }
}

TEST_F(workbench, vehicles_of_addons_make_room_for_one_that_returns)
{
    get_difficulty_settings().teleport_vehicle = true;
    rules.host_lock = true;
    spawn(raft);
    update_world(63);
    scene.physics->set_transform(scene.local_vehicles->find_vehicle(1)->bodies[0]->physics_object, at(100, 5, 0));
    update_world(63);
    spawn(raft);
    update_world(400);
    c_vehicle_record& lent = *scene.vehicles->find_record(2);
    lent.player_created = false;
    lent.spawner_account = 0;
    mm_network_peer& bob = join(2, {10, 5, 0});
    scene.dynamics->unregister_object(*bob.character);
    scene.dynamics->make_live(scene, *bob.character);
    bob.character->get_character()->ground = {lent.id, 0};

    const double place = lent.get_position().x;
    for (const char* const time : {"60 s", "30 s"})
    {
        ask<c_client_to_server_request_map_vehicle_pressed>(ada, 1u);
        ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
        const auto notes = take<c_server_to_client_event_add_hud_notification>(ada);
        ASSERT_EQ(notes.size(), 2u);
        EXPECT_THAT(notes[1].message.c_str(), testing::HasSubstr(time));
        EXPECT_EQ(lent.get_position().x, place);
        network.network_tick += 1875;
    }
    ask<c_client_to_server_request_map_vehicle_pressed>(ada, 1u);
    EXPECT_EQ(take<c_server_to_client_event_set_map_vehicle_popup>(ada).size(), 1u);
    EXPECT_EQ(lent.get_position().x, place) << "the map only asks";
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    EXPECT_EQ(scene.vehicles->find_record(1)->get_position().x, 10);
    EXPECT_FALSE(lent.remove_requested);
    EXPECT_LT(lent.get_position().x, 5) << "beside the workbench's area, and not at its terminal";
    EXPECT_GT(lent.get_position().x, 0);
}

TEST_F(workbench, reports_who_spawns_vehicles_and_who_takes_those_of_others)
{
    get_difficulty_settings().teleport_vehicle = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    bob.name = "Bob";
    const captured_log log;
    send_spawn(ada, raft, {10, 5, 0}, "Tug");
    finish_jobs();
    update_world(2);
    EXPECT_THAT(log.text(), testing::HasSubstr("spawned vehicle 1 \"Tug\" for $6 at x 10 m, z 0 m."));
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("brought"))) << "it is Ada's own";

    update_world(400);
    const std::string vehicle = " vehicle 1 of account " + std::to_string(ada.steam_id) + " (Player 1) (\"Tug\")";
    const auto get_notes_of_owner = [&]
    {
        std::vector<std::string> texts;
        for (const auto& note : take<c_server_to_client_event_add_hud_notification>(ada))
            texts.emplace_back(note.message.view());
        return texts;
    };
    get_notes_of_owner();
    network.warn_about_peer(bob, "brought vehicle 2 back");
    ask<c_client_to_server_request_teleport_vehicle>(bob, 1u, false); // soon after another line about Bob
    EXPECT_THAT(log.text(), testing::HasSubstr("Peer 2 (Bob, account " + std::to_string(bob.steam_id) + ") brought" +
                                               vehicle + " back to its workbench.\n"));
    EXPECT_THAT(get_notes_of_owner(), ElementsAre(R"(Bob brought your vehicle "Tug" back to its workbench.)"));
    update_world(60);
    ask<c_client_to_server_request_edit_vehicle>(bob, 1u);
    EXPECT_THAT(get_notes_of_owner(), ElementsAre()) << "Bob has to confirm it";
    ask<c_client_to_server_request_edit_vehicle>(bob, 1u);
    EXPECT_THAT(log.text(), testing::HasSubstr("took" + vehicle + " into the workbench.\n"));
    EXPECT_THAT(get_notes_of_owner(),
                ElementsAre(testing::StartsWith(R"(Bob took your vehicle "Tug" into the workbench. )")));
}

TEST_F(workbench, clearing_all_vehicles_notifies_each_owner_once_and_logs_whose_they_were)
{
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_admin = true;
    bob.name = "Bob";
    const uint64_t absent = 77;
    const auto add = [&](uint64_t owner, const char* name)
    {
        c_vehicle_record& record = scene.vehicles->add_record(at(500, 0, 0));
        record.spawner_account = owner;
        record.source_path = name;
    };
    for (const char* const name : {"Tug", "Cart", "Tug"})
        add(ada.steam_id, name);
    add(bob.steam_id, "Barge");
    for (const char* const name : {"A", "B", "C", "D", "E", "F", "G", "H"})
        add(absent, name);
    take<c_server_to_client_event_add_hud_notification>(ada);
    take<c_server_to_client_event_add_hud_notification>(bob);
    const captured_log log;
    ask<c_client_to_server_request_clear_all_vehicles>(bob);
    const auto notes = take<c_server_to_client_event_add_hud_notification>(ada);
    ASSERT_EQ(notes.size(), 1u);
    EXPECT_THAT(std::string(notes[0].message.view()),
                testing::StartsWith(R"(Bob removed your vehicles "Tug" (2), "Cart". Look for their designs under )"));
    EXPECT_TRUE(take<c_server_to_client_event_add_hud_notification>(bob).empty());
    const std::vector<mm_string> waiting = save_and_load_vehicles().take_owner_notes(absent);
    ASSERT_EQ(waiting.size(), 1u);
    EXPECT_THAT(std::string(waiting[0].view()),
                testing::StartsWith(R"(Bob removed your vehicles "A", "B", "C", "D", "E", "F" and 2 more. )"));
    EXPECT_THAT(log.text(), testing::HasSubstr("removed vehicles of account " + std::to_string(ada.steam_id) +
                                               R"( (Player 1): 1 "Tug", 2 "Cart", 3 "Tug".)"));
    EXPECT_THAT(log.text(), testing::ContainsRegex(R"(vehicles of account 77: .*, 12 "H"\.)"));
}

TEST_F(workbench, notes_about_removed_vehicles_outlast_the_others)
{
    c_vehicle_record_list& vehicles = *scene.vehicles;
    const uint64_t absent = 77;
    const c_vehicle_record& tug = vehicles.add_record({});
    const c_vehicle_record& other_tug = vehicles.add_record({});
    vehicles.add_owner_note(absent, "brought Tug", tug.id);
    vehicles.add_removal_note(absent, "took Tug", {&tug});
    vehicles.add_removal_note(absent, "took Tug", {&tug}); // requested again before it is gone
    vehicles.add_removal_note(absent, "took Tug", {&other_tug});
    for (const char* const text : {"1", "2", "3", "4"})
        vehicles.add_owner_note(absent, text);
    EXPECT_EQ(save_and_load_vehicles().take_owner_notes(absent),
              (std::vector<mm_string>{"took Tug (2 times)", "2", "3", "4"}));

    vehicles.take_owner_notes(absent);
    for (int i = 0; i < 10; ++i)
        vehicles.add_removal_note(absent, mm_string::from_int(i, "took %u"), {&vehicles.add_record({})});
    const std::vector<mm_string> notes = vehicles.take_owner_notes(absent);
    ASSERT_EQ(notes.size(), 7u);
    EXPECT_EQ(notes[5], "took 5");
    EXPECT_EQ(notes[6], "More of your vehicles were removed. (4 times)");
}

TEST_F(workbench, vehicles_that_addons_remove_leave_a_note_for_absent_owners)
{
    c_script_operators& operators = application.simulation->game_logic.script_operators;
    const uint64_t absent = 77;
    for (const uint64_t owner : {ada.steam_id, absent, absent, uint64_t{0}})
        scene.vehicles->add_record(at(500, 0, 0)).spawner_account = owner;
    take<c_server_to_client_event_add_hud_notification>(ada);
    const captured_log log;
    for (int i = 0; i < 2; ++i)
        operators.despawn_vehicle(network, 2, /*is_instant*/ true);
    operators.clean_vehicles(network);
    operators.log_removed_vehicles(network);
    EXPECT_EQ(log.text(), "An addon removed vehicles of account 77: 2, 3.\nAn addon removed vehicle 1 of account " +
                              std::to_string(ada.steam_id) + " (Player 1).\n");
    EXPECT_TRUE(take<c_server_to_client_event_add_hud_notification>(ada).empty());
    const std::vector<mm_string> notes = scene.vehicles->take_owner_notes(absent);
    ASSERT_EQ(notes.size(), 1u);
    EXPECT_THAT(std::string(notes[0].view()), testing::StartsWith("An addon removed your vehicle. "));
    EXPECT_THAT(std::string(notes[0].view()), testing::EndsWith(" (2 times)"));
}

TEST_F(workbench, logs_vehicles_that_their_owners_remove)
{
    get_difficulty_settings().teleport_vehicle = get_game_mode_settings().cleanup_vehicle = true;
    const std::string edited = " into the workbench";
    const std::tuple<std::string, std::string, std::function<void(uint32_t)>> cases[] = {
        {"took", edited, [&](uint32_t) { ask<c_client_to_server_request_use_workbench>(ada, grid_key); }},
        {"took", edited, [&](uint32_t id) { ask<c_client_to_server_request_edit_vehicle>(ada, id); }},
        {"removed", "", [&](uint32_t id) { ask<c_client_to_server_request_teleport_vehicle>(ada, id, true); }}};
    uint32_t id = 0;
    for (const auto& [verb, destination, remove] : cases)
    {
        send_spawn(ada, raft, {10, 5, 0}, "Tug");
        finish_jobs();
        update_world(63);
        const captured_log log;
        remove(++id);
        remove(id);
        update_world(63);
        EXPECT_EQ(scene.vehicles->find_record(id), nullptr);
        EXPECT_EQ(log.text(), "Peer 1 (" + std::string(ada.name.view()) + ", account " + std::to_string(ada.steam_id) +
                                  ") " + verb + " vehicle " + std::to_string(id) + " \"Tug\"" + destination + ".\n");
    }
}

TEST_F(workbench, asks_before_it_takes_the_vehicle_of_another_player)
{
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    uint32_t id = 0;
    for (const bool uses_terminal : {false, true})
    {
        SCOPED_TRACE(testing::Message() << "terminal " << uses_terminal);
        const auto is_taken_by = [&](mm_network_peer& sender)
        {
            take<c_server_to_client_event_add_hud_notification>(sender);
            uses_terminal ? ask<c_client_to_server_request_use_workbench>(sender, grid_key)
                          : ask<c_client_to_server_request_edit_vehicle>(sender, id);
            return scene.vehicles->find_record(id)->remove_requested;
        };
        const auto spawn_raft = [&]
        {
            spawn(raft);
            ++id;
            update_world(63);
        };
        spawn_raft();
        const int32_t money = currency;
        EXPECT_FALSE(is_taken_by(bob));
        const auto notes = take<c_server_to_client_event_add_hud_notification>(bob);
        ASSERT_EQ(notes.size(), 1u);
        EXPECT_EQ(notes[0].message,
                  "This vehicle belongs to " + ada.name + ". Press the key again within 10 s to take it.");
        network.network_tick += 600;
        EXPECT_FALSE(is_taken_by(bob)) << "the question is forgotten";
        EXPECT_EQ(currency, money);
        EXPECT_TRUE(is_taken_by(bob));
        update_world(63);

        spawn_raft();
        EXPECT_FALSE(is_taken_by(bob)) << "another vehicle";
        EXPECT_TRUE(is_taken_by(ada)) << "her own";
        update_world(63);
    }
}

TEST_F(workbench, a_reset_brings_the_player_to_the_terminal)
{
    get_difficulty_settings().teleport_vehicle = true;
    spawn(raft);
    update_world(2);
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    EXPECT_TRUE(near(take<c_server_to_client_event_fast_travel>(ada).at(0).position, {22, 0.9, 0}, 1e-6));

    scene.vehicles->find_record(1)->edit_grid_id = "demolished";
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    EXPECT_TRUE(take<c_server_to_client_event_fast_travel>(ada).empty());
}

TEST_F(workbench, vehicles_shut_nobody_in_where_they_appear)
{
    get_difficulty_settings().teleport_vehicle = true;
    mm_network_peer &bob = join(2, {10, 5, 0}), &cleo = join(3, {10, 5, 0}), &dora = join(4, {10, 8, 0});
    for (const mm_network_peer* const peer : {&bob, &cleo, &dora})
    {
        scene.dynamics->unregister_object(*peer->character);
        scene.dynamics->make_live(scene, *peer->character);
    }
    const auto expect_both_beside_terminal = [&](double x)
    {
        const auto moves = take<c_server_to_client_event_teleport_dynamic_object>(ada);
        ASSERT_EQ(moves.size(), 2u);
        EXPECT_EQ(moves[0].object_id, bob.character->id);
        EXPECT_EQ(moves[1].object_id, cleo.character->id);
        EXPECT_TRUE(near(moves[0].position, {x, 0.9, 0}, 1e-6));
        EXPECT_GT(vec3d_distance(moves[0].position, moves[1].position), 1);
    };
    spawn(raft);
    expect_both_beside_terminal(22);
    update_world(2);
    for (const mm_network_peer* const peer : {&bob, &cleo})
        scene.dynamics->move_object(*peer->character, {10, 5, 0});
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    expect_both_beside_terminal(23.1); // next to Ada, who travels there
}

TEST_F(workbench, vehicles_move_only_characters_on_the_workbench)
{
    mm_network_peer& bob = join(2, {18, 5, 0});
    scene.dynamics->unregister_object(*bob.character);
    scene.dynamics->make_live(scene, *bob.character);
    spawn(vehicle_text({part("01_block", -60) + part("01_block", 60)})); // 30 m long
    EXPECT_EQ(scene.vehicles->records.size(), 1u);
    EXPECT_TRUE(take<c_server_to_client_event_teleport_dynamic_object>(ada).empty());
}
