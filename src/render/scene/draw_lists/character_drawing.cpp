// Draws characters: their pose, the meshes of their appearance, their hands and their lamp.
#include <algorithm>

#include "characters/character.h"
#include "characters/character_draw_state.h"
#include "characters/skeletal_animation.h"
#include "environment/sky/scene_lightning.h"
#include "render/base/resources/resource_target.h"
#include "render/base/view_volume.h"
#include "render/scene/draw_lists/character_part_rules.h"
#include "render/scene/draw_lists/world_build.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{
enum e_character_display : int32_t
{
    character_display_hidden,
    character_display_normal = c_pseudo_object::shown_normally,
    character_display_silhouette,
    character_display_lightning_silhouette
};

class c_character_drawer
{
public:
    c_character_drawer(const c_world_build& world, c_scene_object_character& drawn)
        : build(world),
          character(drawn),
          record(*drawn.record),
          state(*drawn.draw_state),
          skeleton(drawn.get_skeleton())
    {
    }

    bool is_visible() const
    {
        if (is_local_only && !character.is_local)
            return false;
        if (!character.visual_data.is_generated && !is_local_only)
            return false;
        const bool shows_local = build.set.has_flag(render_flag_draw_local_character);
        if (shows_local && character.is_player())
            return true;
        const c_scene_object_character* const carrier =
            character.action_state == e_character_action::carried && character.carrier
                ? character.carrier->as_character()
                : nullptr;
        return !character.is_local && build.is_world_view && (shows_local || !carrier || !carrier->is_local);
    }

    void draw(uint32_t ordinal)
    {
        mm_mat4d transform =
            character.get_transform(!is_local_only && state.use_first_person_offset && !state.is_offset_suppressed);
        if (character.seat)
            transform.columns[3].xyz += character.seat->get_render_offset();
        if (!build.is_frozen || !state.was_drawn)
            state.previous_render_transform = state.was_drawn ? state.render_transform : transform;
        state.render_transform = transform;
        at = {transform, state.previous_render_transform, make_cube_around(character.get_position(), 2)};
        if (!skeleton.is_loaded || skeleton.clips.size() == 0)
            return;
        update_pose();
        if (is_around_camera())
            return;

        const int32_t mode = record.char_render_mode;
        const bool is_silhouette = mode == character_display_silhouette ||
                                   (mode == character_display_lightning_silhouette &&
                                    build.scene.lightning->light.is_on && build.scene.lightning->is_visible());
        if (mode != character_display_normal && !is_silhouette)
            return;
        appearance = is_silhouette ? c_mesh_appearance{0, 0, {0, 0, 0, 255}, true} : c_mesh_appearance{0.98f};
        draw_body();
        draw_glowing_clothes(ordinal);
        draw_canopy();
        draw_hands();
        draw_character_items(build, record, at, root,
                             {at.transform * mat4d_init_from_mat4(state.right_hand),
                              at.previous_transform * mat4d_init_from_mat4(state.previous_right_hand)});
    }

    void draw_lamp() const
    {
        const bool is_lit = !build.set.editor_view && record.is_flashlight && is_refresh_frame(character.emp_ticks);
        if (!build.is_frozen)
        {
            state.previous_lamp_transform = state.lamp_transform;
            if (is_lit && !state.aim_lamp(character) && character.is_local && character.is_first_person)
                mat4d_set_rotation(state.lamp_transform, build.view.rotation);
            if (!std::exchange(state.was_lamp_lit, is_lit))
                state.previous_lamp_transform = state.lamp_transform;
        }
        if (!is_lit || !state.was_lamp_lit)
            return;

        constexpr float angle = 1.4612058f, range = 150;
        c_draw_spot_light light;
        light.camera.field_of_view = angle;
        light.camera.far_distance = range;
        mat4_set_scale(light.cone_transform, std::tan(angle) * range, std::tan(angle) * range, range);
        light.color = mm_vec3{0.195f, 0.195f, 0.15f} * build.light_gain;
        light.has_volume = !character.is_local;
        build.add_spot_light(state.lamp_transform, state.previous_lamp_transform, light);
    }

private:
    static constexpr double head_size = 0.6; // meters

    // Returns whether another's body would fill the view, for example on a ladder, where climbers pass through each
    // other. Players who stand side by side are further apart.
    bool is_around_camera() const
    {
        constexpr double distance = 0.35; // from the body's axis
        constexpr double half_height = c_scene_object_character::half_height;
        if (character.is_local || character.is_ragdoll || character.is_held() || character.is_lying_in_seat)
            return false;
        const mm_vec3d camera = mat4d_inverse_transform_point(at.transform, build.camera);
        return std::abs(camera.y) < half_height && std::hypot(camera.x, camera.z) < distance;
    }

    template <class function> void with_bone(std::string_view name, function change) const
    {
        if (const int32_t index = skeleton.find_bone_index(name); index >= 0)
            change(static_cast<size_t>(index));
    }

    // Turns an arm's three bones towards the aim pose, with the hand rotated to hold the item.
    void aim_arm(c_bone_matrices& local, const std::array<std::string_view, 3>& names, std::array<mm_mat4, 3> aim,
                 const mm_vec3& hand_angles) const
    {
        mat4_set_rotation(aim[2],
                          mat3_from_euler(hand_angles.x, hand_angles.y, hand_angles.z) * mat4_get_rotation(aim[2]));
        for (size_t i = 0; i < names.size(); ++i)
            with_bone(names[i],
                      [&](size_t bone)
                      {
                          mat4_copy_rotation(
                              local[bone],
                              state.aim_blend < 1 ? mat4_slerp_rotation(local[bone], aim[i], state.aim_blend) : aim[i]);
                      });
    }

    void evaluate_clips(c_bone_matrices& local) const
    {
        const c_character_animation_state& animation = character.animation;
        skeleton.evaluate_pose(animation.previous_clip, animation.clip, animation.previous_phase, animation.phase,
                               state.was_drawn ? animation.blend : 1, local);
        for (const char* name : {"right_fingers", "right_fingers_2", "left_fingers"})
            with_bone(name, [&](size_t bone) { local[bone] = skeleton.bones[bone].rest; });

        std::pair<const char*, mm_mat3> turns[] = {{"head", {}}, {"chest", {}}, {"stomach", {}}};
        c_character_draw_state::get_look_rotations(character, is_local_only, turns[0].second, turns[1].second,
                                                   turns[2].second);
        for (const auto& turn : turns)
            with_bone(turn.first, [&](size_t bone)
                      { mat4_set_rotation(local[bone], mat4_get_rotation(local[bone]) * turn.second); });

        if (!(state.aim_weight > 0))
            return;
        const c_item_definition& held = get_item_definition(record.inventory.get_active_item().item);
        const mm_vec3 angles = held.hold_angles + character.recoil;
        aim_arm(local, {"right_shoulder", "right_elbow", "right_hand"}, state.right_aim_pose, angles);
        if (held.category == e_item_category::large)
            aim_arm(local, {"left_shoulder", "left_elbow", "left_hand"}, state.left_aim_pose,
                    held.second_hold_angles + angles * mm_vec3{1, -1, 1});
    }

    void update_pose()
    {
        c_bone_matrices local, model;
        if (character.ragdoll.empty())
            evaluate_clips(local);
        else
            character.ragdoll.get_pose(skeleton, at.transform, local);
        if (!build.is_frozen)
        {
            state.previous_palette = state.palette;
            state.previous_right_hand = state.right_hand;
        }
        const uint32_t count = skeleton.compute_bone_matrices(local, &state.palette, model);
        const std::pair<const char*, mm_mat4*> cached[] = {{"root", &root},
                                                           {"right_hand", &state.right_hand},
                                                           {"right_shoulder", &state.right_shoulder},
                                                           {"chest", &state.chest},
                                                           {"head", &state.head}};
        for (const auto& entry : cached)
            with_bone(entry.first, [&](size_t bone) { *entry.second = model[bone]; });
        if (!state.was_drawn)
        {
            state.previous_palette = state.palette;
            state.previous_right_hand = state.right_hand;
        }

        pose = {{state.palette.data(), count}, {state.previous_palette.data(), count}};
        // The head would fill the view of a camera inside it. All other cameras show it.
        if (character.is_local && character.is_first_person && !is_local_only &&
            vec3d_distance(build.camera, character.get_head_position()) < head_size)
        {
            pose.bone_clip_index = skeleton.find_bone_index("head");
            pose.bone_clip_weight = 0.25f;
        }
    }

    // Meshes are shared between characters, so the appearance's colors replace the vertex colors per piece.
    void draw_part(e_character_part part, const c_draw_placement& placement) const
    {
        const c_skeletal_animation* const mesh = character.get_part(part);
        if (!mesh)
            return;
        for (const c_skinned_mesh& piece : mesh->meshes)
        {
            c_mesh_appearance colored = appearance;
            const mm_color8* const color = get_character_mesh_color(character.visual_data, piece.name);
            if (color && !appearance.is_force_color)
                colored = {appearance.light_factor, 0, *color, true};
            submit_skinned_piece(build.set, piece, build.camera, placement, colored, pose);
        }
    }

    void draw_body() const
    {
        bool has_torso = false;
        for (const e_character_part part : get_drawn_character_parts(character.visual_data))
        {
            draw_part(part, at);
            has_torso |=
                character.get_part(part) && (part == e_character_part::body || part == e_character_part::clothing ||
                                             part == e_character_part::special_outfit);
        }
        if (!has_torso) // the appearance names clothes that this sex doesn't have, which would make it invisible
            draw_part(e_character_part::body, at);
    }

    void draw_glowing_clothes(uint32_t ordinal) const
    {
        const c_skeletal_animation* const mesh = character.get_part(e_character_part::clothing);
        const auto clothing = static_cast<int32_t>(character.visual_data.clothing_mesh);
        c_mesh_appearance glow = appearance;
        if (clothing == 19 || clothing == 20)
            glow.opacity = 0.5f;
        else if ((clothing == 5 || clothing == 13) && (get_seasonal_flags() & seasonal_flag_halloween))
            glow.opacity =
                static_cast<float>(std::pow((std::sin(build.set.frame_counter / 60.0 + ordinal) + 1) / 2, 4));
        if (mesh && glow.opacity > 0)
            submit_emissive_skinned_mesh(build.set, *mesh, at, glow, pose);
    }

    void draw_canopy() const
    {
        // A closed canopy has no size, so its transform couldn't be interpolated.
        if (record.inventory.get_outfit_item().item != c_item_data::inventory_outfit_parachute ||
            !(record.parachute_factor > 0))
            return;
        const mm_mat4d opening =
            make_translation({0, 0.25, 0}) * make_scaling(record.parachute_factor) * make_translation({0, -0.25, 0});
        draw_part(e_character_part::parachute, {at.transform * opening, at.previous_transform * opening, at.bounds});
    }

    void draw_hands() const
    {
        const c_item_data& held = record.inventory.get_active_item();
        const bool is_line = held.item == c_item_data::inventory_equipment_rope ||
                             held.item == c_item_data::inventory_equipment_hose ||
                             held.item == c_item_data::inventory_equipment_cable;
        const bool is_empty = held.is_surpressed || (is_line && !held.is_active);
        const c_character_visual_data& looks = character.visual_data;
        const c_skeletal_animation* const mesh =
            build.resources.hands(is_empty ? c_item_data::inventory_none : held.item, looks.is_male);
        if (!mesh)
            return;
        const mm_color8 color = appearance.is_force_color ? appearance.color : get_character_hand_color(looks);
        submit_skinned_mesh(build.set, *mesh, build.camera, at, {appearance.light_factor, 0, color, true},
                            {pose.bones, pose.previous_bones});
    }

    const c_world_build& build;
    c_scene_object_character& character;
    const c_pseudo_object& record;
    c_character_draw_state& state;
    const c_skeletal_animation& skeleton;
    const bool is_local_only = build.set.has_flag(render_flag_local_character_only);
    c_draw_placement at;
    c_draw_pose pose;
    c_mesh_appearance appearance;
    mm_mat4 root;
};

// In first person, the player's body and its strobe lights aren't drawn, but what these light up is lit.
void draw_own_strobe_lights(const c_world_build& build, const c_scene_object_character& character)
{
    const mm_mat4d& hand = character.held_item_transform;
    const c_draw_placement at = {hand, build.get_previous(&hand, hand)};
    for (uint32_t slot = 1; slot < c_character_inventory::slot_count; ++slot)
        build.add_strobe_light(character.record->inventory.slots[slot], *character.record, at, {});
}
} // namespace

void draw_character(const c_world_build& build, c_pseudo_object& record, uint32_t ordinal)
{
    c_scene_object_character* const character = record.get_character();
    if (record.state != e_pseudo_object_state::live || !character || !character->draw_state)
        return;
    c_character_drawer drawer(build, *character);
    const bool is_visible = drawer.is_visible();
    if (is_visible)
        drawer.draw(ordinal);
    else if (character->is_local && build.is_world_view)
    {
        draw_own_strobe_lights(build, *character);
        if (character->is_first_person)
            draw_hand_in_view(build, *character);
    }
    if (!build.is_frozen)
        character->draw_state->was_drawn = is_visible;
    drawer.draw_lamp();
}
