#include "scripting/host/script_instance.h"

#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "platform/settings/server_playlist_entry.h"
#include "scene/save/working_folder.h"
#include "scripting/addons/addon_folder.h"

void c_playlist_script_instance::serialize(mm_archive& archive)
{
    archive.serialize("script_id", script_id);
    archive.serialize("store", store);
    archive.serialize("path", path, default_path);
    if (archive.is_binary())
        return;
    if (archive.is_writing())
        has_no_savedata = script.get_state() && !script.has_savedata();
    archive.serialize("has_no_savedata", has_no_savedata);
}

void c_playlist_script_instance::load_script(mm_file_system& files)
{
    const mm_string full_path = get_full_addon_path(store, path);
    const auto is_its_path = [&](const char* shipped) { return full_path == shipped; };
    if (is_removed)
        source = mm_string();
    const bool is_missing = !is_removed && !read_addon_script(files, store, path, source);
    has_former_source = is_missing && !source.empty();
    if (is_missing && std::ranges::any_of(get_default_playlists(), is_its_path)) // c_addon_manager reports the others
        log_line("The script of the addon \"%s\" can't be read. Its data are kept.", path.c_str());
    script.path = path;
    script.store = store;
    script.start(source);
}

mm_string c_playlist_script_instance::get_savedata_path() const
{
    return working_folder::script_data + mm_string::from_int(static_cast<int32_t>(script_id), "%u") + ".xml";
}

void c_playlist_script_instance::load_savedata(mm_file_system& files)
{
    const mm_string file = get_savedata_path();
    mm_string xml;
    bool is_missing = false;
    const bool is_read = files.read_user_text_file(file, xml, &is_missing);
    if ((is_read || !is_missing) && !script.load_savedata(xml))
        stop_without_savedata();
}

void c_playlist_script_instance::stop_without_savedata()
{
    script.stop_without_savedata(get_savedata_path().substr(std::string_view(working_folder::path).size() + 1));
}
