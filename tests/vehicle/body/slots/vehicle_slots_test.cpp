#include "vehicle/body/slots/vehicle_slots.h"

#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"

#include <gtest/gtest.h>

namespace
{
c_vehicle_fluid_contents mixture(std::initializer_list<std::pair<e_fluid_type, float>> fluids, float temp = 20)
{
    c_vehicle_fluid_contents result;
    result.temp = temp;
    for (const auto& [type, amount] : fluids)
        result.vol[type] = amount;
    result.update_total();
    return result;
}

struct pipe_end
{
    explicit pipe_end(const c_vehicle_fluid_contents& contents = {})
    {
        network.contents = contents;
        network.add_slot(&slot);
    }

    c_vehicle_fluid_network network;
    c_vehicle_fluid_slot slot;
};

using limits = c_vehicle_fluid_slot::reservoir_flow;
constexpr float unlimited = 1000;
} // namespace

TEST(fluid_slot, pressure_depends_on_fill_and_depth)
{
    struct expectation
    {
        float water, air;
        double height;
        float pressure;
    };
    constexpr expectation expectations[] = {
        {0.5f, 0, 0, 0},       {0, 0, -5, -998}, {1, 0, 0, 998},
        {0.25f, 0, 0, -2},     {0.75f, 0, 0, 2}, {0.5f, 0, -3, 3}, // 3 m below the middle of the network
        {0, 0.5f, -3, 0},                                          // air has no weight
        {0.25f, 0.25f, 2, -1},
    };
    for (const expectation& expected : expectations)
    {
        const pipe_end pipe(mixture({{fluid_sea_water, expected.water}, {fluid_air, expected.air}}));
        EXPECT_NEAR(pipe.slot.get_pressure_at({0, expected.height, 0}), expected.pressure, 0.1);
    }
    EXPECT_EQ(c_vehicle_fluid_slot().get_pressure_at({}), 0);
}

TEST(fluid_slot, exchanges_with_a_reservoir_what_was_granted)
{
    struct expectation
    {
        const char* name;
        float granted;
        limits allowed;
        float in_network, in_reservoir;
        float moved;
    };
    const expectation expectations[] = {
        {"drains", 0.25f, {.max_drain = unlimited}, 0.5f, 3, 0.25f},
        {"drains what there is", 0.75f, {.max_drain = unlimited}, 0.5f, 3, 0.5f},
        {"drains as far as there is room", 0.25f, {.max_drain = 0.125f}, 0.5f, 3, 0.125f},
        {"an overfull reservoir gives nothing back", 0.25f, {.max_drain = -1}, 0.5f, 3, 0},
        {"fills", -0.25f, {}, 0.5f, 3, -0.25f},
        {"fills a full network's worth at most", -5, {}, 0.5f, 3, -1},
        {"fills what there is", -5, {}, 0.5f, 0.5f, -0.5f},
        {"an intake takes", 0.25f, {.max_drain = unlimited, .intake_only = true}, 0.5f, 3, 0.25f},
        {"an intake never gives", -0.25f, {.max_drain = unlimited, .intake_only = true}, 0.5f, 3, 0},
        {"an outlet gives", -0.25f, {.max_drain = unlimited, .outlet_only = true}, 0.5f, 3, -0.25f},
        {"an outlet never takes", 0.25f, {.max_drain = unlimited, .outlet_only = true}, 0.5f, 3, 0},
        {"empty network", 0.25f, {.max_drain = unlimited}, 0, 3, 0},
        {"empty reservoir", -0.25f, {.max_drain = unlimited}, 0.5f, 0, 0},
    };
    for (const expectation& expected : expectations)
    {
        SCOPED_TRACE(expected.name);
        pipe_end pipe(mixture({{fluid_diesel, expected.in_network}}));
        c_vehicle_fluid_contents reservoir = mixture({{fluid_diesel, expected.in_reservoir}});
        c_vehicle_fluid_contents moved;
        pipe.slot.flow = expected.granted;
        pipe.slot.exchange_with_reservoir({}, expected.allowed, reservoir, moved);
        EXPECT_FLOAT_EQ(moved.vol_total, expected.moved);
        EXPECT_EQ(pipe.slot.moved, moved.vol_total);
        EXPECT_EQ(pipe.slot.flow, 0);
        EXPECT_FLOAT_EQ(pipe.network.contents.vol_total, expected.in_network - expected.moved);
        EXPECT_FLOAT_EQ(reservoir.vol_total, expected.in_reservoir + expected.moved);
    }
}

TEST(fluid_slot, demand_follows_pressure_difference)
{
    const auto demand_of = [](float fill, limits allowed)
    {
        pipe_end pipe(mixture({{fluid_air, fill}}));
        c_vehicle_fluid_contents reservoir, moved;
        pipe.slot.exchange_with_reservoir({}, allowed, reservoir, moved);
        return pipe.slot.demand;
    };
    EXPECT_EQ(demand_of(0.5f, {}), 0);
    EXPECT_NEAR(demand_of(1, {.reservoir_pressure = -10, .intake_only = true}), 0.5 * (1 - 1.0 / 1000 - 1.0 / 12),
                1e-4);
    EXPECT_NEAR(demand_of(1, {.reservoir_pressure = -10, .opening = 0.5f}), 0.25 * (1 - 1.0 / 1000 - 1.0 / 12), 1e-4);
    EXPECT_EQ(demand_of(0.25f, {.intake_only = true}), 0);
    EXPECT_LT(demand_of(0.25f, {.outlet_only = true}), 0);
}

TEST(fluid_slot, lets_only_some_fluids_pass)
{
    pipe_end boiler(mixture({{fluid_fresh_water, 0.25f}, {fluid_steam, 0.25f}}, 120));
    c_vehicle_fluid_contents reservoir, moved;
    boiler.slot.flow = 0.25f;
    boiler.slot.exchange_with_reservoir({}, {.max_drain = 1, .kind_mask = 1 << fluid_steam}, reservoir, moved);
    EXPECT_EQ(boiler.network.contents.vol[fluid_fresh_water], 0.25f);
    EXPECT_EQ(boiler.network.contents.vol[fluid_steam], 0.125f);
    EXPECT_EQ(boiler.network.contents.vol_total, 0.375f);
    EXPECT_EQ(reservoir.vol[fluid_steam], 0.125f);
    EXPECT_EQ(reservoir.vol_total, 0.125f);
    EXPECT_EQ(moved.temp, 120);
    EXPECT_GT(reservoir.temp, 20);
}

TEST(fluid_slot, moves_between_networks_what_both_were_granted)
{
    struct expectation
    {
        float flow, other_flow;
        bool one_way;
        float moved;
    };
    constexpr expectation expectations[] = {
        {0.25f, -0.125f, false, 0.125f},  {0.25f, -0.125f, true, 0.125f}, {0.25f, 0.25f, false, 0},
        {-0.125f, 0.25f, false, -0.125f}, {-0.125f, 0.25f, true, 0},      {5, -5, false, 0.5f},
    };
    for (const expectation& expected : expectations)
    {
        SCOPED_TRACE(expected.flow);
        pipe_end a(mixture({{fluid_oil, 0.5f}}, 80)), b(mixture({{fluid_oil, 0.25f}}, 40));
        a.slot.flow = expected.flow;
        b.slot.flow = expected.other_flow;
        c_vehicle_fluid_contents moved;
        a.slot.exchange_with_slot(b.slot, {}, {}, 0, 1, expected.one_way, ~0u, moved);
        EXPECT_EQ(a.slot.moved, expected.moved);
        EXPECT_EQ(b.slot.moved, -expected.moved);
        EXPECT_EQ(a.network.contents.vol_total, 0.5f - expected.moved);
        EXPECT_EQ(b.network.contents.vol_total, 0.25f + expected.moved);
        EXPECT_EQ(a.slot.flow, 0);
        EXPECT_EQ(b.slot.flow, 0);
        EXPECT_GT(a.slot.demand, 0) << "from the fuller one";
        EXPECT_EQ(b.slot.demand, -a.slot.demand);
    }

    // A pump pushes against the pressure; an empty receiver takes over the temperature.
    pipe_end low(mixture({{fluid_oil, 0.0005f}}, 80)), high;
    low.slot.flow = 1;
    high.slot.flow = -1;
    c_vehicle_fluid_contents moved;
    low.slot.exchange_with_slot(high.slot, {}, {}, 5, 1, true, ~0u, moved);
    EXPECT_GT(low.slot.demand, 0);
    EXPECT_EQ(high.network.contents.temp, 80);
    EXPECT_EQ(high.network.contents.vol_total, 0.0005f);
}

TEST(fluid_contents, are_sanitized_on_load)
{
    c_vehicle_serialize_context context;
    context.flags = 4;
    c_vehicle_fluid_contents stored = mixture({{fluid_diesel, 0.5f}, {fluid_saturated_slurry, 2}}, 80);
    stored.rad = 3;
    EXPECT_EQ(write_xml(stored, context), R"(<record vol_total="2.5" temp="80" rad="3" vol_1="0.5" vol_9="2"/>)");
    c_vehicle_fluid_contents copy;
    read_record(e_archive_format::binary, write_record(e_archive_format::binary, stored, context), copy, context);
    EXPECT_EQ(copy.vol[fluid_saturated_slurry], 2);
    EXPECT_EQ(copy.temp, 80);

    read_xml(R"(<record vol_total="1000000" vol_0="-5" vol_1="0.25" vol_2="nan" vol_3="inf" vol_4="0.5"/>)", copy,
             context);
    EXPECT_EQ(copy.vol_total, 0.75f);
    EXPECT_EQ(copy.vol[fluid_fresh_water], 0);

    context.flags = 1;
    EXPECT_EQ(write_xml(stored, context), "");
}

TEST(electric_slot, gives_consumers_a_share_of_their_power)
{
    c_vehicle_electric_network network;
    c_vehicle_electric_slot slot;
    network.add_slot(&slot);
    network.add_slot(&slot);
    EXPECT_EQ(network.slots.size(), 1u);
    slot.supply = 0.8f;
    slot.emp = 150;
    EXPECT_FLOAT_EQ(slot.get_power_factor(), 0.4f);
    EXPECT_EQ(slot.draw_power(1), 0) << "nobody has pooled the charge yet";
    network.own_pool = {10, 1};
    network.pool = &network.own_pool;
    EXPECT_FLOAT_EQ(slot.draw_power(1), 0.4f);
    EXPECT_FLOAT_EQ(network.pool->charge, 0.6f);
    EXPECT_FLOAT_EQ(slot.draw_power(6), 0.1f) << "the last";
    EXPECT_EQ(network.pool->charge, 0);
    slot.emp = 1000;
    EXPECT_EQ(slot.get_power_factor(), 0);

    get_game_mode_settings().infinite_batteries = true;
    EXPECT_EQ(slot.get_power_factor(), 1);
    EXPECT_EQ(slot.draw_power(1), 1);
    get_game_mode_settings().infinite_batteries = false;
}

TEST(electric_slot, clamps_loaded_charge)
{
    for (const auto& [text, charge] :
         {std::pair(R"(<record p_charge="1000000000" p_capacity="5"/>)", 1.0f),
          std::pair(R"(<record p_charge="-1"/>)", 0.0f), std::pair(R"(<record p_charge="nan"/>)", 0.0f),
          std::pair(R"(<record p_charge="0.5"/>)", 0.5f)})
    {
        c_vehicle_electric_slot slot;
        read_xml(text, slot);
        EXPECT_EQ(slot.p_charge, charge) << text;
    }
}
