// What the world build keeps per object between frames, so that the simulation carries no state for drawing.
#pragma once

#include <unordered_map>
#include <vector>

#include "environment/particles/particle_draw_data.h"
#include "render/base/resources/owned_resource.h"

// A value per object. It is dropped after a frame that doesn't ask for it.
template <class value_type> class c_frame_table
{
public:
    struct entry
    {
        value_type value;
        uint64_t frame = 0; // Of the last use; 0 for a new entry.
    };

    entry& operator[](const void* object) { return entries[object]; }
    void drop_older_than(uint64_t frame)
    {
        std::erase_if(entries, [&](const auto& pair) { return pair.second.frame < frame; });
    }

private:
    std::unordered_map<const void*, entry> entries;
};

// A closed surface in body space, split for 16-bit indices.
struct c_volume_mesh
{
    std::vector<c_owned_geometry> parts;
    mm_aabb bounds;
};

struct c_hull_volume_meshes
{
    uint32_t vehicle_id = 0, body_id = 0; // Tell a new body from a deleted one at the same address.
    c_volume_mesh outer;
    std::vector<c_volume_mesh> compartments;
};

struct c_wake_buffers
{
    c_quad_buffer<c_wake_vertex> foam{500};
    c_quad_buffer<c_particle_sprite_vertex> spray{1024};
};

class c_world_draw_cache
{
public:
    template <class value_type> struct history
    {
        value_type current, previous;
    };

    void begin_frame()
    {
        transforms.drop_older_than(frame);
        palettes.drop_older_than(frame);
        hulls.drop_older_than(frame);
        wakes.drop_older_than(frame);
        ++frame;
    }

    // Records this frame's value and returns the previous frame's, or the same one for a new object. Further views of
    // the frame get the same answer.
    template <class value_type>
    const value_type& advance(c_frame_table<history<value_type>>& table, const void* object, const value_type& current)
    {
        auto& entry = table[object];
        if (entry.frame != frame)
        {
            entry.value.previous = entry.frame == 0 ? current : entry.value.current;
            entry.value.current = current;
            entry.frame = frame;
        }
        return entry.value.previous;
    }

    uint64_t frame = 1;
    c_frame_table<history<mm_mat4d>> transforms;
    c_frame_table<history<std::vector<mm_mat4>>> palettes;
    c_frame_table<c_hull_volume_meshes> hulls;
    c_frame_table<c_wake_buffers> wakes;
};
