#include "editor/mission/addon_document.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_name.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scripting/addons/addon_component_editing.h"
#include "scripting/addons/addon_folder.h"

static constexpr const char* working_folder = "data/missions_working/";
static constexpr std::string_view saved_folder = "data/missions/";
const char* const default_addon_script =
    "-- g_savedata table that persists between game sessions\n"
    "g_savedata = {}\n"
    "\n"
    "-- Tick function that will be executed every logic tick\n"
    "function onTick(game_ticks)\n"
    "\n"
    "end\n"
    "\n"
    "function onPlayerJoin(steam_id, name, peer_id, admin, auth)\n"
    "\tserver.announce(\"[Server]\", name .. \" joined the game\")\n"
    "end\n"
    "\n"
    "function onPlayerLeave(steam_id, name, peer_id, admin, auth)\n"
    "\tserver.announce(\"[Server]\", name .. \" left the game\")\n"
    "end\n"
    "\n"
    "function onCustomCommand(full_message, user_peer_id, is_admin, is_auth, command, one, two, three, four, five)\n"
    "\n"
    "\tif (command == \"?hello\") then\n"
    "\t\tserver.announce(\"[Server]\", \"world\")\n"
    "\tend\n"
    "\n"
    "end\n";

static mm_string get_vehicle_file_name(uint32_t component_id)
{
    return mm_string::from_int(static_cast<int32_t>(component_id), "vehicle_%u.xml");
}

// ---- Locations ----

c_addon_location* c_addon_document::get_location()
{
    const auto found = std::ranges::find(addon.locations, location_id, &c_addon_location::id);
    return location_id != 0 && found != addon.locations.end() ? &*found : nullptr;
}

c_addon_location& c_addon_document::add_location(const c_addon_location& settings)
{
    is_changed = true;
    addon.locations.push_back(settings);
    addon.locations.back().id = ++addon.location_id_counter;
    return addon.locations.back();
}

void c_addon_document::delete_location(uint32_t id)
{
    is_changed |= std::erase_if(addon.locations, [&](const c_addon_location& each) { return each.id == id; }) != 0;
}

// ---- Components ----

c_addon_component* c_addon_document::find(uint32_t id)
{
    c_addon_location* const location = get_location();
    if (!location)
        return nullptr;
    const auto found = std::ranges::find(location->components, id, &c_addon_component::id);
    return id != 0 && found != location->components.end() ? &*found : nullptr;
}

void c_addon_document::place_on_ground(c_addon_component& component, const mm_vec3& ground)
{
    const mm_aabb& bounds = component.spawn_bounds;
    component.spawn_local_offset = vec3_init_from_vec3d((bounds.min + bounds.max) * -0.5);
    const auto half_height = static_cast<float>((bounds.max.y - bounds.min.y) / 2);
    component.spawn_transform.columns[3] = {ground.x, ground.y + half_height, ground.z, 1};
}

c_addon_component* c_addon_document::add_component(e_addon_component_type type, const mm_vec3& ground)
{
    c_addon_location* const location = get_location();
    if (!location)
        return nullptr;
    // Another addon's vehicle may have this id in the working folder.
    do
        ++addon.component_id_counter;
    while (files.user_file_exists(working_folder + get_vehicle_file_name(addon.component_id_counter)));
    is_changed = true;
    c_addon_component& component = location->components.emplace_back();
    component.id = addon.component_id_counter;
    component.tags = mm_string::from_int(static_cast<int32_t>(component.id), "id_%u");
    component.component_type = type;
    component.spawn_bounds = get_addon_component_default_bounds(type);
    place_on_ground(component, ground);
    return &component;
}

bool c_addon_document::set_vehicle(c_addon_component& component, const mm_string& path, mm_file_root store)
{
    mm_string text;
    const mm_string copy = working_folder + get_vehicle_file_name(component.id);
    if (!read_addon_file(files, store, path, text) || !files.write_user_text_file(copy, text))
        return false;
    recovered_text = ""; // The file's name may be the same as before.
    component.vehicle_file_name = copy;
    component.vehicle_file_store = mm_file_root::user;
    is_changed = true;
    return true;
}

void c_addon_document::delete_component(uint32_t id)
{
    is_changed = true;
    for (c_addon_location& location : addon.locations)
    {
        std::erase_if(location.components, [&](const c_addon_component& each) { return each.id == id; });
        for (c_addon_component& component : location.components)
        {
            component.graph_links.remove_value(id);
            if (component.vehicle_parent_id == id)
                component.vehicle_parent_id = 0;
        }
    }
}

void c_addon_document::toggle_graph_link(uint32_t a, uint32_t b)
{
    c_addon_component* const keeper = find(std::max(a, b));
    const uint32_t linked = std::min(a, b);
    if (!keeper || a == b || !find(linked))
        return;
    if (!keeper->graph_links.remove_value(linked))
        keeper->graph_links.push_back(linked);
    is_changed = true;
}

mm_string c_addon_document::copy_component(uint32_t id)
{
    mm_string text;
    if (const c_addon_component* const component = find(id))
    {
        c_addon_component copy = *component;
        if (copy.component_type == e_addon_component_type::vehicle)
            copy.vehicle_file_name = get_vehicle_path(*component, copy.vehicle_file_store);
        mm_archive archive(e_archive_format::xml, true);
        archive.serialize("c", copy);
        archive.get_output_text(text, false);
    }
    return text;
}

c_addon_component* c_addon_document::paste_component(const mm_string& text, const mm_vec3& ground)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(text) || !archive.begin_object("c"))
        return nullptr;
    c_addon_component source;
    source.serialize(archive);
    archive.end_object();
    c_addon_component* const pasted = add_component(source.component_type, ground);
    if (!pasted)
        return nullptr;
    // The copy keeps the new component's place, rotation and id.
    source.id = pasted->id;
    source.spawn_transform = pasted->spawn_transform;
    source.vehicle_parent_id = 0;
    source.vehicle_parent_transform = pasted->vehicle_parent_transform;
    source.ice_type = pasted->ice_type;
    source.ice_scale = pasted->ice_scale;
    *pasted = std::move(source);
    // The file that it names may change or go with its addon.
    const mm_string vehicle_path = pasted->vehicle_file_name;
    if (pasted->component_type == e_addon_component_type::vehicle &&
        !set_vehicle(*pasted, vehicle_path, pasted->vehicle_file_store))
    {
        delete_component(pasted->id);
        return nullptr;
    }
    return pasted;
}

// ---- Files ----

void c_addon_document::clear()
{
    addon = {.name = "Unnamed Addon", .script_source = default_addon_script};
    location_id = 0;
    is_changed = false;
}

mm_string c_addon_document::get_vehicle_path(const c_addon_component& component, mm_file_root& store) const
{
    const bool has_own_file = !component.vehicle_file_name.empty();
    store = has_own_file ? component.vehicle_file_store : addon.file_store;
    return has_own_file ? component.vehicle_file_name : addon.folder_path + "/" + get_vehicle_file_name(component.id);
}

// Stores where a component is on the vehicle that carries it, from the middle of the vehicle's bounds.
static void update_parent_transform(c_addon_component& component, const c_addon_location& location)
{
    const auto parent = std::ranges::find(location.components, component.vehicle_parent_id, &c_addon_component::id);
    if (component.vehicle_parent_id == 0 || parent == location.components.end())
        return;
    mm_mat4d frame = get_addon_component_transform(*parent);
    mat4d_get_translation(frame) = frame * ((parent->spawn_bounds.min + parent->spawn_bounds.max) / 2);
    component.vehicle_parent_transform =
        mat4_init_from_mat4d(mat4d_inverse(frame) * get_addon_component_transform(component));
}

bool c_addon_document::save(const mm_string& name)
{
    if (!is_plain_file_name(name))
        return false;
    const mm_string build_folder = mm_string(working_folder) + "save", folder = mm_string(saved_folder) + name;
    files.delete_user_path(build_folder, /*recursive*/ true);
    c_addon saved = addon;
    saved.name = name;
    for (c_addon_location& location : saved.locations)
        for (c_addon_component& component : location.components)
        {
            update_parent_transform(component, location);
            if (component.component_type != e_addon_component_type::vehicle)
                continue;
            mm_file_root store;
            mm_string text;
            const mm_string path = get_vehicle_path(component, store), file_name = get_vehicle_file_name(component.id);
            if (!read_addon_file(files, store, path, text) ||
                !files.write_user_text_file(build_folder + "/" + file_name, text))
                return false;
            component.vehicle_file_name = folder + "/" + file_name;
            component.vehicle_file_store = mm_file_root::user;
        }
    saved.folder_path = folder;
    saved.file_store = mm_file_root::user;
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("playlist", saved);
    mm_string playlist;
    archive.get_output_text(playlist, true);
    if (!files.write_user_text_file(build_folder + "/playlist.xml", playlist) ||
        !files.write_user_text_file(build_folder + "/script.lua", saved.script_source) ||
        !files.copy_directory_tree(build_folder, folder, mm_file_root::user))
        return false;
    addon = std::move(saved);
    is_changed = false;
    return true;
}

bool c_addon_document::save_under_free_name(const mm_string& name)
{
    mm_string free_name = name;
    for (int32_t number = 2; files.user_file_exists(mm_string(saved_folder) + free_name + "/playlist.xml"); ++number)
        free_name = name + mm_string::from_int(number, " %d");
    return save(free_name);
}

bool c_addon_document::write_recovery_copy()
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("playlist", addon);
    mm_string text = addon.script_source;
    archive.get_output_text(text, false);
    if (text == recovered_text)
        return true;
    c_addon_document copy = *this;
    if (!(recovery_name.empty() ? copy.save_under_free_name("autosave") : copy.save(recovery_name)))
        return false;
    recovery_name = copy.get_saved_name();
    recovered_text = std::move(text);
    return true;
}

void c_addon_document::delete_recovery_copy()
{
    if (!recovery_name.empty() && get_saved_name() != recovery_name) // or the player goes on with it
        files.delete_user_path(mm_string(saved_folder) + recovery_name, /*recursive*/ true);
    recovery_name = recovered_text = "";
}

bool c_addon_document::leave_folder(const mm_string& folder)
{
    if (addon.file_store != mm_file_root::user || addon.folder_path != folder.view())
        return true;
    for (c_addon_location& location : addon.locations)
        for (c_addon_component& component : location.components)
        {
            mm_file_root store;
            const mm_string path = get_vehicle_path(component, store);
            if (component.component_type == e_addon_component_type::vehicle && !set_vehicle(component, path, store))
                return false;
        }
    addon.folder_path = "";
    is_changed = true;
    return true;
}

mm_string c_addon_document::get_saved_name() const
{
    const std::string_view path = addon.folder_path;
    const bool is_own = addon.file_store == mm_file_root::user && path.starts_with(saved_folder);
    return is_own ? mm_string(path.substr(saved_folder.size())) : mm_string();
}

bool c_addon_document::load(const mm_string& folder, mm_file_root store)
{
    c_addon loaded;
    if (!loaded.load(files, folder, store))
        return false;
    for (c_addon_location& location : loaded.locations)
    {
        // A file that was written by hand may lack the counters.
        loaded.location_id_counter = std::max(loaded.location_id_counter, location.id);
        for (c_addon_component& component : location.components)
        {
            loaded.component_id_counter = std::max(loaded.component_id_counter, component.id);
            // The game only looks in the addon's own folder, which may have been copied or renamed since it was saved.
            mm_string text;
            if (component.component_type == e_addon_component_type::vehicle &&
                read_addon_file(files, store, folder + "/" + get_vehicle_file_name(component.id), text))
                component.vehicle_file_name = "";
        }
    }
    addon = std::move(loaded);
    location_id = 0;
    is_changed = false;
    return true;
}

std::vector<mm_string> c_addon_document::find_errors()
{
    std::vector<mm_string> errors;
    if (addon.locations.empty() && addon.script_source.empty())
        errors.push_back(get_localized_text(e_text::addon_needs_content));
    for (const c_addon_location& location : addon.locations)
        for (const c_addon_component& component : location.components)
        {
            mm_file_root store;
            mm_string text;
            const mm_string path = get_vehicle_path(component, store);
            if (component.component_type == e_addon_component_type::vehicle &&
                !read_addon_file(files, store, path, text))
                errors.push_back(get_localized_text(e_text::addon_vehicle_missing));
        }
    return errors;
}
