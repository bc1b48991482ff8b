#include "tiles/definition/tile_library.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "scene/objects/marker_objects.h"

void c_map_geometry_layer::serialize(mm_archive& archive)
{
    archive.serialize_list("verts", "v", vertices);
    archive.serialize_list("inds", "i", indices);
}

void c_map_contour_vertex::serialize(mm_archive& archive)
{
    archive.serialize("pos", position);
    archive.serialize("uv", uv);
}

void c_map_contour_layer::serialize(mm_archive& archive)
{
    archive.serialize_list("verts", "v", vertices);
}

void c_tile_map_geometry::serialize(mm_archive& archive)
{
    static constexpr const char* layer_names[layer_count] = {
        "map_geometry_data_fill",       "map_geometry_data_grass",      "map_geometry_data_sand",
        "map_geometry_data_holes",      "map_geometry_data_snow",       "map_geometry_data_gravel",
        "map_geometry_data_rock",       "map_geometry_data_shallows_0", "map_geometry_data_shallows_1",
        "map_geometry_data_shallows_2", "map_geometry_data_shallows_3"};
    for (uint32_t i = 0; i < layer_count; ++i)
        archive.serialize(layer_names[i], layers[i]);
    for (int32_t i = 0; i < static_cast<int32_t>(contour_count); ++i)
        archive.serialize(mm_string::from_int(i, "map_geometry_data_contours_%d").c_str(), contours[i]);
}

void load_map_geometry(c_tile_map_geometry& geometry, mm_file_system& files, const mm_string& path)
{
    mm_buffer bytes;
    if (files.read_file(mm_file_root::rom, path, bytes))
        return;
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(bytes);
    geometry.serialize(archive);
}

template <class format>
static void upload_map_layer(c_resource_manager_deferred& resources, c_owned_geometry& handle,
                             mm_geometry_data<format>& data)
{
    resources.create_geometry(handle.bind(resources));
    resources.update_object_geometry(handle.get(), data);
}

void c_tile_library_entry::upload_map_geometry(const c_tile_map_geometry& geometry,
                                               c_resource_manager_deferred& resources)
{
    for (uint32_t i = 0; i < c_tile_map_geometry::layer_count; ++i)
    {
        const auto& [vertices, indices] = geometry.layers[i];
        if (vertices.empty() || indices.empty())
            continue;
        if (*std::max_element(indices.begin(), indices.end()) >= vertices.size())
        {
            log_once("The map geometry of \"%s\" has an index out of range.", path.c_str());
            continue;
        }
        mm_geometry_data<layer_vertex> data(vertices.size(), indices.size());
        for (uint32_t v = 0; v < vertices.size(); ++v)
            data.get_vertices()[v] = {vertices[v]};
        std::copy(indices.begin(), indices.end(), data.get_indices());
        upload_map_layer(resources, layers[i], data);
    }
    for (uint32_t i = 0; i < c_tile_map_geometry::contour_count; ++i)
    {
        const mm_ring_queue<c_map_contour_vertex>& vertices = geometry.contours[i].vertices;
        const uint32_t quad_count = vertices.size() / 4;
        if (quad_count == 0)
            continue;
        mm_geometry_data<contour_vertex> data(4 * quad_count, 6 * quad_count);
        for (uint32_t v = 0; v < 4 * quad_count; ++v)
            data.get_vertices()[v] = {.position = vertices[v].position, .uv = vertices[v].uv};
        data.fill_quad_indices(quad_count);
        upload_map_layer(resources, contours[i], data);
    }
}

static std::vector<mm_vec4> load_tile_instances(mm_file_system& files, const mm_string& path)
{
    std::vector<mm_vec4> trees;
    mm_string text;
    if (files.read_text_file(mm_file_root::rom, path, text))
        return trees;
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(text))
        log_once("Cannot parse the tree file \"%s\".", path.c_str());
    archive.serialize_items("Trees", "T", 0, [&](uint32_t) { archive.serialize("p", trees.emplace_back(), {{}, 1}); });
    return trees;
}

void c_tile_library::load(mm_file_system& files, c_resource_manager_deferred* resources)
{
    mm_ring_queue<c_file_directory_entry> listing;
    files.list_directory(listing, "xml", /*sort*/ false, /*include_directories*/ false, mm_string("rom/data/tiles/"));
    for (const c_file_directory_entry& file : listing)
    {
        std::string_view base_name = file.file_path;
        base_name.remove_prefix(base_name.rfind('/') + 1);
        base_name = base_name.substr(0, base_name.rfind('.'));
        if (base_name.ends_with("_instances"))
            continue;

        const mm_string path = get_tile_path(base_name);
        mm_string text;
        if (files.read_text_file(mm_file_root::rom, path, text))
        {
            log_once("Cannot read the tile file \"%s\".", path.c_str());
            continue;
        }
        c_tile_library_entry& entry = entries[path];
        entry.path = path;
        if (!entry.definition.parse(text))
            log_once("Cannot read the tile file \"%s\"; the tile stays empty.", path.c_str());
        entry.definition.number_objects();
        resolve_train_tracks(entry.definition.train_tracks);

        const mm_string stem = mm_string("data/tiles/") + base_name;
        entry.trees = load_tile_instances(files, stem + "_instances.xml");
        if (resources)
        {
            c_tile_map_geometry geometry;
            load_map_geometry(geometry, files, stem + "_map_geometry.bin");
            entry.upload_map_geometry(geometry, *resources);
        }
    }
}

const c_tile_library_entry* c_tile_library::find(const mm_string& path) const
{
    const auto found = entries.find(path);
    return found == entries.end() ? nullptr : &found->second;
}
