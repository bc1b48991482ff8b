// Fields shared by a request and the event that relays it.
#pragma once

#include <tuple>

#include "foundation/math/vector.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/world/component_address.h"

struct c_relayed_animation_state
{
    int16_t anim_primary = 0;
    int16_t anim_secondary = 0;
    bool anim_flag_0 = false;
    bool anim_flag_1 = false;
    bool anim_flag_2 = false;
    bool anim_flag_3 = false;

    auto fields() { return std::tie(anim_primary, anim_secondary, anim_flag_0, anim_flag_1, anim_flag_2, anim_flag_3); }
    bool operator==(const c_relayed_animation_state&) const = default;
};

struct c_character_recovery
{
    uint32_t character_id = 0;
    float value = 0;
    bool revive = false;

    auto fields() { return std::tie(character_id, value, revive); }
};

struct c_character_health
{
    uint32_t character_id = 0;
    bool is_damaged = false;
    float health = 0;
    int32_t incapacitated_ticks = 0;
    float oxygen = 0;
    float temperature = 0;

    auto fields() { return std::tie(character_id, is_damaged, health, incapacitated_ticks, oxygen, temperature); }
};

struct c_projectile_launch
{
    int32_t projectile_kind = 0;
    int32_t ammunition_kind = 0;
    mm_vec3d offset; // from the shooter's character; a position in the world when a vehicle shoots (peer id 65535)
    mm_vec3 velocity;
    mm_vec3 heading;
    uint16_t shooter_peer_id = 0;

    auto fields() { return std::tie(projectile_kind, ammunition_kind, offset, velocity, heading, shooter_peer_id); }
};

// A player feeds a component by hand.
struct c_component_load
{
    c_component_address component;
    int32_t slot_index = 0;
    c_item_data item; // in that slot of the inventory
    bool take_out = false;

    auto fields() { return std::tie(component, slot_index, item, take_out); }
};
