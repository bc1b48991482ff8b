// All tile files of the game data, read once per session. A tile with the base name B consists of "B.xml" (objects),
// "B_map_geometry.bin" (its picture on the map) and "B_instances.xml" (trees) in "data/tiles/".
#pragma once

#include "render/base/resources/owned_resource.h"
#include "tiles/definition/tile_definition.h"

struct c_map_geometry_layer
{
    void serialize(mm_archive& archive);

    mm_ring_queue<mm_vec3> vertices;
    mm_ring_queue<uint16_t> indices;
};

struct c_map_contour_vertex
{
    void serialize(mm_archive& archive);

    mm_vec3 position;
    mm_vec2 uv;
};

// Quads of four vertices each.
struct c_map_contour_layer
{
    void serialize(mm_archive& archive);

    mm_ring_queue<c_map_contour_vertex> vertices;
};

// The content of a map geometry file, which is a binary archive of this record.
struct c_tile_map_geometry
{
    static constexpr uint32_t layer_count = 11; // fill, grass, sand, holes, snow, gravel, rock and four shallows
    static constexpr uint32_t contour_count = 10;

    void serialize(mm_archive& archive);

    c_map_geometry_layer layers[layer_count];
    c_map_contour_layer contours[contour_count];
};

// A missing file leaves `geometry` unchanged.
void load_map_geometry(c_tile_map_geometry& geometry, mm_file_system& files, const mm_string& path);

struct c_tile_library_entry
{
    struct layer_vertex
    {
        mm_vec3 position;
        mm_color8 color = {255, 255, 255, 255};
    };

    struct contour_vertex
    {
        mm_vec3 position;
        mm_color8 color = {255, 255, 255, 255};
        mm_vec2 uv;
    };

    // Creates the handles of the layers that have triangles.
    void upload_map_geometry(const c_tile_map_geometry& geometry, c_resource_manager_deferred& resources);

    mm_string path; // "data/tiles/B.xml", the tile's name
    c_scene_tile_definition definition;
    std::vector<mm_vec4> trees; // position relative to the tile's center, and scale
    c_owned_geometry layers[c_tile_map_geometry::layer_count];
    c_owned_geometry contours[c_tile_map_geometry::contour_count];
};

class c_tile_library
{
public:
    // Map geometry is only read if `resources` is given.
    void load(mm_file_system& files, c_resource_manager_deferred* resources);
    const c_tile_library_entry* find(const mm_string& path) const; // null if there is no such tile

private:
    std::unordered_map<mm_string, c_tile_library_entry> entries;
};

inline mm_string get_tile_path(std::string_view base_name)
{
    return mm_string("data/tiles/") + base_name + ".xml";
}
