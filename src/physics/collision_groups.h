// The collision groups of physics objects, one bit each, and who collides with whom.
//
// Two objects collide if each one's mask contains a group of the other. Rays and ghosts find objects by the same rule.
// An object that is created with group and mask 0 gets the first or the second row, depending on its mass.
//
//     object                         group                               mask
//     vehicles                       moving                              default_mask
//     terrain, docks, buildings      fixed                               default_mask without fixed
//     loose objects, fish            moving, loose                       everything
//     characters                     moving, loose, living, strikable    ray_mask
//     creatures                      living, strikable, creature         ray_mask without loose
//     ragdolls                       living, ragdoll                     everything without living and ragdoll
//     rotor blades                   rotor                               default_mask without rotor
//     sensors of vehicle parts       loose, sensor, unseen               everything
//     a client's copies of vehicles  driven                              loose, living
#pragma once

#include <cstdint>

namespace collision
{

inline constexpr int32_t moving = 1;
inline constexpr int32_t fixed = 2;
inline constexpr int32_t rotor = 8;
inline constexpr int32_t ray_only = 16; // as a mask: found by rays, and collides with nothing
inline constexpr int32_t loose = 32;
inline constexpr int32_t living = 64;
inline constexpr int32_t driven = 128;    // a client's copies, which follow the transforms that the server sends
inline constexpr int32_t strikable = 256; // what moving blades look for
inline constexpr int32_t sensor = 512;
inline constexpr int32_t ragdoll = 1024;
inline constexpr int32_t creature = 2048;
inline constexpr int32_t unseen = 4096;     // rays pass through objects of this group
inline constexpr int32_t nothing = 1 << 14; // as a mask: no object is in this group

inline constexpr int32_t everything = -1;
inline constexpr int32_t default_mask = driven - 1; // all groups below `driven`

// What a ray has unless it is given others.
inline constexpr int32_t ray_group = default_mask;
inline constexpr int32_t ray_mask = default_mask | driven;

} // namespace collision
