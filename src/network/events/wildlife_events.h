// Fish, sea animals, creatures and birds.
#pragma once

#include "network/events/event.h"

struct c_server_to_client_event_spawn_fish final : event_record<c_server_to_client_event_spawn_fish>
{
    int32_t fish_kind = 0;
    mm_vec3d position;
    mm_vec3 target_heading;
    float scale = 0;

    auto fields() { return std::tie(fish_kind, position, target_heading, scale); }
};

struct c_server_to_client_event_despawn_fish final : event_record<c_server_to_client_event_despawn_fish>
{
    uint32_t fish_uid = 0;

    auto fields() { return std::tie(fish_uid); }
};

struct c_server_to_client_event_sync_fish final : event_record<c_server_to_client_event_sync_fish>
{
    uint32_t fish_uid = 0;
    int32_t behaviour_state = 0;
    float turn_factor = 0;
    float door_stuck = 0;
    mm_vec3 target_heading;
    uint16_t scare_timer = 0;
    uint16_t jump_timer = 0;
    uint16_t out_of_water_timer = 0;

    auto fields()
    {
        return std::tie(fish_uid, behaviour_state, turn_factor, door_stuck, target_heading, scare_timer, jump_timer,
                        out_of_water_timer);
    }
};

struct c_server_to_client_event_damage_fish final : event_record<c_server_to_client_event_damage_fish>
{
    uint32_t fish_uid = 0;
    float damage = 0;
    bool kill = false;
    mm_vec3 impact_point;
    mm_vec3 impact_direction;

    auto fields() { return std::tie(fish_uid, damage, kill, impact_point, impact_direction); }
};

struct c_server_to_client_event_set_shark_state final : event_record<c_server_to_client_event_set_shark_state>
{
    uint32_t object_id = 0;
    mm_vec3 target_forward;
    mm_vec3d target_location;
    int32_t state = 0;

    auto fields() { return std::tie(object_id, target_forward, target_location, state); }
};

struct c_server_to_client_event_set_animal_dragging final : event_record<c_server_to_client_event_set_animal_dragging>
{
    uint32_t dragger_id = 0;
    uint32_t dragged_id = 0;
    bool dragging = false;

    auto fields() { return std::tie(dragger_id, dragged_id, dragging); }
};

// Never sent.
struct c_server_to_client_event_launch_animal_from_perch final
    : event_record<c_server_to_client_event_launch_animal_from_perch>
{
    uint32_t object_id = 0;

    auto fields() { return std::tie(object_id); }
};

struct c_server_to_client_event_set_wildlife_enabled final : event_record<c_server_to_client_event_set_wildlife_enabled>
{
    bool enabled = false;

    auto fields() { return std::tie(enabled); }
};

struct c_server_to_client_event_sync_creature_state final : event_record<c_server_to_client_event_sync_creature_state>
{
    uint32_t object_id = 0;
    int32_t mode = 0;
    int32_t mode_counter = 0;
    mm_vec3d move_target;
    uint32_t action_counter = 0;
    uint32_t random_state = 0;
    uint32_t target_id = 0;
    int32_t fetch_id = 0;

    auto fields()
    {
        return std::tie(object_id, mode, mode_counter, move_target, action_counter, random_state, target_id, fetch_id);
    }
};

struct c_server_to_client_event_play_creature_sfx final : event_record<c_server_to_client_event_play_creature_sfx>
{
    uint32_t object_id = 0;
    uint8_t sound_kind = 0;
    uint8_t sound_index = 0;

    auto fields() { return std::tie(object_id, sound_kind, sound_index); }
};
