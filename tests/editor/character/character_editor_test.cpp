#include "editor/character/character_editor_state.h"

#include "characters/character.h"
#include "environment/ocean/scene_ocean.h"
#include "foundation/io/archive.h"
#include "network/requests/interaction_requests.h"
#include "platform/application_data.h"
#include "platform/text/localization.h"
#include "render/base/ui/interface_fonts.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/renderer.h"
#include "scene/sky_state.h"
#include "support/interface_on_screen.h"
#include "support/live_world.h"
#include "support/off_screen.h"
#include "ui/widgets/panels/ui_character_creator.h"

namespace
{
constexpr c_character_creator_actions actions;

// Owns what the scene's graphics resources refer to, so it must outlive the scene.
struct wardrobe_resources
{
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
};

struct character_editor : wardrobe_resources, live_world
{
    character_editor()
    {
        g_is_dedicated_server = false;
        open_wide_screen(platform);
        editor.initialise(platform, manager, application_data, scene, logic_to_game);
    }

    c_scene_object_character& spawn()
    {
        objects.unregister_object(*player.character);
        objects.make_live(scene, *player.character);
        scene.local_player = player.character;
        c_scene_object_character& character = *scene.get_local_character();
        character.is_local = true;
        return character;
    }
    void act(uint32_t action)
    {
        editor.handle_ui_action(context, action);
        editor.main_thread_update(context);
    }
    c_character_visual_data take_sent_look()
    {
        c_character_visual_data look;
        std::unique_ptr<c_client_to_server_request> request;
        if (!link->requests.pop(request))
            throw std::runtime_error("nothing was sent");
        mm_archive archive(e_archive_format::binary, false);
        archive.load_buffer(dynamic_cast<c_client_to_server_request_leave_wardrobe&>(*request).outfit_data);
        look.serialize(archive);
        return look;
    }

    mm_platform platform;
    uint64_t connect_target = 0;
    const std::shared_ptr<mm_network_api> link = std::make_shared<mm_network_api>();
    c_application_data application_data{link, connect_target, std::make_shared<c_character_visual_data>()};
    c_game_state_indices states;
    c_game_to_logic_queue game_to_logic;
    c_logic_to_game_queue logic_to_game;
    const c_game_state_context context = {platform, application_data, states, game_to_logic};
    c_render_resource_set render_resources;
    c_game_state_character_editor editor;
};
using character_editor_slow = character_editor;
} // namespace

TEST_F(character_editor, exit_restores_a_character_that_was_bound_late)
{
    editor.enter(context);
    act(actions.complete);
    EXPECT_FALSE(scene.is_local_appearance_ready);
    c_character_visual_data& look = spawn().visual_data;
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
    const c_character_visual_data& look = spawn().visual_data;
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
        act(actions.hat_colour);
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

TEST_F(character_editor_slow, draws_the_character_beside_the_creator)
{
    off_screen screen = {platform, manager, 960, 540};
    c_renderer renderer;
    renderer.initialise(platform, application_data, manager, {.shadow_resolution = e_graphics_quality::low});
    fill_localization_table(files);
    load_interface_fonts(files, manager, application_data);
    scene.create_resources(files, deferred);
    render_resources.load(files, deferred);
    uint32_t random_state = 7;
    scene.ocean->start_session(random_state, nullptr);
    scene.sky_state->sample_keyframes(0.5f, {}, 0);
    scene.sky_state->update_sun_and_moon(0.5f);
    spawn().set_position(*scene.physics, {0, 10, 0});
    editor.enter(context);

    const auto picture = [&](const char* name, int32_t preset_key)
    {
        editor.on_key(context, preset_key, press_action);
        editor.update(context, logic_to_game);
        editor.main_thread_update(context);
        const auto create_resources = [&]
        {
            deferred.flush(manager);
            while (manager.create_pending(files), manager.process_pending(files))
                continue;
        };
        const test_image image = screen.capture(
            [&] {
                editor.render(context, {renderer, render_resources, screen.target, 0, create_resources});
            });
        image.save(name);
        return image;
    };
    const test_image man = picture("character_editor_male", 20), woman = picture("character_editor_female", 12);
    const mm_color8 brown = man.at(675, 320), blue = woman.at(675, 320);
    EXPECT_GT(blue.b - blue.r, brown.b - brown.r);
}
