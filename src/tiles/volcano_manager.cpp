#include "tiles/volcano_manager.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/io/texture_file.h"
#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/character_events.h"
#include "network/events/environment_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "render/base/resources/resource_texture.h"
#include "scene/objects/marker_objects.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_base.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

using volcano = c_volcano_manager::volcano;

static constexpr float initial_front_radius = 10; // meters

volcano::volcano() = default;
volcano::~volcano() = default;

void volcano::serialize(mm_archive& archive)
{
    archive.serialize("position", position);
    archive.serialize("radius", radius);
    archive.serialize("heightmap_filename", heightmap_filename);
    archive.serialize("heightmap_size", heightmap_size);
    archive.serialize("eruption_radius", eruption_radius);
    archive.serialize("is_eruption_capable", is_eruption_capable, true);
    archive.serialize("is_eruption_triggered", is_eruption_triggered);
    archive.serialize("is_erupting", is_erupting);
    archive.serialize("eruption_anim_prev", eruption_anim_prev);
    archive.serialize("eruption_anim_next", eruption_anim_next);
    archive.serialize("volcanic_heat", volcanic_heat);
    archive.serialize("rumble_volume", rumble_volume);
    archive.serialize("particle_effect", particle_effect);
    archive.serialize("particle_offset", particle_offset);
    archive.serialize("particle_radius", particle_radius);
    if (archive.is_writing())
        return;
    position = limit_position(position);
    clamp(radius, 0.0f, 1e5f);
    clamp(eruption_radius, 0.0f, 1e5f);
    clamp(eruption_anim_next, 0.0f, 1.0f);
    is_eruption_capable &= eruption_radius >= 1;
}

// Returns the red channel of an RGBA texture and its width, or nothing if the file is no such texture.
static std::vector<uint8_t> load_red_channel(mm_file_system& files, const mm_string& path, uint32_t& width)
{
    mm_texture_data texture;
    std::vector<uint8_t> samples;
    if (texture.load_file(files, mm_file_root::rom, path) || texture.levels.empty() ||
        texture.levels[0].size / 4 < uint32_t{texture.width} * texture.height)
    {
        log_once("Cannot read the volcano texture \"%s\".", path.c_str());
        return samples;
    }
    width = texture.width;
    samples.resize(width * texture.height);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = texture.levels[0].data[4 * i];
    return samples;
}

void volcano::load_heightmaps(mm_file_system& files, c_resource_manager_deferred* resources)
{
    if (heightmap_filename.empty())
        return;
    if (resources)
        resources->create_texture(heightmap_filename, heightmap_texture.bind(*resources), e_texture_filter::linear);
    heightmap = load_red_channel(files, heightmap_filename, heightmap_width);

    uint32_t noise_width = 0;
    noise = load_red_channel(files, "graphics/noise/fractal_noise_0.txtr", noise_width);
    noise.resize(min<size_t>(noise.size(), heightmap_width));
}

float volcano::sample_heightmap(const mm_vec3d& point) const
{
    if (heightmap.empty())
        return 0;
    struct axis_sample
    {
        uint32_t first, second;
        float blend;
    };
    const auto locate = [](double offset, float extent, uint32_t count)
    {
        const float at = clamped(static_cast<float>(offset / extent + 0.5), 0.0f, 1.0f) * static_cast<float>(count);
        const uint32_t first = min(truncate_to_u32(at), count - 1);
        return axis_sample{first, (first + 1) % count, at - static_cast<float>(first)};
    };
    const mm_vec3d offset = point - tile_index_to_world(tile);
    const axis_sample x = locate(offset.x, heightmap_size.x, heightmap_width);
    const axis_sample z = locate(offset.z, heightmap_size.z, static_cast<uint32_t>(heightmap.size()) / heightmap_width);
    const auto along_row = [&](uint32_t row)
    {
        return lerp<float>(heightmap[row * heightmap_width + x.first], heightmap[row * heightmap_width + x.second],
                           x.blend);
    };
    return lerp(along_row(z.first), along_row(z.second), z.blend) / 255 * heightmap_size.y;
}

float volcano::get_lava_factor(const mm_vec3d& point) const
{
    if (!is_erupting)
        return 0;
    const float progress = eruption_anim_next;
    const mm_vec3 offset = vec3_init_from_vec3d(point - position);

    float raggedness = 0;
    if (!noise.empty())
    {
        const float at = (std::atan2(offset.x, offset.z) / pi + 2) * static_cast<float>(noise.size());
        const uint32_t i = truncate_to_u32(at);
        raggedness = lerp<float>(noise[i % noise.size()], noise[(i + 1) % noise.size()], at - std::floor(at)) / 255;
    }
    const float front =
        (progress - raggedness * min(4 * progress, 1.0f) * 0.2f) * (eruption_radius - initial_front_radius) +
        initial_front_radius;
    const float surface = sample_heightmap(point) + (static_cast<float>(position.y) + 100) * 0.25f - 10;
    const float height = static_cast<float>(point.y);

    return inverse_lerp_clamped(height, -10.0f, 0.0f) * (1 - inverse_lerp_clamped(height, surface, surface + 50)) *
           (1 - inverse_lerp_clamped(std::hypot(offset.x, offset.z), front + 2, front + 500)) *
           (1 - std::pow(inverse_lerp_clamped(progress, 0.7f, 1.0f), 5.0f));
}

void volcano::trigger_eruption()
{
    if (is_eruption_triggered || is_erupting)
        return;
    is_eruption_triggered = true;
    eruption_anim_prev = eruption_anim_next = 0;
}

void volcano::update(c_scene& scene, mm_network_api& network)
{
    if (!is_eruption_capable)
        volcanic_heat = 0.2f;
    else
    {
        if (is_eruption_triggered)
        {
            if ((rumble_volume += 0.001f) >= 1)
                start_erupting(scene);
        }
        else if (is_erupting)
            update_eruption(scene, network);
        else
            rumble_volume -= 0.005f;
        clamp(rumble_volume, 0.0f, 1.0f);
        update_heat_source(scene);
    }
    if (!g_is_dedicated_server)
        emit_smoke(scene);
}

void volcano::start_erupting(c_scene& scene)
{
    is_eruption_triggered = false;
    is_erupting = true;
    for (const auto& [definition, size] : {std::pair(18u, 0.75f), {19, 0.75f}, {21, 0.75f}, {22, 1.0f}})
        scene.particles->emit_once(definition,
                                   {.position = position,
                                    .extents = {radius, radius, radius},
                                    .axis_x = {0, 1, 0},
                                    .axis_y = {1, 0, 0},
                                    .axis_z = {0, 0, 1},
                                    .size = radius * size},
                                   1);
    scene.particles->queue_explosion(/*magnitude*/ 50, /*emp_radius*/ 1, position, /*emp_ticks*/ 1);
}

void volcano::update_eruption(c_scene& scene, mm_network_api& network)
{
    constexpr float front_speed = 0.64f; // meters per tick
    eruption_anim_prev = eruption_anim_next;
    volcanic_heat += eruption_anim_next * 0.001f;
    eruption_anim_next += front_speed / eruption_radius;
    if (g_is_server)
        apply_lava_damage(scene, network);
    if (eruption_anim_next > 1)
    {
        is_erupting = false;
        eruption_anim_prev = eruption_anim_next = 0;
    }
    rumble_volume = 1 - eruption_anim_next;
    if (eruption_ticks > 0)
        --eruption_ticks;
    if (g_is_server && is_erupting && eruption_ticks == 0)
        throw_lava_bomb(scene, network);
}

void volcano::update_heat_source(c_scene& scene)
{
    volcanic_heat = clamped(volcanic_heat - 0.00001f, 0.0f, 1.0f);
    if (volcanic_heat == 0)
        return heat_source.release();
    if (!heat_source)
        heat_source = scene.env_data->volcanic_sources.emplace_back(
            new c_scene_volcanic_source{position, 1, eruption_radius / 2});
    heat_source->intensity = volcanic_heat * volcanic_heat;
}

void volcano::emit_smoke(c_scene& scene)
{
    constexpr uint32_t ash = 30, light_ash = 31, smoke = 32, steam = 33, lava_splash = 34; // particle definitions
    const auto emit = [&](mm_shared_ptr<c_particle_emitter>& emitter, uint32_t definition,
                          const c_particle_source& source, float magnitude)
    {
        if (emitter && emitter->definition.index != definition)
            emitter.release();
        scene.particles->renew_emitter(emitter, definition);
        emitter->emit(source, magnitude);
    };
    const auto crater = [&](float scale, float size) -> c_particle_source {
        return {
            .position = position - mm_vec3d{0, 10, 0}, .extents = {radius, 0, radius}, .scale = scale, .size = size};
    };

    if (!is_eruption_capable)
    {
        emit(smoke_emitter, light_ash, crater(0.025f, 1.5f * radius), 0.1f);
        if (particle_effect != 0)
            emit(steam_emitter, steam,
                 {.position = position + vec3d_init_from_vec3(particle_offset),
                  .velocity = {0, 5, 0},
                  .extents = {particle_radius, 0, particle_radius},
                  .scale = 0.025f,
                  .size = 15},
                 0.4f);
    }
    else if (is_erupting)
    {
        const float strength = 1 - eruption_anim_next;
        emit(smoke_emitter, smoke, crater(0.1f, 2 * radius - eruption_anim_next), strength);
        emit(splash_emitter, lava_splash, crater(strength, 1.5f * radius), strength / 2);
    }
    else
    {
        emit(smoke_emitter, ash, crater(0.05f, radius), 0.5f);
        emit(splash_emitter, lava_splash, crater(0.2f, 0.75f * radius), 0.005f);
    }
}

// Damages the vehicle where a random line through it first meets a voxel.
static void strike_vehicle_with_lava(c_scene& scene, mm_network_api& network, const c_physics_user_record& owner)
{
    constexpr uint32_t ticks_between_hits = 16;
    if (!get_difficulty_settings().vehicle_damage || (owner.index + scene.logic_step_count) % ticks_between_hits != 0)
        return;
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(owner.id);
    mm_aabb bounds;
    if (!vehicle || vehicle->is_invulnerable || !scene.local_vehicles->get_vehicle_bounds(owner.id, bounds))
        return;

    const mm_vec3d extent = bounds.max - bounds.min;
    mm_vec3d point = bounds.min;
    for (uint32_t axis = 0; axis < 3; ++axis)
        point[axis] += extent[axis] * random_range_f32(0, 1);
    const mm_vec3d reach =
        vec3d_init_from_vec3(vec3_normalized(random_vec3(1))) * (std::max({extent.x, extent.y, extent.z}) / 2);
    std::vector<c_vehicle_voxel_hit> hits;
    if (!vehicle->raycast_voxels({point - reach, point + reach}, hits, /*include_flagged*/ false) || hits.empty())
        return;

    const c_vehicle_voxel_hit& hit = *std::ranges::min_element(hits, {}, &c_vehicle_voxel_hit::t);
    const int32_t kind = hit.component && hit.component->as_force_emitter() ? 1 : 0;
    const float amount = random_range_f32(500, 1000);
    network.send_to_all<c_server_to_client_event_add_vehicle_physics_contact>(
        kind, owner.id, static_cast<int32_t>(hit.body->get_index()),
        voxel_to_position(hit.voxel, hit.body->centre_of_mass), mm_vec3(), amount, /*is_incendiary*/ false,
        amount / 2000);
}

void volcano::apply_lava_damage(c_scene& scene, mm_network_api& network) const
{
    constexpr int32_t unaffected = physics_flag_static | physics_flag_kinematic | physics_flag_no_contact_response;
    constexpr float push_force = 400, burn_damage = 3;
    mm_ring_queue<mm_physics_scene_object*> objects;
    scene.physics->overlap_sphere(position, lerp(initial_front_radius, eruption_radius, eruption_anim_next), objects);
    for (mm_physics_scene_object* object : objects)
    {
        const mm_vec3d& center = object->transform.columns[3].xyz;
        const float strength = std::pow(inverse_lerp_clamped(get_lava_factor(center), 0.9f, 1.0f), 10.0f);
        if (object->collision_flags & unaffected || strength == 0)
            continue;
        const mm_vec3 offset = vec3_init_from_vec3d(center - position);
        scene.physics->set_impulse(object, vec3_normalized({offset.x, -0.25f, offset.z}) * (strength * push_force), {},
                                   /*wake*/ true);

        const c_physics_user_record* const owner = object->owner;
        if (strength < 1 || !owner)
            continue;
        if (owner->kind == e_physics_user::vehicle_body)
            strike_vehicle_with_lava(scene, network, *owner);
        else if (const c_pseudo_object* const victim = scene.dynamics->find_object(owner->object_id);
                 victim && victim->is_living_thing() && victim->char_type != e_char_type::inactive_npc)
            network.send_to_all<c_server_to_client_event_damage_character>(victim->id, burn_damage, /*is_burning*/ true,
                                                                           false, false, mm_vec3(), mm_vec3{0, 1, 0});
    }
}

void volcano::throw_lava_bomb(c_scene& scene, mm_network_api& network)
{
    const float strength = 1 - eruption_anim_next;
    const uint32_t interval = truncate_to_u32(eruption_anim_next * 30 + 15);
    eruption_ticks = interval + static_cast<uint32_t>(mm_rand()) % (2 * interval);

    const mm_vec3 direction = vec3_normalized({random_range_f32(-0.7f, 0.7f), 1, random_range_f32(-0.7f, 0.7f)});
    mm_mat4d placement;
    placement.columns[3].xyz = position + mm_vec3d{direction.x, 0, direction.z} * (radius * 0.8);
    c_pseudo_object& bomb = scene.dynamics->add_object(placement, e_dynamic_object_type::volcanic_rock);
    bomb.movable_scale = random_range_f32(0.25f, max(strength, 0.25f));
    bomb.mark_discarded(); // Otherwise all that were in flight would fall when the players come back.
    scene.add_live_object(network, bomb);

    c_scene_object* const live = scene.dynamics->find_live_object(bomb.id);
    if (const c_scene_object_movable* const rock = live ? live->as_movable() : nullptr)
        scene.physics->set_impulse(rock->body,
                                   direction * (bomb.movable_scale * random_range_f32(2, 4) * strength * 1e6f),
                                   random_vec3(0.5f) * rock->size, /*wake*/ true);
}

// ---- The list ----

volcano& c_volcano_manager::add_from_marker(const mm_vec2i& tile, const c_scene_object_volcano_marker& marker)
{
    if (volcano* const known = find_by_tile(tile))
        return *known;
    volcano& added = *volcanoes.emplace_back(std::make_unique<volcano>());
    added.tile = tile;
    added.position = tile_index_to_world(tile) + marker.get_position();
    added.radius = marker.radius;
    added.heightmap_filename = marker.heightmap_filename;
    added.heightmap_size = marker.heightmap_size;
    added.eruption_radius = marker.eruption_radius;
    added.is_eruption_capable = marker.eruption_radius >= 1;
    added.particle_effect = marker.particle_effect;
    added.particle_offset = marker.particle_offset;
    added.particle_radius = marker.particle_radius;
    return added;
}

volcano* c_volcano_manager::find_by_tile(const mm_vec2i& tile) const
{
    const auto found = std::ranges::find(volcanoes, tile, &volcano::tile);
    return found == volcanoes.end() ? nullptr : found->get();
}

volcano* c_volcano_manager::find_nearest(const mm_vec3d& position) const
{
    const auto distance = [&](const auto& at) { return vec3d_distance_squared(at->position, position); };
    return volcanoes.empty() ? nullptr : std::ranges::min_element(volcanoes, {}, distance)->get();
}

void c_volcano_manager::load_heightmaps(mm_file_system& files, c_resource_manager_deferred* resources)
{
    for (const auto& each : volcanoes)
        each->load_heightmaps(files, resources);
}

void c_volcano_manager::update(c_scene& scene, mm_network_api& network)
{
    for (const auto& each : volcanoes)
        each->update(scene, network);
}

void c_volcano_manager::serialize(mm_archive& archive)
{
    const auto serialize_volcano = [&](uint32_t i)
    {
        mm_vec2i tile = archive.is_writing() ? volcanoes[i]->tile : mm_vec2i();
        archive.serialize("tile_pos", tile);
        volcano* record = find_by_tile(tile);
        if (!record)
        {
            record = volcanoes.emplace_back(std::make_unique<volcano>()).get();
            record->tile = tile;
        }
        record->serialize(archive);
    };
    archive.serialize_items("volcanos", "volcano", static_cast<uint32_t>(volcanoes.size()), serialize_volcano);
}

bool c_volcano_manager::erupt_nearest(c_scene& scene, mm_network_api& network, const mm_vec3d& position)
{
    const volcano* const nearest = find_nearest(position);
    const c_pseudo_data_tile* const tile = nearest ? scene.tiles->find_tile_at_index(nearest->tile) : nullptr;
    if (!tile || !tile->is_simulating())
        return false;
    mm_mat4d crater;
    crater.columns[3].xyz = nearest->position;
    scene.scripts->call_on_volcano(crater);
    network.send_to_all<c_server_to_client_event_spawn_volcanic_eruption>(tile->index.x, tile->index.y);
    return true;
}

float c_volcano_manager::get_camera_shake(const mm_vec3d& point) const
{
    float shake = 0;
    for (const auto& each : volcanoes)
    {
        const float closeness =
            1 - inverse_lerp_clamped(static_cast<float>(vec3d_distance(each->position, point)), 1000.0f, 10000.0f);
        if (each->is_eruption_triggered || each->is_erupting)
            shake = max(shake, 0.75f * std::pow(each->rumble_volume, 3.0f) * closeness);
    }
    return shake;
}
