#include "game_states/hud/ui_network_debug.h"

#include "ui/widgets/ui_style.h"

static constexpr float side_width = 0.4f, margin = 0.02f, peer_row_height = 0.075f;

static void add_label(c_ui_element_composite_ext& parent, mm_ui_draw_context& ui, const char* text, mm_vec2 position,
                      mm_vec2 size, const c_ui_text_look& look)
{
    parent.add_child(ui, std::make_unique<c_ui_element_text>(position, size, e_ui_anchor::top_left, text, look));
}

static c_ui_text_look large(mm_color8 color)
{
    return {.color = color, .scale = 0.0005f, .line_spacing = 0.8f};
}

static c_ui_text_look small(mm_color8 color)
{
    return {.color = color, .scale = 0.00035f, .line_spacing = 0.7f};
}

class c_ui_network_debug::ui_peer final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void init(mm_ui_draw_context& ui) override
    {
        const mm_vec2 column = {size.x / 6, size.y};
        float x = 0;
        for (const char* const text : {"id", "name", "status", "in (bytes)", "out (bytes)", "tick"})
        {
            add_label(*this, ui, text, {x, 0}, column, small(ui_color::muted));
            x += column.x;
        }
    }
};

void c_ui_network_debug::init(mm_ui_draw_context& ui)
{
    const float side = size.x - side_width, main_width = side - margin;
    const auto add_background = [&](float x, float width)
    {
        add_child(ui, std::make_unique<c_ui_element_composite_ext>(mm_vec2{x, 0}, mm_vec2{width, size.y},
                                                                   e_ui_anchor::top_left, ui_color::backdrop));
    };
    add_background(0, main_width);
    add_background(side, side_width);

    const float column = (main_width - 2 * margin) / 4;
    add_label(*this, ui, "network debug", {margin, 0}, {column, size.y}, large(ui_color::orange));
    add_label(*this, ui, "tick: ", {column + margin, 0}, {column, size.y}, large(ui_color::light));
    add_label(*this, ui, "buffered: ", {3 * column + margin, 0}, {column, size.y}, large(ui_color::light_blue));

    const mm_vec2 line = {0.3f, size.y / 3};
    add_label(*this, ui, "world: active/inactive", {side + 0.05f, 0}, line, small(ui_color::orange));
    add_label(*this, ui, "vehicles: ", {side + 0.05f, -line.y}, line, small(ui_color::muted));
    add_label(*this, ui, "objects: ", {side + 0.05f, -2 * line.y}, line, small(ui_color::muted));

    add_child(ui, std::make_unique<ui_peer>(mm_vec2{margin, -size.y}, mm_vec2{main_width - 2 * margin, peer_row_height},
                                            e_ui_anchor::top_left));
}
