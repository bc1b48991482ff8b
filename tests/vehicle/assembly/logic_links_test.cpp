#include "logic/links/logic_node_definition.h"
#include "support/vehicle_rig.h"

#include <ctime>
#include <gtest/gtest.h>

namespace
{
// A function block takes two voxels: the output is in the first one, and the input in the next.
mm_vec3i input_of(const mm_vec3i& block)
{
    return block + mm_vec3i{0, 0, 1};
}

double get_thread_milliseconds()
{
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}
} // namespace

TEST(logic_links, one_output_feeds_thousands_of_inputs_in_linear_time)
{
    constexpr int count = 6'000, side = 100, ticks = 4;
    constexpr double max_ms = 60; // per tick; sending to all inputs once for each link took 300
    const mm_vec3i source = {-1, 0, 0};
    const auto get_place = [](int i) { return mm_vec3i{i % side, 0, i / side * 2}; };
    vehicle_design design;
    design.add("gate_function", source, R"(property_text="5")");
    for (int i = 0; i < count; ++i)
        design.add("gate_function", get_place(i), R"(property_text="x + 1")");
    for (int i = 0; i < count; ++i)
        design.link(source, input_of(get_place(i)), e_logic_node_type::number);
    vehicle_rig rig;
    const c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 100, 0});
    rig.tick(3);
    const double start = get_thread_milliseconds();
    rig.tick(ticks);
    EXPECT_LT(get_thread_milliseconds() - start, ticks * max_ms);
    for (const int i : {0, count / 2, count - 1})
        EXPECT_EQ(rig.get_output<float>(vehicle, get_place(i)), 6) << i;
}

TEST(logic_links, last_link_of_several_outputs_wins)
{
    const mm_vec3i five = {0, 0, 0}, seven = {1, 0, 0}, shared = {2, 0, 0}, other = {3, 0, 0};
    const struct
    {
        std::vector<std::pair<mm_vec3i, mm_vec3i>> links;
        float expected;
    } cases[] = {
        {{{five, shared}, {seven, shared}}, 7},
        {{{seven, shared}, {five, shared}}, 5},
        {{{five, shared}, {seven, shared}, {five, other}}, 5}, // an output sends to all its inputs at its last link
    };
    for (const auto& [links, expected] : cases)
    {
        vehicle_design design;
        design.add("gate_function", five, R"(property_text="5")").add("gate_function", seven, R"(property_text="7")");
        design.add("gate_function", shared, R"(property_text="x")").add("gate_function", other, R"(property_text="x")");
        for (const auto& [from, to] : links)
            design.link(from, input_of(to), e_logic_node_type::number);
        vehicle_rig rig;
        const c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 100, 0});
        rig.tick(4);
        EXPECT_EQ(rig.get_output<float>(vehicle, shared), expected);
    }
}
