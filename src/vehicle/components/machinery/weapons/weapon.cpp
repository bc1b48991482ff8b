#include "vehicle/components/machinery/weapons/weapon.h"

#include <lua.hpp>

#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "platform/text/text_ids.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/weapons/projectile_types.h"
#include "world_objects/weapons/projectiles.h"

static constexpr uint32_t projectile_types_by_class[] = {
    projectile_machine_gun,   projectile_light_autocannon, projectile_rotary_autocannon, projectile_heavy_autocannon,
    projectile_battle_cannon, projectile_artillery_cannon, projectile_bertha_cannon};
static constexpr uint32_t first_shell_class = 4; // from here on, guns fire single shells
static constexpr int32_t first_ammunition_item = c_item_data::inventory_equipment_shell_xs_k;
static constexpr int32_t last_ammunition_item = c_item_data::inventory_equipment_shell_xl_i;

// Returns the item that holds this ammunition, or -1. Each weapon class has one item per kind of damage, except for the
// largest class, whose shells nobody can carry.
static int32_t get_ammunition_item(uint32_t projectile_type, uint32_t damage)
{
    const uint32_t* const found = std::ranges::find(projectile_types_by_class, projectile_type);
    const int32_t item = first_ammunition_item + 5 * static_cast<int32_t>(found - projectile_types_by_class) +
                         static_cast<int32_t>(damage);
    return item <= last_ammunition_item ? item : -1;
}

int32_t ammo_unit_price(uint32_t projectile_type, bool is_premium)
{
    constexpr std::pair<uint32_t, int32_t> prices[] = {{projectile_rotary_autocannon, 2},
                                                       {projectile_heavy_autocannon, 5},
                                                       {projectile_battle_cannon, 50},
                                                       {projectile_artillery_cannon, 100},
                                                       {projectile_bertha_cannon, 500}};
    const auto* const found = std::ranges::find(prices, projectile_type, &std::pair<uint32_t, int32_t>::first);
    return (found == std::end(prices) ? 1 : found->second) * (is_premium ? 2 : 1);
}

int32_t get_round_price(const c_item_data& item)
{
    if (item.item < first_ammunition_item || item.item > last_ammunition_item)
        return 0;
    const int32_t index = item.item - first_ammunition_item;
    return ammo_unit_price(projectile_types_by_class[index / 5], index % 5 != 0);
}

e_weapon_kind c_scene_vehicle_component_weapon::get_kind() const
{
    return static_cast<e_weapon_kind>(get_settings().weapon_type);
}

void c_scene_vehicle_component_weapon::set_definition(const c_vehicle_component_definition* new_definition)
{
    c_machinery_component::set_definition(new_definition);
    const uint32_t weapon_class = min<uint32_t>(get_settings().weapon_class, std::size(projectile_types_by_class) - 1);
    const uint32_t rocket = weapon_class <= 1 ? projectile_small_rocket : projectile_large_rocket;
    projectile_type = get_kind() == e_weapon_kind::rocket_launcher ? rocket : projectile_types_by_class[weapon_class];
}

uint32_t c_scene_vehicle_component_weapon::get_accepted_type() const
{
    return get_kind() == e_weapon_kind::drum ? property_ammo_type : projectile_type;
}

uint32_t c_scene_vehicle_component_weapon::get_capacity() const
{
    const uint32_t type = get_kind() == e_weapon_kind::drum ? property_ammo_type : 0;
    return get_settings().weapon_ammo_capacity / (type == projectile_rotary_autocannon  ? 2
                                                  : type == projectile_heavy_autocannon ? 5
                                                                                        : 1);
}

uint32_t c_scene_vehicle_component_weapon::get_round_count() const
{
    return get_kind() == e_weapon_kind::drum ? std::accumulate(drum_ammo.begin(), drum_ammo.end(), 0u) : ammo;
}

void c_scene_vehicle_component_weapon::set_round_count(uint32_t count)
{
    if (get_kind() == e_weapon_kind::barrel || get_kind() == e_weapon_kind::muzzle)
        return;
    ammo_type = get_accepted_type();
    get_current_rounds() = min(count, get_capacity());
}

static mm_string get_caliber_name(uint32_t caliber)
{
    return get_localized_text(e_text::machine_gun + (caliber - projectile_machine_gun));
}

mm_string c_scene_vehicle_component_weapon::get_ammo_text() const
{
    mm_string text(std::to_string(get_round_count()) + " / " + std::to_string(get_capacity()));
    const bool has_caliber =
        property_ammo_type >= projectile_machine_gun && property_ammo_type <= projectile_heavy_autocannon;
    if (get_kind() == e_weapon_kind::drum && has_caliber)
        text += " " + get_caliber_name(property_ammo_type);
    return text;
}

mm_vec3i c_scene_vehicle_component_weapon::get_barrel_axis() const
{
    return rotation * mm_vec3i{0, definition->get_mirror_signs().y, 0};
}

void c_scene_vehicle_component_weapon::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("property_ammo_type", property_ammo_type, 7u);
        archive.serialize("property_ammo_damage", property_ammo_damage);
        property_ammo_damage = min(property_ammo_damage, no_ammunition);
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("ammo_type", ammo_type, 7u);
    archive.serialize("ammo_damage", ammo_damage);
    archive.serialize("ammo", ammo);
    archive.serialize("is_detonated", is_detonated);
    archive.serialize("reload_ticks", reload_ticks);
    if (ammo_damage >= no_ammunition)
        ammo_damage = 0;
    ammo = min(ammo, get_capacity());
    if (get_kind() != e_weapon_kind::drum)
        return;
    constexpr const char* names[no_ammunition] = {"drum_ammo_0", "drum_ammo_1", "drum_ammo_2", "drum_ammo_3",
                                                  "drum_ammo_4"};
    for (uint32_t i = 0; i < no_ammunition; ++i)
    {
        archive.serialize(names[i], drum_ammo[i]);
        drum_ammo[i] = min(drum_ammo[i], get_capacity());
    }
}

void c_scene_vehicle_component_weapon::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    if (get_kind() == e_weapon_kind::drum)
    {
        std::vector<c_property_option> calibers;
        for (uint32_t caliber = projectile_machine_gun; caliber <= projectile_heavy_autocannon; ++caliber)
            calibers.emplace_back(caliber, get_caliber_name(caliber));
        rows.add_dropdown("Caliber", &property_ammo_type, std::move(calibers));
    }
    if (has_chosen_ammunition())
    {
        std::vector<c_property_option> kinds;
        for (uint32_t kind = 0; kind < no_ammunition; ++kind)
            kinds.emplace_back(kind, get_localized_text(e_text::kinetic + kind));
        kinds.emplace_back(no_ammunition, get_localized_text(e_text::empty));
        rows.add_dropdown("Ammunition", &property_ammo_damage, std::move(kinds));
    }
}

bool c_scene_vehicle_component_weapon::has_chosen_ammunition() const
{
    return get_kind() == e_weapon_kind::drum ||
           (get_kind() == e_weapon_kind::belt && get_settings().weapon_class >= first_shell_class);
}

bool c_scene_vehicle_component_weapon::accepts_use_at(const mm_vec3&) const
{
    if (get_kind() == e_weapon_kind::gun)
        return get_settings().weapon_class >= first_shell_class && ammo == 0 && reload_ticks == 0;
    return get_kind() == e_weapon_kind::belt || get_kind() == e_weapon_kind::drum;
}

mm_vec3d c_scene_vehicle_component_weapon::get_muzzle_position() const
{
    const float length = get_kind() == e_weapon_kind::gun
                             ? barrel_length
                             : static_cast<float>(get_settings().weapon_barrel_length_voxels + 1) * voxel_size;
    return get_world_position() + vec3d_init_from_vec3(get_world_up() * length);
}

// Returns the nearest drum or belt piece that couplings and belt connectors lead to and for which `is_wanted` returns
// true, or null.
template <class weapon, class predicate> static weapon* find_in_feed(weapon& gun, const predicate& is_wanted)
{
    constexpr size_t max_feed_length = 256; // parts; bounds the time that one gun can take
    std::vector<weapon*> feed = {&gun};
    const auto follow = [&](weapon* next)
    {
        const bool is_feed =
            next && (next->get_kind() == e_weapon_kind::belt || next->get_kind() == e_weapon_kind::drum);
        if (is_feed && feed.size() < max_feed_length && next->get_condition() > 0 &&
            std::ranges::count(feed, next) == 0)
            feed.push_back(next);
    };
    for (size_t i = 0; i < feed.size(); ++i)
    {
        weapon& source = *feed[i];
        if (is_wanted(source))
            return &source;
        for (const c_vehicle_coupling_slot& slot : source.couplings)
            follow(slot.partner ? slot.partner->as_weapon() : nullptr);
        follow(source.belt_partner);
    }
    return nullptr;
}

mm_string c_scene_vehicle_component_weapon::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (get_kind() == e_weapon_kind::rocket_launcher && detail < 2) // Above that, the values of its nodes show it.
        text += "\n" + get_ammo_text();
    append_faults(text);
    return text;
}

static constexpr const char* wrong_caliber = "Ammunition of another caliber";

std::vector<mm_string> c_scene_vehicle_component_weapon::list_build_faults() const
{
    std::vector<mm_string> faults = c_machinery_component::list_build_faults();
    if (get_kind() != e_weapon_kind::gun || is_in_world()) // There, append_faults looks at the loaded rounds.
        return faults;
    const auto any = [](const c_scene_vehicle_component_weapon& part) { return part.has_chosen_ammunition(); };
    const auto fits = [&](const c_scene_vehicle_component_weapon& part)
    { return part.has_chosen_ammunition() && part.get_accepted_type() == projectile_type; };
    if (find_in_feed(*this, any) && !find_in_feed(*this, fits))
        faults.push_back(wrong_caliber);
    return faults;
}

void c_scene_vehicle_component_weapon::append_faults(mm_string& tooltip) const
{
    if (get_kind() != e_weapon_kind::gun && get_kind() != e_weapon_kind::rocket_launcher)
        return;
    const auto fits = [&](const c_scene_vehicle_component_weapon& part)
    { return part.get_round_count() > 0 && part.ammo_type == projectile_type; };
    const auto any = [](const c_scene_vehicle_component_weapon& part) { return part.get_round_count() > 0; };
    if (ammo == 0 && reload_ticks == 0 && !find_in_feed(*this, fits))
        propulsion::append_fault(tooltip, find_in_feed(*this, any) ? wrong_caliber : "No ammunition");
    if (get_game_mode_settings().ceasefire)
        propulsion::append_fault(tooltip, get_localized_text(e_text::weapons_disabled).c_str());
}

bool c_scene_vehicle_component_weapon::load_ammo_item(c_item_data& item, bool commit)
{
    const int32_t kinetic_item = get_ammunition_item(get_accepted_type(), 0);
    const auto item_damage = static_cast<uint32_t>(item.item - kinetic_item);
    const uint32_t max_rounds = get_kind() == e_weapon_kind::drum ? get_capacity() : min(get_capacity(), 1u);
    if (kinetic_item < 0 || item_damage >= no_ammunition || item.uses <= 0 || get_round_count() >= max_rounds)
        return false;
    if (commit)
    {
        const uint32_t moved = min(max_rounds - get_round_count(), static_cast<uint32_t>(item.uses));
        ammo_damage = item_damage;
        set_round_count(get_current_rounds() + moved);
        item.uses -= static_cast<int32_t>(moved);
    }
    return true;
}

bool c_scene_vehicle_component_weapon::unload_ammo_to(c_item_data& item, bool commit)
{
    // With infinite ammunition a gun's round is a copy: the feed that it comes from still has it.
    const bool is_copy = get_kind() == e_weapon_kind::gun && get_game_mode_settings().infinite_ammo;
    const bool is_drum = get_kind() == e_weapon_kind::drum; // holds several kinds
    const uint32_t kind = is_drum ? static_cast<uint32_t>(item.item - get_ammunition_item(ammo_type, 0)) : ammo_damage;
    const int32_t room = get_item_definition(item.item).stack_limit - item.uses;
    if (is_copy || kind >= no_ammunition || item.item != get_ammunition_item(ammo_type, kind) || room <= 0)
        return false;
    uint32_t& rounds = is_drum ? drum_ammo[kind] : ammo;
    if (rounds == 0)
        return false;
    if (commit)
    {
        const uint32_t moved = min(rounds, static_cast<uint32_t>(room));
        rounds -= moved;
        item.uses += static_cast<int32_t>(moved);
    }
    return true;
}

void c_scene_vehicle_component_weapon::detonate(mm_network_api& network)
{
    constexpr float magnitude_per_round = 0.005f;
    if (get_kind() != e_weapon_kind::drum || std::exchange(is_detonated, true))
        return;
    const float magnitude = min(static_cast<float>(get_round_count()) * magnitude_per_round, 1.0f);
    const auto most_common_kind = std::ranges::max_element(drum_ammo) - drum_ammo.begin();
    drum_ammo = {};
    if (!g_is_server)
        return;
    network.send_to_remote_peers<c_server_to_client_event_vehicle_weapon_detonate>(get_address());
    if (magnitude <= 0)
        return;
    auto explosion = make_event<c_server_to_client_event_spawn_explosion>(get_world_position(), magnitude, 1.0f);
    explosion.vehicle_id = get_address().vehicle_id;
    network.send_to_all<c_server_to_client_event_spawn_explosion>(explosion);
    // The rounds' own effect, such as fragments or fire.
    auto impact = make_event<c_server_to_client_event_spawn_impact>(
        static_cast<int32_t>(ammo_type), static_cast<int32_t>(most_common_kind), get_world_position(), get_world_up(),
        mm_vec3(), magnitude, no_peer_id);
    impact.vehicle_id = explosion.vehicle_id;
    network.send_to_all<c_server_to_client_event_spawn_impact>(impact);
}

void c_scene_vehicle_component_weapon::update(const c_component_tick& context)
{
    constexpr uint32_t detonation_damage = 10, feed_interval = 10;
    constexpr uint32_t detonation_weight = 16; // it damages everything around
    const e_weapon_kind kind = get_kind();
    if (kind == e_weapon_kind::drum && g_is_server && damage >= detonation_damage && get_round_count() > 0 &&
        context.projectiles.take_shot(context.tick, context.owner_key, detonation_weight))
        detonate(context.network);
    if (kind == e_weapon_kind::gun || kind == e_weapon_kind::rocket_launcher)
    {
        reload_ticks -= reload_ticks > 0;
        if (kind == e_weapon_kind::gun && ammo == 0 && (reload_ticks == 1 || context.tick % feed_interval == 0))
            take_round_from_feed();
        if (read_bool(0) && ammo > 0 && reload_ticks == 0 && get_condition() > 0 &&
            !get_game_mode_settings().ceasefire &&
            (!g_is_server || context.projectiles.take_shot(context.tick, context.owner_key)))
            fire(context);
    }
    write_bool(0, get_round_count() > 0);
    write_number(0, static_cast<float>(get_round_count()));
}

void c_scene_vehicle_component_weapon::take_round_from_feed()
{
    c_scene_vehicle_component_weapon* const source =
        find_in_feed(*this, [&](const c_scene_vehicle_component_weapon& part)
                     { return part.get_round_count() > 0 && part.ammo_type == projectile_type; });
    if (!source)
        return;
    while (source->get_current_rounds() == 0) // a drum moves on to its next belt
        source->ammo_damage = (source->ammo_damage + 1) % no_ammunition;
    source->get_current_rounds() -= !get_game_mode_settings().infinite_ammo;
    ammo_type = source->ammo_type;
    ammo_damage = source->ammo_damage;
    ammo = 1;
}

void c_scene_vehicle_component_weapon::fire(const c_component_tick& context)
{
    constexpr float muzzle_speed = 500, spread = 0.01f;
    constexpr float ticks_between_shots[] = {6, 10, 3, 20, 120, 360, 600}; // by weapon class
    const c_component_settings& settings = get_settings();
    const bool is_gun = get_kind() == e_weapon_kind::gun;
    const size_t weapon_class = min<size_t>(settings.weapon_class, std::size(ticks_between_shots) - 1);
    reload_ticks = static_cast<uint32_t>(ticks_between_shots[weapon_class] / get_condition());
    ammo -= is_gun || !get_game_mode_settings().infinite_ammo;
    if (!g_is_server)
        return;
    if (ammo_feed_counts)
        ++ammo_feed_counts[min(settings.weapon_class, 7u)];

    const mm_vec3 heading = vec3_normalized(get_world_up() + random_vec3(spread * barrel_factor));
    c_server_to_client_event_spawn_projectile launch;
    launch.projectile_kind = static_cast<int32_t>(projectile_type);
    launch.ammunition_kind = static_cast<int32_t>(ammo_damage);
    launch.offset = get_muzzle_position();
    const mm_vec3 gun_velocity = propulsion::velocity_at(context.body_object, launch.offset);
    launch.velocity = heading * muzzle_speed + gun_velocity;
    launch.heading = heading;
    launch.shooter_peer_id = c_projectile::no_owner;
    // Until the projectile's first ray, the gun moves on by one tick. At 80 m/s it would be in the way.
    const mm_vec3d start = launch.offset + vec3d_init_from_vec3(gun_velocity / ticks_per_second);
    if (c_projectile* const projectile =
            context.projectiles.add_projectile(launch.projectile_kind, static_cast<e_ammunition>(ammo_damage), start,
                                               launch.velocity, heading, launch.shooter_peer_id))
        projectile->attacker.vehicle_id = context.vehicle_id;
    context.network.send_to_remote_peers<c_server_to_client_event_spawn_projectile>(launch);
    if (!is_gun)
        return;
    const mm_vec3 signs = propulsion::mirror_signs(*this);
    mm_mat4d cartridge = make_rigid_transform(get_world_transform());
    cartridge.columns[3].xyz = get_world_position(settings.weapon_cart_position * signs);
    context.projectiles.ejections.push_back(
        {launch.projectile_kind, cartridge, propulsion::velocity_at(context.body_object, cartridge.columns[3].xyz),
         get_world_direction(settings.weapon_cart_velocity * signs), true, context.vehicle_id});
}

int c_scene_vehicle_component_weapon::push_lua_data(lua_State* lua) const
{
    const int table = c_machinery_component::push_lua_data(lua);
    lua_pushnumber(lua, get_round_count());
    lua_setfield(lua, table, "ammo");
    lua_pushnumber(lua, get_capacity());
    lua_setfield(lua, table, "capacity");
    return table;
}
