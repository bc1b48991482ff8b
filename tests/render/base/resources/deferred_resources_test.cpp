#include "render/base/resources/deferred_resources.h"

#include <filesystem>
#include <fstream>

#include "foundation/io/byte_stream.h"
#include "foundation/io/file_system.h"
#include "foundation/io/texture_file.h"
#include "platform/role.h"
#include "render/base/resources/mesh_file.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_texture.h"
#include "support/test_folder.h"

using geometry_handle = c_resource_handle<c_resource_object_geometry>;

static uint32_t count(const mm_resource_list& list)
{
    uint32_t found = 0;
    list.find([&](const mm_resource&) { return ++found, false; });
    return found;
}

TEST(deferred_resources, executes_requests_in_order)
{
    c_resource_manager_deferred deferred;
    mm_resource_manager resources;
    mm_geometry_data<mm_vec3> data(4, 6);
    geometry_handle handle;
    deferred.update_object_geometry(handle, data);
    EXPECT_EQ(deferred.get_event_count(), 0u);
    EXPECT_EQ(data.vertices.size, 48u) << "nobody took them";

    deferred.create_geometry(handle);
    deferred.create_geometry(handle);
    deferred.update_object_geometry(handle, data);
    EXPECT_EQ(deferred.get_event_count(), 3u);
    EXPECT_TRUE(data.vertices.empty() && data.indices.empty());
    EXPECT_FALSE(handle.object->resource);
    deferred.flush(resources);
    const mm_resource_geometry* const geometry = handle.object->resource;
    ASSERT_TRUE(geometry);
    EXPECT_EQ(geometry->vertices.pending.size, 48u);
    EXPECT_EQ(geometry->vertices.pending_count, 4u);
    EXPECT_EQ(geometry->vertex_stride, 12u);
    EXPECT_EQ(geometry->indices.pending_count, 6u);

    deferred.destroy_object(handle);
    EXPECT_FALSE(handle.object);
    deferred.create_geometry(handle);
    deferred.flush(resources);
    EXPECT_EQ(count(resources.geometries), 1u);
}

TEST(deferred_resources, discard_keeps_destroy_requests)
{
    for (const bool is_server : {true, false})
    {
        g_is_dedicated_server = is_server;
        c_resource_manager_deferred deferred;
        mm_resource_manager resources;
        geometry_handle kept, ended;
        deferred.create_geometry(kept);
        deferred.create_geometry(ended);
        deferred.flush(resources);
        deferred.destroy_object(ended);
        geometry_handle late;
        deferred.create_geometry(late);
        deferred.discard(resources);
        EXPECT_EQ(count(resources.geometries), is_server ? 1u : 2u);
        deferred.flush(resources);
        EXPECT_EQ(count(resources.geometries), 1u);
        EXPECT_FALSE(late.object->resource);
    }
    g_is_dedicated_server = false;
}

TEST(deferred_resources, skips_create_after_destroy_by_another_manager)
{
    c_resource_manager_deferred asked_first, flushed_first;
    mm_resource_manager resources;
    geometry_handle handle;
    asked_first.create_geometry(handle);
    flushed_first.destroy_object(handle);
    flushed_first.flush(resources);
    asked_first.flush(resources);
    EXPECT_EQ(count(resources.geometries), 0u);
}

TEST(deferred_resources, updates_apply_to_a_pending_texture)
{
    c_resource_manager_deferred deferred;
    mm_resource_manager resources;
    const uint8_t pixels[] = {1, 2, 3, 4, 5, 6};
    c_resource_handle<c_resource_object_texture> handle, too_small;
    deferred.create_texture_from_data(3, 2, {pixels, 6}, handle, e_texture_filter::linear);
    deferred.create_texture_from_data(4, 2, {pixels, 6}, too_small, e_texture_filter::linear);
    deferred.update_texture_region(handle, 1, 0, 2, 2, {pixels, 4});
    deferred.update_texture_region(handle, 2, 0, 2, 2, {pixels, 4}); // beyond the edge
    deferred.update_texture_region(handle, 0, 0, 3, 2, {pixels, 5}); // too few
    deferred.flush(resources);
    EXPECT_FALSE(too_small.object->resource->pending_image);
    const auto& image = handle.object->resource->pending_image;
    ASSERT_TRUE(image);
    const uint8_t expected[] = {1, 1, 2, 4, 3, 4};
    EXPECT_EQ(image->levels[0], (mm_buffer{expected, 6}));
}

// ---- Files ----

class deferred_resource_files : public testing::Test
{
protected:
    deferred_resource_files()
    {
        std::filesystem::create_directory(folder.path + "/rom");
        std::filesystem::current_path(folder.path);
    }
    ~deferred_resource_files() override { std::filesystem::current_path(project_folder); }

    static void write(const char* name, const void* bytes, uint32_t size)
    {
        std::ofstream(std::string("rom/") + name, std::ios::binary).write(static_cast<const char*>(bytes), size);
    }

    // One block of three vertices, one of none, five indices, and these pieces: {first index, count, block}.
    static void write_mesh(const char* name, const std::vector<std::array<uint32_t, 3>>& pieces)
    {
        mm_buffer file;
        file.resize(2000);
        mm_byte_stream stream(file, true);
        const auto put = [&stream](auto... values) { (stream.serialize(values), ...); };
        put(uint32_t(0), uint16_t(0), uint16_t(2), uint16_t(3), uint32_t(19));
        for (int i = 0; i < 3; ++i)
            put(mm_vec3(static_cast<float>(i), 0, 0), mm_color8(1, 2, 3, 4), mm_vec3(0, 1, 0));
        put(uint16_t(0), uint32_t(19), uint32_t(5));
        for (uint16_t i = 0; i < 5; ++i)
            put(uint16_t(i % 3));
        put(static_cast<uint16_t>(pieces.size()));
        for (uint32_t i = 0; i < pieces.size(); ++i)
        {
            const double x = i;
            put(pieces[i][0], pieces[i][1], static_cast<uint16_t>(pieces[i][2]), static_cast<uint16_t>(i + 5),
                aabb_init({x, -1, 0}, {x + 1, 1, 0}), mm_string("a"), mm_string("b"), mm_vec3());
        }
        write(name, file.data, stream.bytes_used());
    }

    mm_file_system files;
    mm_resource_manager resources;
    c_resource_manager_deferred deferred;

private:
    const std::filesystem::path project_folder = std::filesystem::current_path();
    test_folder folder;
};

TEST_F(deferred_resource_files, mesh_is_read_once_and_freed_with_its_last_user)
{
    write_mesh("tree.mesh", {{0, 3, 0}, {2, 3, 0}});
    c_resource_manager_deferred partner;
    partner.share_meshes(deferred);
    mm_shared_ptr<c_resource_mesh> first, second;
    deferred.acquire_mesh(files, "tree.mesh", first);
    std::filesystem::remove("rom/tree.mesh");
    partner.acquire_mesh(files, "tree.mesh", second);
    EXPECT_EQ(first, second);
    ASSERT_EQ(first->submeshes.size(), 2u);
    EXPECT_EQ(first->submeshes[1].tag, 6);
    EXPECT_EQ(first->bounds, aabb_init({0, -1, 0}, {2, 1, 0}));
    deferred.flush(resources);
    const mm_resource_geometry& geometry = *first->submeshes[1].geometry.object->resource;
    EXPECT_EQ(geometry.vertices.pending_count, 3u);
    const uint16_t indices[] = {2, 0, 1};
    EXPECT_EQ(geometry.indices.pending, (mm_buffer{indices, sizeof(indices)}));

    partner.release_mesh(first);
    EXPECT_FALSE(first);
    EXPECT_EQ(partner.get_event_count(), 0u);
    partner.release_mesh(second);
    EXPECT_EQ(partner.get_event_count(), 2u);
    partner.flush(resources);
    EXPECT_EQ(count(resources.geometries), 0u);
    deferred.acquire_mesh(files, "tree.mesh", first);
    EXPECT_FALSE(first->loaded) << "it's read again, and gone";
}

TEST_F(deferred_resource_files, submeshes_with_invalid_ranges_stay_empty)
{
    write_mesh("bad.mesh", {{0, 3, 2}, {3, 3, 0}, {0xFFFFFFFF, 2, 0}, {5, 0, 1}, {0, 3, 0}});
    mm_shared_ptr<c_resource_mesh> mesh;
    deferred.acquire_mesh(files, "bad.mesh", mesh);
    std::string filled;
    for (const c_resource_submesh& submesh : mesh->submeshes)
        filled += submesh.geometry.object ? 'x' : '-';
    EXPECT_EQ(filled, "---xx");
}

TEST(mesh_file, rejects_counts_beyond_the_file)
{
    for (const uint32_t index_count : {3u, 0x8000'0001u}) // The second count's byte size wraps to 2 in 32 bits.
    {
        mm_buffer bytes;
        bytes.resize(16);
        mm_byte_stream stream(bytes, true);
        const auto put = [&stream](auto... values) { (stream.serialize(values), ...); };
        put(uint32_t(0), uint16_t(0), uint16_t(0), index_count, uint32_t(0));
        mm_mesh_file file;
        file.parse(bytes);
        EXPECT_EQ(file.indices.size(), 0u) << index_count;
    }
}

TEST_F(deferred_resource_files, an_atlas_names_its_texture)
{
    const std::string text = R"(<atlas name="ui/icons.txtr" width="256" height="128"><regions>
        <region name="anchor" l="0.25" r="0.5" t="0.5"/></regions></atlas>)";
    write("icons.xml", text.data(), static_cast<uint32_t>(text.size()));
    c_resource_handle<c_resource_object_atlas> icons, missing;
    deferred.create_atlas(files, "icons.xml", icons);
    deferred.create_atlas(files, "none.xml", missing);
    const mm_atlas_description& description = icons.object->description;
    EXPECT_EQ(description.width, 256u);
    ASSERT_EQ(description.regions.size(), 1u);
    EXPECT_EQ(description.regions[0].right, 0.5f);
    EXPECT_TRUE(missing.object->description.regions.empty());
    deferred.flush(resources);
    EXPECT_EQ(icons.object->resource->path, "ui/icons.txtr");
    deferred.destroy_object(icons);
    deferred.flush(resources);
    EXPECT_EQ(count(resources.textures), 1u);
}
