// The requests that take vehicles back into workbenches, or reset them there. The request table has already checked the
// sender's rights. A vehicle whose removal has been requested counts as gone.
#include "game/requests/workbench.h"

#include "characters/carriers.h"
#include "characters/character.h"
#include "foundation/io/file_system.h"
#include "foundation/io/state_file.h"
#include "game/characters/attachments.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_rules.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/events/character_control_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "platform/platform.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/arrival.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "scene/objects/area_objects.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "scene/streaming/first_spawn_fill.h"
#include "scene/streaming/lost_vehicles.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/world_sync.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_price.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{
// Returns null for the vehicles that belong to islands and addons, which players can't edit, return or remove.
c_vehicle_record* find_workbench_vehicle(const c_scene& scene, uint32_t vehicle_id)
{
    c_vehicle_record* const record = scene.vehicles->find_record(vehicle_id);
    return record && record->has_workbench() && !record->remove_requested ? record : nullptr;
}

std::vector<c_vehicle_record*> find_records(const c_scene& scene,
                                            const std::vector<c_vehicle_local_container_entry*>& entries)
{
    std::vector<c_vehicle_record*> found;
    for (const c_vehicle_local_container_entry* const entry : entries)
    {
        if (c_vehicle_record* const record = scene.vehicles->find_record(entry->vehicle_id);
            record && !record->remove_requested)
            found.push_back(record);
    }
    return found;
}

// Returns the loaded vehicles that overlap the grid.
std::vector<c_vehicle_record*> find_vehicles_on(const c_scene& scene, const c_scene_object_edit_grid& grid)
{
    return find_records(scene, find_vehicles_in(*scene.local_vehicles, get_area(grid)));
}

// Returns the space of the terminal and of whoever uses it.
mm_oriented_box get_area(const c_scene_object_interactable& terminal)
{
    constexpr double standing_room = 0.75; // meters; the grids begin 0.95 m away
    const mm_vec3d half_size =
        vec3d_init_from_vec3(terminal.size / 2) + mm_vec3d{standing_room, standing_room, standing_room};
    return {terminal.transform, {-half_size, half_size}};
}

// Returns the loaded vehicles that overlap the workbench's grid, or keep players away from its terminal.
std::vector<c_vehicle_record*> find_blocking_vehicles(const c_scene& scene, const c_workbench& workbench)
{
    std::vector<c_vehicle_record*> found = find_vehicles_on(scene, *workbench.grid);
    if (const c_scene_object_interactable* const terminal = find_workbench_terminal(workbench))
        for (c_vehicle_record* const record :
             find_records(scene, find_vehicles_in(*scene.local_vehicles, get_area(*terminal))))
            if (std::ranges::count(found, record) == 0)
                found.push_back(record);
    return found;
}

// Returns false for a free vehicle that couldn't be spawned again. Then the sender reads that.
bool can_spawn_again(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record)
{
    if (!record.is_free || get_game_mode_settings().infinite_money ||
        c_vehicle_bill(*record.entry->vehicle).get_price() <= session.scene.game_data->currency)
        return true;
    warn(sender, "This vehicle was free, so it isn't refunded. There isn't enough money to spawn it again.");
    return false;
}

// Returns whether the workbench can take the vehicle. If not, the sender reads the reason.
bool can_take(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record,
              const c_workbench& workbench)
{
    mm_network_api& network = session.network;
    const c_scene_vehicle& vehicle = *record.entry->vehicle;
    const char* const obstacle = find_editing_obstacle(network, vehicle, *workbench.grid);
    const bool can_clear_seats = record.spawner_account == sender.steam_id &&
                                 get_difficulty_settings().teleport_vehicle && has_present_occupant(network, vehicle);
    if (obstacle)
        warn(sender, mm_string(obstacle) + (can_clear_seats ? " To put them out, return it on the map (\"" +
                                                                  get_localized_text(e_text::take_to_workbench) + "\")."
                                                            : mm_string()));
    return !obstacle;
}

// Returns where a character stands at a workbench: beyond the +x side of its box, which stands on the ground, or at the
// nearest free place.
mm_vec3d find_place_at_workbench(c_scene& scene, c_pseudo_object* character, const mm_mat4d& transform,
                                 const mm_vec3& size, double distance = 1)
{
    constexpr double clearance = 0.1; // above the ground
    const mm_vec3d beside = {size.x / 2 + distance, c_scene_object_character::half_height + clearance - size.y / 2, 0};
    return find_standing_place(scene, transform * beside, character);
}

bool is_aboard(const c_scene& scene, const mm_network_peer& player, uint32_t vehicle_id)
{
    const c_scene_object_character* const character = player.character ? player.character->get_character() : nullptr;
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    return character && vehicle && is_aboard(*scene.physics, *character, *vehicle);
}

// Returns the other players who are aboard. Deceased and absent players don't count.
std::vector<const mm_network_peer*> find_passengers(const c_session& session, const mm_network_peer& sender,
                                                    uint32_t vehicle_id)
{
    std::vector<const mm_network_peer*> found;
    for (const mm_network_peer* const player : session.network.joined_peers)
        if (player != &sender && is_aboard(session.scene, *player, vehicle_id) &&
            !is_player_absent(session.network, *player->character) &&
            (player->character->pseudo_health > 0 || player->character->pseudo_incapacitated_ticks > 0))
            found.push_back(player);
    return found;
}

mm_string describe_players_aboard(const std::vector<const mm_network_peer*>& players)
{
    std::vector<mm_string> names;
    for (const mm_network_peer* const player : players)
        names.push_back(player->name);
    return describe_passengers(names);
}

// Returns the players aboard from whom the sender can't just take the vehicle. The owner can, because otherwise a thief
// could keep it.
std::vector<const mm_network_peer*> find_defenders(const c_session& session, const mm_network_peer& sender,
                                                   const c_vehicle_record& record)
{
    const bool is_privileged = record.spawner_account == sender.steam_id || may_ask(sender, e_request_right::world);
    return is_privileged ? std::vector<const mm_network_peer*>() : find_passengers(session, sender, record.id);
}

// Returns whether the sender may take the vehicle from the players aboard. If not, the sender reads who they are.
bool may_take_from_passengers(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record)
{
    const std::vector<const mm_network_peer*> defenders = find_defenders(session, sender, record);
    if (!defenders.empty())
        warn(sender,
             describe_players_aboard(defenders) + ". Only the vehicle's owner or an administrator can take it now.");
    return defenders.empty();
}

// Returns the workbench that the vehicle blocks, or null.
const c_tile_edit_grid_info* find_blocked_workbench(const c_scene& scene, const c_vehicle_record& record)
{
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(record.get_position());
    if (!tile)
        return nullptr;
    const auto is_there = [&](const c_tile_edit_grid_info& area)
    {
        const c_workbench workbench = find_workbench(scene, area.grid_transform.columns[3].xyz, area.grid_id);
        return workbench && std::ranges::count(find_blocking_vehicles(scene, workbench), &record) != 0;
    };
    const auto found = std::ranges::find_if(tile->workbenches, is_there);
    return found != tile->workbenches.end() ? &*found : nullptr;
}

// Forgets what is older, by default than three minutes.
template <typename id> void expire(std::map<id, uint32_t>& ticks, uint32_t now, uint32_t max_age = 3 * 3750)
{
    std::erase_if(ticks, [&](const auto& entry) { return now - entry.second >= max_age; });
}

bool is_owner_banned(const c_session& session, const c_vehicle_record& record)
{
    return std::ranges::count(session.network.settings.blacklist, record.spawner_account) != 0;
}

// Returns whether the vehicle counts for the limit of may_use_another.
bool is_limited(const c_session& session, const mm_network_peer& sender, const c_vehicle_record& record)
{
    return record.spawner_account != 0 && record.spawner_account != sender.steam_id &&
           !is_owner_banned(session, record) && !may_ask(sender, e_request_right::world);
}

// Returns whether the sender may return or take this vehicle, too, after those of other players within the last ten
// minutes. If not, the sender reads when. Otherwise one builder could clear the world. The limit is higher for vehicles
// that block a workbench.
bool may_use_another(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record)
{
    constexpr size_t max_vehicles = 5, max_blocking_vehicles = 15;
    constexpr uint32_t interval_ticks = 37500, ticks_per_minute = 3750;
    const uint32_t now = session.network.network_tick;
    auto& uses = session.logic.uses_by_others;
    expire(uses, now, interval_ticks);
    if (!is_limited(session, sender, record) || uses.contains({sender.steam_id, record.id}))
        return true;
    std::vector<uint32_t> ages;
    for (const auto& [use, tick] : uses)
        if (use.first == sender.steam_id)
            ages.push_back(now - tick);
    if (ages.size() < max_vehicles)
        return true;
    const size_t limit = find_blocked_workbench(session.scene, record) ? max_blocking_vehicles : max_vehicles;
    if (ages.size() < limit)
        return true;
    std::ranges::sort(ages);
    const uint32_t minutes = (interval_ticks - ages[limit - 1] + ticks_per_minute - 1) / ticks_per_minute;
    warn(sender, "You have returned or taken " + mm_string::from_int(static_cast<int32_t>(ages.size()), "%d") +
                     " vehicles of other players within ten minutes. You can go on in " +
                     mm_string::from_int(static_cast<int32_t>(minutes), "%d min") +
                     ". Administrators can do it at once.");
    return false;
}

// Returns whether the sender may return the vehicle to its workbench, or move it aside if it has none. If not, the
// sender reads the reason. Nobody can keep a workbench blocked by staying on a vehicle there, but those aboard have a
// minute to leave with it.
bool may_return(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record)
{
    constexpr uint32_t notice_seconds = 60, tick_ms = 16;
    const std::vector<const mm_network_peer*> defenders = find_defenders(session, sender, record);
    if (defenders.empty())
        return true;
    const c_tile_edit_grid_info* const blocked = find_blocked_workbench(session.scene, record);
    if (!blocked)
        return may_take_from_passengers(session, sender, record);
    const uint32_t now = session.network.network_tick;
    auto& notices = session.logic.workbench_notices;
    expire(notices, now);
    const auto [notice, is_first] = notices.try_emplace({defenders[0]->steam_id, blocked}, now);
    const uint32_t waited = (now - notice->second) * tick_ms / 1000;
    if (waited >= notice_seconds)
        return true;
    const mm_string time = mm_string::from_int(static_cast<int32_t>(notice_seconds - waited), "%d s");
    const bool has_workbench = record.has_workbench();
    warn(sender, describe_players_aboard(defenders) +
                     (has_workbench ? ". You can return the vehicle in " + time + " if it is still at a workbench."
                                    : " another vehicle that is in its place at the workbench. In " + time +
                                          ", returning yours also moves that one aside."));
    for (mm_network_peer* const peer : session.network.joined_peers)
        if (is_first && peer != &sender && is_aboard(session.scene, *peer, record.id))
            warn(*peer, sender.name + " needs the workbench. In " + time + ", others can " +
                            (has_workbench ? "return" : "move") + " the vehicle from there even while you are aboard.");
    return false;
}

// Returns the vehicle's owner if that is another player in the session, or null.
mm_network_peer* find_other_owner(const mm_network_api& network, const mm_network_peer& sender,
                                  const c_vehicle_record& record)
{
    const auto is_owner = [&](const mm_network_peer* player)
    { return player != &sender && record.spawner_account != 0 && player->steam_id == record.spawner_account; };
    const auto found = std::ranges::find_if(network.joined_peers, is_owner);
    return found != network.joined_peers.end() ? *found : nullptr;
}

// Logs who removed a vehicle or brought back somebody else's. Also counts what was done to somebody else's vehicle, and
// notifies the owner, at the latest when they return. What the sender can repeat forever is logged once in ten seconds
// for each vehicle.
void report_use(const c_session& session, const mm_network_peer& sender, const c_vehicle_record& record,
                const std::string& verb, const char* destination, bool is_repeatable, const char* cargo_hint = "")
{
    const bool is_removal = verb != "brought";
    if (record.spawner_account == 0 || record.spawner_account == sender.steam_id)
    {
        if (is_removal && !sender.is_loopback)
            log_action(sender, verb + " " + record.get_log_name() + destination);
        return;
    }
    const mm_string quoted = record.get_quoted_name();
    const mm_string name = quoted.empty() ? mm_string() : " " + quoted;
    const mm_string design_hint = is_removal ? get_design_hint(1) : mm_string();
    const mm_string note =
        sender.name + " " + verb + " your vehicle" + name + destination + "." + design_hint + cargo_hint;
    if (is_limited(session, sender, record))
        session.logic.uses_by_others.try_emplace({sender.steam_id, record.id}, session.network.network_tick);
    if (mm_network_peer* const owner = find_other_owner(session.network, sender, record); !owner)
        is_removal ? session.scene.vehicles->add_removal_note(record.spawner_account, note, {&record})
                   : session.scene.vehicles->add_owner_note(record.spawner_account, note, record.id);
    else if (*cargo_hint || !is_aboard(session.scene, *owner, record.id)) // see notify_passengers
        warn(*owner, escape_style_tags(note));
    if (sender.is_loopback)
        return;
    const std::string text = verb + " " + record.describe_for_log(session.network) + destination;
    is_repeatable ? session.network.warn_about_peer(sender, text.c_str()) : log_action(sender, text);
}

// Returns whose vehicle it is and who is aboard, as far as they are other players in the session.
mm_string describe_others(const c_session& session, const mm_network_peer& sender, const c_vehicle_record& record)
{
    const mm_network_peer* const owner = find_other_owner(session.network, sender, record);
    const std::vector<const mm_network_peer*> passengers = find_passengers(session, sender, record.id);
    mm_string text;
    if (owner)
        text += "This vehicle belongs to " + owner->name + ".";
    if (!passengers.empty())
        text += (text.empty() ? "" : " ") + describe_players_aboard(passengers) + ".";
    return text;
}

// Returns whether the sender may take the vehicle into the workbench now. If it belongs to another player in the
// session, the first request only says so. The second one takes it, so that nobody can keep a workbench blocked.
bool confirm_taking(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record)
{
    constexpr uint32_t max_ticks = 600; // between the two requests
    const uint32_t now = session.network.network_tick;
    auto& questions = session.logic.taking_questions;
    std::erase_if(questions, [&](const auto& question) { return now - question.second.network_tick >= max_ticks; });
    const auto asked = questions.find(sender.steam_id);
    const bool is_confirmed = asked != questions.end() && asked->second.vehicle_id == record.id;
    if (is_confirmed || !find_other_owner(session.network, sender, record))
        return true;
    questions[sender.steam_id] = {record.id, now};
    warn(sender, describe_others(session, sender, record) + " Press the key again within 10 s to take it.");
    return false;
}

// Tells the others on the vehicle why it is gone.
void notify_passengers(const c_session& session, const mm_network_peer& sender, uint32_t vehicle_id)
{
    for (mm_network_peer* const peer : session.network.joined_peers)
        if (peer != &sender && is_aboard(session.scene, *peer, vehicle_id))
            warn(*peer, sender.name + " has taken away the vehicle that you were on.");
}

// Moves the place to which the vehicle returns along with its workbench's area, which another version of the game data
// may have elsewhere on the island.
void follow_workbench(const c_scene& scene, c_vehicle_record& record)
{
    constexpr double max_distance = 20; // m; the client chose the position in older records
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(record.edit_grid_position);
    if (!tile)
        return;
    for (const c_tile_edit_grid_info& area : tile->workbenches)
    {
        const mm_vec3d& place = area.grid_transform.columns[3].xyz;
        const mm_vec3d offset = place - record.edit_grid_position;
        if (area.grid_id != record.edit_grid_id || !(vec3d_length(offset) < max_distance))
            continue;
        record.initial_transform.columns[3].xyz += offset;
        record.edit_grid_position = place;
    }
}

// Returns the vehicle's workbench, also while the objects of its island aren't loaded, or null.
const c_tile_edit_grid_info* find_placement(const c_scene& scene, const c_vehicle_record& record)
{
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(record.edit_grid_position);
    if (tile)
        for (const c_tile_edit_grid_info& placement : tile->workbenches)
            if (placement.grid_id == record.edit_grid_id)
                return &placement;
    return nullptr;
}

// Returns the box of a vehicle that isn't loaded, about its center of mass and without parts that were left far away,
// such as a wagon.
mm_aabb get_stored_box(const c_vehicle_record& record)
{
    constexpr mm_vec3d reach = {12.5, 12.5, 12.5}; // meters
    return {vec3d_max(record.bounds.min, reach * -1.0), vec3d_min(record.bounds.max, reach)};
}

// Returns the other vehicles where this one would return to. The map can bring home vehicles that aren't loaded, and to
// a workbench whose vehicles aren't.
std::vector<c_vehicle_record*> find_vehicles_in_place(const c_scene& scene, const c_vehicle_record& record,
                                                      const mm_oriented_box& area)
{
    const std::vector<c_vehicle_local_container_entry*> found = find_vehicles_in(*scene.local_vehicles, area);
    const auto is_in_the_way = [&](const std::unique_ptr<c_vehicle_record>& other)
    {
        if (other.get() == &record || other->remove_requested || other->is_unreadable ||
            (other->is_static && !record.is_static))
            return false;
        const c_vehicle_local_container_entry* const entry = other->entry;
        if (entry && entry->is_ready() && !entry->remove_requested)
            return std::ranges::find(found, entry) != found.end();
        return oriented_box_overlap(area, {other->transform, get_stored_box(*other)});
    };
    std::vector<c_vehicle_record*> others;
    for (const std::unique_ptr<c_vehicle_record>& other : scene.vehicles->records)
        if (is_in_the_way(other))
            others.push_back(other.get());
    return others;
}

bool is_place_taken(const c_scene& scene, const c_vehicle_record& record, const mm_oriented_box& area)
{
    return !find_vehicles_in_place(scene, record, area).empty();
}

// Returns the space that the vehicle takes once it is back at its workbench.
mm_oriented_box get_return_area(const c_scene& scene, const c_vehicle_record& record)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(record.id);
    return vehicle ? get_vehicle_area(*vehicle, record.initial_transform)
                   : mm_oriented_box{record.initial_transform, get_stored_box(record)};
}

// Returns why the vehicle is removed and refunded instead of returned to its workbench, or null. That is for those of
// banned players, and for those that would go on blocking it. Call it only if the sender may return the vehicle.
const char* find_reason_to_dismantle(const c_session& session, const mm_network_peer& sender,
                                     const c_vehicle_record& record)
{
    if (is_owner_banned(session, record))
        return "The owner of this vehicle is banned.";
    expire(session.logic.evictions, session.network.network_tick);
    if (!find_workbench(session.scene, record) || !session.scene.local_vehicles->find_vehicle(record.id) ||
        find_defenders(session, sender, record).empty()) // who has had time to leave
        return nullptr;
    if (is_place_taken(session.scene, record, get_return_area(session.scene, record)))
        return "Another vehicle is in this one's place at the workbench.";
    return session.logic.evictions.contains(record.id)
               ? "This vehicle has been returned before, and somebody is aboard again."
               : nullptr;
}

void refuse_return(mm_network_peer& sender)
{
    warn(sender, "The vehicle can't be returned: another one is in its place at the workbench. Move that one away "
                 "first.");
}

// Returns the nearest free place for a vehicle that is in the way of a returning one, on the side of the workbench that
// is away from its terminal, such as the sea.
std::optional<mm_mat4d> find_place_aside(const c_scene& scene, const c_vehicle_record& obstacle,
                                         const c_tile_edit_grid_info& workbench, const mm_oriented_box& area)
{
    const c_scene_object_edit_grid* const grid =
        find_workbench(scene, workbench.grid_transform.columns[3].xyz, workbench.grid_id).grid;
    constexpr double step = 2, max_distance = 100; // meters
    mm_vec3d direction = workbench.grid_transform.columns[3].xyz - workbench.workbench_transform.columns[3].xyz;
    direction.y = 0;
    const double length = vec3d_length(direction);
    if (length == 0)
        return {};
    for (double distance = step; distance <= max_distance; distance += step)
    {
        mm_mat4d place = obstacle.transform;
        place.columns[3].xyz += direction * (distance / length);
        const mm_oriented_box box = {place, get_stored_box(obstacle)};
        if (!oriented_box_overlap(box, area) && (!grid || !oriented_box_overlap(box, get_area(*grid))) &&
            !is_place_taken(scene, obstacle, box))
            return place;
    }
    return {};
}

// Returns whether the vehicle can return to its place. If not, the sender reads the reason. Players can't return the
// vehicles of addons, so one that is there is moved aside, with `moves_others`.
bool clear_place(const c_session& session, mm_network_peer& sender, const c_vehicle_record& record,
                 const mm_oriented_box& area, bool moves_others)
{
    const c_tile_edit_grid_info* const workbench = find_placement(session.scene, record);
    const std::vector<c_vehicle_record*> others = find_vehicles_in_place(session.scene, record, area);
    const auto can_be_moved = [&](const c_vehicle_record* other)
    {
        return workbench && !other->has_workbench() && !other->is_static &&
               find_place_aside(session.scene, *other, *workbench, area);
    };
    if (!std::ranges::all_of(others, can_be_moved))
    {
        refuse_return(sender);
        return false;
    }
    if (!std::ranges::all_of(others,
                             [&](const c_vehicle_record* other) { return may_return(session, sender, *other); }))
        return false;
    for (const c_vehicle_record* const other : others)
    {
        const std::optional<mm_mat4d> place =
            moves_others ? find_place_aside(session.scene, *other, *workbench, area) : std::nullopt;
        if (!place)
            continue;
        notify_passengers(session, sender, other->id);
        log_action(sender, "moved " + other->get_log_name() + " away from a workbench");
        session.logic.script_operators.set_vehicle_pos(session.network, other->id, *place, /*is_safe*/ false);
    }
    return true;
}

void vacate_seats(const c_session& session, const c_scene_vehicle& vehicle)
{
    for (const auto& [body_index, seat] : vehicle.registries.seats)
        vacate_seat(session.scene, session.network, *seat);
}

void clear_vehicle_fires(c_scene_vehicle& vehicle)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        body->fire.clear();
}

// Removes the vehicle from the world, refunds it and returns its design. Its workbench needn't be loaded. Without
// `is_edited`, the sender doesn't get the design, and the vehicle counts as removed.
std::shared_ptr<const c_vehicle_snapshot> take_into_workbench(const c_session& session, mm_network_peer& sender,
                                                              c_vehicle_record& record, const c_workbench& workbench,
                                                              bool is_edited = true)
{
    c_scene& scene = session.scene;
    c_scene_vehicle& vehicle = *record.entry->vehicle;
    notify_passengers(session, sender, record.id);
    clear_vehicle_fires(vehicle);
    const mm_string name = record.get_display_name();
    if (is_edited)
        sender.workbench_vehicle_name = name;
    const auto design =
        std::make_shared<const c_vehicle_snapshot>(vehicle, 1 << c_vehicle_serialize_context::design, nullptr, name);
    if (workbench && !record.is_free)
        session.logic.refund_vehicle_to_workbench(vehicle, *workbench.grid);
    else if (!record.is_free && !get_game_mode_settings().infinite_money)
        refund_vehicle(scene, vehicle, world_to_tile_index(record.edit_grid_position),
                       c_vehicle_bill(vehicle).get_price());
    const bool is_owner_gone = record.spawner_account == 0 || is_owner_banned(session, record);
    const uint64_t cargo_owner = is_owner_gone ? sender.steam_id : record.spawner_account;
    const bool has_others_cargo = keep_cargo(*scene.vehicles, record, cargo_owner) && cargo_owner != sender.steam_id;
    report_use(session, sender, record, is_edited ? "took" : "removed", is_edited ? " into the workbench" : "",
               /*is_repeatable*/ false,
               has_others_cargo ? " What was in its hoppers and lockers comes with the next vehicle that "
                                  "you spawn."
                                : "");
    if (has_others_cargo)
        warn(sender, "What was in the vehicle's hoppers and lockers still belongs to its owner. It comes with the next "
                     "vehicle that they spawn.");
    detach_characters_from_vehicle(session, record.id);
    detach_all_from({c_detach_target::vehicle, record.id}, e_removal::permanent, *scene.dynamics, *scene.physics);
    scene.ropes->remove_external_ropes_of_vehicle(*scene.physics, record.id);
    despawn_vehicle(scene, record, sender.peer_id);
    return design;
}

// Sends everybody what the workbench has given back for a vehicle.
void send_refund(const c_session& session, const c_workbench& workbench)
{
    const c_game_data& game_data = *session.scene.game_data;
    if (workbench)
        send_workbench_inventory(session.scene, session.network, workbench);
    session.network.send_to_remote_peers<c_server_to_client_event_set_currency>(game_data.currency,
                                                                                game_data.research_points);
}

// Opens the sender's editor with the design, or with an empty one, once that is compressed.
void open_editor(const c_session& session, const mm_network_peer& sender, const mm_vec3d& position,
                 const c_workbench& workbench, std::shared_ptr<const c_vehicle_snapshot> design)
{
    const c_game_data& game_data = *session.scene.game_data;
    session.network.send_to_remote_peers<c_server_to_client_event_set_currency>(game_data.currency,
                                                                                game_data.research_points);
    if (design)
        send_workbench_inventory(session.scene, session.network, workbench);

    const auto data = std::make_shared<mm_buffer>();
    c_vehicle_local_container& container = *session.scene.local_vehicles;
    container.jobs.start(
        *container.save_thread,
        [design, data]
        {
            if (design)
                *data = design->get_compressed_design();
            else
                compress_buffer({}, *data);
        },
        [&network = session.network, id = sender.peer_id, account = sender.steam_id, position,
         key = workbench.grid->object_index, data]
        {
            if (mm_network_peer* const peer = network.find_joined_peer(id); peer && peer->steam_id == account)
                queue_message_server_to_client_use_workbench(peer->single_queue, id, position, key, *data);
        });
}
} // namespace

mm_oriented_box get_area(const c_scene_object_edit_grid& grid)
{
    const mm_vec3d half_size = vec3d_init_from_vec3(grid.size / 2);
    return {grid.transform, {-half_size, half_size}};
}

c_workbench find_workbench(const c_scene& scene, const mm_vec3d& position, const mm_string& grid_id)
{
    const c_scene_tile_definition* const tile = scene.tiles->find_simulating_definition(position);
    c_scene_object* const object = tile && !grid_id.empty() ? tile->find_object_by_id(grid_id) : nullptr;
    return {tile, object ? object->as_edit_grid() : nullptr};
}

c_workbench find_workbench(const c_scene& scene, const c_vehicle_record& record)
{
    return find_workbench(scene, record.edit_grid_position, record.edit_grid_id);
}

const c_scene_object_interactable* find_workbench_terminal(const c_workbench& workbench)
{
    for (const auto& interactable : workbench.tile->interactables)
        if (interactable.interact_type == c_scene_object_interactable::workbench &&
            interactable.target_object_id == workbench.grid->id)
            return &interactable;
    return nullptr;
}

bool lies_at_workbench(const mm_oriented_box& vehicle, const mm_oriented_box& workbench)
{
    constexpr double tolerance = 0.2; // meters
    const mm_aabb box = aabb_transform(mat4d_inverse(workbench.transform) * vehicle.transform, vehicle.local_box);
    const mm_vec3d &low = workbench.local_box.min, &high = workbench.local_box.max;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const double size = high[axis] - low[axis] + tolerance;
        if (!(box.max[axis] - box.min[axis] <= size && box.min[axis] >= low[axis] - size / 2 &&
              box.max[axis] <= high[axis] + size / 2))
            return false;
    }
    return true;
}

bool may_use_workbench_at(const c_scene& scene, const mm_network_peer& sender, const mm_vec3d& position,
                          const c_workbench& workbench)
{
    constexpr double max_distance = 250; // horizontal
    if (!sender.character)
        return sender.is_loopback;
    const mm_vec3d offset = position - sender.character->get_position();
    const c_scene_object_interactable* const terminal = workbench ? find_workbench_terminal(workbench) : nullptr;
    return std::hypot(offset.x, offset.z) < max_distance &&
           (!terminal || may_ask(sender, e_request_right::world) ||
            !needs_purchase(*scene.tiles->find_tile_at(position), *terminal));
}

uint32_t count_blocking_vehicles(const c_scene& scene, const c_workbench& workbench, uint64_t account)
{
    const auto is_loading = [&](const std::unique_ptr<c_vehicle_record>& record)
    {
        return record->spawner_account == account && record->is_first_spawn && !record->is_unreadable &&
               !record->remove_requested && !scene.local_vehicles->find_vehicle(record->id) &&
               find_workbench(scene, *record).grid == workbench.grid;
    };
    return static_cast<uint32_t>(
        std::ranges::count(find_blocking_vehicles(scene, workbench), account, &c_vehicle_record::spawner_account) +
        std::ranges::count_if(scene.vehicles->records, is_loading));
}

bool covers_terminal(const mm_oriented_box& vehicle, const c_workbench& workbench)
{
    const c_scene_object_interactable* const terminal = find_workbench_terminal(workbench);
    return terminal && oriented_box_overlap(vehicle, get_area(*terminal));
}

bool may_board(const c_session& session, mm_network_peer& sender, uint32_t vehicle_id)
{
    constexpr uint32_t max_ticks = 1875; // 30 s
    auto& reclaims = session.logic.reclaims;
    std::erase_if(reclaims, [&](const auto& reclaim)
                  { return session.network.network_tick - reclaim.second.network_tick >= max_ticks; });
    const auto reclaim = reclaims.find(vehicle_id);
    if (reclaim == reclaims.end())
        return true;
    const c_vehicle_record* const record = session.scene.vehicles->find_record(vehicle_id);
    if (reclaim->second.account != sender.steam_id && (!record || record->spawner_account != sender.steam_id))
    {
        warn(sender, "The vehicle has just been returned to its workbench. For half a minute, others can only board it "
                     "after its owner.");
        return false;
    }
    reclaims.erase(reclaim);
    return true;
}

mm_string get_autosave_hint()
{
    return "Your design is in " + get_localized_text(e_text::load_title) + ", tab " +
           get_localized_text(e_text::autosaves) + ".";
}

void send_workbench_inventory(const c_scene& scene, mm_network_api& network, const c_workbench& workbench)
{
    const mm_vec2i& tile = workbench.grid->tile_coordinate;
    const c_tile_inventory& stock = scene.tiles->get_tile_inventory(tile);
    network.send_to_remote_peers<c_server_to_client_event_update_workbench_inventory>(
        tile.x, tile.y, stock.coal, stock.uranium, stock.diesel, stock.jet_fuel);
}

void move_characters_out(c_scene& scene, mm_network_api& network, const mm_oriented_box& area,
                         const c_vehicle_record& record, const c_pseudo_object* traveler)
{
    constexpr double spacing = 1.1;
    const c_workbench workbench = find_workbench(scene, record);
    const c_scene_object_interactable* const terminal = workbench ? find_workbench_terminal(workbench) : nullptr;
    if (!terminal || workbench.grid->is_static) // buildings have doors
        return;
    // A modified client can place a vehicle anywhere near the workbench, and two distant blocks span a large area.
    const mm_oriented_box grid_area = get_area(*workbench.grid);
    const auto is_in_the_way = [&](const mm_vec3d& position)
    {
        return oriented_box_contains_point(position.x, position.y, position.z, area) &&
               oriented_box_contains_point(position.x, position.y, position.z, grid_area);
    };
    double distance = traveler ? 1 + spacing : 1;
    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
    {
        const c_scene_object_character* const character = object->get_character();
        if (!character || object.get() == traveler || !is_in_the_way(object->get_position()))
            continue;
        if (const uint32_t support = character->get_support().vehicle_id; support != 0 && support != record.id)
            continue; // aboard another vehicle
        network.send_to_all<c_server_to_client_event_teleport_dynamic_object>(
            object->id, find_place_at_workbench(scene, object.get(), terminal->transform, terminal->size, distance),
            false);
        distance += spacing; // they aren't there yet, so the next one wouldn't find the place taken
    }
}

void c_game_logic::refund_vehicle_to_workbench(c_scene_vehicle& vehicle, const c_scene_object_edit_grid& grid)
{
    if (!get_game_mode_settings().infinite_money)
        refund_vehicle(scene, vehicle, grid.tile_coordinate, c_vehicle_bill(vehicle).get_price());
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_use_workbench& request)
{
    const c_scene_tile_definition* const tile =
        sender.character ? session.scene.tiles->find_simulating_definition(sender.character->get_position()) : nullptr;
    c_scene_object* const object = tile ? tile->find_object(static_cast<uint32_t>(request.edit_grid_key)) : nullptr;
    const c_workbench workbench = {tile, object ? object->as_edit_grid() : nullptr};
    if (!workbench || !may_use_workbench_at(session.scene, sender, workbench.grid->get_position(), workbench))
        return;

    // The vehicles may have moved since the player read the prompt.
    const auto refuse = [&](e_text reason) { warn(sender, get_localized_text(reason)); };
    c_vehicle_record* taken = nullptr;
    for (c_vehicle_record* const record :
         find_records(session.scene, find_vehicles_at(session.network, session.scene, *workbench.grid)))
    {
        const bool is_static = record->entry->vehicle->is_static;
        if (workbench.grid->is_static && !is_static)
            return refuse(e_text::remove_vehicle_from_zone);
        if (record->entry->vehicle->is_editable && is_static == workbench.grid->is_static &&
            std::exchange(taken, record))
            return refuse(is_static ? e_text::too_many_structures_in_zone : e_text::too_many_vehicles_in_zone);
    }
    if (taken && !can_spawn_again(session, sender, *taken))
        return; // an editor would cover the reason
    const bool is_taken = taken && can_take(session, sender, *taken, workbench);
    if (is_taken && (!may_use_another(session, sender, *taken) || !may_take_from_passengers(session, sender, *taken) ||
                     !confirm_taking(session, sender, *taken)))
        return;
    open_editor(session, sender, workbench.grid->get_position(), workbench,
                is_taken ? take_into_workbench(session, sender, *taken, workbench) : nullptr);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_edit_vehicle& request)
{
    c_vehicle_record* const record = find_workbench_vehicle(session.scene, request.vehicle_id);
    const c_scene_vehicle* const vehicle = session.scene.local_vehicles->find_vehicle(request.vehicle_id);
    if (!sender.character || !record || !vehicle || !record->is_editable)
        return;
    const c_workbench workbench = find_workbench(session.scene, *record);
    if (!workbench || !may_use_workbench_at(session.scene, sender, workbench.grid->get_position(), workbench) ||
        !can_spawn_again(session, sender, *record) || !can_take(session, sender, *record, workbench) ||
        !may_use_another(session, sender, *record) || !may_take_from_passengers(session, sender, *record) ||
        !confirm_taking(session, sender, *record))
        return;

    const auto design = take_into_workbench(session, sender, *record, workbench);
    const c_scene_object_interactable* const terminal = find_workbench_terminal(workbench);
    if (!terminal)
        return send_refund(session, workbench);
    const mm_vec3d position =
        find_place_at_workbench(session.scene, sender.character, terminal->transform, terminal->size);
    open_editor(session, sender, position, workbench, design);
    session.network.send_to_all<c_server_to_client_event_teleport_player>(sender.peer_id, position, false);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_teleport_vehicle& request)
{
    c_scene& scene = session.scene;
    c_vehicle_record* const record = find_workbench_vehicle(scene, request.vehicle_id);
    if (!record || !may_use_another(session, sender, *record) ||
        !(request.remove ? may_take_from_passengers(session, sender, *record) : may_return(session, sender, *record)))
        return;
    const uint32_t now = session.network.network_tick;
    if (!request.remove && session.logic.vehicle_spawner.has_just_returned(record->id, now))
        return warn(sender, "The vehicle has just been returned. Try again in a few seconds.");
    follow_workbench(scene, *record);
    c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(record->id);
    mm_oriented_box area = get_return_area(scene, *record);
    if (!request.remove && find_reason_to_dismantle(session, sender, *record))
    {
        if (!vehicle)
        {
            report_use(session, sender, *record, "removed", "", /*is_repeatable*/ true);
            return dismantle_unloaded_vehicle(scene, session.platform.file_system, session.network, *record,
                                              sender.peer_id);
        }
        const c_workbench workbench = find_workbench(scene, *record);
        vacate_seats(session, *vehicle);
        take_into_workbench(session, sender, *record, workbench, /*is_edited*/ false);
        return send_refund(session, workbench);
    }
    if (!request.remove && !clear_place(session, sender, *record, area, /*moves_others*/ true))
        return;
    if (!request.remove &&
        !session.logic.vehicle_spawner.take_place({area, record->id, sender.steam_id, true, now}, now))
        return refuse_return(sender);
    if (!request.remove && !find_defenders(session, sender, *record).empty())
        session.logic.evictions[record->id] = now;
    report_use(session, sender, *record, request.remove ? "removed" : "brought",
               request.remove ? "" : " back to its workbench", /*is_repeatable*/ !request.remove);
    if (vehicle)
    {
        if (!request.remove && !is_aboard(scene, sender, record->id) &&
            (has_present_occupant(session.network, *vehicle) || !find_passengers(session, sender, record->id).empty()))
            session.logic.reclaims[record->id] = {sender.steam_id, now};
        notify_passengers(session, sender, record->id);
        vacate_seats(session, *vehicle);
        detach_characters_from_vehicle(session, record->id);
        detach_all_from({c_detach_target::vehicle, record->id}, e_removal::relocation, *scene.dynamics, *scene.physics);
        scene.ropes->release_vehicle_ropes_for_move(*scene.physics, record->id);
        clear_vehicle_fires(*vehicle);
    }
    scene.range_table->discard_drill_rods(scene, record->id);
    scene.scripts->call_on_vehicle_teleport(record->id, sender.peer_id, record->get_position());
    move_fires_with_vehicle(record->id, record->transform, record->initial_transform, *scene.dynamics, *scene.physics);
    record->transform = record->initial_transform;
    if (request.remove)
        return despawn_vehicle(scene, *record, c_playlist_script_host::no_peer);
    if (vehicle)
    {
        area.local_box.max.y += c_scene_object_character::half_height * 2; // also those who stood on top of it
        move_characters_out(scene, session.network, area, *record, sender.character);
    }
    start_as_new(scene, session.platform.file_system, *record);

    if (const c_tile_edit_grid_info* const placement = find_placement(scene, *record))
    {
        const mm_vec3d position =
            find_place_at_workbench(scene, sender.character, placement->workbench_transform, placement->workbench_size);
        sender.send<c_server_to_client_event_fast_travel>(position, false);
        session.network.send_to_others<c_server_to_client_event_teleport_player>(sender, sender.peer_id, position,
                                                                                 false);
    }
}

// Refuses a vehicle whose place is taken. Otherwise names the other players whom it concerns, and answers with the
// number of other vehicles that block the vehicle's workbench. A modified client can name one that doesn't exist;
// others must still be able to remove its vehicle.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_map_vehicle_pressed& request)
{
    c_vehicle_record* const record = find_workbench_vehicle(session.scene, request.vehicle_id);
    if (!record) // A script made it editable, so that the map offers it, or it was removed meanwhile.
        return warn(sender, "This vehicle has no workbench to return to.");
    if (!may_use_another(session, sender, *record) || !may_return(session, sender, *record))
        return;
    follow_workbench(session.scene, *record);
    if (const char* const reason = find_reason_to_dismantle(session, sender, *record))
        warn(sender, mm_string(reason) + " So \"" + get_localized_text(e_text::take_to_workbench) +
                         (record->is_free || get_game_mode_settings().infinite_money
                              ? "\" removes it."
                              : "\" removes it and gives back its price."));
    else if (!clear_place(session, sender, *record, get_return_area(session.scene, *record), /*moves_others*/ false) &&
             !get_game_mode_settings().cleanup_vehicle) // With it, the same page also removes the vehicle.
        return;
    if (const mm_string warning = describe_others(session, sender, *record); !warning.empty())
        warn(sender, warning);
    const c_workbench workbench = find_workbench(session.scene, *record);
    uint32_t count = 0;
    if (workbench)
        for (const c_vehicle_record* other : find_vehicles_on(session.scene, *workbench.grid))
            count += other != record && (!other->entry->vehicle->is_static || workbench.grid->is_static);
    sender.send<c_server_to_client_event_set_map_vehicle_popup>(count);
}
