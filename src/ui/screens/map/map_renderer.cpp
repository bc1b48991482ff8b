#include "ui/screens/map/map_renderer.h"

#include <numbers>
#include <ranges>

#include "foundation/io/file_system.h"
#include "foundation/math/values.h"
#include "render/base/opengl.h"
#include "render/base/render_state.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui.h"
#include "render/base/ui/ui_drawer.h"
#include "ui/widgets/ui_style.h"

namespace
{
constexpr float marker_pixels = 40, marker_margin = 30, label_box_width = 600;
constexpr float max_labelled_height = 4000; // meters
constexpr float map_tile_side = 1000;
constexpr mm_texture_modes map_texture_modes = {e_texture_filter::linear, e_texture_filter::linear,
                                                e_texture_wrap::clamp};

mm_vec2 get_half_pixels(const c_map_view_settings& view)
{
    return mm_vec2{view.camera.aspect, 1} * (view.pixel_height / 2);
}

mm_vec2 to_map_pixels(const c_map_view_settings& view, const mm_vec3d& position)
{
    const mm_vec2 point = view.camera.to_screen(position), half = get_half_pixels(view);
    return {point.x * half.x, point.y * half.y};
}

bool is_near_view(const c_map_view_settings& view, mm_vec2 pixels, float reach)
{
    const mm_vec2 half = get_half_pixels(view);
    return std::abs(pixels.x) < half.x + reach && std::abs(pixels.y) < half.y + reach;
}

// Moves a point along its direction from the center into the view, then out of the covered areas: up or down, or to the
// side if the area is tall.
mm_vec2 keep_in_sight(const c_map_view_settings& view, mm_vec2 pixels)
{
    const mm_vec2 half = get_half_pixels(view);
    const float excess = std::max(std::abs(pixels.x) / std::max(half.x - marker_margin, 1.0f),
                                  std::abs(pixels.y) / std::max(half.y - marker_margin, 1.0f));
    if (excess > 1)
        pixels /= excess;
    constexpr mm_vec2 reach = {marker_margin, marker_margin};
    for (const mm_ui_region& area : view.covered_areas)
    {
        if (!area.overlaps({pixels - reach, pixels + reach}))
            continue;
        const uint32_t axis = area.max.y - area.min.y > area.max.x - area.min.x ? 0 : 1;
        pixels[axis] =
            area.min[axis] + area.max[axis] > 0 ? area.min[axis] - marker_margin : area.max[axis] + marker_margin;
    }
    return pixels;
}

bool stays_in_sight(const c_map_marker& marker)
{
    return marker.style == c_map_marker::e_style::pulsing || marker.style == c_map_marker::e_style::clamped;
}

bool is_tile_in_view(const c_map_view_settings& view, const c_map_render_data::tile& tile)
{
    return is_near_view(view, to_map_pixels(view, tile.centre), map_tile_side * view.pixel_height / view.camera.height);
}

mm_mat4 get_tile_matrix(const c_map_render_data::tile& tile)
{
    mm_mat4 world;
    world.columns[3].xyz = {static_cast<float>(tile.centre.x), 0, static_cast<float>(tile.centre.z)};
    return world;
}

void upload_map_texture(mm_resource_texture& texture, uint32_t side, const std::vector<mm_color8>& texels)
{
    constexpr uint32_t rgba_type = 2;
    [[maybe_unused]] const bool is_complete = texture.set_texture_data(
        rgba_type, side, side, mm_buffer(texels.data(), static_cast<uint32_t>(texels.size() * sizeof(mm_color8))));
    mm_assert(is_complete);
}
} // namespace

mm_vec2 get_point_in_sight(const c_map_view_settings& view, const mm_vec3d& position)
{
    const mm_vec2 at = keep_in_sight(view, to_map_pixels(view, position)), half = get_half_pixels(view);
    return {at.x / half.x, at.y / half.y};
}

std::optional<mm_vec3d> find_place_of_edge_marker(const c_map_view_settings& view, mm_vec2 point)
{
    const mm_vec2 half = get_half_pixels(view), pixels = {point.x * half.x, point.y * half.y};
    float nearest = marker_margin;
    std::optional<mm_vec3d> found;
    for (const c_map_marker& marker : std::views::reverse(view.markers)) // the one on top first
    {
        const mm_vec2 place = to_map_pixels(view, marker.position),
                      shown_at = stays_in_sight(marker) ? keep_in_sight(view, place) : place;
        const float distance = std::sqrt(vec2_length_squared(pixels - shown_at));
        if (distance >= nearest)
            continue;
        nearest = distance;
        found = shown_at != place ? std::optional(marker.position) : std::nullopt;
    }
    return found;
}

c_map_renderer::c_map_renderer(mm_ui& root) : root(root)
{
    const auto create = [&](const char* path)
    { return root.context.resource_manager.create_texture(mm_file_root::rom, path, map_texture_modes); };
    fog = create("");
    overlay = create("");
    solid_line = create("graphics/ui/map/map_solid_line_d.txtr");
    dashed_line = create("graphics/ui/map/map_dashed_line_d.txtr");
}

c_map_renderer::~c_map_renderer()
{
    set_data(nullptr);
    for (mm_resource_texture* const texture : {fog, overlay, solid_line, dashed_line})
        root.context.resource_manager.textures.release_resource(texture);
}

// ---- Content ----

void c_map_renderer::set_data(std::shared_ptr<c_map_render_data> new_data)
{
    if (data && new_data)
        new_data->custom_labels.insert(new_data->custom_labels.begin(), data->custom_labels.begin(),
                                       data->custom_labels.end());
    data = std::move(new_data);
    build_label_meshes();
}

// A hosting player gets the labels that addons add while the world starts before the map itself.
void c_map_renderer::add_custom_labels(const c_map_render_data& added)
{
    if (!data)
        data = std::make_shared<c_map_render_data>();
    data->custom_labels.insert(data->custom_labels.end(), added.custom_labels.begin(), added.custom_labels.end());
    build_label_meshes();
}

void c_map_renderer::remove_custom_labels(int32_t id)
{
    if (data && std::erase_if(data->custom_labels, [id](const c_map_text_label& label) { return label.id == id; }) != 0)
        build_label_meshes();
}

// Keeps the meshes that are still used, adds the missing ones and releases the rest.
void c_map_renderer::build_label_meshes()
{
    auto previous = std::exchange(label_meshes, {});
    const auto build = [&](const std::vector<c_map_text_label>& labels)
    {
        for (const c_map_text_label& label : labels)
        {
            label_meshes.insert(previous.extract(label.text));
            const auto [entry, is_new] = label_meshes.try_emplace(label.text);
            if (!is_new)
                continue;
            mm_text_geometry& mesh = entry->second;
            mesh.font = root.context.primary_font.get();
            mesh.alignment = e_ui_anchor::left;
            mesh.box = {label_box_width, marker_pixels};
            mesh.scale = 0.16f;
            mesh.styles[0].color = ui_color::black;
            mesh.set_text(root.context.resource_manager, escape_unknown_tags(label.text));
        }
    };
    if (data)
    {
        build(data->labels);
        build(data->custom_labels);
    }
    for (auto& [text, mesh] : previous)
        mesh.release(root.context.resource_manager);
}

void c_map_renderer::set_fog(const std::vector<mm_color8>& texels)
{
    upload_map_texture(*fog, fog_size, texels);
}

void c_map_renderer::set_overlay(const std::vector<mm_color8>& texels, const c_map_camera& area)
{
    upload_map_texture(*overlay, overlay_size, texels);
    overlay_area = area;
}

// ---- Drawing records ----

void c_map_renderer::add_bar(mm_vec2 centre, mm_vec2 size, float angle, mm_color8 color)
{
    drawings.push_back({.position = centre - size * 0.5f, .size = size, .color = color, .angle = angle});
}

void c_map_renderer::add_sprite(const char* name, mm_vec2 centre, float scale, mm_color8 color, float angle)
{
    const mm_ui_sprite* const sprite = name ? root.context.find_sprite(name) : nullptr;
    if (!sprite)
        return;
    add_bar(centre, mm_vec2{marker_pixels, marker_pixels} * scale, angle, color);
    drawings.back().picture = sprite->picture;
}

void c_map_renderer::add_texture(const c_map_view_settings& view, const mm_resource_texture* texture,
                                 const c_map_camera& area)
{
    const mm_vec2 low = to_map_pixels(view, area.to_world({-1, -1})), high = to_map_pixels(view, area.to_world({1, 1}));
    drawings.push_back({.position = low, .size = high - low, .color = ui_color::pure_white, .picture = {texture}});
}

void c_map_renderer::add_grid(const c_map_view_settings& view)
{
    constexpr int32_t max_lines = 256; // For each direction; bounds the work for a view that a script chose.
    double step = 8000;
    while (step >= view.camera.height / 8.0)
        step /= 2;
    const mm_vec3d low = view.camera.to_world({-1, -1}), high = view.camera.to_world({1, 1});
    const mm_vec2 extent = get_half_pixels(view) * 2;
    for (const uint32_t axis : {0u, 2u})
    {
        const double first = std::floor(low[axis] / step);
        for (int32_t i = 0; i < max_lines && (first + i) * step < high[axis]; ++i)
        {
            const double coordinate = (first + i) * step;
            const mm_vec2 at = to_map_pixels(view, {coordinate, 0, coordinate});
            const float width = std::fmod(first + i, 4.0) == 0 ? 2 : 1;
            add_bar(axis == 0 ? mm_vec2{at.x, 0} : mm_vec2{0, at.y},
                    axis == 0 ? mm_vec2{width, extent.y} : mm_vec2{extent.x, width}, 0, {0, 0, 0, 60});
        }
    }
}

const char* get_map_label_sprite(int32_t icon)
{
    constexpr const char* icons[] = {nullptr,        "iconcross",      "iconwreckage",   "iconterminal", "iconmilitary",
                                     "iconheritage", "iconrig",        "iconindustrial", "iconhospital", "iconscience",
                                     "iconairport",  "iconcoastguard", "iconlighthouse", "iconfuel",     "iconfuel"};
    return static_cast<uint32_t>(icon) < std::size(icons) ? icons[icon] : nullptr;
}

void c_map_renderer::add_label(const c_map_view_settings& view, const c_map_text_label& label)
{
    constexpr int32_t hospital = 8, fuel_buyer = 14;
    const mm_vec2 at = to_map_pixels(view, label.position);
    if (!is_near_view(view, at, label_box_width))
        return;
    if (const char* const icon = get_map_label_sprite(label.icon))
        add_sprite(icon, at, 0.5f,
                   label.icon == hospital     ? ui_color::pure_white
                   : label.icon == fuel_buyer ? mm_color8{60, 244, 130, 255}
                                              : ui_color::black);
    const mm_text_geometry& mesh = label_meshes.at(label.text);
    if (view.camera.height < max_labelled_height && mesh.geometry)
        drawings.push_back({at + mm_vec2{marker_pixels, -marker_pixels} * 0.5f,
                            mesh.box,
                            ui_color::pure_white,
                            mesh.geometry,
                            {root.context.primary_font_texture}});
}

void c_map_renderer::add_zone(const c_map_view_settings& view, const c_map_zone_marker& zone)
{
    constexpr mm_vec2 dash = {4, 10};
    const float radius = zone.radius * view.pixel_height / view.camera.height;
    const mm_vec2 centre = to_map_pixels(view, zone.position);
    if (!std::isfinite(radius) || radius <= dash.y || !is_near_view(view, centre, radius + dash.y))
        return;
    const float step = 2 * std::asin(dash.y / radius);
    if (step > pi / 4)
        return;
    const float count = std::min(std::floor(2 * pi / step), float{max_zone_dashes});
    for (float i = 0; i < count; ++i)
    {
        const float angle = 2 * pi * i / count + static_cast<float>(view.counter) / 500;
        add_bar(centre + mm_vec2{std::cos(angle), std::sin(angle)} * radius, dash, angle, zone.color);
    }
}

void c_map_renderer::add_marker(const c_map_view_settings& view, const c_map_marker& marker)
{
    using enum c_map_marker::e_style;
    constexpr mm_color8 disc_color = {22, 21, 19, 255};
    mm_vec2 at = to_map_pixels(view, marker.position);
    const float scale =
        marker.scale * (marker.style == pulsing ? 1 + 0.05f * std::sin(static_cast<float>(view.counter) / 10) : 1);
    if (stays_in_sight(marker))
    {
        const mm_vec2 shown_at = keep_in_sight(view, at), way = at - shown_at;
        if (way.x != 0 || way.y != 0)
            add_sprite("playercircle", shown_at, scale * 1.3f, disc_color, std::atan2(-way.x, way.y));
        at = shown_at;
    }
    if (!is_near_view(view, at, marker_pixels))
        return;
    if (marker.style == pulsing)
        add_sprite("targetcircle", at, scale, marker.color);
    else if (marker.style != plain)
        add_sprite("circle", at, scale, disc_color);
    if (marker.style == heading)
        add_sprite("playercircle", at, scale * 1.3f, marker.color, -marker.heading);
    const bool is_on_pointer = marker.style == heading;
    add_sprite(marker.sprite, at, scale * (is_on_pointer ? 0.45f : 0.6f), is_on_pointer ? disc_color : marker.color);
}

const std::vector<mm_ui_drawing>& c_map_renderer::build_drawings(const c_map_view_settings& view)
{
    drawings.clear();
    if (view.show_overlay)
        add_texture(view, overlay, overlay_area);
    if (data && view.show_labels)
        for (const auto* const labels : {&data->labels, &data->custom_labels})
            for (const c_map_text_label& label : *labels)
                add_label(view, label);
    if (view.show_fog) // The tiles run from -128 to 127.
        add_texture(view, fog, {{-map_tile_side / 2, 0, -map_tile_side / 2}, fog_size * map_tile_side});
    for (const c_map_line_marker& line : view.lines)
    {
        const mm_vec2 start = to_map_pixels(view, line.start), way = to_map_pixels(view, line.end) - start;
        add_bar(start + way * 0.5f, {std::hypot(way.x, way.y), 4 * line.width}, std::atan2(way.y, way.x), line.color);
    }
    for (const c_map_zone_marker& zone : view.zones)
        add_zone(view, zone);
    for (const c_map_marker& marker : view.markers)
        add_marker(view, marker);
    return drawings;
}

// ---- OpenGL ----

static void set_flat_render_state()
{
    mm_render_state::set_depth(false, false);
    mm_render_state::set_cull_enabled(false);
    mm_render_state::set_blend_enabled(true);
    mm_render_state::set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one_minus_source_alpha);
}

// `layers` are pairs of a tile layer and its tint slot.
void c_map_renderer::draw_layers(const c_map_view_settings& view,
                                 std::initializer_list<std::pair<uint32_t, uint32_t>> layers)
{
    const mm_material_basic& material = root.drawer->material_basic;
    if (!data || !material.bind(mat4_init_from_mat4d(view.camera.get_view_projection())))
        return;
    set_flat_render_state();
    for (const auto& [layer, tint] : layers)
        for (const c_map_render_data::tile& tile : data->tiles)
            if (const auto& mesh = tile.layers[layer].object; mesh && mesh->resource && is_tile_in_view(view, tile))
                material.draw_indexed(*mesh->resource, get_tile_matrix(tile), 1, view.tints[tint]);
    material.unbind();
}

void c_map_renderer::draw_contours(const c_map_view_settings& view)
{
    const mm_material_basic_texture& material = root.drawer->material_basic_texture;
    if (!data || !material.bind(mat4_init_from_mat4d(view.camera.get_view_projection())))
        return;
    set_flat_render_state();
    for (const c_map_render_data::tile& tile : data->tiles)
        for (size_t i = 0; i < tile.contours.size(); ++i)
            if (const auto& mesh = tile.contours[i].object; mesh && mesh->resource && is_tile_in_view(view, tile))
                material.draw_indexed(*mesh->resource, i % 2 == 0 ? *solid_line : *dashed_line, get_tile_matrix(tile),
                                      1, view.tints[0]);
    material.unbind();
}

void c_map_renderer::draw_records(const c_map_view_settings& view)
{
    const mm_vec2 half = get_half_pixels(view);
    mm_mat4 projection;
    mat4_set_scale(projection, 1 / half.x, 1 / half.y, 1);
    root.drawer->draw(drawings, projection);
}

void c_map_renderer::render(const c_map_view_settings& view, mm_color8 sea_color)
{
    if (solid_line->gl_texture == 0) // The resource manager hasn't run with an OpenGL context yet.
        return;
    glClearColor(sea_color.r / 255.0f, sea_color.g / 255.0f, sea_color.b / 255.0f, sea_color.a / 255.0f);
    glClear(GL_COLOR_BUFFER_BIT);
    mm_render_state::clear_depth();
    if (!std::isfinite(view.camera.height) || view.camera.height <= 0)
        return;
    draw_layers(view, {{10, 11}});
    if (view.show_detail_layers)
        draw_layers(view, {{9, 10}, {8, 9}, {7, 8}});
    if (view.show_grid)
    {
        drawings.clear();
        add_grid(view);
        draw_records(view);
    }
    draw_layers(view, {{0, 6}, {2, 3}, {5, 4}, {6, 5}, {1, 2}, {4, 7}, {3, 8}});
    if (view.show_line_pieces)
        draw_contours(view);
    build_drawings(view);
    draw_records(view);
}
