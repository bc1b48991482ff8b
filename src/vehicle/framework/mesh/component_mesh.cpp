#include "vehicle/framework/mesh/component_mesh.h"

#include <cstdlib>

#include "foundation/io/file_system.h"
#include "render/base/resources/mesh_file.h"

namespace
{
struct c_mesh_color_key
{
    mm_color8 from, to;
};

// Mesh files mark glowing parts with this orange; they are drawn in pure red.
constexpr c_mesh_color_key glow = {{0xFF, 0x64, 0x31, 0xFF}, {0xFF, 0x00, 0x00, 0xFF}};

// Placeholder colors (within 2 per channel) that are replaced by the component's three colors.
constexpr mm_color8 color_places[] = {{255, 125, 0}, {155, 125, 0}, {55, 125, 0}};

mm_color8 paint(const mm_color8& color, const c_component_colors& colors)
{
    const mm_color8* const replacements[] = {&colors.a, &colors.b, &colors.c};
    for (size_t i = 0; i < std::size(color_places); ++i)
    {
        const mm_color8& place = color_places[i];
        if (std::abs(color.r - place.r) <= 2 && std::abs(color.g - place.g) <= 2 && std::abs(color.b - place.b) <= 2)
            return *replacements[i];
    }
    return color;
}
} // namespace

bool c_component_mesh::load(mm_file_system& files, const mm_string& path)
{
    mm_buffer file;
    if (files.read_file(mm_file_root::rom, path, file))
    {
        *this = {};
        return false;
    }
    parse(file);
    return true;
}

void c_component_mesh::parse(mm_buffer& file)
{
    mm_mesh_file content;
    content.parse(file, true);
    *this = {};
    loaded = true;
    if (!content.blocks.empty())
        vertices = std::move(content.blocks[0]);
    for (mm_vf_pos_clr_normal& vertex : vertices)
        if (vertex.color == glow.from)
            vertex.color = glow.to;

    const auto is_missing = [this](uint16_t index) { return index >= vertices.size(); };
    if (std::none_of(content.indices.begin(), content.indices.end(), is_missing))
        indices = std::move(content.indices);

    for (const mm_mesh_piece& piece : content.pieces) // the tag is the layer
        if (piece.tag < layer_count)
            pieces[piece.tag].push_back(
                {static_cast<uint16_t>(piece.first_index), static_cast<uint16_t>(piece.index_count), piece.bounds});
}

bool c_component_mesh::raycast(const mm_ray_dir& ray, const mm_mat4d& world_transform, bool reverse_winding,
                               float& out_distance, mm_color8& out_color) const
{
    uint32_t first_vertex;
    if (!raycast_triangles(indices, vertices, ray, world_transform, reverse_winding, out_distance, first_vertex))
        return false;
    out_color = vertices[first_vertex].color;
    return true;
}

static size_t get_end(const c_component_mesh& mesh, const c_component_mesh_piece& piece)
{
    return std::min<size_t>(piece.first_index + piece.index_count, mesh.indices.size());
}

uint32_t c_component_mesh::get_build_vertex_count() const
{
    size_t count = 0;
    for (const std::vector<c_component_mesh_piece>& layer : pieces)
        for (const c_component_mesh_piece& piece : layer)
            count += std::max<size_t>(get_end(*this, piece), piece.first_index) - piece.first_index;
    return static_cast<uint32_t>(count);
}

void c_component_mesh::append_pieces_to_build_data(uint32_t layer, const mm_mat4& transform, bool reverse,
                                                   const c_component_colors& colors, c_mesh_build_data& out) const
{
    for (const c_component_mesh_piece& piece : pieces[layer])
    {
        const size_t base = out.vertices.size();
        const size_t end = get_end(*this, piece);
        for (size_t i = piece.first_index; i < end; ++i)
        {
            const mm_vf_pos_clr_normal& vertex = vertices[indices[i]];
            out.vertices.push_back({transform * vertex.position, paint(vertex.color, colors),
                                    mat4_transform_vector(transform, vertex.normal)});
        }
        const size_t count = out.vertices.size() - base;
        for (size_t i = 0; i < count; ++i)
            out.indices.push_back(static_cast<uint16_t>(base + (reverse ? count - 1 - i : i)));
    }
}

void c_component_mesh::add_pieces_to_render_list(c_mesh_render_list& list, uint32_t layer,
                                                 const mm_mat4d& world_transform, const mm_mat4d& second_transform,
                                                 bool cull_front, const c_component_colors& colors, bool flag_1,
                                                 float value, bool option) const
{
    for (const c_component_mesh_piece& piece : pieces[layer])
    {
        c_mesh_render_instance& instance = list.emplace_back();
        instance.mesh = this;
        instance.world_transform = world_transform;
        instance.second_transform = second_transform;
        instance.first_index = piece.first_index;
        instance.index_count = piece.index_count;
        instance.layer = layer;
        instance.colors = colors;
        instance.cull_front = cull_front;
        instance.is_colored = true;
        instance.flag_1 = flag_1;
        instance.bounds = aabb_transform(world_transform, piece.bounds);
        instance.value = value;
        instance.option = option;
    }
}

void c_component_mesh::add_all_pieces_to_render_list(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                     const mm_mat4d& second_transform, bool cull_front,
                                                     const c_component_colors& colors, bool flag_1, bool option) const
{
    for (uint32_t layer = 0; layer < layer_count; ++layer)
        add_pieces_to_render_list(list, layer, world_transform, second_transform, cull_front, colors, flag_1, 5,
                                  option && layer == 0);
}
