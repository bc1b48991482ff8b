// Measures the CPU time that projectiles, ropes, loose objects, an explosion and wildlife add to the server's tick.
// The physics step runs on its own thread and is reported separately.
#include <cstdio>
#include <filesystem>
#include <functional>
#include <random>

#include "cpu_time.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/wildlife_events.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "support/game_session.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

namespace
{

constexpr uint32_t settle_ticks = 180, measured_ticks = 300;
constexpr mm_vec3d floor_center = {0, 300, 0};

struct tick_time
{
    double mean = 0, longest = 0, other_threads = 0;
};

// Returns a place on a square grid above the floor.
mm_mat4d get_grid_place(uint32_t index, uint32_t columns, double spacing, double z = 0)
{
    return make_rigid_transform(floor_center + mm_vec3d{index % columns * spacing, 1.2, index / columns * spacing + z},
                                {});
}

struct busy_world : played_session
{
    // The players stand on the floor, unless the offset moves them elsewhere.
    explicit busy_world(uint16_t player_count, const mm_vec3d& offset = {})
        : played_session("", /*seed*/ 0, {}, /*is_bare_ocean*/ false)
    {
        get_game_settings().difficulty.vehicle_damage = true;
        scene.physics->create_box(floor_center - mm_vec3d{0, 2, 0}, {1000, 2, 1000}, 0, 0, 0, false, false);
        for (uint16_t id = 1; id <= player_count; ++id)
        {
            mm_network_peer& peer = add_player(id);
            mm_mat4d place = get_grid_place(id, 8, 20, -90);
            place.columns[3].xyz += offset;
            peer.character = &scene.dynamics->spawn_character(place, e_char_type::npc, 0, 0, {});
            peer.sync_position = peer.world_position = peer.character->get_position();
        }
        run(settle_ticks);
        empty = run(measured_ticks);
    }

    tick_time run(
        uint32_t ticks, const std::function<void()>& before_tick = [] {})
    {
        tick_time time;
        const double start = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - get_cpu_ms();
        for (uint32_t tick = 0; tick < ticks; ++tick)
        {
            start_tick();
            before_tick();
            c_logic_to_game_queue logic_to_game;
            const double before = get_cpu_ms();
            finish_tick(logic_to_game);
            const double spent = get_cpu_ms() - before;
            time.mean += spent / ticks;
            time.longest = std::max(time.longest, spent);
        }
        time.other_threads = (get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - get_cpu_ms() - start) / ticks;
        return time;
    }

    // Each is a plate of 100 blocks with a rope hook at voxel (0, 1, 0).
    std::vector<uint32_t> add_vehicles(uint32_t count)
    {
        std::string text = R"(<vehicle data_version="3"><bodies><body unique_id="1"><components>)"
                           R"(<c d="rope_hook"><o r="1,0,0,0,1,0,0,0,1"><vp y="1"/></o></c>)";
        for (int i = 0; i < 100; ++i)
            text += R"(<c><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(i % 10) + "\" z=\"" +
                    std::to_string(i / 10) + "\"/></o></c>";
        text += "</components></body></bodies></vehicle>";
        std::vector<uint32_t> ids;
        while (ids.size() < count)
        {
            ids.push_back(scene.vehicles->add_record(get_grid_place(static_cast<uint32_t>(ids.size()), 10, 6)).id);
            static_cast<void>(
                platform.file_system.write_user_text_file_bin(get_vehicle_file_path(ids.back()), text.c_str()));
        }
        while (
            !std::ranges::all_of(ids, [&](uint32_t id) { return scene.local_vehicles->find_vehicle(id) != nullptr; }))
            run(1);
        run(settle_ticks);
        return ids;
    }

    bool report_added(const char* name, const tick_time& time) const
    {
        constexpr double limit = 2;
        const double added = time.mean - empty.mean;
        std::printf("%s add %.3f ms to the tick, at most %.0f%s\nand %.3f ms to the other threads\n", name, added,
                    limit, added <= limit ? "" : "  TOO SLOW", time.other_threads - empty.other_threads);
        return added <= limit;
    }

    tick_time empty;
};

bool measure_objects()
{
    const auto world = std::make_unique<busy_world>(1);
    c_scene& scene = world->scene;
    const std::vector<uint32_t> vehicles = world->add_vehicles(100);
    world->empty = world->run(measured_ticks);
    for (size_t i = 0; i < vehicles.size(); i += 2)
        scene.ropes->add_pending_rope(vehicles[i], {0, 1, 0}, vehicles[i + 1], {0, 1, 0}, e_rope_type::rope, 8);
    for (uint32_t i = 0; i < 500; ++i)
        scene.dynamics->spawn_object(get_grid_place(i, 25, 3, 100), e_dynamic_object_type{2});
    const auto fire = [&]
    {
        for (uint32_t i = scene.projectiles->projectiles.size(); i < 1000; ++i)
            scene.projectiles->add_projectile(projectile_machine_gun, e_ammunition::kinetic,
                                              floor_center + mm_vec3d{0, 5, 0}, {800, 100, static_cast<float>(i % 100)},
                                              {1, 0, 0}, c_projectile::no_owner);
    };
    world->run(settle_ticks * 4, fire);
    const bool is_complete = scene.ropes->active.size() == 50 && scene.dynamics->live_objects.size() > 500;
    return world->report_added("1,000 projectiles, 50 ropes and 500 objects", world->run(measured_ticks, fire)) &&
           is_complete;
}

bool measure_explosion()
{
    constexpr double limit = 16;
    const auto world = std::make_unique<busy_world>(1);
    const std::vector<uint32_t> vehicles = world->add_vehicles(50);
    world->scene.explosions->queue_explosion_record(floor_center + mm_vec3d{27, 2, 12}, 10, 1);
    const double longest = world->run(measured_ticks).longest;
    std::printf("an explosion among 50 vehicles: the longest tick takes %.3f ms, at most %.0f%s\n", longest, limit,
                longest <= limit ? "" : "  TOO SLOW");
    const auto is_hit = [&](uint32_t id)
    {
        const c_scene_vehicle* const vehicle = world->scene.local_vehicles->find_vehicle(id);
        return !vehicle || std::ranges::any_of(vehicle->bodies[0]->components,
                                               [](const auto& component) { return component->damage > 0; });
    };
    const auto hits = std::ranges::count_if(vehicles, is_hit);
    std::printf("%td of them are damaged or destroyed\n", hits);
    return longest <= limit && hits > 0;
}

bool measure_wildlife()
{
    // The players swim among the fish on the open sea. The creatures have a floor 20 m above them.
    constexpr mm_vec3d sea = {30000, 0, 30000};
    const mm_vec3d creature_floor = sea + mm_vec3d{0, 20, 0};
    const auto world = std::make_unique<busy_world>(32, sea - floor_center + mm_vec3d{25, -1.2, 50});
    c_scene& scene = world->scene;
    scene.physics->create_box(creature_floor - mm_vec3d{0, 2, 0}, {1000, 2, 1000}, 0, 0, 0, false, false);
    for (uint32_t i = 0; i < 200; ++i)
    {
        mm_mat4d place = get_grid_place(i, 20, 8);
        place.columns[3].xyz += creature_floor - floor_center;
        scene.dynamics->spawn_creature(1, place, static_cast<int32_t>(i % 64));
    }
    const auto stock = [&]
    {
        for (uint32_t i = scene.wildlife->fish.size(); i < 3 * c_wildlife_manager::fish_per_spawn_rate; ++i)
            scene.wildlife->spawn_fish(world->network, static_cast<int32_t>(i % 43), sea + mm_vec3d{i * 2.0, -3, 0},
                                       {0, 0, 1}, 1);
    };
    world->run(settle_ticks * 2, stock);

    const auto hears_of_fish = [](mm_network_peer* peer)
    {
        return std::ranges::any_of(*peer->get_events(), [](const auto& event)
                                   { return event->type_id == network_record_id<c_server_to_client_event_sync_fish>; });
    };
    bool is_fish_sent = false;
    for (uint32_t i = scene.wildlife->fish.size(); i > 0; --i) // one fish has its turn in each tick
    {
        world->run(1, stock);
        is_fish_sent |= std::ranges::any_of(world->network.joined_peers, hears_of_fish);
    }
    const bool is_complete = is_fish_sent && scene.dynamics->live_objects.size() >= 232;
    return world->report_added("200 creatures and 96 fish around 32 players", world->run(measured_ticks, stock)) &&
           is_complete;
}

} // namespace

int main()
{
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("busy_world_" + std::to_string(std::random_device()()));
    std::filesystem::create_directory(folder);
    server_directory_override() = mm_string(folder.string() + "/");
    g_is_server = g_is_dedicated_server = true;
    get_content_pack_flags() = {true, true};

    bool is_good = measure_objects();
    is_good &= measure_explosion();
    is_good &= measure_wildlife();
    std::filesystem::remove_all(folder);
    return is_good ? 0 : 1;
}
