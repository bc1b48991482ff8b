#include "game/requests/vehicle_spawner.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "game/interaction/interaction_rules.h"
#include "game/requests/request_table.h"
#include "game/requests/workbench.h"
#include "logic/blocks/logic_gate.h"
#include "logic/links/logic_node_definition.h"
#include "logic/microprocessor/components/function_components.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "network/events/interface_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/peer_data.h"
#include "network/player_text.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/oil_rig.h"

namespace
{
// What costs as much as a body. In the physics, a wheel or a sensor volume does, and a rope costs more. So many other
// parts need as much memory, and as much time in each tick and whenever the vehicle is saved.
constexpr uint32_t bodies_per_rope = 4;
constexpr uint32_t bodies_per_drill_rod = 16; // a storage's; rods are long, and collide with all rods around them
constexpr uint32_t bodies_per_monitor = 2;    // players' graphics cards store its images, up to 300 KB
constexpr uint32_t working_components_per_body = 20, compartments_per_body = 20, components_per_body = 2000,
                   program_nodes_per_body = 200, text_length_per_body = 128 << 10;
constexpr const char* too_many_parts = "it has too many bodies, ropes, wheels, compartments and other working parts";

// Of all formulas of a vehicle, in characters. The editor takes 128 for each, and a compiled one needs about 100 bytes
// for each character.
constexpr uint64_t max_formula_length = 500'000;

constexpr size_t max_description_length = 1000; // bytes; longer ones would cover the editor

void log_refused_vehicle(uint16_t peer_id, const mm_string& name, const char* reason)
{
    log_line("The vehicle of player %u (%s) is refused: %s.", peer_id, name.c_str(), reason);
}

bool has_too_many_xml_nodes(const mm_buffer& text)
{
    uint32_t elements = 0, attributes = 0;
    for (uint32_t i = 0; i + 1 < text.size; ++i)
    {
        const bool is_text_node = text.data[i] == '>' && text.data[i + 1] > ' ' && text.data[i + 1] != '<';
        elements += (text.data[i] == '<' && text.data[i + 1] != '/') || is_text_node;
        attributes += text.data[i] == '=';
    }
    return elements > c_vehicle_spawner::max_xml_elements || attributes > c_vehicle_spawner::max_xml_attributes;
}

uint64_t get_formula_length(const c_microprocessor_component_group& group)
{
    uint64_t length = 0;
    for (const std::unique_ptr<c_microprocessor_component_base>& component : group.components)
        if (const auto* const formula = dynamic_cast<const c_microprocessor_component_formula_base*>(component.get()))
            length += formula->expression.length();
    for (const std::unique_ptr<c_microprocessor_component_group>& child : group.groups)
        length += get_formula_length(*child);
    return length;
}

uint64_t get_formula_length(const c_scene_vehicle& vehicle)
{
    uint64_t length = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
            if (const auto* const microprocessor = component->as_microprocessor())
                length += get_formula_length(microprocessor->design.group);
            else if (const auto* const gate = dynamic_cast<c_scene_vehicle_component_logic_gate*>(component.get()))
                length += gate->property_text.length();
    return length;
}

// Every distant part would keep the islands around it loaded. The limit is longer than any workbench.
bool is_scattered(const c_scene_vehicle& vehicle)
{
    constexpr float max_distance = 250; // meters
    const auto get_place = [](const std::unique_ptr<c_scene_vehicle_body>& body)
    { return body->initial_local_transform.columns[3].xyz; };
    return std::ranges::any_of(vehicle.bodies, [&](const std::unique_ptr<c_scene_vehicle_body>& body)
                               { return vec3_distance(get_place(body), get_place(vehicle.bodies[0])) > max_distance; });
}

// Returns the number of inputs and outputs in a microcontroller's program.
uint64_t count_program_nodes(const c_microprocessor_component_group& group)
{
    uint64_t count = 0;
    for (const auto* const components : {&group.components, &group.bridges})
        for (const std::unique_ptr<c_microprocessor_component_base>& component : *components)
            count += component->inputs.size() + component->outputs.size();
    for (const std::unique_ptr<c_microprocessor_component_group>& child : group.groups)
        count += count_program_nodes(*child);
    return count;
}

// Returns the number of bodies, and of what costs as much. Leaves out the compartments.
uint32_t count_bodies(const c_scene_vehicle& vehicle)
{
    const auto is_rope = [](const c_vehicle_logic_node_link& link) { return link.type == e_logic_node_type::rope; };
    uint32_t bodies = vehicle.bodies.size() +
                      static_cast<uint32_t>(std::ranges::count_if(vehicle.logic_node_links, is_rope)) * bodies_per_rope;
    uint32_t working_components = 0, components = 0;
    uint64_t program_nodes = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        components += body->components.size();
        for (c_scene_vehicle_component_dynamic_base* const component : body->dynamic_components)
        {
            bodies += component->get_physics_object_count();
            if (const auto* const rig = component->as_oil_rig(); rig && rig->has_spawn_rod)
                bodies += bodies_per_drill_rod;
            if (component->as_monitor())
                bodies += bodies_per_monitor;
            ++working_components;
            if (const auto* const microprocessor = component->as_microprocessor())
                program_nodes += count_program_nodes(microprocessor->design.group);
        }
    }
    return bodies + working_components / working_components_per_body + components / components_per_body +
           static_cast<uint32_t>(program_nodes / program_nodes_per_body);
}

// Returns the amount that was taken.
int32_t charge_for_vehicle(c_game_data& game_data, uint64_t account, int64_t price)
{
    if (get_game_mode_settings().infinite_money)
        return 0;
    game_data.charge(account, static_cast<int32_t>(price));
    return static_cast<int32_t>(price);
}

// The refund is the whole price, so the debt must have room for all of it.
bool can_be_charged(const c_game_data& game_data, int64_t price)
{
    return get_game_mode_settings().infinite_money ||
           price <= std::min<int64_t>(INT32_MAX, int64_t{game_data.currency} - INT32_MIN);
}
} // namespace

struct c_vehicle_spawner::order
{
    // Runs on "vehicle_save". Returns the reason for a refusal, or null.
    const char* read(c_vehicle_component_definition_library& definitions)
    {
        mm_buffer sent;
        if (!decompress_peer_data(message.vehicle_data, sent))
            return "its data is damaged or too large";
        if (has_too_many_xml_nodes(sent))
            return "it has too many XML nodes";
        constexpr uint32_t flags = 1 << c_vehicle_serialize_context::design;
        uint32_t dynamic_components_left = max_body_count * working_components_per_body;
        c_scene_vehicle vehicle({});
        if (!vehicle.read(
                {.library = &definitions, .flags = flags, .dynamic_components_left = &dynamic_components_left}, sent,
                e_archive_format::xml))
            return "it can't be read";
        if (dynamic_components_left == 0)
            return too_many_parts;
        if (vehicle.bodies.size() > max_body_count)
            return "it has too many bodies";
        vehicle.drop_invalid_parts();
        if (vehicle.bodies.empty())
            return "it has no components";
        if (get_formula_length(vehicle) > max_formula_length)
            return "its formulas are too long";
        if (is_scattered(vehicle))
            return "its parts are too far apart";

        mm_mat4d transform = message.transform;
        mat4d_get_translation(transform) = limit_position(mat4d_get_translation(transform));
        area = get_vehicle_area(vehicle, transform);
        mm_aabb bounds;
        vehicle.update_body_bounds();
        vehicle.get_bounds(bounds);
        mm_aabb voxels;
        vehicle.get_voxel_bounds(voxels);
        if (workbench_area &&
            (!lies_at_workbench({transform, bounds}, *workbench_area) ||
             !fits_zone(voxels.max - voxels.min, workbench_area->local_box.max - workbench_area->local_box.min)))
            return "it doesn't fit into the workbench or isn't there";
        bill = c_vehicle_bill(vehicle);
        body_count = count_bodies(vehicle);
        if (body_count > max_body_count)
            return too_many_parts;
        uint32_t compartments = 0;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        {
            body->build_hull(vehicle_id);
            compartments += body->simulation.compartments.size();
        }
        body_count += compartments / compartments_per_body;
        if (body_count > max_body_count)
            return too_many_parts;
        vehicle.is_static &= may_be_static;
        if (vehicle.authors.empty())
            vehicle.authors.push_back({account, player_name}); // players' maps show the first author
        vehicle.description = clean_vehicle_name(vehicle.description, max_description_length); // others may read it
        text = vehicle.write_text(flags); // only the design is kept, not the state that the player claims
        text.remove_malformed_utf8();     // in names and labels; XML character references can make it, too
        body_count = std::max(body_count, text.length() / text_length_per_body);
        file_size = text.length();
        if (!can_be_sent(vehicle, text, definitions))
            return "it is too large to be shown to other players. Use fewer parts, or simpler microcontrollers";
        return nullptr;
    }

    mm_file_system& files;
    mm_network_api& network;
    const c_network_message_client_to_server_request_spawn_vehicle message;
    const uint16_t peer_id;
    const mm_string player_name;
    const uint64_t account;
    const bool is_admin;
    const bool may_be_static;
    const std::optional<mm_oriented_box> workbench_area; // none if the vehicle may be anywhere
    const std::vector<uint32_t> unseen_vehicles;         // announced, but not loaded by the player's client
    const uint32_t request_tick;

    const char* refusal = nullptr;
    mm_oriented_box area;
    c_vehicle_bill bill;
    uint32_t body_count = 0, file_size = 0;
    mm_string text;
    uint32_t vehicle_id = 0;
};

mm_oriented_box get_vehicle_area(const c_scene_vehicle& vehicle, const mm_mat4d& transform)
{
    constexpr mm_vec3d half_voxel = {voxel_size / 2, voxel_size / 2, voxel_size / 2};
    mm_aabb voxels;
    vehicle.get_voxel_bounds(voxels);
    return {transform, {voxels.min * double{voxel_size} - half_voxel, voxels.max * double{voxel_size} + half_voxel}};
}

bool c_vehicle_spawner::take_place(const placement& wanted, uint32_t request_tick,
                                   const std::vector<uint32_t>& unseen_vehicles)
{
    constexpr uint32_t kept_ticks = 3600; // a client that hangs for longer is disconnected
    // Because of one player, in that time. Two who take turns editing and spawning need at least 12 s for each.
    constexpr int max_refusals = 4;
    const auto get_age = [&](uint32_t network_tick) { return wanted.network_tick - network_tick; };
    std::erase_if(placements,
                  [&](const placement& other)
                  {
                      const c_vehicle_record* const record = scene.vehicles->find_record(other.vehicle_id);
                      return other.vehicle_id == wanted.vehicle_id || !record || record->remove_requested ||
                             get_age(other.network_tick) > kept_ticks;
                  });
    std::erase_if(refusals, [&](const auto& refusal) { return get_age(refusal.second) > kept_ticks; });
    const auto is_unseen = [&](const placement& other)
    {
        const auto age_at_request = static_cast<int32_t>(request_tick - other.network_tick); // negative if it is newer
        const c_vehicle_record& record = *scene.vehicles->find_record(other.vehicle_id);
        const bool is_loading = (record.is_first_spawn || record.is_awaiting_reset) &&
                                !scene.local_vehicles->find_vehicle(other.vehicle_id);
        return age_at_request <= static_cast<int32_t>(load_ticks) || is_loading ||
               std::ranges::count(unseen_vehicles, other.vehicle_id) > 0;
    };
    const auto count_refusals = [&](const placement& other) // because of what the same player has put there before
    {
        const auto is_counted = [&](const auto& refusal)
        {
            const auto& [account, other_account, placement_tick] = refusal.first;
            return account == wanted.account && other_account == other.account && placement_tick != other.network_tick;
        };
        return std::ranges::count_if(refusals, is_counted);
    };
    const auto is_in_the_way = [&](const placement& other)
    {
        return (wanted.is_return || other.is_return || other.account != wanted.account) && is_unseen(other) &&
               count_refusals(other) < max_refusals && oriented_box_overlap(other.area, wanted.area);
    };
    const auto other = std::ranges::find_if(placements, is_in_the_way);
    if (other == placements.end())
    {
        placements.push_back(wanted);
        return true;
    }
    if (refusals.try_emplace({wanted.account, other->account, other->network_tick}, wanted.network_tick).second)
        log_line("Vehicle %u, which account %s has just put there, is in the way of account %s.", other->vehicle_id,
                 std::to_string(other->account).c_str(), std::to_string(wanted.account).c_str());
    return false;
}

bool c_vehicle_spawner::has_just_returned(uint32_t vehicle_id, uint32_t network_tick) const
{
    return std::ranges::any_of(placements,
                               [&](const placement& other) {
                                   return other.vehicle_id == vehicle_id && other.is_return &&
                                          network_tick - other.network_tick <= load_ticks;
                               });
}

void report_refused_vehicle(mm_network_peer& sender,
                            const c_network_message_client_to_server_request_spawn_vehicle& message, const char* reason)
{
    const bool is_from_editor = !message.edit_grid_id.empty();
    log_refused_vehicle(sender.peer_id, sender.name, reason);
    warn(sender, mm_string(spawn_refusal_start) + reason + "." + (is_from_editor ? " " + get_autosave_hint() : ""));
}

static std::vector<uint32_t> find_unseen_vehicles(const mm_network_peer& peer)
{
    std::vector<uint32_t> ids;
    for (const c_peer_vehicle& known : peer.loaded_vehicles)
        if (!known.has_baseline)
            ids.push_back(known.vehicle_id);
    return ids;
}

void c_vehicle_spawner::request(mm_file_system& files, mm_network_api& network, mm_network_peer& sender,
                                c_network_message_client_to_server_request_spawn_vehicle&& message)
{
    std::deque<order_ptr>& waiting = orders[sender.steam_id];
    if (waiting.size() >= max_waiting_spawns)
        return report_refused_vehicle(sender, message, "too many spawns are in progress");
    // An empty name stands for the one that the edited vehicle had.
    if (const mm_string name = std::exchange(sender.workbench_vehicle_name, {}); message.vehicle_name.empty())
        message.vehicle_name = name;
    else if (message.vehicle_name == message.no_name)
        message.vehicle_name = "";
    const bool is_admin = sender.is_admin || sender.is_loopback;
    // On other workbenches, a file that says so could trap players permanently.
    const c_workbench workbench = find_workbench(scene, message.edit_grid_position, message.edit_grid_id);
    const bool may_be_static = is_admin || (workbench && workbench.grid->is_static);
    // Nobody could take a vehicle back that is too large for its workbench.
    std::optional<mm_oriented_box> workbench_area;
    if (workbench && !may_ask(sender, e_request_right::world))
        workbench_area = get_area(*workbench.grid);
    waiting.push_back(
        order_ptr(new order{files, network, std::move(message), sender.peer_id, sender.name, sender.steam_id, is_admin,
                            may_be_static, workbench_area, find_unseen_vehicles(sender), network.network_tick}));
    if (waiting.size() == 1)
        start_reading(waiting.front());
}

void c_vehicle_spawner::start_reading(const order_ptr& spawn)
{
    scene.local_vehicles->jobs.start(
        *scene.local_vehicles->save_thread,
        [spawn, &definitions = *scene.tech_tree] { spawn->refusal = spawn->read(definitions); },
        [this, spawn] { start_writing(spawn); });
}

// The streaming thread also writes the saves, so it never changes the working folder while that is being copied.
void c_vehicle_spawner::start_writing(const order_ptr& spawn)
{
    if (const char* const objection = find_objection(*spawn))
        return end(*spawn, objection);
    spawn->vehicle_id = scene.vehicles->reserve_id();
    scene.local_vehicles->jobs.start(
        *scene.streaming_thread,
        [spawn]
        {
            if (!spawn->files.write_user_text_file_bin(get_vehicle_file_path(spawn->vehicle_id),
                                                       std::exchange(spawn->text, {})))
                spawn->refusal = "its file can't be written";
        },
        [this, spawn] { complete(spawn); });
}

void c_vehicle_spawner::complete(const order_ptr& spawn)
{
    const char* objection = find_objection(*spawn); // others may have spent the money meanwhile
    if (!objection && !take_place({spawn->area, spawn->vehicle_id, spawn->account, false, spawn->network.network_tick},
                                  spawn->request_tick, spawn->unseen_vehicles))
        objection = "another vehicle has just been put there";
    if (objection)
    {
        delete_vehicle_files_later(scene, spawn->files, spawn->vehicle_id);
        return end(*spawn, objection);
    }
    const c_network_message_client_to_server_request_spawn_vehicle& message = spawn->message;
    mm_mat4d transform = message.transform;
    mat4d_get_translation(transform) = limit_position(mat4d_get_translation(transform));
    c_vehicle_record& record = scene.vehicles->add_record(transform, spawn->vehicle_id);
    record.edit_grid_id = message.edit_grid_id;
    record.edit_grid_position = limit_position(message.edit_grid_position);
    const c_workbench workbench = find_workbench(scene, record);
    if (workbench)
        record.edit_grid_position = workbench.grid->get_position();
    record.source_path = clean_vehicle_name(message.vehicle_name);
    record.spawner_account = spawn->account;
    record.is_free = get_game_mode_settings().infinite_money;
    record.spawned_body_count = spawn->body_count;
    record.spawned_file_size = spawn->file_size;
    const uint32_t now = spawn->network.network_tick;
    std::erase_if(spawn_ticks, [&](const auto& entry)
                  { return now - entry.second >= new_vehicle_ticks || !scene.vehicles->find_record(entry.first); });
    spawn_ticks[record.id] = now;
    move_characters_out(scene, spawn->network, spawn->area, record);

    c_game_data& game_data = *scene.game_data;
    const int32_t charged = charge_for_vehicle(game_data, spawn->account, spawn->bill.get_price());
    spawn->network.send_to_all<c_server_to_client_event_set_currency>(game_data.currency, game_data.research_points);
    if (workbench)
        send_workbench_inventory(scene, spawn->network, workbench);
    log_line("Peer %u (%s, account %s) spawned %s for $%d at x %.0f m, z %.0f m.", spawn->peer_id,
             spawn->player_name.c_str(), std::to_string(spawn->account).c_str(), record.get_log_name().c_str(), charged,
             record.get_position().x, record.get_position().z);
    scene.scripts->call_on_vehicle_spawn(record.id, spawn->peer_id, record.get_position(), charged);
    end(*spawn, nullptr);
}

uint32_t c_vehicle_spawner::count_new_vehicles(uint64_t account, uint32_t network_tick) const
{
    const auto is_counted = [&](const auto& entry)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(entry.first);
        return network_tick - entry.second < new_vehicle_ticks && record && !record->remove_requested &&
               record->spawner_account == account;
    };
    return static_cast<uint32_t>(std::ranges::count_if(spawn_ticks, is_counted));
}

// Returns null if the vehicle may be bought. Where everything is unlocked, players may run into debt.
const char* c_vehicle_spawner::find_objection(const order& spawn) const
{
    if (spawn.refusal)
        return spawn.refusal;
    uint32_t body_count = spawn.body_count;
    const auto get_counted_size = [](uint64_t size)
    { return std::max(size, c_vehicle_record_list::min_counted_file_size); };
    uint64_t file_size = get_counted_size(spawn.file_size);
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (record->spawner_account != spawn.account || record->remove_requested)
            continue;
        file_size += get_counted_size(record->spawned_file_size);
        if (!record->is_unreadable && (record->entry || record->is_first_spawn))
            body_count += record->spawned_body_count;
    }
    if (body_count > c_vehicle_record_list::max_bodies_per_account && !spawn.is_admin)
        return "the limit of bodies per player is reached";
    if (file_size > c_vehicle_record_list::max_file_size_per_account && !spawn.is_admin)
        return "the limit of vehicles per player is reached";
    if (!spawn.is_admin && count_new_vehicles(spawn.account, spawn.network.network_tick) >= max_new_vehicles)
        return "30 of your vehicles are less than 10 minutes old. Take one into a workbench, or wait";

    const c_workbench workbench = find_workbench(scene, spawn.message.edit_grid_position, spawn.message.edit_grid_id);
    if (!spawn.is_admin && workbench &&
        count_blocking_vehicles(scene, workbench, spawn.account) >= max_vehicles_at_workbench)
        return "too many of your vehicles are at this workbench";
    if (spawn.workbench_area && workbench && covers_terminal(spawn.area, workbench))
        return "it would keep others away from the workbench";

    const c_game_mode_settings& rules = get_game_mode_settings();
    if (!can_be_charged(*scene.game_data, spawn.bill.get_price()))
        return "it costs too much";
    if (rules.unlock_all_components)
        return rules.infinite_money || spawn.is_admin ||
                       scene.game_data->get_debt_after(spawn.account, spawn.bill.get_price()) <= max_debt
                   ? nullptr
                   : "your vehicles would put the shared money more than $5,000,000 into debt. Take some back "
                     "into a workbench, or earn money";
    if (spawn.bill.has_locked_component())
        return "it has components that aren't unlocked";
    return !rules.infinite_money && spawn.bill.get_price() > scene.game_data->currency ? "it costs too much" : nullptr;
}

void c_vehicle_spawner::end(const order& spawn, const char* refusal)
{
    if (refusal)
    {
        mm_network_peer* const player = spawn.network.find_joined_peer(spawn.peer_id);
        if (player && player->steam_id == spawn.account) // or the player has left, and another one has the id
        {
            player->workbench_vehicle_name = clean_vehicle_name(spawn.message.vehicle_name); // for the next attempt
            report_refused_vehicle(*player, spawn.message, refusal);
        }
        else
            log_refused_vehicle(spawn.peer_id, spawn.player_name, refusal);
    }
    const auto waiting = orders.find(spawn.account);
    waiting->second.pop_front();
    if (waiting->second.empty())
        orders.erase(waiting);
    else
        start_reading(waiting->second.front());
}
