// What all elements of the interface share: what they draw with, and which of them the player points at or has chosen.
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

// A part of a texture, as fractions of its size; v grows upwards.
struct mm_ui_picture
{
    const mm_resource_texture* texture = nullptr;
    mm_vec2 uv_min = {0, 0};
    mm_vec2 uv_max = {1, 1};
};

// One thing to be drawn: a rectangle, plain or with a picture, or a text around the rectangle's centre. Its colour
// multiplies that of the picture or the text.
struct mm_ui_drawing
{
    mm_vec2 position; // its lower left corner, in interface units
    mm_vec2 size;
    mm_color8 colour;
    const mm_resource_geometry* text = nullptr;
    mm_ui_picture picture = {};
    const mm_resource_target* target = nullptr; // its colours are the picture
    float angle = 0;                            // about its centre: radians, against the clock
    std::optional<mm_pixel_rectangle> clip = {};
};

struct mm_ui_atlas
{
    mm_string name; // its texture's path, below the game's data
    uint32_t width; // pixels
    uint32_t height;
    mm_resource_texture* texture;
};

struct mm_ui_sprite
{
    mm_string name;
    mm_ui_picture picture;
};

// An opacity is 0 to 255, as a colour's alpha.
constexpr uint8_t combine_opacities(uint8_t a, uint8_t b)
{
    return static_cast<uint8_t>(a * b / 255);
}

constexpr mm_color8 with_opacity(mm_color8 colour, uint8_t opacity)
{
    return {colour.r, colour.g, colour.b, combine_opacities(colour.a, opacity)};
}

struct mm_ui_draw_context
{
    void draw(mm_ui_drawing drawing); // above all before it, and within the scissor's box

    // ---- Pictures by name ----

    uint32_t add_atlas(const mm_string& name, uint32_t width, uint32_t height); // returns its index
    void add_sprite(const mm_string& name, uint32_t atlas, int32_t x0, int32_t x1, int32_t y0, int32_t y1); // pixels
    void load_atlas(mm_file_system& files, const mm_string& path); // a description that can't be read adds nothing
    const mm_ui_sprite* find_sprite(const mm_string& name) const;  // the first of that name, or null
    void take_picture(const mm_string& sprite_name, mm_ui_picture& picture) const; // an unknown name leaves it as it is
    void release_atlases();

    // ---- What is chosen and pointed at ----

    void set_focus(mm_ui_element* element); // the old one's selection ends, and the new one's begins
    void set_hover(mm_ui_element* element);
    void forget(const mm_ui_element& element); // one that goes

    mm_platform_api& platform;
    mm_resource_manager& resource_manager;
    std::shared_ptr<const mm_bitmap_font> primary_font = {}; // without one no text is shown
    std::vector<mm_ui_drawing> drawings = {};                // of one frame, from the bottom up
    mm_ui_scissor scissor = {};
    std::vector<mm_ui_atlas> atlases = {};
    std::vector<mm_ui_sprite> sprites = {};

    mm_ui_element* hover_element = nullptr;    // below the pointer, or chosen with a controller
    mm_ui_element* focus_element = nullptr;    // pressed last; it gets keys and characters first
    mm_ui_element* navigation_scope = nullptr; // a dialog claims it in each update: controllers then stay inside it
    mm_ui_element* preferred_hover = nullptr;  // to be chosen next with a controller
    bool is_navigating = false;                // with a controller
    bool is_text_entry_active = false;         // sticks then choose nothing
    uint32_t gamepad_flags = 0;                // e_ui_gamepad_flag: what the last button stands for
    mm_ring_queue<uint32_t> actions = {};      // asked for by elements, to be carried out by the state shown
};
