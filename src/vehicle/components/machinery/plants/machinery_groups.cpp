// Building, advancing and saving the machinery groups.
#include "vehicle/components/machinery/plants/machinery_groups.h"

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/modular_engine.h"
#include "vehicle/components/machinery/plants/solid_rocket.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

#include <cmath>
#include <unordered_set>

namespace
{

// Visits the parts that couplings connect to `first`, depth first. `join` returns false for a part that already has a
// group; `follow` returns the part behind a coupling slot, or null. Uses its own stack, since a player's vehicle can
// chain more parts than the thread's stack has room for.
template <class part, class join_function, class follow_function>
void walk_couplings(part& first, join_function join, follow_function follow)
{
    std::vector<part*> stack = {&first};
    while (!stack.empty())
    {
        part& current = *stack.back();
        stack.pop_back();
        if (!join(current))
            continue;
        for (auto slot = current.couplings.rbegin(); slot != current.couplings.rend(); ++slot)
        {
            if (part* const next = slot->partner ? follow(*slot) : nullptr)
                stack.push_back(next);
        }
    }
}

bool is_one_of(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::ranges::count(values, value) != 0;
}

template <class island> void add_engine_member(island& group, c_scene_vehicle_component_modular_engine& part)
{
    group.body = part.body;
    ++group.member_count;
    group.cylinder_count += part.is_cylinder();
    group.centre += vec3d_init_from_vec3(voxel_to_position(part.voxel_position));
}

void join_manifold_island(c_scene_vehicle_component_modular_engine& first, c_vehicle_manifold_island& island)
{
    using enum e_engine_module;
    walk_couplings(
        first,
        [&](c_scene_vehicle_component_modular_engine& part)
        {
            if (part.manifold_island)
                return false;
            part.manifold_island = &island;
            add_engine_member(island, part);
            const e_engine_module module = part.get_module();
            if (part.is_cylinder())
                island.capacity += 40.0f * static_cast<float>(part.get_voxel_count());
            else if (module == air_intake)
                island.air_intakes.push_back(&part);
            else if (module == fuel_intake)
                island.fuel_intakes.push_back(&part);
            else if (module == coolant_port)
                island.coolant_ports.push_back(&part);
            else if (module >= first_exhaust && module <= last_exhaust)
                island.exhausts.push_back(&part);
            return true;
        },
        [](const c_vehicle_coupling_slot& slot)
        { return slot.coupling->coupling_type == "manifold" ? slot.partner->as_modular_engine() : nullptr; });
    island.centre /= island.member_count;
    island.coolant.vol[fluid_fresh_water] = static_cast<float>(island.coolant_ports.size()) + 0.01f * island.capacity;
    island.coolant.update_total();
}

void join_engine_island(c_scene_vehicle_component_modular_engine& first, c_vehicle_engine_island& island)
{
    constexpr std::string_view shaft_couplings[] = {"crankshaft",   "belt",         "cylinder_3", "cylinder_5",
                                                    "crankshaft_3", "crankshaft_5", "cylinder"};
    std::unordered_set<const c_vehicle_manifold_island*> listed;
    walk_couplings(
        first,
        [&](c_scene_vehicle_component_modular_engine& part)
        {
            if (part.engine_island)
                return false;
            part.engine_island = &island;
            add_engine_member(island, part);
            const c_component_settings& settings = part.get_settings();
            if (is_one_of(settings.engine_module_type, {0, 1, 2, 4, 17, 18, 19, 20, 22, 23, 24, 25, 27}))
            {
                island.force_sum += settings.engine_max_force;
                island.friction_sum += settings.engine_frictionless_force;
            }
            if (part.is_cylinder() && listed.insert(part.manifold_island).second)
                island.manifolds.push_back(part.manifold_island);
            return true;
        },
        [&](const c_vehicle_coupling_slot& slot)
        {
            const bool is_shaft = std::ranges::count(shaft_couplings, std::string_view(slot.coupling->coupling_type));
            return is_shaft ? slot.partner->as_modular_engine() : nullptr;
        });
    island.centre /= island.member_count;
}

c_scene_vehicle_component_steam* follow_coal_coupling(const c_vehicle_coupling_slot& slot)
{
    return slot.coupling->coupling_type == "coal" ? slot.partner->as_steam() : nullptr;
}

void join_coal_island(c_scene_vehicle_component_steam& first, c_vehicle_coal_island& island)
{
    constexpr uint32_t firebox_capacity = 10;
    walk_couplings(
        first,
        [&](c_scene_vehicle_component_steam& part)
        {
            if (part.coal_island)
                return false;
            part.coal_island = &island;
            island.has_hopper |= part.is_hopper();
            if (part.is_hopper())
                island.capacity += part.get_voxel_count();
            else if (part.get_kind() == e_steam_kind::firebox)
                island.capacity += firebox_capacity;
            return true;
        },
        follow_coal_coupling);
}

void join_steam_piston_island(c_scene_vehicle_component_steam& first, c_vehicle_steam_piston_island& island)
{
    walk_couplings(
        first,
        [&](c_scene_vehicle_component_steam& part)
        { return !part.steam_piston_island && (part.steam_piston_island = &island); },
        [](const c_vehicle_coupling_slot& slot)
        { return slot.coupling->coupling_type == "steam_piston" ? slot.partner->as_steam() : nullptr; });
}

void join_train_group(c_scene_vehicle_component_train& first, c_vehicle_train_group& group)
{
    walk_couplings(
        first,
        [&](c_scene_vehicle_component_train& part)
        {
            if (part.train_group)
                return false;
            part.train_group = &group;
            ++group.member_count;
            return true;
        },
        [&](const c_vehicle_coupling_slot& slot) -> c_scene_vehicle_component_train*
        {
            if (slot.coupling->coupling_type != "train" ||
                slot.coupling->coupling_name != slot.partner_coupling->coupling_name)
                return nullptr;
            if (c_scene_vehicle_component_steam* const piston = slot.partner->as_steam())
                piston->train_group = &group;
            return slot.partner->as_train();
        });
}

// Returns the sum of the joined rockets' capacities.
uint64_t join_rocket_fuel(c_scene_vehicle_component_solid_rocket& first, c_vehicle_rocket_fuel& fuel)
{
    uint64_t capacity = 0;
    walk_couplings(
        first,
        [&](c_scene_vehicle_component_solid_rocket& part)
        {
            if (part.rocket_fuel)
                return false;
            part.rocket_fuel = &fuel;
            capacity += part.get_fuel_capacity();
            return true;
        },
        [](const c_vehicle_coupling_slot& slot) { return slot.partner->as_solid_rocket(); });
    return capacity;
}

template <class group> group& add_group(mm_ring_queue<std::unique_ptr<group>>& groups)
{
    return *groups.push_back(std::make_unique<group>());
}

template <class island> mm_vec3d get_island_position(const island& group)
{
    return group.body->physics_object->transform * (group.centre - vec3d_init_from_vec3(group.body->centre_of_mass));
}

void update_engine_island(c_vehicle_engine_island& engine, c_scene_emitter_registry& emitters)
{
    const mm_vec3d position = get_island_position(engine);
    engine.rps = finite_or_zero(engine.rps * (1 - 0.01f * (1 - engine.friction_sum / engine.force_sum)));
    float throttle = 0;
    engine.temperature = 0;
    for (c_vehicle_manifold_island* manifold : engine.manifolds)
    {
        manifold->rps = engine.rps;
        throttle = max(throttle, manifold->tick_sum_a_previous);
        engine.temperature = max(engine.temperature, manifold->temperature);
    }
    const float speed = std::abs(engine.rps);
    const float loudness = clamped((throttle * 0.8f + 0.2f) * (speed * 0.08f + 0.6f), 0.0f, 1.0f);
    engine.sound_pitch = speed > 2 ? min(clamped(speed * 0.0625f, 0.2f, 4.0f), engine.sound_pitch + 0.05f)
                                   : max(0.0f, engine.sound_pitch - 0.005f);
    engine.sound_gain = min(1.0f, engine.sound_pitch * 10);
    engine.running_sound.set_playing(engine.sound_gain > 0, position);
    engine.running_sound.position = engine.starter_sound.position = position;
    engine.running_sound.set_level(engine.sound_gain * loudness, engine.sound_pitch, speed / 40);
    engine.starter_sound.set_playing(std::exchange(engine.starter_request, false), position);
    engine.starter_sound.set_level(1, speed / 5, 0);
    emitters.add_audible_emitter(engine.running_sound);
}

void update_manifold_island(c_vehicle_manifold_island& manifold, bool samples_ambient, uint64_t owner_key,
                            const c_vehicle_tick_services& world)
{
    manifold.tick_sum_a_previous = std::exchange(manifold.tick_sum_a, 0.0f);
    manifold.tick_sum_b_previous = std::exchange(manifold.tick_sum_b, 0.0f);

    c_vehicle_fluid_contents& coolant = manifold.coolant;
    const float boiling = clamped((manifold.temperature - 100) / 100, 0.0f, 1.0f);
    manifold.degradation =
        clamped(manifold.degradation + coolant.vol[fluid_sea_water] * 0.00001f * boiling, 0.0f, 1.0f);
    const float clean = 1 - manifold.degradation * 0.8f;
    const float gas = coolant.vol[fluid_air] + coolant.vol[fluid_exhaust] + coolant.vol[fluid_steam];
    const float liquid_share = coolant.vol_total > 0 ? (coolant.vol_total - gas) / coolant.vol_total : 0;
    const float exchange = liquid_share * 0.04f * clean * clean * clean * (coolant.temp - manifold.temperature);
    manifold.temperature +=
        (coolant.vol[fluid_fresh_water] + coolant.vol[fluid_sea_water]) / manifold.capacity * exchange;
    coolant.temp -= exchange;

    if (samples_ambient && world.emitters.may_sample_heat(owner_key))
        manifold.ambient.set_target(
            get_local_temperature(get_island_position(manifold), world.emitters, world.ocean, world.weather, true));
    manifold.ambient.update();
    manifold.temperature += (manifold.ambient.get() - manifold.temperature) * 0.00001f;
}

} // namespace

int64_t c_vehicle_coal_island::get_total() const
{
    return std::accumulate(amount.begin(), amount.end(), int64_t{0});
}

bool starts_full_of_coal(const c_scene_vehicle_component_steam& part)
{
    std::unordered_set<const c_scene_vehicle_component_steam*> members;
    walk_couplings(
        part, [&](const c_scene_vehicle_component_steam& member) { return members.insert(&member).second; },
        follow_coal_coupling);
    const auto is_hopper = [](const auto* member) { return member->is_hopper(); };
    const auto has_room = [](const auto* member)
    { return member->get_kind() == e_steam_kind::firebox || (member->is_hopper() && member->fill_fraction < 1); };
    return std::ranges::any_of(members, is_hopper) && std::ranges::none_of(members, has_room);
}

void c_vehicle_coal_island::serialize(mm_archive& archive)
{
    constexpr const char* names[material_count] = {"content", "iron",    "alu",   "gold",        "gold_dirt", "uran",
                                                   "i_iron",  "i_steel", "i_alu", "i_gold_dirt", "i_gold",    "i_uran"};
    for (uint32_t i = 0; i < material_count; ++i)
    {
        archive.serialize(names[i], amount[i]);
        clamp(amount[i], 0, static_cast<int32_t>(capacity));
    }
}

void c_scene_vehicle_body::build_engine_islands()
{
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        if (auto* const part = component->as_modular_engine(); part && part->is_cylinder() && !part->manifold_island)
            join_manifold_island(*part, add_group(vehicle->manifold_islands));
    }
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        auto* const part = component->as_modular_engine();
        if (part && !part->engine_island && is_one_of(part->get_settings().engine_module_type, {0, 18, 19, 25}))
            join_engine_island(*part, add_group(vehicle->engine_islands));
    }
}

void c_scene_vehicle_body::build_steam_islands()
{
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        c_scene_vehicle_component_steam* const part = component->as_steam();
        if (!part)
            continue;
        const e_steam_kind kind = part->get_kind();
        if (kind >= e_steam_kind::firebox && kind <= e_steam_kind::large_furnace && !part->coal_island)
            join_coal_island(*part, add_group(vehicle->coal_islands));
        if (kind == e_steam_kind::piston && !part->steam_piston_island)
            join_steam_piston_island(*part, add_group(vehicle->steam_piston_islands));
    }
}

void c_vehicle_rocket_fuel::limit_thrust()
{
    if (fuel_factor >= min_fuel_factor)
        return;
    const double stretch = fuel_factor > 0 ? double{min_fuel_factor} / fuel_factor : 1;
    for (uint32_t* const ticks : {&fuel_capacity, &fuel_burned})
        *ticks = static_cast<uint32_t>(min(std::round(*ticks * stretch), double{UINT32_MAX}));
    fuel_factor = min_fuel_factor;
}

void c_scene_vehicle_body::build_rocket_fuel()
{
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        c_scene_vehicle_component_solid_rocket* const rocket = component->as_solid_rocket();
        if (!rocket || !rocket->is_nozzle() || rocket->rocket_fuel)
            continue;
        c_vehicle_rocket_fuel& fuel = add_group(vehicle->rocket_fuel);
        rocket->has_started_fuel = true;
        const uint64_t capacity =
            rocket->get_fuel_capacity() + join_rocket_fuel(*rocket, fuel); // the first counts twice
        fuel.fuel_factor = rocket->fuel_factor;
        if (vehicle->fills_on_spawn)
            fuel.fuel_capacity =
                static_cast<uint32_t>(min(static_cast<double>(capacity) * fuel.fuel_factor, double{UINT32_MAX}));
    }
}

void c_scene_vehicle_body::build_train_groups()
{
    train_groups.clear();
    std::vector<c_scene_vehicle_component_train*> trains;
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        if (c_scene_vehicle_component_train* const train = component->as_train())
            trains.push_back(train);
    }
    if (trains.empty())
        return;
    const auto get_z = [](const c_scene_vehicle_component_train* train) { return train->voxel_position.z; };
    c_scene_vehicle_component_train* const front = *std::ranges::max_element(trains, {}, get_z);
    front->is_end = (*std::ranges::min_element(trains, {}, get_z))->is_end = true;
    for (c_scene_vehicle_component_train* train : trains)
    {
        train->front_component = front;
        if (train->train_group)
            continue;
        c_vehicle_train_group& group = add_group(train_groups);
        group.starter = train;
        join_train_group(*train, group);
    }
}

void c_scene_vehicle_body::update_train_groups()
{
    for (const std::unique_ptr<c_vehicle_train_group>& group : train_groups)
    {
        group->previous_drive = finite_or_zero(std::exchange(group->drive, 0.0f));
        if (!group->starter->train_record)
            continue;
        const c_component_settings& settings = group->starter->get_settings();
        const float speed = -vec3_dot(group->starter->train_record->axis, physics_object->linear_velocity);
        const float slip = group->previous_drive * 100 * max(0.05f, min(speed, 5.0f) / 5) /
                           (static_cast<float>(group->member_count) * settings.force_emitter_max_force * 1.4f);
        group->wheel_turn_rate = finite_or_zero(slip + speed / (settings.wheel_radius * 2 * pi));
        group->wheel_phase += group->wheel_turn_rate / ticks_per_second;
        group->wheel_phase -= std::floor(group->wheel_phase);
    }
}

void c_scene_vehicle::add_engine_noises(c_scene_emitter_registry& emitters) const
{
    for (const std::unique_ptr<c_vehicle_engine_island>& engine : engine_islands)
        emitters.engine_noises.push_back(
            {get_island_position(*engine), std::abs(engine->rps * engine->force_sum / 10000), vehicle_id});
}

void c_scene_vehicle::update_engine_islands(const c_vehicle_tick_services& world)
{
    constexpr uint32_t ambient_sample_interval = 16; // ticks
    constexpr float max_piston_speed = 10;           // rotations per second
    for (const std::unique_ptr<c_vehicle_engine_island>& engine : engine_islands)
        update_engine_island(*engine, world.emitters);
    for (uint32_t i = 0; i < manifold_islands.size(); ++i)
        update_manifold_island(*manifold_islands[i], (i + world.tick) % ambient_sample_interval == 0, get_owner_key(),
                               world);
    for (const std::unique_ptr<c_vehicle_steam_piston_island>& pistons : steam_piston_islands)
    {
        const float speed = (pistons->rotations_per_second + std::exchange(pistons->force, 0.0f)) * 0.99f;
        pistons->rotations_per_second = clamped(speed, -max_piston_speed, max_piston_speed);
        pistons->cam_rotation += pistons->rotations_per_second / ticks_per_second;
        pistons->cam_rotation -= std::floor(pistons->cam_rotation);
    }
}
