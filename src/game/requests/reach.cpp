#include "game/requests/reach.h"

#include "characters/character.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "game/characters/equipment.h"
#include "network/network_api.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static constexpr double farthest_way = 100;  // meters; a longer one is a teleport
static constexpr double fastest_flight = 16; // meters per tick; 1000 m/s
static constexpr int arrival_ticks = 15;     // longer than the period of the relayed positions

bool is_arriving(const mm_network_peer& player)
{
    return !player.is_loopback && player.recent_way > farthest_way;
}

void travel_to(mm_network_peer& player, const mm_vec3d& place)
{
    player.recent_way = min(player.recent_way + vec3d_distance(player.sync_position, place),
                            farthest_way + fastest_flight * arrival_ticks);
    if (!is_arriving(player))
        player.sync_position = place;
}

void continue_arrival(mm_network_peer& player)
{
    player.recent_way = max(player.recent_way - fastest_flight, 0.0);
}

bool is_near(const mm_network_peer& sender, const mm_vec3d& point, double max_distance)
{
    // The character itself follows the reports late, through each place that was ever claimed.
    return sender.is_loopback ||
           (sender.character && !is_arriving(sender) && vec3d_distance(sender.sync_position, point) < max_distance);
}

bool is_inside(const mm_aabb& box, const mm_vec3d& point)
{
    mm_ray_hit unused;
    return segment_box_hit(box, {point, point}, unused);
}

mm_vec3d to_server_position(const mm_network_peer& sender, const mm_vec3d& shown)
{
    return limit_position(sender.is_loopback ? shown : shown + sender.vehicle_lead);
}

mm_vec3d find_release_point(mm_physics_scene& physics, const mm_network_peer& sender, const mm_vec3d& shown)
{
    constexpr double longest_reach = 5; // meters; the character follows its client's reports a little late
    const mm_vec3d point = to_server_position(sender, shown);
    const c_scene_object_character* const character = sender.character ? sender.character->get_character() : nullptr;
    if (sender.is_loopback)
        return point;
    const mm_vec3d head = character ? character->get_head_position() : sender.sync_position;
    if (vec3d_distance(head, point) > longest_reach)
        return head;
    return character ? get_release_point(physics, *character, point) : point;
}

mm_vec3 limit_thrown_velocity(const mm_network_peer& sender, const mm_vec3& sent, float throw_speed)
{
    if (sender.is_loopback)
        return sent;
    const float speed = c_scene_object_character::max_own_speed + throw_speed;
    const c_scene_object_character* const character = sender.character ? sender.character->get_character() : nullptr;
    return character ? character->limit_velocity(sent, speed) : vec3_normalized(sent) * min(vec3_length(sent), speed);
}
