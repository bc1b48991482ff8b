// The movable object types: mesh, size, mass and buoyancy of each.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

// Unnamed values in between are props, cartridges and items. An unknown value behaves like a crate.
enum class e_movable_type : int32_t
{
    crate = 0,
    loot_crate = 18,
    flare = 51,
    small_flare = 52,
    big_flare = 53,
    loot_chest = 55,
    light_cartridge = 56,
    battle_cartridge = 59,
    light_casing = 62,
    battle_casing = 65,
    diving_outfit = 68,
    binoculars = 73,
    flashlight = 81,
    flaregun_ammo = 82,
    coal = 98,
    bomb = 99,
    detonator = 100,
    speargun = 101,
    unloaded_speargun = 102,
    speargun_ammo = 103,
    grenade = 110,
    dog_whistle = 142,
    machine_gun_cartridge = 143,
    machine_gun_casing = 144,
    volcanic_rock = 145,
    burning_glow_stick = 146,
    bomb_disposal_outfit = 147,
    iron_ore = 152,
    uranium_ingot = 162,
    drill_rod = 163
};

mm_string movable_type_mesh(e_movable_type type); // Relative to rom/.
mm_vec3 movable_type_size(e_movable_type type);   // Full extents in meters.
float movable_type_mass(e_movable_type type);
float movable_type_buoyancy(e_movable_type type); // Factor on the standard lift.
bool is_loot_type(e_movable_type type);
bool is_item_type(e_movable_type type); // True if it can be put into an inventory.
