// Parses any bytes as a collision mesh, and builds the shapes of both kinds of static object from it.
#include "physics/physics_scene_object.h"
#include "physics/shapes/physics_mesh_data.h"

#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_buffer file(data, static_cast<uint32_t>(size));
    mm_physics_mesh_data mesh;
    mesh.parse(file);
    for (const mm_physics_mesh_part& part : mesh.parts)
    {
        mm_physics_scene_object_triangle_mesh triangles({}, 0, 0, 0);
        triangles.build_shape({part.vertices.data(), part.vertices.size()});
    }
    mm_physics_scene_object_convex_mesh hulls({}, 0, 0, 0);
    hulls.parts = std::move(mesh.parts);
    hulls.build_shape();
    return 0;
}
