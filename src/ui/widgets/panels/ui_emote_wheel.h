// The radial menu of character gestures. Its owner opens it, feeds it pointer movement and reads the selected sector.
#pragma once

#include "foundation/math/blend_value.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_text;

class c_ui_emote_wheel final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t sector_count = 9; // Clockwise from the top.

    c_ui_emote_wheel();

    void open(mm_color8 backdrop_target); // The color's alpha must not be 0.
    void close();                         // The wheel hides itself when it has faded out.
    bool is_open() const { return label_fade.target > 0; }
    void add_pointer_movement(mm_vec2 moved); // In pointer coordinates, with y downwards.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    uint32_t selected_sector = 0;

private:
    void place_labels(mm_ui_draw_context& ui);

    c_ui_element_text* labels[sector_count] = {};
    c_ui_element_composite_ext* backdrop = nullptr;
    blend_color8 backdrop_color;
    c_math_blend_value<float> label_fade;
    float pointer_travel = 0;
    bool armed = false; // The pointer has moved far enough to select.
};
