#include "characters/character_parts.h"

#include "serialisation/characters/character_visual_data.h"

int32_t get_character_part_number(const c_character_visual_data& appearance, e_character_part part)
{
    const auto below = [](auto mesh, int32_t count)
    { return static_cast<uint32_t>(mesh) < static_cast<uint32_t>(count) ? static_cast<int32_t>(mesh) : 0; };
    const bool is_male = appearance.is_male;
    switch (part)
    {
    case e_character_part::clothing:
        return below(appearance.clothing_mesh, c_character_visual_data::clothing_mesh_count);
    case e_character_part::special_outfit:
        return below(appearance.special_outfit_mesh, 23);
    case e_character_part::hat:
        return below(appearance.hat_mesh, c_character_visual_data::hat_mesh_count);
    case e_character_part::glasses:
        return below(appearance.glasses_mesh, 15);
    case e_character_part::mask:
        return below(appearance.mask_mesh, 5);
    case e_character_part::hair:
        return below(appearance.hair_mesh, 14);
    case e_character_part::eyebrows:
        return below(appearance.upper_mesh, 5);
    case e_character_part::moustache:
        return below(appearance.mid_mesh, 6);
    case e_character_part::beard:
        return below(appearance.lower_mesh, 6);
    case e_character_part::parachute:
        return 1;
    case e_character_part::pilot_helmet:
        return is_male ? 12 : 25;
    case e_character_part::headset:
        return is_male ? 11 : 24;
    case e_character_part::helicopter_helmet:
        return is_male ? 58 : 75;
    case e_character_part::gas_mask:
        return is_male ? 1 : 3;
    default:
        return 0;
    }
}

mm_string get_character_part_path(bool is_male, e_character_part part, int32_t number)
{
    static constexpr const char* stems[] = {"",          "clothing", "outfit",   "hat",       "glasses",
                                            "mask",      "hair",     "eyebrows", "moustache", "beard",
                                            "parachute", "hat",      "hat",      "hat",       "mask"};
    static_assert(std::size(stems) == static_cast<size_t>(e_character_part::count));

    std::string path = is_male ? "meshes/survivor_male" : "meshes/survivor_female";
    if (part != e_character_part::body)
        path += std::string("_") + stems[static_cast<size_t>(part)] + "_" + std::to_string(number);
    return (path + ".anim").c_str();
}

const mm_color8* get_character_mesh_color(const c_character_visual_data& appearance, std::string_view mesh_name)
{
    using data = c_character_visual_data;
    static constexpr std::pair<std::string_view, mm_color8 data::*> colors[] = {
        {"skin", &data::color_skin},
        {"chest", &data::color_chest},
        {"shoulders", &data::color_shoulders},
        {"arms", &data::color_arms},
        {"belt", &data::color_belt},
        {"legs_upper", &data::color_legs_upper},
        {"legs_lower", &data::color_legs_lower},
        {"feet", &data::color_feet},
        {"hat", &data::color_mesh_hat},
        {"hair", &data::color_mesh_hair},
        {"glasses", &data::color_glasses},
        {"mask", &data::color_mesh_mask},
        {"clothing", &data::color_mesh_clothing}};
    for (const auto& [name, color] : colors)
    {
        if (name == mesh_name)
            return &(appearance.*color);
    }
    return nullptr;
}
