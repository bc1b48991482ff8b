#include "environment/hazards/hazards.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/values.h"
#include "platform/settings/content_packs.h"
#include "tiles/tree_manager_base.h"

#include <lauxlib.h>
#include <lua.h>

static constexpr double merge_distance = 100; // Records closer than this many meters are merged.

// 1 at distance 0, falling to 0 at the radius.
static float get_nearness(const mm_vec3d& a, const mm_vec3d& b, float radius)
{
    return 1 - clamped(static_cast<float>(vec3d_distance(a, b)) / radius, 0.0f, 1.0f);
}

// Returns the nearest record within merging distance, or null.
template <class record> static record* find_to_merge(const c_hazard_field<record>& field, const mm_vec3d& position)
{
    record* nearest = nullptr;
    double nearest_squared = merge_distance * merge_distance;
    field.for_each_at(position,
                      [&](record& candidate)
                      {
                          const double squared = vec3d_distance_squared(candidate.pos, position);
                          if (squared < nearest_squared)
                          {
                              nearest = &candidate;
                              nearest_squared = squared;
                          }
                      });
    return nearest;
}

static bool is_finite(const mm_vec3d& v)
{
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

// ---- Radiation ----

// Returns what a source adds to the level at a position.
static float get_source_level(const c_scene_radiation_source& source, const mm_vec3d& position,
                              const c_vehicle_compartment* compartment)
{
    static constexpr float wall_loss = 200; // Range in meters lost through a wall.
    const bool is_open =
        source.rooms.empty() ? source.owner == compartment : std::ranges::count(source.rooms, compartment) != 0;
    const float reach = 10 * source.strength - (is_open ? 0 : wall_loss);
    return reach > 0 ? source.strength * get_nearness(position, source.position, reach) : 0;
}

float get_radiation_level(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                          const c_vehicle_compartment* compartment, float compartment_radiation, float enough)
{
    static constexpr mm_vec3d arid_site = {-15978.5, 10.0, -25631.5};
    static constexpr float arid_reach = 200;

    float level = 0;
    if (get_content_pack_flags().arid_content_enabled)
        level = 3 * get_nearness(position, arid_site, arid_reach);
    for (const mm_shared_ptr<c_scene_radiation_source>& source : registry.radiation_sources)
    {
        if (level > enough)
            return level;
        if (source)
            level += get_source_level(*source, position, compartment);
    }
    if (compartment)
        return compartment_radiation + level;
    registry.fallout_spots.for_each_at(position, [&](const c_scene_fallout_spot& spot)
                                       { level += spot.rad * get_nearness(position, spot.pos, spot.radius); });
    return level;
}

uint32_t find_radiating_vehicle(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                                const c_vehicle_compartment* compartment)
{
    float highest = 0;
    uint32_t vehicle_id = 0;
    for (const mm_shared_ptr<c_scene_radiation_source>& source : registry.radiation_sources)
    {
        const float level = source ? get_source_level(*source, position, compartment) : 0;
        if (level <= highest)
            continue;
        highest = level;
        vehicle_id = source->vehicle_id;
    }
    return vehicle_id;
}

void add_fallout(const mm_vec3d& position, c_scene_emitter_registry& registry, float amount)
{
    if (!is_finite(position) || !std::isfinite(amount))
        return;
    if (c_scene_fallout_spot* spot = find_to_merge(registry.fallout_spots, position))
        spot->rad += amount;
    else
        registry.fallout_spots.add({position, c_scene_fallout_spot::reach, amount}, c_scene_fallout_spot::reach);
}

// ---- Oil ----

void add_oil_deposit(const mm_vec3d& position, c_scene_emitter_registry& registry, float oil, float radius)
{
    if (c_scene_oil_deposit* deposit = find_to_merge(registry.oil_deposits, position))
    {
        deposit->oil += oil;
        deposit->oil_max += oil;
    }
    else
        registry.oil_deposits.add({position, radius, oil, oil}, radius);
}

c_scene_oil_deposit* find_oil_deposit(const mm_vec3d& position, c_scene_emitter_registry& registry)
{
    c_scene_oil_deposit* richest = nullptr;
    registry.oil_deposits.for_each_at(
        position,
        [&](c_scene_oil_deposit& deposit)
        {
            if (!(deposit.radius * deposit.radius > vec3d_distance_squared(deposit.pos, position)))
                return;
            if (deposit.oil <= 0)
                registry.oil_deposits.remove(deposit);
            else if (!richest || deposit.oil > richest->oil)
                richest = &deposit;
        });
    return richest;
}

c_scene_oil_deposit* find_oil_below(const mm_vec3d& floor, c_scene_emitter_registry& registry)
{
    constexpr double max_cover = 55; // meters of ground above a deposit
    c_scene_oil_deposit* richest = nullptr;
    for (uint32_t i = 0; i < registry.oil_deposits.size(); ++i)
    {
        c_scene_oil_deposit& deposit = registry.oil_deposits[i];
        const double top = deposit.pos.y + deposit.radius;
        if (std::hypot(deposit.pos.x - floor.x, deposit.pos.z - floor.z) < deposit.radius && deposit.oil > 0 &&
            deposit.pos.y < floor.y && floor.y - top < max_cover && (!richest || deposit.oil > richest->oil))
            richest = &deposit;
    }
    return richest;
}

int push_oil_deposits(lua_State* lua, const c_scene_emitter_registry& registry)
{
    luaL_checkstack(lua, 4, "oil deposits");
    lua_newtable(lua);
    const int table = lua_gettop(lua);
    const auto set = [&](const char* name, double value)
    {
        lua_pushnumber(lua, value);
        lua_setfield(lua, -2, name);
    };
    for (uint32_t i = 0; i < registry.oil_deposits.size(); ++i)
    {
        const c_scene_oil_deposit& deposit = registry.oil_deposits[i];
        lua_newtable(lua);
        set("x", deposit.pos.x);
        set("y", deposit.pos.y);
        set("z", deposit.pos.z);
        set("r", deposit.radius);
        set("oil", deposit.oil * 10);
        lua_rawseti(lua, table, static_cast<lua_Integer>(i) + 1);
    }
    return table;
}

// ---- Temperature ----

float c_scene_heat_source::get_level_at(const mm_vec3d& point) const
{
    double distance = 0; // Measured from the surface.
    if (is_box)
    {
        const mm_vec3d local = inverse_transform * point;
        for (uint32_t axis = 0; axis < 3; ++axis)
            distance = max(std::abs(local[axis]) - size[axis] / 2, distance);
    }
    else
        distance = vec3d_distance(point, mat4d_get_translation(transform)) - size.x;
    const float way_out = static_cast<float>(distance / (temperature * 0.125));
    return way_out > 0 ? level * (1 - min(way_out, 1.0f)) : level;
}

bool c_scene_heat_source::contains(const mm_vec3d& point) const
{
    if (!is_box)
        return vec3d_distance_squared(point, mat4d_get_translation(transform)) < size.x * size.x;
    const mm_vec3d local = inverse_transform * point;
    return std::abs(local.x) <= size.x / 2 && std::abs(local.y) <= size.y / 2 && std::abs(local.z) <= size.z / 2;
}

float get_ambient_temperature(const mm_vec3d& position, const c_scene_ocean& ocean, const c_scene_weather& weather,
                              bool sheltered)
{
    const float surface = ocean.get_surface_height(position + mm_vec3d{0, 0.25, 0});
    const float share = static_cast<float>(clamped((surface + 0.25 - position.y) / 24, 0.0, 1.0));
    return lerp(weather.get_air_temperature(position, sheltered), weather.get_water_temperature(position), share);
}

float get_local_temperature(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                            const c_scene_ocean& ocean, const c_scene_weather& weather, bool sheltered)
{
    static constexpr float fire_reach = 5; // Heat range in meters beyond a fire's radius, or from a flare.
    static constexpr float hottest = 500;
    static constexpr float flare_heat = 40;

    float heat = 0;
    for (const mm_shared_ptr<c_scene_heat_source>& source : registry.heat_sources)
    {
        if (source)
            heat = max(source->temperature * source->get_level_at(position), heat);
    }
    if (registry.particles)
    {
        for (const auto& flare : registry.particles->flare_effects)
        {
            const float distance = static_cast<float>(vec3d_distance(position, flare->position));
            heat = max((1 - clamped(distance / fire_reach, 0.0f, 1.0f)) * flare->intensity * flare_heat, heat);
        }
    }
    float fire = registry.trees ? registry.trees->get_fire_intensity(position) : 0;
    for (const mm_shared_ptr<c_scene_fire_source>& source : registry.fire_sources)
    {
        if (!source)
            continue;
        const float distance = static_cast<float>(vec3d_distance(position, source->position)) - source->size;
        fire = max((1 - clamped(distance / fire_reach, 0.0f, 1.0f)) * source->magnitude, fire);
    }
    const float warmed = get_ambient_temperature(position, ocean, weather, sheltered) + heat;
    return lerp(warmed, min(hottest, warmed + hottest), fire);
}
