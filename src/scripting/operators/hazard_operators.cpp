#include "scripting/operators/script_operators.h"

#include "environment/hazards/fire_source.h"
#include "environment/hazards/meteors.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "scripting/operators/lua_tables.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/explosions.h"

// ---- Fires and explosions ----

static float limit_explosion_magnitude(float magnitude)
{
    return clamped(magnitude, 0.0f, c_explosion_record::max_magnitude);
}

c_pseudo_object* c_script_operators::spawn_fire(const mm_mat4d& transform, const fire_settings& settings)
{
    constexpr float max_size = 1000; // meters
    c_pseudo_object& fire = *scene.dynamics->spawn_object(transform, e_dynamic_object_type::fire);
    fire.fire_size = clamped(settings.size, 0.0f, max_size);
    fire.fire_magnitude = settings.magnitude;
    fire.is_fire_lit = settings.is_lit;
    fire.is_explosion = settings.is_explosive;
    fire.explosion_ignition_point = settings.ignition_point;
    fire.explosion_magnitude = limit_explosion_magnitude(settings.explosion_magnitude);
    fire.fire_vehicle_parent_id = settings.parent_vehicle_id;
    if (const c_vehicle_record* const parent = find_vehicle(settings.parent_vehicle_id))
    {
        // A fire is attached to the middle of the vehicle's bounds.
        mm_mat4d frame = parent->transform;
        mat4d_get_translation(frame) = frame * ((parent->bounds.min + parent->bounds.max) * 0.5);
        fire.parent_relative_transform = mat4_init_from_mat4d(mat4d_inverse(frame) * transform);
    }
    return &fire;
}

void c_script_operators::set_fire_data(mm_network_api& network, uint32_t id, bool is_lit, bool is_explosive)
{
    c_pseudo_object* const object = find_object(id);
    if (!object || object->type != e_dynamic_object_type::fire)
        return;
    object->is_fire_lit = is_lit;
    if (object->live)
        set_fire_lit(object->live->fire, is_lit);
    if (is_explosive && !object->is_explosion)
    {
        object->is_explosion = true;
        object->fire_magnitude = 0;
        if (object->live && object->live->fire)
        {
            object->live->fire->is_explosion_node = true;
            object->live->fire->magnitude = 0;
        }
    }
    network.send_to_all<c_server_to_client_event_set_fire_lit>(id, is_lit);
}

std::optional<bool> c_script_operators::get_fire_data(uint32_t id) const
{
    const c_pseudo_object* const object = find_object(id);
    if (!object || object->type != e_dynamic_object_type::fire)
        return std::nullopt;
    return object->live && object->live->fire ? object->live->fire->magnitude > 0 : object->is_fire_lit;
}

void c_script_operators::spawn_explosion(const mm_vec3d& position, float magnitude)
{
    scene.particles->queue_explosion(limit_explosion_magnitude(magnitude), /*emp_radius*/ 1, position, /*emp_ticks*/ 1);
}

// ---- Waves ----

static constexpr float min_wave_strength = 0.03f; // weaker waves that scripts ask for are raised to this

// The server's own peer gets no copy: applied an update later, it would undo a cancellation.
static void send_rogue_wave(mm_network_api& network, const c_ocean_tsunami& wave)
{
    network.send_to_remote_peers<c_server_to_client_event_spawn_rogue_wave>(
        wave.origin, wave.lifetime, static_cast<uint32_t>(wave.state), wave.magnitude, wave.scale, wave.base_time,
        static_cast<int32_t>(wave.type));
}

bool c_script_operators::spawn_tsunami(mm_network_api& network, const mm_mat4d& transform, float magnitude)
{
    if (!scene.ocean->start_tsunami(e_tsunami_type::tsunami, mat4d_get_translation(transform),
                                    max(magnitude, min_wave_strength)))
        return false;
    scene.scripts->call_on_tsunami(transform, scene.ocean->tsunami.scale);
    send_rogue_wave(network, scene.ocean->tsunami);
    return true;
}

bool c_script_operators::spawn_whirlpool(mm_network_api& network, mm_mat4d transform, float magnitude)
{
    constexpr int spot_count = 15;
    constexpr double spacing = 500;
    constexpr float highest_sea_floor = -50, min_wave_factor = 0.275f;
    mm_vec3d& spot = mat4d_get_translation(transform);
    const mm_vec3d step = spot.z == 0 ? mm_vec3d{spacing, 0, 0} : mm_vec3d{0, 0, std::copysign(spacing, spot.z)};
    for (int i = 0; i < spot_count; ++i, spot += step)
    {
        const c_pseudo_data_tile* const tile = get_tile(spot);
        const bool is_deep = tile && !tile->name.empty() ? tile->sea_floor_height < highest_sea_floor
                                                         : scene.ocean->get_wave_factor(spot) > min_wave_factor;
        if (!is_deep || !scene.ocean->start_tsunami(e_tsunami_type::whirlpool, spot, max(magnitude, min_wave_strength)))
            continue;
        scene.scripts->call_on_whirlpool(transform, scene.ocean->tsunami.scale);
        send_rogue_wave(network, scene.ocean->tsunami);
        return true;
    }
    return false;
}

// ---- Meteors, tornadoes and volcanoes ----

static void send_meteor(mm_network_api& network, const c_env_meteor& meteor, bool raises_tsunami)
{
    network.send_to_all<c_server_to_client_event_spawn_meteor>(meteor.pos, vec3_init_from_vec3d(meteor.vel),
                                                               meteor.scale, raises_tsunami);
}

void c_script_operators::spawn_meteor(mm_network_api& network, const mm_mat4d& transform, float magnitude,
                                      bool raises_tsunami)
{
    scene.scripts->call_on_meteor(transform, magnitude);
    send_meteor(network, plan_meteor_shower(mat4d_get_translation(transform), magnitude).front(), raises_tsunami);
}

void c_script_operators::spawn_meteor_shower(mm_network_api& network, const mm_mat4d& transform, float magnitude,
                                             bool raises_tsunami)
{
    const mm_vec3d& target = mat4d_get_translation(transform);
    for (const c_env_meteor& meteor : plan_meteor_shower(target, magnitude))
        send_meteor(network, meteor, raises_tsunami && meteor.tsunami_impact);
    scene.scripts->call_on_meteor(make_rigid_transform(target, {}), magnitude);
}

void c_script_operators::spawn_tornado(mm_network_api& network, const mm_mat4d& transform)
{
    network.send_to_all<c_server_to_client_event_spawn_tornado>(mat4d_get_translation(transform));
    scene.scripts->call_on_tornado(transform);
}

bool c_script_operators::spawn_volcano(mm_network_api& network, const mm_mat4d& transform)
{
    const c_volcano_manager::volcano* const volcano =
        scene.volcano_manager->find_nearest(mat4d_get_translation(transform));
    const c_pseudo_data_tile* const tile = volcano ? scene.tiles->find_tile_at_index(volcano->tile) : nullptr;
    if (!tile || !tile->is_simulating())
        return false;
    scene.scripts->call_on_volcano(transform);
    network.send_to_all<c_server_to_client_event_spawn_volcanic_eruption>(tile->index.x, tile->index.y);
    return true;
}

void c_script_operators::get_volcanos(lua_State* lua) const
{
    lua_newtable(lua);
    for (const std::unique_ptr<c_volcano_manager::volcano>& volcano : scene.volcano_manager->volcanoes)
    {
        const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at_index(volcano->tile);
        if (!tile)
            continue;
        lua_newtable(lua);
        set_position_fields(lua, volcano->position);
        set_lua_field(lua, "tile_x", volcano->tile.x);
        set_lua_field(lua, "tile_z", volcano->tile.y);
        lua_setfield(lua, -2, tile->name.c_str());
    }
}
