// Requests to download, spawn, reset and remove vehicles. The request table has already checked the sender's rights.
#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "game/game_logic.h"
#include "game/requests/request_handlers.h"
#include "network/events/interface_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/peer_data.h"
#include "network/requests/interaction_requests.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/world_sync.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/component_definition.h"

#include <cstdio>

namespace
{
constexpr uint32_t max_body_count = 1024; // load and tick time grow with the number of body pairs

struct vehicle_bill
{
    uint64_t component_count = 0;
    int64_t price = 0;
    bool has_locked_component = false;
};

// Counts and prices the components. Those not for sale are free or come with another component.
vehicle_bill make_bill(const c_scene_vehicle& vehicle)
{
    constexpr uint32_t not_for_sale =
        component_flag_is_second_half | component_flag_not_researched | component_flag_is_hidden;
    vehicle_bill bill;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        bill.component_count += body->components.size();
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
        {
            const c_vehicle_component_definition& definition = *component->definition;
            if (definition.flags & not_for_sale)
                continue;
            bill.price += definition.value;
            bill.has_locked_component |= !definition.unlocked && !definition.is_microprocessor();
        }
    }
    return bill;
}

// Returns why the vehicle is refused, or null. With all components unlocked, players may go into debt.
const char* find_objection(const c_scene_vehicle& vehicle, const vehicle_bill& bill, int32_t currency)
{
    const c_game_mode_settings& rules = get_game_mode_settings();
    if (bill.component_count == 0)
        return "it has no components";
    if (vehicle.bodies.size() > max_body_count)
        return "it has too many bodies";
    // its XML is stored unchanged, so unknown components can't be dropped
    if (vehicle.is_simplified && vehicle.is_incomplete)
        return "it has components that this server doesn't know";
    if (rules.unlock_all_components)
        return nullptr;
    if (bill.has_locked_component)
        return "it has components that aren't unlocked";
    return !rules.infinite_money && bill.price > currency ? "it costs too much" : nullptr;
}

// Stores the design only, not the state that the player sent. A vehicle with a component that has no class is stored as
// sent, since only its XML holds that component's data.
bool store_new_vehicle(mm_file_system& files, const mm_string& path, c_scene_vehicle& vehicle, const mm_buffer& text)
{
    if (vehicle.is_simplified)
        return files.write_user_text_file_bin(path,
                                              std::string_view(reinterpret_cast<const char*>(text.data), text.size));
    return files.write_user_text_file_bin(path, vehicle.write_text(1 << c_vehicle_serialize_context::design));
}

// Returns the amount charged.
int32_t charge(c_game_data& game_data, int64_t price)
{
    if (get_game_mode_settings().infinite_money)
        return 0;
    const int64_t most = std::min<int64_t>(INT32_MAX, int64_t{game_data.currency} - INT32_MIN);
    const auto charged = static_cast<int32_t>(std::min(price, most));
    game_data.currency -= charged;
    return charged;
}
} // namespace

void report_refused_vehicle(const mm_network_peer& sender, const char* reason)
{
    log_line("The vehicle of player %u (%s) is refused: %s.", sender.peer_id, sender.name.c_str(), reason);
}

void c_game_logic::on_message_spawn_vehicle(mm_file_system& files, mm_network_api& network,
                                            const mm_network_peer& sender,
                                            const c_network_message_client_to_server_request_spawn_vehicle& message)
{
    mm_mat4d transform = message.transform;
    mat4d_get_translation(transform) = limit_position(mat4d_get_translation(transform));
    c_scene_vehicle vehicle(transform);
    mm_buffer text;
    if (!decompress_peer_data(message.vehicle_data, text))
        return report_refused_vehicle(sender, "its data is damaged or too large");
    if (!vehicle.read({scene.tech_tree.get(), nullptr, 1 << c_vehicle_serialize_context::design}, text,
                      e_archive_format::xml))
        return report_refused_vehicle(sender, "it can't be read");
    const vehicle_bill bill = make_bill(vehicle);
    c_game_data& game_data = *scene.game_data;
    if (const char* const objection = find_objection(vehicle, bill, game_data.currency))
        return report_refused_vehicle(sender, objection);

    c_vehicle_record& record = scene.vehicles->add_record(transform);
    if (!store_new_vehicle(files, get_vehicle_file_path(record.id), vehicle, text))
    {
        scene.vehicles->records.pop_back();
        return report_refused_vehicle(sender, "its file can't be written");
    }
    record.edit_grid_id = message.edit_grid_id;
    record.edit_grid_position = limit_position(message.edit_grid_position);
    record.source_path = message.vehicle_name;
    const int32_t charged = charge(game_data, bill.price);
    network.send_to_all<c_server_to_client_event_set_currency>(game_data.currency, game_data.research_points);
    scene.scripts->call_on_vehicle_spawn(record.id, sender.peer_id, record.get_position(), charged);
}

void c_game_logic::on_request_teleport_vehicle(mm_file_system& files, const mm_network_peer& sender,
                                               const c_client_to_server_request_teleport_vehicle& request)
{
    c_vehicle_record* const record = scene.vehicles->find_record(request.vehicle_id);
    if (!record || record->edit_grid_id.empty() || record->remove_requested)
        return;
    scene.range_table->discard_drill_rods(scene, record->id);
    scene.scripts->call_on_vehicle_teleport(record->id, sender.peer_id, record->get_position());
    record->is_first_spawn = true;
    record->transform = record->initial_transform;
    if (record->entry)
        record->entry->remove_requested = true;
    files.delete_user_path(get_vehicle_state_file_path(record->id), false);
    if (request.remove && !std::exchange(record->remove_requested, true))
        scene.scripts->call_on_vehicle_despawn(record->id, c_playlist_script_host::no_peer);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_get_vehicle_data& request)
{
    send_vehicle_data(session.scene, session.platform.file_system, request.vehicle_id, sender);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_get_vehicle_state& request)
{
    send_vehicle_state(session.scene, request.vehicle_id, sender);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_teleport_vehicle& request)
{
    session.logic.on_request_teleport_vehicle(session.platform.file_system, sender, request);
}
