// One view of the world map: where it looks, and the markers and colors to draw.
#pragma once

#include <array>
#include <vector>

#include "foundation/math/matrix.h"
#include "render/base/ui/ui_element.h"

class c_scene;

// Looks straight down, with north (+z) up. Screen points run from -1 to 1, with y upwards.
struct c_map_camera
{
    mm_vec3d to_world(mm_vec2 point) const
    {
        return {centre.x + point.x * aspect * height / 2.0, 0, centre.z + point.y * height / 2.0};
    }
    mm_vec2 to_screen(const mm_vec3d& point) const
    {
        return {static_cast<float>((point.x - centre.x) * 2 / (height * aspect)),
                static_cast<float>((point.z - centre.z) * 2 / height)};
    }
    mm_mat4d get_view_projection() const;

    mm_vec3d centre;
    float height = 1000; // meters
    float aspect = 1;
};

struct c_map_marker
{
    enum class e_style
    {
        plain,
        disc,    // On a dark disc.
        heading, // On a dark disc with a pointer.
        pulsing, // In a ring; stays at the view's edge, like `clamped`.
        clamped
    };

    mm_vec3d position;
    const char* sprite = nullptr; // In the map's icon atlas; null for none.
    mm_color8 color;
    e_style style = e_style::plain;
    float scale = 1;
    float heading = 0; // Radians, clockwise from north.
};

struct c_map_zone_marker
{
    mm_vec3d position;
    mm_color8 color;
    float radius = 0; // meters
};

struct c_map_line_marker
{
    mm_vec3d start, end;
    mm_color8 color;
    float width = 1; // In units of 4 pixels.
};

struct c_map_view_settings
{
    c_map_camera camera;
    float pixel_height = 1;
    // Boxes above the map, in pixels from the view's center. Pulsing and clamped markers stay clear of them.
    std::vector<mm_ui_region> covered_areas;
    std::vector<c_map_marker> markers; // In drawing order.
    std::vector<c_map_zone_marker> zones;
    std::vector<c_map_line_marker> lines;
    int32_t counter = 0; // Animates pulsing markers and zones.
    bool show_grid = true;
    bool show_labels = true;
    bool show_detail_layers = false;
    bool show_line_pieces = false;
    bool show_fog = false;
    bool show_overlay = false;
    // 0 contours, 2 grass, 3 sand, 4 gravel, 5 rock, 6 land, 7 snow, 8 to 11 shallows.
    std::array<mm_color8, 12> tints = {{{90, 80, 60, 90},
                                        {},
                                        {164, 184, 117, 255},
                                        {227, 208, 141, 255},
                                        {170, 165, 155, 255},
                                        {130, 122, 112, 255},
                                        {208, 208, 198, 255},
                                        {255, 255, 255, 255},
                                        {90, 170, 180, 70},
                                        {90, 170, 180, 70},
                                        {90, 170, 180, 70},
                                        {90, 170, 180, 255}}};
};

// Replaces the markers, zones and lines by those of the scene. The caller holds the world lock.
void collect_map_markers(const c_scene& scene, c_map_view_settings& view);

// The icons of the markers and labels that scripts add. get_map_label_sprite returns null where there is none.
const char* get_map_object_sprite(int32_t marker_type);
const char* get_map_label_sprite(int32_t icon);
