#include "platform/settings/graphics_settings.h"
#include "platform/settings/palette.h"
#include "platform/settings/vehicle_editor_options.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(palette, gives_the_colors_of_the_first_preset)
{
    const std::pair<uint32_t, mm_color8> cases[] = {
        {0, {0xFF, 0x00, 0x4D, 255}},
        {3, {0x00, 0xC8, 0xC8, 255}},
        {palette_slot_gizmo_box, {0x7F, 0x7F, 0xFF, 255}},
        {palette_slot_dark_text, {0x2A, 0x29, 0x27, 255}},
        {palette_slot_light_text, {0xFF, 0xFA, 0xFA, 255}},
        {20, {0xFF, 0xFA, 0xFA, 255}},
        {UINT32_MAX, {0xFF, 0xFA, 0xFA, 255}},
    };
    for (const auto& [slot, color] : cases)
        EXPECT_EQ(get_palette_color(slot), color) << slot;
}

TEST(palette, has_a_preset_for_each_kind_of_color_vision)
{
    c_palette_table table;
    build_palette_table(table);
    std::vector<std::string> names;
    for (const c_palette_preset& preset : table.presets)
        names.emplace_back(preset.name.view());
    EXPECT_THAT(names, ElementsAre("Classic", "Unambiguous", "Deuteranopia", "Protanopia", "Tritanopia"));
    EXPECT_EQ(table.current, &table.presets[0]);
    EXPECT_EQ(table.presets[4].colors[8], (mm_color8{0x0A, 0x0A, 0x0A, 255}));
}

TEST(graphics_settings, return_to_their_defaults)
{
    c_persistent_data_graphics::data settings;
    std::memset(static_cast<void*>(&settings), 0x55, sizeof(settings));
    settings.set_defaults();

    uint32_t fields[16];
    static_assert(sizeof(settings) == sizeof(fields));
    std::memcpy(fields, &settings, sizeof(fields));
    EXPECT_THAT(fields, ElementsAre(0, 3, 3, 3, 2, 2, 2, 8000, 100, 1, 1280, 720, 1, 0, 0, 0));
}

TEST(vehicle_editor_options, start_with_the_basic_shapes_in_the_hotbar)
{
    const c_vehicle_editor_options options;
    EXPECT_THAT(options.toggles, ElementsAre(false, true, true, true, true, true));
    EXPECT_TRUE(options.custom_colors.empty());
    const auto texts = [](const mm_array<mm_string>& list)
    { return std::vector<std::string>(list.begin(), list.end()); };
    EXPECT_THAT(texts(options.slot_names),
                ElementsAre("01_block", "02_wedge", "03_pyramid", "04_invpyramid", "", "", "", "", "", ""));
    EXPECT_THAT(texts(options.slot_codes), ElementsAre("7", "8", "2", "3", "", "", "", "", "", ""));
}
