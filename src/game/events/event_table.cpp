// The table that dispatches the server's events to their handlers.
#include "game/events/event_handlers.h"

#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/events/vehicle_events.h"
#include "network/events/wildlife_events.h"

namespace
{

struct event_row
{
    int32_t id;
    void (*apply)(const c_session& session, c_server_to_client_event& event);
};

template <class event> constexpr event_row handled()
{
    return {network_record_id<event>, [](const c_session& session, c_server_to_client_event& received)
            { apply_event(session, static_cast<event&>(received)); }};
}

// An event that is part of the protocol but has no effect on the receiver.
template <class event> constexpr event_row ignored()
{
    return {network_record_id<event>, [](const c_session&, c_server_to_client_event&) {}};
}

constexpr event_row event_rows[] = {
    handled<c_server_to_client_event_chat_message>(),
    ignored<c_server_to_client_event_voice_message>(),
    handled<c_server_to_client_event_player_connected>(),
    ignored<c_server_to_client_event_player_disconnected>(),
    handled<c_server_to_client_event_set_net_stats>(),
    handled<c_server_to_client_event_spawn_player>(),
    handled<c_server_to_client_event_set_input>(),
    ignored<c_server_to_client_event_set_camera_position>(),
    handled<c_server_to_client_event_notify_ready_to_spawn>(),
    handled<c_server_to_client_event_set_sleep>(),
    handled<c_server_to_client_event_set_peer_transform>(),
    handled<c_server_to_client_event_set_animation_state>(),
    handled<c_server_to_client_event_character_follow_character>(),
    handled<c_server_to_client_event_attach_character_to_character>(),
    handled<c_server_to_client_event_attach_character_to_ladder>(),
    handled<c_server_to_client_event_detach_character_from_ladder>(),
    handled<c_server_to_client_event_attach_to_handle>(),
    handled<c_server_to_client_event_attach_character_to_seat>(),
    handled<c_server_to_client_event_detach_character_from_seat>(),
    handled<c_server_to_client_event_use_interactable>(),
    handled<c_server_to_client_event_pickup_movable_object>(),
    handled<c_server_to_client_event_set_throwing>(),
    handled<c_server_to_client_event_repair_vehicle>(),
    handled<c_server_to_client_event_use_vehicle_button>(),
    handled<c_server_to_client_event_set_vehicle_button_float_input>(),
    handled<c_server_to_client_event_set_vehicle_tank_level>(),
    handled<c_server_to_client_event_set_vehicle_hopper_level>(),
    handled<c_server_to_client_event_set_vehicle_battery_level>(),
    handled<c_server_to_client_event_set_vehicle_gun>(),
    handled<c_server_to_client_event_use_vehicle_inventory>(),
    handled<c_server_to_client_event_set_parachute_open>(),
    handled<c_server_to_client_event_use_rope_hook>(),
    handled<c_server_to_client_event_reload_ammo_belt>(),
    handled<c_server_to_client_event_load_coal>(),
    handled<c_server_to_client_event_transponder_locator_pulse>(),
    handled<c_server_to_client_event_set_inventory_item>(),
    handled<c_server_to_client_event_set_active_inventory_slot>(),
    handled<c_server_to_client_event_on_use_inventory_equipment>(),
    handled<c_server_to_client_event_play_equipment_sfx>(),
    handled<c_server_to_client_event_set_character_data>(),
    handled<c_server_to_client_event_add_vehicle>(),
    handled<c_server_to_client_event_remove_vehicle>(),
    handled<c_server_to_client_event_set_initial_vehicle_state>(),
    handled<c_server_to_client_event_delta_update_vehicle_state>(),
    handled<c_server_to_client_event_sync_vehicle_physics>(),
    handled<c_server_to_client_event_create_connection>(),
    handled<c_server_to_client_event_destroy_connection>(),
    handled<c_server_to_client_event_set_train_connector_state>(),
    handled<c_server_to_client_event_handle_force>(),
    handled<c_server_to_client_event_add_vehicle_physics_contact>(),
    handled<c_server_to_client_event_purchase_fuel_from_vehicle>(),
    handled<c_server_to_client_event_add_map_vehicle>(),
    handled<c_server_to_client_event_remove_map_vehicle>(),
    handled<c_server_to_client_event_update_map_vehicle>(),
    handled<c_server_to_client_event_add_map_object>(),
    handled<c_server_to_client_event_remove_map_object>(),
    handled<c_server_to_client_event_add_map_line>(),
    handled<c_server_to_client_event_remove_map_line>(),
    handled<c_server_to_client_event_load_tree_states>(),
    handled<c_server_to_client_event_update_tree>(),
    handled<c_server_to_client_event_update_tree_dynamic>(),
    handled<c_server_to_client_event_load_env_state>(),
    handled<c_server_to_client_event_load_oil_spill_states>(),
    handled<c_server_to_client_event_initialise_island_positions>(),
    handled<c_server_to_client_event_init_tile>(),
    handled<c_server_to_client_event_add_tile>(),
    handled<c_server_to_client_event_remove_tile>(),
    handled<c_server_to_client_event_update_tile_state>(),
    handled<c_server_to_client_event_initialise_map_data>(),
    handled<c_server_to_client_event_reveal_tile>(),
    handled<c_server_to_client_event_purchase_island>(),
    handled<c_server_to_client_event_set_map_label>(),
    handled<c_server_to_client_event_remove_map_label>(),
    handled<c_server_to_client_event_add_object>(),
    handled<c_server_to_client_event_update_object>(),
    handled<c_server_to_client_event_remove_object>(),
    handled<c_server_to_client_event_sync_object_physics>(),
    handled<c_server_to_client_event_set_flare_lit>(),
    handled<c_server_to_client_event_set_fire_lit>(),
    handled<c_server_to_client_event_set_fire_explode>(),
    handled<c_server_to_client_event_sync_fire_magnitude>(),
    handled<c_server_to_client_event_teleport_player>(),
    handled<c_server_to_client_event_teleport_dynamic_object>(),
    handled<c_server_to_client_event_set_time_of_day>(),
    handled<c_server_to_client_event_set_game_date>(),
    handled<c_server_to_client_event_set_time_of_day_stepping>(),
    handled<c_server_to_client_event_set_weather_parameters>(),
    ignored<c_server_to_client_event_set_weather_gust_offset>(),
    handled<c_server_to_client_event_clear_fow>(),
    handled<c_server_to_client_event_set_weather_stepping>(),
    handled<c_server_to_client_event_fast_travel>(),
    handled<c_server_to_client_event_play_emote_index>(),
    handled<c_server_to_client_event_use_wardrobe>(),
    handled<c_server_to_client_event_leave_wardrobe>(),
    handled<c_server_to_client_event_set_currency>(),
    handled<c_server_to_client_event_respawn_character>(),
    handled<c_server_to_client_event_kill_character>(),
    handled<c_server_to_client_event_recover_character>(),
    handled<c_server_to_client_event_damage_character>(),
    handled<c_server_to_client_event_sync_character_health>(),
    handled<c_server_to_client_event_spawn_fish>(),
    handled<c_server_to_client_event_despawn_fish>(),
    handled<c_server_to_client_event_sync_fish>(),
    handled<c_server_to_client_event_damage_fish>(),
    handled<c_server_to_client_event_set_shark_state>(),
    handled<c_server_to_client_event_set_animal_dragging>(),
    handled<c_server_to_client_event_spawn_rogue_wave>(),
    handled<c_server_to_client_event_spawn_tornado>(),
    handled<c_server_to_client_event_despawn_tornado>(),
    handled<c_server_to_client_event_spawn_meteor>(),
    handled<c_server_to_client_event_meteor_impact>(),
    handled<c_server_to_client_event_spawn_volcanic_eruption>(),
    handled<c_server_to_client_event_spawn_emp>(),
    handled<c_server_to_client_event_spawn_explosion>(),
    handled<c_server_to_client_event_spawn_chaff>(),
    handled<c_server_to_client_event_set_master_data>(),
    handled<c_server_to_client_event_strike_lightning>(),
    handled<c_server_to_client_event_launch_animal_from_perch>(),
    handled<c_server_to_client_event_set_unlocked_research>(),
    handled<c_server_to_client_event_add_hud_notification>(),
    handled<c_server_to_client_event_give_rewards>(),
    handled<c_server_to_client_event_add_local_research>(),
    handled<c_server_to_client_event_remove_local_research>(),
    handled<c_server_to_client_event_unlock_research>(),
    handled<c_server_to_client_event_set_inventory>(),
    handled<c_server_to_client_event_set_vehicle_body_motion_state>(),
    handled<c_server_to_client_event_set_dynamic_motion_state>(),
    handled<c_server_to_client_event_set_dynamic_motion_state_grounded_vehicle>(),
    handled<c_server_to_client_event_set_wildlife_motion_state>(),
    handled<c_server_to_client_event_update_door_seal_state>(),
    handled<c_server_to_client_event_update_magall_state>(),
    handled<c_server_to_client_event_update_transponder_locator>(),
    handled<c_server_to_client_event_sync_creative_menu_settings>(),
    handled<c_server_to_client_event_set_wind_direction>(),
    handled<c_server_to_client_event_set_wind_direction_stepping>(),
    handled<c_server_to_client_event_set_daylight_hours>(),
    handled<c_server_to_client_event_update_map_addon_zone>(),
    handled<c_server_to_client_event_update_peer_data>(),
    handled<c_server_to_client_event_set_popup>(),
    handled<c_server_to_client_event_remove_popup>(),
    handled<c_server_to_client_event_create_popup>(),
    handled<c_server_to_client_event_set_manual_door>(),
    handled<c_server_to_client_event_launch_flare>(),
    handled<c_server_to_client_event_set_map_vehicle_popup>(),
    handled<c_server_to_client_event_activate_radar_detector>(),
    handled<c_server_to_client_event_set_vehicle_tooltip>(),
    handled<c_server_to_client_event_set_vehicle_data>(),
    handled<c_server_to_client_event_extinguish_vehicle_body_fire>(),
    ignored<c_server_to_client_event_place_bomb>(),
    handled<c_server_to_client_event_detonate_bomb>(),
    handled<c_server_to_client_event_detonate_grenade>(),
    handled<c_server_to_client_event_spawn_projectile>(),
    handled<c_server_to_client_event_spawn_impact>(),
    handled<c_server_to_client_event_reload_handheld_equipment>(),
    handled<c_server_to_client_event_clear_radiation>(),
    handled<c_server_to_client_event_set_input_ai>(),
    handled<c_server_to_client_event_remove_map_addon_zone>(),
    handled<c_server_to_client_event_play_sfx>(),
    handled<c_server_to_client_event_pfx_play_once>(),
    handled<c_server_to_client_event_set_wildlife_enabled>(),
    handled<c_server_to_client_event_vehicle_weapon_detonate>(),
    handled<c_server_to_client_event_set_input_buttons>(),
    handled<c_server_to_client_event_set_input_axis>(),
    handled<c_server_to_client_event_set_input_move>(),
    handled<c_server_to_client_event_update_workbench_inventory>(),
    handled<c_server_to_client_event_sync_creature_state>(),
    handled<c_server_to_client_event_play_creature_sfx>(),
    handled<c_server_to_client_event_sync_mineral_deposit>(),
    handled<c_server_to_client_event_sync_tree_velocity>(),
    handled<c_server_to_client_event_set_audio_mood>(),
    handled<c_server_to_client_event_update_drill_rod_constraints>(),
    handled<c_server_to_client_event_component_drill_rod_constraint>(),
    handled<c_server_to_client_event_remove_drill_rod_data>(),
    handled<c_server_to_client_event_set_character_move_target>(),
    handled<c_server_to_client_event_clear_unlisted_rules>(),
    handled<c_server_to_client_event_unlock_all_components>(),
    handled<c_server_to_client_event_unlock_all_islands>(),
    handled<c_server_to_client_event_start_rogue_mode>(),
};

#define CHECK_ROW(event_id, type)                                                                                      \
    static_assert(event_rows[event_id - 1].id == event_id, "one row per event, in id order");
SERVER_TO_CLIENT_EVENTS(CHECK_ROW)
#undef CHECK_ROW

} // namespace

void apply_game_events(const c_session& session, const c_event_list& events)
{
    const uint32_t count = events.size(); // handlers may append to the list
    for (uint32_t i = 0; i < count; ++i)
    {
        const auto id = static_cast<uint32_t>(events[i]->type_id);
        if (id == 0 || id > std::size(event_rows))
            continue;
        event_rows[id - 1].apply(session, *events[i]);
    }
}
