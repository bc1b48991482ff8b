#include "support/near.h"
#include "vehicle/assembly/vehicle_container.h"

namespace
{
// Adds a hinge whose second half is one voxel above it, a heavy part and a massless one.
struct vehicle_load : vehicle_container
{
    vehicle_load()
    {
        const std::string voxel = R"(<voxels><voxel flags="1"/></voxels></definition>)";
        add_definition("hinge_a", R"(<definition type="7" mass="1" flags="64" child_name="hinge_b">
                                     <voxel_location_child y="1"/>)" +
                                      voxel);
        add_definition("hinge_b", R"(<definition type="7" mass="1" flags="128">)" + voxel);
        add_definition("weight", R"(<definition type="9" mass="999">)" + voxel);
        add_definition("feather", R"(<definition type="9">)" + voxel);
        add_definition("ghost", R"(<definition type="9"/>)");
        library = std::make_unique<c_vehicle_component_definition_library>();
        library->load_definitions(files);
        context.library = library.get();
    }
    bool load_text(const std::string& text)
    {
        return vehicle.load(context, mm_buffer(text.data(), static_cast<uint32_t>(text.size())), e_archive_format::xml);
    }
    bool place(c_scene_vehicle_body& body, const char* name, const mm_vec3i& voxel)
    {
        std::unique_ptr<c_scene_vehicle_component_base> component = make(name, voxel);
        component->body = &body;
        return vehicle.add_component(*library, component);
    }

    c_scene_vehicle vehicle{{}};
};
} // namespace

TEST_F(vehicle_load, joints_pair_their_halves_and_balance_the_masses)
{
    vehicle_design design;
    design.add("hinge_b", {0, 1, 0}).fill({0, 2, 0}, {8, 2, 0});
    design.next_body().add("hinge_a", {}).add("weight", {1, 0, 0}).add("hinge_a", {5, 0, 0});
    design.next_body().add("hinge_b", {20, 0, 0});
    design.next_body().add("feather", {30, 0, 0}).add("ghost", {});
    ASSERT_TRUE(load_text(design.to_xml()));

    ASSERT_EQ(vehicle.bodies.size(), 3u) << "the lone half and its body are dropped";
    EXPECT_EQ(vehicle.find_component_at_voxel({5, 0, 0}), nullptr);
    EXPECT_EQ(vehicle.find_component_at_voxel({})->as_dynamic()->get_secondary_component(),
              vehicle.find_component_at_voxel({0, 1, 0}));
    EXPECT_EQ(vehicle.body_group_index, (std::vector<uint32_t>{0, 0, 1}));
    EXPECT_NEAR(vehicle.bodies[0]->physics_mass, 25 * 1010 / 1025.0, 1e-3);
    EXPECT_NEAR(vehicle.bodies[0]->physics_mass * vehicle.bodies[0]->gravity, 100, 1e-3);
    EXPECT_NEAR(vehicle.body_group_mass[0], 1010, 1e-2);
    EXPECT_EQ(vehicle.heaviest_body_index, 1u);
    EXPECT_EQ(vehicle.bodies[2]->components.size(), 1u) << "a component without voxels is refused";
    EXPECT_EQ(vehicle.bodies[2]->physics_mass, 1);
    EXPECT_EQ(vehicle.bodies[2]->gravity, 0);
}

TEST_F(vehicle_load, fails_without_a_body)
{
    for (const char* text : {"", "<other/>", "<vehicle/>", "<vehicle><bodies><body/></bodies></vehicle>"})
    {
        vehicle.clear();
        EXPECT_FALSE(load_text(text)) << text;
        EXPECT_TRUE(vehicle.load_failed) << text;
    }
}

TEST_F(vehicle_load, repairs_duplicate_ids_and_bad_transforms)
{
    const std::string block = "<components><c/></components></body>";
    ASSERT_TRUE(load_text(R"(<vehicle data_version="3"><bodies><body unique_id="5">)" + block +
                          R"(<body unique_id="5"><initial_local_transform 00="1e9" 30="4"/>)" + block +
                          R"(<body><initial_local_transform 30="nan"/>)" + block + "</bodies></vehicle>"));
    EXPECT_EQ(vehicle.bodies[1]->unique_id, 6u);
    EXPECT_EQ(vehicle.bodies[1]->components[0]->body_id, 6u);
    EXPECT_EQ(vehicle.next_body_id, 6u);
    EXPECT_EQ(vehicle.bodies[1]->local_transform, mm_mat4());
    EXPECT_EQ(vehicle.bodies[2]->local_transform, mm_mat4());
}

TEST_F(vehicle_load, editing_keeps_joints_whole)
{
    vehicle.load_for_editing(nullptr, *library, {});
    ASSERT_EQ(vehicle.bodies.size(), 1u);
    c_scene_vehicle_body& hull = *vehicle.bodies[0];
    EXPECT_FALSE(place(hull, "hinge_a", {})) << "the starting block is there";
    EXPECT_FALSE(place(hull, "hinge_a", {0, 255, 0})) << "its second half would be outside the grid";
    EXPECT_EQ(vehicle.bodies.size(), 1u);

    ASSERT_TRUE(place(hull, "hinge_a", {1, 0, 0}));
    ASSERT_EQ(vehicle.bodies.size(), 2u);
    c_scene_vehicle_body& lid = *vehicle.bodies[1];
    ASSERT_TRUE(place(lid, "01_block", {0, 1, 0}));
    EXPECT_FALSE(vehicle.are_bodies_touching(hull, lid));
    vehicle.logic_node_links.push_back({.voxel_pos_0 = {1, 1, 0}, .voxel_pos_1 = {}});

    c_vehicle_component_removal removal;
    ASSERT_TRUE(vehicle.remove_component(nullptr, vehicle.find_component_at_voxel({1, 0, 0}), removal));
    EXPECT_EQ(vehicle.find_component_at_voxel({1, 1, 0}), nullptr);
    EXPECT_EQ(removal.counterpart_body, &lid);
    EXPECT_EQ(removal.links.size(), 1u);
    EXPECT_TRUE(vehicle.logic_node_links.empty());

    EXPECT_TRUE(vehicle.are_bodies_touching(hull, lid));
    ASSERT_TRUE(place(lid, "01_block", {}));
    EXPECT_FALSE(vehicle.merge_bodies(hull, lid));
    lid.remove_component(lid.find_component_at_voxel({}));
    ASSERT_TRUE(vehicle.merge_bodies(hull, lid));
    EXPECT_EQ(vehicle.bodies.size(), 1u);
    EXPECT_EQ(vehicle.find_body_at_voxel({0, 1, 0}), &hull);
}

TEST_F(vehicle_load, load_from_file_reports_dropped_components)
{
    const vehicle_design design = vehicle_design().add("beam", {}).next_body().add("01_block", {2, 0, 0});
    add_file("boat.xml", design.to_xml());
    c_component_count_list rejected;
    EXPECT_FALSE(vehicle.load_from_file(files, "missing.xml", mm_file_root::rom, *library, rejected));
    ASSERT_TRUE(vehicle.load_from_file(files, "boat.xml", mm_file_root::rom, *library, rejected));
    EXPECT_EQ(rejected.entries.size(), 1u);
    EXPECT_EQ(vehicle.find_component_at_voxel({}), nullptr);
}

TEST_F(vehicle_load, rays_hit_exactly_at_edges_and_between_blocks)
{
    ASSERT_TRUE(load_text(vehicle_design().fill({}, {1, 1, 1}).to_xml()));
    const mm_vec3d middle = {0.125, 0.125, 0.125};
    for (const double x : {-1, 0, 1})
        for (const double y : {-1, 0, 1})
            for (const double z : {-1, 0, 1})
            {
                const mm_vec3d away = {x, y, z};
                std::vector<c_vehicle_voxel_hit> hits;
                vehicle.raycast_voxels({middle + away, middle - away}, hits, true);
                EXPECT_EQ(hits.size() >= 2, away != mm_vec3d()) << x << " " << y << " " << z;
            }
}

TEST_F(vehicle_load, ray_hits_are_sorted_across_bodies)
{
    vehicle.transform = at(10, 0, 0);
    ASSERT_TRUE(load_text(vehicle_design().add("01_block", {8, 0, 0}).next_body().add("beam", {}).to_xml()));
    std::vector<c_vehicle_voxel_hit> hits;
    EXPECT_FALSE(vehicle.raycast_voxels({{9, 1, 0}, {13, 1, 0}}, hits, true));
    ASSERT_TRUE(vehicle.raycast_voxels({{9, 0, 0}, {13, 0, 0}}, hits, true));
    ASSERT_EQ(hits.size(), 3u) << "the beam's middle voxel has no flags";
    EXPECT_EQ(hits[0].adjacent, mm_vec3i(-1, 0, 0));
    EXPECT_NEAR(hits[0].t, 0.875 / 4, 1e-6);
    EXPECT_EQ(hits[2].body, vehicle.bodies[0].get());
    EXPECT_TRUE(near(vehicle.get_centre_of_mass(), {10 + (2 + 2 * 0.25) / 3, 0, 0}, 1e-5));
}
