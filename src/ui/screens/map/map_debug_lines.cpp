#include "ui/screens/map/map_debug_lines.h"

#include "scene/scene.h"
#include "tiles/layout/path_graph.h"
#include "tiles/tile_streaming_manager.h"

static constexpr float debug_line_width = 0.5f;

void add_path_graph_lines(const c_scene& scene, c_map_view_settings& view)
{
    constexpr size_t max_lines = 20000; // Bounds a frame's work when the view shows the whole world.
    constexpr mm_color8 sea_color = {255, 0, 255, 64}, addon_color = {128, 255, 0, 64};
    const std::vector<c_path_graph::path_node>& nodes = scene.tiles->path_graph->nodes;
    const auto get_position = [](const c_path_graph::path_node& node) {
        return mm_vec3d{node.position.x, 0, node.position.y};
    };
    const auto is_in_view = [&](const c_path_graph::path_node& node)
    {
        const mm_vec2 point = view.camera.to_screen(get_position(node));
        return std::abs(point.x) <= 1 && std::abs(point.y) <= 1;
    };
    for (uint32_t i = 0; i < nodes.size(); ++i)
    {
        const c_path_graph::path_node& node = nodes[i];
        if (!is_in_view(node) || node.has_tag("size=null"))
            continue;
        for (const c_path_graph::link& link : node.links)
        {
            const c_path_graph::path_node& target = nodes[link.target];
            const bool is_drawn_from_there = link.target < i && is_in_view(target);
            if (is_drawn_from_there || target.has_tag("size=null"))
                continue;
            if (view.lines.size() >= max_lines)
                return;
            view.lines.push_back({get_position(node), get_position(target),
                                  node.is_from_addon || target.is_from_addon ? addon_color : sea_color,
                                  debug_line_width});
        }
    }
}

void add_route_lines(const c_scene& scene, const mm_vec3d& waypoint, c_map_view_settings& view)
{
    const auto to_point = [](const mm_vec3d& position) {
        return mm_vec2{static_cast<float>(position.x), static_cast<float>(position.z)};
    };
    mm_ring_queue<mm_vec2> route;
    const bool is_found = scene.tiles->find_ocean_path(to_point(view.camera.centre), to_point(waypoint), route, {}, {});
    const mm_color8 color = is_found ? mm_color8{0, 255, 0, 255} : mm_color8{255, 0, 0, 255};
    mm_vec3d start = view.camera.centre;
    for (const mm_vec2& point : route)
    {
        const mm_vec3d end = {point.x, 0, point.y};
        view.lines.push_back({start, end, color, debug_line_width});
        start = end;
    }
}
