// The state shared by all elements of one interface tree: drawing resources, hover, focus and the action queue.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "render/base/ui/ui_scissor.h"

#include <memory>
#include <vector>

class mm_bitmap_font;
class mm_file_system;
class mm_platform_api;
class mm_resource_geometry;
class mm_resource_manager;
class mm_resource_target;
class mm_resource_texture;
class mm_ui_element;

// A rectangle of a texture in texture coordinates, with v upwards.
struct mm_ui_picture
{
    const mm_resource_texture* texture = nullptr;
    mm_vec2 uv_min = {0, 0};
    mm_vec2 uv_max = {1, 1};
};

// One drawing record: a plain or textured rectangle, or a text mesh centered on the rectangle. The color multiplies the
// texture.
struct mm_ui_drawing
{
    mm_vec2 position; // Bottom left corner, in interface units.
    mm_vec2 size;
    mm_color8 color;
    const mm_resource_geometry* text = nullptr;
    mm_ui_picture picture = {};                 // For a text, the font's texture.
    const mm_resource_target* target = nullptr; // Its color attachment is used as the texture.
    float angle = 0;                            // Counterclockwise about the center, in radians.
    std::optional<mm_pixel_rectangle> clip = {};
};

struct mm_ui_atlas
{
    mm_string name; // The texture's path, relative to rom/.
    uint32_t width; // pixels
    uint32_t height;
    mm_resource_texture* texture;
};

struct mm_ui_sprite
{
    mm_string name;
    mm_ui_picture picture;
    mm_vec2 pixel_size;
};

// Multiplies two opacities of 0 to 255.
constexpr uint8_t combine_opacities(uint8_t a, uint8_t b)
{
    return static_cast<uint8_t>(a * b / 255);
}

constexpr mm_color8 with_opacity(mm_color8 color, uint8_t opacity)
{
    return {color.r, color.g, color.b, combine_opacities(color.a, opacity)};
}

struct mm_ui_draw_context
{
    void draw(mm_ui_drawing drawing); // Appends a record, clipped to the current scissor box.
    // Appends a text mesh in the primary font, centered on the rectangle. Null appends nothing.
    void draw_text(mm_vec2 origin, mm_vec2 size, const mm_resource_geometry* text, uint8_t opacity);
    void post_action(uint32_t action); // Ignores 0.

    // ---- Sprites ----

    uint32_t add_atlas(const mm_string& name, uint32_t width, uint32_t height); // returns its index
    void add_sprite(const mm_string& name, uint32_t atlas, int32_t x0, int32_t x1, int32_t y0, int32_t y1); // pixels
    void load_atlas(mm_file_system& files, const mm_string& path); // Adds nothing if the description can't be read.
    const mm_ui_sprite* find_sprite(const mm_string& name) const;  // Returns the first match, or null.
    // Leaves `picture` unchanged for an unknown name.
    void look_up_picture(const mm_string& sprite_name, mm_ui_picture& picture) const;
    void release_atlases();

    // ---- Focus and hover ----

    void set_focus(mm_ui_element* element); // Calls on_select_end and on_select_begin.
    void set_hover(mm_ui_element* element);
    void forget(const mm_ui_element& element); // Clears all pointers to an element that is being deleted.

    mm_platform_api& platform;
    mm_resource_manager& resource_manager;
    std::shared_ptr<const mm_bitmap_font> primary_font = {}; // Without a font, texts have no glyphs.
    const mm_resource_texture* primary_font_texture = nullptr;
    std::shared_ptr<const mm_bitmap_font> secondary_font = {}; // Monospaced, for code.
    const mm_resource_texture* secondary_font_texture = nullptr;
    std::vector<mm_ui_drawing> drawings = {}; // The current frame's records, in drawing order.
    mm_ui_scissor scissor = {};
    std::vector<mm_ui_atlas> atlases = {};
    std::vector<mm_ui_sprite> sprites = {};

    mm_ui_element* hover_element = nullptr;    // Under the pointer, or selected with a gamepad.
    mm_ui_element* focus_element = nullptr;    // Pressed last; receives keys and characters first.
    mm_ui_element* navigation_scope = nullptr; // A modal widget sets this every update to confine gamepad navigation.
    mm_ui_element* preferred_hover = nullptr;  // Where gamepad navigation should hover next.
    uint32_t escape_action = 0;                // Posted by Escape. An open dialog sets this in every update.
    bool is_navigating = false;                // The player is using a gamepad.
    bool is_text_entry_active = false;         // Suspends stick navigation.
    uint32_t gamepad_flags = 0;                // The e_ui_gamepad_flag bits of the last button event.
    mm_ring_queue<uint32_t> actions = {};      // Posted by elements, drained by the root's owner.
};
