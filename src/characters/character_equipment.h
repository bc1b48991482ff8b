// The effects of a character's active items. They exist only while the item is in use and aren't saved.
#pragma once

#include <memory>
#include <vector>

#include "characters/handheld_radios.h"
#include "environment/hazards/emitter_records.h"
#include "environment/particles/water_trails.h"
#include "foundation/containers/shared_ptr.h"

struct c_item_sound;

// The taps of a dog whistle that haven't been interpreted yet. Server only.
struct c_whistle_taps
{
    std::vector<bool> is_long; // oldest first
    float hold_time = 0;       // seconds
    float time_since_tap = 0;
};

enum class e_whistle_command
{
    none,
    come,
    stop
};

struct c_character_equipment
{
    const c_item_sound* sound = nullptr; // the cue that the character's equipment_sound is set up for
    mm_shared_ptr<c_particle_water_trail> spray;
    std::unique_ptr<c_character_radio> radio;
    std::unique_ptr<c_character_remote_control> remote_control;
    bool has_welded_rod = false; // since the welding torch was lit

    // The ticks at which the two last pulses of the signal locator arrived.
    uint32_t last_locator_pulse = 0;
    uint32_t previous_locator_pulse = 0;

    // Server only.
    mm_shared_ptr<c_scene_transponder> transponder;
    float locator_pulse_accumulator = 0;
    c_whistle_taps whistle;
    e_whistle_command whistle_command = e_whistle_command::none; // for nearby creatures; lasts one tick
};
