// Parts that are bodies of their own move with a vehicle that is loaded or moved while it travels.
#include "physics/joints/physics_rope.h"
#include "propulsion_rig.h"
#include "vehicle/components/propulsion/drive/engine.h"
#include "vehicle/components/propulsion/joints/winch.h"

TEST(vehicle_in_motion, keeps_its_speed_when_it_is_loaded)
{
    for (const char* const part :
         {"ski", "seat_harness", "sensor_pressure", "wheel_medium", "wheel_advanced_3", "door", "large_rotor"})
    {
        // Only one of two equal vehicles is loaded again.
        propulsion_rig rig;
        c_scene_vehicle* vehicles[2];
        for (c_scene_vehicle*& vehicle : vehicles)
        {
            vehicle = &rig.spawn(vehicle_design().add(part, {0, 4, 0}).fill({-1, 0, -1}, {1, 0, 1}),
                                 {&vehicle == vehicles ? 0.0 : 50.0, 100, 0});
        }
        rig.tick();
        for (c_scene_vehicle* const vehicle : vehicles)
            rig.physics.set_linear_velocity(&object_of(*vehicle), {0, 0, 10});
        rig.tick(30);
        vehicles[1] = &rig.reload(*vehicles[1]);
        rig.tick(3);
        const float expected = object_of(*vehicles[0]).linear_velocity.z;
        EXPECT_NEAR(object_of(*vehicles[1]).linear_velocity.z / expected, 1, 0.03) << part;
    }
}

// A rotor that had to be spun up again would jerk its vehicle round.
TEST(vehicle_in_motion, is_not_turned_by_its_rotor_when_it_is_loaded)
{
    for (const char* const part : {"large_rotor", "rotor_coaxial_light"})
        for (const uint32_t mirror_bits : {0u, 1u, 4u})
        {
            SCOPED_TRACE(std::string(part) + ", mirrored " + std::to_string(mirror_bits));
            propulsion_rig rig;
            c_scene_vehicle* vehicle =
                &rig.spawn(vehicle_design()
                               .add(part, {})
                               .mirror(mirror_bits)
                               .add("engine", {0, -4, 0}, R"(max_force_scale="1" rps_limit="12")")
                               .turn(turned::z_down)
                               .fill({-3, -8, -3}, {3, -6, 3}),
                           {0, 500, 0});
            auto& engine = get_component<c_scene_vehicle_component_engine>(*vehicle, {0, -4, 0});
            engine.throttle_input.value = 1;
            engine.on_off_input.value = true;
            rig.tick(300);
            ASSERT_GT(engine.rps, 5);
            const auto get_spin = [&] { return object_of(*vehicle).angular_velocity; };
            constexpr int ticks = 6; // an even number, since the shaft's speed alternates between two values
            const mm_vec3 start = get_spin();
            rig.tick(ticks);
            const mm_vec3 usual = get_spin() - start;
            vehicle = &rig.reload(*vehicle);
            rig.tick(ticks);
            EXPECT_LT(vec3_distance(get_spin() - start, usual * 2), 0.1f);
        }
}

TEST(vehicle_in_motion, keeps_its_speed_when_it_is_teleported_with_its_winch)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("winch_a", {0, 13, 0})
                                             .fill({0, 14, 0}, {0, 14, 4})
                                             .next_body()
                                             .add("winch_b", {0, 11, 0})
                                             .fill({0, 10, 0}, {0, 10, 4}),
                                         {0, 100, 0});
    rig.tick(5);
    for (uint32_t body : {0, 1})
        rig.physics.set_linear_velocity(&object_of(vehicle, body), {0, 0, 10});
    rig.tick(120);
    const auto get_momentum = [&]
    {
        return object_of(vehicle, 0).linear_velocity.z * object_of(vehicle, 0).mass +
               object_of(vehicle, 1).linear_velocity.z * object_of(vehicle, 1).mass;
    };
    const float before = get_momentum();
    mm_mat4d target = vehicle.transform;
    target.columns[3].xyz += mm_vec3d{500, 200, 0};
    vehicle.set_transform(rig.physics, target);
    rig.tick(20);
    EXPECT_NEAR(get_momentum() / before, 1, 0.1);
}
