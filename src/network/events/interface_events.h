// Events for items, money, research, popups and settings.
#pragma once

#include "network/creative_menu_settings.h"
#include "network/events/event.h"
#include "serialisation/characters/item_data.h"

struct c_granted_reward
{
    mm_string name;
    int32_t amount = 0;
    int32_t kind = 0;

    void serialize(mm_byte_stream& stream) { stream.serialize(name, amount, kind); }
    bool operator==(const c_granted_reward&) const = default;
};

struct c_available_component
{
    mm_string name;
    bool is_available = false;

    void serialize(mm_byte_stream& stream) { stream.serialize(name, is_available); }
    bool operator==(const c_available_component&) const = default;
};

// plays_sound requests the equip sound, for an item that the server placed in the slot.
struct c_server_to_client_event_set_inventory_item final : event_record<c_server_to_client_event_set_inventory_item>
{
    uint32_t character_id = 0;
    int32_t slot_index = 0;
    c_item_data item;
    bool plays_sound = false;

    auto fields() { return std::tie(character_id, slot_index, item, plays_sound); }
};

struct c_server_to_client_event_set_active_inventory_slot final
    : event_record<c_server_to_client_event_set_active_inventory_slot>
{
    uint32_t character_id = 0;
    int32_t slot_index = 0;

    auto fields() { return std::tie(character_id, slot_index); }
};

struct c_server_to_client_event_on_use_inventory_equipment final
    : event_record<c_server_to_client_event_on_use_inventory_equipment>
{
    uint32_t character_id = 0;
    int32_t slot_index = 0;
    c_item_data item;
    mm_vec3 target;

    auto fields() { return std::tie(character_id, slot_index, item, target); }
};

struct c_server_to_client_event_play_equipment_sfx final : event_record<c_server_to_client_event_play_equipment_sfx>
{
    uint32_t character_id = 0;
    int32_t item_type = 0;
    mm_string sound_name;
    bool play = false;
    float volume = 0;
    float sound_param = 0;

    auto fields() { return std::tie(character_id, item_type, sound_name, play, volume, sound_param); }
};

struct c_server_to_client_event_set_currency final : event_record<c_server_to_client_event_set_currency>
{
    int32_t currency = 0;
    int32_t research_points = 0;

    auto fields() { return std::tie(currency, research_points); }
};

struct c_server_to_client_event_set_unlocked_research final
    : event_record<c_server_to_client_event_set_unlocked_research>
{
    mm_ring_queue<uint32_t> research_ids;

    auto fields() { return std::tie(research_ids); }
};

struct c_server_to_client_event_add_hud_notification final : event_record<c_server_to_client_event_add_hud_notification>
{
    mm_string title;
    mm_string message;
    uint32_t kind = 0;

    auto fields() { return std::tie(title, message, kind); }
};

struct c_server_to_client_event_give_rewards final : event_record<c_server_to_client_event_give_rewards>
{
    bool notify = false;
    mm_ring_queue<c_granted_reward> rewards;

    auto fields() { return std::tie(notify, rewards); }
};

struct c_server_to_client_event_add_local_research final : event_record<c_server_to_client_event_add_local_research>
{
    uint32_t kind = 0;
    uint32_t research_id = 0;
    mm_string research_name;
    uint32_t value = 0;

    auto fields() { return std::tie(kind, research_id, research_name, value); }
};

struct c_server_to_client_event_remove_local_research final
    : event_record<c_server_to_client_event_remove_local_research>
{
    uint32_t kind = 0;
    uint32_t research_id = 0;
    mm_string research_name;

    auto fields() { return std::tie(kind, research_id, research_name); }
};

struct c_server_to_client_event_unlock_research final : event_record<c_server_to_client_event_unlock_research>
{
    uint32_t kind = 0;
    uint32_t research_id = 0;
    mm_string research_name;

    auto fields() { return std::tie(kind, research_id, research_name); }
};

// Lists the components that are available for building.
struct c_server_to_client_event_set_inventory final : event_record<c_server_to_client_event_set_inventory>
{
    mm_ring_queue<c_available_component> entries;

    auto fields() { return std::tie(entries); }
};

struct c_server_to_client_event_sync_creative_menu_settings final
    : event_record<c_server_to_client_event_sync_creative_menu_settings>
{
    c_creative_menu_settings settings;

    auto fields() { return settings.event_fields(); }
};

// The rules without a field in sync_creative_menu_settings: the first event turns them all off, and each of the others
// turns one on. They have no fields, so that a client which doesn't know them can skip them.
struct c_server_to_client_event_clear_unlisted_rules final : event_record<c_server_to_client_event_clear_unlisted_rules>
{
};

struct c_server_to_client_event_unlock_all_components final
    : event_record<c_server_to_client_event_unlock_all_components>
{
};

struct c_server_to_client_event_unlock_all_islands final : event_record<c_server_to_client_event_unlock_all_islands>
{
};

struct c_server_to_client_event_start_rogue_mode final : event_record<c_server_to_client_event_start_rogue_mode>
{
};

// A popup on the screen has its height in z.
struct c_server_to_client_event_set_popup final : event_record<c_server_to_client_event_set_popup>
{
    mm_string name;
    bool is_shown = false;
    bool is_in_world = false;
    mm_string text;
    float x = 0;
    float y = 0;
    float z = 0;
    float render_distance = 0;
    uint32_t popup_id = 0;
    uint32_t vehicle_id = 0;
    uint32_t object_id = 0;

    auto fields()
    {
        return std::tie(name, is_shown, is_in_world, text, x, y, z, render_distance, popup_id, vehicle_id, object_id);
    }
};

struct c_server_to_client_event_remove_popup final : event_record<c_server_to_client_event_remove_popup>
{
    uint32_t popup_id = 0;

    auto fields() { return std::tie(popup_id); }
};

// Never sent.
struct c_server_to_client_event_create_popup final : event_record<c_server_to_client_event_create_popup>
{
    uint32_t popup_id = 0;

    auto fields() { return std::tie(popup_id); }
};

struct c_server_to_client_event_activate_radar_detector final
    : event_record<c_server_to_client_event_activate_radar_detector>
{
    uint32_t vehicle_id = 0;

    auto fields() { return std::tie(vehicle_id); }
};

struct c_server_to_client_event_reload_handheld_equipment final
    : event_record<c_server_to_client_event_reload_handheld_equipment>
{
    uint32_t character_id = 0;
    int32_t item_type = 0;

    auto fields() { return std::tie(character_id, item_type); }
};

struct c_server_to_client_event_update_workbench_inventory final
    : event_record<c_server_to_client_event_update_workbench_inventory>
{
    int32_t tile_x = 0;
    int32_t tile_z = 0;
    uint32_t coal = 0;
    uint32_t uranium_ingots = 0;
    float diesel = 0;
    float jet_fuel = 0;

    auto fields() { return std::tie(tile_x, tile_z, coal, uranium_ingots, diesel, jet_fuel); }
};
