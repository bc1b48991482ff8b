// Test fixture: widgets_on_screen with the real fonts, drawn through off-screen OpenGL. Name its suites ..._slow.
#pragma once

#include "support/off_screen.h"
#include "ui/widgets/widgets_on_screen.h"

struct drawn_widgets : widgets_on_screen
{
    drawn_widgets()
    {
        const mm_ui_font primary = load_ui_font(platform.file_system, resources, "interface");
        const mm_ui_font secondary = load_ui_font(platform.file_system, resources, "code");
        ui.primary_font = primary.font;
        ui.primary_font_texture = primary.texture;
        ui.secondary_font = secondary.font;
        ui.secondary_font_texture = secondary.texture;
    }

    void resize(int32_t width, int32_t height)
    {
        screen.resize(width, height);
        capture();
    }

    // Call save("name") on the result to look at it in images/ of the build folder.
    test_image capture(mm_color8 background = {0, 0, 0, 255})
    {
        return screen.capture([this] { root.render(); }, background);
    }

    off_screen screen = {platform, resources, 1280, 720};
};
