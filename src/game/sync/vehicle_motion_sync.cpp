// Sends the transforms of vehicle bodies. Nearer players get them more often and for smaller movements.
#include <span>
#include <unordered_map>

#include "game/game_logic.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

namespace
{
constexpr uint32_t shortest_interval = 5; // network ticks
constexpr uint32_t longest_interval = 720;
constexpr double metres_a_tick = 10; // each such distance adds one tick to the interval

struct body_sample
{
    mm_mat4d transform; // world space for the main (first) body; relative to it for the others
    mm_vec3d position;  // world space
    double radius;
    bool is_part = false; // a component's own physics object, which doesn't cause a send by itself
};
using vehicle_sample = std::span<const body_sample>;

void append_sample(std::vector<body_sample>& samples, const c_scene_vehicle& vehicle)
{
    const mm_mat4d to_main_body = mat4d_inverse(vehicle.bodies[0]->physics_object->transform);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        const mm_mat4d& transform = body->physics_object->transform;
        const mm_vec3d size = body->local_bounds.max - body->local_bounds.min;
        samples.push_back({body == vehicle.bodies[0] ? transform : to_main_body * transform,
                           mat4d_get_translation(transform), std::max({size.x, size.y, size.z}) / 2});
    }
    for (const c_component_motion_part& part : vehicle.collect_motion_parts())
        samples.push_back(
            {to_main_body * part.object->transform, mat4d_get_translation(part.object->transform), 0, true});
}

// Returns the send interval. It shrinks by at most a quarter per send, so an approaching player isn't flooded.
uint32_t get_interval(const body_sample& body, const mm_vec3d& viewer, uint32_t interval_before)
{
    const double distance = std::sqrt(vec3d_distance_squared(body.position, viewer)) - body.radius;
    const double ticks =
        std::min<double>(longest_interval, shortest_interval + std::max(0.0, distance) / metres_a_tick);
    return std::max(static_cast<uint32_t>(ticks), 3 * interval_before / 4);
}

void send_sample(vehicle_sample sample, c_peer_vehicle& known, mm_network_peer& peer, uint32_t tick)
{
    c_peer_vehicle_motion& told = known.motion;
    told.last_transforms.resize(sample.size());
    const auto get_own_interval = [&](uint32_t i)
    { return get_interval(sample[i], peer.sync_position, sample[i].is_part ? 0 : told.interval); };
    const auto has_moved = [&](uint32_t i)
    { return c_game_logic::has_moved(told.last_transforms[i], sample[i].transform, get_own_interval(i)); };

    uint32_t interval = UINT32_MAX;
    bool has_any_moved = false;
    for (uint32_t i = 0; i < sample.size() && !sample[i].is_part; ++i)
    {
        interval = std::min(interval, get_own_interval(i));
        has_any_moved = has_any_moved || has_moved(i);
    }
    if (!has_any_moved)
        return;

    auto& event = send_record<c_server_to_client_event_set_vehicle_body_motion_state>(
        *peer.get_events(), known.vehicle_id, tick + interval, {});
    event.entries.set_capacity(static_cast<uint32_t>(sample.size()));
    for (uint32_t i = 0; i < sample.size(); ++i)
    {
        c_body_motion& entry = event.entries.emplace_back();
        if (i != 0 && !has_moved(i))
            continue;
        const mm_mat4d& transform = told.last_transforms[i] = sample[i].transform;
        entry = {i == 0 ? c_body_motion::absolute : c_body_motion::relative, quat_from_mat4d(transform),
                 mat4d_get_translation(transform)};
    }
    told.interval = interval;
    told.next_send_tick = tick + interval;
}
} // namespace

bool c_game_logic::has_moved(const mm_mat4d& last, const mm_mat4d& current, uint32_t interval)
{
    constexpr double shift_a_tick = 0.002; // meters
    constexpr double turn_a_tick = 0.001;  // displacement of a unit axis
    const auto differs = [&](uint32_t column, double limit)
    { return vec3d_distance_squared(last.columns[column].xyz, current.columns[column].xyz) > limit * limit; };
    const double turn = interval * turn_a_tick;
    return differs(3, interval * shift_a_tick) || differs(0, turn) || differs(1, turn) || differs(2, turn);
}

void c_game_logic::sync_vehicle_body_motion(mm_network_api& network)
{
    struct sampled_vehicle
    {
        const c_scene_vehicle* vehicle;
        size_t first = 0, count = 0; // in the list of samples; taken on first use
    };
    std::unordered_map<uint32_t, sampled_vehicle> vehicles; // by id
    std::vector<body_sample> samples;
    vehicles.reserve(scene.local_vehicles->entries.size());
    samples.reserve(4 * scene.local_vehicles->entries.size());
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
        if (entry->is_ready())
            vehicles.try_emplace(entry->vehicle_id, entry->vehicle.get());
    for (mm_network_peer* const peer : network.joined_peers)
    {
        for (c_peer_vehicle& known : peer->loaded_vehicles)
        {
            if (!known.has_baseline || network.network_tick < known.motion.next_send_tick || !peer->get_events())
                continue;
            vehicle_sample sample;
            if (const auto found = vehicles.find(known.vehicle_id); found != vehicles.end())
            {
                auto& [vehicle, first, count] = found->second;
                if (count == 0)
                {
                    first = samples.size();
                    append_sample(samples, *vehicle);
                    count = samples.size() - first;
                }
                sample = {samples.data() + first, count};
            }
            send_sample(sample, known, *peer, network.network_tick);
        }
    }
}
