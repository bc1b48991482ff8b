// A vehicle rig with unlimited fuel and batteries, and parts that several propulsion tests use.
#pragma once

#include "network/events/component_events.h"
#include "network/events/vehicle_events.h"
#include "network/messages/messages.h"
#include "serialisation/game_settings.h"
#include "support/sample_file.h"
#include "support/turned.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/propulsion/component_support.h"

struct propulsion_rig : vehicle_rig
{
    explicit propulsion_rig(bool is_server = true) : vehicle_rig(is_server)
    {
        get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
        player.state = mm_network_peer::joined;
        player.open_update(0, 16);
    }

    c_scene_vehicle& spawn_sample(const std::string& name, const mm_vec3& position)
    {
        return spawn(read_sample(name), propulsion::make_frame({}, position));
    }

    mm_physics_scene_object_box& add_crate(const mm_vec3d& position, float mass)
    {
        mm_physics_scene_object_box& crate =
            *physics.create_box(position, {0.3f, 0.3f, 0.3f}, mass, 0, 0, false, false);
        crate.owner = &crate_record;
        return crate;
    }

    template <class event> std::vector<event> sent()
    {
        std::vector<event> found;
        for (const std::unique_ptr<c_server_to_client_event>& any : *player.get_events())
            if (any->type_id == network_record_id<event>)
                found.push_back(static_cast<event&>(*any));
        return found;
    }

    mm_network_peer& player = network.add_peer(1, 42);
    c_physics_user_record crate_record = {e_physics_user{6}}; // magnetic, and not one of the world's objects
};

inline mm_physics_scene_object& object_of(const c_scene_vehicle& vehicle, uint32_t body = 0)
{
    return *vehicle.bodies[body]->physics_object;
}

inline mm_vec3d place_of(const c_scene_vehicle& vehicle, uint32_t body = 0)
{
    return propulsion::position_of(object_of(vehicle, body));
}

inline float speed_of(const c_scene_vehicle& vehicle, uint32_t body = 0)
{
    return vec3_length(object_of(vehicle, body).linear_velocity);
}

// A slab of 9 x `layers` x 15 blocks with a wheel at (+-5, 0, +-5).
inline vehicle_design make_cart(const char* wheel, int32_t layers, const std::string& attributes = "")
{
    vehicle_design design;
    for (const int32_t z : {-5, 5})
    {
        design.add(wheel, {-5, 0, z}, attributes).turn(turned::as_wheel);
        design.add(wheel, {5, 0, z}, attributes).turn(turned::as_wheel).mirror(2);
    }
    return design.fill({-4, 0, -7}, {4, layers - 1, 7});
}

// Four wheels on one shaft, which a motor at (0, 3, 0) turns.
inline vehicle_design make_electric_car(const std::string& wheel, const std::string& motor = "motor_small")
{
    vehicle_design car;
    car.add(motor, {0, 3, 0}).turn(turned::back);
    car.fill({0, 0, 1}, {0, 3, 1}, "trans_omni").fill({0, 0, -5}, {0, 0, 5}, "trans_omni");
    for (const int32_t z : {-5, 5})
    {
        car.fill({-3, 0, z}, {3, 0, z}, "trans_omni");
        car.add(wheel, {-4, 0, z}).turn(turned::as_wheel);
        car.add(wheel, {4, 0, z}).turn(turned::as_wheel).mirror(2);
    }
    return car.fill({-3, 0, -7}, {3, 1, 7});
}

// Sets the mass of a vehicle with one body, in place of thousands of blocks.
inline void set_vehicle_mass(vehicle_rig& rig, c_scene_vehicle& vehicle, float mass)
{
    vehicle.bodies[0]->physics_mass = vehicle.body_group_mass[0] = mass;
    rig.physics.set_mass(mass, &object_of(vehicle));
}
