#include "game/characters/following.h"

#include <cfloat>

#include "characters/character_actions.h"
#include "foundation/math/values.h"
#include "game/characters/way_ashore.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "physics/solid_ray.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/notification_kind.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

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
    if (!leader.follow.follower || leader.is_on_ladder() || leader.is_on_somebody)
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

double get_level_distance(const mm_vec3d& a, const mm_vec3d& b)
{
    return std::hypot(a.x - b.x, a.z - b.z);
}

static constexpr uint32_t blocked_ticks = 30;       // without getting on
static constexpr double headroom = 2;               // meters from a climber to the next one
static constexpr double max_distance_to_leader = 8; // meters
static constexpr double max_gap = 60;               // meters that a follower who has fallen behind may catch up

static bool wants_to_move(const c_scene_object_character& character, double to_leader, double to_waypoint)
{
    const c_follow_state& follow = character.follow;
    if (follow.waypoints.empty())
        return to_leader > 1.5 && (character.swim_depth > 0 || !character.is_on_ladder());
    switch (follow.waypoints[0].type)
    {
    case c_follow_waypoint::mount_ladder:
        return to_waypoint > 0.5 || to_leader > headroom;
    case c_follow_waypoint::leave_ladder:
        return true;
    default:
        return follow.waypoints.size() > 4 || to_leader > 1.5;
    }
}

// Returns where the follower walks, swims or climbs next. A ladder can be taken at any height, also from its foot by
// somebody who has fallen from its top.
static mm_vec3d get_target(const c_scene_object_character& character)
{
    const c_follow_state& follow = character.follow;
    if (follow.waypoints.empty())
        return follow.leader->get_position();
    const c_follow_waypoint& waypoint = follow.waypoints[0];
    return waypoint.type == c_follow_waypoint::mount_ladder && waypoint.ladder.segment->object
               ? find_place_on_ladder(*waypoint.ladder.segment, character.get_position())
               : waypoint.position;
}

// Returns whether the next step towards the target leads off a deck or a platform.
static bool is_at_edge(mm_physics_scene& physics, const c_scene_object_character& character, const mm_vec3d& target)
{
    constexpr double stride = 0.5, max_drop = 0.5; // meters
    const mm_vec3d offset = target - character.get_position();
    const mm_vec3d ahead = character.get_position() + vec3d_normalized(mm_vec3d{offset.x, 0, offset.z}) *
                                                          min(stride, std::hypot(offset.x, offset.z));
    mm_raycast_hit hit;
    return character.is_grounded &&
           !raycast_past_people(physics,
                                {ahead, ahead - mm_vec3d{0, c_scene_object_character::half_height + max_drop, 0}}, hit);
}

static bool is_below_or_above(const c_scene_object_character& character, const c_follow_waypoint& waypoint)
{
    constexpr double max_rise = 1.5; // meters that a jump or a wave lifts the leader
    const mm_vec3d offset = waypoint.position - character.get_position();
    return std::hypot(offset.x, offset.z) < 0.5 && std::abs(offset.y) < max_rise;
}

static constexpr float gravity = 10; // m/s²

static bool is_ladder(const c_follow_waypoint& waypoint)
{
    return waypoint.type == c_follow_waypoint::mount_ladder || waypoint.type == c_follow_waypoint::leave_ladder;
}

static bool is_jump(const c_follow_waypoint& waypoint)
{
    return waypoint.type == c_follow_waypoint::jump || waypoint.type == c_follow_waypoint::jump_on_vehicle;
}

static constexpr double stride = 0.9; // meters; nearer waypoints belong to the leader's take-off

// Returns the waypoint where the leader came down after a jump from the follower's place.
static uint32_t find_landing(const c_scene_object_character& character)
{
    const mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    uint32_t landing = 0;
    while (landing + 1 < path.size() && !is_ladder(path[landing + 1]) &&
           get_level_distance(path[landing].position, character.get_position()) < stride)
        ++landing;
    return landing;
}

static bool has_leader_landed(const c_scene_object_character& character)
{
    const c_scene_object_character& leader = *find_chain_head(character);
    const mm_vec3d& landing = character.follow.waypoints[find_landing(character)].position;
    return leader.is_grounded || leader.is_swimming() || leader.is_on_ladder() ||
           get_level_distance(landing, character.get_position()) >= stride;
}

static bool has_reached_waypoint(const c_scene_object_character& character, double to_leader, double to_waypoint)
{
    const c_follow_waypoint& waypoint = character.follow.waypoints[0];
    switch (waypoint.type)
    {
    case c_follow_waypoint::mount_ladder:
        return to_waypoint < 1.5 && to_leader > headroom;
    case c_follow_waypoint::leave_ladder:
        // It left at the ladder's end, or its leader stands below and is in the way.
        return to_waypoint < 0.25 || !character.is_on_ladder() ||
               (character.is_on_somebody && character.follow.stuck_ticks > blocked_ticks &&
                waypoint.position.y < character.get_position().y);
    case c_follow_waypoint::jump: // recorded when the leader was in the air already
    case c_follow_waypoint::jump_on_vehicle:
        return is_below_or_above(character, waypoint) &&
               ((character.is_grounded && has_leader_landed(character)) || character.is_swimming());
    default:
        return to_waypoint < 0.5 || (character.is_swimming() && is_below_or_above(character, waypoint));
    }
}

void send_stop_following(mm_network_api& network, const c_scene_object_character& follower)
{
    network.send_to_all<c_server_to_client_event_character_follow_character>(
        c_pseudo_object::no_peer, follower.follow.leader->record->id, follower.record->id);
}

static void report_left_behind(mm_network_api& network, const c_scene_object_character& follower, bool is_stuck)
{
    const c_scene_object_character* const leader = find_chain_head(follower);
    mm_network_peer* const player = leader ? network.find_joined_peer(leader->peer_id) : nullptr;
    c_event_list* const events = player ? player->get_events() : nullptr;
    const mm_string name = escape_style_tags(follower.record->network_name);
    // The same text for several followers, which the player's screen counts on one card.
    const mm_string reason =
        !is_stuck ? "Left behind: you are too far away."
        : follower.is_swimming()
            ? "Left behind: there is no way out of the water here. Lead them to a ladder or a beach."
            : "Left behind: there is no way to you from there.";
    if (events)
        send_record<c_server_to_client_event_add_hud_notification>(
            *events, name.empty() ? get_localized_text(e_text::survivor) : name, reason,
            uint32_t{notification_warning});
}

// Lets the follower stay behind. Only the server decides that. A client's copy moves a little differently, so it leaves
// the path on which it is stuck, and walks on from where the server's corrections put it.
static void give_up(const c_character_context& context, c_scene_object_character& character, bool is_stuck)
{
    if (g_is_server)
    {
        report_left_behind(context.network, character, is_stuck);
        send_stop_following(context.network, character);
    }
    character.follow.stuck_ticks = 0;
    character.follow.approach = true;
    while (!character.follow.waypoints.empty())
        pass_waypoint_to_follower(character, character.follow.waypoints.pop_front());
}

// Returns whether the player sits nearby where the follower can't get any closer, for example in a closed cab.
static bool waits_for_seated_leader(const c_scene_object_character& character, double to_leader)
{
    constexpr uint32_t approach_ticks = 120;
    return find_chain_head(character)->is_seated() && character.follow.stuck_ticks >= approach_ticks &&
           to_leader <= max_distance_to_leader;
}

// Returns whether the follower ahead is stuck, too, and may be in the way.
static bool waits_in_line(const c_scene_object_character& character, double to_leader)
{
    const c_scene_object_character& leader = *character.follow.leader;
    return leader.is_following() && leader.follow.stuck_ticks != 0 && to_leader <= max_distance_to_leader;
}

// Returns whether both are aboard the same vehicle and close. A dashboard may be between them, and the leader needs
// only a few steps to lead the follower around it.
static bool waits_aboard(const c_scene_object_character& character, double to_leader)
{
    return character.ground.vehicle_id != 0 &&
           character.ground.vehicle_id == find_chain_head(character)->ground.vehicle_id &&
           to_leader <= max_distance_to_leader;
}

static mm_vec3 get_waypoint_velocity(const c_scene& scene, const c_follow_waypoint& waypoint)
{
    const c_scene_vehicle* const vehicle =
        waypoint.body.vehicle_id != 0 ? scene.local_vehicles->find_vehicle(waypoint.body.vehicle_id) : nullptr;
    if (!vehicle || waypoint.body.body_index >= vehicle->bodies.size())
        return {};
    const mm_physics_scene_object* const body = vehicle->bodies[waypoint.body.body_index]->physics_object;
    return body ? body->get_point_velocity(vec3_init_from_vec3d(waypoint.position - body->transform.columns[3].xyz))
                : mm_vec3();
}

// Jumps as far and as high as it takes to come down at the next waypoint, from where the waves have carried the boat
// since then.
static void leap_to_waypoint(const c_character_context& context, c_scene_object_character& character)
{
    constexpr float speed = 5, max_speed = 7; // m/s; up to 2.4 m high
    constexpr float max_level_speed = 7;
    constexpr float clearance = 0.4f; // meters

    const c_follow_waypoint& waypoint = character.follow.waypoints[0];
    const mm_vec3 way = vec3_init_from_vec3d(waypoint.position - character.get_position());
    const float rise = std::sqrt(2 * gravity * max(way.y + clearance, 0.0f));
    const float up = clamped(rise, speed, max_speed);
    const float duration = (up + std::sqrt(max(up * up - 2 * gravity * way.y, 0.0f))) / gravity;
    mm_vec3 level = mm_vec3{way.x, 0, way.z} / duration;
    level *= min(max_level_speed / max(vec3_length(level), FLT_MIN), 1.0f);
    character.set_velocity(context.physics,
                           get_waypoint_velocity(context.scene, waypoint) + mm_vec3{level.x, up, level.z});
}

// Jumps to where the leader came down, and drops the waypoints in between.
static void leap(const c_character_context& context, c_scene_object_character& character)
{
    mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    if (path.empty())
        return character.jump();
    for (uint32_t skipped = find_landing(character); skipped > 0; --skipped)
        pass_waypoint_to_follower(character, path.pop_front());
    leap_to_waypoint(context, character);
}

// Adds where a leader is who hasn't moved yet, or who swims and so leaves no waypoints.
static void add_leaders_place(const c_scene& scene, c_scene_object_character& character)
{
    const c_scene_object_character& leader = *character.follow.leader;
    const c_body_link& body = leader.ground;
    mm_mat4d frame;
    if ((leader.is_grounded || leader.is_swimming()) &&
        (body.vehicle_id == 0 || scene.local_vehicles->get_body_transform(body.vehicle_id, body.body_index, frame)))
        character.follow.waypoints.push_back(
            {.type = body.vehicle_id != 0 ? c_follow_waypoint::stand_on_vehicle : c_follow_waypoint::stand,
             .body = body,
             .local_position = mat4d_inverse_transform_point(frame, leader.get_position()),
             .position = leader.get_position()});
}

// Returns whether the body is that of another follower of the same player, or of a swimmer whom they follow. They make
// way for somebody who jumps there.
static bool makes_way(const c_scene_object_character& character, const mm_physics_scene_object& body)
{
    const auto is_body_of = [&](const c_scene_object_character* other) { return body.owner == &other->user_record; };
    for (const c_scene_object_character* next = character.follow.follower; next; next = next->follow.follower)
        if (is_body_of(next))
            return true;
    for (const c_scene_object_character* next = character.follow.leader; next; next = next->follow.leader)
        if (is_body_of(next))
            return next->is_following() || next->is_swimming();
    return is_body_of(&character);
}

// Jumps over a seat, a dashboard or a bulwark that blocks the way, to the latest waypoint within reach. The leader may
// have left a seat on its other side. To follow ashore it also jumps overboard, and swims or wades the rest of the way.
static void leap_over_obstacle(const c_character_context& context, c_scene_object_character& character)
{
    constexpr double max_distance = 4, max_distance_ashore = 10; // meters
    constexpr double max_rise = 2, max_drop = 4;
    constexpr double apex = 1.25, clearance = 0.3;

    mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    if (!character.is_grounded || find_chain_head(character)->is_seated())
        return;
    if (path.empty() || (character.follow.leader->is_swimming() && !is_ladder(path.back())))
        add_leaders_place(context.scene, character);
    const mm_vec3d position = character.get_position();
    const mm_vec3d top = position + mm_vec3d{0, apex, 0};
    const mm_vec3d soles = {0, clearance - c_scene_object_character::half_height, 0};
    const auto is_free = [&](const mm_vec3d& from, const mm_vec3d& to)
    {
        mm_raycast_hit hit;
        return !raycast_body(
            context.physics, {from, to},
            [&](const mm_physics_scene_object& body) { return makes_way(character, body); }, hit);
    };
    if (!is_free(position, top))
        return;
    uint32_t landing = 0, end = 0;
    while (end < path.size() && !is_ladder(path[end]))
        ++end;
    for (uint32_t i = 0; i < end; ++i)
    {
        const mm_vec3d& place = path[i].position;
        const double distance = get_level_distance(place, position), rise = place.y - position.y;
        const bool is_ashore = character.ground.vehicle_id != 0 && path[i].body.vehicle_id == 0;
        if (!is_jump(path[i]) && distance >= stride && distance <= (is_ashore ? max_distance_ashore : max_distance) &&
            rise <= max_rise && rise >= -max_drop && is_free(top, place) && is_free(top + soles, place + soles))
            landing = i + 1;
    }
    if (landing == 0)
        return;
    if (landing > 1)
        character.follow.stuck_ticks = 0;
    character.follow.approach = true;
    while (--landing > 0)
        pass_waypoint_to_follower(character, path.pop_front());
    leap_to_waypoint(context, character);
}

// Returns whether only a jump leads to the next waypoint. The server doesn't see every jump of a player.
static bool is_out_of_step(const c_scene_object_character& character)
{
    constexpr double max_step = 0.6, max_stride = 1.5; // meters
    constexpr float rising = 1;                        // m/s; it has just jumped
    const mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    if (path.empty() || is_ladder(path[0]) || !character.is_grounded ||
        character.velocity.y - character.ground_velocity.y > rising)
        return false;
    const double rise = path[0].position.y - character.get_position().y;
    const double distance = get_level_distance(path[0].position, character.get_position());
    const bool is_too_steep = path[0].body == character.ground ? rise > distance : distance < max_stride;
    return rise > max_step && is_too_steep && has_leader_landed(character);
}

static void take_waypoint(const c_character_context& context, c_scene_object_character& character)
{
    const c_follow_waypoint waypoint = character.follow.waypoints.pop_front();
    if (character.follow.stuck_ticks > blocked_ticks && character.follow.follower) // makes way for the next one
        character.follow.follower->follow.stuck_ticks = 0;
    character.follow.stuck_ticks = 0;
    pass_waypoint_to_follower(character, waypoint);
    if (waypoint.type == c_follow_waypoint::mount_ladder && !character.is_on_ladder() &&
        waypoint.ladder.segment->object)
    {
        character.record->attach_state.scene_ladder = waypoint.ladder.on_tile;
        character.record->attach_state.vehicle_ladder = waypoint.ladder.on_vehicle;
    }
    else if (waypoint.type == c_follow_waypoint::leave_ladder)
    {
        leave_ladder(context.scene, character, waypoint.exit_velocity);
        character.follow.approach = true;
    }
    else if (is_jump(waypoint) && character.is_grounded)
        leap(context, character);
    // The leader leaves no waypoints in the air and in shallow water, and may be far ahead by then.
    if (character.follow.waypoints.empty())
        character.follow.approach = true;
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

// Returns how many waypoints to drop, so that the path goes on from the latest one straight below or above the
// follower. Where the leader jumped, the path has points in mid-air, which nobody reaches on foot.
static uint32_t find_way_on(const c_scene_object_character& character)
{
    const mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    uint32_t next = 0;
    for (uint32_t i = 0; i < path.size() && !is_ladder(path[i]); ++i)
    {
        if (is_below_or_above(character, path[i]))
            next = is_jump(path[i]) ? i : i + 1;
    }
    return next;
}

// Returns whether the ground slopes from there into the water, towards the swimmer, without a step that is too high
// to walk up.
static bool is_beach(mm_physics_scene& physics, const c_scene_object_character& swimmer, const mm_vec3d& place)
{
    constexpr double max_height = 2.5;              // meters above the water, as of somebody who has jumped ashore
    constexpr double stride = 0.5, max_step = 0.45; // meters
    constexpr int max_strides = 12;
    constexpr double wading_depth = 0.5;

    const mm_vec3d offset = swimmer.get_position() - place;
    const double distance = std::hypot(offset.x, offset.z);
    if (place.y - swimmer.water_level > max_height || distance < stride)
        return false;
    const mm_vec3d step = mm_vec3d{offset.x, 0, offset.z} * (stride / distance);
    mm_vec3d foot = place - mm_vec3d{0, c_scene_object_character::half_height, 0};
    for (int i = 0; i < max_strides && foot.y > swimmer.water_level - wading_depth; ++i)
    {
        const mm_vec3d next = foot + step;
        mm_raycast_hit hit;
        if (!raycast_body(
                physics, {next + mm_vec3d{0, max_step, 0}, next - mm_vec3d{0, max_step, 0}},
                [](const mm_physics_scene_object& body)
                { return body.owner && body.owner->kind != e_physics_user::none; },
                hit))
            return false;
        foot = hit.point;
    }
    return foot.y <= swimmer.water_level - wading_depth;
}

// Lets a swimmer whose path leads over a deck or a pier swim after the leader, or go on from a ladder or a beach.
static void leave_water(const c_character_context& context, c_scene_object_character& character)
{
    mm_ring_queue<c_follow_waypoint>& path = character.follow.waypoints;
    constexpr double max_rung = 1.5, max_ground = 0.5; // meters above the water; who stands on the ground wades
    const bool is_leader_ashore = !find_chain_head(character)->is_swimming();
    const auto leads_out = [&](const c_follow_waypoint& waypoint)
    {
        const double height = waypoint.position.y - character.water_level;
        return waypoint.type == c_follow_waypoint::mount_ladder
                   ? height < max_rung
                   : is_leader_ashore && !is_ladder(waypoint) && !is_jump(waypoint) && height < max_ground;
    };
    // Where the leader came ashore: the first waypoint on the ground after a jump, a deck or the water.
    const auto is_landing = [&](uint32_t i)
    {
        constexpr double max_spacing = 1; // meters; a leader who wades or swims leaves no waypoints
        return is_leader_ashore && path[i].type == c_follow_waypoint::stand &&
               (i == 0 || path[i - 1].type != c_follow_waypoint::stand ||
                vec3d_distance(path[i - 1].position, path[i].position) > max_spacing) &&
               is_beach(context.physics, character, path[i].position);
    };
    uint32_t next = 0;
    while (next < path.size() && !leads_out(path[next]) && !is_landing(next))
        ++next;
    if (next == path.size() && is_leader_ashore)
    {
        const c_scene_object_character& leader = *find_chain_head(character);
        const bool is_on_foot = !leader.is_seated() && !leader.is_on_ladder();
        if (is_on_foot && !leader.is_grounded) // jumping
            return;
        if (!is_on_foot || leader.ground.vehicle_id != 0 ||
            !is_beach(context.physics, character, leader.get_position()))
            return take_ladder_out_of_water(context, character);
    }
    if (next == 0 && !path.empty()) // on the way there
        return;
    character.follow.approach = true;
    character.follow.stuck_ticks = 0;
    while (next-- > 0)
        path.pop_front();
}

// Lets a follower who is stuck go on from a later waypoint: from where they stand, or else from the first one at their
// height, because they may have fallen from the deck on which the path begins. A ladder is never skipped.
static void rejoin_path(const c_character_context& context, c_scene_object_character& character)
{
    constexpr uint32_t patience = 60; // ticks
    constexpr double max_step = 0.75; // meters
    c_follow_state& follow = character.follow;
    if (follow.stuck_ticks % patience != patience - 1)
        return;
    if (character.is_swimming())
        return leave_water(context, character);
    uint32_t next = find_way_on(character);
    if (next == 0)
    {
        while (next < follow.waypoints.size() && !is_ladder(follow.waypoints[next]) &&
               std::abs(follow.waypoints[next].position.y - character.get_position().y) > max_step)
            ++next;
        if (next == 0 || next == follow.waypoints.size())
            return leap_over_obstacle(context, character);
    }
    follow.stuck_ticks = 0;
    while (next-- > 0)
        follow.waypoints.pop_front();
}

// Returns how fast the follower has to fly to come down at the target.
static float get_flight_speed(const c_scene_object_character& character, const mm_vec3d& target)
{
    const mm_vec3d way = target - character.get_position();
    const double rise = character.velocity.y;
    const double duration = (rise + std::sqrt(max(rise * rise - 2 * gravity * way.y, 0.0))) / gravity;
    return static_cast<float>(std::hypot(way.x, way.z) / max(duration, 0.01));
}

// Walks off the head of somebody on whom the follower has landed: towards the leader, or ahead if that is the leader.
static void step_off(c_scene_object_character& character)
{
    constexpr double stride = 2, min_offset = 0.5; // meters
    const mm_vec3d position = character.get_position();
    const mm_vec3d offset = find_chain_head(character)->get_position() - position;
    const double distance = std::hypot(offset.x, offset.z);
    const mm_vec3d way = distance > min_offset
                             ? mm_vec3d{offset.x, 0, offset.z} / distance
                             : mm_vec3d{std::sin(character.look_yaw), 0, std::cos(character.look_yaw)};
    character.set_move_target(/*sprint*/ false, position + way * stride);
}

static void steer(const c_character_context& context, c_scene_object_character& character, double to_leader,
                  const mm_vec3d& target)
{
    if (character.is_swimming())
        character.set_move_target(/*sprint*/ false, swim_around_obstacles(context.physics, character, target));
    else if (character.is_grounded || character.is_on_ladder())
        character.set_move_target(character.follow.waypoints.size() > 8 || to_leader > 2.5, target);
    else
        character.set_move_target(get_flight_speed(character, target) > c_scene_object_character::normal_speed, target);
}

static mm_vec3 get_climbing_velocity(const c_scene_object_character& character)
{
    const mm_physics_scene_object* const object = character.ladder.segment->object;
    if (!object)
        return character.velocity;
    const mm_vec3d offset = character.get_position() - object->transform.columns[3].xyz;
    return character.velocity - object->get_point_velocity(vec3_init_from_vec3d(offset));
}

void rejoin_leader(const c_character_context& context, c_scene_object_character& character)
{
    constexpr double max_distance = 20; // meters
    c_pseudo_object& record = *character.record;
    if (!g_is_server || record.awaited_leader_id == 0)
        return;
    const bool waits = character.char_type == e_char_type::npc && character.action_state == e_character_action::free &&
                       record.pseudo_health > 0 && character.walk.ticks_left == 0;
    const c_scene_object_character* const leader = context.scene.dynamics->find_character(record.awaited_leader_id);
    const bool has_returned = leader && leader->is_player() && leader->record->pseudo_health > 0 &&
                              vec3d_distance(leader->get_position(), character.get_position()) < max_distance;
    if (waits && !has_returned)
        return;
    if (waits)
        context.network.send_to_all<c_server_to_client_event_character_follow_character>(
            leader->peer_id, record.awaited_leader_id, record.id);
    record.awaited_leader_id = 0;
}

void follow_waypoints(const c_character_context& context, c_scene_object_character& character)
{
    constexpr uint32_t max_stuck_ticks = 240;

    c_follow_state& follow = character.follow;
    if (!character.is_following())
        return;
    for (c_follow_waypoint& waypoint : follow.waypoints)
        update_waypoint_position(context.scene, waypoint);
    const bool has_path = !follow.waypoints.empty();
    const mm_vec3d offset = follow.leader->get_position() - character.get_position();
    const mm_vec3d target = get_target(character);
    const double to_leader = vec3d_length(offset);
    const double to_waypoint = has_path ? vec3d_distance(target, character.get_position()) : DBL_MAX;
    if (follow.stuck_ticks > max_stuck_ticks && !waits_in_line(character, to_leader) &&
        !waits_aboard(character, to_leader))
        return give_up(context, character, /*is_stuck*/ true);
    if (follow.stuck_ticks > max_stuck_ticks)
        follow.stuck_ticks = 0;
    if (waits_for_seated_leader(character, to_leader))
        return;
    const bool needs_ladder = has_path && follow.waypoints[0].type == c_follow_waypoint::mount_ladder;
    const bool waits_for_ladder = needs_ladder && to_leader <= headroom;
    const bool moves = wants_to_move(character, to_leader, to_waypoint) &&
                       !(waits_for_ladder && is_at_edge(context.physics, character, target));
    // Without a path, on a long way to the next waypoint and on a long ladder, only the speed shows whether the
    // follower gets on. The way to a ladder may lead around a hull.
    constexpr float slowest = 0.5f; // m/s
    const mm_vec3 way = vec3_init_from_vec3d(target - character.get_position());
    const mm_vec3 heading = vec3_normalized({way.x, 0, way.z});
    const bool gets_on = !has_path ? vec3_length(character.velocity) > slowest
                         : character.is_on_ladder()
                             ? vec3_dot(get_climbing_velocity(character), vec3_normalized(way)) > slowest
                         : needs_ladder ? vec3_length(character.velocity - character.ground_velocity) > slowest
                                        : character.is_swimming() && vec3_dot(character.velocity, heading) > slowest;
    follow.stuck_ticks = moves && !waits_for_ladder && !gets_on ? follow.stuck_ticks + 1 : 0;

    if (min(std::hypot(offset.x, offset.z), to_waypoint) <= max_distance_to_leader)
        follow.approach = false;
    else if (needs_ladder ? to_waypoint > max_swim : !follow.approach || to_leader > max_gap)
        return give_up(context, character, /*is_stuck*/ follow.stuck_ticks > blocked_ticks && to_leader <= max_gap);

    if (character.is_on_somebody && !character.is_on_ladder())
        step_off(character);
    else if (moves)
        steer(context, character, to_leader, target);
    if (has_path && has_reached_waypoint(character, to_leader, to_waypoint))
        take_waypoint(context, character);
    if (moves && is_out_of_step(character))
        leap(context, character);
    take_shortcut(character);
    rejoin_path(context, character);
}
