#include "vehicle/assembly/scene_vehicle.h"

#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"
#include "render/base/resources/deferred_resources.h"
#include "support/near.h"
#include "support/vehicle_rig.h"
#include "vehicle/body/part_folder.h"

namespace
{
struct scene_vehicle : testing::Test, protected part_folder
{
    scene_vehicle() { context.flags = 5; }

    bool load(c_scene_vehicle& vehicle, const std::string& text)
    {
        return vehicle.load(context, mm_buffer(text.data(), static_cast<uint32_t>(text.size())), e_archive_format::xml);
    }
    std::string write(c_scene_vehicle& vehicle, e_archive_format format = e_archive_format::xml)
    {
        mm_archive archive(format, true);
        archive.serialize("vehicle", vehicle, context);
        mm_buffer bytes;
        archive.get_output_buffer(bytes);
        return std::string(bytes.begin(), bytes.end());
    }

    c_scene_vehicle vehicle{at(10, 20, 30)};
};

// Ticks a vehicle that no container holds.
struct sea : vehicle_rig
{
    void tick(c_scene_vehicle& vehicle)
    {
        const c_vehicle_tick_services services = get_tick_services();
        std::vector<mm_thread_task*> tasks;
        vehicle.begin_body_ticks(services, tasks);
        thread.push_tasks(tasks);
        vehicle.begin_scripts();
        vehicle.update_logic(services);
        vehicle.update_components(services);
        vehicle.post_task_update(services);
        vehicle.update(services);
        vehicle.finish_tick(services);
        vehicle_rig::tick();
        vehicle.read_back(physics);
    }

    mm_task_thread thread{"vehicle_tick"};
};

// Records the calls from its vehicle.
struct reporting_component final : c_scene_vehicle_component_extended_base
{
    explicit reporting_component(std::string& report) : calls(report) {}
    uint32_t get_type() const override { return 12; }
    void bind_sounds(c_sound_bank&) override { calls += "sounds "; }
    void bind_sfx_definitions(uint32_t) override { calls += "sfx "; }
    void register_update_lists(c_component_update_lists&) override { calls += "lists "; }
    void apply_initial_state() override { calls += "initial "; }
    void create_resources(c_resource_manager_deferred&) override { calls += "resources "; }
    void release_resources(c_resource_manager_deferred&) override { calls += "-resources "; }
    void release_sfx_definitions() override { calls += "-sfx"; }

    std::string& calls;
};

// XML for a component, a body and a link.
std::string part(const char* name, int x, int y, int z)
{
    return "<c d=\"" + std::string(name) + "\"><o r=\"1,0,0,0,1,0,0,0,1\" sc=\"6\"><vp x=\"" + std::to_string(x) +
           "\" y=\"" + std::to_string(y) + "\" z=\"" + std::to_string(z) + "\"/></o></c>";
}
std::string body(uint32_t id, const std::string& components)
{
    return "<body unique_id=\"" + std::to_string(id) + "\"><components>" + components + "</components></body>";
}
std::string link(int x0, int x1, uint32_t type)
{
    return "<logic_node_link type=\"" + std::to_string(type) + "\"><voxel_pos_0 x=\"" + std::to_string(x0) +
           "\"/><voxel_pos_1 x=\"" + std::to_string(x1) + "\"/></logic_node_link>";
}
} // namespace

TEST_F(scene_vehicle, survives_save_and_load)
{
    const std::string text =
        R"(<vehicle data_version="3" description="Floats." bodies_id="7" is_static="true"><editor_placement_offset x="1.5"/><authors>
        <author steam_id="76561190000000001" username="Ann"/><author steam_id="76561190000000001" username="Bob"/>
        </authors><bodies>)" +
        body(3, part("01_block", 0, 0, 0) + part("beam", 0, 1, 0)) + body(5, "") + body(7, part("battery", 9, 0, 0)) +
        "</bodies></vehicle>";
    ASSERT_TRUE(load(vehicle, text));
    ASSERT_EQ(vehicle.bodies.size(), 2u) << "the empty body is dropped";
    EXPECT_EQ(vehicle.next_body_id, 7u);
    EXPECT_EQ(vehicle.authors.size(), 1u);
    EXPECT_EQ(vehicle.authors[0].username, "Ann");
    EXPECT_EQ(vehicle.voxel_max, mm_vec3i(9, 1, 0));
    EXPECT_EQ(vehicle.find_body_at_voxel({9, 0, 0}), vehicle.find_body_by_id(7));
    EXPECT_TRUE(vehicle.bodies[0]->is_static);
    EXPECT_EQ(vehicle.total_mass, 5) << "a body at rest stores no velocity";

    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const std::string stored = write(vehicle, format);
        c_scene_vehicle copy({});
        ASSERT_TRUE(copy.load(context, mm_buffer(stored.data(), static_cast<uint32_t>(stored.size())), format));
        EXPECT_EQ(write(copy, format), stored);
        EXPECT_EQ(copy.bodies.size(), 2u);
        EXPECT_EQ(copy.description, format == e_archive_format::xml ? "Floats." : "");
    }
}

TEST_F(scene_vehicle, loses_nothing_while_definitions_are_missing)
{
    const std::string text = "<vehicle data_version=\"3\"><bodies>" + body(1, part("gone", 0, 0, 0)) +
                             body(2, part("01_block", 1, 0, 0)) + "</bodies></vehicle>";
    ASSERT_TRUE(load(vehicle, text));
    EXPECT_TRUE(vehicle.is_incomplete);
    EXPECT_FALSE(vehicle.can_be_stored());
    mm_archive state(e_archive_format::xml, true);
    ASSERT_TRUE(state.begin_object("vehicle_state"));
    context.flags = 6;
    vehicle.serialize_state(state, context);
    EXPECT_EQ(mm_xml_document::first_child(state.node()), nullptr);
}

// Only a changed definition makes components that were saved in a world overlap.
TEST_F(scene_vehicle, saved_vehicle_keeps_its_file_while_components_do_not_fit)
{
    const std::string misfits[] = {body(1, part("01_block", 0, 0, 0) + part("beam", -1, 0, 0)),
                                   body(1, part("01_block", 0, 0, 0) + part("01_block", 400, 0, 0)),
                                   body(1, part("01_block", 0, 0, 0)) + body(2, part("beam", -1, 0, 0))};
    for (const std::string& bodies : misfits)
        for (const bool is_new_design : {false, true})
        {
            c_scene_vehicle loaded({});
            loaded.is_new_design = is_new_design;
            ASSERT_TRUE(load(loaded, "<vehicle data_version=\"3\"><bodies>" + bodies + "</bodies></vehicle>"));
            EXPECT_EQ(loaded.can_be_stored(), is_new_design) << bodies;
        }
}

TEST_F(scene_vehicle, drops_the_authors_of_old_files)
{
    const std::string rest =
        R"(<authors><author steam_id="5"/></authors><bodies><body><components><c/></components></body></bodies></vehicle>)";
    ASSERT_TRUE(load(vehicle, R"(<vehicle data_version="1">)" + rest));
    EXPECT_TRUE(vehicle.authors.empty());
    EXPECT_EQ(vehicle.data_version, 3u);
    ASSERT_TRUE(load(vehicle, R"(<vehicle data_version="2">)" + rest));
    EXPECT_EQ(vehicle.authors.size(), 1u);
    EXPECT_FALSE(load(vehicle, "<vehicle"));
}

TEST_F(scene_vehicle, drops_components_that_overlap_another_body)
{
    ASSERT_TRUE(load(vehicle, "<vehicle data_version=\"3\"><bodies>" +
                                  body(1, part("01_block", 0, 0, 0) + part("beam", 5, 0, 0)) +
                                  body(2, part("beam", -1, 0, 0) + part("01_block", 5, 0, 0)) + "</bodies></vehicle>"));
    ASSERT_EQ(vehicle.bodies.size(), 2u);
    EXPECT_EQ(vehicle.bodies[0]->components.size(), 1u) << "its beam was dropped";
    EXPECT_EQ(vehicle.bodies[1]->components.size(), 1u) << "so was the other body's";
}

TEST_F(scene_vehicle, repairs_links_whose_nodes_have_moved)
{
    // A battery has a number input at its own voxel.
    const auto links_of = [&](const std::string& links)
    {
        c_scene_vehicle linked({});
        int link_count = 0;
        EXPECT_TRUE(
            load(linked, "<vehicle data_version=\"3\"><bodies>" +
                             body(1, part("sensor", 0, 0, 0) + part("battery", 4, 0, 0) + part("01_block", 6, 0, 0)) +
                             "</bodies><logic_node_links>" + links + "</logic_node_links></vehicle>"));
        const std::string file = write(linked);
        for (size_t at = 0; (at = links.find("<logic_node_link", at)) != links.npos; ++at)
            ++link_count;
        for (size_t at = 0; (at = file.find("<logic_node_link ", at)) != file.npos; ++at)
            --link_count;
        EXPECT_EQ(link_count, 0) << "the file keeps links whose definitions may change back";
        return std::vector<c_vehicle_logic_node_link>(linked.logic_node_links.begin(), linked.logic_node_links.end());
    };
    add_definition("sensor", R"(<definition type="12"><voxels><voxel/><voxel><position x="1"/></voxel></voxels>
        <logic_nodes><logic_node type="1"><position x="1"/></logic_node></logic_nodes></definition>)");
    library = std::make_unique<c_vehicle_component_definition_library>();
    library->load_definitions(files);
    context.library = library.get();

    EXPECT_EQ(links_of(link(1, 4, 1)).size(), 1u);
    const std::vector<c_vehicle_logic_node_link> moved = links_of(link(0, 4, 1));
    ASSERT_EQ(moved.size(), 1u);
    EXPECT_EQ(moved[0].voxel_pos_0, mm_vec3i(1, 0, 0));
    EXPECT_TRUE(links_of(link(0, 6, 1) + link(1, 6, 1) + link(1, 9, 1)).empty());
}

TEST_F(scene_vehicle, light_bodies_keep_their_weight)
{
    add_definition("engine", R"(<definition type="9" mass="1000"><voxels><voxel flags="1"/></voxels></definition>)");
    library = std::make_unique<c_vehicle_component_definition_library>();
    library->load_definitions(files);
    context.library = library.get();
    ASSERT_TRUE(load(vehicle, "<vehicle data_version=\"3\"><bodies>" + body(1, part("engine", 0, 0, 0)) +
                                  body(2, part("01_block", 4, 0, 0)) + "</bodies></vehicle>"));
    // No joint holds them together.
    EXPECT_EQ(vehicle.bodies[0]->physics_mass, 1000);
    EXPECT_EQ(vehicle.bodies[1]->physics_mass, 1);
    EXPECT_EQ(vehicle.bodies[1]->gravity, 10);
    EXPECT_EQ(vehicle.body_group_mass, (std::vector<float>{1000, 1}));
    EXPECT_EQ(vehicle.total_mass, 1001);
}

TEST_F(scene_vehicle, builds_and_releases_components_in_order)
{
    sea sea;
    c_resource_manager_deferred resources;
    const auto life = [&](c_resource_manager_deferred* drawn_with, bool is_first_spawn)
    {
        std::string calls;
        EXPECT_TRUE(load(vehicle, "<vehicle data_version=\"3\"><bodies>" + body(1, part("01_block", 5, 0, 0)) +
                                      "</bodies></vehicle>"));
        std::unique_ptr<c_scene_vehicle_component_base> component = std::make_unique<reporting_component>(calls);
        component->set_definition(library->find_definition("battery"));
        EXPECT_TRUE(vehicle.bodies[0]->add_component(component));
        c_vehicle_build_services services = sea.get_build_services();
        services.resources = drawn_with;
        vehicle.build(services, is_first_spawn);
        vehicle.release();
        sea.physics.apply_commands();
        return calls;
    };
    EXPECT_EQ(life(&resources, true), "sounds sfx lists initial resources -resources -sfx");
    EXPECT_EQ(life(nullptr, false), "sounds sfx lists -sfx") << "on a dedicated server, from its files";
}

TEST_F(scene_vehicle, resumes_from_its_saved_state)
{
    std::string hull;
    for (int x = 0; x < 9; ++x)
        for (int y = 0; y < 5; ++y)
            for (int z = 0; z < 9; ++z)
                if (x % 8 == 0 || y % 4 == 0 || z % 8 == 0)
                    hull += part("01_block", x, y, z);
    const std::string text = "<vehicle data_version=\"3\"><bodies>" + body(1, hull) +
                             body(2, part("battery", 40, 0, 0) + part("battery", 41, 0, 0)) +
                             "</bodies><logic_node_links>" + link(40, 41, 1) + "</logic_node_links></vehicle>";
    sea sea;
    context.physics_scene = &sea.physics;
    vehicle.vehicle_id = 4;
    vehicle.transform = at(100, 0, 0);
    ASSERT_TRUE(load(vehicle, text));
    vehicle.build(sea.get_build_services(), true);
    for (int i = 0; i < 600; ++i)
        sea.tick(vehicle);
    const mm_vec3d afloat = position_of(vehicle.bodies[0]->physics_object);
    EXPECT_NEAR(afloat.y, 0.14, 0.05);
    EXPECT_LT(position_of(vehicle.bodies[1]->physics_object).y, -5) << "the battery sinks";
    EXPECT_EQ(vehicle.update_count, 600u);
    EXPECT_EQ(vehicle.bodies[1]->physics_object->owner->index, 1u);

    c_vehicle_compartment& room = *vehicle.bodies[0]->simulation.compartments[0];
    room.contents.vol[fluid_diesel] = 20;
    room.contents.update_total();
    room.update_fill();
    vehicle.bodies[1]->components[0]->damage = 2;
    c_vehicle_serialize_context state_context = context;
    state_context.flags = 6;
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        mm_archive writer(format, true);
        ASSERT_TRUE(writer.begin_object("vehicle_state"));
        vehicle.serialize_state(writer, state_context);
        writer.end_object();
        mm_buffer stored;
        writer.get_output_buffer(stored);

        c_scene_vehicle copy({});
        ASSERT_TRUE(load(copy, text));
        copy.build(sea.get_build_services(), false);
        mm_archive reader(format, false);
        ASSERT_TRUE(reader.load_buffer(stored));
        ASSERT_TRUE(reader.begin_object("vehicle_state"));
        copy.serialize_state(reader, state_context);
        sea.physics.apply_commands();
        EXPECT_TRUE(near(position_of(copy.bodies[0]->physics_object), afloat, 1e-5));
        EXPECT_TRUE(near(copy.transform, vehicle.transform, 1e-5));
        EXPECT_EQ(copy.bodies[0]->simulation.compartments[0]->contents.vol[fluid_diesel], 20);
        EXPECT_EQ(copy.bodies[1]->components[0]->damage, 2u);
        copy.release();
    }
    vehicle.release();
    sea.physics.apply_commands();
    EXPECT_EQ(sea.physics.compound_shapes.size(), 0u);
}

// The overload guard compares the vehicles' time with the addons', also while the vehicles alone are no problem.
TEST(vehicle_tick_time, counts_vehicles_that_need_little_time)
{
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().fill({0, 0, 0}, {39, 1, 49}, "sensor_distance"), {0, 100, 0});
    rig.tick(2);
    vehicle.tick_time = 0;
    uint64_t used = 0; // nanoseconds
    for (int i = 0; i < 10; ++i)
    {
        const uint64_t start = get_thread_time_nanoseconds();
        rig.container.update(rig.get_tick_services());
        used += get_thread_time_nanoseconds() - start;
    }
    EXPECT_GT(vehicle.tick_time, used / 4) << "the rest doesn't depend on the vehicle";
}
