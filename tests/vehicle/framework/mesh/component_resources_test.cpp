#include "vehicle/framework/mesh/component_resources.h"

#include "audio/sound_bank.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"
#include "vehicle/framework/definition_folder.h"
#include "vehicle/framework/mesh/component_geometry.h"

#include <gmock/gmock.h>

class component_resources : public testing::Test, protected definition_folder
{
protected:
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
};

TEST_F(component_resources, hold_every_mesh_and_surface)
{
    std::filesystem::copy_file(project_folder / "rom/meshes/component_pipe_straight.mesh", "rom/meshes/pipe.mesh");
    const c_vehicle_component_definition& pipe =
        load(R"(<definition type="6" mesh_data_name="meshes/pipe.mesh" mesh_0_name="meshes/none.mesh"><surfaces>
                <surface shape="1"/><surface shape="3"/><surface shape="66"/></surfaces>
                <buoyancy_surfaces><surface shape="6"/></buoyancy_surfaces></definition>)");
    const c_component_resources drawn(*library, deferred);
    deferred.flush(manager);

    c_mesh_render_list list;
    for (const bool use_outlined : {false, true})
        build_component_geometry(pipe.get_variant(5), list, {}, use_outlined, {});
    render_surfaces(pipe, list, {}, false, {}, true);
    std::string index_counts;
    for (const c_mesh_render_instance& instance : list)
    {
        const c_resource_handle<c_resource_object_geometry>& geometry = drawn.get_geometry(instance);
        ASSERT_TRUE(geometry.object && geometry.object->resource);
        const mm_resource_geometry& sent = *geometry.object->resource;
        EXPECT_EQ(sent.vertices.pending.size, sent.vertices.pending_count * 28);
        if (instance.mesh)
            EXPECT_EQ(sent.indices.pending_count, pipe.mesh_data->indices.size());
        else
            index_counts += std::to_string(sent.indices.pending_count) + " ";
    }
    EXPECT_EQ(index_counts, "6 72 3 30 72 21 12 ");

    c_mesh_render_instance nothing;
    EXPECT_FALSE(drawn.get_geometry(nothing).object);
    nothing.surface_shape = 1000;
    EXPECT_FALSE(drawn.get_geometry(nothing).object);
    nothing.mesh = pipe.mesh_0; // there is no such file
    EXPECT_FALSE(drawn.get_geometry(nothing).object);
}

TEST_F(component_resources, name_each_sound_of_a_definition_once)
{
    load(R"(<definition audio_filename_start="a" audio_filename_loop_b="b"><sfx_datas><sfx_data><sfx_layers>
            <sfx_layer sfx_filename_loop="a"/><sfx_layer sfx_filename_end="c"/></sfx_layers></sfx_data></sfx_datas></definition>)");
    c_sound_bank sounds;
    for (int session = 0; session < 2; ++session)
        library->intern_sound_names(sounds);
    EXPECT_THAT(std::vector<mm_string>(sounds.names.begin(), sounds.names.end()), testing::ElementsAre("a", "b", "c"));
}
