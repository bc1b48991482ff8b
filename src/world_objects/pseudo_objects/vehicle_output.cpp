#include "world_objects/pseudo_objects/vehicle_output.h"

#include "network/account_budget.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static void make_room_for_output(const c_pseudo_object_table& table, uint64_t creator_key, e_dynamic_object_type type)
{
    uint32_t count = 0;
    c_pseudo_object* oldest = nullptr;
    for (c_pseudo_object* const object : table.live_objects)
    {
        if (object->type != type || object->creator_vehicle_id == 0 || object->get_creator_key() != creator_key ||
            object->is_marked_for_removal())
            continue;
        ++count;
        oldest = oldest ? oldest : object;
    }
    if (count >= c_account_budget::max_loose_objects)
        oldest->mark_for_removal();
}

c_pseudo_object& add_vehicle_object(c_scene& scene, const mm_network_api& network, uint32_t vehicle_id,
                                    const mm_mat4d& transform, e_dynamic_object_type type)
{
    c_pseudo_object& added = scene.dynamics->add_object(transform, type);
    added.creator_vehicle_id = vehicle_id;
    if (const c_vehicle_record* const vehicle = scene.vehicles->find_record(vehicle_id))
    {
        added.creator_account = vehicle->spawner_account;
        added.parent_mission_path = vehicle->parent_mission_path;
    }
    if (const mm_network_peer* const owner = network.find_joined_account(added.creator_account))
        added.creator_address = owner->address;
    if (type != e_dynamic_object_type::drill_rod)
        make_room_for_output(*scene.dynamics, added.get_creator_key(), type);
    return added;
}
