// What ties weapon parts together: barrel extensions, belt connectors, and the ammunition loaded at a spawn.
#include "foundation/containers/loose_tree.h"
#include "foundation/math/world_side.h"
#include "platform/role.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/magnetic_pull.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/work_share.h"

static void link_barrel(const c_scene_vehicle_body& body, c_scene_vehicle_component_weapon& gun)
{
    const auto get_length = [](const c_scene_vehicle_component_weapon& part)
    { return static_cast<int32_t>(min(part.get_settings().weapon_barrel_length_voxels, 1024u)); };
    const auto is_mirrored = [](const c_scene_vehicle_component_weapon& part)
    { return part.definition->get_mirror_signs().y < 0; };
    gun.barrel_length = static_cast<float>(get_length(gun)) * voxel_size + 0.175f;
    gun.barrel_factor = 1;
    if (!gun.has_valid_rotation())
        return;
    const mm_vec3i axis = gun.get_barrel_axis();
    const auto steps = [&](int32_t count) { return axis * mm_vec3i{count, count, count}; };
    for (mm_vec3i cell = gun.voxel_position + steps(get_length(gun) + 1);;)
    {
        c_scene_vehicle_component_base* const found = body.find_component_at_voxel(cell);
        c_scene_vehicle_component_weapon* const piece = found ? found->as_weapon() : nullptr;
        if (!piece || !piece->has_valid_rotation() ||
            (piece->get_kind() != e_weapon_kind::barrel && piece->get_kind() != e_weapon_kind::muzzle))
            return;
        const bool is_barrel = piece->get_kind() == e_weapon_kind::barrel;
        const bool is_forward = piece->get_barrel_axis() == axis;
        const bool is_lined_up = is_forward || (is_barrel && piece->get_barrel_axis() + axis == mm_vec3i{});
        if (is_lined_up && piece->get_settings().weapon_class == gun.get_settings().weapon_class)
        {
            gun.barrel_length += static_cast<float>(get_length(*piece)) * voxel_size;
            piece->owner_gun = &gun;
            piece->is_reversed = !is_forward != (is_mirrored(gun) != is_mirrored(*piece));
            if (is_barrel)
                gun.barrel_factor = max(gun.barrel_factor - 0.2f, 0.5f);
        }
        if (!is_barrel || get_length(*piece) == 0)
            return;
        cell = cell + steps(get_length(*piece));
    }
}

void c_scene_vehicle_body::link_weapon_barrels()
{
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        if (c_scene_vehicle_component_weapon* const weapon = component->as_weapon();
            weapon && weapon->get_kind() == e_weapon_kind::gun)
            link_barrel(*this, *weapon);
    }
}

static constexpr int32_t rocket_price = 50;

void c_scene_vehicle_component_weapon::refund_contents(c_component_refund& refund)
{
    const auto add = [&](uint32_t rounds, int32_t price) { refund.money += int64_t{rounds} * price; };
    // With infinite ammunition a gun's round is a copy: the feed that it comes from still has it.
    const bool has_paid_round = get_kind() == e_weapon_kind::gun && !get_game_mode_settings().infinite_ammo;
    if (has_paid_round || get_kind() == e_weapon_kind::belt)
        add(ammo, ammo_unit_price(ammo_type, ammo_damage != 0));
    else if (get_kind() == e_weapon_kind::rocket_launcher)
        add(ammo, rocket_price);
    else if (get_kind() == e_weapon_kind::drum)
    {
        for (uint32_t kind = 0; kind < drum_ammo.size(); ++kind)
            add(drum_ammo[kind], ammo_unit_price(property_ammo_type, kind != 0));
    }
    ammo = 0;
    drum_ammo = {};
}

uint32_t buy_rounds(c_game_data& account, uint32_t wanted, int32_t price)
{
    const uint32_t count = min(wanted, static_cast<uint32_t>(max(account.currency, 0) / price));
    account.currency -= static_cast<int32_t>(count) * price;
    return count;
}

void c_scene_vehicle_body::load_spawn_ammunition(c_game_data& account)
{
    // An incomplete vehicle counts as new at each load until its definitions are back.
    const bool is_charged = g_is_server && vehicle->fills_on_spawn && vehicle->charges_on_spawn &&
                            !vehicle->is_incomplete && !get_game_mode_settings().infinite_money;
    const auto buy = [&](uint32_t wanted, int32_t price)
    { return is_charged ? buy_rounds(account, wanted, price) : wanted; };
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        c_scene_vehicle_component_weapon* const weapon = component->as_weapon();
        if (!weapon)
            continue;
        const e_weapon_kind kind = weapon->get_kind();
        if (kind == e_weapon_kind::gun || kind == e_weapon_kind::rocket_launcher)
            weapon->ammo_feed_counts = vehicle->ammo_feed_counts;
        if (kind == e_weapon_kind::rocket_launcher)
            weapon->set_round_count(buy(weapon->get_capacity(), rocket_price));
        const bool is_shell_loader = kind == e_weapon_kind::belt && weapon->get_settings().weapon_class >= 4;
        if ((!is_shell_loader && kind != e_weapon_kind::drum) || weapon->property_ammo_damage == weapon->no_ammunition)
            continue;
        const bool is_premium = weapon->property_ammo_damage != 0;
        weapon->ammo_damage = weapon->property_ammo_damage;
        weapon->set_round_count(
            is_shell_loader ? buy(1, ammo_unit_price(weapon->projectile_type, is_premium))
                            : buy(weapon->get_capacity(), ammo_unit_price(weapon->property_ammo_type, is_premium)));
    }
}

void pair_belt_feeds(const mm_ring_queue<c_scene_vehicle_component_weapon*>& connectors, c_search_turns& turns)
{
    constexpr double reach = 0.1; // meters
    struct belt_end
    {
        c_scene_vehicle_component_weapon* weapon;
        mm_vec3d point;
        mm_vec3 along, facing;
    };
    std::vector<belt_end> ends;
    for (c_scene_vehicle_component_weapon* weapon : connectors)
    {
        weapon->belt_partner = nullptr;
        const auto couplings = weapon->definition->couplings;
        const auto coupling =
            std::ranges::find_if(couplings, [](const c_vehicle_component_coupling& candidate)
                                 { return candidate.coupling_name == "connector" && candidate.coupling_gender == 0; });
        if (coupling == couplings.end())
            continue;
        const auto to_world = [&](uint32_t side)
        {
            return weapon->get_world_direction(vec3i_to_vec3(voxel_direction_to_vector(side)) *
                                               propulsion::mirror_signs(*weapon));
        };
        ends.push_back(
            {weapon, get_magnet_point(*weapon), to_world(coupling->alignment), to_world(coupling->orientation)});
    }
    if (ends.size() < 2)
        return;
    using tree_type = mm_loose_octree<const belt_end*>;
    tree_type tree({}, world_side, 0.25f);
    for (const belt_end& end : ends)
        tree.insert(end.point, end.point, &end);
    constexpr mm_vec3d margin = {reach, reach, reach};
    mm_ring_queue<tree_type::item*> others;
    turns.begin_tick();
    for (const belt_end& own : ends)
    {
        if (!turns.take(own.weapon->body->vehicle->get_owner_key(), 1))
            continue;
        others.clear();
        tree.query_box(others, own.point - margin, own.point + margin);
        turns.add_tests(others.size());
        for (const tree_type::item* item : others)
        {
            const belt_end& other = *item->payload;
            if (own.weapon->body == other.weapon->body ||
                vec3d_distance_squared(own.point, other.point) > reach * reach ||
                !(std::abs(vec3_dot(own.along, other.along)) > 0.8f) || !(vec3_dot(own.facing, other.facing) < -0.8f))
                continue;
            own.weapon->belt_partner = other.weapon;
            other.weapon->belt_partner = own.weapon;
        }
    }
}
