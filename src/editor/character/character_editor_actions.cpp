// What the character creator's controls do to the appearance.
#include "characters/character.h"
#include "editor/character/character_editor_state.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "platform/application_data.h"
#include "render/base/ui/ui.h"
#include "scene/scene.h"
#include "ui/widgets/panels/ui_character_creator.h"

namespace
{
constexpr c_character_creator_actions creator_actions;
constexpr uint32_t play_emote_action = 7;

struct color_slot
{
    uint32_t open_action;
    uint32_t apply_action;
    mm_color8 c_character_visual_data::*color;
    c_ui_color_button* c_ui_character_creator::*button;
    float zoom = -1; // Negative keeps the zoom.
    bool tints_body = false;
};

using look_type = c_character_visual_data;
using creator_type = c_ui_character_creator;
constexpr color_slot color_slots[] = {
    {creator_actions.skin_color, 20, &look_type::color_skin, &creator_type::skin_color_button, -1, true},
    {creator_actions.hair_color, 21, &look_type::color_mesh_hair, &creator_type::hair_color_button},
    {creator_actions.shirt_color, 22, &look_type::shirt_color, &creator_type::shirt_color_button, -1, true},
    {creator_actions.trouser_color, 23, &look_type::trousers_color, &creator_type::trouser_color_button, -1, true},
    {creator_actions.shoe_color, 24, &look_type::shoes_color, &creator_type::shoe_color_button, -1, true},
    {creator_actions.hat_color, 25, &look_type::color_mesh_hat, &creator_type::hat_color_button, 1},
    {creator_actions.clothing_color, 26, &look_type::color_mesh_clothing, &creator_type::clothing_color_button, 0},
    {creator_actions.glasses_color, 27, &look_type::color_glasses, &creator_type::glasses_color_button, 1},
    {creator_actions.mask_color, 28, &look_type::color_mesh_mask, &creator_type::mask_color_button, 1}};

const color_slot* find_color_slot(uint32_t color_slot::*field, uint32_t action)
{
    const color_slot* const found = std::ranges::find(color_slots, action, field);
    return found != std::end(color_slots) ? found : nullptr;
}

template <class list> auto pick_any(const list& values)
{
    return values[static_cast<uint32_t>(mm_rand()) % static_cast<uint32_t>(values.size())];
}
} // namespace

void c_game_state_character_editor::handle_ui_action(const c_game_state_context& context, uint32_t action)
{
    c_scene_object_character* const character = get_character();
    if (!character)
        return;
    c_character_visual_data& look = character->visual_data;
    switch (action)
    {
    case creator_actions.exit:
        look = look_backup;
        [[fallthrough]];
    case creator_actions.complete:
        return complete(context.application_data, *character);
    case creator_actions.reset:
        look.set_random_defaults();
        break;
    case creator_actions.randomise:
        randomise(look);
        break;
    case creator_actions.picker_cancel:
        close_picker();
        return apply_picker_color(*character, false);
    case creator_actions.category:
        creator->show_selected_category();
        return zoom_to(creator->category_selector->get_value() == 1 ? 1 : 0); // The hair page shows the head.
    case play_emote_action:
        send_record<c_client_to_server_request_play_emote_index>(context.application_data.network->requests,
                                                                 pick_any(std::array{0, 1, 2, 7, 4, 5, 6}));
        return;
    case creator_actions.gender:
        (look.is_male ? male_defaults : female_defaults) = look;
        look = look.is_male ? female_defaults : male_defaults;
        break;
    default:
        if (find_color_slot(&color_slot::apply_action, action))
        {
            close_picker();
            creator->color_picker->commit_recent_color(ui->context);
            return apply_picker_color(*character, true);
        }
        if (!apply_style(look, action))
            return open_picker(look, action);
    }
    reload(*character);
}

void c_game_state_character_editor::complete(c_application_data& application_data, c_scene_object_character& character)
{
    close_picker();
    c_character_visual_data& look = character.visual_data;
    look.is_generated = true;
    if (application_data.settings.character_looks)
        *application_data.settings.character_looks = look;
    scene->is_local_appearance_ready = true;
    reload(character);
    character.load_outfit_models(*scene->skeletons);

    send_record<c_client_to_server_request_leave_wardrobe>(
        application_data.network->requests, write_binary([&](mm_archive& archive) { look.serialize(archive); }));
}

// Copies a dropdown's value into the appearance. Returns false if the action isn't a dropdown's.
bool c_game_state_character_editor::apply_style(c_character_visual_data& look, uint32_t action)
{
    const auto read = [&](uint32_t list_action, auto& value, const auto* male, const auto* female)
    {
        if (action == list_action)
            value = (look.is_male ? male : female)->dropdown->get_value();
        return action == list_action;
    };
    const c_ui_character_creator& lists = *creator;
    if (read(creator_actions.shirt, look.chest_style, lists.shirt_male, lists.shirt_female) ||
        read(creator_actions.trousers, look.leg_style, lists.trousers, lists.trousers) ||
        read(creator_actions.shoes, look.feet_style, lists.shoes, lists.shoes))
        look.update_part_colors();
    else if (read(creator_actions.hat, look.hat_mesh, lists.hat_male, lists.hat_female) ||
             read(creator_actions.glasses, look.glasses_mesh, lists.glasses_male, lists.glasses_female) ||
             read(creator_actions.mask, look.mask_mesh, lists.mask_male, lists.mask_female))
        zoom_to(1);
    else if (read(creator_actions.clothes, look.clothing_mesh, lists.clothes_male, lists.clothes_female))
        zoom_to(0);
    else
        return read(creator_actions.hair_style, look.hair_mesh, lists.hair_male, lists.hair_female) ||
               read(creator_actions.eyebrows, look.upper_mesh, lists.eyebrows, lists.eyebrows) ||
               read(creator_actions.moustache, look.mid_mesh, lists.moustache, lists.moustache) ||
               read(creator_actions.beard, look.lower_mesh, lists.beard, lists.beard);
    return true;
}

void c_game_state_character_editor::randomise(c_character_visual_data& look)
{
    const auto pick = [&](const auto* male, const auto* female, bool is_random = true)
    {
        const auto& values = (look.is_male ? male : female)->dropdown->get_values();
        return is_random ? pick_any(values) : values.front();
    };
    const c_ui_character_creator& lists = *creator;
    look.chest_style = pick(lists.shirt_male, lists.shirt_female);
    const bool has_accessories = mm_rand() % 2 == 0;
    look.hat_mesh = pick(lists.hat_male, lists.hat_female, has_accessories);
    look.glasses_mesh = pick(lists.glasses_male, lists.glasses_female, has_accessories);
    look.mask_mesh = pick(lists.mask_male, lists.mask_female, has_accessories);
    look.clothing_mesh = pick(lists.clothes_male, lists.clothes_female);
    look.hair_mesh = pick(lists.hair_male, lists.hair_female);
    if (look.is_male)
    {
        look.upper_mesh = pick(lists.eyebrows, lists.eyebrows);
        look.mid_mesh = pick(lists.moustache, lists.moustache);
        look.lower_mesh = pick(lists.beard, lists.beard);
    }
    look.leg_style = pick(lists.trousers, lists.trousers);
    look.feet_style = pick(lists.shoes, lists.shoes);

    const c_character_color_palettes& palettes = get_character_color_palettes();
    look.color_mesh_hair = pick_any(palettes.hair);
    for (mm_color8* const color :
         {&look.color_mesh_hat, &look.color_glasses, &look.color_mesh_mask, &look.color_mesh_clothing,
          &look.shirt_color, &look.trousers_color, &look.shoes_color})
        *color = pick_any(palettes.clothing);
    look.color_skin = pick_any(palettes.skin);
    look.update_part_colors();
}

// ---- Colors ----

// Does nothing if the action isn't a color button's.
void c_game_state_character_editor::open_picker(const c_character_visual_data& look, uint32_t action)
{
    const color_slot* const slot = find_color_slot(&color_slot::open_action, action);
    if (!slot)
        return;
    c_ui_color_picker& picker = *creator->color_picker;
    picker.is_visible = true;
    picker.apply_button->click_action = slot->apply_action;
    constexpr uint32_t skin_palette = c_ui_color_picker::section_palette_1;
    picker.visible_sections = action == creator_actions.skin_color ? skin_palette : ~skin_palette;
    picker.set_color(ui->context, look.*slot->color, true);
    picker.layout_sections(ui->context);
    creator->deselect_color_buttons(ui->context);
    (creator->*slot->button)->set_selected(ui->context, true);
}

void c_game_state_character_editor::close_picker()
{
    c_ui_color_picker& picker = *creator->color_picker;
    const color_slot* const slot = find_color_slot(&color_slot::apply_action, picker.apply_button->click_action);
    if (std::exchange(picker.is_visible, false) && slot)
        ui->context.preferred_hover = (creator->*slot->button)->button; // A gamepad had selected a part of the picker.
    creator->deselect_color_buttons(ui->context);
}

// Applies the picker's current color, or the one that it was opened with.
void c_game_state_character_editor::apply_picker_color(c_scene_object_character& character, bool live)
{
    const c_ui_color_picker& picker = *creator->color_picker;
    const color_slot* const slot = find_color_slot(&color_slot::apply_action, picker.apply_button->click_action);
    const mm_color8 color = live ? picker.color : picker.previous_color;
    if (!slot || std::exchange(character.visual_data.*slot->color, color) == color)
        return;
    if (slot->tints_body)
        character.visual_data.update_part_colors();
    if (slot->zoom >= 0)
        zoom_to(slot->zoom);
    (creator->*slot->button)->set_color(color); // Meshes are tinted when they are drawn, so none is reloaded.
}

void c_game_state_character_editor::apply_preset(c_scene_object_character& character, int32_t key)
{
    constexpr int32_t key_0 = 12, key_8 = 20, key_9 = 21;
    if (key != key_0 && key != key_8 && key != key_9)
        return;
    c_character_visual_data& look = character.visual_data;
    look.is_male = key != key_0;
    look.set_random_defaults();
    if (key == key_9)
    {
        look.clothing_mesh = e_clothing_mesh{19};
        return reload(character);
    }
    look.color_skin = {247, 187, 148, 255};
    look.leg_style = e_trouser_style::trousers;
    if (key == key_0)
    {
        look.chest_style = e_shirt_style::long_sleeves;
        look.feet_style = e_shoe_style::boots;
        look.clothing_mesh = e_clothing_mesh{76};
        look.hair_mesh = e_hair_mesh{13};
        look.color_mesh_hair = {116, 53, 26, 255};
        look.color_mesh_clothing = {41, 173, 255, 255};
        look.trousers_color = {0, 0, 0, 255};
        look.shoes_color = {69, 69, 69, 255};
    }
    else
    {
        look.chest_style = e_shirt_style::t_shirt;
        look.feet_style = e_shoe_style::shoes;
        look.clothing_mesh = e_clothing_mesh{6};
        look.hair_mesh = e_hair_mesh{2};
        look.upper_mesh = e_face_upper_mesh{3};
        look.mid_mesh = e_face_mid_mesh{2};
        look.lower_mesh = e_face_lower_mesh{5};
        look.glasses_mesh = e_glasses_mesh{2};
        look.color_mesh_hair = {150, 110, 60, 255};
        look.color_mesh_clothing = {107, 66, 34, 255};
        look.trousers_color = {33, 33, 31, 255};
        look.shoes_color = {80, 80, 78, 255};
    }
    look.update_part_colors();
    reload(character);
}
