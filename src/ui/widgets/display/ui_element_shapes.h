// The rectangles, discs and capsules that widgets are drawn from. Only the background takes pointer input.
#pragma once

#include "render/base/ui/ui_draw_context.h"
#include "ui/widgets/ui_element_composite_ext.h"

inline constexpr const char* filled_sprite = "main_ui_circle";
inline constexpr const char* outline_sprite = "main_ui_circle_outline";

// Base of the single-color shapes. An opacity of 0 hides the shape.
class c_ui_element_shape : public c_ui_element_composite_ext
{
public:
    c_ui_element_shape(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color)
        : c_ui_element_composite_ext(position, size, anchor), color(color)
    {
    }

    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override { size = new_size; }

    mm_color8 color;

protected:
    // Draws nothing if the sprite is missing.
    void draw_picture(mm_ui_draw_context& ui, mm_vec2 corner, mm_vec2 extent, const mm_ui_picture& picture,
                      float angle = 0) const;

    uint8_t opacity = 255;
};

class c_ui_element_rectangle final : public c_ui_element_shape
{
public:
    using c_ui_element_shape::c_ui_element_shape;

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
};

enum class e_circle_style : uint32_t
{
    filled,
    outline,
    none
};

enum class e_circle_half : uint32_t
{
    whole,
    left,
    right
};

class c_ui_element_circle final : public c_ui_element_shape
{
public:
    c_ui_element_circle(mm_vec2 position, float size, e_ui_anchor anchor, mm_color8 color,
                        e_circle_style style = e_circle_style::filled, e_circle_half half = e_circle_half::whole);

    void init(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

private:
    const e_circle_style style;
    const e_circle_half half;
    mm_ui_picture picture;
};

// A nine-slice sprite: its quarters form the corners, and its center lines are stretched over the rest.
class c_ui_element_stretched_sprite : public c_ui_element_shape
{
public:
    c_ui_element_stretched_sprite(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color,
                                  const mm_string& sprite_name = filled_sprite);

    void init(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

private:
    virtual float get_radius() const = 0; // of the corners

    const mm_string sprite_name;
    mm_ui_picture picture;
};

// A horizontal capsule, at least as wide as it is high.
class c_ui_element_capsule final : public c_ui_element_stretched_sprite
{
public:
    using c_ui_element_stretched_sprite::c_ui_element_stretched_sprite;

    void set_width(float width) { size.x = std::max(width, size.y); }
    void set_height(float height) { size.y = height; } // Doesn't adjust the width.
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

private:
    float get_radius() const override { return size.y / 2; }
};

// A vertical capsule, at least as high as it is wide.
class c_ui_element_capsule_vertical final : public c_ui_element_stretched_sprite
{
public:
    using c_ui_element_stretched_sprite::c_ui_element_stretched_sprite;

    void set_width(float width) { size.x = width; } // Doesn't adjust the height.
    void set_height(float height) { size.y = std::max(height, size.x); }
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

private:
    float get_radius() const override { return size.x / 2; }
};

class c_ui_element_rounded_rectangle final : public c_ui_element_stretched_sprite
{
public:
    static constexpr float min_size = 0.085f; // room for two corners

    using c_ui_element_stretched_sprite::c_ui_element_stretched_sprite;

    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

private:
    float get_radius() const override { return min_size / 2; }
};

// A panel that fades in and out linearly and blocks pointer input to the elements below it.
class c_ui_element_background final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t fade_steps = 15;

    c_ui_element_background(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color, bool is_shown);

    void set_shown(bool shown); // Starts fading in or out.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

private:
    const mm_color8 color;
    bool is_shown;
    uint32_t fade_step = 0;
    c_ui_element_rectangle* rectangle = nullptr;
};
