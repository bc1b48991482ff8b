// A character's health, oxygen, warmth, dryness and radiation, and its death.
//
// Each character is simulated in one process: the server simulates the non-player characters, and each client its own.
#pragma once

#include "foundation/math/vector.h"
#include "game/characters/character_context.h"

struct c_vehicle_compartment;

// The bits of a record's pseudo_debuffs.
enum e_debuff : uint32_t
{
    debuff_burning = 0x1,
    debuff_drowning = 0x2,
    debuff_wet = 0x4,
    debuff_cold = 0x8,
    debuff_pressure = 0x10,
    debuff_freezing = 0x20,
    debuff_near_heat = 0x40,
    debuff_irradiated = 0x400
};

// Runs one step and sends what has changed. Oxygen and warmth are only sent with `is_sync_due`.
void update_character_survival(const c_character_context& context, c_scene_object_character& character,
                               bool is_sync_due);

// Runs one step of a character who can't be harmed, for example after the players have switched damage off. Its
// conditions end, and first aid and beds heal it.
void heal_unharmed(const c_character_context& context, c_scene_object_character& character);

// Lets a character whose health has run out collapse, and reports a death once.
void report_death(const c_character_context& context, c_scene_object_character& character);

// Updates what a remote player's own process doesn't report, and the server saves: the air in their tank, and their
// radiation.
void update_unreported_survival(const c_character_context& context, c_scene_object_character& character);

// Sends the character's health values: to the clients on the server, and to the server on a client.
void send_character_health(const c_character_context& context, const c_scene_object_character& character);

// Returns how many ticks take one off the time left for a revival. It is longer while somebody carries the player or
// they lie in a bed, and also while another player who could help is near.
int32_t get_revival_tick_interval(const c_scene& scene, const c_scene_object_character& patient);

// Frees a character without health and lets it fall, unless it is carried or lies on a stretcher.
void collapse_character(const c_character_context& context, c_scene_object_character& character);

// Returns how much it rains on the character, from 0 to 1, ignoring any shelter. Snow doesn't count.
float get_rain_at(const c_scene& scene, const mm_vec3d& position);
// Returns the compartment that the character is in, or null.
const c_vehicle_compartment* find_compartment(const c_scene& scene, const c_scene_object_character& character);
float get_character_radiation(const c_scene& scene, const c_scene_object_character& character);

// Emits the blood of a hit, as far as the graphics settings allow. `scale` is 1 for the size of a character.
void emit_blood_effect(const c_character_context& context, const mm_vec3d& point, const mm_vec3& direction,
                       float damage, float scale, bool is_underwater);
