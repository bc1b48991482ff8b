#include "serialisation/characters/character_visual_data.h"

#include <algorithm>

#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "serialisation/game_settings.h"

const c_character_color_palettes& get_character_color_palettes()
{
    static const c_character_color_palettes palettes = {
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

namespace
{

// The mesh numbers of a season. Odd ones are for men, even ones for women.
struct c_seasonal_meshes
{
    bool contains(auto mesh) const { return static_cast<int32_t>(mesh) >= first && static_cast<int32_t>(mesh) <= last; }
    int32_t pick(uint32_t seed, bool is_male) const
    {
        return first + 2 * static_cast<int32_t>(seed % static_cast<uint32_t>((last - first + 1) / 2)) +
               (is_male ? 0 : 1);
    }

    int32_t first;
    int32_t last;
};

constexpr c_seasonal_meshes halloween_hats = {27, 30}, halloween_clothing = {17, 20};
constexpr c_seasonal_meshes christmas_hats = {31, 48}, christmas_clothing = {21, 34};

} // namespace

void c_character_visual_data::set_random_defaults()
{
    auto random_state = static_cast<uint32_t>(mm_rand());
    generate_outfit(e_character_type::none, random_state);
    special_outfit_mesh = {};
    chest_style = e_shirt_style::t_shirt;
    leg_style = e_trouser_style::trousers;
    generate_colors(e_character_type::none, random_state);
}

void c_character_visual_data::generate_outfit(e_character_type type, uint32_t& random_state)
{
    struct outfit
    {
        e_character_type type;
        int32_t shirt[2]; // male, female
        int32_t trousers;
        int32_t shoes;
        int32_t clothing[2];
        int32_t hat[2];
    };
    static constexpr outfit outfits[] = {
        {e_character_type::worker, {3, 3}, 1, 2, {39, 48}, {6, 19}},
        {e_character_type::fishing, {3, 3}, 1, 2, {137, 122}, {5, 18}},
        {e_character_type::waiter, {4, 4}, 1, 1, {35, 37}, {}},
        {e_character_type::swimsuit, {0, 1}, 0, 0, {}, {}},
        {e_character_type::military, {4, 4}, 1, 2, {46, 55}, {64, 81}},
        {e_character_type::office, {4, 4}, 1, 1, {36, 38}, {}},
        {e_character_type::police, {4, 4}, 1, 1, {7, 15}, {8, 21}},
        {e_character_type::scientist, {3, 3}, 1, 1, {3, 11}, {}},
        {e_character_type::medical, {3, 3}, 1, 1, {1, 9}, {}},
        {e_character_type::wetsuit, {4, 4}, 1, 0, {}, {}},
    };

    const int32_t casual_shirt = 2 + random_lcg_next(random_state) % 3;
    outfit chosen = {type, {casual_shirt, casual_shirt}, random_lcg_next(random_state) % 3, 1, {}, {}};
    for (const outfit& uniform : outfits)
    {
        if (uniform.type == type)
            chosen = uniform;
    }

    const int sex = is_male ? 0 : 1;
    hair_mesh = e_hair_mesh(is_male ? 1 : 7);
    upper_mesh = e_face_upper_mesh(is_male ? 1 : 0);
    mid_mesh = {};
    lower_mesh = {};
    hat_mesh = e_hat_mesh(chosen.hat[sex]);
    hat_mesh_override = {};
    glasses_mesh = {};
    mask_mesh = {};
    clothing_mesh = e_clothing_mesh(chosen.clothing[sex]);
    chest_style = e_shirt_style(chosen.shirt[sex]);
    leg_style = e_trouser_style(chosen.trousers);
    feet_style = e_shoe_style(chosen.shoes);
}

void c_character_visual_data::generate_colors(e_character_type type, uint32_t& random_state)
{
    const auto pick = [&](const mm_ring_queue<mm_color8>& colors)
    { return colors[static_cast<uint32_t>(random_lcg_next(random_state)) % colors.size()]; };
    const c_character_color_palettes& palettes = get_character_color_palettes();
    color_skin = pick(palettes.skin);
    color_mesh_hair = pick(palettes.hair);
    for (mm_color8* color : {&shirt_color, &trousers_color, &shoes_color, &color_mesh_hat, &color_glasses,
                             &color_mesh_mask, &color_mesh_clothing})
        *color = pick(palettes.clothing);
    update_part_colors();
    set_uniform_colors(type);
}

void c_character_visual_data::set_uniform_colors(e_character_type type)
{
    struct uniform
    {
        e_character_type type;
        mm_color8 shirt, trousers, shoes, hat, clothing;
    };
    static constexpr mm_color8 black = {0, 0, 0, 255}, light = {0xF0, 0xF0, 0xF0, 255}, dark = {0x21, 0x21, 0x1F, 255};
    static constexpr mm_color8 orange = {0xF0, 0x6E, 0x14, 255}, yellow = {0xF0, 0xC8, 0x1E, 255};
    static constexpr mm_color8 olive = {0x55, 0x5F, 0x37, 255}, dark_olive = {0x41, 0x49, 0x2C, 255};
    static constexpr mm_color8 blue = {0x1E, 0x37, 0x78, 255}, dark_blue = {0x19, 0x23, 0x41, 255};
    static constexpr mm_color8 red = {0xC8, 0x1E, 0x1E, 255};
    static constexpr uniform uniforms[] = {
        {e_character_type::worker, dark_blue, dark_blue, dark, yellow, orange},
        {e_character_type::waiter, light, dark, dark, dark, dark},
        {e_character_type::military, olive, dark_olive, dark, olive, olive},
        {e_character_type::police, blue, dark_blue, dark, dark_blue, blue},
        {e_character_type::scientist, light, dark, dark, light, light},
        {e_character_type::medical, light, light, light, light, red},
        {e_character_type::wetsuit, black, black, black, black, black},
    };
    const auto worn = std::ranges::find(uniforms, type, &uniform::type);
    if (worn == std::end(uniforms))
        return;
    shirt_color = worn->shirt;
    trousers_color = worn->trousers;
    shoes_color = worn->shoes;
    color_mesh_hat = worn->hat;
    color_mesh_clothing = worn->clothing;
    update_part_colors();
}

void c_character_visual_data::apply_halloween_costume(uint32_t seed)
{
    hat_mesh = e_hat_mesh(halloween_hats.pick(seed, is_male));
    clothing_mesh = e_clothing_mesh(halloween_clothing.pick(seed, is_male));
}

void c_character_visual_data::apply_christmas_costume(uint32_t seed)
{
    hat_mesh = e_hat_mesh(christmas_hats.pick(seed, is_male));
    clothing_mesh = e_clothing_mesh(christmas_clothing.pick(seed, is_male));
}

void c_character_visual_data::remove_unavailable_seasonal_items(uint32_t seasonal_flags)
{
    const bool is_halloween = (seasonal_flags & seasonal_flag_halloween) != 0;
    const bool is_christmas = (seasonal_flags & seasonal_flag_christmas) != 0;
    if ((!is_halloween && halloween_hats.contains(hat_mesh)) || (!is_christmas && christmas_hats.contains(hat_mesh)))
        hat_mesh = {};
    if ((!is_halloween && halloween_clothing.contains(clothing_mesh)) ||
        (!is_christmas && christmas_clothing.contains(clothing_mesh)))
        clothing_mesh = {};
}

void c_character_visual_data::update_part_colors()
{
    for (mm_color8* part :
         {&color_chest, &color_shoulders, &color_arms, &color_belt, &color_legs_upper, &color_legs_lower, &color_feet})
        *part = color_skin;

    if (chest_style >= e_shirt_style::crop_top && chest_style <= e_shirt_style::long_sleeves)
    {
        color_chest = shirt_color;
        if (chest_style >= e_shirt_style::tank_top)
            color_belt = shirt_color;
        if (chest_style >= e_shirt_style::t_shirt)
            color_shoulders = shirt_color;
        if (chest_style >= e_shirt_style::long_sleeves)
            color_arms = shirt_color;
    }

    color_legs_upper = trousers_color;
    if (leg_style == e_trouser_style::trousers || leg_style == e_trouser_style::high_waist)
        color_legs_lower = trousers_color;
    if (leg_style == e_trouser_style::high_waist)
        color_belt = trousers_color;

    if (feet_style == e_shoe_style::shoes || feet_style == e_shoe_style::boots)
        color_feet = shoes_color;
    if (feet_style == e_shoe_style::boots)
        color_legs_lower = shoes_color;
}

void c_character_visual_data::update_clothing_colors()
{
    if (chest_style >= e_shirt_style::crop_top && chest_style <= e_shirt_style::long_sleeves)
        shirt_color = color_chest;
    trousers_color = color_legs_upper;
    if (feet_style == e_shoe_style::shoes || feet_style == e_shoe_style::boots)
        shoes_color = color_feet;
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
