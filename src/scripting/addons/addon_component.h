// One thing of an addon's location, as its playlist file describes it.
#pragma once

#include "foundation/io/file_system.h"
#include "foundation/math/geometry.h"
#include "scripting/addons/addon_component_type.h"

class mm_archive;

struct c_addon_component
{
    void serialize(mm_archive& archive);

    e_addon_component_type component_type = e_addon_component_type::zone;
    mm_mat4 spawn_transform; // on its tile
    mm_aabb spawn_bounds;
    uint32_t id = 0;                // within the addon
    uint32_t vehicle_parent_id = 0; // of the component that it rides on; 0 none
    mm_mat4 vehicle_parent_transform;
    mm_string tags; // with commas between them
    mm_string display_name;
    bool is_sea_floor_object = false; // its height counts from there
    bool show_zone_on_map = false;
    mm_ring_queue<uint32_t> graph_links; // ids of other nodes
    int32_t zone_type = addon_zone_box;
    float zone_radius = 2.5f; // also the size of a fire
    int32_t dynamic_object_type = 2;
    int32_t character_outfit_category = 11; // e_character_type: civilian
    int32_t character_type = addon_character_survivor;
    int32_t character_special_outfit = 0; // c_item_data::e_item
    int32_t loot_type = 0;                // e_loot_type
    int32_t animal_type = 0;              // e_addon_animal_type
    int32_t creature_type = 0;            // e_creature_type
    mm_vec3 spawn_local_offset;           // in the frame of spawn_transform
    mm_string vehicle_file_name;
    mm_file_root vehicle_file_store = mm_file_root::rom;
    bool vehicle_is_static = false;
    bool vehicle_is_no_sleep = false;
    bool vehicle_is_editable = false;
    bool vehicle_is_invulnerable = false;
    bool vehicle_is_show_on_map = false;
    bool vehicle_is_transponder_active = false;
    bool is_fire_lit = true;
    bool is_explosion = false;
    float explosion_magnitude = 1;
    float flare_hue = 0; // 0 to 1
    bool is_flare_lit = true;
    mm_string vehicle_button_name;
    uint32_t ice_type = 0;
    float ice_scale = 1;
};
