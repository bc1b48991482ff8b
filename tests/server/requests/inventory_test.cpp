#include "game/events/event_handlers.h"
#include "network/events/interface_events.h"
#include "network/events/object_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/player_requests.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "support/session_in_memory.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

class inventory : public testing::Test
{
protected:
    c_pseudo_object& lay_down(const c_item_data& item)
    {
        c_pseudo_object& lying = objects.add_object({}, e_dynamic_object_type::item);
        lying.item = item;
        return lying;
    }
    void collect(mm_network_peer& sender, int32_t slot, const c_pseudo_object& lying)
    {
        server.ask<c_client_to_server_request_collect_dynamic_item>(sender, slot, c_item_data(), lying.id, 0,
                                                                    c_item_data());
    }
    void drop(mm_network_peer& sender, int32_t slot, const mm_network_peer& owner)
    {
        server.ask<c_client_to_server_request_discard_inventory_item>(sender, slot, coal, owner.character->id,
                                                                      c_wire_matrix(), mm_vec3());
    }

    const c_item_data coal = {.item = c_item_data::inventory_equipment_coal};
    const c_item_data compass = {.item = c_item_data::inventory_equipment_compass};
    session_in_memory server;
    c_pseudo_object_table& objects = *server.application.scene->dynamics;
    mm_network_peer& ada = server.join(1, {});
    mm_network_peer& bob = server.join(2, {});
    c_item_data* const slots = ada.character->inventory.slots;
};

} // namespace

TEST_F(inventory, gives_an_item_to_the_first_who_takes_it)
{
    const c_pseudo_object& lying = lay_down(coal);
    collect(ada, 11, lying);
    collect(ada, -1, lying);
    collect(ada, 3, *bob.character);
    EXPECT_TRUE(take<c_server_to_client_event_set_inventory_item>(bob).empty());

    collect(ada, 3, lying);
    collect(bob, 3, lying);
    EXPECT_TRUE(lying.is_marked_for_removal());
    EXPECT_EQ(slots[3], coal);
    EXPECT_EQ(bob.character->inventory.slots[3], c_item_data());
    const auto told = take<c_server_to_client_event_set_inventory_item>(bob);
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0].character_id, ada.character->id);
    EXPECT_EQ(told[0].item, coal);
}

TEST_F(inventory, fills_up_a_slot_of_the_same_kind)
{
    const auto stacks = [](const c_item_definition& definition) { return definition.stack_limit > 2; };
    const auto definition = std::ranges::find_if(g_inventory_item_table, stacks);
    const auto kind = static_cast<c_item_data::e_item>(definition - g_inventory_item_table.begin());
    const int32_t limit = definition->stack_limit;
    const struct
    {
        c_item_data held;
        int32_t lying, held_after, lying_after;
    } cases[] = {
        {{.item = kind, .uses = limit - 1}, limit, limit, limit - 1},
        {{.item = kind, .uses = 1}, 1, 2, 0},
        {{.item = kind, .uses = INT32_MIN}, 1, INT32_MIN + 1, 0},
        {{.item = kind, .uses = INT32_MAX}, 1, INT32_MAX, 1},
        {coal, 1, 0, 1},
    };
    for (const auto& merged : cases)
    {
        SCOPED_TRACE(&merged - cases);
        slots[2] = merged.held;
        const c_pseudo_object& lying = lay_down({.item = kind, .uses = merged.lying});
        collect(ada, 2, lying);
        EXPECT_EQ(slots[2].uses, merged.held_after);
        EXPECT_EQ(lying.item.uses, merged.lying_after);
        EXPECT_EQ(lying.is_marked_for_removal(), merged.lying_after == 0);
        const bool has_shrunk = merged.lying_after > 0 && merged.lying_after < merged.lying;
        EXPECT_EQ(take<c_server_to_client_event_update_object>(bob).size(), has_shrunk ? 1u : 0u);
    }
}

TEST_F(inventory, drops_an_item_once_and_only_for_its_owner)
{
    server.ask<c_client_to_server_request_sync_item_slot>(ada, 2, coal);
    EXPECT_EQ(slots[2], c_item_data()) << "goods from nothing";
    slots[2] = coal;
    bob.is_admin = true;
    drop(bob, 2, ada);
    EXPECT_EQ(objects.live_objects.size(), 0u);

    drop(ada, 2, ada);
    drop(ada, 2, ada);
    ada.character->pseudo_incapacitated_ticks = 100;
    get_game_mode_settings().respawning = true;
    server.ask<c_client_to_server_request_respawn_player>(ada);
    ASSERT_EQ(objects.live_objects.size(), 1u);
    EXPECT_EQ(objects.live_objects[0]->item, coal);
}

TEST_F(inventory, echoes_sounds_but_not_the_senders_own_changes)
{
    slots[4] = compass;
    c_item_data used = compass;
    used.is_active = true;
    server.ask<c_client_to_server_request_set_active_inventory_slot>(ada, 4);
    server.ask<c_client_to_server_request_on_use_inventory_equipment>(ada, 4, used, mm_vec3());
    server.ask<c_client_to_server_request_play_equipment_sfx>(ada);
    EXPECT_EQ(bob.get_events()->size(), 3u);
    EXPECT_EQ(take<c_server_to_client_event_play_equipment_sfx>(ada).size(), 1u);
    EXPECT_TRUE(ada.get_events()->empty());

    apply_game_events(server.session, *server.network.joined_peers[0]->get_events());
    EXPECT_EQ(ada.character->inventory.active_item_index, 4u);
    EXPECT_EQ(slots[4], used);
}

TEST_F(inventory, late_report_of_an_items_state_does_not_bring_the_item_back)
{
    slots[2] = compass;
    drop(ada, 2, ada);
    server.ask<c_client_to_server_request_on_use_inventory_equipment>(ada, 2, compass, mm_vec3());
    apply_game_events(server.session, *server.network.joined_peers[0]->get_events());
    EXPECT_EQ(slots[2], c_item_data());
}
