#include "game_states/hud/ui_element_hud_interface.h"

#include "game_states/hud/hud_style.h"
#include "game_states/hud/ui_element_hud_stats.h"
#include "game_states/hud/ui_element_inventory_bar.h"
#include "game_states/hud/ui_element_notification_system.h"
#include "game_states/hud/ui_element_time_date_panel.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_helpers.h"

// Stretches the middle of the mask's texture over its parent.
class c_ui_element_hud_mask_image final : public mm_ui_element
{
public:
    c_ui_element_hud_mask_image() : mm_ui_element({}, {}, e_ui_anchor::bottom_left) {}

    void init(mm_ui_draw_context& ui) override
    {
        picture = {
            ui.atlases[ui.add_atlas("graphics/effects/facemask_d.txtr", 256, 256)].texture, {0.1f, 0.1f}, {0.9f, 0.9f}};
    }
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override
    {
        ui.draw({.position = origin, .size = parent->size, .color = ui_color::backdrop, .picture = picture});
    }

private:
    mm_ui_picture picture;
};

class c_ui_element_hud_interface::currency_display final : public c_ui_element_view_container
{
public:
    using c_ui_element_view_container::c_ui_element_view_container;

    void init(mm_ui_draw_context& ui) override
    {
        c_ui_element_view_container::init(ui);
        closed_offset = {ui_size::button, 0};
        read_out =
            &add_child(ui, create_text_icon("money", "0", e_circle_style::none, e_ui_anchor::top_right, {}, size.x));
        set_open(false, true);
    }

    c_ui_element_text_icon* read_out = nullptr;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override
    {
        read_out->set_visible(ui, content_opacity);
    }
};

void c_ui_element_hud_interface::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    constexpr float margin = 0.05f;
    mask = &add_child(ui, std::make_unique<c_ui_element_hud_mask_image>());
    mask->is_visible = false;
    notifications = &add<c_ui_element_notification_system>(ui, {-margin, 0.52f}, {0.7f, 2}, bottom_right);
    stats = &add<c_ui_element_hud_stats>(ui, {-margin, margin}, {0.42f, ui_size::button}, bottom_right);
    minimap_notifications =
        &add<c_ui_element_minimap_notification_panel>(ui, {-margin, -0.01f}, {0.06f, 0.06f}, bottom_right);
    time_and_date =
        &add_child(ui, std::make_unique<c_ui_element_time_date_panel>(mm_vec2{-margin, -margin}, top_right));
    currency = &add<currency_display>(ui, {-margin, -margin - time_and_date->size.y}, time_and_date->size, top_right);
    const auto add_status_icon = [&](float y, const char* sprite)
    {
        auto& icon = add<c_ui_element_icon>(ui, {-margin, y}, ui_size::button, bottom_right, sprite, ui_color::orange,
                                            ui_color::orange, e_circle_style::none);
        icon.is_visible = false;
        return &icon;
    };
    controller_icon = add_status_icon(0.47f, "controller");
    speaker_icon = add_status_icon(0.365f, "speaker");
    inventory_bar = &add<c_ui_element_inventory_bar>(ui, {}, {ui_size::button, ui_size::button}, bottom);
}

void c_ui_element_hud_interface::set_currency(mm_ui_draw_context& ui, int32_t amount)
{
    c_ui_element_text_icon& read_out = *currency->read_out;
    read_out.set_text(ui, mm_string::from_int(amount, "%d"));
    read_out.label->set_color(ui, amount > 0 ? ui_color::light : ui_color::error);
    read_out.set_colors(ui_color::dark, amount > 0 ? hud_color::green : ui_color::error);
}

void c_ui_element_hud_interface::show_currency()
{
    currency_timer = 180;
}

void c_ui_element_hud_interface::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    currency->set_open(currency_timer > 0 && !get_game_mode_settings().infinite_money, false);
    currency_timer -= currency_timer > 0;
}
