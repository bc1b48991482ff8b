// The projectile types and ammunition kinds.
#pragma once

#include <cstdint>

enum class e_ammunition : uint32_t
{
    kinetic = 0,
    high_explosive = 1,
    fragmentation = 2,
    armour_piercing = 3,
    incendiary = 4
};

// Rows of projectile_types. They are ordered by size, and rules compare them.
enum e_projectile_type : int32_t
{
    projectile_small_fragment = 0,
    projectile_medium_fragment = 1,
    projectile_large_fragment = 2,
    projectile_spear = 3,
    projectile_pistol = 4,
    projectile_rifle = 5,
    projectile_machine_gun = 6,
    projectile_light_autocannon = 7,
    projectile_rotary_autocannon = 8,
    projectile_heavy_autocannon = 9,
    projectile_small_rocket = 10,
    projectile_large_rocket = 11,
    projectile_battle_cannon = 12,
    projectile_artillery_cannon = 13,
    projectile_bertha_cannon = 14, // also the impact of an explosion wave
    projectile_type_count
};

struct c_projectile_type_data
{
    uint32_t lifetime;       // ticks
    uint32_t ejection_timer; // lifespan of an ejected cartridge, in ticks
    float drag;              // velocity factor per tick
    float damage;            // at 1000 m/s
    float size;              // for drawing
    uint32_t effect_key;     // sound bank slot of the flight sound; no_effect for none
    bool explosive;
    int32_t fragment_type;
    uint32_t fragment_count;
    float penetration; // velocity factor after an armor-piercing hit
    float incendiary_chance;
    float sphere_radius; // if positive, other projectiles can hit this one

    static constexpr uint32_t no_effect = 499;
};

inline constexpr c_projectile_type_data projectile_types[projectile_type_count] = {
    {1, 1, 0.7f, 0.1f, 2, 499, false, 0, 0, 0, 0, 0},
    {3, 1, 0.8f, 0.3f, 4, 499, false, 0, 0, 0, 0, 0},
    {8, 1, 0.9f, 0.8f, 8, 499, false, 0, 0, 0, 0, 0},
    {600, 0, 1, 4, 1, 499, false, 0, 0, 0, 0, 0},
    {300, 120, 0.96f, 0.1f, 1.2f, 499, false, 0, 0, 0, 0, 0},
    {300, 120, 0.97f, 0.1f, 1.6f, 499, false, 0, 0, 0, 0, 0},
    {300, 120, 0.975f, 0.1f, 2, 499, false, 0, 0, 0.5f, 0.05f, 0},
    {300, 120, 0.98f, 0.2f, 3, 499, true, 0, 2, 0.5f, 0.1f, 0},
    {300, 90, 0.99f, 0.3f, 4, 499, true, 0, 2, 0.5f, 0.1f, 0},
    {600, 300, 0.995f, 0.6f, 10, 499, true, 0, 12, 0.5f, 0.25f, 0},
    {3600, 0, 0.996f, 0.6f, 5, 127, true, 0, 24, 0, 0.25f, 0.5f},
    {3600, 0, 0.997f, 0.8f, 8, 127, true, 1, 35, 0, 0.4f, 0.5f},
    {3600, 600, 0.998f, 1, 20, 499, true, 1, 40, 0.6f, 0.5f, 0},
    {3600, 600, 0.999f, 2, 30, 499, true, 1, 60, 0.6f, 1, 0},
    {3600, 600, 0.9995f, 4, 60, 499, true, 2, 80, 0.6f, 1, 0},
};

constexpr bool is_projectile_type(int32_t type)
{
    return type >= 0 && type < projectile_type_count;
}

constexpr bool is_rocket_type(int32_t type)
{
    return type == projectile_small_rocket || type == projectile_large_rocket;
}
