#include "render/scene/draw_lists/character_part_rules.h"

namespace
{
template <class... numbers> bool is_one_of(int32_t value, numbers... candidates)
{
    return ((value == candidates) || ...);
}

bool hat_leaves_room_for_beard(int32_t hat)
{
    return (hat >= 0 && hat <= 13 && hat != 4) || (hat >= 31 && hat <= 47 && hat % 2 == 1) ||
           (hat >= 49 && hat <= 65) || (hat >= 90 && hat <= 96);
}
} // namespace

std::vector<e_character_part> get_drawn_character_parts(const c_character_visual_data& appearance)
{
    const auto outfit = static_cast<int32_t>(appearance.special_outfit_mesh);
    const auto clothing = static_cast<int32_t>(appearance.clothing_mesh);
    const auto hat = static_cast<int32_t>(appearance.hat_mesh);
    const auto seat_hat = static_cast<int32_t>(appearance.hat_mesh_override);

    const bool is_open = is_one_of(outfit, 0, 7, 8, 19, 22); // The outfit leaves the body visible.
    const bool has_hood = is_one_of(clothing, 5, 13, 60, 63, 92, 95);
    const bool is_head_bare = is_open && !has_hood;
    const bool is_costume = is_one_of(clothing, 19, 20);
    const bool has_goggles = is_one_of(outfit, 3, 6);
    const bool has_gas_mask = is_one_of(outfit, 11, 12);
    const bool shows_glasses =
        !has_goggles && (!is_head_bare || (!is_one_of(hat, 12, 25) && !is_one_of(seat_hat, 12, 25)));
    const bool shows_mask = is_open && !(is_head_bare && is_one_of(hat, 4, 17));
    const bool shows_hair =
        (is_open || has_goggles) && !has_hood && !is_costume && !is_one_of(clothing, 17, 18) &&
        (!is_head_bare || is_one_of(hat, 0, 11, 13, 24, 26, 31, 32) || is_one_of(seat_hat, 11, 13, 24, 26, 31, 32));
    const bool shows_eyebrows =
        !has_goggles && !is_costume &&
        !(static_cast<int32_t>(appearance.upper_mesh) == 1 && is_one_of(hat, 6, 8, 9) && is_head_bare) &&
        !(shows_glasses && !is_one_of(static_cast<int32_t>(appearance.glasses_mesh), 0, 1, 2, 5));
    const bool shows_moustache =
        !is_one_of(outfit, 1, 4) && !has_gas_mask && !is_costume &&
        !(shows_mask && static_cast<int32_t>(appearance.mask_mesh) != 0) &&
        (!is_head_bare || (hat_leaves_room_for_beard(hat) && hat_leaves_room_for_beard(seat_hat)));

    const std::pair<e_character_part, bool> rules[] = {
        {e_character_part::body,
         is_open && is_one_of(clothing, 0, 1, 2, 8, 9, 10, 16, 43, 44, 45, 52, 53, 54, 124, 139)},
        {e_character_part::clothing,
         is_open && !(is_one_of(clothing, 43, 44, 45, 52, 53, 54) && is_one_of(outfit, 7, 8))},
        {e_character_part::special_outfit, outfit != 0},
        {e_character_part::gas_mask, has_gas_mask},
        {e_character_part::hat, seat_hat == 0 && is_head_bare},
        {e_character_part::headset, seat_hat == 11 && is_head_bare},
        {e_character_part::pilot_helmet, seat_hat == 12 && is_head_bare},
        {e_character_part::helicopter_helmet, seat_hat == 58},
        {e_character_part::glasses, shows_glasses},
        {e_character_part::mask, shows_mask},
        {e_character_part::hair, shows_hair},
        {e_character_part::eyebrows, shows_eyebrows},
        {e_character_part::moustache, shows_moustache},
        {e_character_part::beard, shows_moustache && clothing != 5}};
    std::vector<e_character_part> parts;
    parts.reserve(std::size(rules));
    for (const auto& [part, is_drawn] : rules)
        if (is_drawn)
            parts.push_back(part);
    return parts;
}

mm_color8 get_character_hand_color(const c_character_visual_data& appearance)
{
    const auto clothing = static_cast<int32_t>(appearance.clothing_mesh);
    if (clothing >= 17 && clothing <= 22)
    {
        constexpr mm_color8 costumes[] = {{159, 166, 122, 255}, {0, 0, 0, 255}, {247, 247, 247, 255}};
        return costumes[(clothing - 17) / 2];
    }
    const auto outfit = static_cast<int32_t>(appearance.special_outfit_mesh);
    if (outfit >= 1 && outfit <= 6)
    {
        constexpr mm_color8 gloves[] = {{23, 23, 23, 255}, {0, 0, 0, 255}, {7, 6, 4, 255}};
        return gloves[(outfit - 1) % 3];
    }
    if (is_one_of(outfit, 9, 10))
        return {3, 3, 3, 255};
    return is_one_of(outfit, 11, 12) ? mm_color8{51, 43, 39, 255} : appearance.color_skin;
}
