// Loose objects and small vehicles that a player moves by hand.
#include "serialisation/characters/item_definition.h"
#include "server/player/interaction_session.h"
#include "support/run_until.h"
#include "support/turned.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/movables/scene_object_movable.h"

namespace
{
struct carrying : interaction
{
    void walk(const mm_vec3d& target)
    {
        face(ada, target);
        hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until([&] { return vec3d_distance(own(ada).get_position(), target) < 1.2; }, 900));
        hold(ada, {});
        session.run(60);
    }
};
using carrying_slow = carrying;
} // namespace

TEST_F(carrying_slow, a_crate_goes_with_its_carrier_and_flies_when_thrown)
{
    constexpr e_dynamic_object_type small_crate{38}; // 20 kg
    const uint32_t crate_id =
        server.dynamics->spawn_object(make_rigid_transform(origin + mm_vec3d{0, 0.3, 1.8}, {}), small_crate)->id;
    ASSERT_TRUE(session.run_until(
        [&]
        {
            return std::ranges::all_of(machines, [&](auto* machine)
                                       { return scene_of(*machine).dynamics->find_live_object(crate_id) != nullptr; });
        },
        300));
    const auto position_on = [&](simulated_machine& machine)
    { return scene_of(machine).dynamics->find_live_object(crate_id)->get_position(); };
    session.run(60);

    EXPECT_TRUE(player.look_at(position_on(ada)).starts_with(player.keys + "Pick Up")) << player.tooltip.text.c_str();
    player.tap(action_interact_right);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::carrying_object);
    EXPECT_TRUE(player.tooltip.hands_busy);
    EXPECT_TRUE(player.look_at(own(ada).get_position() + mm_vec3d{0, 2, 5}).starts_with(player.keys + "Release "));
    const struct
    {
        mm_vec3i voxel;
        std::string prompt;
    } cases[] = {{{8, 0, 0}, ""}, // a plain block
                 {{4, 0, 0}, "Pilot Seat\nNeeds free hands\n"},
                 {{0, 0, 0}, "Rope Anchor\nNeeds free hands\n"},
                 {{-3, 0, 0}, "Handle\nNeeds free hands\n"}};
    build(vehicle_design()
              .fill({8, 0, 0}, {9, 0, 1})
              .add("seat", {4, 0, 0})
              .add("rope_hook", {0, 0, 0})
              .add("handle", {-3, 0, 0}));
    const std::string release = player.keys + "Release Box (Closed)\nHold " + player.keys + "Throw";
    for (const auto& [voxel, prompt] : cases)
        EXPECT_EQ(look_at(voxel), prompt + release);
    const uint32_t survivor = add_survivor(own(ada).get_position() + mm_vec3d{-1.5, 0.2, 0});
    session.run(60);
    EXPECT_EQ(player.look_at(copy_on(ada, survivor).get_position()), "Character\nNeeds free hands\n" + release);
    walk(origin + mm_vec3d{0, 0.8, 8});
    for (simulated_machine* const machine : machines)
        EXPECT_LT(vec3d_distance(position_on(*machine), own(ada).get_position()), 3);

    const mm_vec3d before = position_on(session.server);
    player.key(action_interact_right, true, 130);
    player.key(action_interact_right, false, 400);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(copy_on(*machine, id_of(ada)).action_state, e_character_action::free);
        EXPECT_GT(vec3d_distance(position_on(*machine), before), 3);
        EXPECT_LT(vec3d_distance(position_on(*machine), position_on(session.server)), 0.3);
    }
}

TEST_F(carrying_slow, what_a_player_carries_does_not_strike_them_when_they_turn)
{
    constexpr e_dynamic_object_type crate{2}; // 1 m wide
    struct
    {
        e_dynamic_object_type type;
        mm_vec3d position, grip;
    } const cases[] = {{crate, {0, 0.6, 2}, {0, 0.6, 2}},
                       {e_dynamic_object_type::drill_rod, {0, 0.13, 6.2}, {0, 0.13, 1.3}}};
    for (const auto& [type, position, grip] : cases)
    {
        SCOPED_TRACE(static_cast<int>(type));
        const mm_vec3d place = own(ada).get_position() - mm_vec3d{0, 0.8, 0};
        const uint32_t id = server.dynamics->spawn_object(make_rigid_transform(place + position, {}), type)->id;
        ASSERT_TRUE(session.run_until([&] { return scene_of(ada).dynamics->find_live_object(id) != nullptr; }, 300));
        session.run(60);
        player.look_at(place + grip);
        player.tap(action_interact_right);
        session.run(90);
        ASSERT_EQ(own(ada).action_state, e_character_action::carrying_object);
        float fastest = 0;
        for (int turn = 0; turn < 4; ++turn)
        {
            player.look_at(own(ada).get_position() + mm_vec3d{0.3, 0.8, turn % 2 ? 10.0 : -10.0});
            for (int tick = 0; tick < 60; ++tick, session.run(1))
                fastest = max(fastest, vec3_length(own(ada).velocity));
        }
        EXPECT_LT(fastest, 4) << "m/s";
        EXPECT_EQ(own(ada).record->pseudo_health, 100);
        player.tap(action_interact_right);
        session.run(90);
        EXPECT_EQ(own(ada).action_state, e_character_action::free);
        EXPECT_EQ(own(ada).record->pseudo_health, 100);
        server.dynamics->find_object(id)->mark_for_removal();
        session.run(10);
    }
}

// The player leans against the obstacle, so that what they carry is inside it.
TEST_F(carrying_slow, nobody_is_released_into_a_wall_or_a_floor)
{
    enum class e_release
    {
        put_down,
        incapacitated,
        leaves
    };
    constexpr double gap = 0.24; // meters from the player's middle
    constexpr int32_t dog = 18;
    const struct
    {
        const char* name;
        double bottom, top, thickness;
        e_release release;
        double height; // of the place where they end above the ground
        bool is_beyond = false;
    } cases[] = {
        {"wall", 0, 3, 0.25, e_release::put_down, 0},
        {"wall", 0, 3, 0.25, e_release::incapacitated, 0},
        {"high deck", 1.02, 1.27, 3, e_release::put_down, 0},
        {"high deck", 1.02, 1.27, 3, e_release::incapacitated, 0},
        {"low deck", 0.35, 0.6, 3, e_release::put_down, 0.6, true},
        {"low side of a wagon", 0, 0.5, 0.125, e_release::put_down, 0, true},
        {"wall", 0, 3, 0.25, e_release::leaves, 0},
    };
    const uint32_t survivor = add_survivor(origin + mm_vec3d{0, 1, -10});
    const uint32_t pet =
        server.dynamics->spawn_creature(1, make_rigid_transform(origin + mm_vec3d{3, 1, -10}, {}), dog)->id;
    ASSERT_TRUE(session.run_until([&] { return scene_of(ada).dynamics->find_creature(pet) != nullptr; }, 600));
    int count = 0;
    for (const uint32_t carried : {pet, survivor})
        for (const auto& row : cases)
        {
            if (row.release == e_release::leaves && carried == pet)
                continue;
            SCOPED_TRACE(std::string(row.name) + ", case " + std::to_string(count));
            const mm_vec3d spot = origin + mm_vec3d{count % 2 ? 8.0 : -8.0, 0, -20.0 + 4 * (count / 2)};
            ++count;
            for (simulated_machine* const machine : machines)
                scene_of(*machine).physics->create_box(
                    spot + mm_vec3d{0, (row.bottom + row.top) / 2, gap + row.thickness / 2},
                    {3, static_cast<float>(row.top - row.bottom) / 2, static_cast<float>(row.thickness) / 2}, 0, 0, 0,
                    false, false);
            teleport(ada, spot + mm_vec3d{0, 1, 0});
            session.run(30);
            player.look_at(own(ada).get_head_position() + mm_vec3d{0, 0, 5});
            ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), carried);
            session.run(30);
            ASSERT_NE(ada_on_server().carried_object, nullptr);
            if (row.release == e_release::put_down)
                player.tap(action_interact_right);
            else if (row.release == e_release::incapacitated)
                own(ada).record->pseudo_health = 0;
            else
                session.stop_client(ada);
            session.run(120);
            const mm_vec3d end = server.dynamics->find_live_object(carried)->get_position() - spot;
            const double rest_height = carried == pet ? 0.3 : 0.75;
            EXPECT_EQ(end.z > gap, row.is_beyond) << end.z;
            EXPECT_NEAR(end.y, row.height + rest_height, 0.1);
            if (row.release == e_release::incapacitated)
                own(ada).record->pseudo_health = 100;
            session.run(10);
        }
}

// On the server, a player passes through the vehicle that they stand on.
TEST_F(carrying_slow, survivor_stays_aboard_when_the_carrier_collapses_at_the_bulwark)
{
    constexpr mm_vec3d mooring = {origin.x, 0, origin.z + 300};
    constexpr double bulwark = 2.875; // m ahead of the hull's middle
    const uint32_t survivor = add_survivor(origin + mm_vec3d{0, 1, -10});
    id = session.place_vehicle(
        make_rigid_transform(mooring, {}),
        vehicle_design().shell({-6, -1, -12}, {6, 2, 12}).fill({-6, 3, 12}, {6, 10, 12}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(300);
    mm_physics_scene_object& hull = *server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object;
    for (const float speed : {0.0f, -25.0f})
    {
        SCOPED_TRACE(speed);
        teleport(ada, hull.transform * mm_vec3d{0, 1.4, 1});
        copy_on(session.server, survivor).set_position(*server.physics, hull.transform * mm_vec3d{1, 1.4, 0});
        session.run(60);
        player.look_at(own(ada).get_head_position() + mm_vec3d{0, 0, 5});
        hold(ada, {character_button_up});
        session.run(90);
        hold(ada, {});
        ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), survivor);
        const auto sail = [&](int ticks)
        {
            for (; ticks > 0; --ticks, session.run(1))
                if (speed != 0)
                    server.physics->set_linear_velocity(&hull, {0, 0, speed});
        };
        sail(60);
        ASSERT_NE(ada_on_server().carried_object, nullptr);
        own(ada).record->pseudo_health = 0;
        sail(40);
        EXPECT_EQ(ada_on_server().carried_object, nullptr);
        const mm_vec3d place = mat4d_inverse(hull.transform) * copy_on(session.server, survivor).get_position();
        EXPECT_LT(place.z, bulwark);
        EXPECT_GT(place.z, 1);
        EXPECT_GT(place.y, 0.5);
        own(ada).record->pseudo_health = 100;
        session.run(300);
    }
}

TEST_F(carrying_slow, a_cart_follows_its_handle_until_the_player_leaves)
{
    constexpr mm_vec3i handle = {0, 1, 0};
    place(vehicle_design().add("handle", handle).fill({0, 0, 0}, {1, 0, 1}));
    session.run(60);
    look_at(handle);
    player.tap(action_interact_right);
    ASSERT_NE(ada_on_server().handle_1, nullptr);
    EXPECT_TRUE(ada_on_server().grip_flag_1);
    walk(origin + mm_vec3d{0, 0.8, -10});
    for (simulated_machine* const machine : machines)
    {
        const mm_vec3d cart =
            get_component(*scene_of(*machine).local_vehicles->find_vehicle(id), handle).get_world_position();
        EXPECT_LT(vec3d_distance(cart, own(ada).get_position()), 3);
    }

    teleport(ada, origin + mm_vec3d{20, 1, 0});
    session.run(10);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(copy_on(*machine, id_of(ada)).handle_1, nullptr);
        EXPECT_FALSE(copy_on(*machine, id_of(ada)).record->attach_state.vehicle_handle_right.is_attached);
    }
}

TEST_F(carrying_slow, a_trailer_follows_a_player_who_walks_on_unless_it_is_too_heavy)
{
    constexpr mm_vec3i hitch = {0, 1, 6};
    const struct
    {
        int32_t layers;
        double min_way;                         // meters in 10 s
    } trailers[] = {{1, 20}, {2, 10}, {10, 0}}; // 65, 114 and 506 kg
    for (const auto& [layers, min_way] : trailers)
    {
        SCOPED_TRACE(layers);
        vehicle_design trailer;
        trailer.add("connector_small", hitch).fill({0, 0, 4}, {0, 0, 6}).fill({-3, 0, -3}, {3, layers - 1, 3});
        for (const int32_t side : {-1, 1})
            trailer.add("wheel_advanced_3", {side * 4, 0, 0}).turn(turned::as_wheel).mirror(side > 0 ? 2 : 0);
        id = session.place_vehicle(make_rigid_transform(origin + mm_vec3d{0, 0.75, -3}, {}), trailer.to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(200);
        look_at(hitch);
        player.tap(action_interact_right);
        ASSERT_NE(ada_on_server().handle_1, nullptr);
        const mm_vec3d start = on_server(hitch).get_world_position();
        player.look_at(own(ada).get_position() + mm_vec3d{0, 0, 40});
        hold(ada, {character_button_up});
        session.run(600);
        hold(ada, {});
        EXPECT_EQ(ada_on_server().handle_1 != nullptr, min_way > 0);
        EXPECT_GE(on_server(hitch).get_world_position().z - start.z, min_way - 0.1);
        EXPECT_EQ(player.notifications.size(), min_way > 0 ? 0u : 1u);
        server.vehicles->find_record(id)->request_removal();
        teleport(ada, origin + mm_vec3d{0, 1, 0});
        session.run(60);
    }
}

// The crate touches the bulwark, and the handle's direction isn't the player's.
TEST_F(carrying_slow, hands_do_not_drive_the_boat_that_the_player_stands_on)
{
    constexpr mm_vec3i handle = {0, 3, 6};
    constexpr e_dynamic_object_type container{27}; // 100 kg
    session.server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, /*wind*/ 0.0f);
    for (const bool is_crate : {true, false})
    {
        const mm_vec3d mooring = {origin.x + (is_crate ? 0 : 50), 0, origin.z + 300}; // away from the dropped crate
        vehicle_design design;
        design.shell({-6, -1, -12}, {6, 2, 12}).fill({-6, 3, 12}, {6, 10, 12});
        if (!is_crate)
            design.add("handle", handle);
        id = session.place_vehicle(make_rigid_transform(mooring, {}), design.to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(300);
        const mm_physics_scene_object& hull = *server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object;
        teleport(ada, hull.transform * mm_vec3d{0, 1.4, 0.3});
        session.run(120);
        if (is_crate)
        {
            const uint32_t crate =
                server.dynamics->spawn_object(make_rigid_transform(hull.transform * mm_vec3d{0, 1.4, 2}, {}), container)
                    ->id;
            const auto find_crate = [&] { return scene_of(ada).dynamics->find_live_object(crate); };
            ASSERT_TRUE(session.run_until([&] { return find_crate() != nullptr; }, 300));
            session.run(60);
            player.look_at(find_crate()->get_position());
        }
        else
            look_at(handle);
        player.tap(action_interact_right);
        ASSERT_TRUE(is_crate ? ada_on_server().carried_object != nullptr : ada_on_server().handle_1 != nullptr);
        player.look_at(own(ada).get_position() + mm_vec3d{is_crate ? 0.0 : 5.0, 0.6, is_crate ? 5.0 : 0.0});
        const mm_vec3d before = hull.transform.columns[3].xyz;
        session.run(480);
        const mm_vec3d moved = hull.transform.columns[3].xyz - before;
        EXPECT_LT(std::hypot(moved.x, moved.z), 2) << moved.x << " " << moved.z;
        server.vehicles->find_record(id)->request_removal();
        session.run(60);
    }
}

TEST_F(carrying, hostile_items_leave_a_hopper_as_it_was)
{
    constexpr mm_vec3i hopper = {0, 0, 0}, hook = {5, 0, 0};
    build(vehicle_design().add("coal_hopper", hopper).add("rope_hook", hook));
    auto& store = on_server<c_scene_vehicle_component_steam>(hopper);
    const std::vector<int32_t> before(std::begin(store.coal_island->amount), std::end(store.coal_island->amount));
    const c_component_address hopper_address{id, 0, hopper}, hook_address{id, 0, hook};
    constexpr int32_t uranium_ingot = 11;
    c_item_data coal = {.item = c_item_data::inventory_equipment_coal};
    for (const int32_t material : {1'000'000'000, uranium_ingot})
    {
        coal.uses = material;
        bob.ask<c_client_to_server_request_sync_item_slot>(1, coal);
        for (const int32_t slot : {1, -1})
            send_record<c_client_to_server_request_load_coal>(bob.network->requests, hopper_address, slot, coal,
                                                              /*take_out*/ false);
    }
    send_record<c_client_to_server_request_load_coal>(bob.network->requests, hopper_address, 1, coal,
                                                      /*take_out*/ true);
    bob.ask<c_client_to_server_request_use_vehicle_inventory>(-1, hopper_address, coal);
    bob.ask<c_client_to_server_request_set_active_inventory_slot>(-1);
    const c_item_data rope = {.item = c_item_data::inventory_equipment_rope, .uses = -7};
    for (const bool attaches : {true, true, false})
        send_record<c_client_to_server_request_use_rope_hook>(bob.network->requests, hook_address, 2, rope, attaches);
    session.run(60);

    EXPECT_TRUE(std::ranges::equal(store.coal_island->amount, before));
    EXPECT_EQ(ada.get_player_ids().size(), 2u);
    EXPECT_LT(copy_on(ada, id_of(bob)).record->inventory.active_item_index, c_character_inventory::slot_count);
}

TEST_F(carrying, a_player_loads_coal_and_shells_from_lockers)
{
    constexpr mm_vec3i locker = {-3, 0, 0}, store = {3, 0, 0};
    const struct
    {
        const char *locker, *store;
        e_input_action key;
        std::function<uint32_t()> get_stored;
    } cases[] = {
        {"inventory_equipment_coal", "coal_hopper", action_interact_left,
         [&]
         { return static_cast<uint32_t>(on_server<c_scene_vehicle_component_steam>(store).coal_island->amount[0]); }},
        {"inventory_equipment_shell_l_he", "weapon_shell_loader", action_interact_left,
         [&] { return on_server<c_scene_vehicle_component_weapon>(store).get_round_count(); }}};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.locker);
        build(vehicle_design()
                  .add(row.locker, locker)
                  .add(row.store, store, R"(fill_fraction="0" property_ammo_damage="5")"));
        const c_item_data goods = on_server<c_scene_vehicle_component_inventory>(locker).item_data;
        EXPECT_EQ(row.get_stored(), 0u);
        look_at(locker);
        player.tap(row.key);
        const c_character_inventory& inventory = own(ada).record->inventory;
        for (uint32_t i = 0; i < 11 && inventory.get_active_item().item != goods.item; ++i)
            player.key(action_equipment_cycle_next, true, 10);
        EXPECT_EQ(inventory.get_active_item().item, goods.item);
        const std::string prompt = look_at(store);
        const std::string name =
            on_server<c_scene_vehicle_component_base>(store).definition->get_display_name().c_str();
        EXPECT_NE(prompt.find(name), std::string::npos) << prompt;
        EXPECT_EQ(prompt.find(name), prompt.rfind(name)) << prompt;
        player.tap(row.key);
        EXPECT_EQ(row.get_stored(), 1u);
        EXPECT_LE(ada_on_server().record->inventory.get_active_item().uses, 0);
        server.vehicles->find_record(id)->request_removal();
        session.run(60);
    }
}

TEST_F(carrying, rods_far_from_the_player_or_each_other_stay_as_they_are)
{
    const auto add_rod = [&](double x, uint32_t segments)
    {
        c_pseudo_object& rod = server.dynamics->add_object(make_rigid_transform(origin + mm_vec3d{x, 0.13, 1.2}, {}),
                                                           e_dynamic_object_type::drill_rod);
        rod.drill_segments = segments;
        server.dynamics->register_object(rod);
        return &rod;
    };
    const c_pseudo_object* const rods[] = {add_rod(0, 1), add_rod(3, 1), add_rod(60, 2), add_rod(60.5, 1)};
    ASSERT_TRUE(session.run_until(
        [&] { return std::ranges::all_of(rods, [](auto* rod) { return rod->live != nullptr; }); }, 600));
    const auto weld = [&](int a, int b) {
        ada.ask<c_client_to_server_request_weld_drill_rods>(mm_mat4d(), rods[a]->id, rods[b]->id, uint8_t{1},
                                                            uint8_t{1});
    };
    weld(0, 2);
    weld(0, 1); // side by side, not end to end
    weld(2, 3);
    ada.ask<c_client_to_server_request_unweld_drill_rods>(rods[2]->id, false, uint8_t{1}, uint8_t{1});
    session.run(60);
    std::vector<uint32_t> lengths;
    for (const c_pseudo_object* const object : server.dynamics->live_objects)
        if (object->type == e_dynamic_object_type::drill_rod && !object->is_marked_for_removal())
            lengths.push_back(object->drill_segments);
    std::ranges::sort(lengths);
    EXPECT_EQ(lengths, std::vector({1u, 1u, 1u, 2u}));
}

TEST_F(carrying_slow, welding_torch_joins_two_rods_and_cuts_them_again)
{
    // Two rods of 10 m lie on the floor in line, with their ends in front of the player.
    const auto add_rod = [&](double x)
    {
        mm_mat4d transform = make_rigid_transform(origin + mm_vec3d{x, 0.13, 1.2}, {});
        mat4d_set_rotation_euler(transform, 0, pi / 2, 0);
        return server.dynamics->spawn_object(transform, e_dynamic_object_type::drill_rod)->id;
    };
    const uint32_t rods[] = {add_rod(-5.05), add_rod(5.05)};
    const auto get_lengths = [&](simulated_machine& machine)
    {
        std::vector<uint32_t> lengths;
        for (const auto& object : scene_of(machine).dynamics->objects)
        {
            if (object->type == e_dynamic_object_type::drill_rod && object->live && !object->is_marked_for_removal())
                lengths.push_back(object->drill_segments);
        }
        return lengths;
    };
    ASSERT_TRUE(session.run_until([&] { return get_lengths(ada).size() == std::size(rods); }, 300));
    ada.ask<c_client_to_server_request_sync_item_slot>(c_character_inventory::large_slot,
                                                       make_full_item(c_item_data::inventory_equipment_welding_torch));
    session.run(10);
    ASSERT_TRUE(step_until(
        [&]
        { return own(ada).record->inventory.get_active_item().item == c_item_data::inventory_equipment_welding_torch; },
        [&] { player.key(action_equipment_cycle_next, true, 10); }, 20));

    player.look_at(origin + mm_vec3d{0.1, 0.2, 1.2});
    const std::pair<std::vector<uint32_t>, std::string> cases[] = {{{2}, "Drill Rod, 20 m"},
                                                                   {{1, 1}, player.keys + "Pick Up Drill Rod"}};
    for (const auto& [expected, prompt] : cases)
    {
        player.key(action_equipment_use, true, 200); // holding the key doesn't cut the new joint
        player.key(action_equipment_use, false, 30);
        for (simulated_machine* const machine : machines)
            EXPECT_EQ(get_lengths(*machine), expected);
        EXPECT_EQ(player.tooltip.text, prompt);
    }
}
