#include "vehicle/assembly/vehicle_record_list.h"

#include <algorithm>

#include "foundation/io/archive.h"
#include "network/network_api.h"
#include "network/player_text.h"
#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"
#include "tiles/tile_grid.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/scene_vehicle_body.h"

bool c_vehicle_record::is_spread_out() const
{
    constexpr double min_length = 500; // meters; longer than any workbench
    const mm_vec3d size = bounds.max - bounds.min;
    return std::max({size.x, size.y, size.z}) > min_length;
}

std::vector<mm_vec3d> c_vehicle_record::get_remote_places() const
{
    constexpr size_t max_places = 16;
    constexpr double min_distance = 500; // meters; less than tiles reach beyond each place
    if (!stays_loaded() && !is_spread_out())
        return {};
    std::vector<mm_vec3d> places = {get_position()};
    if (!entry || !is_spread_out())
        return places;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
    {
        const mm_vec3d place = transform * vec3d_init_from_vec3(body->local_transform.columns[3].xyz);
        const auto is_near = [&](const mm_vec3d& other) { return vec3d_distance(place, other) < min_distance; };
        if (places.size() < max_places && std::ranges::none_of(places, is_near))
            places.push_back(place);
    }
    return places;
}

mm_string c_vehicle_record::get_display_name() const
{
    constexpr size_t max_length = 64; // bytes
    std::string_view name = addon_display_name;
    if (player_created && source_path != "Error")
    {
        name = source_path;
        name.remove_prefix(name.rfind('/') + 1);
        if (name.ends_with(".xml"))
            name.remove_suffix(4);
    }
    return clean_vehicle_name(name, max_length);
}

mm_string c_vehicle_record::get_quoted_name() const
{
    return quote_player_text(get_display_name().view());
}

std::string c_vehicle_record::get_log_name() const
{
    const mm_string name = get_quoted_name();
    return "vehicle " + std::to_string(id) + (name.empty() ? "" : " " + std::string(name.view()));
}

std::string c_vehicle_record::describe_for_log(const mm_network_api& network) const
{
    std::string text = "vehicle " + std::to_string(id);
    if (spawner_account != 0)
        text += " of " + network.describe_account(spawner_account);
    else if (!parent_mission_path.empty())
        text += " of the addon \"" + std::string(parent_mission_path.view()) + '"';
    if (const mm_string name = get_quoted_name(); !name.empty())
        text += " (" + std::string(name.view()) + ")";
    if (spawner_account == 0 && is_static) // a part of an island, such as a fuel station
    {
        const std::string_view sign = custom_tooltip.view();
        if (const mm_string name = quote_player_text(sign.substr(0, sign.find('\n'))); !name.empty())
            text += " " + std::string(name.view());
        const mm_vec3d position = get_position();
        text += " at x " + std::to_string(std::lround(position.x)) + " m, z " +
                std::to_string(std::lround(position.z)) + " m";
    }
    return text;
}

void c_stored_item::serialize(mm_archive& archive)
{
    item.serialize(archive);
    archive.serialize("locker", locker);
}

void c_vehicle_cargo::serialize(mm_archive& archive)
{
    archive.serialize("account", account);
    archive.serialize_list("ore", "amount", ore);
    archive.serialize_list("items", "item", items);
}

void c_owner_note::serialize(mm_archive& archive)
{
    archive.serialize("account", account);
    archive.serialize("text", text);
    archive.serialize("vehicle_id", vehicle_id);
    archive.serialize("is_removal", is_removal);
    archive.serialize("count", count, 1);
}

void c_vehicle_record::serialize(mm_archive& archive)
{
    archive.serialize("transform", transform);
    archive.serialize("initial_transform", initial_transform);
    archive.serialize("tile_offset", tile_offset);
    archive.serialize("id", id);
    archive.serialize("player_created", player_created);
    archive.serialize("on_map", on_map);
    archive.serialize("is_discard", is_discard);
    archive.serialize("edit_grid_id", edit_grid_id);
    archive.serialize("edit_grid_position", edit_grid_position);
    archive.serialize("bounds", bounds);
    archive.serialize("is_mission", is_mission);
    archive.serialize("is_static", is_static);
    archive.serialize("is_render_vehicle", is_render_vehicle, true);
    archive.serialize("is_first_spawn", is_first_spawn, true);
    archive.serialize("is_reset", is_reset);
    archive.serialize("is_no_sleep", is_no_sleep);
    archive.serialize("custom_tooltip", custom_tooltip);
    archive.serialize("is_editable", is_editable);
    archive.serialize("is_invulnerable", is_invulnerable);
    archive.serialize("addon_tags", addon_tags);
    archive.serialize("parent_mission_path", parent_mission_path);
    archive.serialize("parent_mission_component_id", parent_mission_component_id);
    archive.serialize_list("active_transponders", "transponder", active_transponders);
    archive.serialize("source_path", source_path, "Error");
    archive.serialize("addon_display_name", addon_display_name);
    archive.serialize("spawner_account", spawner_account);
    archive.serialize("is_free", is_free);
    archive.serialize("spawned_body_count", spawned_body_count);
    archive.serialize("spawned_file_size", spawned_file_size);
    archive.serialize("is_switched_off", is_switched_off);
    archive.serialize("is_awaiting_reset", is_awaiting_reset);
    archive.serialize("starts_at_rest", starts_at_rest);
    archive.serialize("kept_cargo", cargo);
}

c_vehicle_record& c_vehicle_record_list::add_record(const mm_mat4d& transform, uint32_t reserved_id)
{
    c_vehicle_record& record = *records.push_back(std::make_unique<c_vehicle_record>());
    record.id = reserved_id;
    record.transform = record.initial_transform = transform;
    return record;
}

c_vehicle_record* c_vehicle_record_list::find_record(uint32_t id) const
{
    if (id == 0) // names no vehicle
        return nullptr;
    const auto found = std::ranges::lower_bound(records, id, {}, &c_vehicle_record::id);
    if (found != records.end() && (*found)->id == id)
        return (*found).get();

    // A few ids don't ascend, because a player's vehicle gets its id before its record.
    for (const std::unique_ptr<c_vehicle_record>& record : records)
    {
        if (record->id == id)
            return record.get();
    }
    return nullptr;
}

void c_vehicle_record_list::add_owner_note(uint64_t account, const mm_string& text, uint32_t vehicle_id)
{
    constexpr std::ptrdiff_t max_notes = 3; // per account
    const auto is_similar = [&](const c_owner_note& note) { return note.account == account && !note.is_removal; };
    std::erase_if(owner_notes, [&](const c_owner_note& note) { return is_similar(note) && note.text == text; });
    if (std::ranges::count_if(owner_notes, is_similar) >= max_notes)
        owner_notes.erase(std::ranges::find_if(owner_notes, is_similar));
    owner_notes.push_back({account, text, vehicle_id});
}

void c_vehicle_record_list::add_removal_note(uint64_t account, const mm_string& text,
                                             const std::vector<const c_vehicle_record*>& removed)
{
    constexpr std::ptrdiff_t max_notes = 6; // per account; the HUD queues 12 cards
    const uint32_t vehicle_id = removed.back()->id;
    std::erase_if(owner_notes,
                  [&](const c_owner_note& note)
                  {
                      return note.account == account && !note.is_removal && note.vehicle_id != 0 &&
                             std::ranges::count(removed, note.vehicle_id, &c_vehicle_record::id) != 0;
                  });
    const auto is_similar = [&](const c_owner_note& note) { return note.account == account && note.is_removal; };
    const auto find_note = [&](const mm_string& wanted)
    {
        return std::ranges::find_if(owner_notes,
                                    [&](const c_owner_note& note) { return is_similar(note) && note.text == wanted; });
    };
    auto found = find_note(text);
    const bool is_full = std::ranges::count_if(owner_notes, is_similar) >= max_notes;
    const mm_string summary = "More of your vehicles were removed.";
    if (found == owner_notes.end() && is_full)
        found = find_note(summary);
    if (found == owner_notes.end())
        owner_notes.push_back({account, is_full ? summary : text, vehicle_id, /*is_removal*/ true});
    else if (std::exchange(found->vehicle_id, vehicle_id) != vehicle_id) // or it is requested again
        ++found->count;
}

std::vector<mm_string> c_vehicle_record_list::take_owner_notes(uint64_t account)
{
    std::vector<mm_string> texts;
    for (const c_owner_note& note : owner_notes)
        if (note.account == account)
            texts.push_back(note.count == 1 ? note.text : note.text + " (" + std::to_string(note.count) + " times)");
    std::erase_if(owner_notes, [&](const c_owner_note& note) { return note.account == account; });
    return texts;
}

void c_vehicle_record_list::refresh_from_container(const c_vehicle_local_container& container)
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : container.entries)
    {
        const c_scene_vehicle* const vehicle = entry->vehicle.get();
        const bool is_staying = entry->is_ready() && !entry->remove_requested;
        c_vehicle_record* const record = is_staying ? find_record(entry->vehicle_id) : nullptr;
        if (!record || vehicle->is_incomplete) // an incomplete vehicle has a different center of mass
            continue;
        record->transform = vehicle->transform;
        record->tile_offset = world_to_tile_index(record->get_position());
        record->is_no_sleep |= vehicle->has_no_sleep_component;
        record->is_static |= vehicle->is_static;
        entry->is_no_sleep = record->is_no_sleep;
        vehicle->get_bounds(record->bounds);
    }
}

void c_vehicle_record_list::serialize(mm_archive& archive)
{
    archive.serialize("vehicle_counter", vehicle_counter);
    if (!archive.is_writing())
    {
        waiting_cargo.clear();
        owner_notes.clear();
    }
    archive.serialize_list("waiting_cargo", "cargo", waiting_cargo);
    archive.serialize_list("owner_notes", "note", owner_notes);
    if (!archive.is_writing())
    {
        records.clear();
        archive.serialize_items("vehicle_data", "vehicle", 0,
                                [&](uint32_t)
                                {
                                    c_vehicle_record& record = *records.push_back(std::make_unique<c_vehicle_record>());
                                    record.serialize(archive);
                                    record.is_restored = true;
                                });
        return;
    }
    // A vehicle that is being removed may already have been refunded, so it must not come back with the save.
    mm_ring_queue<c_vehicle_record*> kept;
    for (const std::unique_ptr<c_vehicle_record>& record : records)
        if (!record->remove_requested)
            kept.push_back(record.get());
    archive.serialize_items("vehicle_data", "vehicle", kept.size(), [&](uint32_t i) { kept[i]->serialize(archive); });
}

void c_vehicle_record_list::draw_debug(mm_immediate_drawing& drawing, const mm_camera& camera,
                                       uint32_t debug_flags) const
{
    constexpr double range = 1000;
    if (!(debug_flags & vehicle_debug_records))
        return;
    for (const std::unique_ptr<c_vehicle_record>& record : records)
    {
        if (vec3d_distance_squared(record->get_position(), mat4d_get_translation(camera.transform)) >= range * range)
            continue;
        const bool is_ready = record->entry && record->entry->state == e_vehicle_entry_state::ready;
        const mm_color8 color = {static_cast<uint8_t>(is_ready ? 0 : 255),
                                 static_cast<uint8_t>(record->entry ? 255 : 0), 0, 255};
        drawing.draw_box(camera, {}, color, record->get_world_bounds());
    }
}
