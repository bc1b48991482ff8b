#include "world_objects/movables/movable_type.h"

#include "serialisation/game_settings.h"

namespace
{

struct movable_type_row
{
    const char* mesh;
    mm_vec3 size;
    float mass;
    float buoyancy = 1;
};

// Indexed by type. The world generator creates a mesh for each row.
constexpr movable_type_row movable_types[] = {
    // 0
    {"crate", {0.95f, 0.95f, 0.95f}, 40},
    {"collectable", {1, 1, 1}, 400},
    {"basketball", {0.55f, 0.55f, 0.55f}, 2},
    {"tv", {1.25f, 1, 0.8f}, 60},
    {"chair_01", {0.5f, 1, 0.5f}, 30},
    {"trolley_food", {0.45f, 0.85f, 0.85f}, 40},
    {"trolley_medical", {0.75f, 0.8f, 0.45f}, 40},
    {"prop_chair_office", {1.1f, 1.45f, 1}, 60},
    {"prop_book", {0.4f, 0.25f, 0.35f}, 2},
    {"prop_bottle", {0.4f, 0.25f, 0.25f}, 2},
    // 10
    {"prop_fryingpan", {0.8f, 0.25f, 0.6f}, 6},
    {"prop_mug", {0.25f, 0.25f, 0.25f}, 2},
    {"prop_saucepan", {0.3f, 0.25f, 0.3f}, 10},
    {"prop_stool_office", {0.7f, 0.6f, 0.6f}, 40},
    {"prop_telescope", {0.35f, 0.25f, 0.25f}, 5},
    {"prop_wood", {0.4f, 0.25f, 0.25f}, 5},
    {"prop_bin", {0.4f, 0.5f, 0.4f}, 20},
    {"prop_book_02", {0.3f, 0.25f, 0.4f}, 2},
    {"collectable", {1, 1, 1}, 400},
    {"prop_barrel_blue", {0.75f, 1, 0.8f}, 80},
    // 20
    {"prop_buoyancy_ring", {1, 1, 0.3f}, 20},
    {"prop_container", {1.4f, 1.3f, 1.5f}, 100},
    {"prop_gas_cannisters", {0.75f, 1.35f, 1.15f}, 100},
    {"prop_pallet", {1.6f, 0.3f, 1.6f}, 50},
    {"prop_storage_bin", {0.8f, 0.8f, 1.5f}, 300},
    {"prop_extinguisher", {0.35f, 0.85f, 0.25f}, 35},
    {"prop_trolley_tools", {2.25f, 1.05f, 1.2f}, 175},
    {"prop_cafetiere", {0.25f, 0.3f, 0.25f}, 2},
    {"prop_drawers_tools", {0.7f, 1.1f, 0.85f}, 125},
    {"prop_glass", {0.25f, 0.25f, 0.25f}, 2},
    // 30
    {"prop_microwave", {0.75f, 0.5f, 0.85f}, 50},
    {"prop_plate", {0.4f, 0.25f, 0.45f}, 3},
    {"prop_box_closed", {0.85f, 0.45f, 0.55f}, 20},
    {"prop_box_open", {1, 0.65f, 0.75f}, 15},
    {"prop_desk_lamp", {0.3f, 0.7f, 0.45f}, 5},
    {"prop_eraser_board", {0.25f, 0.25f, 0.25f}, 3},
    {"prop_folder", {0.35f, 0.25f, 0.5f}, 3},
    {"prop_funnel", {0.25f, 0.25f, 0.25f}, 3},
    {"prop_lamp", {0.35f, 0.65f, 0.4f}, 10},
    {"prop_microscope", {0.35f, 0.6f, 0.3f}, 10},
    // 40
    {"prop_notebook", {0.35f, 0.25f, 0.4f}, 3},
    {"prop_pen_marker", {0.3f, 0.25f, 0.25f}, 3},
    {"prop_pencil", {0.25f, 0.25f, 0.25f}, 3},
    {"prop_scales", {0.3f, 0.35f, 0.25f}, 30},
    {"prop_science_beaker", {0.25f, 0.25f, 0.25f}, 3},
    {"prop_science_cylinder", {0.25f, 0.45f, 0.25f}, 3},
    {"prop_science_flask", {0.25f, 0.3f, 0.25f}, 3},
    {"prop_tub_01", {0.25f, 0.35f, 0.25f}, 15},
    {"prop_tub_02", {0.25f, 0.25f, 0.25f}, 10},
    {"prop_filestack", {0.45f, 0.4f, 0.4f}, 10},
    // 50
    {"prop_toxic_barrel", {0.75f, 1, 0.65f}, 100},
    {"prop_flare", {0.3f, 0.25f, 0.25f}, 5},
    {"prop_small_flare", {0.3f, 0.3f, 0.4f}, 10},
    {"prop_big_flare", {0.3f, 0.3f, 0.4f}, 25},
    {"crate", {0.95f, 0.95f, 0.95f}, 40},
    {"collectable_chest", {1, 1, 1}, 400, 0.1f},
    {"component_cart_s", {0.25f, 0.3f, 0.25f}, 1},
    {"component_cart_v", {0.25f, 0.4f, 0.25f}, 2},
    {"component_cart_m", {0.25f, 0.65f, 0.25f}, 3},
    {"component_cart_l", {0.25f, 0.7f, 0.25f}, 5},
    // 60
    {"component_cart_l", {0.25f, 0.7f, 0.25f}, 7.5f},
    {"component_cart_l", {0.25f, 0.7f, 0.25f}, 40},
    {"component_cart_s_spent", {0.25f, 0.25f, 0.25f}, 0.2f},
    {"component_cart_v_spent", {0.25f, 0.35f, 0.25f}, 0.4f},
    {"component_cart_m_spent", {0.25f, 0.55f, 0.25f}, 0.6f},
    {"component_cart_l_spent", {0.25f, 0.45f, 0.25f}, 1},
    {"component_cart_l_spent", {0.25f, 0.45f, 0.25f}, 1.5f},
    {"component_cart_l_spent", {0.25f, 0.45f, 0.25f}, 4},
    {"dynamic_outfit_diving", {0.35f, 0.25f, 0.35f}, 75},
    {"dynamic_outfit_firefighter", {0.35f, 0.25f, 0.35f}, 75},
    // 70
    {"dynamic_outfit_scuba", {0.4f, 0.25f, 0.35f}, 75},
    {"dynamic_outfit_parachute", {0.45f, 0.25f, 0.55f}, 75},
    {"dynamic_outfit_arctic", {0.35f, 0.25f, 0.35f}, 75},
    {"equipment_binoculars", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_cable", {0.25f, 0.55f, 0.25f}, 50},
    {"equipment_compass", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_defibrillator", {0.25f, 0.35f, 0.25f}, 50},
    {"equipment_fire_extinguisher", {0.25f, 0.65f, 0.25f}, 75},
    {"equipment_first_aid", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_flare", {0.25f, 0.25f, 0.25f}, 25},
    // 80
    {"equipment_flaregun", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_flashlight", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_flaregun_ammo", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_hose", {0.25f, 0.55f, 0.25f}, 50},
    {"equipment_night_vision_binoculars", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_oxygen_mask", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_radio", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_radio_signal_locator", {0.35f, 0.6f, 0.25f}, 50},
    {"equipment_remote_control", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_rope", {0.25f, 0.55f, 0.25f}, 50},
    // 90
    {"equipment_strobe_light", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_strobe_light", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_transponder", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_underwater_welding_torch", {0.25f, 0.25f, 0.25f}, 50},
    {"equipment_welding_torch", {0.25f, 0.55f, 0.25f}, 50},
    {"component_steam_coal", {0.25f, 0.25f, 0.25f}, 25},
    {"dynamic_outfit_hazmat", {0.35f, 0.25f, 0.35f}, 75},
    {"equipment_geiger_counter", {0.25f, 0.25f, 0.25f}, 25},
    {"component_steam_coal", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_c4", {0.25f, 0.25f, 0.25f}, 25},
    // 100
    {"equipment_c4_detonator", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_speargun", {0.25f, 0.75f, 0.25f}, 50},
    {"equipment_speargun_unloaded", {0.25f, 0.6f, 0.25f}, 50},
    {"equipment_speargun_ammo", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_pistol", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_pistol_ammo", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_smg", {0.25f, 0.75f, 0.35f}, 25},
    {"equipment_smg_ammo", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_rifle", {0.25f, 1, 0.35f}, 25},
    {"equipment_rifle_ammo", {0.25f, 0.25f, 0.25f}, 25},
    // 110
    {"equipment_grenade", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_shell_xs", {0.25f, 0.25f, 0.25f}, 50},
    {"equipment_shell_xs", {0.25f, 0.25f, 0.25f}, 50},
    {"equipment_shell_xs", {0.25f, 0.25f, 0.25f}, 50},
    {"equipment_shell_xs", {0.25f, 0.25f, 0.25f}, 50},
    {"equipment_shell_xs", {0.25f, 0.25f, 0.25f}, 50},
    {"equipment_shell_s", {0.25f, 0.4f, 0.25f}, 100},
    {"equipment_shell_s", {0.25f, 0.4f, 0.25f}, 100},
    {"equipment_shell_s", {0.25f, 0.4f, 0.25f}, 100},
    {"equipment_shell_s", {0.25f, 0.4f, 0.25f}, 100},
    // 120
    {"equipment_shell_s", {0.25f, 0.4f, 0.25f}, 100},
    {"equipment_shell_v", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_v", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_v", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_v", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_v", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_m", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_m", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_m", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_m", {0.25f, 0.4f, 0.25f}, 150},
    // 130
    {"equipment_shell_m", {0.25f, 0.4f, 0.25f}, 150},
    {"equipment_shell_l", {0.25f, 0.75f, 0.25f}, 150},
    {"equipment_shell_l", {0.25f, 0.75f, 0.25f}, 150},
    {"equipment_shell_l", {0.25f, 0.75f, 0.25f}, 150},
    {"equipment_shell_l", {0.25f, 0.75f, 0.25f}, 150},
    {"equipment_shell_l", {0.25f, 0.75f, 0.25f}, 150},
    {"equipment_shell_xl", {0.25f, 1, 0.25f}, 250},
    {"equipment_shell_xl", {0.25f, 1, 0.25f}, 250},
    {"equipment_shell_xl", {0.25f, 1, 0.25f}, 250},
    {"equipment_shell_xl", {0.25f, 1, 0.25f}, 250},
    // 140
    {"equipment_shell_xl", {0.25f, 1, 0.25f}, 250},
    {"equipment_glowstick", {0.25f, 0.25f, 0.25f}, 25},
    {"equipment_whistle", {0.25f, 0.25f, 0.25f}, 25},
    {"component_cart_xs", {0.06f, 0.15f, 0.06f}, 1},
    {"component_cart_xs_spent", {0.06f, 0.12f, 0.06f}, 1},
    {"volcano_rock_a", {25, 25, 25}, 1000},
    {"equipment_glowstick", {0.3f, 0.25f, 0.25f}, 5, 0.55f},
    {"dynamic_outfit_bomb_disposal", {0.45f, 0.25f, 0.55f}, 75},
    {"dynamic_outfit_chest_rig", {0.45f, 0.25f, 0.55f}, 75},
    {"dynamic_outfit_black_hawk_vest", {0.45f, 0.25f, 0.55f}, 75},
    // 150
    {"dynamic_outfit_plate_vest", {0.45f, 0.25f, 0.55f}, 75},
    {"dynamic_outfit_armour_vest", {0.45f, 0.25f, 0.55f}, 75},
    {"equipment_iron_ore", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_aluminum_ore", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_gold_ore", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_gold_rich_dirt", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_uranium_ore", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_iron_ingot", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_steel_ingot", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_aluminium_ingot", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    // 160
    {"equipment_impure_gold_ingot", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_gold_ingot", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"equipment_uranium_ingot", {0.25f, 0.25f, 0.25f}, 25, 0.1f},
    {"oil_drill_rod", {0.25f, 0.25f, 10}, 100, 0},
};
static_assert(std::size(movable_types) == static_cast<size_t>(e_movable_type::drill_rod) + 1);

const movable_type_row& get_row(e_movable_type type)
{
    const auto number = static_cast<size_t>(type);
    return movable_types[number < std::size(movable_types) ? number : 0];
}

} // namespace

mm_string movable_type_mesh(e_movable_type type)
{
    const bool is_present = is_loot_type(type) && get_seasonal_flags() & seasonal_flag_christmas;
    return mm_string("meshes/") + (is_present ? "crate_xmas" : get_row(type).mesh) + ".mesh";
}

mm_vec3 movable_type_size(e_movable_type type)
{
    return get_row(type).size;
}

float movable_type_mass(e_movable_type type)
{
    return get_row(type).mass;
}

float movable_type_buoyancy(e_movable_type type)
{
    return get_row(type).buoyancy;
}

bool is_loot_type(e_movable_type type)
{
    return type == e_movable_type::loot_crate || type == e_movable_type::loot_chest;
}

bool is_item_type(e_movable_type type)
{
    return (type >= e_movable_type::diving_outfit && type <= e_movable_type::dog_whistle) ||
           (type >= e_movable_type::bomb_disposal_outfit && type <= e_movable_type::uranium_ingot);
}
