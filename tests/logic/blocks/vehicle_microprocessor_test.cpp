#include "logic/microprocessor/vehicle_microprocessor.h"

#include "foundation/clock.h"
#include "support/microcontroller_xml.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/framework/mesh/mesh_build_data.h"
#include "vehicle/framework/property_rows.h"

namespace
{
using e_program_type = e_microprocessor_component_type;

std::string counter_microcontroller()
{
    return microcontroller_xml(e_test_link::on_off, e_test_link::number,
                               program_component(e_program_type::c_microprocessor_component_constant_bool, 3) +
                                   program_component(e_program_type::c_microprocessor_component_up_down, 4, 3),
                               4);
}
} // namespace

TEST(vehicle_microprocessor, three_gates_take_three_ticks_inside_and_outside)
{
    std::string gates;
    for (const int id : {3, 4, 5})
        gates += program_component(e_program_type::c_microprocessor_component_not, id, id == 3 ? 1 : id - 1);
    vehicle_design design;
    design.add("button_toggle", {0, 0, 0})
        .add("microprocessor", {4, 0, 0}, "", microcontroller_xml(e_test_link::on_off, e_test_link::on_off, gates, 5))
        .link({0, 0, 0}, {4, 0, 1}, e_logic_node_type::on_off);
    for (const int x : {1, 2, 3})
        design.add("gate_not", {x, 0, 0}).link({x - 1, 0, 0}, {x, 0, 1}, e_logic_node_type::on_off);
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(design.make_static());
    rig.tick(10);

    get_component<c_scene_vehicle_component_button>(vehicle, {}).use(true, {}, false);
    for (int delay = 0; delay <= 3; ++delay)
    {
        rig.tick();
        EXPECT_TRUE(rig.get_output<bool>(vehicle, {0, 0, 0}));
        EXPECT_EQ(rig.get_output<bool>(vehicle, {3, 0, 0}), delay < 3) << delay;
        EXPECT_EQ(rig.get_output<bool>(vehicle, {4, 0, 0}), delay < 3) << delay;
    }
}

TEST(vehicle_microprocessor, damaged_controller_runs_part_time)
{
    constexpr mm_vec3i voxel = {1, 2, 3};
    vehicle_rig rig;
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().add("microprocessor", voxel, "", counter_microcontroller()).make_static());
    get_component(vehicle, voxel).set_damage(1);
    int zeros = 0;
    for (int tick = 0; tick < 330; ++tick)
    {
        rig.tick();
        zeros += rig.get_output<float>(vehicle, voxel) == 0;
    }
    rig.tick();
    EXPECT_EQ(zeros, 161);
    EXPECT_EQ(rig.get_output<float>(vehicle, voxel), 170);

    get_component(vehicle, voxel).set_damage(2);
    rig.tick();
    EXPECT_EQ(rig.get_output<float>(vehicle, voxel), 0);
}

TEST(vehicle_microprocessor, reload_resumes_counters_and_restarts_scripts)
{
    vehicle_rig rig;
    c_scene_vehicle* vehicle =
        &rig.spawn(vehicle_design()
                       .add("microprocessor", {0, 0, 0}, "", counter_microcontroller())
                       .add("microprocessor", {1, 0, 0}, "",
                            script_microcontroller_xml("function onTick() n=(n or 0)+1 output.setNumber(1,n) end"))
                       .make_static());
    const auto script_count = [&] {
        return rig.get_output<c_vehicle_logic_data_composite>(*vehicle, {1, 0, 0}).channels[0];
    };
    rig.tick(50);
    ASSERT_EQ(rig.get_output<float>(*vehicle, {}), 49);
    ASSERT_EQ(script_count(), 50);

    vehicle = &rig.reload(*vehicle);
    rig.tick();
    EXPECT_EQ(rig.get_output<float>(*vehicle, {}), 50);
    EXPECT_EQ(script_count(), 1);
}

TEST(vehicle_microprocessor, footprint_is_clamped_and_mirrored)
{
    vehicle_rig rig;
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design()
                      .add("microprocessor", {}, "", "<microprocessor_definition width='4000000000' length='0'/>")
                      .mirror(1));
    const auto& controller = get_component<c_scene_vehicle_component_microprocessor>(vehicle, {-63, 0, 0});
    EXPECT_EQ(controller.get_mass(), 64);
    EXPECT_EQ(controller.get_voxel_min(), (mm_vec3i{-63, 0, 0}));
    EXPECT_EQ(controller.get_voxel_max(), mm_vec3i());

    c_vehicle_mesh_part mesh;
    controller.add_to_static_mesh(mesh, {}, false);
    ASSERT_EQ(mesh.get_vertex_count(), controller.get_static_mesh_vertex_count(false));
    const auto [left, right] =
        std::ranges::minmax(mesh.streams[0].vertices, {}, [](const auto& v) { return v.position.x; });
    EXPECT_NEAR(left.position.x, -31.5 * 0.25, 1e-4) << "only 32 voxels are drawn";
    EXPECT_NEAR(right.position.x, 0.125, 1e-4);
}

TEST(vehicle_microprocessor, exposes_properties_and_script_errors)
{
    const std::string program =
        program_component(e_program_type::c_microprocessor_component_property_toggle, 3, 0, "n='Lights'") +
        program_component(e_program_type::c_microprocessor_component_property_selector, 4) +
        program_component(e_program_type::c_microprocessor_component_lua_script, 5, 0, "script='missing()'");
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(
        "microprocessor", {}, "", microcontroller_xml(e_test_link::on_off, e_test_link::on_off, program, 3)));
    auto& controller = get_component<c_scene_vehicle_component_microprocessor>(vehicle, {});
    c_property_rows rows;
    controller.build_property_panel(rows);
    ASSERT_EQ(rows.size(), 2u) << "a dropdown without options has no row";
    rows.find("Lights")->set_choice(1);
    rig.tick();
    EXPECT_TRUE(rig.get_output<bool>(vehicle, {}));
    EXPECT_TRUE(controller.get_tooltip_text({}, 1).view().starts_with("Test\n1: attempt to call a nil value"));
}

TEST(vehicle_microprocessor_slow, looping_scripts_never_stall_the_world)
{
    vehicle_design design;
    for (int x = 0; x < 4; ++x)
        design.add("microprocessor", {x, 0, 0}, "",
                   script_microcontroller_xml("function onTick() while true do end end"));
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(design.make_static());
    const auto time_tick = [&]
    {
        const uint64_t start = get_thread_time_nanoseconds();
        rig.tick();
        return static_cast<double>(get_thread_time_nanoseconds() - start) / 1e9;
    };
    const auto& last = get_component<c_scene_vehicle_component_microprocessor>(vehicle, {3, 0, 0});
    const auto is_stopped = [&]
    { return last.get_tooltip_text({}, 1).view().find("max execution time") != std::string::npos; };
    for (int tick = 0; tick < 1000 && !is_stopped(); ++tick)
        ASSERT_LT(time_tick(), 0.1) << tick;
    EXPECT_TRUE(is_stopped());
}

TEST(vehicle_microprocessor_slow, logic_of_fifty_vehicles_adds_little_to_a_tick)
{
    // Returns the CPU time of the fastest of 100 ticks, in milliseconds.
    const auto time_fleet = [](const vehicle_design& design)
    {
        vehicle_rig rig;
        for (int i = 0; i < 50; ++i)
            rig.spawn(design, {i * 50.0, 100, 0});
        uint64_t best = UINT64_MAX;
        for (int tick = 0; tick < 100; ++tick)
        {
            const uint64_t start = get_thread_time_nanoseconds();
            rig.tick();
            best = std::min(best, get_thread_time_nanoseconds() - start);
        }
        return static_cast<double>(best) / 1e6;
    };
    vehicle_design design;
    design.fill({0, -1, 0}, {101, -1, 1}).make_static();
    const double without_logic = time_fleet(design);

    for (int x = 0; x < 100; ++x)
        design.add("gate_not", {x, 0, 0}).link({x, 0, 0}, {(x + 1) % 100, 0, 1}, e_logic_node_type::on_off);
    for (const int x : {100, 101})
        design.add("microprocessor", {x, 0, 0}, "",
                   script_microcontroller_xml("function onTick() output.setNumber(1, input.getNumber(1) + 1) end"));
    const double added = time_fleet(design) - without_logic;
    RecordProperty("added_milliseconds", std::to_string(added));
#if MM_ASSERTS
    EXPECT_LT(added, 10); // a debug build is several times slower
#else
    EXPECT_LT(added, 2);
#endif
}
