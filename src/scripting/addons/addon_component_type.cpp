#include "scripting/addons/addon_component_type.h"

#include "foundation/math/geometry.h"
#include "platform/text/text_ids.h"

#include <optional>

namespace
{

struct c_addon_component_kind
{
    const char* name;
    e_text label;
    std::optional<float> hue;
    mm_vec3 half_size = {0.5f, 0.5f, 0.5f};
};

const c_addon_component_kind& get_addon_component_kind(e_addon_component_type type)
{
    static constexpr c_addon_component_kind unknown = {"", e_text::mission_component, 0.1f};
    static constexpr c_addon_component_kind kinds[] = {
        {"zone", e_text::zone, 0.0f, {5, 2.5f, 2.5f}},
        {"object", e_text::object, 0.9f},
        {"character", e_text::character, 0.5f, {0.11f, 0.8f, 0.11f}},
        {"vehicle", e_text::vehicle, 0.6f, {2.5f, 2.5f, 2.5f}},
        {"flare", e_text::flare, 0.11f},
        {"fire", e_text::fire, 0.16f, {1, 1, 1}},
        {"loot", e_text::loot, 0.7f},
        {"button", e_text::vehicle_button, 0.65f},
        {"animal", e_text::animal, 0.8f, {0.19f, 1.75f, 0.19f}},
        {"", e_text::mission_component, std::nullopt},
        {"zone", e_text::cargo_zone, 0.0f, {5, 5, 5}},
        {"zone", e_text::graph_node, std::nullopt},
        {"creature", e_text::creature, 0.8f},
    };
    static_assert(std::size(kinds) == static_cast<size_t>(e_addon_component_type::last) + 1, "one row per type");
    const uint32_t index = static_cast<uint32_t>(type);
    return index < std::size(kinds) ? kinds[index] : unknown;
}

} // namespace

const char* get_addon_component_type_name(e_addon_component_type type)
{
    return get_addon_component_kind(type).name;
}

e_text get_addon_component_editor_label(e_addon_component_type type)
{
    return get_addon_component_kind(type).label;
}

mm_color8 get_addon_component_editor_color(e_addon_component_type type)
{
    const std::optional<float> hue = get_addon_component_kind(type).hue;
    return hue ? color8_from_hsv(*hue, 0.75f, 0.95f) : mm_color8{60, 244, 244, 255};
}

mm_aabb get_addon_component_default_bounds(e_addon_component_type type)
{
    const mm_vec3& half = get_addon_component_kind(type).half_size;
    return {{-half.x, -half.y, -half.z}, {half.x, half.y, half.z}};
}
