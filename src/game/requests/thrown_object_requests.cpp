// Requests to launch, throw and place objects. These objects are discarded when they unload.
#include "foundation/math/values.h"
#include <bit>
#include <vector>

#include "foundation/log.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "game/characters/equipment.h"
#include "game/requests/object_budget.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/pseudo_objects/vehicle_output.h"

using e_type = e_dynamic_object_type;

// Creates a live object near the sender, or on behalf of the vehicle that made it. `fill` sets up its record first.
// Returns null if the place is out of reach or the sender creates objects too quickly.
template <class function>
static c_pseudo_object* throw_object(const c_session& session, const mm_network_peer& sender, e_type type,
                                     const mm_mat4d& transform, const mm_vec3& velocity, function fill,
                                     uint32_t vehicle_id = 0)
{
    if (!is_near(sender, transform.columns[3].xyz))
        return nullptr;
    c_scene& scene = session.scene;
    c_pseudo_object* const added = vehicle_id != 0
                                       ? &add_vehicle_object(scene, session.network, vehicle_id, transform, type)
                                       : add_player_object(scene, session.network, sender, transform, type);
    if (!added)
        return nullptr;
    c_pseudo_object& object = *added;
    object.movable_velocity = velocity;
    object.mark_discarded();
    fill(object);
    scene.add_live_object(session.network, object);
    return added;
}

// Creates an object that leaves the sender's hand, or a vehicle's launcher, and points along its velocity.
template <class function>
static c_pseudo_object* throw_from_hand(const c_session& session, const mm_network_peer& sender, e_type type,
                                        const mm_vec3d& position, const mm_vec3& sent_velocity, float throw_speed,
                                        function fill, uint32_t vehicle_id = 0)
{
    const mm_vec3 velocity = limit_thrown_velocity(sender, sent_velocity, throw_speed);
    mm_mat4d transform;
    if (std::isnormal(vec3_length_squared(velocity)))
        mat4d_set_rotation_z_to_direction(transform, vec3_normalized(velocity));
    transform.columns[3].xyz = find_release_point(*session.scene.physics, sender, position);
    return throw_object(session, sender, type, transform, velocity, fill, vehicle_id);
}

// Returns whether a player carries the item that leaves their hand.
static bool carries(const mm_network_peer& sender, c_item_data::e_item item)
{
    return sender.is_loopback ||
           (sender.character && std::ranges::count(sender.character->inventory.slots, item, &c_item_data::item) != 0);
}

// Logs whose flares and glow sticks are many, because they can dazzle others. Those of a vehicle count for its owner.
static void log_many_lights(const c_session& session, const c_pseudo_object& added)
{
    constexpr ptrdiff_t many = 8;
    constexpr uint32_t interval_ticks = 37'500;
    const auto is_alike = [&](const c_pseudo_object* object)
    {
        return object->creator_account == added.creator_account && (object->live->flare || object->live->light) &&
               !object->is_marked_for_removal();
    };
    const mm_vec3d& place = added.get_position();
    const ptrdiff_t count = std::ranges::count_if(session.scene.dynamics->live_objects, is_alike);
    if (added.creator_account != 0 && count >= many &&
        session.network.take_text(added.creator_account, "many lights", interval_ticks))
        log_line("%td flares or glow sticks of %s burn, the last one near x %.0f m, z %.0f m.", count,
                 session.network.describe_account(added.creator_account).c_str(), place.x, place.z);
}

// Removes an object that has the given part once the limit for that kind is exceeded. Whoever has the most loses it, so
// that nobody can put out the lights of all others.
template <class part> static void make_room(const c_session& session, part c_pseudo_object_live::*kind)
{
    constexpr size_t most = 32;
    std::vector<c_pseudo_object*> alike;
    for (c_pseudo_object* const object : session.scene.dynamics->live_objects)
    {
        if (*object->live.*kind && !object->is_marked_for_removal())
            alike.push_back(object);
    }
    if (alike.size() > most)
        find_excess_object(alike)->mark_for_removal();
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_launch_flare& sent)
{
    if (!carries(sender,
                 sent.flare ? c_item_data::inventory_equipment_flaregun : c_item_data::inventory_equipment_flare))
        return;
    // Only vehicles launch other kinds.
    const c_client_to_server_request_launch_flare kind = sender.is_loopback ? sent : make_handheld_flare(sent.flare);
    const e_type type = !kind.flare         ? e_type::flare
                        : kind.special_kind ? e_type::chaff
                        : kind.alt_kind     ? e_type::small_flare
                                            : e_type::big_flare;
    const c_pseudo_object* const launched = throw_from_hand(
        session, sender, type, sent.position, sent.velocity, kind.launch_value,
        [&](c_pseudo_object& flare)
        {
            flare.flare_color = std::bit_cast<mm_color8>(kind.flare_color);
            flare.flare_smoke = kind.smoke;
            flare.flare_parachute = kind.parachute;
            flare.flare_infrared = kind.infrared;
        },
        kind.vehicle_id);
    if (!launched)
        return;
    log_many_lights(session, *launched);
    make_room(session, &c_pseudo_object_live::flare);
    if (kind.flare)
        session.network.send_to_all<c_server_to_client_event_launch_flare>(
            launched->get_position(), launched->movable_velocity, kind.launch_value);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_launch_glowstick& request)
{
    constexpr uint32_t half_an_hour = 108000;
    if (!carries(sender, c_item_data::inventory_equipment_glowstick))
        return;
    const c_pseudo_object* const thrown =
        throw_from_hand(session, sender, e_type::glow_stick, request.position, request.velocity, throwing_speed,
                        [&](c_pseudo_object& stick)
                        {
                            stick.flare_color = std::bit_cast<mm_color8>(request.color);
                            stick.lifespan = half_an_hour;
                        });
    if (!thrown)
        return;
    log_many_lights(session, *thrown);
    make_room(session, &c_pseudo_object_live::light);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_spawn_grenade& request)
{
    throw_from_hand(session, sender, e_type::grenade, request.position, request.velocity, grenade_throwing_speed,
                    [](c_pseudo_object&) {});
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_spawn_coal& request)
{
    if (!is_known_material(request.ore_kind))
        return;
    const auto any_angle = [] { return random_range_f32(-pi, pi); };
    mm_mat4d transform;
    mat4d_set_rotation_euler(transform, any_angle(), any_angle(), any_angle());
    transform.columns[3].xyz = request.position;
    throw_object(
        session, sender, e_type::item, transform, request.velocity,
        [&](c_pseudo_object& lump)
        {
            lump.item = {.item = c_item_data::inventory_equipment_coal, .uses = request.ore_kind};
            lump.lifespan = get_resource_item_lifespan(request.ore_kind);
        },
        request.vehicle_id);
}

static bool is_at_surface(const mm_physics_scene_object& object, const mm_vec3d& local_position)
{
    constexpr mm_vec3d margin = {1, 1, 1};
    return is_inside({object.local_bounds.min - margin, object.local_bounds.max + margin}, local_position);
}

// Finds the transform that the bomb's position is relative to. Returns false if the target has no body.
static bool find_bomb_anchor(const c_scene& scene, const c_client_to_server_request_place_bomb& request,
                             mm_mat4d& anchor)
{
    const auto body_id = static_cast<uint32_t>(request.component.body_index);
    const auto object_id = static_cast<uint32_t>(request.stuck_object_id);
    if (request.component.vehicle_id != c_pseudo_object::no_id && body_id != c_pseudo_object::no_id)
    {
        const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(request.component.vehicle_id);
        const c_scene_vehicle_body* const body = vehicle ? vehicle->find_body_by_id(body_id) : nullptr;
        if (!body)
            return false;
        const mm_physics_scene_object* const object =
            request.is_on_component ? body->find_component_object(request.component.voxel) : body->physics_object;
        // At the end of a long lever, it would capsize the vehicle.
        if (!object || !is_at_surface(*object, request.transform.columns[3].xyz))
            return false;
        anchor = object->transform;
    }
    else if (object_id != c_pseudo_object::no_id)
    {
        const c_scene_object* const holder = scene.dynamics->find_live_object(object_id);
        if (!holder)
            return false;
        anchor = holder->transform;
    }
    return true;
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_place_bomb& request)
{
    mm_mat4d anchor;
    if (!find_bomb_anchor(session.scene, request, anchor))
        return;
    throw_object(session, sender, e_type::bomb, anchor * request.transform, {},
                 [&](c_pseudo_object& bomb)
                 {
                     log_use_of_vehicle(session, sender, "put a bomb on a part", request.component.vehicle_id);
                     bomb.item = {.item = c_item_data::inventory_equipment_c4, .uses = 1};
                     bomb.char_network_peer_id = sender.peer_id;
                     bomb.char_steam_id = sender.steam_id;
                     bomb.bomb_unique_id = static_cast<uint32_t>(request.stuck_object_id);
                     bomb.bomb_vehicle_id = request.component.vehicle_id;
                     bomb.bomb_body_id = static_cast<uint32_t>(request.component.body_index);
                     bomb.bomb_component = request.is_on_component;
                     bomb.bomb_component_voxel = request.component.voxel;
                     if (!bomb.is_bomb_on_vehicle()) // a partial address would make a loose bomb count as attached
                         bomb.bomb_vehicle_id = bomb.bomb_body_id = c_pseudo_object::no_id;
                     bomb.bomb_body_offset = vec3_init_from_vec3d(limit_position(request.transform.columns[3].xyz));
                 });
}
