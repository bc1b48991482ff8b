#include "vehicle/body/hull/hull_tree.h"

#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{

struct part
{
    uint32_t path = 0; // Morton code: three bits per level, the root's child index in the highest bits
    mm_vec3 min, max;
    mm_vec3d weighted_center;
    float volume = 0;
    c_voxel_face face;
};

uint32_t path_of(const mm_vec3i& voxel)
{
    uint32_t path = 0;
    for (uint32_t level = 0; level < c_hull_tree::voxel_level; ++level)
        for (uint32_t axis = 0; axis < 3; ++axis)
            path |= (static_cast<uint32_t>(voxel[axis] + 512) >> level & 1) << (3 * level + 2 - axis);
    return path;
}

uint32_t path_to_level(uint32_t path, uint32_t level)
{
    return path >> 3 * (c_hull_tree::voxel_level - level);
}

class tree_builder
{
public:
    tree_builder(std::vector<part> all_parts, uint32_t first_level, uint32_t last_level, bool has_faces)
        : parts(std::move(all_parts)), first_level(first_level), last_level(last_level), has_faces(has_faces)
    {
        std::stable_sort(parts.begin(), parts.end(), [](const part& a, const part& b) { return a.path < b.path; });
        if (!parts.empty())
            add_parts(0, parts.size(), 0);
    }

    c_hull_tree tree;

private:
    // Adds the subtree for parts [begin, end), which all lie in one cube of this level.
    void add_parts(size_t begin, size_t end, uint32_t level)
    {
        while (level < last_level &&
               path_to_level(parts[begin].path, level + 1) == path_to_level(parts[end - 1].path, level + 1))
            ++level; // skip nodes that have a single child
        const bool has_node = level >= first_level;
        const size_t index = tree.nodes.size();
        if (has_node)
            add_node(begin, end);
        for (size_t child = begin; level < last_level && child < end;)
        {
            const uint32_t path = path_to_level(parts[child].path, level + 1);
            size_t child_end = child;
            while (child_end < end && path_to_level(parts[child_end].path, level + 1) == path)
                ++child_end;
            add_parts(child, child_end, level + 1);
            child = child_end;
        }
        if (has_node)
            tree.nodes[index].next = static_cast<uint32_t>(tree.nodes.size());
    }

    void add_node(size_t begin, size_t end)
    {
        mm_vec3 min = parts[begin].min, max = parts[begin].max;
        mm_vec3d weighted_center;
        double volume = 0;
        for (size_t i = begin; i < end; ++i)
        {
            for (uint32_t axis = 0; axis < 3; ++axis)
            {
                min[axis] = std::min(min[axis], parts[i].min[axis]);
                max[axis] = std::max(max[axis], parts[i].max[axis]);
            }
            weighted_center += parts[i].weighted_center;
            volume += parts[i].volume;
        }
        c_hull_tree_node& node = tree.nodes.emplace_back();
        node.center = (min + max) / 2;
        node.half_extents = (max - min) / 2;
        if (has_faces)
            return add_faces(node, begin, end);
        node.centroid = vec3_init_from_vec3d(weighted_center / volume);
        node.volume = static_cast<float>(volume);
    }

    void add_faces(c_hull_tree_node& node, size_t begin, size_t end)
    {
        c_hull_tree_face sums[voxel_face_kind_count];
        for (size_t i = begin; i < end; ++i)
        {
            const c_voxel_face& face = parts[i].face;
            const float area = voxel_face_kind_area(face.kind);
            const mm_vec3& reference_point = get_voxel_face_table().kinds[face.kind].reference_point;
            sums[face.kind].center += (voxel_to_position(face.voxel()) + reference_point) * area;
            sums[face.kind].area += area;
        }
        node.first_face = static_cast<uint32_t>(tree.faces.size());
        for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
            if (sums[kind].area > 0)
                tree.faces.push_back({sums[kind].center / sums[kind].area, sums[kind].area, kind});
        node.face_count = static_cast<uint32_t>(tree.faces.size()) - node.first_face;
    }

    std::vector<part> parts;
    uint32_t first_level;
    uint32_t last_level;
    bool has_faces;
};

constexpr mm_vec3 half_voxel = {voxel_size / 2, voxel_size / 2, voxel_size / 2};

} // namespace

c_hull_tree c_hull_tree::of_volume(std::span<const c_voxel_run> runs, uint32_t last_level)
{
    // Split each run at the borders of the leaf nodes.
    const int32_t node_size = 1 << (voxel_level - last_level);
    std::vector<part> parts;
    for (const c_voxel_run& run : runs)
    {
        for (int32_t z = run.first_z; z <= run.last_z;)
        {
            const int32_t last_z = std::min<int32_t>(run.last_z, z | (node_size - 1));
            part& added = parts.emplace_back();
            added.path = path_of({run.x, run.y, z});
            added.min = voxel_to_position({run.x, run.y, z}) - half_voxel;
            added.max = voxel_to_position({run.x, run.y, last_z}) + half_voxel;
            added.volume = run.is_half ? voxel_volume / 2 : voxel_volume * static_cast<float>(last_z - z + 1);
            added.weighted_center = vec3d_init_from_vec3((added.min + added.max) / 2) * added.volume;
            z = last_z + 1;
        }
    }
    return std::move(tree_builder(std::move(parts), 0, last_level, false).tree);
}

c_hull_tree c_hull_tree::of_faces(std::span<const c_voxel_face> faces, uint32_t first_level, uint32_t last_level)
{
    std::vector<part> parts;
    for (const c_voxel_face& face : faces)
    {
        part& added = parts.emplace_back();
        added.path = path_of(face.voxel());
        added.min = voxel_to_position(face.voxel()) - half_voxel;
        added.max = voxel_to_position(face.voxel()) + half_voxel;
        added.face = face;
    }
    return std::move(tree_builder(std::move(parts), first_level, last_level, true).tree);
}
