// The steps of a vehicle's tick. scene_vehicle.h shows their order.
#include "environment/weather/scene_weather.h"
#include "foundation/containers/visit_ahead.h"
#include "logic/lua/script_account.h"
#include "logic/lua/script_schedule.h"
#include "physics/physics_scene_object.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/crew/seat.h"

c_component_tick c_scene_vehicle::make_context(const c_vehicle_tick_services& world, uint32_t body_index) const
{
    c_scene_vehicle_body& body = *bodies[body_index];
    return {world,
            *body.physics_object,
            body.centre_of_mass,
            body_group_mass[body_index],
            body.wind,
            body.spray.droplets,
            body.spray.water_trails,
            vehicle_id,
            body.unique_id,
            is_invulnerable,
            is_no_sleep,
            is_static,
            script_account,
            get_owner_key()};
}

void c_scene_vehicle::begin_body_ticks(const c_vehicle_tick_services& world, std::vector<mm_thread_task*>& tasks)
{
    const bool is_manned =
        std::ranges::any_of(registries.seats, [](const auto& seat) { return seat.component->has_occupant(); });
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        const mm_vec3d& position = body->physics_object->transform.columns[3].xyz;
        const float shelter = body->is_hosted ? 1 : world.weather.get_wind_shelter(position);
        body->wind = world.weather.sample(position).wind_velocity * (1 - shelter);
        body->held_axis = get_held_axis(*body);
        tasks.push_back(body->begin_tick(world.ocean, is_manned));
    }
}

void c_scene_vehicle::begin_scripts()
{
    if (!script_account)
        script_account = std::make_shared<c_script_account>();
    if (!script_account->share)
        script_account->join(get_script_schedule().get_share(get_owner_key()));
    script_account->refill();
}

// The components' inputs only change at the end of the tick, when the logic wires copy the outputs.
void c_scene_vehicle::update_logic(const c_vehicle_tick_services& world)
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
    {
        const c_component_update_lists::list& components = bodies[i]->update_lists.logic;
        if (components.empty())
            continue;
        const c_component_tick context = make_context(world, i);
        visit_ahead(components, sizeof(c_scene_vehicle_component_extended_base),
                    [&](c_scene_vehicle_component_dynamic_base* component) { component->update(context); });
    }
}

void c_scene_vehicle::update_components(const c_vehicle_tick_services& world)
{
    ++update_count;
    add_engine_noises(world.emitters);

    for (uint32_t i = 0; i < bodies.size(); ++i)
    {
        c_scene_vehicle_body& body = *bodies[i];
        body.crash_cooldown -= body.crash_cooldown > 0;
        const c_component_tick context = make_context(world, i);
        visit_ahead(body.update_lists.emitters, sizeof(c_scene_vehicle_component_extended_base),
                    [&](c_scene_vehicle_component_dynamic_base* component) { component->register_emitters(context); });
    }
    solve_fluid_networks(fluid_islands);
    solve_torque_networks(torque_islands);
    pool_charge(electric_islands);
}

void c_scene_vehicle::post_task_update(const c_vehicle_tick_services& world)
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
        bodies[i]->post_task_update(make_context(world, i));
}

void c_scene_vehicle::update(const c_vehicle_tick_services& world)
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
        bodies[i]->update(make_context(world, i));
    update_engine_islands(world);
    std::ranges::fill(ammo_feed_counts, 0);

    logic_wires.copy_values();
}

void c_scene_vehicle::finish_tick(const c_vehicle_tick_services& world)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->finish_tick(world.physics, {world.ocean, world.weather, world.oil_spill, world.emitters,
                                          static_cast<int32_t>(vehicle_id), world.tick, get_owner_key()});
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        tick_time += body->take_task_time();
    if (is_switched_off)
        ++update_count;
    else
        return_charge(electric_islands);
}

void c_scene_vehicle::read_back(mm_physics_scene& physics)
{
    if (bodies.empty())
        return;
    transform = bodies[0]->physics_object->transform;
    const mm_mat4d inverse = mat4d_inverse(transform);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->process_impacts(physics, inverse);
}
