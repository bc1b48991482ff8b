// What players do with the items in their hands, on a moving vessel and for each other.
#include "interaction_session.h"

#include "characters/character_equipment.h"
#include "network/events/character_events.h"
#include "physics/physics_scene_object.h"
#include "platform/settings/content_packs.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
struct hand_tools : interaction
{
    // Her aim is a moment old when the bullet leaves, which also keeps her own speed.
    void aim_ahead_of_bob()
    {
        const mm_vec3 motion = own(bob).velocity - own(ada).velocity;
        player.aim_at(copy_on(ada, id_of(bob)).get_position() + vec3d_init_from_vec3(motion * 0.08f));
    }
    // Fires one bullet. Returns whether it ends at something within 60 m.
    bool does_shot_hit()
    {
        const auto& bullets = server.projectiles->projectiles;
        player.key(action_equipment_use, true, 1);
        EXPECT_TRUE(session.run_until([&] { return !bullets.empty(); }, 60));
        player.key(action_equipment_use, false, 4);
        return bullets.empty();
    }
};

// Both players stand on a raft that moves along z at 15 m/s, 8 m apart.
struct on_a_fast_raft : hand_tools
{
    static constexpr mm_vec3d mooring = {origin.x, 0, origin.z + 300};
    static constexpr float speed = 15;

    void embark(vehicle_design design = {})
    {
        get_content_pack_flags().weapons_content_enabled = true;
        design.shell({-40, -1, -40}, {40, 3, 40});
        id = session.place_vehicle(make_rigid_transform(mooring, {}), design.to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(60);
        teleport(ada, mooring + mm_vec3d{-4, 2.2, 0});
        teleport(bob, mooring + mm_vec3d{4, 2.2, 0});
        session.run(60);
        session.after_server_step = [this]
        {
            mm_physics_scene_object* const hull = server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object;
            const mm_vec3 velocity = hull->linear_velocity;
            server.physics->set_linear_velocity(hull,
                                                {0, velocity.y, velocity.z + clamped(speed - velocity.z, -0.1f, 0.1f)});
            server.physics->set_angular_velocity(hull, {});
        };
        session.run(400);
        ASSERT_NEAR(own(ada).velocity.z, speed, 0.5);
    }
    void aim_at_bob()
    {
        for (int correction = 0; correction < 3; ++correction) // the camera is posted for where the raft was
        {
            player.aim_at(copy_on(ada, id_of(bob)).get_position());
            session.run(6);
        }
    }
    // Returns the newest object of the type.
    c_pseudo_object* find_object(e_dynamic_object_type type) const
    {
        c_pseudo_object* found = nullptr;
        for (c_pseudo_object* const object : server.dynamics->live_objects)
            found = object->type == type ? object : found;
        return found;
    }
};
} // namespace

TEST_F(on_a_fast_raft, shots_hit_what_they_are_aimed_at)
{
    embark();
    for (const c_item_data::e_item weapon :
         {c_item_data::inventory_equipment_speargun, c_item_data::inventory_equipment_pistol})
    {
        ada.ask<c_client_to_server_request_sync_item_slot>(2, make_full_item(weapon));
        session.run(10);
        for (int i = 0; i < 12 && own(ada).record->inventory.get_active_item().item != weapon; ++i)
            player.key(action_equipment_cycle_next, true, 10);
        aim_at_bob();
        own(bob).record->pseudo_health = 100;
        player.tap(action_equipment_use);
        session.run(30);
        EXPECT_LT(own(bob).record->pseudo_health, 90) << get_item_definition(weapon).name;
    }
}

TEST_F(on_a_fast_raft, passenger_is_hit_from_the_shore)
{
    embark();
    const mm_vec3d shore = own(bob).get_position() + mm_vec3d{15, 0, 80};
    for (simulated_machine* const machine : machines)
        scene_of(*machine).physics->create_box(shore - mm_vec3d{0, 3, 0}, {3, 2, 3}, 0, 0, 0, false, false);
    take_in_hand(c_item_data::inventory_equipment_rifle);
    teleport(ada, shore);
    ASSERT_TRUE(session.run_until([&] { return copy_on(ada, id_of(bob)).get_position().z > shore.z - 5; }, 600));
    for (int i = 0; i < 5; ++i)
    {
        aim_ahead_of_bob();
        session.run(1);
    }
    player.tap(action_equipment_use);
    EXPECT_LT(own(bob).record->pseudo_health, 90);
}

TEST_F(on_a_fast_raft, what_it_passes_is_hit_from_it)
{
    embark();
    take_in_hand(c_item_data::inventory_equipment_rifle);
    const mm_mat4d place = make_rigid_transform(own(ada).get_position() + mm_vec3d{-25, 1, 60}, {});
    const uint32_t buoy = session.place_vehicle(place, vehicle_design().fill({-1, 0, -1}, {1, 8, 1}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(buoy));
    c_scene_vehicle& original = *server.local_vehicles->find_vehicle(buoy);
    mm_physics_scene_object* const hull = original.bodies[0]->physics_object;
    server.physics->set_gravity(0, hull);
    original.set_transform(*server.physics, place);
    server.physics->set_linear_velocity(hull, {});
    const auto get_offset = [&]
    {
        const c_scene_vehicle& copy = *scene_of(ada).local_vehicles->find_vehicle(buoy);
        return copy.bodies[0]->physics_object->transform.columns[3].xyz - own(ada).get_position();
    };
    ASSERT_TRUE(session.run_until([&] { return get_offset().z < 10; }, 600));
    for (int i = 0; i < 5; ++i)
    {
        player.aim_at(own(ada).get_position() + get_offset() - vec3d_init_from_vec3(own(ada).velocity * 0.08f));
        session.run(1);
    }
    EXPECT_TRUE(does_shot_hit());
}

TEST_F(on_a_fast_raft, what_leaves_a_vehicle_or_a_body_keeps_its_speed)
{
    session.server.settings.mode.infinite_ammo = true;
    embark(vehicle_design()
               .add("gate_constant_on", {-6, 4, 0})
               .add("flare_launcher", {-8, 4, 0})
               .add("weapon_autocannon_light", {0, 4, 0})
               .add("weapon_drum", {1, 4, 0}, R"(property_ammo_type="7")")
               .link({-6, 4, 0}, {0, 4, 0}, e_logic_node_type::on_off));
    take_in_hand(c_item_data::inventory_equipment_compass);
    own(ada).direct_damage = 1000;
    session.run(30);
    ada.ask<c_client_to_server_request_respawn_player>();
    session.run(6);
    for (const e_dynamic_object_type type : {e_dynamic_object_type::item, e_dynamic_object_type::cartridge})
    {
        const c_pseudo_object* const object = find_object(type);
        ASSERT_TRUE(object) << static_cast<int>(type);
        EXPECT_NEAR(object->movable_velocity.z, speed, 4) << static_cast<int>(type);
    }
}

// Their machines show each other where they were a moment ago.
TEST_F(hand_tools, players_hit_what_they_aim_at_while_one_of_them_runs)
{
    get_content_pack_flags().weapons_content_enabled = true;
    take_in_hand(c_item_data::inventory_equipment_rifle);
    const struct
    {
        const char* name;
        simulated_machine& runner;
        e_character_button direction; // ahead for Bob, sideways for Ada, who looks at him
        uint32_t line_delay_ms;
    } cases[] = {{"target runs", bob, character_button_up, 0},
                 {"target runs, slow line", bob, character_button_up, 60},
                 {"shooter runs", ada, character_button_right, 0},
                 {"shooter runs, slow line", ada, character_button_left, 60}};
    for (const auto& [name, runner, direction, line_delay_ms] : cases)
    {
        session.line.min_delay_ms = session.line.max_delay_ms = line_delay_ms;
        teleport(ada, origin + mm_vec3d{0, 1, 0});
        teleport(bob, origin + mm_vec3d{20, 1, -10});
        face(bob, own(bob).get_position() + mm_vec3d{0, 0, 1});
        session.run(120);
        hold(runner, {direction, character_button_sprint});
        session.run(30);
        for (int shot = 0; shot < 4; ++shot)
        {
            own(bob).record->pseudo_health = 100;
            for (int i = 0; i < 5; ++i)
            {
                aim_ahead_of_bob();
                session.run(1);
            }
            player.key(action_equipment_use, true, 1);
            player.key(action_equipment_use, false, 20);
            EXPECT_LT(own(bob).record->pseudo_health, 90) << name << ", shot " << shot;
        }
        hold(runner, {});
    }
}

// No player's client reports where these are.
TEST_F(hand_tools, shots_hit_vehicles_people_and_animals_that_move_without_players)
{
    constexpr int32_t dog = 28;
    get_content_pack_flags().weapons_content_enabled = true;
    take_in_hand(c_item_data::inventory_equipment_rifle);
    const mm_vec3d start = origin + mm_vec3d{15, 1, -45};
    const mm_mat4d place = make_rigid_transform(start, {});

    // Shoots the target when it passes at this speed, in m/s.
    const auto shoot_passing = [&](const auto& find_body, float speed, bool is_driven)
    {
        ASSERT_TRUE(session.run_until([&] { return find_body(server) && find_body(scene_of(ada)); }, 600));
        mm_physics_scene_object& body = *find_body(server);
        if (is_driven)
            session.after_server_step = [this, &body, speed] {
                server.physics->set_linear_velocity(&body, {0, min(body.linear_velocity.y, 0.0f), speed});
            };
        const mm_vec3d& shown = find_body(scene_of(ada))->transform.columns[3].xyz;
        ASSERT_TRUE(session.run_until([&] { return shown.z > origin.z - 10; }, 2000));
        for (int i = 0; i < 5; ++i)
        {
            player.aim_at(shown + mm_vec3d{0, 0, speed * 0.08});
            session.run(1);
        }
    };
    const auto shoot_living = [&](uint32_t target, float speed, bool is_driven)
    {
        const auto find_body = [&](const c_scene& world)
        {
            const c_pseudo_object* const object = world.dynamics->find_object(target);
            return object && object->live ? object->live->get_body() : nullptr;
        };
        shoot_passing(find_body, speed, is_driven);
        c_pseudo_object& object = *server.dynamics->find_object(target);
        const float health = object.pseudo_health;
        does_shot_hit();
        session.run(5);
        EXPECT_LT(object.pseudo_health, health);
        session.after_server_step = {};
        object.mark_for_removal();
        session.run(10);
    };
    for (const uint32_t line_delay_ms : {0, 60})
    {
        SCOPED_TRACE(line_delay_ms);
        session.line.min_delay_ms = session.line.max_delay_ms = line_delay_ms;
        id = session.place_vehicle(place, vehicle_design().fill({-1, 0, -1}, {1, 8, 1}).to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        const auto find_hull = [&](const c_scene& world)
        { return world.local_vehicles->find_vehicle(id)->bodies[0]->physics_object; };
        server.physics->set_gravity(0, find_hull(server));
        shoot_passing(find_hull, 15, true);
        EXPECT_TRUE(does_shot_hit()) << "vehicle"; // which flies on

        session.after_server_step = {};
        shoot_living(server.dynamics->spawn_creature(1, place, dog)->id, 8, true);
        const uint32_t survivor = add_survivor(start);
        session.network.send_to_all<c_server_to_client_event_set_character_move_target>(survivor,
                                                                                        start + mm_vec3d{0, 0, 100});
        shoot_living(survivor, 3, false);
    }
}

// The muzzles are up to 0.9 m in front of the shooter.
TEST_F(hand_tools, shots_hit_the_nearest_thing_at_arms_length)
{
    get_content_pack_flags().weapons_content_enabled = true;
    for (const c_item_data::e_item weapon :
         {c_item_data::inventory_equipment_speargun, c_item_data::inventory_equipment_pistol,
          c_item_data::inventory_equipment_smg, c_item_data::inventory_equipment_rifle})
    {
        const auto shoot_from = [&](double distance)
        {
            take_in_hand(weapon); // loaded
            teleport(ada, origin + mm_vec3d{0, 1, 0});
            teleport(bob, origin + mm_vec3d{distance, 1, 0});
            session.run(60);
            player.aim_at(copy_on(ada, id_of(bob)).get_position() + mm_vec3d{0, 0.3, 0});
            session.run(6);
            own(bob).record->pseudo_health = 100;
            player.tap(action_equipment_use);
            session.run(30);
            return own(bob).record->pseudo_health;
        };
        for (const double distance : {0.65, 0.9, 1.2, 1.6})
            EXPECT_LT(shoot_from(distance), 100) << get_item_definition(weapon).name << " at " << distance << " m";
    }
}

// The hand is stretched out further than the body keeps from a wall.
TEST_F(hand_tools, things_stay_on_the_players_side_of_a_wall)
{
    using e_type = e_dynamic_object_type;
    get_content_pack_flags().weapons_content_enabled = true;
    constexpr double wall = 0.35, thickness = 0.25; // meters from the player
    for (simulated_machine* const machine : machines)
        scene_of(*machine).physics->create_box(origin + mm_vec3d{wall + thickness / 2, 1, 0}, {thickness / 2, 3, 3}, 0,
                                               0, 0, false, false);
    const struct
    {
        const char* name;
        c_item_data::e_item item;
        e_input_action key;
        e_type type;
    } cases[] = {
        {"dropped", c_item_data::inventory_equipment_compass, action_equipment_drop, e_type::item},
        {"glowstick", c_item_data::inventory_equipment_glowstick, action_equipment_use, e_type::glow_stick},
        {"flare", c_item_data::inventory_equipment_flare, action_equipment_use, e_type::flare},
        {"flare gun", c_item_data::inventory_equipment_flaregun, action_equipment_use, e_type::small_flare},
        {"grenade", c_item_data::inventory_equipment_grenade, action_equipment_use, e_type::grenade},
    };
    for (const auto& thrown : cases)
    {
        SCOPED_TRACE(thrown.name);
        teleport(ada, origin + mm_vec3d{0, 1, 0});
        take_in_hand(thrown.item);
        player.aim_at(own(ada).get_head_position() + mm_vec3d{5, -0.5, 0});
        session.run(10);
        const uint32_t before = server.dynamics->object_counter;
        player.tap(thrown.key);
        ASSERT_TRUE(session.run_until([&] { return server.dynamics->object_counter != before; }, 60));
        session.run(30);
        c_pseudo_object* object = nullptr;
        for (c_pseudo_object* const any : server.dynamics->live_objects)
            object = any->type == thrown.type ? any : object;
        ASSERT_TRUE(object);
        EXPECT_LT(object->live->movable->get_position().x, origin.x + wall);
        object->mark_for_removal();
        session.run(5);
    }
}

TEST_F(hand_tools, first_aid_reaches_a_patient_in_a_seat)
{
    build(vehicle_design().add("seat_passenger", {}));
    bob.ask<c_client_to_server_request_attach_character_to_seat>(id_of(bob), c_component_address{id, 0, {}});
    ASSERT_TRUE(session.run_until([&] { return own(bob).is_seated(); }, 60));
    take_in_hand(c_item_data::inventory_equipment_first_aid);
    own(bob).direct_damage = 60;
    session.run(30);
    EXPECT_NE(player.look_at(own(bob).get_position()).find("Apply First Aid"), std::string::npos);
    player.tap(action_equipment_use);
    session.run(90);
    EXPECT_NEAR(own(bob).record->pseudo_health, 90, 1);
}

TEST_F(hand_tools, remote_control_steers_its_vehicle_and_not_its_holder)
{
    take_in_hand(c_item_data::inventory_equipment_remote_control);
    const auto get_way = [&](const c_scene_object_character& character, const std::function<void()>& press)
    {
        const mm_vec3d start = character.get_position();
        press();
        session.run(40);
        const double way = vec3d_distance(character.get_position(), start);
        hold(ada, {});
        ada.application.simulation->player_input.move = {};
        session.run(60);
        return way;
    };
    const std::pair<const char*, std::function<void()>> controls[] = {
        {"keys",
         [&] {
             hold(ada, {character_button_up, character_button_right});
         }},
        {"jump and trigger",
         [&] {
             hold(ada, {character_button_jump, character_button_trigger});
         }},
        {"stick", [&] {
             ada.application.simulation->player_input.move = {0, -1};
         }}};
    for (const bool is_on : {true, false})
    {
        player.tap(action_equipment_use);
        ASSERT_EQ(own(ada).record->inventory.get_active_item().is_active, is_on);
        for (const auto& [name, press] : controls)
        {
            SCOPED_TRACE(name);
            for (const c_scene_object_character* const character : {&own(ada), &ada_on_server()})
                EXPECT_EQ(get_way(*character, press) < 0.05, is_on);
        }
        hold(ada, {character_button_up});
        session.run(60);
        const auto& remote = ada_on_server().equipment->remote_control;
        ASSERT_EQ(remote != nullptr, is_on);
        if (remote)
        {
            EXPECT_GT(remote->controls.axis_values[1], 0.3f);
        }
        hold(ada, {});
    }
}

TEST_F(hand_tools, incapacitated_player_stops_firing)
{
    get_content_pack_flags().weapons_content_enabled = true;
    take_in_hand(c_item_data::inventory_equipment_smg);
    const c_item_data& gun = own(ada).record->inventory.get_active_item();
    player.key(action_equipment_use, true, 30);
    EXPECT_LT(gun.uses, make_full_item(gun.item).uses);
    own(ada).direct_damage = 1000;
    session.run(10);
    ASSERT_EQ(own(ada).record->pseudo_health, 0);
    const int32_t left = gun.uses;
    session.run(60);
    player.tap(action_equipment_use);
    EXPECT_EQ(gun.uses, left);
    ada.ask<c_client_to_server_request_recover_character>(id_of(ada), 100.0f, true);
    session.run(60);
    player.tap(action_equipment_use);
    EXPECT_LT(gun.uses, left);
}

TEST_F(hand_tools, prompts_name_what_was_thrown_or_ejected)
{
    using e_type = e_dynamic_object_type;
    const std::pair<e_type, const char*> cases[] = {{e_type::flare, "Flare"},     {e_type::small_flare, "Flare"},
                                                    {e_type::big_flare, "Flare"}, {e_type::glow_stick, "Glowstick"},
                                                    {e_type::chaff, "Chaff"},     {e_type::cartridge, "Cartridge"}};
    for (const auto& [type, name] : cases)
    {
        c_pseudo_object& thrown =
            *server.dynamics->spawn_object(make_rigid_transform(origin + mm_vec3d{0, 0.1, 1.5}, {}), type);
        const uint32_t object = thrown.id;
        ASSERT_TRUE(session.run_until([&] { return scene_of(ada).dynamics->find_live_object(object); }, 100)) << name;
        EXPECT_EQ(player.look_at(scene_of(ada).dynamics->find_object(object)->get_position()),
                  player.keys + "Pick Up " + name);
        thrown.mark_for_removal();
        session.run(10);
    }
}

// The players' machines show the raft where it was a moment ago.
TEST_F(on_a_fast_raft, things_leave_the_hand_where_the_player_stands)
{
    embark();
    session.line.min_delay_ms = session.line.max_delay_ms = 60;
    session.run(60);
    const struct
    {
        const char* name;
        c_item_data::e_item item;
        e_input_action key;
        e_dynamic_object_type type;
        float throw_speed;
        bool jumps;
    } cases[] = {
        {"dropped", c_item_data::inventory_equipment_fire_extinguisher, action_equipment_drop,
         e_dynamic_object_type::item, 0, false},
        {"dropped in a jump", c_item_data::inventory_equipment_compass, action_equipment_drop,
         e_dynamic_object_type::item, 0, true},
        {"glowstick", c_item_data::inventory_equipment_glowstick, action_equipment_use,
         e_dynamic_object_type::glow_stick, 10, false},
        {"flare gun", c_item_data::inventory_equipment_flaregun, action_equipment_use,
         e_dynamic_object_type::small_flare, 50, false},
        {"grenade", c_item_data::inventory_equipment_grenade, action_equipment_use, e_dynamic_object_type::grenade, 15,
         false},
    };
    for (const auto& thrown : cases)
    {
        SCOPED_TRACE(thrown.name);
        take_in_hand(thrown.item);
        if (thrown.jumps)
        {
            hold(ada, {character_button_jump});
            session.run(20);
            hold(ada, {});
        }
        const uint32_t before = server.dynamics->object_counter;
        player.key(thrown.key, true, 1);
        ASSERT_TRUE(session.run_until([&] { return server.dynamics->object_counter != before; }, 60));
        session.run(1);
        player.key(thrown.key, false, 1);
        c_pseudo_object* const object = find_object(thrown.type);
        ASSERT_TRUE(object);
        const mm_vec3 velocity = object->movable_velocity - mm_vec3{0, 0, speed};
        EXPECT_NEAR(vec3_length(velocity * mm_vec3{1, 0, 1}), thrown.throw_speed, 1);
        const mm_vec3d offset = object->live->movable->get_position() - ada_on_server().get_position();
        const double flown = 3 * thrown.throw_speed / ticks_per_second;
        EXPECT_LT(std::hypot(offset.x, offset.z), 0.8 + flown);
        object->mark_for_removal(); // or the next one would hit it
    }
}
