#include "vehicle/framework/definition/definition_meshes.h"

#include <cstring>

#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/definition_store.h"

namespace
{
constexpr const char* microprocessor_mesh_names[] = {"corner", "edge", "top_edge", "top_corner", "top"};
constexpr const char* instrument_display_mesh_names[] = {"panel",
                                                         "dial",
                                                         "dial_dynamic",
                                                         "dial_backlight",
                                                         "indicator",
                                                         "indicator_dynamic",
                                                         "gauge",
                                                         "gauge_dynamic",
                                                         "gauge_backlight",
                                                         "button",
                                                         "button_dynamic",
                                                         "seven_segment",
                                                         "seven_segment_seg_1",
                                                         "seven_segment_seg_2",
                                                         "seven_segment_seg_3",
                                                         "seven_segment_seg_4",
                                                         "seven_segment_seg_5",
                                                         "seven_segment_seg_6",
                                                         "seven_segment_seg_7",
                                                         "arrow_up",
                                                         "arrow_up_dynamic",
                                                         "flip_button",
                                                         "flip_button_dynamic",
                                                         "radial",
                                                         "radial_dynamic",
                                                         "bar",
                                                         "bar_dynamic"};
constexpr const char* weapon_mesh_names[] = {"component_shell_l_override", "component_shell_xl_override",
                                             "component_shell_xxl_override", "component_cart_l_spent",
                                             "fx_muzzle_flash"};
constexpr const char* wheel_lod_mesh_names[] = {"_l", "_m", "_h"};
constexpr const char* track_mesh_names[] = {"", "_medium", "_large", "_small"}; // indexed by wheel_type - 1

constexpr struct
{
    uint32_t item;
    const char* name;
} item_mesh_names[] = {{1, "outfit_diving"},
                       {2, "outfit_firefighter"},
                       {3, "outfit_scuba"},
                       {4, "outfit_parachute"},
                       {5, "outfit_arctic"},
                       {6, "equipment_binoculars"},
                       {7, "equipment_cable"},
                       {8, "equipment_compass"},
                       {9, "equipment_defibrillator"},
                       {10, "equipment_fire_extinguisher"},
                       {11, "equipment_first_aid"},
                       {12, "equipment_flare"},
                       {13, "equipment_flaregun"},
                       {14, "equipment_flaregun_ammo"},
                       {15, "equipment_flashlight"},
                       {16, "equipment_hose"},
                       {17, "equipment_night_vision_binoculars"},
                       {18, "equipment_oxygen_mask"},
                       {19, "equipment_radio"},
                       {20, "equipment_radio_signal_locator"},
                       {21, "equipment_remote_control"},
                       {22, "equipment_rope"},
                       {23, "equipment_strobe"},
                       {24, "equipment_strobe"},
                       {25, "equipment_transponder"},
                       {26, "equipment_underwater_welding_torch"},
                       {27, "equipment_welding_torch"},
                       {28, "equipment_coal"},
                       {29, "outfit_hazmat"},
                       {30, "equipment_geiger_counter"},
                       {31, "equipment_c4"},
                       {32, "equipment_c4_detonator"},
                       {33, "equipment_speargun"},
                       {34, "equipment_speargun_ammo"},
                       {35, "equipment_pistol"},
                       {36, "equipment_pistol_ammo"},
                       {37, "equipment_smg"},
                       {38, "equipment_smg_ammo"},
                       {39, "equipment_rifle"},
                       {40, "equipment_rifle_ammo"},
                       {41, "equipment_grenade"},
                       {72, "equipment_glowstick"},
                       {73, "equipment_whistle"},
                       {74, "outfit_bomb_disposal"},
                       {75, "outfit_chest_rig"},
                       {76, "outfit_black_hawk_vest"},
                       {77, "outfit_plate_vest"},
                       {78, "outfit_armour_vest"}};

// Ammunition, five kinds of each caliber, is items 42 to 71.
constexpr const char* shell_mesh_names[] = {"equipment_shell_xs", "equipment_shell_s", "equipment_shell_v",
                                            "equipment_shell_m",  "equipment_shell_l", "equipment_shell_xl"};

struct mesh_loader
{
    void load_standard_meshes()
    {
        const char* const wanted = get_component_meshes(static_cast<e_component_type>(definition.type));
        const auto load_named = [&](char letter, std::string_view path, const c_component_mesh*& mesh)
        {
            if (!path.empty() && std::strchr(wanted, letter))
                mesh = store.get_mesh(files, path);
        };
        const c_component_settings& settings = *definition.settings;
        load_named('D', settings.mesh_data_name, definition.mesh_data);
        load_named('0', settings.mesh_0_name, definition.mesh_0);
        load_named('1', settings.mesh_1_name, definition.mesh_1);
        load_named('2', settings.mesh_2_name, definition.mesh_2);
        load_named('E', settings.mesh_editor_only_name, definition.mesh_editor_only);
    }

    void load_microprocessor_meshes()
    {
        constexpr uint32_t whole_side = 1; // a surface shape
        c_component_family_meshes& family = add_family();
        load_all("meshes/component_microprocessor_", microprocessor_mesh_names, family.microprocessor_meshes);
        family.microprocessor_face_mesh.build_surface_mesh(whole_side, 0, {}, false);
        family.microprocessor_face_mesh_outlined.build_surface_mesh_outlined(whole_side, 0, {}, false);
    }

    void load_instrument_display_meshes()
    {
        load_all("meshes/component_instrument_display_", instrument_display_mesh_names,
                 add_family().instrument_display_meshes);
    }

    void load_weapon_meshes() { load_all("meshes/", weapon_mesh_names, add_family().weapon_meshes); }

    void load_inventory_meshes()
    {
        constexpr const char* stem = "meshes/component_inventory_";
        c_component_family_meshes& family = add_family();
        for (const auto& [item, name] : item_mesh_names)
            family.item_meshes[item] = load(stem, name);
        for (uint32_t caliber = 0; caliber < std::size(shell_mesh_names); ++caliber)
            for (uint32_t kind = 0; kind < 5; ++kind)
                family.item_meshes[42 + 5 * caliber + kind] = load(stem, shell_mesh_names[caliber]);
        family.speargun_unloaded_mesh = load(stem, "equipment_speargun_unloaded");
    }

    void load_wheel_meshes()
    {
        const std::string_view stem = definition.settings->mesh_0_name;
        c_component_family_meshes& family = add_family();
        if (!(definition.flags & component_flag_no_suspension))
        {
            family.wheel_wishbone_mesh = load(stem, "_wishbone");
            family.wheel_plate_mesh = load(stem, "_plate");
            family.wheel_sus_base_mesh = load(stem, "_sus_base");
            family.wheel_sus_spring_mesh = load(stem, "_sus_spring");
        }
        if (definition.settings->wheel_type - 1 >= std::size(track_mesh_names))
            return load_all(stem, wheel_lod_mesh_names, family.wheel_lod_meshes);
        family.wheel_track_mesh =
            load("meshes/component_tank_track", track_mesh_names[definition.settings->wheel_type - 1]);
        family.wheel_lod_meshes[0] = store.get_mesh(files, stem);
    }

    c_component_family_meshes& add_family()
    {
        c_component_family_meshes& family = store.add<c_component_family_meshes>(1).front();
        definition.family_meshes = &family;
        return family;
    }

    const c_component_mesh* load(std::string_view stem, const char* name)
    {
        return store.get_mesh(files, mm_string(stem) + name + ".mesh");
    }

    template <size_t count>
    void load_all(std::string_view stem, const char* const (&names)[count], const c_component_mesh* (&meshes)[count])
    {
        for (size_t i = 0; i < count; ++i)
            meshes[i] = load(stem, names[i]);
    }

    mm_file_system& files;
    c_vehicle_component_definition& definition;
    c_definition_store& store;
};
} // namespace

void load_definition_meshes(mm_file_system& files, c_vehicle_component_definition& definition,
                            c_definition_store& store)
{
    mesh_loader loader = {files, definition, store};
    loader.load_standard_meshes();
    switch (static_cast<e_component_type>(definition.type))
    {
    case e_component_type::c_scene_vehicle_component_microprocessor:
        return loader.load_microprocessor_meshes();
    case e_component_type::c_scene_vehicle_component_composite:
        return loader.load_instrument_display_meshes();
    case e_component_type::c_scene_vehicle_component_weapon:
        return loader.load_weapon_meshes();
    case e_component_type::c_scene_vehicle_component_inventory:
        return loader.load_inventory_meshes();
    case e_component_type::c_scene_vehicle_component_wheel_advanced:
        return loader.load_wheel_meshes();
    default:
        break;
    }
}
