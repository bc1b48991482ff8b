// A character's appearance: body, clothes and their colors.
//
// The numbers come from players. A lookup treats a value outside its table as 0, which means "none" or the plainest
// option.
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

// The outfit of a spawned character.
enum class e_character_type : int32_t
{
    none,
    worker,
    fishing,
    waiter,
    swimsuit,
    military,
    office,
    police,
    scientist,
    medical,
    wetsuit,
    civilian
};

struct c_character_visual_data
{
    static constexpr int32_t clothing_mesh_count = 151;
    static constexpr int32_t hat_mesh_count = 97;

    c_character_visual_data() { set_random_defaults(); }

    void copy_from(const c_character_visual_data& other) { *this = other; }

    // Sets the default clothes for the character's sex, in random palette colors. Keeps is_male.
    void set_random_defaults();
    // Derives the body part colors from the skin color and the colors and styles of shirt, trousers and shoes.
    void update_part_colors();
    // Does the reverse, for an appearance that was loaded. What isn't worn keeps its color.
    void update_clothing_colors();

    // Choose the clothes and then the colors of a spawned character. They draw from a seeded generator, so that every
    // process gets the same result.
    void generate_outfit(e_character_type type, uint32_t& random_state);
    void generate_colors(e_character_type type, uint32_t& random_state);
    // Sets the colors of the clothes if the outfit is a uniform.
    void set_uniform_colors(e_character_type type);

    void apply_halloween_costume(uint32_t seed);
    void apply_christmas_costume(uint32_t seed);
    // Removes a hat or clothing whose season isn't among the e_seasonal_flag bits.
    void remove_unavailable_seasonal_items(uint32_t seasonal_flags);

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
    mm_color8 shirt_color = white; // these three aren't serialized; the part colors above are derived from them
    mm_color8 trousers_color = white;
    mm_color8 shoes_color = white;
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
    bool is_generated = false; // false until the appearance has been chosen
};

// The colors of generated appearances, also offered by the character creator.
struct c_character_color_palettes
{
    mm_ring_queue<mm_color8> skin;
    mm_ring_queue<mm_color8> hair;
    mm_ring_queue<mm_color8> clothing;
};
const c_character_color_palettes& get_character_color_palettes();
