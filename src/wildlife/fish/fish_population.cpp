// The fish half of the wildlife manager: spawning around players at sea, despawning, and synchronization.
#include "environment/ocean/scene_ocean.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/wildlife_events.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "render/base/immediate_drawing.h"
#include "scene/scene.h"
#include "wildlife/fish/fish.h"
#include "wildlife/fish/fish_species.h"
#include "wildlife/tile_lookups.h"
#include "wildlife/wildlife_manager.h"
#include "wildlife/wildlife_math.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

c_fish* c_wildlife_manager::add_fish(int32_t species, const mm_vec3d& position, const mm_vec3& heading, float scale)
{
    if (!is_fish_species(species))
        return nullptr;
    c_fish& added = *fish.push_back(std::make_unique<c_fish>());
    added.uid = next_fish_id++;
    added.species = species;
    mat4d_set_rotation_x(added.transform, -pi_f64 / 2);
    mat4d_get_translation(added.transform) = limit_position(position);
    added.target_heading = vec3_normalized(heading);
    added.scale = clamped(scale, c_fish::min_scale, c_fish::max_scale);
    return &added;
}

// The server creates its copy at once, so that a player who joins before the next update gets the right counter.
void c_wildlife_manager::spawn_fish(mm_network_api& network, int32_t species, const mm_vec3d& position,
                                    const mm_vec3& heading, float scale)
{
    if (!active || fish.size() >= max_fish)
        return;
    if (const c_fish* const added = add_fish(species, position, heading, scale))
        network.send_to_remote_peers<c_server_to_client_event_spawn_fish>(species, added->get_position(),
                                                                          added->target_heading, added->scale);
}

c_fish* c_wildlife_manager::find_fish(uint32_t uid) const
{
    for (const std::unique_ptr<c_fish>& candidate : fish)
    {
        if (candidate->uid == uid)
            return candidate.get();
    }
    return nullptr;
}

void c_wildlife_manager::remove_fish(mm_physics_scene& physics, uint32_t uid)
{
    for (uint32_t i = fish.size(); i-- > 0;)
    {
        if (fish[i]->uid == uid)
            fish.take_at(i)->destroy_body(physics);
    }
}

void c_wildlife_manager::despawn_fish(mm_physics_scene& physics, mm_network_api& network, uint32_t index)
{
    network.send_to_remote_peers<c_server_to_client_event_despawn_fish>(fish[index]->uid);
    fish.take_at(index)->destroy_body(physics);
}

void c_wildlife_manager::clear_fish(mm_physics_scene& physics)
{
    while (!fish.empty())
        fish.pop_front()->destroy_body(physics);
}

void c_wildlife_manager::serialize(mm_archive& archive, mm_physics_scene& physics)
{
    archive.serialize("fish_uid", next_fish_id);
    if (archive.is_writing())
    {
        archive.serialize_items("fish", "f", fish.size(), [&](uint32_t i) { fish[i]->serialize(archive); });
        return;
    }
    clear_fish(physics);
    archive.serialize_items("fish", "f", 0,
                            [&](uint32_t)
                            {
                                auto read = std::make_unique<c_fish>();
                                read->serialize(archive);
                                if (is_fish_species(read->species) && fish.size() < max_fish)
                                    fish.push_back(std::move(read));
                            });
}

void c_wildlife_manager::spawn_fish_near(c_scene& scene, mm_network_api& network, const mm_vec3d& center)
{
    const auto draw = [&](float low, float high) { return random_lcg_range_f32(random_seed, low, high); };
    const float pitch = draw(-0.3f * pi, 0.3f * pi), yaw = draw(-pi, pi), distance = draw(50, 140);
    const mm_vec3 direction = {std::cos(pitch) * std::cos(yaw), 0.5f * std::sin(pitch),
                               -std::cos(pitch) * std::sin(yaw)};
    mm_vec3d position = center + vec3d_init_from_vec3(direction * distance);
    position.y = min<double>(position.y, scene.ocean->get_surface_height(position) - 10);
    const mm_vec3 heading = turn_level(-direction, draw(-1, 1)); // roughly towards the player
    if (const std::optional<int32_t> species = choose_fish_species(position, random_lcg_next(random_seed)))
        spawn_fish(network, *species, position, heading, 1);
}

void c_wildlife_manager::update_fish_population(c_scene& scene, mm_network_api& network)
{
    constexpr double max_player_height = 100, keep_distance = 150;
    constexpr uint32_t max_ticks_away = 300;
    std::vector<mm_vec3d> centers;
    for (const mm_network_peer* const peer : network.joined_peers)
    {
        const c_pseudo_object* const character = peer->character;
        if (character && character->live && character->get_position().y < max_player_height &&
            is_fishing_water(*scene.tiles, character->get_position()))
            centers.push_back(character->get_position());
    }
    if (centers.empty())
    {
        if (!fish.empty())
            despawn_fish(*scene.physics, network, fish.size() - 1);
        return;
    }
    if (fish.size() < fish_limit)
        spawn_fish_near(scene, network, centers[next_fish_id % centers.size()]);
    for (uint32_t i = 0; i < fish.size();)
    {
        const auto is_near = [&](const mm_vec3d& center)
        { return vec3d_distance_squared(center, fish[i]->get_position()) < keep_distance * keep_distance; };
        if (std::ranges::none_of(centers, is_near) && ++fish[i]->despawn_ticks > max_ticks_away)
            despawn_fish(*scene.physics, network, i);
        else
            ++i;
    }
}

static void send_fish_state(const c_fish& fish, mm_network_api& network)
{
    constexpr double max_distance = 50;
    for (mm_network_peer* const peer : network.joined_peers)
    {
        if (!peer->is_loopback && vec3d_distance(peer->sync_position, fish.get_position()) - fish.scale < max_distance)
            peer->send<c_server_to_client_event_sync_fish>(
                fish.uid, static_cast<int32_t>(fish.state), fish.turn_factor, fish.door_stuck, fish.target_heading,
                static_cast<uint16_t>(fish.scare_timer), static_cast<uint16_t>(fish.jump_timer),
                static_cast<uint16_t>(fish.out_of_water_timer));
    }
}

void c_wildlife_manager::update_fish(c_scene& scene, mm_network_api& network,
                                     const c_wildlife_disturbances& disturbances)
{
    if (g_is_server)
        update_fish_population(scene, network);
    for (const std::unique_ptr<c_fish>& swimmer : fish)
    {
        if (!swimmer->body)
            swimmer->create_body(*scene.physics);
        swimmer->update(scene, disturbances);
    }
    if (fish.empty())
        return;
    if (sync_cursor >= fish.size())
        sync_cursor = 0;
    c_fish& current = *fish[sync_cursor++];
    current.probe_walls(*scene.physics);
    if (g_is_server)
        send_fish_state(current, network);
}

void c_wildlife_manager::draw_fish_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const
{
    for (const std::unique_ptr<c_fish>& swimmer : fish)
    {
        const mm_vec3d& position = swimmer->get_position();
        drawing.draw_line(camera, position, position + vec3d_init_from_vec3(swimmer->target_heading * 5),
                          {255, 0, 255, 255});
        if (swimmer->state == e_fish_state::fleeing)
            drawing.draw_line(camera, position, position + vec3d_init_from_vec3(swimmer->flee_heading * 5),
                              {0, 255, 0, 255});
    }
}
