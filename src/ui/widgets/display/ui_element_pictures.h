// Icon and image widgets. Setting an unknown sprite name keeps the previous sprite.
#pragma once

#include "foundation/io/file_system.h"
#include "ui/widgets/display/ui_element_shapes.h"

// A small sprite on a disc; `color` tints the sprite.
class c_ui_element_icon final : public c_ui_element_shape
{
public:
    c_ui_element_icon(mm_vec2 position, float size, e_ui_anchor anchor, const mm_string& icon_name,
                      mm_color8 icon_color, mm_color8 disc_color, e_circle_style disc_style);

    void set_colors(mm_color8 icon_color, mm_color8 disc_color);
    void set_icon(mm_ui_draw_context& ui, const mm_string& name) { ui.look_up_picture(name, picture); }

    void init(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

private:
    const mm_string first_icon_name;
    const mm_color8 first_disc_color;
    const e_circle_style disc_style;
    mm_ui_picture picture;
    c_ui_element_circle* disc = nullptr;
};

// A sprite stretched over the element's rectangle.
class c_ui_element_icon_rectangle : public c_ui_element_shape
{
public:
    c_ui_element_icon_rectangle(mm_vec2 position, float size, e_ui_anchor anchor, const mm_string& icon_name,
                                mm_color8 color);

    void set_icon(mm_ui_draw_context& ui, const mm_string& name); // an empty name shows nothing

    void init(mm_ui_draw_context& ui) override { set_icon(ui, first_icon_name); }
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

protected:
    mm_ui_picture picture;

private:
    const mm_string first_icon_name;
};

// A sprite rotated about its center. It stays visible at opacity 0, so it keeps being updated.
class c_ui_element_rotation_image : public c_ui_element_icon_rectangle
{
public:
    using c_ui_element_icon_rectangle::c_ui_element_icon_rectangle;

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override { draw_picture(ui, origin, size, picture, angle); }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override { opacity = new_opacity; }

    float angle = 0; // Counterclockwise, in radians.
};

// A loading spinner.
class c_ui_element_loading_icon final : public c_ui_element_rotation_image
{
public:
    c_ui_element_loading_icon(mm_vec2 position, float size, e_ui_anchor anchor);

    void update(mm_ui_draw_context& ui) override;
};

struct c_ui_image_file
{
    mm_file_system* files = nullptr;
    mm_file_root root = mm_file_root::rom;
    mm_string path; // of a PNG file
};

// A whole texture: one supplied by the owner, else a thumbnail file, else the placeholder.
class c_ui_element_image final : public c_ui_element_shape
{
public:
    static constexpr uint32_t thumbnail_size = 512; // Pixels; files of other sizes show the placeholder.

    c_ui_element_image(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 color,
                       const c_ui_image_file& file = {});

    void init(mm_ui_draw_context& ui) override;
    void release(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

    // Sources supplied by the owner. The first one that is set is drawn.
    const mm_resource_target* target = nullptr;
    const mm_resource_texture* external_texture = nullptr;
    // Points to the owner's pointer, for a target that gets replaced.
    mm_resource_target* const* target_holder = nullptr;

private:
    mm_resource_texture* load_thumbnail(mm_ui_draw_context& ui) const;

    const c_ui_image_file file;
    mm_resource_texture* own_texture = nullptr;
};
