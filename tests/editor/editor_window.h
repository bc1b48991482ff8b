// An off-screen window that shows an editor, above a calm sea at noon.
#pragma once

#include "editor/editor_world.h"
#include "environment/ocean/scene_ocean.h"
#include "platform/text/localization.h"
#include "render/base/ui/interface_fonts.h"
#include "render/scene/renderer.h"
#include "scene/sky_state.h"
#include "support/off_screen.h"

class editor_window
{
public:
    // Loads what a frame needs. Enter the editor afterwards.
    editor_window(editor_world& world, int32_t width, int32_t height)
        : world(world), screen(world.platform, world.manager, width, height)
    {
        renderer.initialise(world.platform, world.application_data, world.manager,
                            {.shadow_resolution = e_graphics_quality::low});
        fill_localization_table(world.files);
        load_interface_fonts(world.files, world.manager, world.application_data);
        world.scene.create_resources(world.files, world.deferred);
        world.render_resources.load(world.files, world.deferred);
        uint32_t random_state = 7;
        world.scene.ocean->start_session(random_state, nullptr);
        world.scene.sky_state->sample_keyframes(0.5f, {}, 0);
        world.scene.sky_state->update_sun_and_moon(0.5f);
    }

    // Draws one frame and saves it as images/NAME.png.
    test_image capture(c_game_state& editor, const std::string& name)
    {
        const auto create_resources = [&]
        {
            world.deferred.flush(world.manager);
            while (world.manager.create_pending(world.files), world.manager.process_pending(world.files))
                continue;
        };
        const auto draw = [&] {
            editor.render(world.context, {renderer, world.render_resources, screen.target, 0, create_resources});
        };
        const test_image image = screen.capture(draw);
        image.save(name);
        return image;
    }

private:
    editor_world& world;
    off_screen screen;
    c_renderer renderer;
};
