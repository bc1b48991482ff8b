#include "game_states/hud/ui_element_hud_stats.h"

#include "game_states/hud/hud_style.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_shapes.h"

// In the order in which icons that appear together enter the row.
static constexpr struct
{
    uint32_t status_bit;
    const char* sprite;
    mm_color8 color;
} debuff_styles[] = {{1, "oxygen", ui_color::error},        {2, "wet", hud_color::cyan},
                     {0, "fire", hud_color::yellow},        {4, "high_pressure", ui_color::error},
                     {5, "cold", ui_color::error},          {6, "heater", {255, 129, 45, 255}},
                     {10, "radiation", {232, 191, 40, 255}}};

class c_ui_element_hud_stats::debuff_icon final : public c_ui_element_view_container
{
public:
    debuff_icon(const char* sprite, mm_color8 color)
        : c_ui_element_view_container({}, {ui_size::button, ui_size::button}, e_ui_anchor::top_right),
          sprite(sprite),
          color(color)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        c_ui_element_view_container::init(ui);
        closed_offset = {0, size.y};
        background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, e_ui_anchor::top_left, ui_color::dark);
        icon = &add<c_ui_element_icon_rectangle>(ui, {}, 0.75f * size.x, e_ui_anchor::centre, sprite, color);
        set_open(false, true);
    }

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override
    {
        set_all_visible(ui, content_opacity, {background, icon});
    }

    const char* const sprite;
    const mm_color8 color;
    c_ui_element_shape *background = nullptr, *icon = nullptr;
};

c_ui_element_hud_stats::stat_bar::stat_bar(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                           const mm_string& icon_name, mm_color8 fill_color, mm_color8 back_color)
    : c_ui_element_view_container(position, size, anchor),
      icon_name(icon_name),
      fill_color(fill_color),
      back_color(back_color)
{
}

void c_ui_element_hud_stats::stat_bar::init(mm_ui_draw_context& ui)
{
    constexpr float inset = 0.01f;
    c_ui_element_view_container::init(ui);
    back = &add<c_ui_element_capsule>(ui, {}, size, e_ui_anchor::top_left, back_color);
    const float x = inset + (icon_name.empty() ? 0 : size.y);
    bar = &add<c_ui_element_percent_bar>(ui, {x, 0}, {size.x - x - inset, size.y - 2 * inset}, e_ui_anchor::left,
                                         ui_color::none, fill_color);
    if (!icon_name.empty())
        icon = &add<c_ui_element_icon>(ui, {inset / 2 - size.y / 4, 0}, 1.5f * size.y, e_ui_anchor::left, icon_name,
                                       fill_color, ui_color::none, e_circle_style::none);
    set_open(false, true);
}

void c_ui_element_hud_stats::stat_bar::set_value(float new_value)
{
    if (new_value == value)
        return;
    value = new_value;
    bar->fraction = std::clamp(value, 0.0f, 1.0f);
    display_timer = 60;
}

void c_ui_element_hud_stats::stat_bar::set_color(mm_color8 color)
{
    bar->fill_capsule->color = color;
    if (icon)
        icon->set_colors(color, ui_color::none);
}

void c_ui_element_hud_stats::stat_bar::update(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::update(ui);
    display_timer -= display_timer > 0;
}

void c_ui_element_hud_stats::stat_bar::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    set_all_visible(ui, content_opacity, {back, bar, icon});
}

void c_ui_element_hud_stats::init(mm_ui_draw_context& ui)
{
    for (const auto& style : debuff_styles)
        debuff_icons.push_back(&add_child(ui, std::make_unique<debuff_icon>(style.sprite, style.color)));
    const auto add_bar = [&](const char* icon, mm_color8 color, mm_color8 back) {
        return &add<stat_bar>(ui, {}, {size.x, ui_size::row}, e_ui_anchor::top_left, icon, color, back);
    };
    warmth = add_bar("cold", hud_color::cyan, ui_color::dark);
    oxygen = add_bar("", {54, 106, 163, 255}, ui_color::dark);
    outfit_air = add_bar("", {160, 210, 240, 255}, ui_color::none);
    outfit_air->set_value(0);
    health = add_bar("", ui_color::error, ui_color::dark);
}

void c_ui_element_hud_stats::set_debuffs(uint32_t status_flags)
{
    for (uint32_t i = 0; i < debuff_icons.size(); ++i)
    {
        c_ui_element_view_container* const icon = debuff_icons[i];
        const bool is_active = status_flags >> debuff_styles[i].status_bit & 1;
        if (is_active == icon->is_open())
            continue;
        icon->set_open(is_active, false);
        std::erase(active_debuffs, icon);
        if (!is_active)
            continue;
        icon->position.x = -ui_size::button * static_cast<float>(active_debuffs.size());
        active_debuffs.push_back(icon);
    }
}

void c_ui_element_hud_stats::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    for (uint32_t i = 0; i < active_debuffs.size(); ++i)
        ease_towards(active_debuffs[i]->position.x, -ui_size::button * static_cast<float>(i));

    const bool has_damage = get_difficulty_settings().player_damage;
    const auto open = [&](stat_bar* bar, bool is_open) { bar->set_open(is_open && has_damage, !has_damage); };
    const auto is_of_note = [](const stat_bar* bar) { return bar->value < 1 || bar->display_timer > 0; };
    open(health, is_of_note(health) || oxygen->is_open() || warmth->is_open());
    open(outfit_air, has_outfit_air && (outfit_air->value > 0 || outfit_air->display_timer > 0));
    open(oxygen, is_of_note(oxygen) || outfit_air->is_open());
    open(warmth, is_of_note(warmth));
    warmth->set_color(warmth->value <= 0 ? ui_color::error : hud_color::cyan);

    size.y = ui_size::button;
    for (stat_bar* bar : {warmth, oxygen, health})
    {
        bar->position.y = -size.y;
        size.y += bar->is_visible ? bar->size.y : 0;
    }
    outfit_air->position.y = oxygen->position.y;
}
