#include "scripting/addons/addon_component_editing.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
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

static std::vector<c_property_option> make_options(std::initializer_list<std::pair<int32_t, e_text>> rows)
{
    std::vector<c_property_option> options;
    for (const auto& [value, text] : rows)
        options.emplace_back(value, get_localized_text(text));
    return options;
}

static void build_character_rows(c_addon_component& component, c_property_rows& rows)
{
    rows.add_dropdown(get_localized_text(e_text::outfit), &component.character_outfit_category,
                      make_options({{11, e_text::civilian},
                                    {1, e_text::worker},
                                    {2, e_text::fishing},
                                    {3, e_text::waiter},
                                    {4, e_text::swimsuit},
                                    {5, e_text::military},
                                    {6, e_text::office},
                                    {7, e_text::police_outfit},
                                    {8, e_text::scientist_outfit},
                                    {9, e_text::medical},
                                    {10, e_text::wetsuit}}));
    rows.add_selector(get_localized_text(e_text::type), &component.character_type,
                      make_options({{1, e_text::survivor}, {2, e_text::npc}}));
    rows.add_dropdown(get_localized_text(e_text::special_outfit), &component.character_special_outfit,
                      make_options({{0, e_text::nothing_selected},
                                    {1, e_text::diving},
                                    {2, e_text::firefighter},
                                    {3, e_text::scuba},
                                    {5, e_text::arctic},
                                    {29, e_text::hazmat},
                                    {74, e_text::bomb_disposal_outfit},
                                    {75, e_text::chest_rig},
                                    {76, e_text::black_hawk_vest},
                                    {77, e_text::plate_vest},
                                    {78, e_text::armor_vest}}));
}

static void build_object_rows(c_addon_component& component, c_property_rows& rows)
{
    constexpr int32_t types[] = {2,  25, 56, 9,  10, 11, 32, 34, 13, 14, 23, 15, 5,  4,  16, 17, 18,
                                 19, 20, 21, 22, 26, 27, 28, 29, 30, 31, 33, 35, 36, 37, 38, 39, 40,
                                 41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51, 52, 53, 54, 55};
    std::vector<c_property_option> options;
    for (const int32_t type : types)
        options.emplace_back(type, get_dynamic_object_type_name(static_cast<e_dynamic_object_type>(type)));
    rows.add_dropdown(get_localized_text(e_text::type), &component.dynamic_object_type, std::move(options));
}

void build_addon_component_rows(c_addon_component& component, c_property_rows& rows)
{
    using enum e_addon_component_type;
    const std::vector<c_property_option> yes_or_no = make_options({{0, e_text::logic_false}, {1, e_text::logic_true}});
    const auto add_switch = [&](const mm_string& label, bool* value) { rows.add_selector(label, value, yes_or_no); };

    rows.add_title(get_localized_text(get_addon_component_editor_label(component.component_type)));
    rows.add_text_string(get_localized_text(e_text::tags), &component.tags);
    rows.add_text_string(get_localized_text(e_text::display_name), &component.display_name);
    constexpr mm_color8 icon_color = {230, 230, 230, 255};
    rows.add_vec3_display("move_axis", icon_color, &mat4_get_translation(component.spawn_transform));
    rows.add_rotation_display("rotate", icon_color, &component.spawn_transform);
    if (component.component_type != button)
        add_switch(get_localized_text(e_text::spawn_relative_to_sea_floor), &component.is_sea_floor_object);

    switch (component.component_type)
    {
    case zone:
        rows.add_selector(get_localized_text(e_text::zone_type), &component.zone_type,
                          make_options({{0, e_text::box}, {2, e_text::radius}}));
        break;
    case cargo_zone:
        add_switch(get_localized_text(e_text::show_on_map), &component.show_zone_on_map);
        break;
    case object:
        build_object_rows(component, rows);
        break;
    case character:
        build_character_rows(component, rows);
        break;
    case vehicle:
        add_switch(get_localized_text(e_text::is_static), &component.vehicle_is_static);
        add_switch(get_localized_text(e_text::keep_vehicle_active), &component.vehicle_is_no_sleep);
        add_switch("Is Editable", &component.vehicle_is_editable);
        add_switch(get_localized_text(e_text::show_on_map), &component.vehicle_is_show_on_map);
        add_switch("Transponder Active", &component.vehicle_is_transponder_active);
        add_switch("Is Invulnerable", &component.vehicle_is_invulnerable);
        break;
    case flare:
        rows.add_slider_hue(get_localized_text(e_text::color), 0.75f, 0.95f, &component.flare_hue);
        add_switch(get_localized_text(e_text::is_lit), &component.is_flare_lit);
        break;
    case fire:
        rows.add_slider(get_localized_text(e_text::fire_size), "%.2f", 1, 10, 0.1f, &component.zone_radius);
        add_switch(get_localized_text(e_text::is_lit), &component.is_fire_lit);
        add_switch(get_localized_text(e_text::is_explosion), &component.is_explosion);
        rows.add_slider(get_localized_text(e_text::explosion_magnitude), "%.2f", 0.5f, 5, 0.1f,
                        &component.explosion_magnitude);
        break;
    case loot:
        rows.add_selector(get_localized_text(e_text::loot_type), &component.loot_type,
                          make_options({{0, e_text::crate_floats}, {1, e_text::chest_sinks}}));
        break;
    case button:
        rows.add_text_string(get_localized_text(e_text::button_display_name), &component.vehicle_button_name);
        break;
    case animal:
        rows.add_dropdown(
            get_localized_text(e_text::animal), &component.animal_type,
            make_options({{0, e_text::shark}, {1, e_text::whale}, {4, e_text::megalodon}, {5, e_text::kraken}}));
        break;
    case creature:
    {
        std::vector<c_property_option> options;
        for (int32_t type = 0; type < creature_type_count; ++type)
            options.emplace_back(type, get_creature_type_name(type));
        rows.add_dropdown(get_localized_text(e_text::creature), &component.creature_type, std::move(options));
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
