#include "ui/widgets/ui_images.h"

#include "render/base/ui/ui_draw_context.h"

static constexpr struct
{
    const char* sprite_name;
    const char* path;
    int32_t size;
} main_images[] = {
    {"main_ui_circle", "graphics/main_ui/main_ui_circle_d.txtr", 128},
    {"main_ui_circle_outline", "graphics/main_ui/main_ui_circle_outline_d.txtr", 128},
    {"main_ui_rectangle_outline", "graphics/main_ui/main_ui_rectangle_outline_d.txtr", 128},
    {"main_ui_tooltip_up", "graphics/main_ui/main_ui_tooltip_up_d.txtr", 128},
    {"main_ui_tooltip_down", "graphics/main_ui/main_ui_tooltip_down_d.txtr", 128},
    {"main_ui_tooltip_left", "graphics/main_ui/main_ui_tooltip_left_d.txtr", 128},
    {"main_ui_tooltip_right", "graphics/main_ui/main_ui_tooltip_right_d.txtr", 128},
    {"cross", "graphics/main_ui/main_ui_fail_d.txtr", 128},
    {"tick", "graphics/main_ui/main_ui_success_d.txtr", 128},
    {"dots", "graphics/main_ui/main_ui_progress_d.txtr", 128},
    {"main_ui_sundial", "graphics/main_ui/main_ui_sundial_d.txtr", 128},
    {"main_ui_map_ring", "graphics/main_ui/main_ui_map_ring_d.txtr", 128},
    {"main_ui_map_compass", "graphics/main_ui/main_ui_map_compass_d.txtr", 128},
    {"main_ui_semicircle", "graphics/main_ui/main_ui_semicircle_d.txtr", 128},
    {"main_ui_logo", "graphics/ui/logo_d.txtr", 512},
    {"checkbox_empty", "graphics/ui/checkbox_empty_d.txtr", 128},
    {"checkbox_tick", "graphics/ui/checkbox_tick_d.txtr", 128},
    {"checkbox_cross", "graphics/ui/checkbox_cross_d.txtr", 128},
    {"microprocessor", "graphics/ui/microprocessors/microprocessor_d.txtr", 128},
    {"logic_input", "graphics/ui/microprocessors/logic_input_d.txtr", 128},
    {"logic_output", "graphics/ui/microprocessors/logic_output_d.txtr", 128},
    {"highlight_arrow", "graphics/ui/highlight_arrow_d.txtr", 512},
};

static constexpr const char* main_atlases[] = {
    "graphics/ui/gameicons/atlas_gameicons.xml",
    "graphics/ui/gameicons2/atlas_gameicons2.xml",
    "graphics/ui/gameicons3/atlas_gameicons3.xml",
    "graphics/ui/microprocessors/component_icons/atlas_logic.xml",
};

void register_image(mm_ui_draw_context& ui, const mm_string& sprite_name, const mm_string& path, int32_t width,
                    int32_t height)
{
    const uint32_t atlas = ui.add_atlas(path, static_cast<uint32_t>(width), static_cast<uint32_t>(height));
    ui.add_sprite(sprite_name, atlas, 0, width, 0, height);
}

void register_main_ui_images(mm_file_system& files, mm_ui_draw_context& ui)
{
    for (const auto& [sprite_name, path, size] : main_images)
        register_image(ui, sprite_name, path, size, size);
    ui.sprites.push_back({"logo", ui.find_sprite("main_ui_logo")->picture, ui.find_sprite("main_ui_logo")->pixel_size});
    for (const char* const path : main_atlases)
        ui.load_atlas(files, path);
}
