// The rows that the editor's property panel shows for a movable.
#include "scene/objects/property_helpers.h"
#include "world_objects/movables/scene_object_movable.h"

void c_scene_object_movable::add_properties(c_properties_panel& panel)
{
    add_id_row(panel, "name", id);
    add_placement_rows(panel);
    c_properties_element_mode& row = panel.add_mode_element(
        "Type", [this] { return static_cast<int32_t>(type); },
        [this](int32_t new_type, mm_file_system& files, c_resource_manager_deferred& resources) {
            set_type_and_reload(e_movable_type(new_type), {files, resources});
        });
    // clang-format off
    constexpr std::pair<int32_t, const char*> offered_types[] = {
        {0, "Crate"}, {1, "Collectable"}, {2, "Ball"}, {3, "TV"}, {4, "Chair"}, {5, "Food Trolley"},
        {6, "Med Trolley"}, {26, "Tool Trolley"}, {7, "Office Chair"}, {8, "Book"}, {17, "Book 2"}, {9, "Bottle"},
        {10, "Frying Pan"}, {11, "Mug"}, {12, "Saucepan"}, {13, "Office Stool"}, {14, "Telescope"}, {15, "Log"},
        {16, "Bin"}, {18, "Loot (crate floating)"}, {55, "Loot (chest sinking)"}, {19, "Blue Barrel"},
        {20, "Buoyancy Ring"}, {21, "Container"}, {22, "Gas Canister"}, {23, "Pallet"}, {24, "Storage Bin"},
        {25, "Extinguisher"}, {27, "Cafetiere"}, {28, "Tools Drawer"}, {29, "Glass"}, {30, "Microwave"},
        {31, "Plate"}, {32, "Closed Box"}, {33, "Open Box"}, {34, "Desk Lamp"}, {35, "Eraser Board"}, {36, "Folder"},
        {37, "Funnel"}, {38, "Lamp"}, {39, "Microscope"}, {40, "Notebook"}, {41, "Marker Pen"}, {42, "Pencil"},
        {43, "Scales"}, {44, "Science Beaker"}, {45, "Science Cylinder"}, {46, "Science Flask"}, {47, "Tub 1"},
        {48, "Tub 2"}, {49, "Filestack"}, {50, "Toxic Barrel"}, {143, "Machine gun cartridge"},
        {56, "Light auto cartridge"}, {57, "Rotary cartridge"}, {58, "Heavy cartridge"}, {59, "Battle cartridge"},
        {60, "Artillery cartridge"}, {61, "Bertha cartridge"}, {144, "Machine gun cartridge casing"},
        {62, "Light auto cartridge casing"}, {63, "Rotary auto cartridge casing"},
        {64, "Heavy auto cartridge casing"}, {65, "Battle cartridge casing"}, {66, "Artillery cartridge casing"},
        {67, "Bertha cartridge casing"}, {68, "Diving Equipment"}, {69, "Firefighting Outfit"}, {70, "Scuba Gear"},
        {71, "Parachute"}, {72, "Thermal Clothing"}, {73, "Binoculars"}, {74, "Cable"}, {75, "Compass"},
        {76, "Defibrillator"}, {77, "Fire Extinguisher"}, {78, "First Aid Kit"}, {79, "Flare"}, {80, "Flaregun"},
        {81, "Flashlight"}, {82, "Flaregun Ammo"}, {83, "Hose"}, {84, "Night Vision Binoculars"}, {85, "Oxygen Mask"},
        {86, "Radio"}, {87, "Radio Signal Locator"}, {88, "Remote Control Unit"}, {89, "Rope"}, {90, "Strobe Light"},
        {91, "Strobe Light (Infrared)"}, {92, "Transponder"}, {93, "Welding Torch"}, {94, "Underwater Welding Torch"},
        {95, "Coal"}, {96, "Hazmat Outfit"}, {97, "Radiation Detector"}, {141, "Glowstick"}, {142, "Dog Whistle"},
        {99, "C4"}, {100, "C4 Detonator"}, {101, "Speargun"}, {102, "Speargun (Unloaded)"}, {103, "Speargun Ammo"},
        {104, "Pistol"}, {105, "Pistol Ammo"}, {106, "SMG"}, {107, "SMG Ammo"}, {108, "Rifle"}, {109, "Rifle Ammo"},
        {110, "Grenade"}, {111, "Machine Gun Ammo Box K"}, {112, "Machine Gun Ammo Box HE"},
        {113, "Machine Gun Ammo Box HE-FRAG"}, {114, "Machine Gun Ammo Box AP"}, {115, "Machine Gun Ammo Box I"},
        {116, "Light Auto Ammo Box K"}, {117, "Light Auto Ammo Box HE"}, {118, "Light Auto Ammo Box HE-FRAG"},
        {119, "Light Auto Ammo Box AP"}, {120, "Light Auto Ammo Box I"}, {121, "Rotary Auto Ammo Box K"},
        {122, "Rotary Auto Ammo Box HE"}, {123, "Rotary Auto Ammo Box HE-FRAG"}, {124, "Rotary Auto Ammo Box AP"},
        {125, "Rotary Auto Ammo Box I"}, {126, "Heavy Auto Ammo Box K"}, {127, "Heavy Auto Ammo Box HE"},
        {128, "Heavy Auto Ammo Box HE-FRAG"}, {129, "Heavy Auto Ammo Box AP"}, {130, "Heavy Auto Ammo Box I"},
        {131, "Battle Shell K"}, {132, "Battle Shell HE"}, {133, "Battle Shell HE-FRAG"}, {134, "Battle Shell AP"},
        {135, "Battle Shell I"}, {136, "Artillery Shell K"}, {137, "Artillery Shell HE"},
        {138, "Artillery Shell HE-FRAG"}, {139, "Artillery Shell AP"}, {140, "Artillery Shell I"},
        {147, "bomb disposal"}, {148, "chest rig"}, {149, "black hawk vest"}, {150, "plate vest"},
        {151, "armor vest"}, {163, "drill rod"}};
    // clang-format on
    for (const auto& [value, label] : offered_types)
        row.add_mode(value, label);
}
