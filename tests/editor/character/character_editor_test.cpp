#include "editor/character/character_editor_state.h"

#include "editor/editor_window.h"
#include "foundation/io/archive.h"
#include "network/requests/interaction_requests.h"
#include "platform/input/input_action.h"
#include "platform/platform.h"
#include "ui/widgets/panels/ui_character_creator.h"

namespace
{
constexpr c_character_creator_actions actions;

struct character_editor : editor_world
{
    character_editor() { editor.initialise(platform, manager, application_data, scene, logic_to_game); }

    void act(uint32_t action)
    {
        editor.handle_ui_action(context, action);
        editor.main_thread_update(context);
    }
    c_character_visual_data take_sent_look()
    {
        c_character_visual_data look;
        std::unique_ptr<c_client_to_server_request> request;
        if (!application_data.network->requests.pop(request))
            throw std::runtime_error("nothing was sent");
        mm_archive archive(e_archive_format::binary, false);
        archive.load_buffer(dynamic_cast<c_client_to_server_request_leave_wardrobe&>(*request).outfit_data);
        look.serialize(archive);
        return look;
    }

    c_game_state_character_editor editor;
    uint32_t now = 0; // ms
};
using character_editor_slow = character_editor;
} // namespace

TEST_F(character_editor, exit_restores_a_character_that_was_bound_late)
{
    editor.enter(context);
    act(actions.complete);
    EXPECT_FALSE(scene.is_local_appearance_ready);
    c_character_visual_data& look = spawn_local_character().visual_data;
    look.is_generated = true;
    look.color_mesh_hair = {1, 2, 3, 255};
    editor.main_thread_update(context);
    act(actions.randomise);
    EXPECT_NE(look.color_mesh_hair, (mm_color8{1, 2, 3, 255}));
    act(actions.exit);
    EXPECT_EQ(take_sent_look().color_mesh_hair, (mm_color8{1, 2, 3, 255}));
}

TEST_F(character_editor, complete_sends_and_stores_the_edited_look)
{
    const c_character_visual_data& look = spawn_local_character().visual_data;
    editor.enter(context);
    const c_character_visual_data first = look;
    act(actions.gender);
    EXPECT_NE(look.is_male, first.is_male);
    act(actions.gender);
    EXPECT_TRUE(look == first);

    constexpr mm_color8 red = {200, 10, 10, 255};
    c_ui_color_picker& picker = *editor.creator->color_picker;
    for (const bool is_confirmed : {false, true})
    {
        act(actions.hat_color);
        picker.set_color(editor.ui->context, red, false);
        editor.main_thread_update(context);
        EXPECT_EQ(look.color_mesh_hat, red);
        act(is_confirmed ? picker.apply_button->click_action : actions.picker_cancel);
        EXPECT_EQ(look.color_mesh_hat, is_confirmed ? red : first.color_mesh_hat);
    }
    ASSERT_TRUE(look.is_male);
    editor.creator->hat_male->dropdown->set_value(editor.ui->context, e_hat_mesh{5});
    act(actions.hat);
    EXPECT_EQ(editor.zoom_blend.target, 1);

    act(actions.complete);
    for (const c_character_visual_data& result : {take_sent_look(), *application_data.settings.character_looks})
        EXPECT_TRUE(result.hat_mesh == e_hat_mesh{5} && result.color_mesh_hat == red);
    EXPECT_TRUE(scene.is_local_appearance_ready);
}

TEST_F(character_editor, gamepad_starts_at_the_pages_and_returns_to_the_color_button)
{
    const mm_joystick_state gamepad;
    const auto step = [&](int32_t action, e_input_action button = action_ui_select)
    {
        editor.on_gamepad_buttons(context, gamepad, get_input_action_table().actions[button].pad_button, action);
        editor.ui->update(now += 100);
        editor.dispatch_ui_actions(context, editor.ui->context.actions);
        editor.ui->update(now += 100);
    };
    spawn_local_character();
    editor.enter(context);
    const c_ui_character_creator& creator = *editor.creator;
    step(0);
    ASSERT_TRUE(editor.ui->context.hover_element);
    EXPECT_EQ(editor.ui->context.hover_element->parent, creator.category_selector);

    for (const e_input_action button : {action_ui_select, action_ui_back})
    {
        act(actions.skin_color);
        editor.ui->update(now += 100);
        EXPECT_TRUE(creator.color_picker->is_visible);
        editor.ui->context.set_hover(creator.color_picker->apply_button);
        step(1, button);
        step(0, button);
        EXPECT_FALSE(creator.color_picker->is_visible);
        EXPECT_EQ(editor.ui->context.hover_element, creator.skin_color_button->button);
    }
}

TEST_F(character_editor, a_new_shirt_color_leaves_the_other_clothes_as_they_were)
{
    // A look that comes from the server, as it does after joining again.
    c_character_visual_data worn;
    mm_archive written(e_archive_format::binary, true), read(e_archive_format::binary, false);
    worn.serialize(written);
    mm_buffer record;
    written.get_output_buffer(record);
    read.load_buffer(record);
    c_character_visual_data& look = spawn_local_character().visual_data;
    look.serialize(read);
    look.is_generated = worn.is_generated = true;
    editor.enter(context);

    constexpr mm_color8 pink = {250, 120, 180, 255};
    act(actions.shirt_color);
    editor.creator->color_picker->set_color(editor.ui->context, pink, false);
    editor.main_thread_update(context);
    worn.shirt_color = pink;
    worn.update_part_colors();
    EXPECT_EQ(look.color_chest, pink);
    EXPECT_EQ(look.color_legs_upper, worn.color_legs_upper);
    EXPECT_EQ(look.color_feet, worn.color_feet);
    EXPECT_TRUE(look == worn);
}

TEST_F(character_editor_slow, draws_the_character_beside_the_creator)
{
    editor_window window(*this, 960, 540);
    spawn_local_character().set_position(*scene.physics, {0, 10, 0});
    mat4d_get_translation(scene.local_player->transform) = {0, 10, 0};
    editor.enter(context);

    const auto picture = [&](const char* name, int32_t preset_key)
    {
        editor.on_key(context, preset_key, press_action);
        editor.update(context, logic_to_game);
        editor.main_thread_update(context);
        return window.capture(editor, name);
    };
    const test_image man = picture("character_editor_male", 20), woman = picture("character_editor_female", 12);
    const mm_color8 brown = man.at(675, 320), blue = woman.at(675, 320);
    EXPECT_GT(blue.b - blue.r, brown.b - brown.r);

    // The lamp in front of the character can't be seen.
    const mm_color8 at_lamp = man.at(578, 67), beside_lamp = man.at(540, 67);
    EXPECT_NEAR(at_lamp.r, beside_lamp.r, 2);
}
