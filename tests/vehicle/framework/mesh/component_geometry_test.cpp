#include "vehicle/framework/mesh/component_geometry.h"

#include "vehicle/components/plain_components.h"
#include "vehicle/framework/definition_folder.h"

class component_geometry : public testing::Test, protected definition_folder
{
protected:
    component_geometry()
    {
        for (const char* name : {"base", "part_0", "part_1", "part_2"})
            std::filesystem::copy_file(project_folder / "rom/meshes/component_pipe_straight.mesh",
                                       "rom/meshes/" + std::string(name) + ".mesh");
    }

    // Lists each mesh with its position in centimeters.
    std::string get_geometry(const std::string& attributes, const std::string& children = "", uint8_t mirror_bits = 0)
    {
        const c_vehicle_component_definition& part =
            load("<definition mesh_data_name=\"meshes/base.mesh\" mesh_0_name=\"meshes/part_0.mesh\" "
                 "mesh_1_name=\"meshes/part_1.mesh\" mesh_2_name=\"meshes/part_2.mesh\" " +
                 attributes + ">" + children + "</definition>");
        c_mesh_render_list list;
        build_component_geometry(part.get_variant(mirror_bits), list, {}, true, {});
        std::string text;
        for (const c_mesh_render_instance& instance : list)
        {
            EXPECT_EQ(instance.cull_front, part.get_variant(mirror_bits).mirror_flips_winding());
            const mm_vec3d& place = instance.world_transform.columns[3].xyz;
            char entry[80];
            std::snprintf(entry, sizeof(entry), "%s %.1f %.1f %.1f;",
                          instance.surface_shape != 0       ? "face"
                          : instance.mesh == part.mesh_data ? "base"
                          : instance.mesh == part.mesh_0    ? "0"
                          : instance.mesh == part.mesh_1    ? "1"
                                                            : "2",
                          place.x * 100 + 0.0, place.y * 100 + 0.0, place.z * 100 + 0.0);
            text += entry;
        }
        return text;
    }
};

TEST_F(component_geometry, poses_each_family_at_rest)
{
    const std::string moving_part = R"(<dynamic_body_position x="1" y="2"/>)";
    EXPECT_EQ(get_geometry(R"(type="1" seat_pose="2")"), "base 0.0 0.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="1" seat_pose="4")", "", 2),
              "base 0.0 0.0 0.0;0 0.0 37.5 0.0;1 0.0 0.0 0.0;2 0.0 0.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="31")", moving_part), "base 0.0 0.0 0.0;0 25.0 50.0 0.0;1 0.0 0.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="31")", moving_part, 1), "base 0.0 0.0 0.0;0 -25.0 50.0 0.0;1 0.0 0.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="2" force_emitter_blade_height="0.5")"),
              "base 0.0 0.0 0.0;1 0.0 50.0 0.0;1 0.0 50.0 0.0;1 0.0 50.0 0.0;1 0.0 50.0 0.0;0 0.0 0.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="13" door_lower_limit="-2")"), "base 0.0 0.0 0.0;0 0.0 0.0 50.0;");
    EXPECT_EQ(get_geometry(R"(type="36" door_side_dist="1")"), "base 0.0 0.0 0.0;0 0.0 100.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="36" door_side_dist="3")"),
              "base 0.0 0.0 0.0;0 -212.2 100.0 0.0;0 212.2 100.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="44" weapon_type="3")"), "base 0.0 0.0 0.0;");
    EXPECT_EQ(get_geometry(R"(type="53" steam_component_type="3")"),
              "base 0.0 0.0 0.0;0 0.0 0.0 0.0;1 0.0 7.5 0.0;2 0.0 51.5 0.0;");
    EXPECT_EQ(get_geometry(R"(type="9")", R"(<surfaces><surface/><surface shape="1"><position z="3"/></surface>
                                             <surface shape="67"/></surfaces>)"),
              "base 0.0 0.0 0.0;face 0.0 0.0 75.0;");
}

TEST_F(component_geometry, editor_arrow_shows_where_a_mirrored_component_looks)
{
    const struct
    {
        const char* attributes;
        double forward;                                     // along the definition's z axis, once that is mirrored
    } cases[] = {{R"(type="56")", -1},                      // radar
                 {R"(type="42")", 1},                       // camera
                 {R"(type="16" logic_gate_type="31")", -1}, // compass
                 {R"(type="16" logic_gate_type="41")", 1},  // wind sensor
                 {R"(type="16" logic_gate_type="48")", 1},  // laser point sensor
                 {R"(type="16" logic_gate_type="50")", 1}}; // radar sensor
    for (const auto& [attributes, forward] : cases)
    {
        SCOPED_TRACE(attributes);
        const c_vehicle_component_definition& part =
            load("<definition mesh_editor_only_name=\"meshes/base.mesh\" " + std::string(attributes) + "/>");
        constexpr uint8_t mirrored_y = 2, mirrored_z = 4;
        c_mesh_render_list list;
        render_editor_mesh(part.get_variant(mirrored_y | mirrored_z), list, {});
        ASSERT_GT(list.size(), 0u);
        EXPECT_EQ(list[0].world_transform(2, 2), forward);
        EXPECT_EQ(list[0].world_transform(1, 1), -1) << "it lies on the component's top";
        EXPECT_EQ(list[0].cull_front, forward > 0);
    }
}

TEST_F(component_geometry, tilts_the_suspension_of_wheels)
{
    for (const char* suffix : {"_l", "_plate", "_wishbone", "_sus_base", "_sus_spring"})
        std::filesystem::copy_file("rom/meshes/base.mesh", "rom/meshes/wheel" + std::string(suffix) + ".mesh");
    const c_vehicle_component_definition& wheel = load(R"(<definition type="41" mesh_0_name="meshes/wheel"/>)");
    c_mesh_render_list list;
    build_component_geometry(wheel, list, {}, false, {});
    ASSERT_EQ(list.size(), 5u);
    const auto expect_at = [&](uint32_t i, const mm_vec3d& place, double tilt)
    {
        const mm_mat4d& transform = list[i].world_transform;
        EXPECT_LT(vec3d_length(transform.columns[3].xyz - place), 1e-6) << i;
        EXPECT_NEAR(transform(2, 1), std::sin(tilt), 1e-6) << i;
    };
    constexpr double eighth_turn = 0.7853981634;
    expect_at(3, {0, 0.125, -0.79}, eighth_turn);
    expect_at(4, {0, 1.04, 0.04}, eighth_turn);
}

TEST_F(component_geometry, merges_a_component_into_the_mesh_of_its_body)
{
    const c_vehicle_component_definition& pipe = load(R"(<definition type="6" mesh_data_name="meshes/base.mesh"/>)");
    for (const uint8_t mirror_bits : {0, 1})
    {
        c_scene_vehicle_component_transmission_line component;
        component.set_definition(&pipe.get_variant(mirror_bits));
        component.set_color({1, 2, 3, 255});
        c_vehicle_mesh_part part;
        component.add_to_static_mesh(part, {}, true);
        const c_mesh_build_data& mesh = part.streams[0];
        ASSERT_GT(mesh.vertices.size(), 0u);
        EXPECT_EQ(mesh.indices.size(), mesh.vertices.size());
        // Bodies use this count to keep mesh indices within 16 bits.
        EXPECT_EQ(component.get_static_mesh_vertex_count(true), part.get_vertex_count());

        c_mesh_render_list list;
        component.build_static_geometry(list, {}, false, {});
        EXPECT_EQ(list.size(), pipe.mesh_data->pieces[0].size() + pipe.mesh_data->pieces[1].size() +
                                   pipe.mesh_data->pieces[2].size());
    }
}

TEST_F(component_geometry, leaves_blocks_out_of_the_variant_of_the_mesh)
{
    c_component_mesh square;
    square.vertices.resize(4);
    square.indices = {0, 1, 2, 2, 3, 0};
    square.pieces[0] = {{0, 3, {}}};
    square.pieces[2] = {{3, 9, {}}}; // runs past the end of the indices
    c_vehicle_component_definition definition;
    definition.mesh_data = &square;
    c_scene_vehicle_component_block block;
    block.set_definition(&definition);
    for (const bool variant : {false, true})
    {
        c_vehicle_mesh_part mesh;
        block.add_to_static_mesh(mesh, {}, variant);
        EXPECT_EQ(mesh.streams[2].vertices.size(), variant ? 0u : 3u);
        EXPECT_EQ(block.get_static_mesh_vertex_count(variant), mesh.get_vertex_count());
    }
}
