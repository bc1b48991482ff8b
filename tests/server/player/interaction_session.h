// A real client that acts through its look direction and keys alone, and a vehicle in front of it.
#pragma once

#include "platform/input/input_action.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "serialisation/characters/item_definition.h"
#include "server/characters/shared_world.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/vehicle_record_list.h"

// What the presentation does for a player: posts the camera and the keys, and keeps what the logic sends back.
struct player_controls
{
    player_controls(simulated_session& played, simulated_machine& machine) : session(played), client(machine)
    {
        client.application.on_logic_to_game_event = [this](const c_event_logic_to_game& event)
        {
            if (const auto* const update = event.get_if<c_event_logic_to_game_update_interactable_tooltip>())
                tooltip = update->data;
            else if (const auto* const notification = event.get_if<c_event_logic_to_game_notification>())
                notifications.push_back(notification->text.c_str());
            else if (const auto* const list = event.get_if<c_event_logic_to_game_update_pilot_seat_labels>())
                seat_controls = list->label_2.c_str();
            else if (const auto* const screen = event.get_if<c_event_logic_to_game_show_island_purchase_screen>())
                offer = *screen;
        };
    }
    ~player_controls()
    {
        if (std::ranges::any_of(session.clients, [&](const auto& known) { return known.get() == &client; }))
            client.application.on_logic_to_game_event = nullptr; // otherwise a test has stopped the client
    }

    template <class event> void post(event payload) { post_event(client.application.game_to_logic_queue, payload); }

    void aim_at(const mm_vec3d& point)
    {
        const mm_vec3d head = shared_world::own(client).get_head_position();
        const mm_vec3 direction = vec3_init_from_vec3d(vec3d_normalized(point - head));
        c_event_game_to_logic_set_camera_controller_status camera = {
            .position = head, .yaw = std::atan2(direction.x, direction.z), .pitch = -std::asin(direction.y)};
        mat3_rotation_z_to_direction(camera.rotation, direction.x, direction.y, direction.z);
        post(camera);
    }
    // Returns the prompt.
    std::string look_at(const mm_vec3d& point)
    {
        for (int correction = 0; correction < 2; ++correction) // turning moves the head
        {
            aim_at(point);
            session.run(8);
        }
        return tooltip.text.c_str();
    }
    void key(e_input_action action, bool is_down, uint32_t ticks)
    {
        post(c_event_game_to_logic_key_action{static_cast<int32_t>(action), is_down});
        session.run(ticks);
    }
    void tap(e_input_action action)
    {
        key(action, true, 5);
        key(action, false, 30);
    }

    static std::string label(e_input_action action)
    {
        return std::string("[") + get_input_action_table().actions[action].get_binding_text().c_str() + "]";
    }

    simulated_session& session;
    simulated_machine& client;
    const std::string keys = label(action_interact_right) + label(action_interact_left) + " ";
    interactable_tooltip_data tooltip;
    std::optional<c_event_logic_to_game_show_island_purchase_screen> offer;
    std::vector<std::string> notifications;
    std::string seat_controls; // the list that is shown while the player sits
};

struct interaction : shared_world
{
    // Puts a fixed vehicle 1.5 m in front of Ada.
    void build(vehicle_design design) { place(design.make_static()); }
    void place(const vehicle_design& design)
    {
        id = session.place_vehicle(make_rigid_transform(origin + mm_vec3d{0, 0.75, 1.5}, {}), design.to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(10);
    }
    template <class type = c_scene_vehicle_component_base> type& on_server(const mm_vec3i& voxel)
    {
        return get_component<type>(*server.local_vehicles->find_vehicle(id), voxel);
    }
    std::string look_at(const mm_vec3i& voxel) { return player.look_at(on_server(voxel).get_world_position()); }
    void take_in_hand(c_item_data::e_item item)
    {
        const bool is_large = get_item_definition(item).category == e_item_category::large;
        ada.ask<c_client_to_server_request_sync_item_slot>(is_large ? c_character_inventory::large_slot : 2,
                                                           make_full_item(item));
        session.run(10);
        const auto is_held = [&] { return own(ada).record->inventory.get_active_item().item == item; };
        for (uint32_t i = 0; i < c_character_inventory::slot_count && !is_held(); ++i)
            player.key(action_equipment_cycle_next, true, 10);
        EXPECT_TRUE(is_held());
    }
    c_scene_object_character& ada_on_server() { return copy_on(session.server, id_of(ada)); }

    player_controls player{session, ada};
    uint32_t id = 0;
};
