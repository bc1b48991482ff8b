#include "game/machinery/machinery_updates.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/random.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/framework/work_share.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

// Adds one unit to the part's store and sends the new amount. Returns false if there is no room.
static bool store_material(mm_network_api& network, const c_scene_vehicle_component_steam& part, uint32_t material)
{
    if (material >= c_vehicle_coal_island::material_count || !part.has_room())
        return false;
    const int32_t amount = ++part.coal_island->amount[material];
    network.send_to_remote_peers<c_server_to_client_event_set_vehicle_hopper_level>(
        no_peer_id, part.get_address(), static_cast<float>(amount), static_cast<int32_t>(material));
    return true;
}

static mm_vec3d normalize_or_x(const mm_vec3d& v)
{
    const double length = std::sqrt(vec3d_dot(v, v));
    return length > 0 ? v / length : mm_vec3d{1, 0, 0};
}

static void mine_unit(mm_network_api& network, c_mineral_rock& rock, uint32_t rock_index, const c_drill_head& head)
{
    constexpr float work_per_unit = 120;
    --rock.count;
    rock.cooldown = work_per_unit;
    network.send_to_remote_peers<c_server_to_client_event_sync_mineral_deposit>(static_cast<uint16_t>(rock_index),
                                                                                static_cast<int32_t>(rock.count));
    if (store_material(network, *head.drill, static_cast<uint32_t>(rock.type)))
        return;
    c_client_to_server_request_spawn_coal request;
    request.position = head.base_point + normalize_or_x(head.head_point - head.base_point) * 0.5;
    request.velocity =
        vec3_init_from_vec3d(normalize_or_x(rock.transform.columns[1].xyz)) * random_range_f32(3.25f, 7.75f);
    request.ore_kind = rock.type;
    request.vehicle_id = head.drill->body->vehicle->vehicle_id;
    send_record<c_client_to_server_request_spawn_coal>(network.requests, std::move(request));
}

void update_mineral_mining(c_scene& scene, mm_network_api& network)
{
    constexpr float max_work_per_tick = 10;
    std::erase_if(scene.machinery->drill_heads, [](const auto& head) { return !head->drill; });
    if (scene.machinery->drill_heads.empty())
        return;
    mm_ring_queue<c_mineral_rock>& rocks = scene.mineral_manager->rocks;
    for (uint32_t i = 0; i < rocks.size(); ++i)
    {
        c_mineral_rock& rock = rocks[i];
        if (rock.count == 0)
            continue;
        for (const std::shared_ptr<c_drill_head>& head : scene.machinery->drill_heads)
        {
            if (rock.count == 0 || !rock.contains(head->head_point))
                continue;
            head->in_deposit = true;
            if (rock.cooldown > 0.1f)
                rock.cooldown -= min(min(std::abs(head->drill->drill_speed), rock.cooldown), max_work_per_tick);
            else
                mine_unit(network, rock, i, *head);
        }
    }
}

void collect_loose_resources(c_scene& scene, mm_network_api& network)
{
    c_search_turns& turns = scene.env_data->get_turns(e_emitter_search::funnels);
    for (const mm_shared_ptr<c_scene_steam_entry>& funnel : scene.env_data->steam_entries)
    {
        if (!funnel || !funnel->component ||
            !turns.take(funnel->component->body->vehicle->get_owner_key(), scene.env_data->object_points.size()))
            continue;
        const mm_mat4d to_funnel = mat4d_inverse(funnel->transform);
        for (const mm_shared_ptr<c_scene_object_point>& piece : scene.env_data->object_points)
        {
            if (!piece || !piece->object || piece->object->is_marked_for_removal() ||
                !(funnel->accepted_types >> (piece->resource_type & 31) & 1))
                continue;
            const mm_vec3d local = to_funnel * piece->position;
            const bool is_inside =
                vec3d_max(local, funnel->box.min) == local && vec3d_min(local, funnel->box.max) == local;
            if (is_inside && store_material(network, *funnel->component->as_steam(), piece->resource_type))
                piece->object->mark_for_removal();
        }
    }
}
