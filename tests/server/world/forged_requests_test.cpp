// What a modified client without rights can do to another player's boat, with requests that no honest client sends.
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"

namespace
{
struct forged_requests_slow : world_session
{
    forged_requests_slow()
    {
        run(10);
        boat = add_vehicle(hollow_box(6, 4, 12), sea + mm_vec3d{20, 0, 0});
        attacker = &join(9);
        run(300);
    }

    // Reports a position, as the attacker's client would.
    void go_to(const mm_vec3d& position)
    {
        send_record<c_client_to_server_request_teleport>(attacker->requests(), position);
        run(5);
        send_record<c_client_to_server_request_set_authoritative_transform>(attacker->requests(), position, position,
                                                                            0u, 0u);
        run(15);
    }

    template <class request, class... field> void forge(const field&... fields)
    {
        send_record<request>(attacker->requests(), fields...);
        run(2);
    }

    void give(int32_t slot, c_item_data::e_item item)
    {
        forge<c_client_to_server_request_sync_item_slot>(slot, c_item_data{.item = item, .uses = 1});
    }

    uint32_t boat = 0;
    bare_client* attacker = nullptr;
};
} // namespace

TEST_F(forged_requests_slow, leave_other_players_boats_alone)
{
    const c_pseudo_object* const thief = network.find_peer(attacker->get_id())->character;
    ASSERT_TRUE(thief);
    const mm_vec3d side = sea + mm_vec3d{16, 1, 1};
    const c_pseudo_object* const honest = get_player().character;
    const mm_vec3 fast = {1e30f, 0, 0};
    const mm_mat4d place = placed_at(side);
    const struct
    {
        const char* name;
        std::function<void()> act;
    } attacks[] = {
        {"dropped item",
         [&]
         {
             give(1, c_item_data::inventory_equipment_strobe_light);
             run(5);
             forge<c_client_to_server_request_discard_inventory_item>(1, c_item_data(), thief->id, c_wire_matrix(place),
                                                                      fast);
         }},
        {"dropped diving suit",
         [&]
         {
             give(9, c_item_data::inventory_outfit_diving);
             run(5);
             forge<c_client_to_server_request_discard_inventory_item>(9, c_item_data(), thief->id, c_wire_matrix(place),
                                                                      fast);
         }},
        {"flare",
         [&] {
             forge<c_client_to_server_request_launch_flare>(side, fast, 0.0f, 0, true, false, false, false, false,
                                                            false);
         }},
        {"lying flare",
         [&] {
             forge<c_client_to_server_request_launch_flare>(side, fast, 0.0f, 0, false, false, false, false, false,
                                                            false);
         }},
        {"glow stick", [&] { forge<c_client_to_server_request_launch_glowstick>(side, fast, 0); }},
        {"grenade without weapons",
         [&]
         {
             get_content_pack_flags().weapons_content_enabled = false;
             forge<c_client_to_server_request_spawn_grenade>(side, fast);
             get_content_pack_flags().weapons_content_enabled = true;
         }},
        {"carrying a living player",
         [&]
         {
             forge<c_client_to_server_request_attach_character_to_character>(thief->id, honest->id);
             forge<c_client_to_server_request_detach_character_from_seat>(honest->id);
         }},
        {"workbench",
         [&]
         {
             forge<c_client_to_server_request_teleport_vehicle>(boat, true);
             forge<c_client_to_server_request_edit_vehicle>(boat);
             forge<c_client_to_server_request_clear_all_vehicles>();
         }},
    };
    for (const auto& attack : attacks)
    {
        go_to(side - mm_vec3d{3, 0, 0});
        const mm_vec3d before = get_body(boat).transform.columns[3].xyz;
        float fastest = 0;
        attack.act();
        for (int i = 0; i < 60; ++i)
        {
            run(1);
            ASSERT_TRUE(find_vehicle(scene, boat)) << attack.name;
            fastest = std::max(fastest, vec3_length(get_body(boat).linear_velocity));
        }
        EXPECT_LT(fastest, 3) << attack.name; // the waves move it, too
        EXPECT_LT(vec3d_distance(before, get_body(boat).transform.columns[3].xyz), 3) << attack.name;
        EXPECT_EQ(honest->pseudo_health, 100) << attack.name;
    }
}
