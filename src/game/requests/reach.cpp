#include "game/requests/reach.h"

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
