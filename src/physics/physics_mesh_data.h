// Collision geometry of static world objects: the parts read from a physics mesh file and what was built from them.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"

class mm_file_system;
struct mm_physics_scene_object_triangle_mesh;

struct mm_physics_mesh_part
{
    mm_array<mm_vec3> vertices; // a triangle list, or the points of one convex hull
    mm_array<uint32_t> indices;
};

struct mm_physics_mesh_data
{
    mm_physics_mesh_data();
    ~mm_physics_mesh_data();
    mm_physics_mesh_data(const mm_physics_mesh_data&) = delete;
    mm_physics_mesh_data& operator=(const mm_physics_mesh_data&) = delete;

    /// Reads a file of the game's data. True when that failed; the parts are then as before.
    bool load_file(mm_file_system& files, const mm_string& path);
    /// Little-endian and packed: u32 and u16, both ignored; u16 count of parts; for each part u16 count of vertices,
    /// three f32 each, u16 count of indices, u32 each. What a cut-off file lacks of a part is zero; parts of which it
    /// has nothing are empty.
    void parse(mm_buffer& file);
    void clear() { parts.resize(0); }
    /// Makes `bounds` the box around all mesh objects.
    void update_bounds();

    mm_array<mm_physics_mesh_part> parts;
    /// Owned, until the physics world takes them over with the set.
    mm_ring_queue<mm_physics_scene_object_triangle_mesh*> mesh_objects;
    bool owns_mesh_objects = true;
    mm_aabb bounds;
};
