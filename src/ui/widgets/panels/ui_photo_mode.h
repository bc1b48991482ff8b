// The photo mode screen: six pages of camera and image settings, a key-hint bar, a logo and a border.
//
// Every setting is stored only in its control. Each frame the owner calls `set_active`, and `layout_frame` when the
// screen's size has changed. It passes the screen's actions to `apply_action` and handles the camera's itself.
#pragma once

#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/controls/ui_element_sliders.h"

class c_ui_element_rounded_rectangle;
class mm_ui_element_graphic;
class mm_ui_element_image;
class mm_ui_element_text;
struct c_tonemap_settings;

// The action ids that the controls post. The defaults are those of the simulation state.
struct c_photo_mode_actions
{
    uint32_t exit = 85, tab = 86, roll_with_player = 87, hide_player = 88, logo = 89, logo_color = 90, border = 91;
    uint32_t color_mode = 92, vignette = 93, film_grain = 94;
};

enum e_photo_border : uint32_t
{
    photo_border_none,
    photo_border_letter_boxed,
    photo_border_square,
    photo_border_instant,
    photo_border_white,
    photo_border_black
};

class c_ui_photo_mode final : public mm_ui_element_composite
{
public:
    static constexpr uint32_t page_count = 6;

    explicit c_ui_photo_mode(const c_photo_mode_actions& actions = {});

    // Shows or hides the panel, the logo and the border.
    void set_active(bool is_now_active, bool is_panel_hidden);
    // Updates the pages, the dependent controls, the logo and the border after one of the screen's actions.
    void apply_action(mm_ui_draw_context& ui, uint32_t action);
    void reset(mm_ui_draw_context& ui, float field_of_view, float time_of_day); // Radians, and 0 to 1.
    void read_post_process(c_tonemap_settings& settings) const;
    void layout_frame(mm_vec2 screen_size); // In interface units.
    void rebuild_hint(mm_ui_draw_context& ui);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    const c_photo_mode_actions actions;
    mm_ui_element_composite* panel = nullptr;
    mm_ui_element_composite* pages[page_count] = {};
    mm_ui_element_composite* border_frame = nullptr;
    mm_ui_element_image* logo_image = nullptr;
    mm_ui_element_text* hint_text = nullptr;
    c_ui_element_point_button* exit_button = nullptr;
    c_ui_element_selector<uint32_t>* tab_selector = nullptr;

    // Angles are in radians.
    c_ui_element_named_slider *field_of_view_slider = nullptr, *camera_roll_slider = nullptr,
                              *time_of_day_slider = nullptr;
    c_ui_element_named_slider *contrast_slider = nullptr, *film_grain_strength_slider = nullptr;
    c_ui_element_named_slider *vignette_distance_slider = nullptr, *vignette_strength_slider = nullptr;
    c_ui_element_named_selector<bool>*roll_with_player_selector = nullptr, *override_time_selector = nullptr;
    c_ui_element_named_selector<uint32_t>*hide_player_selector = nullptr, *logo_selector = nullptr,
    *logo_color_selector = nullptr;
    c_ui_element_named_selector<uint32_t>*border_selector = nullptr, *color_mode_selector = nullptr;
    c_ui_element_named_selector<uint32_t>*film_grain_selector = nullptr, *vignette_selector = nullptr;

private:
    struct frame_bars
    {
        mm_ui_element_graphic *top, *left, *right, *bottom;
    };

    frame_bars add_bars(mm_ui_draw_context& ui, mm_color8 color);
    void add_panel(mm_ui_draw_context& ui);
    void add_controls(mm_ui_draw_context& ui);
    void show_dependent_parts();

    frame_bars white_bars = {}, black_bars = {};
    c_ui_element_rounded_rectangle* hint_background = nullptr;
    bool is_active = false;
    bool is_hint_dirty = false, is_hint_for_gamepad = false;
};
