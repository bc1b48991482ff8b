#include "scripting/addons/addon.h"

#include "foundation/io/archive.h"
#include "foundation/io/flag_text.h"
#include "foundation/io/xml_library.h"
#include "foundation/io/xml_mistake.h"
#include "foundation/io/xml_read_log.h"
#include "foundation/log.h"
#include "scripting/addons/addon_folder.h"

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

// Authors write playlists by hand, but the archive understands only "true".
static void normalize_flags(mm_xml_node& node, const mm_string& folder)
{
    for (auto* attribute = node.first_attribute(); attribute; attribute = attribute->next_attribute())
    {
        const std::string_view name(attribute->name(), attribute->name_size());
        if (!name.starts_with("is_") && name.find("_is_") == name.npos && name != "show_zone_on_map")
            continue;
        const std::string_view given(attribute->value(), attribute->value_size());
        const std::optional<bool> flag = parse_flag(given);
        if (!flag)
            log_line("The playlist of the addon \"%s\" has %s=\"%s\", which counts as false.", folder.c_str(),
                     std::string(name).c_str(), std::string(given).c_str());
        attribute->value(flag.value_or(false) ? "true" : "false");
    }
    for (mm_xml_node* child = node.first_node(); child; child = child->next_sibling())
        normalize_flags(*child, folder);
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
        normalize_flags(*archive.node(), folder);
        const mm_xml_read_log reads;
        archive.serialize("playlist", loaded);
        if (const std::string mistake = reads.find_mistake(*archive.node()); !mistake.empty())
            log_line("The playlist of the addon \"%s\": %s.", folder.c_str(), mistake.c_str());
        for (const c_addon_location& location : loaded.locations)
            for (const c_addon_component& component : location.components)
                if (component.component_type > e_addon_component_type::last)
                    log_once("The playlist of the addon \"%s\": there is no component_type=\"%u\".", folder.c_str(),
                             static_cast<uint32_t>(component.component_type));
    }
    else
        log_line("The playlist of the addon \"%s\" isn't XML (%s). It has no locations.", folder.c_str(),
                 find_xml_mistake(playlist).c_str());
    loaded.folder_path = folder;
    loaded.file_store = store;
    if (!read_addon_script(files, store, folder, loaded.script_source))
        log_line("The addon \"%s\" has no readable \"script.lua\".", folder.c_str());
    *this = std::move(loaded);
    return true;
}

mm_string c_addon::get_full_path() const
{
    return get_full_addon_path(file_store, folder_path);
}
