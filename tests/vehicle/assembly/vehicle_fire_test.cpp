// Fire and water on vehicles in the world.
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/particles/particle_manager.h"
#include "network/requests/interaction_requests.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "support/near.h"
#include "vehicle/assembly/vehicle_container.h"
#include "vehicle/framework/component_tick.h"

namespace
{
constexpr uint32_t top = 2; // the kind of a block's upper face

// Stands in for a water cannon and for the halves of a joint.
struct test_part : c_scene_vehicle_component_dynamic_base
{
    uint32_t get_type() const override { return 0; }
    void update(const c_component_tick& context) override
    {
        if (!jet)
            jet = context.water_trails.add_trail(true);
        jet->push(nozzle, {0, -0.5f, 0}, false, {}, 1);
        emit_droplet_box(context.droplets, 1, nozzle, {0, 0, 1}, {});
    }

    mm_vec3d nozzle;
    mm_shared_ptr<c_particle_water_trail> jet;
};

struct vehicle_fire : vehicle_container
{
    // 10 m long, in the air.
    c_scene_vehicle_body& load_deck(uint32_t id, const mm_mat4d& transform)
    {
        c_scene_vehicle_body& body = *load(id, transform, vehicle_design().fill({}, {40, 0, 0})).vehicle->bodies[0];
        physics.set_gravity(0, body.physics_object);
        body.is_static = true;
        tick(1);
        return body;
    }
    test_part& add_part(c_scene_vehicle_body& body, const mm_vec3i& voxel, const char* name = "01_block")
    {
        std::unique_ptr<c_scene_vehicle_component_base> part = std::make_unique<test_part>();
        part->set_definition(library->find_definition(name));
        part->voxel_position = voxel;
        EXPECT_TRUE(body.add_component(part));
        return static_cast<test_part&>(*body.components.back());
    }
    test_part& add_cannon(c_scene_vehicle_body& body, const mm_vec3d& nozzle)
    {
        test_part& cannon = add_part(body, {0, 1, 0});
        cannon.nozzle = nozzle;
        body.update_lists.update.push_back(&cannon);
        return cannon;
    }
};
} // namespace

TEST_F(vehicle_fire, the_jet_of_one_vehicle_puts_out_another)
{
    mm_mat4d turned = at(100, 50, 0); // its length points along -z
    turned.columns[0].xyz = {0, 0, -1};
    turned.columns[2].xyz = {1, 0, 0};
    c_scene_vehicle_body& burning = load_deck(7, turned);
    burning.fire.ignite(burning.simulation, {2, 0, 0}, top);
    burning.fire.ignite(burning.simulation, {36, 0, 0}, top);
    test_part& cannon = add_cannon(load_deck(8, at(0, 50, 0)), {100, 55, -9});
    tick(30);
    EXPECT_FALSE(burning.fire.has_fire_at({36, 0, 0}));
    EXPECT_EQ(burning.fire.count_cells(), 1u) << "the other end burns on, and water lights nothing";
    EXPECT_EQ(scene.particles->fire_effects.size(), 1u);
    std::unique_ptr<c_client_to_server_request> request;
    EXPECT_FALSE(network.requests.pop(request));

    cannon.nozzle.z = -0.5;
    tick(60);
    ASSERT_TRUE(network.requests.pop(request));
    const auto& sent = dynamic_cast<c_client_to_server_request_extinguish_vehicle_body_fire&>(*request);
    EXPECT_EQ(sent.vehicle_id, 7u);
    EXPECT_EQ(sent.body_id, 1u);
    EXPECT_FALSE(network.requests.pop(request)) << "once";
}

TEST_F(vehicle_fire, drops_hits_on_removed_bodies)
{
    c_scene_vehicle_body& body = load_deck(7, at(0, 50, 0));
    body.fire.ignite(body.simulation, {}, top);
    c_particle_water_trail_list water;
    water.hits.push_back({9, 0, {0, 50, 0}});
    water.hits.push_back({7, 1, {0, 50, 0}});
    water.hits.push_back({7, 0, {1e300, NAN, 0}});
    container.extinguish_at_hits(water);
    container.clear_fire(7, 2);
    EXPECT_EQ(body.fire.count_cells(), 1u);
}

TEST_F(vehicle_fire, a_body_keeps_droplets_until_they_expire)
{
    c_scene_vehicle_body& body = load_deck(7, at(0, 50, 0));
    add_cannon(body, {0, 60, 0});
    tick(1);
    body.update_lists.update.clear();
    tick(9);
    ASSERT_EQ(body.spray.droplets.size(), 5u);
    EXPECT_TRUE(near(body.spray.droplets[0].position, {0, 60, 10}, 0.1));
    tick(21);
    EXPECT_TRUE(body.spray.droplets.empty());
}

TEST_F(vehicle_fire, scorches_each_component_once)
{
    c_scene_vehicle_body& body = load_deck(7, at(0, 50, 0));
    body.components[6]->damage = 9;
    body.fire.ignite(body.simulation, {5, 0, 0}, top);
    tick(620);
    ASSERT_EQ(damages.size(), 2u);
    EXPECT_EQ(damages[0].vehicle_id, 7u);
    EXPECT_EQ(damages[0].voxel, mm_vec3i(5, 0, 0));
    EXPECT_EQ(damages[1].voxel, mm_vec3i(4, 0, 0));
    EXPECT_EQ(body.components[5]->damage, 1u);
    EXPECT_EQ(body.components[6]->damage, 9u);
}

TEST_F(vehicle_fire, crosses_joints_both_ways_if_damage_is_enabled)
{
    const struct
    {
        bool from_first, is_damage_on;
    } cases[] = {{true, true}, {false, true}, {true, false}};
    uint32_t id = 0;
    for (const auto& row : cases)
    {
        get_difficulty_settings().vehicle_damage = row.is_damage_on;
        ++id;
        c_scene_vehicle_body& body = load_deck(id, at(0, 50, id * 10));
        test_part& first = add_part(body, {0, 5, 0}, "joint_a");
        test_part& second = add_part(body, {0, 20, 0}, "joint_b");
        first.pair_with_secondary(second);
        const test_part &lit = row.from_first ? first : second, &other = row.from_first ? second : first;
        body.fire.ignite(body.simulation, lit.voxel_position, top);
        tick(300);
        EXPECT_EQ(other.damage, 1u);
        EXPECT_EQ(body.fire.count_cells(), row.is_damage_on ? 8u : 1u) << "its voxel and the six beside it";
    }
}

TEST_F(vehicle_fire, goes_out_when_the_vehicle_sinks)
{
    c_scene_vehicle_body& body = load_deck(7, at(0, 50, 0));
    body.fire.ignite(body.simulation, {}, top);
    tick(5);
    EXPECT_EQ(body.fire.count_cells(), 1u);
    container.find_vehicle(7)->set_transform(physics, at(0, -3, 0));
    tick(2);
    EXPECT_EQ(body.fire.count_cells(), 0u);
}

TEST_F(vehicle_fire, a_fire_on_a_vehicle_moves_with_it_and_lights_its_deck_once)
{
    c_scene_vehicle_body& body = load_deck(7, at(100, 50, 0));
    const mm_shared_ptr<c_scene_fire_source> fire = scene.env_data->create_fire_effect(1);
    fire->parent_id = 7;
    fire->relative_transform.columns[3].xyz = {2, 1.5f, 0};
    set_fire_lit(fire, false);
    update_fire_attachment(*fire, container);
    EXPECT_TRUE(near(fire->position, {107, 51.5, 0}, 1e-3));
    EXPECT_EQ(body.fire.count_cells(), 0u);

    set_fire_lit(fire, true);
    update_fire_attachment(*fire, container);
    EXPECT_TRUE(body.fire.outer_region.find({28, 0, 0}));
    body.fire.clear();
    container.find_vehicle(7)->set_transform(physics, at(0, 80, 0));
    tick(1);
    update_fire_attachment(*fire, container);
    EXPECT_TRUE(near(fire->position, {2, 81.5, 0}, 1e-3));
    EXPECT_EQ(body.fire.count_cells(), 0u);

    container.remove_entry(7, holders, physics);
    update_fire_attachment(*fire, container);
    EXPECT_TRUE(near(fire->position, {2, 81.5, 0}, 1e-3));
}

TEST_F(vehicle_fire, a_fast_hull_leaves_foam_and_spray_except_on_dedicated_servers)
{
    for (const bool is_dedicated : {false, true})
    {
        g_is_dedicated_server = is_dedicated;
        const c_scene_vehicle_body& body = *load(1, at(0, -0.5, 0), hull(12)).vehicle->bodies[0];
        for (int i = 0; i < 20; ++i)
        {
            physics.set_linear_velocity(body.physics_object, {20, 0, 0});
            tick(1);
        }
        g_is_dedicated_server = false;
        const c_vehicle_spray& spray = body.spray;
        EXPECT_EQ(spray.particles.particles.empty(), is_dedicated);
        EXPECT_EQ(spray.sources.splash.empty(), is_dedicated) << "at its stern";
        EXPECT_EQ(spray.wake_patches.patches.size(), is_dedicated ? 0u : 84u);
        for (const c_wake_patch& patch : spray.wake_patches.patches)
        {
            EXPECT_TRUE(patch.is_active());
            EXPECT_NEAR(patch.position.y, 0, 0.5);
            EXPECT_NEAR(patch.position.z, 1.5, 2);
        }
        container.remove_entry(1, holders, physics);
    }
}
