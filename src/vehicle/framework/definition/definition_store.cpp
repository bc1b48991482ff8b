#include "vehicle/framework/definition/definition_store.h"

#include <btBulletCollisionCommon.h>

#include "physics/library/library_setup.h"
#include "vehicle/body/voxels/voxel_grid.h"

c_definition_store::c_definition_store() = default;

c_definition_store::~c_definition_store()
{
    for (const std::function<void()>& destroy : destructors)
        destroy();
}

void* c_definition_store::allocate(size_t size, size_t alignment)
{
    constexpr size_t block_size = 256 << 10;

    void* start = unused.data();
    size_t room = unused.size();
    if (!std::align(alignment, size, start, room))
    {
        room = std::max(size, block_size);
        start = blocks.emplace_back(std::make_unique_for_overwrite<std::byte[]>(room)).get();
    }
    unused = {static_cast<std::byte*>(start) + size, room - size};
    return start;
}

void* c_definition_store::keep_bytes(std::span<const std::byte> bytes, size_t alignment)
{
    return std::memcpy(allocate(bytes.size(), alignment), bytes.data(), bytes.size());
}

std::string_view c_definition_store::keep_text(std::string_view text)
{
    char* const copy = static_cast<char*>(allocate(text.size() + 1, 1));
    copy[text.copy(copy, text.size())] = 0;
    return {copy, text.size()};
}

const c_component_mesh* c_definition_store::get_mesh(mm_file_system& files, const mm_string& path)
{
    const auto [found, is_new] = meshes.try_emplace(path);
    if (is_new)
        found->second.load(files, path);
    return &found->second;
}

std::vector<const c_component_mesh*> c_definition_store::get_meshes() const
{
    std::vector<const c_component_mesh*> all;
    for (const auto& [path, mesh] : meshes)
        all.push_back(&mesh);
    return all;
}

// Block types: 0 is the box, followed by wedge, corner and inner corner in lengths of 1, 2 and 4 voxels.
static std::unique_ptr<btConvexShape> build_block_shape(uint32_t block_type, uint8_t mirror_bits)
{
    prepare_physics_library();
    if (block_type == 0)
        return std::make_unique<btBoxShape>(btVector3(voxel_size / 2, voxel_size / 2, voxel_size / 2));

    const mm_vec3 signs = vec3i_to_vec3(mirror_signs_from_flags(mirror_bits));
    const mm_vec3 a = signs * (voxel_size / 2);
    const float voxels = static_cast<float>(1 << (block_type - 1) / 3);
    const float far_end = (0.5f - voxels) * voxel_size * signs.z;
    // A corner uses the first four points, a wedge the first six and an inner corner all seven.
    const btVector3 corners[] = {{-a.x, -a.y, a.z}, {a.x, -a.y, a.z},     {-a.x, a.y, a.z},    {-a.x, -a.y, far_end},
                                 {a.x, a.y, a.z},   {a.x, -a.y, far_end}, {-a.x, a.y, far_end}};
    constexpr int corner_counts[] = {6, 4, 7};
    return std::make_unique<btConvexHullShape>(corners[0].m_floats, corner_counts[(block_type - 1) % 3],
                                               sizeof(btVector3));
}

btConvexShape* c_definition_store::get_block_shape(uint32_t block_type, uint8_t mirror_bits)
{
    if (block_type >= block_type_count)
        return nullptr;
    std::unique_ptr<btConvexShape>& shape = block_shapes[block_type][mirror_bits];
    if (!shape)
        shape = build_block_shape(block_type, mirror_bits);
    return shape.get();
}

btConvexShape* c_definition_store::add_box_shape(const mm_vec3& half_extents)
{
    prepare_physics_library();
    const btVector3 size(half_extents.x, half_extents.y, half_extents.z);
    return box_shapes.emplace_back(std::make_unique<btBoxShape>(size)).get();
}
