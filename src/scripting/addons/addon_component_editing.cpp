#include "scripting/addons/addon_component_editing.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scripting/addons/addon.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/characters/item_data.h"
#include "vehicle/framework/property_rows.h"
#include "wildlife/creatures/creature_definition.h"
#include "world_objects/pseudo_objects/loot_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

mm_mat4d get_addon_component_transform(const c_addon_component& component)
{
    mm_mat4d transform = mat4d_init_from_mat4(component.spawn_transform);
    mat4d_get_translation(transform) = vec3d_init_from_vec3(component.spawn_transform * component.spawn_local_offset);
    return transform;
}

// ---- Settings ----

template <class type = int32_t>
static std::vector<c_property_option> make_options(std::initializer_list<std::pair<type, e_text>> rows)
{
    std::vector<c_property_option> options;
    for (const auto& [value, text] : rows)
        options.emplace_back(static_cast<int32_t>(value), get_localized_text(text));
    return options;
}

static void build_character_rows(c_addon_component& component, c_property_rows& rows)
{
    rows.add_dropdown(get_localized_text(e_text::outfit), &component.character_outfit_category,
                      make_options<e_character_type>({{e_character_type::civilian, e_text::civilian},
                                                      {e_character_type::worker, e_text::worker},
                                                      {e_character_type::fishing, e_text::fishing},
                                                      {e_character_type::waiter, e_text::waiter},
                                                      {e_character_type::swimsuit, e_text::swimsuit},
                                                      {e_character_type::military, e_text::military},
                                                      {e_character_type::office, e_text::office},
                                                      {e_character_type::police, e_text::police_outfit},
                                                      {e_character_type::scientist, e_text::scientist_outfit},
                                                      {e_character_type::medical, e_text::medical},
                                                      {e_character_type::wetsuit, e_text::wetsuit}}));
    rows.add_selector(get_localized_text(e_text::type), &component.character_type,
                      make_options({{addon_character_survivor, e_text::survivor}, {addon_character_npc, e_text::npc}}));
    rows.add_dropdown(get_localized_text(e_text::special_outfit), &component.character_special_outfit,
                      make_options({{c_item_data::inventory_none, e_text::nothing_selected},
                                    {c_item_data::inventory_outfit_diving, e_text::diving},
                                    {c_item_data::inventory_outfit_firefighting, e_text::firefighter},
                                    {c_item_data::inventory_outfit_scuba, e_text::scuba},
                                    {c_item_data::inventory_outfit_arctic, e_text::arctic},
                                    {c_item_data::inventory_outfit_hazmat, e_text::hazmat},
                                    {c_item_data::inventory_outfit_wep_bomb_disposal, e_text::bomb_disposal_outfit},
                                    {c_item_data::inventory_outfit_wep_chest_rig, e_text::chest_rig},
                                    {c_item_data::inventory_outfit_wep_black_hawk_vest, e_text::black_hawk_vest},
                                    {c_item_data::inventory_outfit_wep_plate_vest, e_text::plate_vest},
                                    {c_item_data::inventory_outfit_wep_armor_vest, e_text::armor_vest}}));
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
                          make_options({{addon_zone_box, e_text::box}, {addon_zone_radius, e_text::radius}}));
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
        rows.add_selector(
            get_localized_text(e_text::loot_type), &component.loot_type,
            make_options({{loot_floating_crate, e_text::crate_floats}, {loot_sinking_chest, e_text::chest_sinks}}));
        break;
    case button:
        rows.add_text_string(get_localized_text(e_text::button_display_name), &component.vehicle_button_name);
        break;
    case animal:
        rows.add_dropdown(get_localized_text(e_text::animal), &component.animal_type,
                          make_options({{addon_animal_shark, e_text::shark},
                                        {addon_animal_whale, e_text::whale},
                                        {addon_animal_megalodon, e_text::megalodon},
                                        {addon_animal_kraken, e_text::kraken}}));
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
