#include "game/characters/following.h"

#include <cfloat>

#include "characters/character_actions.h"
#include "foundation/math/values.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

void update_waypoint_position(const c_scene& scene, c_follow_waypoint& waypoint)
{
    mm_mat4d frame;
    if (waypoint.ladder.segment)
    {
        if (waypoint.ladder.segment->object)
            waypoint.position = waypoint.ladder.segment->object->transform * waypoint.local_position;
    }
    else if (waypoint.body.vehicle_id == 0 ||
             scene.local_vehicles->get_body_transform(waypoint.body.vehicle_id, waypoint.body.body_index, frame))
        waypoint.position = frame * waypoint.local_position;
}

void record_path(const c_scene& scene, c_scene_object_character& leader)
{
    constexpr double spacing = 0.25; // meters
    if (!leader.follow.follower || leader.is_on_ladder())
    {
        leader.pending_jump = {};
        return;
    }
    mm_ring_queue<c_follow_waypoint>& path = leader.follow.follower->follow.waypoints;
    if (!path.empty())
    {
        update_waypoint_position(scene, path.back());
        if (vec3d_distance_squared(path.back().position, leader.get_position()) <= spacing * spacing)
            return;
    }

    const auto jump = std::exchange(leader.pending_jump, {});
    const c_body_link body = jump.is_set ? jump.body : leader.is_grounded ? leader.ground : c_body_link();
    const bool is_on_vehicle = body.vehicle_id != 0;
    mm_mat4d frame;
    if (is_on_vehicle ? !scene.local_vehicles->get_body_transform(body.vehicle_id, body.body_index, frame)
                      : !jump.is_set && (!leader.is_grounded || leader.swim_depth > 0))
        return;
    using type = c_follow_waypoint::e_type;
    pass_waypoint_to_follower(leader, {.type = jump.is_set ? (is_on_vehicle ? type::jump_on_vehicle : type::jump)
                                                           : (is_on_vehicle ? type::stand_on_vehicle : type::stand),
                                       .body = body,
                                       .local_position = mat4d_inverse_transform_point(frame, leader.get_position()),
                                       .position = leader.get_position()});
}

static constexpr double max_distance_to_leader = 8; // meters

static bool wants_to_move(const c_scene_object_character& character, double to_leader, double to_waypoint)
{
    const c_follow_state& follow = character.follow;
    if (follow.waypoints.empty())
        return to_leader > 1.5 && (character.swim_depth > 0 || !character.is_on_ladder());
    switch (follow.waypoints[0].type)
    {
    case c_follow_waypoint::mount_ladder:
        return to_waypoint > 0.5 || to_leader > 2;
    case c_follow_waypoint::leave_ladder:
        return true;
    default:
        return follow.waypoints.size() > 4 || to_leader > 1.5;
    }
}

static bool is_below_or_above(const c_scene_object_character& character, const c_follow_waypoint& waypoint)
{
    constexpr double max_rise = 1.5; // meters that a jump or a wave lifts the leader
    const mm_vec3d offset = waypoint.position - character.get_position();
    return std::hypot(offset.x, offset.z) < 0.5 && std::abs(offset.y) < max_rise;
}

static bool has_reached_waypoint(const c_scene_object_character& character, double to_leader, double to_waypoint)
{
    const c_follow_waypoint& waypoint = character.follow.waypoints[0];
    switch (waypoint.type)
    {
    case c_follow_waypoint::mount_ladder:
        return to_waypoint < 1.5 && to_leader > 2;
    case c_follow_waypoint::leave_ladder:
        return to_waypoint < 0.25 || !character.is_on_ladder(); // it left at the ladder's end
    case c_follow_waypoint::jump:                               // recorded when the leader was in the air already
    case c_follow_waypoint::jump_on_vehicle:
        return is_below_or_above(character, waypoint) && (character.is_grounded || character.is_swimming());
    default:
        return to_waypoint < 0.5 || (character.is_swimming() && is_below_or_above(character, waypoint));
    }
}

const c_scene_object_character* find_chain_head(const c_scene_object_character& follower)
{
    const c_scene_object_character* leader = follower.follow.leader;
    while (leader && leader->is_following())
        leader = leader->follow.leader;
    return leader;
}

void send_stop_following(mm_network_api& network, const c_scene_object_character& follower)
{
    network.send_to_all<c_server_to_client_event_character_follow_character>(
        c_pseudo_object::no_peer, follower.follow.leader->record->id, follower.record->id);
}

static void report_left_behind(mm_network_api& network, const c_scene_object_character& follower)
{
    const c_scene_object_character* const leader = find_chain_head(follower);
    mm_network_peer* const player = leader ? network.find_joined_peer(leader->peer_id) : nullptr;
    c_event_list* const events = player ? player->get_events() : nullptr;
    const mm_string& name = follower.record->network_name;
    if (events)
        send_record<c_server_to_client_event_add_hud_notification>(
            *events, name.empty() ? get_localized_text(e_text::survivor) : name,
            mm_string("Stopped following you and stays behind."), uint32_t{notification_warning});
}

// Lets the follower stay behind. Only the server decides that. A client's copy moves a little differently, so it leaves
// the path on which it is stuck, and walks on from where the server's corrections put it.
static void give_up(const c_character_context& context, c_scene_object_character& character)
{
    if (g_is_server)
    {
        report_left_behind(context.network, character);
        send_stop_following(context.network, character);
    }
    character.follow.stuck_ticks = 0;
    character.follow.approach = true;
    while (!character.follow.waypoints.empty())
        pass_waypoint_to_follower(character, character.follow.waypoints.pop_front());
}

// Returns whether the leader sits nearby where the follower can't get any closer, for example in a closed cab.
static bool waits_for_seated_leader(const c_scene_object_character& character, double to_leader)
{
    constexpr uint32_t approach_ticks = 120;
    return character.follow.leader->is_seated() && character.follow.stuck_ticks >= approach_ticks &&
           to_leader <= max_distance_to_leader;
}

static void take_waypoint(const c_character_context& context, c_scene_object_character& character)
{
    const c_follow_waypoint waypoint = character.follow.waypoints.pop_front();
    character.follow.stuck_ticks = 0;
    pass_waypoint_to_follower(character, waypoint);
    if (waypoint.type == c_follow_waypoint::mount_ladder && !character.is_on_ladder())
    {
        character.record->attach_state.scene_ladder = waypoint.ladder.on_tile;
        character.record->attach_state.vehicle_ladder = waypoint.ladder.on_vehicle;
    }
    else if (waypoint.type == c_follow_waypoint::leave_ladder)
        leave_ladder(context.scene, character, waypoint.exit_velocity);
    else if (waypoint.type == c_follow_waypoint::jump || waypoint.type == c_follow_waypoint::jump_on_vehicle)
        character.jump();
}

// Drops the waypoints before the latest one that the follower stands at already, but never a ladder or a jump.
static void take_shortcut(c_scene_object_character& character)
{
    mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    uint32_t skipped = 0;
    for (uint32_t i = 0; i < path.size() && path[i].type < c_follow_waypoint::mount_ladder; ++i)
    {
        if (vec3d_distance(path[i].position, character.get_position()) < 0.5)
            skipped = i;
    }
    while (skipped-- > 0)
        path.pop_front();
}

static bool is_ladder(const c_follow_waypoint& waypoint)
{
    return waypoint.type == c_follow_waypoint::mount_ladder || waypoint.type == c_follow_waypoint::leave_ladder;
}

// Returns how many waypoints to drop, so that the path goes on from the latest one straight below or above the
// follower. Where the leader jumped, the path has points in mid-air, which nobody reaches on foot.
static uint32_t find_way_on(const c_scene_object_character& character)
{
    const mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    uint32_t next = 0;
    for (uint32_t i = 0; i < path.size() && !is_ladder(path[i]); ++i)
    {
        const bool is_jump =
            path[i].type == c_follow_waypoint::jump || path[i].type == c_follow_waypoint::jump_on_vehicle;
        if (is_below_or_above(character, path[i]))
            next = is_jump ? i : i + 1;
    }
    return next;
}

// Lets a follower who is stuck go on from a later waypoint: from where they stand, or else from the first one at their
// height, because they may have fallen from the deck on which the path begins. A ladder is never skipped.
static void rejoin_path(c_scene_object_character& character)
{
    constexpr uint32_t patience = 60; // ticks
    constexpr double max_step = 0.75; // meters
    c_follow_state& follow = character.follow;
    if (follow.stuck_ticks % patience != patience - 1)
        return;
    uint32_t next = find_way_on(character);
    if (next == 0)
    {
        while (next < follow.waypoints.size() && !is_ladder(follow.waypoints[next]) &&
               std::abs(follow.waypoints[next].position.y - character.get_position().y) > max_step)
            ++next;
        if (next == 0 || next == follow.waypoints.size())
            return;
    }
    follow.stuck_ticks = 0;
    while (next-- > 0)
        follow.waypoints.pop_front();
}

void follow_waypoints(const c_character_context& context, c_scene_object_character& character)
{
    constexpr uint32_t max_stuck_ticks = 240;

    c_follow_state& follow = character.follow;
    if (!character.is_following())
        return;
    for (c_follow_waypoint& waypoint : follow.waypoints)
        update_waypoint_position(context.scene, waypoint);
    if (follow.stuck_ticks > max_stuck_ticks)
        return give_up(context, character);

    const bool has_path = !follow.waypoints.empty();
    const mm_vec3d offset = follow.leader->get_position() - character.get_position();
    const mm_vec3d target = has_path ? follow.waypoints[0].position : follow.leader->get_position();
    const double to_leader = vec3d_length(offset);
    const double to_waypoint = has_path ? vec3d_distance(target, character.get_position()) : DBL_MAX;
    if (waits_for_seated_leader(character, to_leader))
        return;
    const bool moves = wants_to_move(character, to_leader, to_waypoint);
    const bool waits_for_ladder = has_path && follow.waypoints[0].type == c_follow_waypoint::mount_ladder;
    // Without a path, as in water, only the speed shows whether the follower gets on.
    constexpr float slowest = 0.5f; // m/s
    const bool gets_on = !has_path && vec3_length(character.velocity) > slowest;
    follow.stuck_ticks = moves && !waits_for_ladder && !gets_on ? follow.stuck_ticks + 1 : 0;

    if (min(std::hypot(offset.x, offset.z), to_waypoint) <= max_distance_to_leader)
        follow.approach = false;
    else if (!follow.approach)
        return give_up(context, character);

    if (moves)
        character.set_move_target(follow.waypoints.size() > 8 || to_leader > 2.5, target);
    if (has_path && has_reached_waypoint(character, to_leader, to_waypoint))
        take_waypoint(context, character);
    take_shortcut(character);
    rejoin_path(character);
}

void start_walk(c_scene_object_character& character, const mm_vec3d& target)
{
    constexpr double slowest = 0.5, longest = 1000; // meters per second and meters
    const double distance = min(vec3d_distance(character.get_position(), target), longest);
    character.walk = {target, static_cast<uint32_t>((5 + distance / slowest) * ticks_per_second)};
}

void update_walk(c_scene_object_character& character)
{
    constexpr double arrival = 0.5; // meters
    if (character.walk.ticks_left == 0)
        return;
    --character.walk.ticks_left;
    const mm_vec3d offset = character.walk.target - character.get_position();
    if (character.action_state != e_character_action::free || character.record->pseudo_health <= 0 ||
        std::hypot(offset.x, offset.z) < arrival)
        character.walk.ticks_left = 0;
    else
        character.set_move_target(/*sprint*/ false, character.walk.target);
}
