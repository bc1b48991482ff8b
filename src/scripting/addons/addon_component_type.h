// The kinds of components that an addon's location can hold. A file may name others: they spawn nothing.
#pragma once

#include <cstdint>

struct mm_aabb;
struct mm_color8;
enum class e_text : uint32_t;

enum class e_addon_component_type : uint32_t
{
    zone = 0,
    object = 1,
    character = 2,
    vehicle = 3,
    flare = 4,
    fire = 5,
    loot = 6,
    button = 7, // of a vehicle
    animal = 8,
    retired = 9, // of old files; never kept
    cargo_zone = 10,
    graph_node = 11, // of the routes that scripts and the map find
    creature = 12,
    last = creature
};

enum e_addon_zone_type : int32_t
{
    addon_zone_box = 0,
    addon_zone_radius = 2
};

enum e_addon_character_type : int32_t
{
    addon_character_survivor = 1,
    addon_character_npc = 2 // players can't interact with it
};

// Not e_animal_descriptor_type: addon files count the animals in a way of their own.
enum e_addon_animal_type : int32_t
{
    addon_animal_shark = 0,
    addon_animal_whale = 1,
    addon_animal_megalodon = 4,
    addon_animal_kraken = 5
};

inline bool is_addon_animal_type(int32_t type)
{
    return type == addon_animal_shark || type == addon_animal_whale || type == addon_animal_megalodon ||
           type == addon_animal_kraken;
}

inline bool is_addon_zone(e_addon_component_type type)
{
    return type == e_addon_component_type::zone || type == e_addon_component_type::cargo_zone;
}

const char* get_addon_component_type_name(e_addon_component_type type); // for scripts
e_text get_addon_component_editor_label(e_addon_component_type type);
mm_color8 get_addon_component_editor_color(e_addon_component_type type);
mm_aabb get_addon_component_default_bounds(e_addon_component_type type);
