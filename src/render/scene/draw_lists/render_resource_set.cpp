#include "render/scene/draw_lists/render_resource_set.h"

#include <map>
#include <string>

#include "characters/skeletal_animation.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "render/base/resources/geometry_data.h"
#include "render/base/resources/resource_texture.h"
#include "render/scene/draw_lists/world_draw_cache.h"
#include "vehicle/framework/mesh/component_mesh.h"

namespace
{
const c_resource_mesh no_mesh;

const c_resource_mesh& look_up_mesh(std::span<const c_mesh_slot> table, int64_t index)
{
    return index >= 0 && index < std::ssize(table) ? table[static_cast<size_t>(index)].get() : no_mesh;
}

mm_string get_mesh_path(const std::string& stem, const char* extension = ".mesh")
{
    return mm_string(("meshes/" + stem + extension).c_str());
}

bool is_outfit_item(uint32_t item)
{
    return item <= 5 || item == 29 || item >= 74;
}

std::string get_item_stem(uint32_t item)
{
    static constexpr const char* first[] = {"diving",
                                            "diving",
                                            "firefighter",
                                            "scuba",
                                            "parachute",
                                            "arctic",
                                            "binoculars",
                                            "cable",
                                            "compass",
                                            "defibrillator",
                                            "fire_extinguisher",
                                            "first_aid",
                                            "flare",
                                            "flaregun",
                                            "flaregun_ammo",
                                            "flashlight",
                                            "hose",
                                            "night_vision_binoculars",
                                            "oxygen_mask",
                                            "radio",
                                            "radio_signal_locator",
                                            "remote_control",
                                            "rope",
                                            "strobe_light",
                                            "strobe_light",
                                            "transponder",
                                            "underwater_welding_torch",
                                            "welding_torch",
                                            "coal",
                                            "hazmat",
                                            "geiger_counter",
                                            "c4",
                                            "c4_detonator",
                                            "speargun",
                                            "speargun_ammo",
                                            "pistol",
                                            "pistol_ammo",
                                            "smg",
                                            "smg_ammo",
                                            "rifle",
                                            "rifle_ammo",
                                            "grenade"};
    static constexpr const char* shells[] = {"shell_xs", "shell_s", "shell_v", "shell_m", "shell_l", "shell_xl"};
    static constexpr const char* last[] = {"glowstick",       "whistle",    "bomb_disposal", "chest_rig",
                                           "black_hawk_vest", "plate_vest", "armour_vest"};
    static_assert(std::size(first) == 42 && 72 + std::size(last) == c_render_resource_set::item_count);
    return item < 42 ? first[item] : item < 72 ? shells[(item - 42) / 5] : last[item - 72];
}

// Returns what follows "hands" in the name of an item's hands file.
std::string get_hands_suffix(uint32_t item)
{
    if (is_outfit_item(item))
        return "";
    if (item == 23 || item == 24)
        return "_transponder";
    if (item >= 33 && item <= 40)
        return item % 2 ? "_pistol" : "_pistol_ammo";
    if (item >= 42 && item <= 71)
        return item <= 61 ? "_ammo_box" : item <= 67 ? "_ammo_shell_l" : "_ammo_shell_xl";
    return "_" + get_item_stem(item);
}

template <class format>
void upload_generated(c_resource_manager_deferred& resources, c_owned_geometry& geometry,
                      mm_geometry_data<format>& data)
{
    resources.create_geometry(geometry.bind(resources));
    resources.update_object_geometry(geometry.get(), data);
}

mm_geometry_data<mm_vf_pos_clr_normal> make_spot_cone()
{
    constexpr uint16_t sides = 16, apex = 16, base = 17;
    mm_geometry_data<mm_vf_pos_clr_normal> data(sides + 2, 6 * (sides + 1));
    for (uint32_t k = 0; k < sides; ++k)
    {
        const float angle = static_cast<float>(k) / sides * 2 * pi, x = std::cos(angle), y = std::sin(angle);
        data.get_vertices()[k] = {{x, y, 1}, {}, {x, y, 0}};
    }
    data.get_vertices()[apex] = {{0, 0, 0}, {}, {0, 0, -1}};
    data.get_vertices()[base] = {{0, 0, 1}, {}, {0, 0, 1}};
    // The last triangle of the side and of the base is degenerate. A second copy of the closing triangle would light
    // its pixels twice.
    uint16_t* next = data.get_indices();
    for (const uint16_t center : {apex, base})
        for (uint32_t k = 0; k <= sides; ++k)
        {
            const auto a = static_cast<uint16_t>(k % sides), b = static_cast<uint16_t>(k < sides ? (k + 1) % sides : 0);
            *next++ = center;
            *next++ = center == apex ? a : b;
            *next++ = center == apex ? b : a;
        }
    return data;
}

struct funnel_vertex
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec2 uv;
    mm_vec3 normal;
};

// A sheet that spirals inwards in three and a half turns.
mm_geometry_data<funnel_vertex> make_tornado_funnel()
{
    constexpr uint32_t cells = 128, row_length = cells + 1;
    mm_geometry_data<funnel_vertex> data(row_length * row_length, cells * cells * 6);
    uint16_t* next = data.get_indices();
    for (uint32_t n = 0; n < row_length * row_length; ++n)
    {
        const uint32_t column = n % row_length, row = n / row_length;
        const float e = static_cast<float>(column) / cells, t = static_cast<float>(row) / cells;
        const float radius = 1 - 0.75f * e, fade = 1 - std::pow(2 * e - 1, 6.0f);
        const mm_vec3 outward = {std::sin(7 * pi * e), 0, std::cos(7 * pi * e)};
        const auto alpha = static_cast<uint8_t>(std::pow(1 - t, 0.1f) * fade * 255);
        data.get_vertices()[n] = {outward * radius + mm_vec3{0, t, 0}, {220, 220, 220, alpha}, {1 - e, t}, outward};
        if (column < cells && row < cells)
            for (const uint32_t step : {0u, 1u, row_length, 1u, row_length, row_length + 1})
                *next++ = static_cast<uint16_t>(n + step);
    }
    return data;
}
} // namespace

const c_resource_mesh& c_mesh_slot::get() const
{
    return mesh ? mesh->get() : no_mesh;
}

const c_resource_submesh& c_mesh_slot::get_first_piece(const c_resource_mesh& of)
{
    static const c_resource_submesh none;
    return of.submeshes.empty() ? none : of.submeshes[0];
}

c_render_resource_set::c_render_resource_set() : cache(std::make_unique<c_world_draw_cache>()) {}

c_render_resource_set::~c_render_resource_set() = default;

void c_render_resource_set::load(mm_file_system& files, c_resource_manager_deferred& resources)
{
    if (g_is_dedicated_server)
        return;
    const std::pair<c_owned_texture*, const char*> textures[] = {{&texture_zero, "graphics/texture_zero.txtr"},
                                                                 {&texture_one, "graphics/texture_one.txtr"},
                                                                 {&ies_default, "graphics/ies/ies_default.txtr"},
                                                                 {&jet_texture, "graphics/effects/jet.txtr"}};
    for (const auto& [texture, path] : textures)
        resources.create_texture(path, texture->bind(resources), e_texture_filter::linear);

    const auto load_mesh = [&](c_mesh_slot& slot, const std::string& stem)
    { slot.load(files, resources, get_mesh_path(stem)); };
    c_mesh_slot* next = tree_meshes;
    for (const std::string kind : {"trees/fir_tree", "trees/fir_tree_burnt", "trees/fir_tree_snow"})
        for (const char* level : {"", "_lod_1", "_lod_2"})
            load_mesh(*next++, kind + level);
    load_items(files, resources);
    next = resource_meshes;
    for (const std::string material :
         {"coal", "iron_ore", "aluminum_ore", "gold_ore", "gold_rich_dirt", "uranium_ore", "iron_ingot", "steel_ingot",
          "aluminium_ingot", "impure_gold_ingot", "gold_ingot", "uranium_ingot"})
        load_mesh(*next++, "equipment_" + material);
    const std::pair<std::string, const char*> deposits[] = {{"coal", "_full"},        {"iron", "_high"},
                                                            {"aluminium", "_high"},   {"gold", "_full"},
                                                            {"gold_impure", "_full"}, {"uranium", "_high"}};
    next = deposit_meshes;
    for (const auto& [kind, fullest] : deposits)
        for (const char* stage : {"_low", "_mid", fullest})
            load_mesh(*next++, "deposits_" + kind + stage);

    load_mesh(speargun_projectile, "projectile_speargun");
    load_mesh(speargun_unloaded, "equipment_speargun_unloaded");
    load_mesh(speargun_unloaded_hand, "equipment_handitem_speargun_unloaded");
    load_mesh(compass_needle, "equipment_handitem_compass_needle");
    load_mesh(geiger_dial, "geiger_dial");
    load_mesh(geiger_screen, "geiger_screen");
    load_mesh(pistol_slide, "equipment_handitem_pistol_slide");
    load_mesh(sky_sphere, "sky_sphere");
    load_mesh(unit_cube, "unit_cube");
    load_mesh(smoke_particle, "smoke_particle");
    load_mesh(laser, "fx_laser");
    load_mesh(tracer, "fx_projectile_tracer");
    load_mesh(muzzle_flash, "fx_muzzle_flash");
    load_mesh(rocket, "projectile_rocket");
    load_mesh(meteor, "meteor_1");
    load_mesh(meteor_additive, "meteor_additive");
    load_mesh(ash_dome, "ash__dome");
    // A geometry's index count belongs to the render thread, so the build needs a copy.
    c_component_mesh screen;
    if (screen.load(files, get_mesh_path("geiger_screen")))
        geiger_screen_index_count = static_cast<uint32_t>(screen.indices.size());
    create_geometry(resources);
}

void c_render_resource_set::load_items(mm_file_system& files, c_resource_manager_deferred& resources)
{
    std::map<std::string, std::shared_ptr<c_skeletal_animation>> loaded_hands;
    const auto load_hands = [&](const std::string& stem)
    {
        std::shared_ptr<c_skeletal_animation>& animation = loaded_hands[stem];
        if (!animation)
        {
            animation = std::make_shared<c_skeletal_animation>();
            if (!animation->load(&resources, files, get_mesh_path(stem, ".anim")))
                log_line("Cannot load the hands %s", stem.c_str());
        }
        return animation;
    };
    for (uint32_t item = 0; item < item_count; ++item)
    {
        const std::string stem = get_item_stem(item), outfit = "component_inventory_outfit_" + stem;
        const char* const end = item == 7 || item == 16 || item == 22 ? "_end" : "";
        if (item != 0)
            item_meshes[item].load(files, resources,
                                   get_mesh_path(is_outfit_item(item) ? outfit : "equipment_" + stem));
        item_hand_meshes[item].load(files, resources,
                                    get_mesh_path(is_outfit_item(item) ? outfit : "equipment_handitem_" + stem + end));
        hands_male[item] = load_hands("survivor_male_hands" + get_hands_suffix(item));
        hands_female[item] = load_hands("survivor_female_hands" + get_hands_suffix(item));
    }
}

void c_render_resource_set::create_geometry(c_resource_manager_deferred& resources)
{
    constexpr mm_color8 white = {255, 255, 255, 255};
    mm_geometry_data<mm_vf_pos_uv_clr> billboard(4, 6);
    billboard.set_quad_positions(0, -0.375f, 0.375f, 0, 2);
    billboard.set_quad_uv(0, 0.375f, 0.625f, 0, 1);
    billboard.set_color(white);
    billboard.fill_quad_indices(1);
    upload_generated(resources, billboard_quad, billboard);

    mm_geometry_data<mm_vf_pos_clr_normal> quad(4, 6);
    quad.set_quad_positions(0, -1, 1, -1, 1);
    quad.set_quad_normal(0, {0, 0, -1});
    quad.set_color(white);
    quad.fill_quad_indices(1);
    upload_generated(resources, light_quad, quad);

    auto cone = make_spot_cone();
    spot_cone_bounds = cone.compute_bounds();
    upload_generated(resources, spot_cone, cone);
    auto funnel = make_tornado_funnel();
    upload_generated(resources, tornado_funnel, funnel);
}

void c_render_resource_set::release()
{
    // Every member frees its resource when it is destroyed.
    std::destroy_at(this);
    std::construct_at(this);
}

const c_resource_mesh& c_render_resource_set::item_mesh(const c_item_data& item) const
{
    if (item.item == c_item_data::inventory_equipment_speargun && item.uses <= 0)
        return speargun_unloaded.get();
    return item.item == c_item_data::inventory_equipment_coal ? look_up_mesh(resource_meshes, item.uses)
                                                              : look_up_mesh(item_meshes, item.item);
}

const c_resource_mesh& c_render_resource_set::item_hand_mesh(const c_item_data& item) const
{
    if (item.item == c_item_data::inventory_equipment_speargun && item.uses <= 0)
        return speargun_unloaded_hand.get();
    return item.item == c_item_data::inventory_equipment_coal ? look_up_mesh(resource_meshes, item.uses)
                                                              : look_up_mesh(item_hand_meshes, item.item);
}

const c_resource_mesh& c_render_resource_set::tree_mesh(uint32_t kind, uint32_t level_of_detail) const
{
    return look_up_mesh(tree_meshes, int64_t{kind} * 3 + min(level_of_detail, 2u));
}

const c_resource_mesh& c_render_resource_set::deposit_mesh(int32_t kind, uint32_t stage) const
{
    return look_up_mesh(deposit_meshes, int64_t{kind} * 3 + min(stage, 2u));
}

const c_skeletal_animation* c_render_resource_set::hands(c_item_data::e_item item, bool is_male) const
{
    const auto index = static_cast<uint32_t>(item);
    return index < item_count ? (is_male ? hands_male : hands_female)[index].get() : nullptr;
}
