// The sea, the cold, radiation and falls, for a player whose own client computes their health.
#include "environment/hazards/hazards.h"
#include "game/characters/local_player.h"
#include "game/characters/survival.h"
#include "network/events/character_events.h"
#include "platform/input/input_action.h"
#include "scene/events/game_to_logic_events.h"
#include "serialisation/characters/item_definition.h"
#include "server/characters/shared_world.h"
#include "server/player/interaction_session.h"
#include "support/run_until.h"
#include "support/test_addon.h"

namespace
{
struct hardship : shared_world
{
    void wear(c_item_data::e_item outfit)
    {
        ada.ask<c_client_to_server_request_sync_item_slot>(static_cast<int32_t>(c_character_inventory::outfit_slot),
                                                           make_full_item(outfit));
        session.run(10);
        EXPECT_EQ(record.inventory.get_outfit_item().item, outfit);
    }
    // Puts Ada under a ceiling in the sea, against which she floats.
    void submerge()
    {
        for (simulated_machine* const machine : machines)
            scene_of(*machine).physics->create_box({origin.x, -5, origin.z}, {40, 1, 40}, 0, 0, 0, false, false);
        teleport(ada, {origin.x, -8, origin.z});
    }
    bool has(e_debuff debuff) const { return (record.pseudo_debuffs & debuff) != 0; }

    c_pseudo_object& record = *own(ada).record;
};
using hardship_slow = hardship;
} // namespace

TEST_F(hardship_slow, a_diver_breathes_under_water_and_drowns_without_the_tank)
{
    const player_controls player{session, ada};
    wear(c_item_data::inventory_outfit_scuba);
    submerge();
    session.run(300);
    EXPECT_EQ(record.pseudo_oxygen, 100);
    EXPECT_NEAR(record.inventory.get_outfit_item().oxygen, 100 - 100 / 300.0 * 5, 0.3);
    EXPECT_NEAR(server.dynamics->find_object(record.id)->inventory.get_outfit_item().oxygen,
                record.inventory.get_outfit_item().oxygen, 0.5);

    wear(c_item_data::inventory_none);
    EXPECT_TRUE(player.notifications.empty());
    ASSERT_TRUE(session.run_until([&] { return has(debuff_drowning); }, 660));
    EXPECT_THAT(player.notifications, testing::ElementsAre(testing::HasSubstr("Oxygen Mask")));
    EXPECT_GT(record.pseudo_health, 99);
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, record.id).is_ragdoll; }, 660));
    EXPECT_TRUE(own(ada).is_death_screen);
    EXPECT_EQ(server.dynamics->find_object(record.id)->pseudo_health, 0);
}

TEST_F(hardship, cold_water_drains_warmth_and_then_health)
{
    const player_controls player{session, ada};
    teleport(ada, {origin.x + 100, 0, origin.z});
    EXPECT_TRUE(own(ada).is_swimming());
    session.run(120);
    EXPECT_TRUE(player.notifications.empty());
    record.pseudo_temp = 0.05f;
    ASSERT_TRUE(session.run_until([&] { return has(debuff_freezing); }, 120));
    const float health = record.pseudo_health;
    session.run(300);
    EXPECT_NEAR(record.pseudo_health, health - 5, 0.2);
    EXPECT_NEAR(server.dynamics->find_object(record.id)->pseudo_health, record.pseudo_health, 0.1);
    EXPECT_TRUE(has(debuff_cold) && has(debuff_wet));
    EXPECT_THAT(player.notifications, testing::ElementsAre(testing::HasSubstr("warm up near a fire or a Heater")));
}

TEST_F(hardship, a_dead_player_respawns_as_soon_as_the_rules_allow_it)
{
    const auto allow_respawning = [&](bool is_allowed)
    {
        for (simulated_machine* const machine : machines)
            machine->settings.mode.respawning = is_allowed;
    };
    allow_respawning(false);
    own(ada).direct_damage = 1000;
    ASSERT_TRUE(session.run_until([&] { return record.pseudo_incapacitated_ticks == 0; }, 400));
    session.run(30);
    EXPECT_EQ(record.pseudo_health, 0);
    allow_respawning(true);
    EXPECT_TRUE(session.run_until([&] { return record.pseudo_health > 0; }, 60));
}

TEST_F(hardship_slow, what_a_dead_player_held_lies_on_the_ground)
{
    constexpr c_item_data::e_item held = c_item_data::inventory_equipment_fire_extinguisher;
    ada.ask<c_client_to_server_request_sync_item_slot>(0, make_full_item(held));
    session.run(10);
    ASSERT_EQ(record.inventory.get_active_item().item, held);
    own(ada).set_look({0, 0.45f * pi}); // at their feet
    own(ada).direct_damage = 150;
    const auto find_dropped = [&]() -> const c_pseudo_object*
    {
        const auto& objects = server.dynamics->live_objects;
        const auto found = std::ranges::find_if(objects, [](const auto* object) { return object->item.item == held; });
        return found == objects.end() ? nullptr : *found;
    };
    ASSERT_TRUE(session.run_until([&] { return find_dropped() != nullptr; }, 400)); // without a click
    constexpr double half_height = 0.275;
    EXPECT_GT(find_dropped()->get_position().y, origin.y + half_height);
}

TEST_F(hardship, fallout_irradiates_and_a_hazmat_suit_protects)
{
    const auto measure = [&]
    {
        record.pseudo_radiation = 5;
        session.run(60);
        return record.pseudo_radiation - 5;
    };
    for (simulated_machine* const machine : {&session.server, &ada})
        add_fallout(own(ada).get_position(), *scene_of(*machine).env_data, 8);
    const float exposed = measure();
    EXPECT_GT(exposed, 5);
    EXPECT_GT(server.dynamics->find_object(record.id)->pseudo_radiation, 4) << "the server saves it";
    wear(c_item_data::inventory_outfit_hazmat);
    EXPECT_NEAR(measure(), 0.05 * (exposed + 0.2) - 0.2, 0.05);

    record.pseudo_radiation = 50;
    const float health = record.pseudo_health;
    session.run(60);
    EXPECT_TRUE(has(debuff_irradiated));
    EXPECT_NEAR(record.pseudo_health, health - 0.5, 0.05);
}

TEST_F(hardship, a_player_whom_a_script_kills_dies_once)
{
    test_addon addon(*server.scripts);
    addon.script.context = {&session.server.application_data,
                            &session.server.application.simulation->game_logic.script_operators,
                            &session.server.platform};
    const std::string kill = "server.killCharacter(" + std::to_string(record.id) + ")";
    EXPECT_EQ(addon.evaluate(kill), "");
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_death_screen; }, 60));
    EXPECT_EQ(addon.evaluate(kill), "");
    session.run(30);
    EXPECT_EQ(addon.take_calls("onPlayerDie").size(), 1u);
}

TEST_F(hardship, a_seats_hat_comes_off_when_the_vehicle_is_gone)
{
    own(ada).outfit_override = true;
    record.visual_data.hat_mesh_override = e_hat_mesh(1);
    session.run(5);
    EXPECT_EQ(record.visual_data.hat_mesh_override, e_hat_mesh());
}

TEST_F(hardship, a_script_that_heals_an_incapacitated_player_clears_their_dark_screen)
{
    const c_local_player& player = *ada.application.simulation->game_logic.local_player;
    own(ada).direct_damage = 150;
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_death_screen; }, 60));
    session.run(120);
    EXPECT_EQ(player.fade_to, 1);

    session.server.network->send_to_all<c_server_to_client_event_set_character_data>(record.id, 100.0f, false, false);
    session.run(180);
    EXPECT_FALSE(own(ada).is_death_screen || own(ada).is_ragdoll);
    EXPECT_EQ(player.fade_to, 0);
}

TEST_F(hardship_slow, a_parachute_opens_in_a_fall_and_lands_its_player_unharmed)
{
    const auto press = [&](e_input_action action)
    {
        post_event(ada.application.game_to_logic_queue,
                   c_event_game_to_logic_key_action{static_cast<int32_t>(action), 1});
        session.run(2);
    };
    const player_controls player{session, ada};
    wear(c_item_data::inventory_outfit_parachute);
    ASSERT_TRUE(step_until([&] { return record.inventory.active_item_index == c_character_inventory::outfit_slot; },
                           [&] { press(action_equipment_cycle_next); }, 20));
    press(action_equipment_use);
    EXPECT_FALSE(record.is_parachute_open) << "not on the ground";

    press(action_equipment_cycle_next); // to the empty first slot
    teleport(ada, origin + mm_vec3d{0, 300, 0});
    ASSERT_TRUE(session.run_until([&] { return own(ada).velocity.y < -10; }, 300));
    press(action_equipment_use);
    ASSERT_FALSE(player.notifications.empty());
    EXPECT_EQ(player.notifications.back(), "It opens once you fall faster. Press the key again.");
    EXPECT_EQ(player.tooltip.text, "");
    ASSERT_TRUE(session.run_until([&] { return own(ada).velocity.y < -21; }, 300));
    EXPECT_FALSE(record.is_parachute_open);
    const std::string offer = player_controls::label(action_equipment_use) + " Open the parachute";
    EXPECT_EQ(player.tooltip.text, offer.c_str());
    record.inventory.slots[1] = make_full_item(c_item_data::inventory_equipment_rifle);
    record.inventory.slots[2] = make_full_item(c_item_data::inventory_equipment_flare);
    record.inventory.active_item_index = 1;
    session.run(2);
    EXPECT_EQ(
        player.tooltip.text,
        (player_controls::label(action_equipment_cycle_prev) + " Put the Rifle away to open the parachute").c_str());
    press(action_equipment_cycle_prev);
    EXPECT_EQ(player.tooltip.text, offer.c_str());
    press(action_equipment_use);
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, record.id).record->is_parachute_open; }, 60));
    EXPECT_EQ(player.tooltip.text, "");
    session.run(300);
    EXPECT_NEAR(own(ada).velocity.y, -10, 1);

    ASSERT_TRUE(session.run_until([&] { return own(ada).is_grounded; }, 3000));
    session.run(30);
    EXPECT_EQ(record.pseudo_health, 100);
    for (simulated_machine* const machine : machines)
        EXPECT_FALSE(copy_on(*machine, record.id).record->is_parachute_open);
}
