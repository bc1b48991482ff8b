#include "audio/audio_environment_manager.h"
#include "characters/character.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/particles/particle_groups.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_lightning.h"
#include "environment/sky/scene_sky.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "foundation/assert.h"
#include "foundation/clock.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "foundation/threads/world_access.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/contacts/collision_log.h"
#include "scene/contacts/contact_log.h"
#include "scene/contacts/tow_log.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/streaming/lost_vehicles.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/vehicle_warnings.h"
#include "scene/vehicle_overload.h"
#include "scene/world_clock.h"
#include "scripting/addons/addon_manager.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "tiles/map_data.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/framework/definition/definition_library.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/fish/fish.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"
#include "world_objects/weapons/attack_log.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

// Shows a client's radars the vehicles that only the server has loaded or knows. It sends their positions for the map,
// but not their sizes.
static void list_distant_vehicles(c_scene& scene)
{
    constexpr float assumed_strength = 10'000; // of an unloaded vehicle of 10 m, as the server sees it
    scene.env_data->vehicle_snapshots.clear();
    for (const c_map_data::map_vehicle& vehicle : scene.map_data->map_vehicles)
    {
        if (!scene.local_vehicles->find_vehicle(vehicle.vehicle_id))
            scene.env_data->vehicle_snapshots.push_back(
                {vehicle.transform.columns[3].xyz, assumed_strength, vehicle.vehicle_id});
    }
}

// `ash` is 1 inside the cloud of an eruption and 0 far from any.
static void update_precipitation(c_scene_weather_particles& particles, const c_weather_look& look, float ash)
{
    static constexpr float max_splashes = 1000; // per 60 ticks

    const auto use = [](c_scene_weather_particles::pool& pool, float share)
    { pool.active_count = truncate_to_u32(static_cast<float>(pool.particles.size()) * share); };
    use(particles.pools[0], look.rain);
    use(particles.pools[1], look.precipitation * look.snow_share);
    use(particles.pools[2], ash);
    particles.burst_rate = truncate_to_i32(look.rain * max_splashes);
    particles.wind = mm_vec3{look.wind.x, 0, look.wind.y} / ticks_per_second;
}

// Applies water jets to the world's fires and sends visible changes to the players. A client does the same to the
// tiles' fires, which have no id on the wire.
static void extinguish_fires(c_scene& scene, mm_network_api& network)
{
    static constexpr float visible_change = 0.01f;

    mm_ring_queue<mm_vec3d> extinguished; // reported after the loop, because scripts may add and remove fires
    for (const mm_shared_ptr<c_scene_fire_source>& fire : scene.env_data->fire_sources)
    {
        const bool has_id = fire->owner_id >= 0;
        if (!fire->is_lit || (has_id && !g_is_server))
            continue;
        const float magnitude_before = fire->magnitude;
        const bool by_vehicle = scene.local_vehicles->douse_world_fire(*fire);
        if (scene.water_trails->apply_to_fire(*fire) || by_vehicle)
            extinguished.push_back(fire->position);
        fire->is_lit = fire->magnitude > 0;
        fire->lost_to_water += magnitude_before - fire->magnitude;
        if (!has_id)
            continue;
        if (fire->is_lit && !(std::abs(fire->magnitude - magnitude_before) > visible_change))
            continue;
        network.send_to_remote_peers<c_server_to_client_event_sync_fire_magnitude>(
            static_cast<uint32_t>(fire->owner_id), fire->magnitude, fire->is_lit);
    }
    for (const mm_vec3d& position : extinguished)
        scene.scripts->call_on_fire_extinguished(position);
}

static void extinguish_trees(c_scene& scene)
{
    for (const auto& entry : scene.local_vehicles->entries)
    {
        for (uint32_t i = 0; entry->is_ready() && i < entry->vehicle->bodies.size(); ++i)
            scene.trees->apply_water(entry->vehicle->bodies[i]->spray.water_trails);
    }
    scene.trees->apply_water(*scene.water_trails);
}

// Burnt trees don't grow again, so a flare of a player who may not build sets none on fire.
static bool may_ignite_trees(const mm_network_api& network, uint64_t account)
{
    const mm_network_peer* const player = network.find_joined_account(account);
    return account == 0 || network.settings.is_authorized(account) || (player && player->is_loopback);
}

static void ignite_trees_near_flares(c_scene& scene, mm_network_api& network)
{
    for (const mm_shared_ptr<c_scene_flare>& flare : scene.flares_and_lights->flares)
    {
        if (flare->state != c_scene_flare::e_state::burning || flare->is_smoke ||
            !may_ignite_trees(network, flare->thrower_account) ||
            !scene.trees->ignite_nearest_tree(scene, flare->position, /*radius*/ 1))
            continue;
        c_attacker attacker =
            flare->launcher_id != 0 ? find_attacker(scene, network, flare->launcher_id) : c_attacker{};
        attacker.account = flare->thrower_account; // also if the vehicle is gone
        log_forest_fire(scene, network, attacker, flare->position);
    }
}

static void update_lightning(const c_scene& scene, mm_network_api& network)
{
    static constexpr uint32_t emp_ticks = 800;
    static constexpr float emp_inner_radius = 100, emp_outer_radius = 300;

    std::vector<mm_vec3d> players;
    if (scene.local_player)
        players.push_back(scene.local_player->get_position());
    for (const mm_network_peer* const peer : network.joined_peers)
    {
        if (peer->character && peer->character != scene.local_player)
            players.push_back(peer->character->get_position());
    }
    const std::optional<c_lightning_strike> strike =
        scene.sky_state->update_lightning(*scene.weather, *scene.clouds, *scene.local_vehicles, players);
    if (!strike)
        return;
    if (strike->struck_vehicle)
        network.send_to_all<c_server_to_client_event_spawn_emp>(*strike->struck_vehicle, emp_ticks, emp_inner_radius,
                                                                emp_outer_radius);
    network.send_to_all<c_server_to_client_event_strike_lightning>(strike->position);
}

// Players' machines only simulate the vehicles near them, so they learn of other leaks here.
static void send_leaked_oil(c_scene_oil_spill& oil_spill, mm_network_api& network)
{
    constexpr uint32_t interval = 300; // ticks
    if (network.network_tick % interval != 0)
        return;
    const mm_buffer cells = oil_spill.take_changed_cells();
    if (!cells.empty())
        network.send_to_remote_peers<c_server_to_client_event_load_oil_spill_states>(cells);
}

static void announce_explosions(mm_ring_queue<c_particle_explosion_request>& explosions, mm_network_api& network)
{
    for (const c_particle_explosion_request& explosion : explosions)
    {
        if (explosion.emp_ticks > 0)
            network.send_to_all<c_server_to_client_event_spawn_emp>(explosion.position, explosion.emp_ticks,
                                                                    explosion.emp_radius * 0.5f, explosion.emp_radius);
        if (explosion.magnitude > 0)
            network.send_to_all<c_server_to_client_event_spawn_explosion>(explosion.position, explosion.magnitude, 1);
    }
    explosions.clear();
}

static void regrow_minerals(c_mineral_manager& minerals, mm_network_api& network)
{
    constexpr uint32_t full_amount = 100;
    if (--minerals.regrowth_countdown > 0)
        return;
    minerals.regrowth_countdown = c_mineral_manager::regrowth_ticks;
    for (uint32_t i = 0; i < minerals.rocks.size(); ++i)
    {
        uint32_t& amount = minerals.rocks[i].count;
        if (amount < full_amount)
            network.send_to_remote_peers<c_server_to_client_event_sync_mineral_deposit>(static_cast<uint16_t>(i),
                                                                                        static_cast<int32_t>(++amount));
    }
}

static void report_destroyed_vehicle(const c_scene& scene, mm_network_api& network, const c_vehicle_record& vehicle,
                                     const c_attacker& attacker)
{
    const std::string names = name_attackers(network, attacker, vehicle.spawner_account);
    const std::string subject = describe_attacker(scene, network, attacker, vehicle.spawner_account);
    const mm_string cause = names.empty() ? "An explosion" : "An explosion caused by " + mm_string(names.c_str());
    for (const std::string& text :
         report_lost_vehicles(*scene.vehicles, network, {.cause = cause + " destroyed"}, {&vehicle}))
        log_line("An explosion destroyed %s.%s", text.c_str(),
                 subject.empty() ? "" : (" " + subject + " caused it.").c_str());
}

// Moves meteors and projectiles, and applies their impacts.
static void update_weapons(c_scene& scene, mm_network_api& network)
{
    for (const c_env_meteor& fallen :
         update_meteors(scene.env_data->meteors, *scene.physics, *scene.ocean, *scene.particles))
    {
        if (g_is_server)
            network.send_to_all<c_server_to_client_event_meteor_impact>(fallen.pos, fallen.scale,
                                                                        fallen.tsunami_impact);
    }
    scene.projectiles->update_projectiles(scene, network);
    if (g_is_server)
        scene.projectiles->spawn_ejected_cartridges(scene, network);
    for (const c_engulfed_vehicle& engulfed : scene.explosions->process_explosions(scene, network))
    {
        c_vehicle_record* const record = scene.vehicles->find_record(engulfed.id);
        if (!record || record->remove_requested)
            continue;
        if (record->spawner_account != 0)
            report_destroyed_vehicle(scene, network, *record, engulfed.attacker);
        despawn_vehicle(scene, *record, c_playlist_script_host::no_peer);
    }
}

// The order matters: each system sees the results of the systems before it in the same tick.
void c_scene::update(mm_platform& platform, mm_network_api& network, uint32_t previous_network_tick)
{
    mm_assert(may_use_world());
    // Without a character, a player listens from the camera. On a dedicated server, this stays at the origin.
    const mm_vec3d viewer_position = local_player ? local_player->get_position() : environment_audio->listener_position;

    tiles->update(*this, network);
    clock->advance(network.network_tick - previous_network_tick, *game_data);
    const uint32_t research_rate = static_cast<uint32_t>(clock->fast_forward ? clock->toggle_rate : 1);
    const uint32_t research_ticks = (network.network_tick - previous_network_tick) * research_rate;
    if (g_is_server)
    {
        missions_global->track_forest_fires(*trees, *scripts);
        for (const c_research_node* const node : tech_tree->advance_research(network, research_ticks))
            tech_tree->unlock_research(*node, *game_data);
    }
    tech_tree->advance_local_research(research_ticks);
    if (g_is_server)
        regrow_minerals(*mineral_manager, network);
    if (!g_is_dedicated_server)
        clouds->update(static_cast<uint32_t>(clock->rate), *weather, viewer_position);
    lightning->update();
    trees->update(*this, network, viewer_position);
    volcano_manager->update(*this, network);
    sky_state->update(*clock, *weather, *env_data, *ocean, *sky, *clouds, viewer_position);
    if (g_is_server)
        update_lightning(*this, network);

    const c_weather_look look = sample_weather_look(*weather, viewer_position);
    environment_audio->wind.set_intensity(look.wind_strength);
    environment_audio->rain.set_intensity(look.rain);
    float ash = 0;
    for (const auto& volcano : volcano_manager->volcanoes)
        ash = max(ash, volcano->get_lava_factor(viewer_position));
    update_precipitation(*weather_particles, look, ash);
    weather_particles->update(viewer_position);

    for (const c_scene_oil_spill_change& change : oil_spill->update())
        scripts->call_on_oil_spill({change.x, change.z}, change.delta, change.amount, change.source);
    if (g_is_server)
        send_leaked_oil(*oil_spill, network);
    const bool had_tornado = weather->has_active_tornado();
    weather->update(network.network_tick, *clock, *physics, *ocean, network.requests);
    // A player who joined late started the tornado later, so their copy would last longer.
    if (g_is_server && had_tornado && !weather->has_active_tornado())
        network.send_to_remote_peers<c_server_to_client_event_despawn_tornado>();
    const mm_vec3d tsunami_origin = {ocean->tsunami.origin.x, 0, ocean->tsunami.origin.y};
    const float floor_height = sea_floor_height_at(tsunami_origin);
    ocean->tsunami_sea_floor_height =
        floor_height != 0 ? floor_height : -50 * (ocean->get_wave_factor(tsunami_origin) / 0.3f);
    // Follow the network tick, so that all machines compute the same waves.
    const bool is_empty_server = g_is_dedicated_server && network.joined_peers.size() <= 1 &&
                                 local_vehicles->entries.empty() && dynamics->live_objects.empty();
    ocean->update(network.session_active ? network.network_tick : ocean->ocean_time + 1, !is_empty_server);
    const c_vehicle_tick_services vehicle_services = {get_vehicle_build_services(*this, network), platform,
                                                      network.network_tick};
    local_vehicles->queue_body_tick_tasks(vehicle_services);

    wildlife->update(*this, network, viewer_position);
    particle_groups->update();
    ambient_field->update();

    explosions->update_explosions(*this, network);
    dynamics->update_live_objects(*this, network);
    for (const uint32_t removed_rod : env_data->update(*ocean, local_vehicles->hulls))
    {
        if (g_is_server)
            network.send_to_all<c_server_to_client_event_remove_drill_rod_data>(removed_rod);
    }
    env_data->blast_markers.clear(); // every reader has run by now
    flares_and_lights->prune_flares_and_lights();
    water_trails->update(*physics);
    local_vehicles->extinguish_at_hits(*water_trails);
    extinguish_fires(*this, network);
    if (g_is_server)
    {
        extinguish_trees(*this);
        ignite_trees_near_flares(*this, network);
    }
    update_weapons(*this, network);
    particles->update(weather->sample(viewer_position, true).wind_velocity / ticks_per_second);

    if (!g_is_server)
        local_vehicles->request_vehicle_states(network.requests);
    local_vehicles->update(vehicle_services);
    for (const c_vehicle_damage& damage : local_vehicles->take_damages())
        scripts->call_on_vehicle_damaged(damage.vehicle_id, damage.amount, damage.voxel,
                                         static_cast<int32_t>(damage.body_index));
    if (!g_is_dedicated_server) // only a player looks at the map
        map_data->update_map_vehicles(*local_vehicles);
    if (!g_is_server)
        list_distant_vehicles(*this);
    ropes->update(*physics, *ocean, local_vehicles->hulls);
    if (g_is_server)
    {
        collision_log->update(*this, network, contacts->get_collisions());
        collision_log->update_players(*this, network, contacts->take_hit_characters());
    }
    contacts->broadcast(network);
    announce_explosions(particles->explosion_queue, network);
    if (g_is_server)
    {
        report_busy_parts(*this, network);
        tow_log->update(*this, network);
        for (const c_radio_control& control : std::exchange(local_vehicles->radio_controls, {}))
            log_radio_control(*this, network, control);
        for (const auto& [first, second] : std::exchange(local_vehicles->new_couplings, {}))
            log_coupling(*this, network, first, second);
        overload_guard->update(*this, network, get_time_milliseconds());
    }
}

void c_scene::pre_physics_sync(uint32_t network_tick)
{
    mm_assert(may_use_world());
    if (g_is_server)
        return;
    local_vehicles->push_vehicle_body_transforms(*physics, network_tick);
    for (const c_pseudo_object* const object : dynamics->live_objects)
    {
        if (c_animated_mesh_state* const motion = object->live->get_motion())
            motion->snapshots.smooth_snapshot_object(*physics, *object->live->get_body(), *local_vehicles);
    }
    for (const std::unique_ptr<c_fish>& fish : wildlife->fish)
    {
        if (fish->body)
            fish->mesh_state.snapshots.smooth_snapshot_object(*physics, *fish->body, *local_vehicles);
    }
}

void c_scene::apply_contacts()
{
    mm_assert(may_use_world());
    contacts->fell_trees(*this);
    contacts->apply(*dynamics, *local_vehicles, static_cast<uint32_t>(clock->total_ticks));
}

void c_scene::post_physics_sync()
{
    mm_assert(may_use_world());
    local_vehicles->read_back(*physics);
    vehicles->refresh_from_container(*local_vehicles);
    for (const c_pseudo_object* const object : dynamics->live_objects)
    {
        if (c_scene_object_character* const character = object->get_character())
            character->read_back_from_physics(*physics);
    }
    for (const c_pseudo_object* const object : dynamics->live_objects) // these place the characters that they hold
    {
        if (object->live->animal)
            object->live->animal->read_back_from_physics(*physics);
        else if (object->live->creature)
            object->live->creature->read_back_from_physics(*physics);
    }
    for (const std::unique_ptr<c_fish>& fish : wildlife->fish)
    {
        if (fish->body)
            fish->transform = fish->body->transform;
    }
}
