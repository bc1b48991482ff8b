#include "serialisation/characters/character_visual_data.h"

#include "foundation/io/archive.h"
#include "foundation/math/random.h"

const c_character_colour_palettes& get_character_colour_palettes()
{
    static const c_character_colour_palettes palettes = {
        .skin = {{0xF7, 0xBB, 0x94, 255},
                 {0xFF, 0xDB, 0xAC, 255},
                 {0xE0, 0xAC, 0x69, 255},
                 {0xC6, 0x86, 0x42, 255},
                 {0x8D, 0x55, 0x24, 255},
                 {0x55, 0x34, 0x1C, 255}},
        .hair = {{0x14, 0x12, 0x0F, 255},
                 {0x3C, 0x28, 0x19, 255},
                 {0x74, 0x35, 0x1A, 255},
                 {0x96, 0x6E, 0x3C, 255},
                 {0xD2, 0xAA, 0x64, 255},
                 {0xAA, 0xAA, 0xAA, 255}},
        .clothing = {{0xF0, 0xF0, 0xF0, 255},
                     {0xA0, 0xA0, 0xA0, 255},
                     {0x50, 0x50, 0x4E, 255},
                     {0x21, 0x21, 0x1F, 255},
                     {0x00, 0x00, 0x00, 255},
                     {0x96, 0x1E, 0x1E, 255},
                     {0xC8, 0x78, 0x28, 255},
                     {0x3C, 0x6E, 0x3C, 255},
                     {0x29, 0x5A, 0x96, 255},
                     {0x6B, 0x42, 0x22, 255}},
    };
    return palettes;
}

void c_character_visual_data::set_random_defaults()
{
    const auto pick = [](const mm_ring_queue<mm_color8>& colours)
    { return colours[static_cast<uint32_t>(mm_rand()) % colours.size()]; };
    const c_character_colour_palettes& palettes = get_character_colour_palettes();
    color_skin = pick(palettes.skin);
    color_mesh_hair = pick(palettes.hair);
    for (mm_color8* colour : {&shirt_colour, &trousers_colour, &shoes_colour, &color_mesh_hat, &color_glasses,
                              &color_mesh_mask, &color_mesh_clothing})
        *colour = pick(palettes.clothing);

    hair_mesh = e_hair_mesh(is_male ? 1 : 7);
    upper_mesh = e_face_upper_mesh(is_male ? 1 : 0);
    mid_mesh = {};
    lower_mesh = {};
    hat_mesh = {};
    hat_mesh_override = {};
    glasses_mesh = {};
    mask_mesh = {};
    clothing_mesh = {};
    special_outfit_mesh = {};
    chest_style = e_shirt_style::t_shirt;
    leg_style = e_trouser_style::trousers;
    feet_style = e_shoe_style::shoes;
    update_part_colours();
}

void c_character_visual_data::update_part_colours()
{
    for (mm_color8* part :
         {&color_chest, &color_shoulders, &color_arms, &color_belt, &color_legs_upper, &color_legs_lower, &color_feet})
        *part = color_skin;

    if (chest_style >= e_shirt_style::crop_top && chest_style <= e_shirt_style::long_sleeves)
    {
        color_chest = shirt_colour;
        if (chest_style >= e_shirt_style::tank_top)
            color_belt = shirt_colour;
        if (chest_style >= e_shirt_style::t_shirt)
            color_shoulders = shirt_colour;
        if (chest_style >= e_shirt_style::long_sleeves)
            color_arms = shirt_colour;
    }

    color_legs_upper = trousers_colour;
    if (leg_style == e_trouser_style::trousers || leg_style == e_trouser_style::high_waist)
        color_legs_lower = trousers_colour;
    if (leg_style == e_trouser_style::high_waist)
        color_belt = trousers_colour;

    if (feet_style == e_shoe_style::shoes || feet_style == e_shoe_style::boots)
        color_feet = shoes_colour;
    if (feet_style == e_shoe_style::boots)
        color_legs_lower = shoes_colour;
}

void c_character_visual_data::serialize(mm_archive& archive)
{
    archive.serialize("is_male", is_male);

    archive.serialize("color_skin", color_skin, white);
    archive.serialize("color_chest", color_chest, white);
    archive.serialize("color_shoulders", color_shoulders, white);
    archive.serialize("color_arms", color_arms, white);
    archive.serialize("color_belt", color_belt, white);
    archive.serialize("color_legs_upper", color_legs_upper, white);
    archive.serialize("color_legs_lower", color_legs_lower, white);
    archive.serialize("color_feet", color_feet, white);
    archive.serialize("color_mesh_hat", color_mesh_hat, white);
    archive.serialize("color_mesh_hair", color_mesh_hair, white);
    archive.serialize("color_glasses", color_glasses, white);
    archive.serialize("color_mesh_mask", color_mesh_mask, white);
    archive.serialize("color_mesh_clothing", color_mesh_clothing, white);

    archive.serialize("hair_mesh", hair_mesh);
    archive.serialize("upper_mesh", upper_mesh);
    archive.serialize("mid_mesh", mid_mesh);
    archive.serialize("lower_mesh", lower_mesh);
    archive.serialize("hat_mesh", hat_mesh);
    archive.serialize("glasses_mesh", glasses_mesh);
    archive.serialize("mask_mesh", mask_mesh);
    archive.serialize("clothing_mesh", clothing_mesh);
    archive.serialize("special_outfit_mesh", special_outfit_mesh);
    archive.serialize("chest_style", chest_style);
    archive.serialize("leg_style", leg_style);
    archive.serialize("feet_style", feet_style);

    archive.serialize("is_generated", is_generated);
    archive.serialize("hat_mesh_override", hat_mesh_override);

    if (static_cast<int32_t>(clothing_mesh) >= clothing_mesh_count)
        clothing_mesh = {};
    if (static_cast<int32_t>(hat_mesh) >= hat_mesh_count)
        hat_mesh = {};
}
