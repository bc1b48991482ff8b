// Vehicles with thousands of parts that search for partners, and another player's vehicles beside them.
#include "logic/lua/script_account.h"
#include "serialisation/game_settings.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "world_objects/weapons/projectiles.h"

#include <gtest/gtest.h>

namespace
{
struct shared_tick : testing::Test, vehicle_rig
{
    c_scene_vehicle& spawn_of(uint64_t account, const vehicle_design& design, const mm_vec3d& position)
    {
        c_scene_vehicle& vehicle = spawn(design, position);
        vehicle.script_account = std::make_shared<c_script_account>(account);
        return vehicle;
    }

    // All of them in the same place, so that each part has many others nearby.
    void spawn_heavy_vehicles(const std::string& part, const std::string& other_part, int count)
    {
        vehicle_design design;
        for (int32_t x = 0; x < 16; ++x)
            for (int32_t z = 0; z < 8; ++z)
                design.add((x + z) % 2 ? part : other_part, {x, 0, z * 4});
        for (int i = 0; i < count; ++i)
            spawn_of(heavy, design.make_static(), {0, 20, 0});
    }

    static constexpr uint64_t heavy = 7, light = 8;
    static constexpr const char* upside_down = "1,0,0,0,-1,0,0,0,-1";
};
} // namespace

TEST_F(shared_tick, radios_work_beside_thousands_on_their_channel)
{
    get_game_mode_settings().infinite_batteries = true;
    const vehicle_design post = vehicle_design()
                                    .add("radio_small", {})
                                    .add("battery_small", {1, 0, 0})
                                    .link({1, 0, 0}, {}, e_logic_node_type::electric)
                                    .make_static();
    const c_scene_vehicle& sender = spawn_of(light, post, {0, 30, 0});
    spawn_heavy_vehicles("radio_video_transmitter", "radio_video_receiver", 16);
    const c_scene_vehicle& receiver = spawn_of(light, post, {2, 30, 0});
    set_input(sender, {}, true);
    tick(3);
    for (int i = 0; i < 50; ++i)
    {
        c_vehicle_logic_data_composite data;
        data.channels[4] = static_cast<float>(i);
        set_input(sender, {}, data);
        tick(2);
        ASSERT_EQ(get_output<c_vehicle_logic_data_composite>(receiver, {0, 0, 1}).channels[4], i);
    }
}

TEST_F(shared_tick, connectors_and_belts_join_beside_thousands)
{
    const struct
    {
        const char* part;
        double gap;
        int heavy_vehicles;
    } cases[] = {{"connector_water", 0.5, 24}, {"weapon_belt_connector", 0.25, 64}};
    for (const auto& [part, gap, heavy_vehicles] : cases)
    {
        spawn_heavy_vehicles(part, part, heavy_vehicles);
        tick(3);
        for (int i = 0; i < 20; ++i)
        {
            c_scene_vehicle& lower = spawn_of(light, vehicle_design().add(part, {}).make_static(), {0, 30, 0});
            c_scene_vehicle& upper =
                spawn_of(light, vehicle_design().add(part, {}).turn(upside_down), {0, 30 + gap, 0});
            tick(3);
            const auto* const weapon = get_component(lower, {}).as_weapon();
            ASSERT_TRUE(weapon ? weapon->belt_partner != nullptr
                               : get_component<c_scene_vehicle_component_connector>(lower, {}).partner != nullptr)
                << part;
            remove(upper);
            remove(lower);
        }
    }
}

TEST_F(shared_tick, guns_fire_while_the_sky_is_full_of_anothers_shots)
{
    c_scene_projectiles& shots = *scene.projectiles;
    const auto fire = [&](uint32_t now, uint64_t account)
    {
        if (!shots.take_shot(now, account))
            return false;
        shots.add_projectile(0, e_ammunition::kinetic, {}, {}, {}, c_projectile::no_owner)->attacker.account = account;
        return true;
    };
    for (uint32_t now = 1; now < 400; ++now)
    {
        for (int gun = 0; gun < 1000; ++gun)
            fire(now, heavy);
        if (now % 8 == 0)
        {
            EXPECT_TRUE(fire(now, light)) << "in tick " << now;
        }
    }
    EXPECT_GT(shots.projectiles.size(), 1000u);
    EXPECT_LT(shots.projectiles.size(), 2100u);
}
