// The rows that the editor's property panel shows for each class of tile object.
#include "foundation/math/values.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/objects/property_helpers.h"
#include "scene/objects/scenery_objects.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "world_objects/pseudo_objects/loot_type.h"

void c_scene_object_edit_grid::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    const auto make_custom = [this]
    {
        grid_size = custom;
        set_size(size);
    };
    add_field_row(panel, "size", size, make_custom);
    add_mode_row(panel, "size", grid_size,
                 {{small_boat, "small boat"},
                  {large_boat, "large boat"},
                  {small_hangar, "small hangar"},
                  {large_hangar, "large hangar"},
                  {bed, "bed"},
                  {player_base, "player base"},
                  {train, "train"},
                  {custom, "custom"}},
                 [this] { update_bounds(); });
    add_field_row(panel, "is static", is_static);
    add_field_row(panel, "default vehicle", default_vehicle);
    add_field_row(panel, "is invisible vehicle", is_invisible_vehicle);
}

void c_scene_object_interactable::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "size", size, [this] { set_size(size); });
    add_id_row(panel, "target logic id", target_object_id);
    add_field_row(panel, "interaction label", label);
    add_mode_row(panel, "type", interact_type,
                 {{mechanical, "mechanical"},
                  {sleep, "*DEPRECATED* sleep"},
                  {workbench, "workbench"},
                  {purchase, "purchase"},
                  {wardrobe, "wardrobe"}});
    add_mode_row(panel, "use case", use_case,
                 {{always, "always"},
                  {target_active, "target active"},
                  {target_inactive, "target inactive"},
                  {development_only, "development only"}});
    add_field_row(panel, "ignore purchased", is_ignore_purchased);
}

void c_scene_object_tile_zone::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    const auto update = [this] { update_zone(); };
    add_field_row(panel, "size", size, update);
    add_field_row(panel, "outer_scale", outer_scale, update);
    add_field_row(panel, "outer_offset", outer_offset, update);
    add_field_row(panel, "audio_reverb_gain", audio_reverb_gain);
    add_field_row(panel, "audio_reverb_amount", audio_reverb_amount);
    add_mode_row(panel, "type", zone_type,
                 {{audio_indoor, "audio indoor"},
                  {deliver_mission, "deliver mission"},
                  {vehicle_mission, "vehicle mission"},
                  {character_mission, "character mission"},
                  {heater, "heater"}});
}

void c_scene_object_light::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "color", color);
}

void c_scene_object_light_omni::add_properties(c_properties_panel& panel)
{
    c_scene_object_light::add_properties(panel);
    add_field_row(panel, "radius", radius);
    add_field_row(panel, "Render halo", is_render_halo);
}

void c_scene_object_light_spot::add_properties(c_properties_panel& panel)
{
    c_scene_object_light::add_properties(panel);
    add_field_row(panel, "radius", range, [this] { update_cone(); });

    panel.add_f32_element("fov", &fov,
                          [this](float degrees)
                          {
                              fov = clamped(degrees * (pi / 180), 0.1f, pi / 2);
                              update_cone();
                          });
    panel.add_file_element("IES Map", &texture,
                           [this](const mm_string& path)
                           {
                               texture = path;
                               load_texture();
                           });
}

void c_scene_object_light_tube::add_properties(c_properties_panel& panel)
{
    c_scene_object_light::add_properties(panel);
    add_field_row(panel, "length", length);
    add_field_row(panel, "radius", radius);
}

void c_scene_object_screen::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_mode_row(panel, "Type", type, {{type_map, "Map"}});
    add_field_row(panel, "Width", width);
    add_field_row(panel, "Height", height);
    add_field_row(panel, "X resolution", resolution_x);
    add_field_row(panel, "Y resolution", resolution_y);
    add_field_row(panel, "Background color", background_color);
}

void c_scene_object_logic_two_pos::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_id_row(panel, "target id a", target_a);
    add_id_row(panel, "target id b", target_b);
    add_id_row(panel, "target movable", target_movable);
    add_field_row(panel, "anim duration", anim_duration);
    add_field_row(panel, "anim delay forward", anim_delay);
    add_field_row(panel, "anim delay backward", anim_delay_back);
    add_mode_row(panel, "behavior", behavior, {{play_once, "play once"}, {play_oscillate, "play oscillate"}});
    add_field_row(panel, "On by default", is_oscillating);
    add_id_row(panel, "trigger target when active", target_triggered);
}

void c_scene_object_logic_light::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_id_row(panel, "target id a", target);
    add_field_row(panel, "On by default", is_switched_on);
    add_field_row(panel, "flicker on duration", flicker_duration);
    add_field_row(panel, "flashing", is_flashing);
    add_field_row(panel, "flash on duration", flash_on_duration);
    add_field_row(panel, "flash off duration", flash_off_duration);
}

void c_scene_object_logic_rotation::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_id_row(panel, "target id", target);
    add_field_row(panel, "rotation change per frame", delta_rotation);
    add_field_row(panel, "On by default", is_switched_on);
    add_field_row(panel, "Use wind speed", is_use_wind_speed);
}

void c_scene_object_logic_multi_switch::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "trigger on delay", trigger_on_delay);
    add_field_row(panel, "cooldown time", cooldown_time);
    for (int32_t i = 0; i < static_cast<int32_t>(target_count); ++i)
        add_id_row(panel, mm_string::from_int(i + 1, "target id %d"), target_ids[i]);
}

void c_scene_object_logic_audio::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_file_row(panel, "start file", start_filename);
    add_file_row(panel, "loop file", loop_filename);
    add_file_row(panel, "end file", end_filename);
    add_field_row(panel, "range inner", range_inner);
    add_field_row(panel, "range outer", range_outer);
    add_field_row(panel, "audio gain", audio_gain);
    add_field_row(panel, "underwater affected", audio_underwater_affected);
    add_field_row(panel, "play duration", play_duration);
}

void c_scene_object_tile_marker::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    // clang-format off
    add_mode_row(panel, "type", marker_type, {
        {fast_travel, "fast travel"}, {vista_from, "vista from"}, {vista_to, "vista to"}, {position, "position"},
        {loot, "Loot"}, {npc, "NPC"}, {vehicle_spawn, "vehicle spawn"}, {map_label, "map label"},
        {fuel_purchase, "fuel purchase"}});
    add_mode_row(panel, "Icon", icon, {
        {0, "None"}, {1, "Cross"}, {2, "Wreckage"}, {3, "Terminal"}, {4, "Military"}, {5, "Heritage"}, {6, "Oil Rig"},
        {7, "Industrial"}, {8, "Hospital"}, {9, "Science"}, {10, "Airport"}, {11, "Coastguard"}, {12, "Lighthouse"}});
    // clang-format on
    add_field_row(panel, "is in ocean", is_in_ocean);
    add_field_row(panel, "string data", string_data);
    add_mode_row(panel, "loot type", loot_type,
                 {{loot_floating_crate, "crate floating"}, {loot_sinking_chest, "chest sinking"}});
    add_mode_row(panel, "Fluid Type", fluid_type,
                 {{fluid_diesel, "Diesel"}, {fluid_jet_fuel, "Jet Fuel"}, {fluid_oil, "Crude Oil"}});
    add_field_row(panel, "is fluid trade sell", fluid_is_sell);
}

void c_scene_object_ladder::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "height", height, [this] { set_height(height); });
}

void c_scene_object_perch::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_mode_row(panel, "type", type, {{0, "bird"}});
}

void c_scene_object_dynamic_marker::add_properties(c_properties_panel& panel)
{
    add_id_row(panel, "name", id);
    add_placement_rows(panel);
    // clang-format off
    add_mode_row(panel, "Type", item_type, {
        {4, "Ball"}, {5, "TV"}, {9, "Chair"}, {10, "Food Trolley"}, {11, "Med Trolley"}, {32, "Tool Trolley"},
        {13, "Office Chair"}, {14, "Book"}, {23, "Book 2"}, {15, "Bottle"}, {16, "Frying Pan"}, {17, "Mug"},
        {18, "Saucepan"}, {19, "Office Stool"}, {20, "Telescope"}, {21, "Log"}, {22, "Bin"}, {25, "Blue Barrel"},
        {26, "Buoyancy Ring"}, {27, "Container"}, {28, "Gas Canister"}, {29, "Pallet"}, {30, "Storage Bin"},
        {31, "Extinguisher"}, {33, "Cafetiere"}, {34, "Tools Drawer"}, {35, "Glass"}, {36, "Microwave"}, {37, "Plate"},
        {38, "Closed Box"}, {39, "Open Box"}, {40, "Desk Lamp"}, {41, "Eraser Board"}, {42, "Folder"}, {43, "Funnel"},
        {44, "Lamp"}, {45, "Microscope"}, {46, "Notebook"}, {47, "Marker Pen"}, {48, "Pencil"}, {49, "Scales"},
        {50, "Science Beaker"}, {51, "Science Cylinder"}, {52, "Science Flask"}, {53, "Tub 1"}, {54, "Tub 2"},
        {55, "File stack"}, {56, "Toxic Barrel"}, {57, "Flare"}, {69, "Coal"}, {71, "Glowstick"}});
    // clang-format on
}

void c_scene_object_fire::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "magnitude", magnitude);
    add_field_row(panel, "size", size);
}

void c_scene_object_volcano_marker::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "radius", radius);
    add_field_row(panel, "height", height);
    add_id_row(panel, "heightmap filename", heightmap_filename);
    add_field_row(panel, "heightmap_size", heightmap_size);
    add_field_row(panel, "eruption_radius", eruption_radius);
    add_field_row(panel, "particle_effect", particle_effect);
    add_field_row(panel, "particle_offset", particle_offset);
    add_field_row(panel, "particle_radius", particle_radius);
}

void c_scene_object_mineral_rock::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_mode_row(panel, "Type", ore_type, {{0, "coal"}, {1, "iron"}, {2, "aluminium"}, {4, "gold"}, {5, "uranium"}});
}

void c_scene_object::add_placement_rows(c_properties_panel& panel)
{
    add_field_row(panel, "position", transform.columns[3].xyz);
    panel.add_rotation_f64_element("rotation", &transform,
                                   [this](const mm_mat3& rotation) { mat4d_set_rotation(transform, rotation); });
}

void c_scene_object::add_properties(c_properties_panel& panel)
{
    add_id_row(panel, "name", id);
    add_id_row(panel, "parent id", parent_id);
    add_placement_rows(panel);
    add_id_row(panel, "purchase interactable id", purchase_interactable_id);
    panel.add_flag_element("halloween only", &seasonal_flags, 0, [](uint32_t, bool) {});
    panel.add_flag_element("christmas only", &seasonal_flags, 1, [](uint32_t, bool) {});
}

void c_scene_object_static_mesh::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "Is Volcanic Additive", is_volcanic_additive);
    add_field_row(panel, "Additive Factor", additive_factor);
}

void c_scene_object_static_body::add_material_row(c_properties_panel& panel)
{
    add_mode_row(panel, "Physics Material", physics_material_type,
                 {{material_default, "default"}, {material_lava, "lava"}});
}

void c_scene_object_physics_static::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_field_row(panel, "Is Kinematic", is_kinematic);
    add_material_row(panel);
}

void c_scene_object_physics_mesh_static::add_properties(c_properties_panel& panel)
{
    c_scene_object::add_properties(panel);
    add_material_row(panel);
    add_field_row(panel, "Is Volcanic", is_volcanic);
}

void c_scene_object_physics_dynamic::add_properties(c_properties_panel& panel)
{
    add_id_row(panel, "name", id);
    add_placement_rows(panel);
    add_field_row(panel, "size", size);
    add_field_row(panel, "Mass", mass);
}
