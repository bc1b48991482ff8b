// Builds the triangles of one chunk of a body.
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/surface_shapes.h"

#include <unordered_set>

namespace
{
constexpr int32_t chunk_side = c_vehicle_body_mesh_chunks::chunk_size;
constexpr uint32_t round_port_shape = 3;

bool covers_whole_side(uint32_t shape)
{
    return shape == 1 || shape == 4 || shape == 5;
}

bool covers_part_of_side(uint32_t shape)
{
    return shape == 2 || (shape >= 9 && shape <= 20);
}

bool is_slope_shape(uint32_t shape)
{
    return (shape >= 6 && shape <= 8) || (shape >= 21 && shape <= 66);
}

// Returns true if each corner of the first surface is also a corner of the second one.
bool corners_coincide(const c_vehicle_component_surface& a, const c_scene_vehicle_component_base& component_a,
                      const c_vehicle_component_surface& b, const c_scene_vehicle_component_base& component_b)
{
    const mm_mat4 place_a = component_a.get_local_transform() * a.get_transform();
    const mm_mat4 place_b = component_b.get_local_transform() * b.get_transform();
    const c_surface_shape_polygon& polygon_a = get_surface_shape_polygon(a.shape);
    const c_surface_shape_polygon& polygon_b = get_surface_shape_polygon(b.shape);
    const auto is_corner_of_b = [&](const mm_vec3& corner_a)
    {
        return std::any_of(polygon_b.vertex, polygon_b.vertex + polygon_b.vertex_count,
                           [&](const mm_vec3& corner_b)
                           { return vec3_length(place_a * corner_a - place_b * corner_b) < 0.001f; });
    };
    return std::all_of(polygon_a.vertex, polygon_a.vertex + polygon_a.vertex_count, is_corner_of_b);
}

// Ports and outlines keep the colors of the face mesh. An outline's vertices come first, except around a port.
bool takes_paint(uint32_t shape, size_t vertex, bool is_outlined)
{
    if (shape == round_port_shape)
        return false;
    if (shape == 4 || shape == 5)
        return vertex <= 7;
    return !is_outlined || vertex >= 2 * get_surface_shape_polygon(shape).vertex_count;
}

class chunk_builder
{
public:
    chunk_builder(const c_scene_vehicle_body& body, const mm_vec3i& origin, bool is_damage_set, bool editor_variant)
        : body(body), is_damage_set(is_damage_set), editor_variant(editor_variant)
    {
        chunk.origin = origin;
        chunk.parts.emplace_back();
    }

    c_vehicle_body_chunk_mesh build()
    {
        mm_ring_queue<c_vehicle_voxel_entry> entries;
        body.voxel_map.query_box(entries, chunk.origin, chunk.origin + mm_vec3i{chunk_side, chunk_side, chunk_side});
        std::unordered_set<const c_scene_vehicle_component_base*> visited;
        for (const c_vehicle_voxel_entry& entry : entries)
            if ((!is_damage_set || entry.component->damage > 0) && visited.insert(entry.component).second)
                add_component(*entry.component);
        return std::move(chunk);
    }

private:
    bool contains(const mm_vec3i& voxel) const
    {
        const mm_vec3i offset = voxel - chunk.origin;
        return std::min({offset.x, offset.y, offset.z}) >= 0 && std::max({offset.x, offset.y, offset.z}) < chunk_side;
    }

    c_vehicle_mesh_part& get_part_with_room(size_t vertex_count)
    {
        if (chunk.parts.back().get_vertex_count() + vertex_count > c_vehicle_mesh_part::max_vertices)
            chunk.parts.emplace_back();
        return chunk.parts.back();
    }

    void add_component(c_scene_vehicle_component_base& component)
    {
        const mm_mat4 placement = component.get_local_transform();
        const mm_color8* const pixels = component.get_sign_pixels();
        const uint32_t canvas_side = component.definition->mirror_bits & 2 ? 3 : 2;
        const std::span<const c_vehicle_component_surface> surfaces = component.get_surfaces();
        for (size_t i = 0; i < surfaces.size(); ++i)
        {
            const c_vehicle_component_surface& surface = surfaces[i];
            const mm_vec3i voxel = component.to_body_voxel(surface.position);
            if ((surface.shape == 0 && !is_damage_set) || !contains(voxel))
                continue;
            const c_scene_vehicle_component_base* const neighbor = body.find_component_at_voxel(
                voxel + component.rotation * voxel_direction_to_vector(surface.orientation));
            if (pixels && surface.orientation == canvas_side)
                add_sign_pixels(*component.definition, placement, surface, pixels);
            else if (!neighbor || neighbor == &component ||
                     !is_surface_hidden_by_neighbour(surface, component, *neighbor))
                add_face(component, placement, i);
        }
        // The origin of some parts is outside of their voxels, and then perhaps in a chunk that doesn't find them.
        const std::span<const c_vehicle_component_voxel> voxels = component.get_voxels();
        if (!voxels.empty() && contains(component.to_body_voxel(voxels.front().position)))
            component.add_to_static_mesh(get_part_with_room(component.get_static_mesh_vertex_count(editor_variant)),
                                         placement, editor_variant);
    }

    void add_face(const c_scene_vehicle_component_base& component, const mm_mat4& placement, size_t index)
    {
        const c_vehicle_component_surface& surface = component.get_surfaces()[index];
        surface.build_mesh(face, editor_variant, false);
        c_mesh_build_data& out = get_part_with_room(face.vertices.size()).streams[0];
        for (const uint16_t corner : face.indices)
            out.indices.push_back(static_cast<uint16_t>(out.vertices.size() + corner));

        constexpr mm_color8 white = {255, 255, 255, 255};
        const mm_color8 paint = index < component.surface_colors.size() ? component.surface_colors[index] : white;
        const mm_color8 damage = {static_cast<uint8_t>(std::min(component.damage, 255u)), 255, 255, 255};
        for (size_t i = 0; i < face.vertices.size(); ++i)
        {
            const mm_vf_pos_clr_normal& vertex = face.vertices[i];
            const mm_color8 color = is_damage_set                                   ? damage
                                    : takes_paint(surface.shape, i, editor_variant) ? paint
                                                                                    : vertex.color;
            out.vertices.push_back(
                {placement * vertex.position, color, mat4_transform_vector(placement, vertex.normal)});
        }
    }

    // The canvas is the +y side of the unmirrored definition, with pixel (u, v) at u along x and v along z.
    void add_sign_pixels(const c_vehicle_component_definition& definition, const mm_mat4& placement,
                         const c_vehicle_component_surface& surface, const mm_color8* pixels)
    {
        constexpr uint32_t side = 9;
        const mm_vec3 signs = vec3i_to_vec3(definition.get_mirror_signs());
        const mm_vec3 normal = mat4_transform_vector(placement, {0, signs.y, 0});
        const auto edge = [](uint32_t i) { return (static_cast<float>(i) / side - 0.5f) * voxel_size; };
        for (uint32_t u = 0; u < side; ++u)
            for (uint32_t v = 0; v < side; ++v)
            {
                c_mesh_build_data& out = get_part_with_room(4).streams[0];
                constexpr uint16_t corners[2][6] = {{0, 2, 1, 2, 0, 3}, {0, 1, 2, 2, 3, 0}};
                for (const uint16_t corner : corners[definition.mirror_flips_winding()])
                    out.indices.push_back(static_cast<uint16_t>(out.vertices.size() + corner));
                for (const auto& [x, z] : {std::pair{u, v}, {u, v + 1}, {u + 1, v + 1}, {u + 1, v}})
                {
                    const mm_vec3 point = {edge(x) * signs.x, voxel_size / 2 * signs.y, edge(z) * signs.z};
                    out.vertices.push_back(
                        {placement * (voxel_to_position(surface.position) + point), pixels[u + side * v], normal});
                }
            }
    }

    const c_scene_vehicle_body& body;
    const bool is_damage_set;
    const bool editor_variant;
    c_vehicle_body_chunk_mesh chunk;
    c_mesh_build_data face; // scratch
};
} // namespace

bool is_surface_hidden_by_neighbour(const c_vehicle_component_surface& surface,
                                    const c_scene_vehicle_component_base& component,
                                    const c_scene_vehicle_component_base& neighbor)
{
    const mm_vec3i direction = component.rotation * voxel_direction_to_vector(surface.orientation);
    const mm_vec3i beyond = component.to_body_voxel(surface.position) + direction;
    for (const c_vehicle_component_surface& other : neighbor.get_surfaces())
    {
        if (is_slope_shape(other.shape) || neighbor.to_body_voxel(other.position) != beyond ||
            neighbor.rotation * voxel_direction_to_vector(other.orientation) + direction != mm_vec3i{})
            continue;
        if (covers_whole_side(surface.shape))
            return covers_whole_side(other.shape);
        if (surface.shape == round_port_shape)
            return covers_whole_side(other.shape) || other.shape == round_port_shape;
        if (covers_part_of_side(surface.shape))
            return covers_whole_side(other.shape) ||
                   (covers_part_of_side(other.shape) && corners_coincide(surface, component, other, neighbor));
        return !is_slope_shape(surface.shape);
    }
    return false;
}

c_vehicle_body_chunk_mesh build_main_chunk(const c_scene_vehicle_body& body, const mm_vec3i& origin,
                                           bool editor_variant)
{
    return chunk_builder(body, origin, false, editor_variant).build();
}

c_vehicle_body_chunk_mesh build_damage_chunk(const c_scene_vehicle_body& body, const mm_vec3i& origin)
{
    return chunk_builder(body, origin, true, false).build();
}
