#include "vehicle/body/part_folder.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"
#include "platform/role.h"
#include "support/near.h"
#include "support/record_copy.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{
struct vehicle_body : testing::Test, protected part_folder
{
    // The record of the test's archives.
    struct body_record
    {
        void serialize(mm_archive& archive, const c_vehicle_serialize_context& context, uint32_t data_version)
        {
            is_read = body.serialize(archive, context, data_version);
        }

        c_scene_vehicle_body& body;
        bool is_read = false;
    };

    bool read(c_scene_vehicle_body& target, const char* text, uint32_t data_version = 3)
    {
        body_record record{target};
        read_xml(text, record, context, data_version);
        return record.is_read;
    }
    std::string write(c_scene_vehicle_body& source)
    {
        body_record record{source};
        return write_xml(record, context, 3);
    }

    c_scene_vehicle_body body{1};
};
} // namespace

TEST_F(vehicle_body, stores_an_old_component_in_the_new_form)
{
    c_scene_vehicle_body old(0);
    read(old, R"(<record><components><component_class definition="01_block"><component>
        <voxel_position x="2"/><color_base r="10" g="11" b="12" a="255"/></component></component_class>
        <component_class><component/></component_class></components></record>)",
         0);
    EXPECT_EQ(
        write(old),
        R"(<record><components><c><o r="1,0,0,0,1,0,0,0,1" bc="A0B0C" sc="6"><vp x="2"/></o></c></components></record>)");
    EXPECT_FALSE(old.is_incomplete);
}

TEST_F(vehicle_body, round_trips_in_xml_and_binary)
{
    add(body, "01_block", {0, 0, 0});
    std::unique_ptr<c_scene_vehicle_component_base> beam = make("beam", {0, 3, 0}, 5);
    beam->rotation.columns[0] = {0, 1, 0};
    beam->rotation.columns[1] = {-1, 0, 0};
    beam->set_color({1, 2, 3, 255});
    ASSERT_TRUE(body.add_component(beam));
    add(body, "battery", {-1, 0, 0});
    body.dynamic_components[1]->custom_name = "Main";
    body.initial_local_transform.columns[3].xyz.x = 4;

    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        body_record record{body};
        const mm_buffer stored = write_record(format, record, context, 3);
        c_scene_vehicle_body copy(0);
        body_record copy_record{copy};
        read_record(format, stored, copy_record, context, 3);
        EXPECT_TRUE(copy_record.is_read);
        EXPECT_EQ(copy.unique_id, 1u);
        ASSERT_EQ(copy.components.size(), 3u);
        EXPECT_EQ(copy.components[1]->definition, body.components[1]->definition);
        EXPECT_EQ(copy.find_component_at_voxel({0, 1, 0}), copy.components[1].get()) << "turned, and mirrored";
        EXPECT_EQ(copy.dynamic_components[1]->custom_name, "Main");
        EXPECT_EQ(write_record(format, copy_record, context, 3), stored);
    }
}

TEST_F(vehicle_body, reports_missing_definitions)
{
    constexpr const char* text =
        R"(<record unique_id="7"><components><c d="gone"><o/></c><c><o r="1,0,0,0,1,0,0,0,1"/></c></components></record>)";
    EXPECT_TRUE(read(body, text));
    EXPECT_TRUE(body.is_incomplete);
    EXPECT_EQ(body.components.size(), 1u);

    add(body, "beam", {0, 1, 0});
    body_record record{body};
    const mm_buffer stored = write_record(e_archive_format::binary, record, context, 3);
    const auto other_library = std::make_unique<c_vehicle_component_definition_library>();
    context.library = other_library.get();
    c_scene_vehicle_body copy(0);
    body_record copy_record{copy};
    read_record(e_archive_format::binary, stored, copy_record, context, 3);
    EXPECT_FALSE(copy_record.is_read);
}

TEST_F(vehicle_body, rejects_overlapping_components)
{
    read(body, R"(<record><components><c><o r="1,0,0,0,1,0,0,0,1"/></c><c d="beam"><o r="1,0,0,0,1,0,0,0,1"/></c>
        <c d="beam"><o r="1,0,0,0,1,0,0,0,1"/></c><c><o><vp x="400"/></o></c></components></record>)");
    EXPECT_EQ(body.components.size(), 1u);
    ASSERT_EQ(body.rejected_components.entries.size(), 1u);
    EXPECT_EQ(body.rejected_components.entries[0].name, make("beam", {})->get_name());
    EXPECT_EQ(body.rejected_components.entries[0].count, 2);
    EXPECT_EQ(body.find_component_at_voxel({1, 0, 0}), nullptr);
}

TEST_F(vehicle_body, finds_the_component_at_a_voxel)
{
    EXPECT_TRUE(add(body, "01_block", {255, 0, 0}));
    EXPECT_FALSE(add(body, "01_block", {256, 0, 0}));
    EXPECT_FALSE(add(body, "01_block", {-256, 0, 0}));
    EXPECT_FALSE(add(body, "01_block", {255, 0, 0}));
    EXPECT_FALSE(add(body, "beam", {253, 0, 0})) << "its last voxel is taken";
    EXPECT_EQ(body.voxel_map.count(), 1u);

    std::unique_ptr<c_scene_vehicle_component_base> beam = make("beam", {0, 0, 0});
    beam->rotation.columns[0] = {0, 0, -1};
    beam->rotation.columns[2] = {1, 0, 0};
    ASSERT_TRUE(body.add_component(beam));
    c_scene_vehicle_component_base* const added = body.components[1].get();
    EXPECT_EQ(body.find_component_at_voxel({0, 0, -2}), added);
    EXPECT_EQ(body.voxel_map.find({0, 0, -2})->flags, 7u);
    EXPECT_EQ(body.dynamic_components.size(), 1u);

    EXPECT_EQ(body.detach_component_at(1).get(), added);
    EXPECT_EQ(body.voxel_map.count(), 1u);
    EXPECT_TRUE(body.dynamic_components.empty());
    EXPECT_TRUE(body.remove_component(body.components[0].get()));
    EXPECT_FALSE(body.remove_component(nullptr));
    mm_aabb bounds;
    EXPECT_FALSE(body.compute_local_bounds(bounds));
}

TEST_F(vehicle_body, center_of_mass_uses_solid_voxels)
{
    float mass;
    add(body, "beam", {8, 0, 0}); // solid at 8 and 10
    EXPECT_TRUE(near(body.compute_centre_of_mass(mass), {2.25f, 0, 0}));
    EXPECT_EQ(mass, 2);
    add(body, "01_block", {8, 4, 0});
    EXPECT_TRUE(near(body.compute_centre_of_mass(mass), {6.5f / 3, 1 / 3.0f, 0}));
    EXPECT_EQ(mass, 3);
}

TEST_F(vehicle_body, collides_as_full_voxels_with_an_invalid_rotation)
{
    // Otherwise a file could scale up a component's collision box.
    add_definition("boxed", R"(<definition type="9" mass="1" flags="1024"><bb_physics_min x="-1" y="-1" z="-1"/>
        <bb_physics_max x="1" y="1" z="1"/><voxels><voxel flags="1"/></voxels></definition>)");
    library = std::make_unique<c_vehicle_component_definition_library>();
    library->load_definitions(files);
    const auto shapes_of = [&](int32_t scale)
    {
        c_scene_vehicle_body boxed(1);
        std::unique_ptr<c_scene_vehicle_component_base> component = make("boxed", {0, 0, 0});
        component->rotation.columns[0].x = scale;
        EXPECT_TRUE(boxed.add_component(component));
        boxed.build_after_load(1);
        ticking_world world;
        boxed.create_physics_object(world.physics, {});
        world.tick();
        return boxed.physics_object->local_bounds;
    };
    EXPECT_GT(shapes_of(1).max.x, 0.9);
    EXPECT_LT(shapes_of(1000).max.x, 0.2);
}

TEST_F(vehicle_body, has_no_hull_surfaces_with_an_invalid_rotation)
{
    add(body, "01_block", {0, 0, 0});
    std::unique_ptr<c_scene_vehicle_component_base> sheared = make("01_block", {0, 0, 1});
    sheared->rotation.columns[0].y = 1;
    ASSERT_TRUE(body.add_component(sheared));
    body.build_after_load(1);
    EXPECT_EQ(body.simulation.get_outer_area(), 6 * voxel_size * voxel_size) << "of the other block";
}

TEST_F(vehicle_body, floats_and_keeps_its_water)
{
    g_is_server = true;
    add_shell(body, {8, 4, 8});
    body.build_after_load(3);
    EXPECT_NEAR(body.simulation.get_outer_area(), 21.375, 1e-4);
    ASSERT_EQ(body.simulation.compartments.count(), 1u);
    float mass;
    body.compute_centre_of_mass(mass);
    EXPECT_EQ(mass, 258);
    EXPECT_TRUE(near(body.centre_of_mass, {1, 0.5f, 1}, 1e-5));

    ticking_world world;
    c_scene_ocean ocean;
    c_scene_weather weather;
    c_scene_oil_spill oil_spill;
    c_scene_emitter_registry emitters;
    mm_task_thread thread("vehicle_tick");
    body.physics_mass = mass;
    body.create_physics_object(world.physics, at(100, 0.5, 0));
    world.physics.apply_commands();
    EXPECT_TRUE(near(position_of(body.physics_object), {101, 1, 1}, 1e-6));
    for (uint32_t tick = 1; tick < 60 * 15; ++tick)
    {
        ocean.update(tick);
        thread.push_task(body.begin_tick(ocean, /*is_manned*/ false));
        body.finish_tick(world.physics, {ocean, weather, oil_spill, emitters, 3, tick});
        world.tick();
    }
    EXPECT_NEAR(position_of(body.physics_object).y, 1.25 / 2 - 2.58 / (2.25 * 2.25), 0.03);
    EXPECT_EQ(body.physics_object->owner->kind, e_physics_user::vehicle_body);
    EXPECT_EQ(body.physics_object->owner->id, 3u);

    // The state can be loaded into an identical body.
    c_vehicle_compartment& room = *body.simulation.compartments[0];
    room.contents.vol[fluid_sea_water] = room.capacity / 4;
    room.contents.update_total();
    room.update_fill();
    body.components[0]->damage = 3;
    context.flags = 6;
    context.physics_scene = &world.physics;
    struct state_record
    {
        void serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
        {
            body.serialize_state(archive, context);
        }
        c_scene_vehicle_body& body;
    };
    state_record state{body};
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        const mm_buffer stored = write_record(format, state, context);
        c_scene_vehicle_body copy(1);
        add_shell(copy, {8, 4, 8});
        copy.build_after_load(4);
        copy.create_physics_object(world.physics, {});
        state_record copy_state{copy};
        read_record(format, stored, copy_state, context);
        EXPECT_FLOAT_EQ(copy.simulation.compartments[0]->fill, 0.25f);
        EXPECT_EQ(copy.components[0]->damage, 3u);
        world.physics.apply_commands();
        EXPECT_TRUE(near(copy.physics_object->transform, body.physics_object->transform, 1e-5));
        copy.release_physics(world.physics);
    }
    body.release_physics(world.physics);
    world.physics.apply_commands();
    EXPECT_EQ(world.physics.compound_shapes.size(), 0u);
    g_is_server = false;
}
