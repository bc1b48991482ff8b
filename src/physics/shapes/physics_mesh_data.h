// Collision geometry of static world objects: the parts read from a physics mesh file, and the objects built from them.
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

    // Reads a game data file. Returns true on failure, leaving the parts unchanged.
    bool load_file(mm_file_system& files, const mm_string& path);
    // The format is little-endian and packed: u32 and u16, both ignored; u16 part count; per part a u16 vertex count,
    // three f32 per vertex, a u16 index count and one u32 per index. In a truncated file, missing values read as zero
    // and missing parts are empty.
    void parse(mm_buffer& file);
    void clear() { parts.resize(0); }
    // Sets `bounds` to the box around all mesh objects.
    void update_bounds();

    mm_array<mm_physics_mesh_part> parts;
    // Owned by this record until the set is added to the physics world.
    mm_ring_queue<mm_physics_scene_object_triangle_mesh*> mesh_objects;
    bool owns_mesh_objects = true;
    mm_aabb bounds;
};
