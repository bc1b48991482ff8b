#include "ui/widgets/audio_profiler.h"

#include "render/base/ui/ui_element_graphic.h"

namespace
{
constexpr mm_color8 profiler_background = {0, 0, 0, 128};

void add_profiler_box(mm_ui_element_composite& parent, mm_ui_draw_context& ui, mm_vec2 position, mm_vec2 size,
                      mm_color8 color, e_ui_anchor anchor = e_ui_anchor::top_left)
{
    parent.add_child(ui, std::make_unique<mm_ui_element_graphic>(position, size, anchor, color));
}

void add_profiler_text(mm_ui_element_composite& parent, mm_ui_draw_context& ui, mm_vec2 size, const mm_string& text,
                       mm_color8 color)
{
    parent.add_child(ui, std::make_unique<mm_ui_element_text>(mm_vec2(), size, e_ui_anchor::top_left, color, text,
                                                              e_ui_anchor::left, 0.00035f, 1.0f));
}

void add_profiler_frame(mm_ui_element_composite& panel, mm_ui_draw_context& ui, const char* title)
{
    add_profiler_box(panel, ui, {-0.01f, 0.01f}, panel.size + mm_vec2{0.02f, 0.02f}, profiler_background);
    add_profiler_text(panel, ui, {panel.size.x, 0.05f}, title, {128, 128, 128, 255});
}

class c_ui_channel_bar final : public mm_ui_element_composite
{
public:
    using mm_ui_element_composite::mm_ui_element_composite;

    void init(mm_ui_draw_context& ui) override
    {
        constexpr float level_width = 0.05f;
        constexpr mm_color8 level_colors[] = {{0, 0, 255, 255}, {0, 255, 255, 255}, {0, 255, 0, 255}};
        add_profiler_box(*this, ui, {}, size, profiler_background);
        float x = -2 * level_width;
        for (const mm_color8 color : level_colors)
            add_profiler_box(*this, ui, {std::exchange(x, x + level_width), 0}, {level_width, 0}, color,
                             e_ui_anchor::bottom_right);
        add_profiler_text(*this, ui, {size.x - 3 * level_width, size.y}, "empty", {255, 255, 255, 80});
    }
};

class c_ui_audio_environment_sound_bar final : public mm_ui_element_composite
{
public:
    c_ui_audio_environment_sound_bar(mm_vec2 position, float width, const mm_string& label, mm_color8 fill_color)
        : mm_ui_element_composite(position, {width, 0.05f}, e_ui_anchor::top_left), label(label), fill_color(fill_color)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        add_profiler_box(*this, ui, {}, size, {0, 0, 0, 255});
        add_profiler_box(*this, ui, {}, size, fill_color);
        add_profiler_text(*this, ui, size, label, {255, 255, 255, 255});
    }

private:
    const mm_string label;
    const mm_color8 fill_color;
};
} // namespace

c_ui_positional_channel_profiler::c_ui_positional_channel_profiler(const c_audio_positional_manager* manager)
    : mm_ui_element_composite({0.03f, -1.15f}, {0.8f, 0.8f}, e_ui_anchor::top_left), manager(manager)
{
}

void c_ui_positional_channel_profiler::init(mm_ui_draw_context& ui)
{
    constexpr uint32_t channel_count = 16;
    constexpr float row_height = 0.04f;
    add_profiler_frame(*this, ui, "Positional Channels");
    for (uint32_t row = 0; row < channel_count; ++row)
        add_child(ui, std::make_unique<c_ui_channel_bar>(mm_vec2{0, -0.1f - row_height * static_cast<float>(row)},
                                                         mm_vec2{size.x, row_height}, e_ui_anchor::top_left));
}

c_ui_audio_environment_manager_profiler::c_ui_audio_environment_manager_profiler(
    const c_sound_bank* sounds, const c_audio_environment_manager* manager)
    : mm_ui_element_composite({0.03f, -0.03f}, {0.8f, 1.05f}, e_ui_anchor::top_left), sounds(sounds), manager(manager)
{
}

void c_ui_audio_environment_manager_profiler::init(mm_ui_draw_context& ui)
{
    constexpr float row_pitch = 0.055f, group_gap = 0.02f;
    float y = -0.05f;
    const auto add_bar = [&](float x, float width, const mm_string& label, mm_color8 color) {
        add_child(ui, std::make_unique<c_ui_audio_environment_sound_bar>(mm_vec2{x, y}, width, label, color));
    };
    const auto add_group = [&](const mm_string& name, mm_color8 color, std::initializer_list<const char*> values)
    {
        for (const char* const layer : {"1", "2", "3"})
        {
            add_bar(0, size.x / 2, name + " outdoor " + layer, color);
            add_bar(size.x / 2, size.x / 2, name + " indoor " + layer, color);
            y -= row_pitch;
        }
        for (const char* const value : values)
        {
            add_bar(0, size.x, value, {50, 50, 50, 255});
            y -= row_pitch;
        }
        y -= group_gap;
    };

    add_profiler_frame(*this, ui, "Environment Audio");
    add_bar(0, size.x, "Global:", {150, 0, 100, 255});
    y = -0.12f;
    add_group("wind", {20, 100, 20, 255}, {"intensity", "volume", "altitude"});
    add_group("rain", {20, 20, 100, 255}, {"intensity", "volume"});
    add_group("ocean", {100, 20, 20, 255}, {"intensity", "volume"});
}
