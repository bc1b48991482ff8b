#include "vehicle/body/voxels/voxel_face_table.h"

#include "foundation/math/values.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{

struct face_kind
{
    mm_vec3i normal;
    uint32_t mate;
    mm_vec3i corners[6]; // half voxels from the voxel's center, as many as the family has
};

struct face_family
{
    voxel_face_kind first_kind;
    uint32_t kind_count;
    uint32_t corner_count;
    uint32_t first_edge; // of corner 0 of its first kind; those of its other kinds follow, then those of corner 1
};

constexpr face_family face_families[] = {
    {0, 6, 4, 0}, {6, 24, 3, 24}, {30, 12, 6, 96}, {42, 8, 6, 168}, {50, 8, 6, 216}};

// clang-format off
constexpr face_kind face_kinds[voxel_face_kind_count] = {
    {{1, 0, 0}, 1, {{1, 1, -1}, {1, -1, -1}, {1, -1, 1}, {1, 1, 1}}},
    {{-1, 0, 0}, 0, {{-1, -1, -1}, {-1, 1, -1}, {-1, 1, 1}, {-1, -1, 1}}},
    {{0, 1, 0}, 3, {{-1, 1, -1}, {1, 1, -1}, {1, 1, 1}, {-1, 1, 1}}},
    {{0, -1, 0}, 2, {{1, -1, -1}, {-1, -1, -1}, {-1, -1, 1}, {1, -1, 1}}},
    {{0, 0, 1}, 5, {{-1, 1, 1}, {1, 1, 1}, {1, -1, 1}, {-1, -1, 1}}},
    {{0, 0, -1}, 4, {{-1, -1, -1}, {1, -1, -1}, {1, 1, -1}, {-1, 1, -1}}},
    {{1, 0, 0}, 7, {{1, 1, -1}, {1, -1, -1}, {1, 0, 0}}},
    {{-1, 0, 0}, 6, {{-1, -1, -1}, {-1, 1, -1}, {-1, 0, 0}}},
    {{0, 1, 0}, 9, {{-1, 1, -1}, {1, 1, -1}, {0, 1, 0}}},
    {{0, -1, 0}, 8, {{1, -1, -1}, {-1, -1, -1}, {0, -1, 0}}},
    {{0, 0, 1}, 23, {{-1, 1, 1}, {1, 1, 1}, {0, 0, 1}}},
    {{0, 0, -1}, 22, {{-1, -1, -1}, {1, -1, -1}, {0, 0, -1}}},
    {{1, 0, 0}, 25, {{1, 1, 1}, {1, 1, -1}, {1, 0, 0}}},
    {{-1, 0, 0}, 24, {{-1, -1, 1}, {-1, -1, -1}, {-1, 0, 0}}},
    {{0, 1, 0}, 27, {{-1, 1, 1}, {-1, 1, -1}, {0, 1, 0}}},
    {{0, -1, 0}, 26, {{1, -1, 1}, {1, -1, -1}, {0, -1, 0}}},
    {{0, 0, 1}, 17, {{-1, -1, 1}, {-1, 1, 1}, {0, 0, 1}}},
    {{0, 0, -1}, 16, {{-1, 1, -1}, {-1, -1, -1}, {0, 0, -1}}},
    {{1, 0, 0}, 19, {{1, -1, 1}, {1, 1, 1}, {1, 0, 0}}},
    {{-1, 0, 0}, 18, {{-1, 1, 1}, {-1, -1, 1}, {-1, 0, 0}}},
    {{0, 1, 0}, 21, {{1, 1, 1}, {-1, 1, 1}, {0, 1, 0}}},
    {{0, -1, 0}, 20, {{-1, -1, 1}, {1, -1, 1}, {0, -1, 0}}},
    {{0, 0, 1}, 11, {{1, -1, 1}, {-1, -1, 1}, {0, 0, 1}}},
    {{0, 0, -1}, 10, {{1, 1, -1}, {-1, 1, -1}, {0, 0, -1}}},
    {{1, 0, 0}, 13, {{1, -1, -1}, {1, -1, 1}, {1, 0, 0}}},
    {{-1, 0, 0}, 12, {{-1, 1, -1}, {-1, 1, 1}, {-1, 0, 0}}},
    {{0, 1, 0}, 15, {{1, 1, -1}, {1, 1, 1}, {0, 1, 0}}},
    {{0, -1, 0}, 14, {{-1, -1, -1}, {-1, -1, 1}, {0, -1, 0}}},
    {{0, 0, 1}, 29, {{1, 1, 1}, {1, -1, 1}, {0, 0, 1}}},
    {{0, 0, -1}, 28, {{1, -1, -1}, {1, 1, -1}, {0, 0, -1}}},
    {{0, 1, -1}, 36, {{-1, -1, -1}, {1, -1, -1}, {1, 0, 0}, {1, 1, 1}, {-1, 1, 1}, {-1, 0, 0}}},
    {{-1, 1, 0}, 37, {{-1, -1, 1}, {-1, -1, -1}, {0, 0, -1}, {1, 1, -1}, {1, 1, 1}, {0, 0, 1}}},
    {{0, 1, 1}, 38, {{1, -1, 1}, {-1, -1, 1}, {-1, 0, 0}, {-1, 1, -1}, {1, 1, -1}, {1, 0, 0}}},
    {{1, 1, 0}, 39, {{1, -1, -1}, {1, -1, 1}, {0, 0, 1}, {-1, 1, 1}, {-1, 1, -1}, {0, 0, -1}}},
    {{1, 0, -1}, 40, {{1, -1, 1}, {1, 1, 1}, {0, 1, 0}, {-1, 1, -1}, {-1, -1, -1}, {0, -1, 0}}},
    {{-1, 0, -1}, 41, {{1, -1, -1}, {1, 1, -1}, {0, 1, 0}, {-1, 1, 1}, {-1, -1, 1}, {0, -1, 0}}},
    {{0, -1, 1}, 30, {{-1, 1, 1}, {1, 1, 1}, {1, 0, 0}, {1, -1, -1}, {-1, -1, -1}, {-1, 0, 0}}},
    {{1, -1, 0}, 31, {{1, 1, 1}, {1, 1, -1}, {0, 0, -1}, {-1, -1, -1}, {-1, -1, 1}, {0, 0, 1}}},
    {{0, -1, -1}, 32, {{-1, -1, 1}, {1, -1, 1}, {1, 0, 0}, {1, 1, -1}, {-1, 1, -1}, {-1, 0, 0}}},
    {{-1, -1, 0}, 33, {{1, -1, 1}, {1, -1, -1}, {0, 0, -1}, {-1, 1, -1}, {-1, 1, 1}, {0, 0, 1}}},
    {{-1, 0, 1}, 34, {{1, 1, 1}, {1, -1, 1}, {0, -1, 0}, {-1, -1, -1}, {-1, 1, -1}, {0, 1, 0}}},
    {{1, 0, 1}, 35, {{-1, -1, 1}, {-1, 1, 1}, {0, 1, 0}, {1, 1, -1}, {1, -1, -1}, {0, -1, 0}}},
    {{1, 1, -1}, 50, {{1, -1, 1}, {0, 0, 1}, {-1, 1, 1}, {-1, 0, 0}, {-1, -1, -1}, {0, -1, 0}}},
    {{-1, 1, -1}, 51, {{1, -1, -1}, {1, 0, 0}, {1, 1, 1}, {0, 0, 1}, {-1, -1, 1}, {0, -1, 0}}},
    {{-1, 1, 1}, 52, {{-1, -1, -1}, {0, 0, -1}, {1, 1, -1}, {1, 0, 0}, {1, -1, 1}, {0, -1, 0}}},
    {{1, 1, 1}, 53, {{-1, -1, 1}, {-1, 0, 0}, {-1, 1, -1}, {0, 0, -1}, {1, -1, -1}, {0, -1, 0}}},
    {{-1, -1, 1}, 54, {{-1, 1, -1}, {0, 1, 0}, {1, 1, 1}, {1, 0, 0}, {1, -1, -1}, {0, 0, -1}}},
    {{1, -1, 1}, 55, {{-1, 1, 1}, {0, 1, 0}, {1, 1, -1}, {0, 0, -1}, {-1, -1, -1}, {-1, 0, 0}}},
    {{1, -1, -1}, 56, {{-1, 1, -1}, {-1, 0, 0}, {-1, -1, 1}, {0, 0, 1}, {1, 1, 1}, {0, 1, 0}}},
    {{-1, -1, -1}, 57, {{1, 1, -1}, {0, 1, 0}, {-1, 1, 1}, {0, 0, 1}, {1, -1, 1}, {1, 0, 0}}},
    {{-1, -1, 1}, 42, {{-1, -1, -1}, {-1, 0, 0}, {-1, 1, 1}, {0, 0, 1}, {1, -1, 1}, {0, -1, 0}}},
    {{1, -1, 1}, 43, {{-1, -1, 1}, {0, 0, 1}, {1, 1, 1}, {1, 0, 0}, {1, -1, -1}, {0, -1, 0}}},
    {{1, -1, -1}, 44, {{1, -1, 1}, {1, 0, 0}, {1, 1, -1}, {0, 0, -1}, {-1, -1, -1}, {0, -1, 0}}},
    {{-1, -1, -1}, 45, {{1, -1, -1}, {0, 0, -1}, {-1, 1, -1}, {-1, 0, 0}, {-1, -1, 1}, {0, -1, 0}}},
    {{1, 1, -1}, 46, {{1, -1, -1}, {1, 0, 0}, {1, 1, 1}, {0, 1, 0}, {-1, 1, -1}, {0, 0, -1}}},
    {{-1, 1, -1}, 47, {{-1, -1, -1}, {0, 0, -1}, {1, 1, -1}, {0, 1, 0}, {-1, 1, 1}, {-1, 0, 0}}},
    {{-1, 1, 1}, 48, {{1, 1, 1}, {0, 0, 1}, {-1, -1, 1}, {-1, 0, 0}, {-1, 1, -1}, {0, 1, 0}}},
    {{1, 1, 1}, 49, {{1, -1, 1}, {0, 0, 1}, {-1, 1, 1}, {0, 1, 0}, {1, 1, -1}, {1, 0, 0}}},
};
// clang-format on

// The rotation that takes one polygon to another, corner by corner.
mm_mat3i rotation_between(const face_kind& from, const face_kind& to, uint32_t corner_count)
{
    for (uint32_t x = 0; x < 6; ++x)
    {
        for (uint32_t y = 0; y < 6; ++y)
        {
            // The normals of the six full faces are the axis directions.
            const mm_vec3i& a = face_kinds[x].normal;
            const mm_vec3i& b = face_kinds[y].normal;
            const mm_vec3i c = {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
            if (c == mm_vec3i{})
                continue;
            const mm_mat3i rotation = {{a, b, c}};
            uint32_t i = 0;
            while (i < corner_count && rotation * from.corners[i] == to.corners[i])
                ++i;
            if (i == corner_count)
                return rotation;
        }
    }
    return {};
}

// In steps of 45 degrees around the edge, from the front of face a to the front of face b.
int32_t turn_between(const voxel_face_edge& a, const voxel_face_edge& b)
{
    const mm_vec3 normal_a = voxel_face_kind_unit_normal(a.kind);
    const mm_vec3 normal_b = voxel_face_kind_unit_normal(b.kind);
    const mm_vec3 along = vec3_normalized(vec3i_to_vec3(a.end - a.start));
    float angle = std::acos(std::clamp(-vec3_dot(normal_a, normal_b), -1.0f, 1.0f));
    if (vec3_dot(vec3_cross(normal_a, along), normal_b) > 0)
        angle = (2 * pi) - angle;
    const int32_t turn = static_cast<int32_t>(std::floor(angle / (2 * pi) * 8 + 0.5f));
    return turn == 0 ? 8 : turn;
}

bool is_quarter(voxel_face_kind kind)
{
    return kind >= 6 && kind < voxel_first_slope_kind;
}

void link_edges(voxel_face_edge& edge, const voxel_face_edge& other)
{
    // Edges that coincide run opposite ways. Their voxels differ by half the difference of the offsets.
    const mm_vec3i difference = edge.end - other.start;
    if (difference != edge.start - other.end || (difference.x | difference.y | difference.z) & 1)
        return;
    edge.links.push_back({turn_between(edge, other), difference / 2, other.id, other.kind});
}

voxel_face_table build_table()
{
    voxel_face_table table;
    voxel_face_edge* edges[voxel_face_edge_count];
    for (const face_family& family : face_families)
    {
        for (uint32_t i = 0; i < family.kind_count; ++i)
        {
            const voxel_face_kind kind = family.first_kind + i;
            const face_kind& polygon = face_kinds[kind];
            voxel_face_kind_entry& entry = table.kinds[kind];
            entry.kind = kind;
            entry.edges.resize(family.corner_count);
            mm_vec3i corner_sum;
            for (uint32_t j = 0; j < family.corner_count; ++j)
            {
                voxel_face_edge& edge = entry.edges[j];
                edge.id = family.first_edge + i + family.kind_count * j;
                edge.kind = kind;
                edge.start = polygon.corners[j];
                edge.end = polygon.corners[(j + 1) % family.corner_count];
                edges[edge.id] = &edge;
                corner_sum += edge.start + edge.end;
            }
            entry.reference_point = vec3i_to_vec3(corner_sum) / static_cast<float>(family.corner_count) * 0.125f;

            constexpr uint32_t templates[] = {2, 8, 30, 43, 51};
            entry.rotation =
                rotation_between(face_kinds[templates[&family - face_families]], polygon, family.corner_count);
        }
    }
    for (uint32_t i = 0; i < voxel_face_edge_count; ++i)
    {
        for (const voxel_face_edge* other : edges)
            link_edges(*edges[i], *other);
        std::stable_sort(edges[i]->links.begin(), edges[i]->links.end(),
                         [](const voxel_face_edge_link& a, const voxel_face_edge_link& b)
                         { return a.turn != b.turn ? a.turn < b.turn : is_quarter(a.kind) && b.kind < 6; });
        table.edges[i] = edges[i];
    }
    return table;
}

} // namespace

const voxel_face_table& get_voxel_face_table()
{
    static const voxel_face_table table = build_table();
    return table;
}

mm_vec3i voxel_face_kind_normal(voxel_face_kind kind)
{
    return kind < voxel_face_kind_count ? face_kinds[kind].normal : mm_vec3i{0, 1, 0};
}

mm_vec3 voxel_face_kind_unit_normal(voxel_face_kind kind)
{
    constexpr float scale[] = {0, 1, 0.70710677f, 0.57735026f};
    const mm_vec3i normal = voxel_face_kind_normal(kind);
    return vec3i_to_vec3(normal) * scale[std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z)];
}

voxel_face_kind voxel_face_kind_mate(voxel_face_kind kind)
{
    return kind < voxel_face_kind_count ? face_kinds[kind].mate : 1;
}

mm_vec3i voxel_face_kind_mate_offset(voxel_face_kind kind)
{
    return kind < voxel_first_slope_kind ? face_kinds[kind].normal : mm_vec3i{};
}

float voxel_face_kind_area(voxel_face_kind kind)
{
    static const float diagonal = std::sqrt(0.125f); // half of a face's
    if (kind < 6)
        return voxel_size * voxel_size;
    if (kind < voxel_first_slope_kind)
        return voxel_size * voxel_size / 4;
    if (kind < 42)
        return diagonal * diagonal;
    return kind < voxel_face_kind_count ? 0.5f * diagonal * std::sqrt(2 * diagonal * diagonal) : 0;
}

const mm_mat3i& voxel_face_kind_rotation(voxel_face_kind kind)
{
    return get_voxel_face_table().kinds[kind].rotation;
}

uint32_t surface_shape_to_face_kinds(const mm_mat3i& matrix, uint32_t shape, const mm_vec3i& direction,
                                     voxel_face_kind& first, voxel_face_kind& second)
{
    const auto find_kind = [&](uint32_t begin, uint32_t end)
    {
        for (voxel_face_kind kind = begin; kind < end; ++kind)
        {
            if (face_kinds[kind].normal == direction)
            {
                first = kind;
                return 1;
            }
        }
        return 0;
    };
    if (shape == 6)
        return find_kind(30, 42);
    if (shape == 7)
        return find_kind(42, 50);
    if (shape == 8)
        return find_kind(50, 58);
    if (shape != 1 && shape != 2 && shape != 4 && shape != 5)
        return 0;

    uint32_t face = 0;
    while (face < 6 && direction[face / 2] != (face % 2 ? -1 : 1))
        ++face;
    if (face == 6)
        return 0;
    first = face;
    if (shape != 2)
        return 1;

    // Half a face is two of its quarters: which ones depends on how the surface is turned on the face.
    const auto along_face = [&, side = voxel_face_kind_rotation(face).columns[2]](const mm_vec3i& v)
    { return v.x * side.x + v.y * side.y + v.z * side.z; };
    const int32_t forward = along_face(matrix.columns[2]);
    const uint32_t quarter = forward == 1 ? 0 : forward == -1 ? 2 : along_face(matrix.columns[0]) == -1 ? 1 : 3;
    first = face + 6 + 6 * quarter;
    second = face + 6 + 6 * ((quarter + 1) % 4);
    return 2;
}

mm_vec3 voxel_face_edge_anchor(uint32_t edge, const mm_vec3i& voxel, const mm_vec3i& point)
{
    const voxel_face_kind kind = get_voxel_face_table().edges[edge]->kind;
    const float distance = kind < voxel_first_slope_kind ? 0.025f : 0.0125f;
    return 0.9f * (vec3i_to_vec3(point) * 0.125f) + voxel_to_position(voxel) +
           vec3i_to_vec3(voxel_face_kind_normal(kind)) * distance;
}
