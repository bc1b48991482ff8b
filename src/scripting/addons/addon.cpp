#include "scripting/addons/addon.h"

#include "foundation/io/archive.h"
#include "foundation/io/flag_text.h"
#include "foundation/io/xml_library.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/io/xml_read_log.h"
#include "foundation/log.h"
#include "scripting/addons/addon_folder.h"
#include "wildlife/creatures/creature_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

#include <unordered_set>

void c_addon_location::serialize(mm_archive& archive)
{
    const auto drop_retired = [&]
    {
        std::erase_if(components, [](const c_addon_component& component)
                      { return component.component_type == e_addon_component_type::retired; });
    };
    archive.serialize("id", id);
    archive.serialize("tile", tile);
    archive.serialize("name", name);
    archive.serialize("is_env_mod", is_env_mod);
    archive.serialize("env_mod_spawn_num", env_mod_spawn_num);
    drop_retired();
    archive.serialize_list("components", "c", components);
    drop_retired();
}

void c_addon::serialize(mm_archive& archive)
{
    archive.serialize("folder_path", folder_path);
    archive.serialize("file_store", file_store);
    archive.serialize("name", name);
    if (!archive.begin_object("locations"))
        return;
    archive.serialize("location_id_counter", location_id_counter);
    archive.serialize_list("locations", "l", locations);
    archive.serialize("component_id_counter", component_id_counter);
    archive.end_object();
}

// Logs a mistake of the playlist and keeps it for the players.
static void note_mistake(c_addon& addon, const mm_string& folder, const std::string& problem)
{
    constexpr size_t max_mistakes = 10, max_length = 1024; // a file can have any number, and quote a string of any size
    const size_t count = addon.mistakes.size();
    const std::string text = count < max_mistakes ? problem.substr(0, max_length) : " has further mistakes.";
    if (count > max_mistakes || std::ranges::find(addon.mistakes, "The playlist" + text) != addon.mistakes.end())
        return;
    log_line("The playlist of the addon \"%s\"%s", folder.c_str(), text.c_str());
    addon.mistakes.push_back("The playlist" + text);
}

// Authors write playlists by hand, but the archive understands only "true".
static void normalize_flags(mm_xml_node& node, c_addon& addon, const mm_string& folder)
{
    for (auto* attribute = node.first_attribute(); attribute; attribute = attribute->next_attribute())
    {
        const std::string_view name(attribute->name(), attribute->name_size());
        if (!name.starts_with("is_") && name.find("_is_") == name.npos && name != "show_zone_on_map")
            continue;
        const std::string_view given(attribute->value(), attribute->value_size());
        const std::optional<bool> flag = parse_flag(given);
        if (!flag)
            note_mistake(addon, folder,
                         " has " + std::string(name) + "=\"" + std::string(given) + "\", which counts as false.");
        attribute->value(flag.value_or(false) ? "true" : "false");
    }
    for (mm_xml_node* child = node.first_node(); child; child = child->next_sibling())
        normalize_flags(*child, addon, folder);
}

// Returns the attribute whose value no type has, such as animal_type="9", or an empty string.
static std::string find_unknown_type(const c_addon_component& component)
{
    using enum e_addon_component_type;
    const auto describe = [](const char* name, int64_t value, bool is_known)
    { return is_known ? "" : name + ("=\"" + std::to_string(value) + "\""); };
    const e_addon_component_type type = component.component_type;
    const auto object_type = static_cast<e_dynamic_object_type>(component.dynamic_object_type);
    if (type == object)
        return describe("dynamic_object_type", component.dynamic_object_type,
                        object_type >= e_dynamic_object_type::none && object_type <= e_dynamic_object_type::last);
    if (type == animal)
        return describe("animal_type", component.animal_type, is_addon_animal_type(component.animal_type));
    if (type == creature)
        return describe("creature_type", component.creature_type, get_creature_definition(component.creature_type));
    return describe("component_type", static_cast<int64_t>(type), type <= last);
}

static bool is_inside_out(const mm_aabb& box)
{
    return box.min.x > box.max.x || box.min.y > box.max.y || box.min.z > box.max.z;
}

static void check_components(c_addon& addon, const mm_string& folder)
{
    std::unordered_set<uint32_t> ids; // of the whole playlist, because they name the files of vehicles
    for (const c_addon_location& location : addon.locations)
    {
        std::unordered_set<uint32_t> vehicles = {0}, nodes;
        for (const c_addon_component& component : location.components)
        {
            if (component.id != 0 && !ids.insert(component.id).second)
                note_mistake(addon, folder, ": several components have id=\"" + std::to_string(component.id) + "\".");
            if (component.component_type == e_addon_component_type::vehicle)
                vehicles.insert(component.id);
            if (component.component_type == e_addon_component_type::graph_node)
                nodes.insert(component.id);
        }
        for (const c_addon_component& component : location.components)
        {
            const std::string in_component = " in <c id=\"" + std::to_string(component.id) + "\">";
            const std::string place = in_component + " is no ";
            if (const std::string unknown = find_unknown_type(component); !unknown.empty())
                note_mistake(addon, folder, ": there is no " + unknown + ".");
            if (component.component_type == e_addon_component_type::button)
                note_mistake(addon, folder, ": a component with component_type=\"7\" does nothing.");
            if (is_inside_out(component.spawn_bounds))
                note_mistake(addon, folder,
                             ": the spawn_bounds" + in_component + " have a larger number in min than in max.");
            if (!vehicles.contains(component.vehicle_parent_id))
                note_mistake(addon, folder,
                             ": vehicle_parent_id=\"" + std::to_string(component.vehicle_parent_id) + "\"" + place +
                                 "vehicle of its location.");
            if (component.component_type != e_addon_component_type::graph_node)
                continue;
            for (const uint32_t link : component.graph_links)
                if (!nodes.contains(link))
                    note_mistake(addon, folder,
                                 ": the link to \"" + std::to_string(link) + "\"" + place + "node of its location.");
        }
        if (!nodes.empty() && !location.is_env_mod)
            note_mistake(addon, folder,
                         ": the nodes in \"" + std::string(location.name) +
                             "\" make no routes, because it lacks is_env_mod=\"true\".");
    }
}

bool c_addon::load(mm_file_system& files, const mm_string& folder, mm_file_root store)
{
    mm_string playlist;
    if (!read_addon_file(files, store, folder + "/playlist.xml", playlist))
        return false;
    c_addon loaded = {.name = "Unnamed Addon"};
    mm_archive archive(e_archive_format::xml, false);
    if (archive.load_text(playlist))
    {
        normalize_flags(*archive.node(), loaded, folder);
        const mm_xml_read_log reads;
        archive.serialize("playlist", loaded);
        if (const std::string mistake = reads.find_mistake(*archive.node()); !mistake.empty())
            note_mistake(loaded, folder, ": " + mistake + ".");
        check_components(loaded, folder);
    }
    else
        note_mistake(loaded, folder, " isn't XML (" + find_xml_mistake(playlist) + "). It has no locations.");
    loaded.folder_path = folder;
    loaded.file_store = store;
    bool has_no_script = false; // it may have only locations
    if (!read_addon_script(files, store, folder, loaded.script_source, &has_no_script) && !has_no_script)
        log_line("The addon \"%s\" has no readable \"script.lua\".", folder.c_str());
    else if (has_no_script && loaded.locations.empty())
        note_mistake(loaded, folder, " has no locations, and the \"script.lua\" beside it is missing or empty.");
    *this = std::move(loaded);
    return true;
}

mm_string c_addon::get_full_path() const
{
    return get_full_addon_path(file_store, folder_path);
}
