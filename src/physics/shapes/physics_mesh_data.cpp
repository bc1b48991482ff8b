#include "physics/shapes/physics_mesh_data.h"

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btTriangleMesh.h>

#include "foundation/io/byte_stream.h"
#include "physics/physics_scene_object.h"

mm_physics_mesh_data::mm_physics_mesh_data() = default;

mm_physics_mesh_data::~mm_physics_mesh_data()
{
    if (owns_mesh_objects)
        mesh_objects.delete_all();
}

void mm_physics_mesh_data::parse(mm_buffer& file)
{
    mm_byte_stream stream(file, false);
    uint32_t ignored_word = 0;
    uint16_t ignored_half = 0;
    uint16_t part_count = 0;
    stream.serialize(ignored_word, ignored_half, part_count);
    clear();
    parts.resize(part_count);
    for (mm_physics_mesh_part& part : parts)
    {
        uint16_t count = 0;
        stream.serialize(count);
        part.vertices.resize(count);
        for (mm_vec3& vertex : part.vertices)
            stream.serialize(vertex);
        count = 0;
        stream.serialize(count);
        part.indices.resize(count);
        for (uint32_t& index : part.indices)
            stream.serialize(index);
    }
}

void mm_physics_mesh_data::update_bounds()
{
    for (uint32_t i = 0; i < mesh_objects.count(); ++i)
    {
        const mm_aabb& box = mesh_objects[i]->mesh_bounds;
        bounds = i == 0 ? box : mm_aabb{vec3d_min(bounds.min, box.min), vec3d_max(bounds.max, box.max)};
    }
}
