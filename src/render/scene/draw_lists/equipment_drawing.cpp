// Draws what a character carries: holstered and held items with their moving parts, lights and muzzle flashes.
#include "characters/character.h"
#include "characters/character_draw_state.h"
#include "foundation/math/random.h"
#include "render/scene/draw_lists/character_part_rules.h"
#include "render/scene/draw_lists/world_build.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{
c_draw_placement move_within(const c_draw_placement& frame, const mm_mat4d& local)
{
    return {frame.transform * local, frame.previous_transform * local, frame.bounds};
}

void draw_item_mesh(const c_world_build& build, const c_resource_mesh& mesh, const c_draw_placement& at,
                    const c_item_data& item, float glow)
{
    submit_mesh(build.set, mesh, build.camera, at.transform, at.previous_transform,
                {.opacity = glow, .color = item.color, .is_late = true});
}

void draw_holstered_item(const c_world_build& build, const c_pseudo_object& record, uint32_t slot,
                         const c_draw_placement& body, const mm_mat4& root)
{
    static constexpr struct
    {
        mm_vec3d offset;
        float angle;
    } holsters[c_character_inventory::outfit_slot - 1] = {
        {{0, -0.1, 0.15}, 0.5f},   {{0.15, 0, -0.06}, -1},   {{-0.15, 0, -0.06}, 1},
        {{0.15, 0, 0.04}, -2.2f},  {{-0.15, 0, 0.04}, 2.2f}, {{0.06, 0, -0.13}, -0.3f},
        {{-0.06, 0, -0.13}, 0.3f}, {{0.06, 0, 0.11}, -2.8f}, {{-0.06, 0, 0.11}, 2.8f}};
    const c_item_data& item = record.inventory.slots[slot];
    const e_item_holster kind = get_item_definition(item.item).get_holster();
    if (kind == e_item_holster::none || item.item == c_item_data::inventory_equipment_coal)
        return;
    const bool on_chest = kind == e_item_holster::chest;
    const auto& [offset, angle] = holsters[slot - 1];
    const c_draw_placement at =
        move_within(body, mat4d_init_from_mat4(on_chest ? record.get_character()->draw_state->chest : root) *
                              make_euler_transform(offset, on_chest ? mm_vec3{0, 0, angle} : mm_vec3{0, angle, 0}));
    draw_item_mesh(build, build.resources.item_mesh(item), at, item, 0);
    build.add_strobe_light(item, record, at, {0, 0, 0.04});
}

// The hand meshes of items are held at the origin, with z ahead and y up. So are their moving parts.

void draw_compass_needle(const c_world_build& build, const c_item_data& item, const c_draw_placement& at)
{
    const mm_vec3d& front = at.transform.columns[2].xyz;
    const auto heading = static_cast<float>(std::atan2(front.x, front.z));
    const mm_mat4d flat = make_euler_transform({}, {pi / 2, 0, 0}); // the mesh points along y
    draw_item_mesh(build, build.resources.compass_needle.get(),
                   move_within(at, make_euler_transform({0, 0.015, 0}, {0, -heading, 0}) * flat), item, 1);
}

void draw_geiger_counter(const c_world_build& build, const c_item_data& item, const c_draw_placement& at)
{
    float angle = 0.7f;
    if (item.is_active)
        angle = lerp(-0.7f, 0.7f, (5 - static_cast<float>(item.uses)) * 0.2f) +
                (build.set.foam_paused ? 0 : random_range_f32(-0.05f, 0.05f));
    draw_item_mesh(build, build.resources.geiger_dial.get(),
                   move_within(at, make_euler_transform({0, 0.039, 0}, {0, pi + angle, 0})), item, 1);

    constexpr int64_t indices_per_bar = 12;
    const int64_t count = min<int64_t>(item.uses * indices_per_bar, build.resources.geiger_screen_index_count);
    if (item.is_active && count > 0)
        build.set.add_sorted_mesh_instance(
            build.camera, {build.resources.geiger_screen.get_first_piece().geometry, 0, static_cast<uint32_t>(count)},
            move_within(at, make_translation({0, 0.048, 0.07})), {.opacity = 0.5f});
}

// `cycle` is the number of ticks between two shots.
void draw_firing(const c_world_build& build, const c_item_data& item, const c_draw_placement& at, uint32_t cooldown,
                 float cycle, const mm_vec3d& muzzle, float size)
{
    const float ticks = clamped(cycle - static_cast<float>(cooldown), 0.0f, cycle);
    if (item.item == c_item_data::inventory_equipment_pistol)
    {
        const float travel = item.uses > 0 ? ticks : min(ticks, cycle / 4); // An empty pistol stays open.
        draw_item_mesh(build, build.resources.pistol_slide.get(),
                       move_within(at, make_translation({0, 0, std::sin(std::sqrt(travel / cycle) * pi) * -0.04})),
                       item, 1);
    }
    if (ticks >= 1.6f)
        return;
    c_draw_placement flash =
        move_within(at, make_euler_transform(muzzle, {pi / 2, 0, 0}) *
                            make_euler_transform({}, {0, random_range_f32(-pi, pi), 0}) * make_scaling(size));
    const mm_vec3d& position = mat4d_get_translation(flash.transform);
    flash.bounds = make_cube_around(position, 0.5);
    build.set.add_sorted_mesh_instance(build.camera, {build.resources.muzzle_flash.get_first_piece().geometry}, flash,
                                       {.color_1 = {255, 200, 100, 255}, .is_force_color = true});
    build
        .add_near_light(position, mat4d_get_translation(flash.previous_transform), mm_vec3{24, 22, 16} * (size / 2),
                        size * 2)
        .render_halo = false;
}

void draw_held_item(const c_world_build& build, const c_pseudo_object& record, const c_item_data& item,
                    const c_draw_placement& at)
{
    draw_item_mesh(build, build.resources.item_hand_mesh(item), at, item, 0);
    const auto add_flame = [&](const mm_vec3d& tip)
    {
        if (item.is_active)
            build.add_light(at.transform * tip, at.previous_transform * tip, {0.1f, 0.15f, 1}, 0.5f);
    };
    const uint32_t cooldown = record.get_character()->fire_cooldown;
    switch (item.item)
    {
    case c_item_data::inventory_equipment_compass:
        return draw_compass_needle(build, item, at);
    case c_item_data::inventory_equipment_underwater_welding_torch:
        return add_flame({0, -0.07, 0.17});
    case c_item_data::inventory_equipment_welding_torch:
        return add_flame({0, -0.07, 0.17});
    case c_item_data::inventory_equipment_geiger_counter:
        return draw_geiger_counter(build, item, at);
    case c_item_data::inventory_equipment_pistol:
        return draw_firing(build, item, at, cooldown, 6, {0, 0.03, 0.16}, 0.4f);
    case c_item_data::inventory_equipment_smg:
        return draw_firing(build, item, at, cooldown, 3, {0, 0.03, 0.28}, 0.3f);
    case c_item_data::inventory_equipment_rifle:
        return draw_firing(build, item, at, cooldown, 7, {0, 0.03, 0.56}, 0.6f);
    default:
        return;
    }
}

mm_mat4d get_hold_transform(const c_item_data& item, bool is_male)
{
    const c_item_definition& definition = get_item_definition(item.item);
    mm_vec3d offset = vec3d_init_from_vec3(definition.hold_offset[is_male ? 0 : 1]);
    if (item.item == c_item_data::inventory_equipment_coal && item.uses >= 6 && item.uses <= 10) // ingots
        offset.x += 0.045;
    return make_euler_transform(offset, definition.hold_angles);
}
} // namespace

void draw_character_items(const c_world_build& build, const c_pseudo_object& record, const c_draw_placement& body,
                          const mm_mat4& root, const c_draw_placement& right_hand)
{
    const c_scene_object_character& character = *record.get_character();
    const c_character_inventory& inventory = record.inventory;
    c_draw_placement in_hand =
        move_within(right_hand, get_hold_transform(inventory.get_active_item(), character.visual_data.is_male));
    in_hand.bounds = body.bounds;
    // The outfit is worn, also while its slot is the active one: the body's parts show it.
    for (uint32_t slot = 1; slot < c_character_inventory::outfit_slot; ++slot)
    {
        const c_item_data& item = inventory.slots[slot];
        if (item.item == c_item_data::inventory_none)
            continue;
        if (slot == inventory.get_active_slot_index() && !item.is_surpressed)
        {
            draw_held_item(build, record, item, in_hand);
            build.add_strobe_light(item, record, in_hand, {0, 0.05, 0});
        }
        else
            draw_holstered_item(build, record, slot, body, root);
    }
}

void draw_hand_in_view(const c_world_build& build, c_scene_object_character& character)
{
    // To the right, below and in front of the eyes, in meters.
    constexpr mm_vec3 place = {0.2f, -0.23f, 0.45f}, place_of_large_item = {0.3f, -0.36f, 0.7f};
    const c_pseudo_object& record = *character.record;
    const uint32_t slot = record.inventory.get_active_slot_index();
    const c_item_data& held = record.inventory.get_active_item();
    const bool is_raised = held.is_active && (held.item == c_item_data::inventory_equipment_binoculars ||
                                              held.item == c_item_data::inventory_equipment_night_vision_binoculars);
    const bool is_steering = character.seat && character.seat->has_controls(); // and needs to see the instruments
    const bool is_in_bed = character.in_bed;                                   // and needs to read the sleep menu
    if (slot == 0 || slot >= c_character_inventory::outfit_slot || held.item == c_item_data::inventory_none ||
        held.is_surpressed || is_raised || is_steering || is_in_bed || !character.ragdoll.empty())
        return;

    const bool is_large = get_item_definition(held.item).category == e_item_category::large;
    mm_mat4d hand;
    mat4d_set_rotation(hand, build.view.rotation);
    mat4d_get_translation(hand) =
        build.camera + vec3d_init_from_vec3(build.view.rotation * (is_large ? place_of_large_item : place));
    const c_draw_placement at = {hand, build.get_previous(&character.draw_state->right_hand, hand),
                                 make_cube_around(build.camera, 1)};

    // A hand without a body would cast a strange shadow, and stand in the beam of the player's own lamp.
    const uint32_t casters = build.set.shadow_casters.size(), skinned_casters = build.set.skinned_shadow_casters.size();
    const c_character_visual_data& looks = character.visual_data;
    const c_skeletal_animation& skeleton = character.get_skeleton();
    const int32_t bone = skeleton.find_bone_index("right_hand");
    const c_skeletal_animation* const mesh = build.resources.hands(held.item, looks.is_male);
    if (mesh && bone >= 0)
    {
        c_bone_matrices palette;
        palette.fill({{{}, {}, {}, {}}}); // all other parts shrink to a point
        palette[static_cast<size_t>(bone)] = skeleton.bones[static_cast<size_t>(bone)].inverse_bind;
        const std::span<const mm_mat4> bones = {palette.data(), skeleton.bones.size()};
        submit_skinned_mesh(build.set, *mesh, build.camera, at, {0.98f, 0, get_character_hand_color(looks), true},
                            {bones, bones});
    }
    draw_held_item(build, record, held, move_within(at, get_hold_transform(held, looks.is_male)));
    while (build.set.shadow_casters.size() > casters)
        build.set.shadow_casters.pop_back();
    while (build.set.skinned_shadow_casters.size() > skinned_casters)
        build.set.skinned_shadow_casters.pop_back();
}
