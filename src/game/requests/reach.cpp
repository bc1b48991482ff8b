#include "game/requests/reach.h"

#include "characters/character.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/network_api.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

bool is_near(const mm_network_peer& sender, const mm_vec3d& point, double max_distance)
{
    if (sender.is_loopback)
        return true;
    if (!sender.character)
        return false;
    // After a teleport, the client reports its new position before the character arrives there.
    return vec3d_distance(sender.character->get_position(), point) < max_distance ||
           (sender.has_transform && vec3d_distance(sender.world_position, point) < max_distance);
}

mm_vec3d to_server_position(const mm_network_peer& sender, const mm_vec3d& shown)
{
    return limit_position(sender.is_loopback ? shown : shown + sender.vehicle_lead);
}

mm_vec3 limit_thrown_velocity(const mm_network_peer& sender, const mm_vec3& sent, float throw_speed)
{
    if (sender.is_loopback)
        return sent;
    const float speed = c_scene_object_character::max_own_speed + throw_speed;
    const c_scene_object_character* const character = sender.character ? sender.character->get_character() : nullptr;
    return character ? character->limit_velocity(sent, speed) : vec3_normalized(sent) * min(vec3_length(sent), speed);
}
