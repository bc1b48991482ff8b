#include "vehicle/assembly/part_event_limit.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "logic/blocks/logic_gate.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/propulsion/propulsion_rig.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

static constexpr uint32_t max_events = c_part_event_limit::max_events_per_tick;

// A row of parts along the x axis, all of them switched on.
static c_scene_vehicle& spawn_row(propulsion_rig& rig, const char* definition, int32_t count, const char* rotation)
{
    vehicle_design design;
    for (int32_t x = 0; x < count; ++x)
        design.add(definition, {x, 0, 0}).turn(rotation);
    return rig.spawn(design.make_static(), {0, 50, 0});
}

// Returns how many of the events were sent in these ticks, never too many in one.
template <typename event> static size_t count_sent(propulsion_rig& rig, int ticks)
{
    size_t sent = 0;
    for (int tick = 0; tick < ticks; ++tick)
    {
        rig.tick();
        const size_t now = rig.sent<event>().size();
        EXPECT_LE(now - sent, max_events) << "in tick " << tick;
        sent = now;
    }
    return sent;
}

TEST(part_event_limit, vehicles_share_a_tick_and_the_log_names_whoever_exceeds_it)
{
    c_part_event_limit limit;
    uint32_t modest_events = 0, excessive_events = 0;
    std::vector<uint32_t> reported;
    for (int tick = 0; tick < 2000; ++tick)
    {
        limit.begin_tick();
        for (int part = 0; part < 1000; ++part)
            excessive_events += limit.take(1);
        modest_events += limit.take(2);
        for (const uint32_t vehicle : limit.take_excessive_vehicles())
            reported.push_back(vehicle);
    }
    EXPECT_EQ(modest_events, 2000u);
    EXPECT_NEAR(excessive_events, 2000 * max_events / 2, max_events);
    EXPECT_THAT(reported, ElementsAre(1));
}

TEST(part_event_limit, many_magnets_take_hold_one_after_another_and_let_go_at_once)
{
    constexpr int32_t count = 50;
    propulsion_rig rig;
    rig.add_ground(49.85);
    c_scene_vehicle& vehicle = spawn_row(rig, "magall", count, turned::upside_down);
    const auto count_holding = [&]
    {
        int32_t holding = 0;
        for (int32_t x = 0; x < count; ++x)
            holding += get_component<c_scene_vehicle_component_magall>(vehicle, {x, 0, 0}).joint != nullptr;
        return holding;
    };
    const auto switch_all = [&](bool is_on)
    {
        for (int32_t x = 0; x < count; ++x)
            rig.set_input(vehicle, {x, 0, 0}, is_on);
    };
    switch_all(true);
    EXPECT_EQ(count_sent<c_server_to_client_event_update_magall_state>(rig, 30), size_t{count});
    EXPECT_EQ(count_holding(), count);
    switch_all(false);
    rig.tick(2);
    EXPECT_EQ(count_holding(), 0);
    EXPECT_EQ(rig.sent<c_server_to_client_event_update_magall_state>().size(), size_t{2 * count});
}

TEST(part_event_limit, many_couplings_join_one_after_another_and_part_at_once)
{
    constexpr int32_t count = 30;
    propulsion_rig rig;
    vehicle_design near_row, far_row;
    for (int32_t z = 0; z < count; ++z)
    {
        near_row.add("connector_small", {0, 0, z}).turn(turned::y_to_x);
        far_row.add("connector_small", {0, 0, z}).turn(turned::y_to_minus_x);
    }
    const std::array rows = {&rig.spawn(near_row.make_static(), {0, 50, 0}), &rig.spawn(far_row, {0.25, 50, 0})};
    rig.physics.set_gravity(0, &object_of(*rows[1]));
    const auto switch_all = [&](bool is_on)
    {
        for (c_scene_vehicle* row : rows)
            for (int32_t z = 0; z < count; ++z)
                rig.set_input(*row, {0, 0, z}, is_on);
    };
    switch_all(true);
    EXPECT_EQ(count_sent<c_server_to_client_event_create_connection>(rig, 10), size_t{count});
    switch_all(false);
    rig.tick();
    EXPECT_EQ(rig.sent<c_server_to_client_event_destroy_connection>().size(), size_t{count});
}

TEST(part_event_limit, players_get_only_some_pulses_of_many_locators)
{
    constexpr int32_t count = 120, ticks = 100;
    propulsion_rig rig;
    const c_scene_vehicle& vehicle = spawn_row(rig, "transponder_locator", count, turned::upside_down);
    const auto transponder = rig.scene.env_data->get_transponder(99, 1, {});
    transponder->position = {0, 50, 0};
    uint32_t pulses = 0;
    for (int32_t x = 0; x < count; ++x)
        get_component<c_scene_vehicle_component_logic_gate>(vehicle, {x, 0, 0}).input_bool_1.value = true;
    for (int tick = 0; tick < ticks; ++tick)
    {
        rig.tick();
        for (int32_t x = 0; x < count; ++x)
            pulses += get_component<c_scene_vehicle_component_logic_gate>(vehicle, {x, 0, 0}).output_bool.value;
    }
    EXPECT_GT(pulses, 5 * uint32_t{count}) << "on the server, all of them pulse";
    const size_t sent = rig.sent<c_server_to_client_event_update_transponder_locator>().size();
    EXPECT_GT(sent, 0u);
    EXPECT_LE(sent, size_t{ticks * max_events});
}
