#include "world_objects/ropes/rope_mesh.h"

#include "foundation/math/values.h"
#include "physics/joints/physics_rope.h"

namespace
{
// The center of a cross-section and the offsets of its corners.
struct c_rope_section
{
    mm_vec3 center;
    mm_vec3 corners[c_rope_mesh::side_count];
};

c_rope_section get_rope_section(const mm_physics_rope& rope, uint32_t node, float width, const mm_vec3d& origin)
{
    // The ends are taken from the anchors, so that the tube meets the hooks exactly.
    const uint32_t last = rope.nodes.count() - 1;
    const auto get_point = [&](uint32_t i)
    {
        mm_vec3d point = rope.nodes[i].position;
        if ((i == 0 || i == last) && rope.get_anchor_count() == 2)
            rope.get_anchor_position(point, i == 0 ? 0 : 1);
        return point;
    };
    const uint32_t from = min(node, last - 1);
    const mm_vec3 direction = vec3_normalized(vec3_init_from_vec3d(get_point(from + 1) - get_point(from)));
    const mm_vec3 reference = std::abs(direction.y) < 0.9f ? mm_vec3{0, 1, 0} : mm_vec3{1, 0, 0};
    const mm_vec3 a = vec3_normalized(vec3_cross(direction, reference)) * width;
    const mm_vec3 b = vec3_cross(direction, a);
    return {vec3_init_from_vec3d(get_point(node) - origin), {a, a / 2 + b, -a / 2 + b, -a, -a / 2 - b, a / 2 - b}};
}
} // namespace

void c_rope_mesh::build(const mm_physics_rope& rope, mm_color8 color, float width)
{
    constexpr double max_reach = 1000; // meters

    const uint32_t node_count = rope.nodes.count();
    const mm_vec3d& start_position = rope.nodes[0].position;
    const bool has_previous_vertices = !vertices.empty() && vec3d_distance(start_position, origin) < max_reach;
    if (!has_previous_vertices)
        origin = start_position;
    vertices.resize(node_count * vertices_per_node);
    c_rope_vertex* vertex = vertices.data();
    const auto add = [&](const c_rope_section& section, uint32_t corner)
    {
        const mm_vec3& offset = section.corners[corner % side_count];
        const mm_vec3 position = section.center + offset;
        *vertex = {position, color, vec3_normalized(offset),
                   has_previous_vertices ? position - vertex->position : mm_vec3()};
        ++vertex;
    };
    c_rope_section start = get_rope_section(rope, 0, width, origin);
    for (uint32_t node = 0; node < node_count; ++node)
    {
        const c_rope_section end = get_rope_section(rope, min(node + 1, node_count - 1), width, origin);
        for (uint32_t side = 0; side < side_count; ++side)
        {
            add(start, side);
            add(start, side + 1);
            add(end, side + 1);
            add(end, side);
        }
        start = end;
    }
}

void c_rope_mesh::upload(c_resource_manager_deferred& resources)
{
    const uint32_t quad_count = static_cast<uint32_t>(vertices.size()) / 4;
    const bool is_new = !geometry.get().object;
    mm_geometry_data<c_rope_vertex> data(quad_count * 4, is_new ? quad_count * 6 : 0);
    std::copy(vertices.begin(), vertices.end(), data.get_vertices());
    if (!is_new)
        return resources.update_object_geometry_vertices(geometry.get(), data);
    data.fill_quad_indices(quad_count);
    resources.create_geometry(geometry.bind(resources));
    resources.update_object_geometry(geometry.get(), data);
}
