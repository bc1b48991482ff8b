// The developer's views of the sea routes on the map.
#pragma once

#include "ui/screens/map/map_view.h"

// Bits of the debug drawing flags.
constexpr uint32_t debug_flag_path_nodes = 0x20000, debug_flag_path_finding = 0x40000;

// Adds a line for each link of the path graph in the view.
void add_path_graph_lines(const c_scene& scene, c_map_view_settings& view);
// Adds the route from the view's center to the waypoint: green if it gets there, else red.
void add_route_lines(const c_scene& scene, const mm_vec3d& waypoint, c_map_view_settings& view);
