// What a modified client without rights can do to another player's boat, with requests that no honest client sends.
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"
#include "vehicle/components/crew/button.h"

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

// Whatever numbers they contain, requests neither hurl a boat away nor leave a value in it that isn't finite.
TEST_F(forged_requests_slow, with_extreme_numbers_leave_a_boat_where_it_is)
{
    const mm_vec3i seat = {1, 4, 2}, keypad = {3, 4, 2}, button = {1, 4, 5}, hook = {3, 4, 5};
    const mm_vec3d side = sea + mm_vec3d{16, 1, 1};
    const c_pseudo_object* const thief = network.find_peer(attacker->get_id())->character;
    ASSERT_TRUE(thief);
    for (const float extreme : {1e30f, -1e30f, FLT_MAX, INFINITY, NAN, -0.0f, 1e6f})
    {
        SCOPED_TRACE(extreme);
        boat = add_vehicle(hollow_box(6, 4, 12) + part_at("seat", seat.x, seat.y, seat.z) +
                               part_at("button_keypad_small", keypad.x, keypad.y, keypad.z) +
                               part_at("button_push", button.x, button.y, button.z) +
                               part_at("rope_hook", hook.x, hook.y, hook.z),
                           sea + mm_vec3d{20, 0, 0});
        const auto at = [&](const mm_vec3i& voxel) { return c_component_address{boat, 0, voxel}; };
        const mm_vec3 vector = {extreme, extreme, extreme};
        const mm_vec3d far_away = vec3d_init_from_vec3(vector);
        const mm_mat4d extreme_place = [&]
        {
            mm_mat4d matrix = placed_at(far_away);
            matrix.columns[0].xyz = matrix.columns[2].xyz = far_away;
            return matrix;
        }();
        const std::function<void()> attacks[] = {
            [&] { forge<c_client_to_server_request_spawn_grenade>(side, vector); },
            [&] { forge<c_client_to_server_request_spawn_grenade>(far_away, vector); },
            [&] {
                forge<c_client_to_server_request_launch_flare>(far_away, vector, extreme, 0, true, true, true, true,
                                                               true, true);
            },
            [&]
            {
                for (int32_t kind = 0; kind < 12; ++kind)
                    forge<c_client_to_server_request_spawn_projectile>(kind, 0, mm_vec3d{2, 0, 0}, vector, vector,
                                                                       uint16_t(0));
            },
            [&] { forge<c_client_to_server_request_spawn_projectile>(1, 0, far_away, vector, vector, uint16_t(0)); },
            [&]
            {
                give(1, c_item_data::inventory_equipment_strobe_light);
                forge<c_client_to_server_request_discard_inventory_item>(1, c_item_data(), thief->id,
                                                                         c_wire_matrix(extreme_place), vector);
            },
            [&]
            {
                forge<c_client_to_server_request_place_bomb>(at(button), false, -1, c_wire_matrix(extreme_place));
                forge<c_client_to_server_request_place_bomb>(c_component_address{UINT32_MAX, -1, {}}, false,
                                                             static_cast<int32_t>(thief->id),
                                                             c_wire_matrix(extreme_place));
            },
            [&] { forge<c_client_to_server_request_set_vehicle_button_float_input>(at(keypad), extreme, 0); },
            [&] { forge<c_client_to_server_request_use_vehicle_button>(at(button), true, vector, false, mm_string()); },
            [&]
            {
                forge<c_client_to_server_request_attach_character_to_seat>(thief->id, at(seat));
                for (uint32_t axis = 0; axis < 5; ++axis)
                    forge<c_client_to_server_request_set_input_axis>(axis, extreme);
                forge<c_client_to_server_request_detach_character_from_seat>(thief->id);
            },
            [&]
            {
                forge<c_client_to_server_request_use_rope_hook>(
                    at(hook), 1, c_item_data{.item = c_item_data::inventory_equipment_rope, .oxygen = extreme}, true);
                go_to(side + mm_vec3d{1000, 0, 0});
                go_to(far_away);
            },
            [&] { forge<c_client_to_server_request_repair_vehicle>(at(button), far_away, 0); },
            [&] { forge<c_client_to_server_request_detach_from_ladder>(thief->id, vector); },
        };
        for (size_t i = 0; i < std::size(attacks); ++i)
        {
            SCOPED_TRACE(i);
            go_to(side - mm_vec3d{3, 0, 0});
            attacks[i]();
            run(60);
            ASSERT_TRUE(find_vehicle(scene, boat));
            ASSERT_LT(vec3_length(get_body(boat).linear_velocity), 30);
            ASSERT_LT(vec3d_distance(sea + mm_vec3d{20, 0, 0}, get_body(boat).transform.columns[3].xyz), 100);
        }
        for (c_scene_vehicle_component_dynamic_base* const component :
             find_vehicle(scene, boat)->bodies[0]->dynamic_components)
        {
            const c_scene_vehicle_component_button* const pad = component->as_button();
            EXPECT_TRUE(!pad || std::isfinite(pad->values[0]));
        }
        scene.vehicles->find_record(boat)->remove_requested = true;
        run(70);
    }
}
