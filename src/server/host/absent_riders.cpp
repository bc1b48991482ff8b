#include "server/host/absent_riders.h"

#include <algorithm>

#include "characters/character.h"
#include "characters/character_actions.h"
#include "game/characters/attachments.h"
#include "game/events/event_handlers.h"
#include "game/session.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/arrival.h"
#include "scene/scene.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static bool is_part_of(const mm_raycast_hit& hit, const c_scene_vehicle& vehicle)
{
    const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
    return owner && (owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component) &&
           owner->id == vehicle.vehicle_id;
}

// Returns whether neither water nor ground is close below the vehicle.
static bool is_hovering(const c_scene& scene, const c_scene_vehicle_component_seat& seat)
{
    constexpr double clearance = 2; // m
    const c_scene_vehicle& vehicle = *seat.body->vehicle;
    const mm_vec3d place = seat.get_world_position();
    const double height_in_vehicle = voxel_to_position(seat.voxel_position - vehicle.voxel_min).y;
    const mm_vec3d below = place - mm_vec3d{0, height_in_vehicle + clearance, 0};
    if (below.y < get_surrounding_water_level(*seat.body, place, *scene.ocean))
        return false;
    mm_ring_queue<mm_raycast_hit> hits;
    scene.physics->raycast_all({place, below}, hits);
    return std::ranges::all_of(hits,
                               [&](const mm_raycast_hit& hit)
                               {
                                   const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
                                   return is_part_of(hit, vehicle) ||
                                          (owner && owner->kind == e_physics_user::character);
                               });
}

static bool is_under_way(const c_scene& scene, const c_scene_object_character& character)
{
    constexpr float max_parked_speed = 2; // m/s, for boats in waves
    const c_scene_vehicle_component_seat* const seat = character.seat;
    return seat &&
           (vec3_length(seat->body->physics_object->linear_velocity) > max_parked_speed || is_hovering(scene, *seat));
}

// Returns whether the rider has been under water for a few seconds without air, longer than a wave covers the seat.
static bool is_out_of_breath(const c_scene_object_character& rider)
{
    constexpr float least_oxygen = 80; // of 100, which last for 10 s
    return rider.submersion == 1 && rider.record->pseudo_health > 0 && rider.record->pseudo_oxygen < least_oxygen;
}

c_attachment_vehicle find_seat_to_keep(const c_session& session, const c_scene_object_character& character)
{
    return is_under_way(session.scene, character) && !is_out_of_breath(character) ? character.seat_link
                                                                                  : c_attachment_vehicle();
}

void keep_in_seat(const c_session& session, c_pseudo_object& character, const c_attachment_vehicle& seat)
{
    session.network.send_to_all<c_server_to_client_event_attach_character_to_seat>(
        character.id, c_pseudo_object::no_peer, make_component_address(seat));
    character.leave_seat_tick = session.network.network_tick;
}

void update_absent_riders(const c_session& session)
{
    constexpr uint32_t period = 60, never = UINT32_MAX; // ticks
    const uint32_t now = session.network.network_tick;
    if (now % period != 0)
        return;
    for (c_pseudo_object* const record : session.scene.dynamics->live_objects)
    {
        const c_scene_object_character* const character = record->get_character();
        const bool has_left = has_player_left(*record);
        const bool is_drowning = has_left && character && is_out_of_breath(*character);
        if (now < record->leave_seat_tick && !is_drowning)
            continue;
        if (!has_left)
            record->leave_seat_tick = never;
        else if (character && character->seat && // the seat may load later
                 (is_drowning || !is_under_way(session.scene, *character)))
        {
            record->leave_seat_tick = never;
            session.network.send_to_all<c_server_to_client_event_detach_character_from_seat>(c_pseudo_object::no_peer,
                                                                                             record->id);
        }
    }
}

// Moves the character at once in the server's own world, too, which applies events one update later.
static void move(const c_session& session, const c_pseudo_object& character, const mm_vec3d& target)
{
    c_server_to_client_event_teleport_dynamic_object event;
    event.object_id = character.id;
    event.position = target;
    session.network.send_to_remote_peers<c_server_to_client_event_teleport_dynamic_object>(character.id, target, false);
    apply_event(session, event);
}

// Returns whether the character floats in the sea far from where its player left, without a vehicle around.
static bool is_adrift(const c_scene& scene, const c_pseudo_object& character, const mm_vec3d& left_place)
{
    constexpr double max_drift = 100, swimming_height = 1, elbow_room = 5; // m
    const mm_vec3d place = character.get_position();
    const c_scene_object_character* const body = character.get_character();
    const auto is_around = [&](const std::unique_ptr<c_vehicle_record>& vehicle)
    {
        const mm_aabb box = vehicle->get_world_bounds();
        const mm_vec3d nearest = vec3d_max(box.min, vec3d_min(place, box.max));
        return !vehicle->remove_requested && vec3d_distance(place, nearest) < elbow_room;
    };
    return left_place != mm_vec3d() && vec3d_distance(place, left_place) > max_drift &&
           (place.y < swimming_height || (body && body->is_swimming())) &&
           std::ranges::none_of(scene.vehicles->records, is_around);
}

const char* bring_ashore(const c_session& session, c_pseudo_object& character)
{
    constexpr float wading_depth = 1.5f; // m
    const c_scene& scene = session.scene;
    const uint32_t vehicle_id = std::exchange(character.left_vehicle_id, 0);
    const mm_vec3d left_place = std::exchange(character.left_place, {});
    const c_vehicle_record* const vehicle = scene.vehicles->find_record(vehicle_id);
    const c_scene_object_character* const body = character.get_character();
    const bool has_lost_vehicle = vehicle_id != 0 && (!vehicle || vehicle->remove_requested);
    const mm_vec3d place = character.get_position(), shore = scene.tiles->find_respawn_point(place);
    if ((body && body->get_support().vehicle_id != 0) || character.pseudo_health <= 0 || shore == place ||
        scene.tiles->compute_sea_floor_height(place) > -wading_depth ||
        !(has_lost_vehicle || is_adrift(scene, character, left_place)))
        return nullptr;
    const mm_vec3d target = find_standing_place(session.scene, shore, &character);
    move(session, character, target);
    return has_lost_vehicle ? "The vehicle that you were on has been removed." : "You were adrift in the sea.";
}

void lead_arrivals_out(const c_session& session)
{
    for (const mm_network_peer* const peer : session.network.joined_peers)
    {
        if (!peer->waiting_to_spawn || !peer->character)
            continue;
        if (const std::optional<mm_vec3d> place = find_way_out(session.scene, peer->sync_position, *peer->character))
            move(session, *peer->character, *place);
    }
}
