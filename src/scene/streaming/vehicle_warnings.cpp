#include "scene/streaming/vehicle_warnings.h"

#include "foundation/log.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/component_definition.h"

#include <BulletCollision/CollisionShapes/btCompoundShape.h>

namespace
{

bool fits_a_workbench(const c_scene_vehicle& vehicle)
{
    constexpr mm_vec3 largest_workbenches[] = {{37.5f, 11, 36}, {23.5f, 21.5f, 58.25f}}; // meters
    const mm_vec3i extent = vehicle.voxel_max - vehicle.voxel_min;
    return std::ranges::any_of(largest_workbenches,
                               [&](const mm_vec3& bench) {
                                   return extent.x * voxel_size < bench.x && extent.y * voxel_size < bench.y &&
                                          extent.z * voxel_size < bench.z;
                               });
}

uint32_t count_shapes(const c_scene_vehicle& vehicle)
{
    uint32_t count = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        count += static_cast<uint32_t>(body->physics_object->shape->getNumChildShapes());
    return count;
}

uint32_t count_components(const c_scene_vehicle& vehicle, e_component_type type)
{
    uint32_t count = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const auto& component : body->components)
            count += component->definition->type == static_cast<uint32_t>(type);
    return count;
}

void warn_about_parts(mm_network_api& network, const c_vehicle_record& record)
{
    const c_scene_vehicle& vehicle = *record.entry->vehicle;
    using enum e_component_type;
    const struct
    {
        const char* name;
        uint32_t count, most;
    } parts[] = {{"physics bodies", vehicle.bodies.size(), 50},
                 {"physics shapes", count_shapes(vehicle), 2000},
                 {"lights",
                  count_components(vehicle, c_scene_vehicle_component_light) +
                      count_components(vehicle, c_scene_vehicle_component_light_dynamic),
                  50},
                 {"monitors", count_components(vehicle, c_scene_vehicle_component_monitor), 30}};
    const mm_string start = "Performance Warning: A vehicle has loaded that contains a large number of ";
    for (const auto& part : parts)
    {
        if (part.count > part.most)
            send_vehicle_notice(network, record, start + part.name + ".", notification_warning);
    }
}

} // namespace

std::string describe_owner(const c_vehicle_record& record, const mm_network_api& network)
{
    return describe_owner(record.spawner_account, record.parent_mission_path, network);
}

std::string describe_owner(uint64_t account, const mm_string& addon_path, const mm_network_api& network)
{
    if (account != 0)
    {
        const std::optional<c_player_account> owner = network.find_account(account);
        return " of " + (owner && !owner->name.empty() ? std::string(owner->name.c_str())
                                                       : "account " + std::to_string(account));
    }
    if (!addon_path.empty())
        return std::string(" of the addon \"") + addon_path.c_str() + "\"";
    return "";
}

std::string describe_vehicle(const c_vehicle_record& record, const mm_network_api& network)
{
    const mm_string name = record.get_quoted_name();
    return "vehicle " + std::to_string(record.id) + describe_owner(record, network) +
           (name.empty() ? "" : " (" + std::string(name.view()) + ")");
}

mm_string describe_vehicle_to(uint64_t reader, const c_vehicle_record& record, const mm_network_api& network)
{
    const bool is_own = record.spawner_account != 0 && record.spawner_account == reader;
    const mm_string name = record.get_quoted_name();
    return (is_own ? mm_string("your vehicle") : "the vehicle" + mm_string(describe_owner(record, network).c_str())) +
           (name.empty() ? mm_string() : " (" + name + ")");
}

void send_vehicle_notice(mm_network_api& network, const c_vehicle_record& record, const mm_string& message,
                         uint32_t kind)
{
    constexpr uint32_t interval_ticks = 37'500;

    const c_server_to_client_event_add_hud_notification notice =
        make_event<c_server_to_client_event_add_hud_notification>(get_localized_text(e_text::warning), message, kind);
    if (network.take_text(record.spawner_account, message.c_str(), interval_ticks))
    {
        log_line("The players are warned about %s: %s", record.describe_for_log(network).c_str(), message.c_str());
        return network.send_to_all<c_server_to_client_event_add_hud_notification>(notice);
    }
    if (!record.entry->is_first_spawn)
        return;
    for (const std::unique_ptr<mm_network_peer>& peer : network.peers)
        if (peer->steam_id == record.spawner_account)
            peer->send<c_server_to_client_event_add_hud_notification>(notice);
}

void warn_about_loaded_vehicle(mm_network_api& network, const c_vehicle_record& record)
{
    constexpr uint32_t megabyte = 1 << 20;

    const c_scene_vehicle& vehicle = *record.entry->vehicle;
    if (record.is_static || vehicle.is_static)
        return;
    if (!fits_a_workbench(vehicle))
        send_vehicle_notice(network, record,
                            "A vehicle has loaded that was created in a modified version of the game. This is "
                            "not supported and may cause low framerate.",
                            notification_failure);
    warn_about_parts(network, record);
    if (record.file_size > 14 * megabyte)
        send_vehicle_notice(
            network, record,
            "A vehicle has loaded with a large file size (>14MB) and may impact performance or fail to load correctly.",
            notification_failure);
    else if (record.file_size > 10 * megabyte)
        send_vehicle_notice(network, record,
                            "A vehicle has loaded with a large file size (>10MB) and may impact performance.",
                            notification_warning);
}

void report_busy_parts(const c_scene& scene, const mm_network_api& network)
{
    for (const uint32_t id : scene.local_vehicles->part_events.take_excessive_vehicles())
        if (const c_vehicle_record* const record = scene.vehicles->find_record(id))
            log_once("[WARNING] The parts of %s change so often that the players see only some of the changes.",
                     record->describe_for_log(network).c_str());
}
