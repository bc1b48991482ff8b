// Many vehicles are bought, spawned and despawned on a running server.
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <fstream>
#include <malloc.h>

#include "foundation/io/state_file.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "serialisation/game_data.h"
#include "server/world/world_session.h"
#include "support/run_until.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/drive/engine.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/propulsion/propulsion_rig.h"

using connector_part = c_scene_vehicle_component_connector;

// Each launcher is bought with 100 rockets for 50 each.
TEST(armed_vehicles, cost_exactly_their_price_and_ammunition_when_four_players_buy_at_once)
{
    constexpr int32_t start_currency = 1'000'000, ammunition_price = 100 * 50;
    constexpr uint32_t player_count = 4, vehicles_per_player = 5, most_at_once = 4;
    constexpr mm_vec3d harbor = {3000, 50, 0};
    simulated_session session;
    session.server.settings.mode.infinite_money = session.server.settings.mode.infinite_ammo = false;
    session.server.settings.mode.unlock_all_components = true;
    c_scene& scene = *session.server.application.scene;
    scene.game_data->currency = start_currency;
    for (uint32_t i = 0; i < player_count; ++i)
    {
        bare_client& player = session.join(10 + i);
        session.network.find_joined_peer(player.get_id())->is_authorized = true;
        send_record<c_client_to_server_request_set_authoritative_transform>(player.requests(), harbor, harbor, 0u, 0u);
    }
    session.server.settings.mode.host_lock = false; // vehicles may be anywhere

    const std::string design = vehicle_text({part("weapon_rocket_launcher", 0)});
    mm_buffer compressed;
    compress_buffer(mm_buffer(design.data(), static_cast<uint32_t>(design.size())), compressed);
    uint32_t sent = 0;
    const auto are_all_loaded = [&]
    {
        return scene.vehicles->records.size() == player_count * sent &&
               std::ranges::all_of(scene.vehicles->records, [&](const auto& record)
                                   { return scene.local_vehicles->find_vehicle(record->id) != nullptr; });
    };
    while (sent < vehicles_per_player)
    {
        for (const uint32_t end = min(sent + most_at_once, vehicles_per_player); sent < end; ++sent)
            for (uint32_t i = 0; i < player_count; ++i)
            {
                mm_mat4d transform;
                mat4d_get_translation(transform) = harbor + mm_vec3d{sent * 5.0, 0, i * 5.0};
                queue_message_client_to_server_request_spawn_vehicle(
                    session.bare_clients[i]->said, transform, "bench", harbor, compressed,
                    mm_ring_queue<c_spawn_vehicle_entry>(), 0, "Raider");
            }
        ASSERT_TRUE(poll_until(are_all_loaded, [&] { session.run(1); })) << scene.vehicles->records.size();
    }
    session.run(5);
    const int32_t price = scene.tech_tree->find_definition("weapon_rocket_launcher")->value;
    EXPECT_EQ(scene.game_data->currency,
              start_currency - int32_t(player_count * vehicles_per_player) * (price + ammunition_price));
}

namespace
{

class coming_and_going_slow : public world_session
{
protected:
    static constexpr uint32_t pair_count = 10;

    std::vector<uint32_t> add_row(const vehicle_design& design, double x)
    {
        std::vector<uint32_t> ids;
        for (uint32_t i = 0; i < pair_count; ++i)
            ids.push_back(place_vehicle(placed_at(sea + mm_vec3d{x, 40, i * 10.0}), design.to_xml()));
        for (const uint32_t id : ids)
            wait_for_vehicle(id);
        return ids;
    }
    // Fish don't count: they come and go around the player.
    static std::vector<int> count_physics(const c_scene& world)
    {
        btSoftRigidDynamicsWorld& library = *world.physics->library_world();
        int objects = 0;
        for (int i = 0; i < library.getNumCollisionObjects(); ++i)
        {
            const auto* const object =
                static_cast<mm_physics_scene_object*>(library.getCollisionObjectArray()[i]->getUserPointer());
            objects += !object || !object->owner || object->owner->kind != e_physics_user::fish;
        }
        return {objects, library.getNumConstraints()};
    }
    static double get_resident_megabytes()
    {
        malloc_trim(0);
        size_t total = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> total >> resident;
        return static_cast<double>(resident) * 4096 / 1e6;
    }
};

} // namespace

TEST_F(coming_and_going_slow, a_thousand_trucks_leave_nothing_behind)
{
    server.settings.mode.infinite_fuel = server.settings.mode.infinite_batteries = true;
    constexpr const char* switched_on = "<logic_slots><slot value='true'/></logic_slots>";
    constexpr const char* running = "<logic_slots><slot value='1'/><slot value='true'/></logic_slots>";
    // A drill has a ghost of its own, even if its definition doesn't ask for physics (bit 0).
    const_cast<c_vehicle_component_definition&>(*scene.tech_tree->find_definition("mineral_drill")).flags &= ~1u;
    const vehicle_design trailer = vehicle_design()
                                       .add("connector_large", {}, "", switched_on)
                                       .turn(turned::y_to_x)
                                       .fill({-3, 0, 0}, {-1, 0, 0})
                                       .make_static();
    const vehicle_design truck = vehicle_design()
                                     .add("connector_large", {}, "", switched_on)
                                     .turn(turned::y_to_minus_x)
                                     .add("mineral_drill", {1, 0, 0})
                                     .turn(turned::upside_down)
                                     .add("engine", {2, 4, 0}, R"(max_force_scale="1" rps_limit="12")", running)
                                     .fill({2, 0, 0}, {4, 0, 0});
    const std::vector<uint32_t> trailers = add_row(trailer, 0);
    run(60);
    const std::vector<int> before = count_physics(scene), seen_before = count_physics(seen());
    double memory = 0;
    for (uint32_t round = 1; round <= 1000 / pair_count; ++round)
    {
        const std::vector<uint32_t> trucks = add_row(truck, 0.4);
        ASSERT_TRUE(run_until(
            [&]
            {
                return std::ranges::all_of(
                    trailers,
                    [&](uint32_t id) { return get_component<connector_part>(*find_vehicle(scene, id), {}).partner; });
            },
            60))
            << round;
        ASSERT_GE(count_physics(scene)[0], before[0] + 2 * static_cast<int>(pair_count)) << "bodies and ghosts";
        for (const uint32_t id : trucks)
        {
            ASSERT_GT(get_component<c_scene_vehicle_component_engine>(*find_vehicle(scene, id), {2, 4, 0}).rps, 0);
            scene.vehicles->find_record(id)->request_removal();
        }
        ASSERT_TRUE(run_until(
            [&]
            {
                return std::ranges::none_of(trucks, [&](uint32_t id)
                                            { return find_vehicle(scene, id) || find_vehicle(seen(), id); });
            }));
        run(3);
        ASSERT_EQ(count_physics(scene), before) << round;
        ASSERT_EQ(count_physics(seen()), seen_before) << round;
        if (round == 200 / pair_count)
            memory = get_resident_megabytes();
    }
    EXPECT_LT(get_resident_megabytes() - memory, 5);
}

// They are too many to appear in the same tick.
TEST_F(coming_and_going_slow, stacked_containers_stay_in_place_over_a_restart)
{
    constexpr int32_t side = 5;
    const mm_vec3d quay = sea + mm_vec3d{100, 30, 0};
    place_vehicle(placed_at(quay), vehicle_design().fill({-4, 0, -4}, {44, 0, 44}).make_static().to_xml());
    const std::string container = vehicle_design().shell({0, 0, 0}, {7, 7, 7}).to_xml();
    std::vector<uint32_t> ids;
    for (int32_t i = 0; i < side * side * side; ++i)
    {
        const mm_vec3d step = {2.3 * (i % side), 2.0 * (i / side / side), 2.3 * (i / side % side)};
        ids.push_back(place_vehicle(placed_at(quay + mm_vec3d{0, 0.25, 0} + step), container));
    }
    const auto get_heights = [&]
    {
        std::vector<double> heights;
        for (const uint32_t id : ids)
        {
            wait_for_vehicle(id);
            heights.push_back(place_of(*find_vehicle(scene, id)).y);
        }
        return heights;
    };
    get_heights();
    run(300);
    const std::vector<double> before = get_heights();
    EXPECT_NEAR(before.back() - before.front(), 2.0 * (side - 1), 0.3);
    restart();
    get_heights();
    run(120);
    const std::vector<double> after = get_heights();
    for (size_t i = 0; i < ids.size(); ++i)
        EXPECT_NEAR(after[i], before[i], 0.05) << i;
}
