#include "vehicle/framework/definition/component_definition.h"

#include "audio/sfx_definition.h"
#include "foundation/math/values.h"
#include "platform/settings/palette.h"
#include "platform/text/localization.h"
#include "vehicle/framework/definition_folder.h"

#include <btBulletCollisionCommon.h>
#include <gmock/gmock.h>

class component_definition : public testing::Test, protected definition_folder
{
};

TEST_F(component_definition, takes_defaults_for_what_its_file_leaves_out)
{
    const c_vehicle_component_definition& plain = load(R"(<definition type="9"/>)");
    EXPECT_EQ(plain.type, 9u);
    EXPECT_EQ(plain.mass, 0);
    EXPECT_EQ(plain.value, 0u);
    EXPECT_EQ(plain.settings->weapon_class, 1u);
    EXPECT_EQ(plain.settings->rocket_type, 1u);
    EXPECT_EQ(plain.settings->radar_range, 20000);
    EXPECT_EQ(plain.settings->camera_fov_min, 1.22f);
    EXPECT_EQ(plain.settings->weapon_barrel_length_voxels, 8u);
    EXPECT_EQ(plain.settings->particle_bounds, mm_vec3(0.2f, 0.2f, 0.2f));
    EXPECT_EQ(plain.seat_front, mm_vec3(0, 0, 1));
    EXPECT_EQ(plain.settings->light_ies_map, "");
    EXPECT_EQ(plain.mesh_0, &no_component_mesh);
}

TEST_F(component_definition, reads_values_in_each_form)
{
    const c_vehicle_component_definition& part = load(R"(<definition mass="1.5" value="12abc" door_flipped="True"
        weapon_ammo_feed="true" child_name="other" door_lower_limit="-0.5" inventory_default_item="-3">
        <mass>7</mass><flags>8192</flags><seat_front x="2"/><light_forward x="-1" y="0"/>
        <sfx_datas><sfx_data sfx_name="engine"><sfx_layers><sfx_layer sfx_gain="2"/></sfx_layers></sfx_data></sfx_datas>
        <couplings><coupling orientation="3" coupling_type="shaft" coupling_name="a" coupling_gender="1"/></couplings>
        <surface shape="1"/><surfaces><surface shape="1"/><other/><surface shape="2"/></surfaces>
        <buoyancy_surfaces><surface shape="6"/></buoyancy_surfaces>
        <jet_engine_connections_next><j><pos x="1"/></j></jet_engine_connections_next></definition>)");
    EXPECT_EQ(part.mass, 1.5f); // the attribute wins
    EXPECT_EQ(part.value, 12u);
    EXPECT_FALSE(part.door_flipped);
    EXPECT_TRUE(part.settings->weapon_ammo_feed);
    EXPECT_EQ(part.settings->child_name, "other");
    EXPECT_EQ(part.door_lower_limit, -0.5f);
    EXPECT_EQ(part.settings->inventory_default_item, -3);
    EXPECT_EQ(part.flags, 8192u);
    EXPECT_EQ(part.seat_front, mm_vec3(2, 0, 1));
    EXPECT_EQ(part.light_forward, mm_vec3i(-1, 0, 0));
    ASSERT_EQ(part.surfaces.size(), 2u);
    EXPECT_EQ(part.surfaces[1].shape, 2u);
    ASSERT_EQ(part.buoyancy_surfaces.size(), 1u);
    ASSERT_EQ(part.jet_engine_connections_next.size(), 1u);
    EXPECT_EQ(part.jet_engine_connections_next[0].pos, mm_vec3i(1, 0, 0));

    const c_sfx_definition* const sound = part.get_variant(5).find_sfx_definition("engine");
    ASSERT_TRUE(sound);
    ASSERT_EQ(sound->layers.size(), 1u);
    EXPECT_EQ(sound->layers[0].sfx_gain, 2);
    EXPECT_FALSE(part.find_sfx_definition("eng"));
    EXPECT_TRUE(part.find_coupling("shaft", "a", 1));
    EXPECT_FALSE(part.find_coupling("shaft", "ab", 1));
    EXPECT_FALSE(part.find_coupling("shaft", "a", 2));
}

// Surfaces and voxels have a reader of their own.
TEST_F(component_definition, parses_surface_and_voxel_numbers_like_the_archive)
{
    for (const std::string element :
         {R"(KEY="7">)", R"(KEY="-3">)", R"(KEY="120">)", R"(KEY=" +12abc">)", R"(KEY="abc">)", R"(KEY="-">)",
          R"(KEY="">)", R"(KEY="4294967298">)", R"(KEY="99999999999999999999">)", R"(KEY="1" KEY="2">)", R"(KEYs="1">)",
          R"(><KEY>5</KEY><KEY>6</KEY>)", R"(KEY="4"><KEY>5</KEY>)", R"(>text<KEY/>)"})
    {
        const auto with = [&](const char* key)
        { return std::string(mm_string(element).replace_all("KEY", key).view()); };
        const c_vehicle_component_definition& part =
            load("<definition " + with("value") + "<surfaces><surface " + with("shape") +
                 "</surface></surfaces><voxels><voxel " + with("flags") + "<position " + with("y") +
                 "</position></voxel></voxels></definition>");
        EXPECT_EQ(part.voxels[0].flags, part.value) << element;
        EXPECT_EQ(part.voxels[0].position, mm_vec3i(0, static_cast<int32_t>(part.value), 0)) << element;
        EXPECT_EQ(part.surfaces[0].shape, min(part.value, 255u)) << element;
    }
}

TEST_F(component_definition, has_the_meshes_of_its_type)
{
    std::filesystem::copy_file(project_folder / "rom/meshes/component_door_leaf.mesh", "rom/meshes/rim_m.mesh");
    const auto load_with = [&](const std::string& attributes) -> const c_vehicle_component_definition&
    {
        return load("<definition " + attributes + R"( mesh_data_name="meshes/rim_m.mesh" mesh_0_name="meshes/rim"/>)")
            .get_variant(6);
    };

    const c_vehicle_component_definition& wheel = load_with(R"(type="41" flags="8388608")");
    EXPECT_TRUE(wheel.mesh_data->loaded);
    EXPECT_EQ(wheel.mesh_0, &no_component_mesh) << "only the stem of its other meshes";
    EXPECT_EQ(wheel.family_meshes->wheel_lod_meshes[1], wheel.mesh_data) << "read once";
    EXPECT_FALSE(wheel.family_meshes->wheel_plate_mesh) << "no suspension";

    const c_component_family_meshes& track = *load_with(R"(type="41" wheel_type="4")").family_meshes;
    EXPECT_TRUE(track.wheel_track_mesh && track.wheel_plate_mesh && track.wheel_lod_meshes[0]);
    EXPECT_FALSE(track.wheel_lod_meshes[1]);

    const c_component_family_meshes& locker = *load_with(R"(type="32")").family_meshes;
    EXPECT_TRUE(locker.item_meshes[78] && !locker.item_meshes[0]);
    EXPECT_EQ(locker.item_meshes[23], locker.item_meshes[24]);
    EXPECT_NE(locker.item_meshes[46], locker.item_meshes[47]) << "ammunition of another caliber";
    EXPECT_TRUE(locker.item_meshes[71]);

    const c_vehicle_component_definition& controller = load_with(R"(type="37")");
    EXPECT_EQ(controller.mesh_data, &no_component_mesh);
    EXPECT_EQ(controller.family_meshes->microprocessor_face_mesh.indices.size(), 6u);
    EXPECT_EQ(controller.family_meshes->microprocessor_face_mesh_outlined.indices.size(), 30u);

    EXPECT_EQ(load_with(R"(type="9999")").mesh_data, &no_component_mesh) << "an unknown type";
}

// Variants share only the lists that mirroring leaves unchanged.
TEST_F(component_definition, mirrors_each_list_by_itself)
{
    const c_vehicle_component_definition& part = load(R"(<definition>
        <surfaces><surface shape="1"/></surfaces><buoyancy_surfaces><surface shape="1" orientation="2"/></buoyancy_surfaces>
        <voxels><voxel buoy_pipes="2"/><voxel><position z="1"/></voxel></voxels>
        <logic_nodes><logic_node label="a label that is too long for a short text" type="3"/>
        <logic_node><position y="2"/></logic_node></logic_nodes>
        <jet_engine_connections_prev><j><normal z="1"/></j></jet_engine_connections_prev></definition>)");
    for (uint8_t bits = 0; bits < mirror_variant_count; ++bits)
    {
        SCOPED_TRACE(int{bits});
        const c_vehicle_component_definition& variant = part.get_variant(bits);
        const mm_vec3i signs = variant.get_mirror_signs();
        EXPECT_EQ(variant.surfaces[0].get_normal_int(), mm_vec3i(signs.x, 0, 0));
        EXPECT_EQ(variant.buoyancy_surfaces[0].get_normal_int(), mm_vec3i(0, signs.y, 0));
        EXPECT_EQ(variant.voxels[0].buoy_pipes, signs.y < 0 ? 16u : 2u);
        EXPECT_EQ(variant.voxels[1].position.z, signs.z);
        EXPECT_EQ(variant.logic_nodes[0].get_direction().x, signs.x);
        EXPECT_EQ(variant.logic_nodes[0].label, "a label that is too long for a short text");
        EXPECT_EQ(variant.logic_nodes[1].position.y, 2 * signs.y);
        EXPECT_EQ(variant.jet_engine_connections_prev[0].normal.z, signs.z);
    }
}

TEST_F(component_definition, may_be_larger_than_a_block_of_memory)
{
    std::string voxels;
    for (int x = 1; x <= 40000; ++x)
        voxels += "<voxel><position x=\"" + std::to_string(x) + "\"/></voxel>";
    const c_vehicle_component_definition& part = load("<definition><voxels>" + voxels + "</voxels></definition>");
    EXPECT_EQ(part.voxels.back().position.x, 40000);
    EXPECT_EQ(part.get_variant(7).voxel_min.x, -40000);
    EXPECT_EQ(part.get_variant(7).name, "part");
}

TEST_F(component_definition, is_mirrored_in_eight_ways)
{
    const c_vehicle_component_definition& part =
        load(R"(<definition door_lower_limit="-0.5" door_upper_limit="1" force_emitter_blade_height="2">
        <voxels><voxel flags="1" buoy_pipes="1"><position x="2" y="3" z="4"/></voxel></voxels>
        <dynamic_body_position x="1" y="2" z="3"/><bb_physics_min x="-1"/><bb_physics_max x="3"/>
        <surfaces><surface rotation="1" shape="9"/><surface rotation="3" shape="33"/>
        <surface orientation="4" rotation="2" shape="1"/></surfaces></definition>)");
    for (uint32_t bits = 0; bits < 8; ++bits)
        for (uint32_t other = 0; other < 8; ++other)
        {
            EXPECT_EQ(part.variants[other]->variants[bits]->mirror_bits, bits);
            EXPECT_EQ(part.variants[bits]->mirror_flips_winding(), bits == 1 || bits == 2 || bits == 4 || bits == 7);
        }
    EXPECT_EQ(part.get_variant(5).dynamic_body_position, mm_vec3i(-1, 2, -3));
    EXPECT_EQ(part.get_variant(3).mirror_matrix() * mm_vec3(1, 1, 1), mm_vec3(-1, -1, 1));

    // Voxels, and the sides to which their pipes lead.
    EXPECT_EQ(part.voxel_min, mm_vec3i(0, 0, 0));
    EXPECT_EQ(part.voxel_max, mm_vec3i(2, 3, 4));
    const c_vehicle_component_definition& x = part.get_variant(1);
    EXPECT_EQ(x.voxel_min, mm_vec3i(-2, 3, 4));
    EXPECT_EQ(x.voxel_physics_max, mm_vec3i(-2, 3, 4));
    EXPECT_EQ(x.physics_voxel_centre, mm_vec3(-0.5f, 0.75f, 1));
    EXPECT_EQ(x.voxels[0].buoy_pipes, 8u);
    EXPECT_EQ(part.get_variant(2).voxels[0].buoy_pipes, 1u);
    EXPECT_EQ(x.bb_physics_min.x, -3);
    EXPECT_EQ(x.bb_physics_max.x, 1);

    // Surfaces.
    EXPECT_EQ(x.surfaces[0].orientation, 1u);
    EXPECT_EQ(x.surfaces[0].shape, 11u);
    EXPECT_EQ(x.surfaces[0].rotation, 3u);
    const c_vehicle_component_definition& z = part.get_variant(4);
    EXPECT_EQ(z.surfaces[1].shape, 33u);
    EXPECT_EQ(z.surfaces[1].rotation, 2u);
    const c_vehicle_component_definition& y = part.get_variant(2);
    EXPECT_EQ(y.surfaces[2].orientation, 4u);
    EXPECT_EQ(y.surfaces[2].rotation, 3u);

    EXPECT_EQ(z.door_lower_limit, -1);
    EXPECT_EQ(z.door_upper_limit, 0.5f);
    EXPECT_TRUE(z.door_flipped);
    EXPECT_FALSE(y.door_flipped);
    EXPECT_EQ(y.force_emitter_blade_height, -2);
}

// A mirrored surface covers the mirror image of what the surface covers: for every shape, turn and side.
TEST_F(component_definition, mirrored_surfaces_match_the_mirrored_geometry)
{
    std::string surfaces;
    for (int shape = 1; shape <= 66; ++shape)
        for (int orientation = 0; orientation < 6; ++orientation)
            for (int rotation = 0; rotation < 4; ++rotation)
                surfaces += "<surface shape=\"" + std::to_string(shape) + "\" orientation=\"" +
                            std::to_string(orientation) + "\" rotation=\"" + std::to_string(rotation) + "\"/>";
    const c_vehicle_component_definition& part = load("<definition><surfaces>" + surfaces + "</surfaces></definition>");

    const auto corners = [](const c_vehicle_component_surface& surface, const mm_vec3i& signs)
    {
        c_mesh_build_data mesh;
        surface.build_mesh(mesh, false, false);
        std::set<std::array<int, 3>> points;
        for (const mm_vf_pos_clr_normal& vertex : mesh.vertices)
        {
            const mm_vec3 p = vertex.position * vec3i_to_vec3(signs) * 1000.0f;
            points.insert({round_to_int(p.x), round_to_int(p.y), round_to_int(p.z)});
        }
        return points;
    };
    uint32_t wrong = 0;
    for (uint32_t bits = 1; bits < 8; ++bits)
        for (size_t i = 0; i < part.surfaces.size(); ++i)
        {
            const c_vehicle_component_definition& variant = part.get_variant(static_cast<uint8_t>(bits));
            const auto& mirrored = variant.surfaces[i];
            if (corners(part.surfaces[i], variant.get_mirror_signs()) != corners(mirrored, {1, 1, 1}) && wrong++ < 20)
                ADD_FAILURE() << "bits " << bits << " shape " << part.surfaces[i].shape << " orientation "
                              << part.surfaces[i].orientation << " rotation " << part.surfaces[i].rotation;
        }
    EXPECT_EQ(wrong, 0u);
}

TEST_F(component_definition, finds_logic_nodes)
{
    const c_vehicle_component_definition& part = load(R"(<definition><logic_nodes>
        <logic_node label="a"/><logic_node label="b" mode="1" type="1"/><logic_node label="c" mode="1" type="2"/>
        <logic_node label="d" mode="1" type="7"/><logic_node label="e" type="3"/><logic_node label="f" mode="1" type="1"/>
        </logic_nodes></definition>)");
    using enum e_logic_node_mode;
    using enum e_logic_node_type;
    const auto label = [](const c_logic_node_definition* node) { return node ? node->label : mm_string("none"); };
    EXPECT_EQ(label(part.find_logic_node(0, input, number)), "b");
    EXPECT_EQ(label(part.find_logic_node(1, input, number)), "f");
    EXPECT_EQ(label(part.find_logic_node(2, input, number)), "none");
    EXPECT_EQ(label(part.find_logic_node(0, output, number)), "none");
    EXPECT_EQ(label(part.find_logic_node(0, output, power)), "c"); // power nodes ignore the mode
    EXPECT_EQ(label(part.find_logic_node_facing(input, fluid, 0)), "e");
    EXPECT_EQ(label(part.find_logic_node_facing(input, fluid, 1)), "none");
    // The node faces -x in the mirrored component, which is +x of the component's own.
    EXPECT_EQ(part.get_variant(1).logic_nodes[4].orientation, 1u);
    EXPECT_EQ(label(part.get_variant(1).find_logic_node_facing(input, fluid, 0)), "e");
}

TEST_F(component_definition, has_the_collision_shape_of_its_block_type)
{
    const auto get_bounds = [&](const char* attributes, uint8_t mirror_bits)
    {
        const c_vehicle_component_definition& part =
            load("<definition " + std::string(attributes) + R"(><bb_physics_min x="-0.5" z="-1"/>
                <bb_physics_max x="0.5" y="0.25" z="1"/></definition>)");
        const btConvexShape* const shape = part.get_variant(mirror_bits).physics_shape;
        btVector3 low(0, 0, 0), high(0, 0, 0);
        if (shape)
            shape->getAabb(btTransform::getIdentity(), low, high);
        // Bullet adds a convex hull's margin twice.
        const double margin =
            shape && shape->getShapeType() == CONVEX_HULL_SHAPE_PROXYTYPE ? 2 * shape->getMargin() : 0;
        char text[100];
        std::snprintf(text, sizeof(text), "%.3f to %.3f, %.3f to %.3f", low.y() + margin, high.y() - margin,
                      low.z() + margin, high.z() - margin);
        return std::string(text);
    };
    EXPECT_EQ(get_bounds(R"(block_type="0")", 0), "-0.125 to 0.125, -0.125 to 0.125");
    EXPECT_EQ(get_bounds(R"(block_type="7")", 0), "-0.125 to 0.125, -0.875 to 0.125");
    EXPECT_EQ(get_bounds(R"(block_type="7")", 4), "-0.125 to 0.125, -0.125 to 0.875");
    EXPECT_EQ(get_bounds(R"(block_type="5")", 0), "-0.125 to 0.125, -0.375 to 0.125");
    EXPECT_EQ(get_bounds(R"(block_type="12")", 0), "0.000 to 0.000, 0.000 to 0.000");
    EXPECT_EQ(get_bounds(R"(type="9")", 0), "0.000 to 0.000, 0.000 to 0.000");
    EXPECT_EQ(get_bounds(R"(type="9" flags="1024")", 0), "-0.125 to 0.125, -1.000 to 1.000");
}

TEST_F(component_definition, has_the_texts_of_its_file)
{
    fill_localization_table(files); // for the node type names
    const c_vehicle_component_definition& part = load(R"(<definition name="Lamp" tags="light,bulb"><tooltip_properties
        short_description="Short." description="Long."/><logic_nodes><logic_node/><logic_node label="On" type="1"/>
        </logic_nodes></definition>)");
    fill_localization_table(files);
    EXPECT_EQ(part.settings->name_attribute, "Lamp");
    EXPECT_EQ(part.settings->description, "Long.");
    EXPECT_THAT(std::vector(part.tags.begin(), part.tags.end()),
                testing::ElementsAre("light", "bulb", "on/off", "number"));
    EXPECT_EQ(part.get_display_name(), "Lamp");
    EXPECT_EQ(part.get_variant(6).get_description(), "Short. Long.");
    EXPECT_EQ(get_localised_label("part", 1), "On");
    EXPECT_EQ(get_localised_label("part", 2), "def_part_node2_label");
    EXPECT_EQ(get_logic_node_type_name(e_logic_node_type::power), "power");
    EXPECT_EQ(get_logic_node_type_name(e_logic_node_type{9}), "");
    EXPECT_EQ(component_category_name(15), "Windows");
    EXPECT_EQ(component_category_name(16), "Uncategorised");
}

TEST(logic_node_type, has_the_color_of_the_selected_palette)
{
    using enum e_logic_node_type;
    EXPECT_EQ(get_logic_node_type_color(audio), (mm_color8{0x7D, 0x9B, 0x00, 255}));
    select_palette(1);
    EXPECT_EQ(get_logic_node_type_color(audio), (mm_color8{0x56, 0xB4, 0xE9, 255}));
    EXPECT_EQ(get_logic_node_type_color(e_logic_node_type{9}), (mm_color8{0, 0, 0, 255}));
    select_palette(0);
}
