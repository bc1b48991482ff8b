#include "scripting/addons/addon_component_editing.h"

#include "platform/text/localization.h"
#include "scripting/addons/addon.h"
#include "vehicle/framework/property_rows.h"
#include "wildlife/creatures/creature_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

mm_mat4d get_addon_component_transform(const c_addon_component& component)
{
    mm_mat4d transform = mat4d_init_from_mat4(component.spawn_transform);
    mat4d_get_translation(transform) = vec3d_init_from_vec3(component.spawn_transform * component.spawn_local_offset);
    return transform;
}

// ---- Settings ----

static std::vector<c_property_option> make_options(std::initializer_list<std::pair<int32_t, uint32_t>> rows)
{
    std::vector<c_property_option> options;
    for (const auto& [value, text] : rows)
        options.emplace_back(value, get_localized_text(text));
    return options;
}

static void build_character_rows(c_addon_component& component, c_property_rows& rows)
{
    rows.add_dropdown(get_localized_text(1458), &component.character_outfit_category,
                      make_options({{11, 1459},
                                    {1, 1460},
                                    {2, 1461},
                                    {3, 1462},
                                    {4, 1463},
                                    {5, 1464},
                                    {6, 1465},
                                    {7, 1502},
                                    {8, 1503},
                                    {9, 1466},
                                    {10, 1467}}));
    rows.add_selector(get_localized_text(1457), &component.character_type, make_options({{1, 1468}, {2, 1469}}));
    rows.add_dropdown(get_localized_text(323), &component.character_special_outfit,
                      make_options({{0, 324},
                                    {1, 325},
                                    {2, 326},
                                    {3, 327},
                                    {5, 329},
                                    {29, 1975},
                                    {74, 2084},
                                    {75, 2083},
                                    {76, 2085},
                                    {77, 2079},
                                    {78, 2090}}));
}

static void build_object_rows(c_addon_component& component, c_property_rows& rows)
{
    constexpr int32_t types[] = {2,  25, 56, 9,  10, 11, 32, 34, 13, 14, 23, 15, 5,  4,  16, 17, 18,
                                 19, 20, 21, 22, 26, 27, 28, 29, 30, 31, 33, 35, 36, 37, 38, 39, 40,
                                 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 52, 53, 54, 55};
    std::vector<c_property_option> options;
    for (const int32_t type : types)
        options.emplace_back(type, get_dynamic_object_type_name(static_cast<e_dynamic_object_type>(type)));
    rows.add_dropdown(get_localized_text(1457), &component.dynamic_object_type, std::move(options));
}

void build_addon_component_rows(c_addon_component& component, c_property_rows& rows)
{
    using enum e_addon_component_type;
    constexpr uint32_t text_show_on_map = 805, text_is_lit = 1471;
    const std::vector<c_property_option> yes_or_no = make_options({{0, 73}, {1, 72}});
    const auto add_switch = [&](const mm_string& label, bool* value) { rows.add_selector(label, value, yes_or_no); };

    rows.add_title(get_localized_text(get_addon_component_editor_label(component.component_type)));
    rows.add_text_string(get_localized_text(803), &component.tags);
    rows.add_text_string(get_localized_text(1598), &component.display_name);
    constexpr mm_color8 icon_color = {230, 230, 230, 255};
    rows.add_vec3_display("move_axis", icon_color, &mat4_get_translation(component.spawn_transform));
    rows.add_rotation_display("rotate", icon_color, &component.spawn_transform);
    if (component.component_type != button)
        add_switch(get_localized_text(1453), &component.is_sea_floor_object);

    switch (component.component_type)
    {
    case zone:
        rows.add_selector(get_localized_text(1454), &component.zone_type, make_options({{0, 1455}, {2, 1456}}));
        break;
    case cargo_zone:
        add_switch(get_localized_text(text_show_on_map), &component.show_zone_on_map);
        break;
    case object:
        build_object_rows(component, rows);
        break;
    case character:
        build_character_rows(component, rows);
        break;
    case vehicle:
        add_switch(get_localized_text(1470), &component.vehicle_is_static);
        add_switch(get_localized_text(1813), &component.vehicle_is_no_sleep);
        add_switch("Is Editable", &component.vehicle_is_editable);
        add_switch(get_localized_text(text_show_on_map), &component.vehicle_is_show_on_map);
        add_switch("Transponder Active", &component.vehicle_is_transponder_active);
        add_switch("Is Invulnerable", &component.vehicle_is_invulnerable);
        break;
    case flare:
        rows.add_slider_hue(get_localized_text(1495), 0.75f, 0.95f, &component.flare_hue);
        add_switch(get_localized_text(text_is_lit), &component.is_flare_lit);
        break;
    case fire:
        rows.add_slider(get_localized_text(1473), "%.2f", 1, 10, 0.1f, &component.zone_radius);
        add_switch(get_localized_text(text_is_lit), &component.is_fire_lit);
        add_switch(get_localized_text(1472), &component.is_explosion);
        rows.add_slider(get_localized_text(1837), "%.2f", 0.5f, 5, 0.1f, &component.explosion_magnitude);
        break;
    case loot:
        rows.add_selector(get_localized_text(1474), &component.loot_type, make_options({{0, 1475}, {1, 1476}}));
        break;
    case button:
        rows.add_text_string(get_localized_text(1477), &component.vehicle_button_name);
        break;
    case animal:
        rows.add_dropdown(get_localized_text(1106), &component.animal_type,
                          make_options({{0, 1104}, {1, 1109}, {4, 1105}, {5, 2160}}));
        break;
    case creature:
    {
        std::vector<c_property_option> options;
        for (int32_t type = 0; type < creature_type_count; ++type)
            options.emplace_back(type, get_creature_type_name(type));
        rows.add_dropdown(get_localized_text(2228), &component.creature_type, std::move(options));
        break;
    }
    default:
        break;
    }
}

// ---- Picking ----

std::vector<c_addon_component_hit> pick_addon_components(const c_addon_location& location, const mm_ray& segment)
{
    std::vector<c_addon_component_hit> hits;
    for (const c_addon_component& component : location.components)
    {
        const mm_aabb box = component.component_type == e_addon_component_type::zone
                                ? mm_aabb{{-0.5, -0.5, -0.5}, {0.5, 0.5, 0.5}}
                                : component.spawn_bounds;
        c_addon_component_hit hit = {component.id, component.component_type, {}};
        if (ray_hit_oriented_box({get_addon_component_transform(component), box}, segment, hit.hit))
            hits.push_back(hit);
    }
    std::ranges::stable_sort(hits, {}, [](const c_addon_component_hit& each) { return each.hit.distance; });
    return hits;
}
