// Draws the world map into the bound target, for the map screen and for vehicles' monitors. Render thread only.
//
// Terrain is drawn from the tiles' meshes. Everything else becomes interface drawing records, which keep their size in
// pixels at any zoom.
#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "render/base/map_render_data.h"
#include "render/base/ui/text_geometry.h"
#include "render/base/ui/ui_draw_context.h"
#include "ui/screens/map/map_view.h"

class mm_ui;

// Returns the screen point at which a marker that stays at the view's edge is drawn.
mm_vec2 get_point_in_sight(const c_map_view_settings& view, const mm_vec3d& position);
// Returns the place beyond the view whose marker is drawn at the screen point, if there is one.
std::optional<mm_vec3d> find_place_of_edge_marker(const c_map_view_settings& view, mm_vec2 point);

class c_map_renderer
{
public:
    static constexpr uint32_t fog_size = 256;    // One texel per tile.
    static constexpr uint32_t overlay_size = 32; // Texels across the weather overlay.
    static constexpr uint32_t max_zone_dashes = 1000;

    explicit c_map_renderer(mm_ui& root); // Uses the root's sprites, font and drawer.
    ~c_map_renderer();
    c_map_renderer(const c_map_renderer&) = delete;
    c_map_renderer& operator=(const c_map_renderer&) = delete;

    void set_data(std::shared_ptr<c_map_render_data> new_data); // Keeps the custom labels, unless it is null.
    void add_custom_labels(const c_map_render_data& added);
    void remove_custom_labels(int32_t id);
    const c_map_render_data* get_data() const { return data.get(); }
    // Both take rows from south to north.
    void set_fog(const std::vector<mm_color8>& texels);
    void set_overlay(const std::vector<mm_color8>& texels, const c_map_camera& area);

    // Returns the records that go above the terrain.
    const std::vector<mm_ui_drawing>& build_drawings(const c_map_view_settings& view);
    void render(const c_map_view_settings& view, mm_color8 sea_color);

private:
    void build_label_meshes();
    void draw_layers(const c_map_view_settings& view, std::initializer_list<std::pair<uint32_t, uint32_t>> layers);
    void draw_contours(const c_map_view_settings& view);
    void draw_records(const c_map_view_settings& view);

    // Records are in pixels from the view's center.
    void add_grid(const c_map_view_settings& view);
    void add_texture(const c_map_view_settings& view, const mm_resource_texture* texture, const c_map_camera& area);
    void add_sprite(const char* name, mm_vec2 centre, float scale, mm_color8 color, float angle = 0);
    void add_bar(mm_vec2 centre, mm_vec2 size, float angle, mm_color8 color);
    void add_label(const c_map_view_settings& view, const c_map_text_label& label);
    void add_zone(const c_map_view_settings& view, const c_map_zone_marker& zone);
    void add_marker(const c_map_view_settings& view, const c_map_marker& marker);

    mm_ui& root;
    std::shared_ptr<c_map_render_data> data;
    std::unordered_map<mm_string, mm_text_geometry> label_meshes; // By text.
    mm_resource_texture *fog, *overlay, *solid_line, *dashed_line;
    c_map_camera overlay_area;
    std::vector<mm_ui_drawing> drawings;
};
