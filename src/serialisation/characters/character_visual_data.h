// A character's looks: body, clothes and their colours.
//
// The numbers come from players: a look-up treats one that its table doesn't have as 0, which is "none" or the
// plainest.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

class mm_archive;

enum class e_hair_mesh : int32_t; // bald, 1 to 6 men, 7 to 13 women
enum class e_hat_mesh : int32_t;
enum class e_face_upper_mesh : int32_t; // eyebrows
enum class e_face_mid_mesh : int32_t;   // moustache
enum class e_face_lower_mesh : int32_t; // beard
enum class e_glasses_mesh : int32_t;
enum class e_mask_mesh : int32_t;
enum class e_clothing_mesh : int32_t;
enum class e_special_outfit_mesh : int32_t;

enum class e_shirt_style : int32_t
{
    none,
    crop_top,
    tank_top,
    t_shirt,
    long_sleeves
};

enum class e_trouser_style : int32_t
{
    shorts,
    trousers,
    high_waist
};

enum class e_shoe_style : int32_t
{
    none,
    shoes,
    boots
};

struct c_character_visual_data
{
    static constexpr int32_t clothing_mesh_count = 151;
    static constexpr int32_t hat_mesh_count = 97;

    c_character_visual_data() { set_random_defaults(); }

    void copy_from(const c_character_visual_data& other) { *this = other; }

    // The plain clothes of the sex in colours of the palettes; is_male stays.
    void set_random_defaults();
    // Colours the parts of the body from the skin, the three clothes and their styles.
    void update_part_colours();

    void serialize(mm_archive& archive); // 106 bytes
    bool operator==(const c_character_visual_data&) const = default;

    bool is_male = true;

    static constexpr mm_color8 white = {255, 255, 255, 255};
    mm_color8 color_skin = white;
    mm_color8 color_chest = white;
    mm_color8 color_shoulders = white;
    mm_color8 color_arms = white;
    mm_color8 color_belt = white;
    mm_color8 color_legs_upper = white;
    mm_color8 color_legs_lower = white;
    mm_color8 color_feet = white;
    mm_color8 shirt_colour = white; // these three are neither saved nor sent: the parts above hold them
    mm_color8 trousers_colour = white;
    mm_color8 shoes_colour = white;
    mm_color8 color_mesh_hat = white;
    mm_color8 color_mesh_hair = white;
    mm_color8 color_glasses = white;
    mm_color8 color_mesh_mask = white;
    mm_color8 color_mesh_clothing = white;

    e_hair_mesh hair_mesh = {};
    e_hat_mesh hat_mesh = {};
    e_face_upper_mesh upper_mesh = {};
    e_face_mid_mesh mid_mesh = {};
    e_face_lower_mesh lower_mesh = {};
    e_glasses_mesh glasses_mesh = {};
    e_mask_mesh mask_mesh = {};
    e_clothing_mesh clothing_mesh = {};
    e_special_outfit_mesh special_outfit_mesh = {};
    e_hat_mesh hat_mesh_override = {};
    e_shirt_style chest_style = {};
    e_trouser_style leg_style = {};
    e_shoe_style feet_style = {};
    bool is_generated = false; // false until the looks were chosen
};

// The colours that looks are made from, and that the character creator offers.
struct c_character_colour_palettes
{
    mm_ring_queue<mm_color8> skin;
    mm_ring_queue<mm_color8> hair;
    mm_ring_queue<mm_color8> clothing;
};
const c_character_colour_palettes& get_character_colour_palettes();
