#include "scripting/addons/addon_folder.h"

#include "foundation/log.h"

// What is read from a file takes several times its size.
static constexpr uint32_t max_addon_file_size = 32 << 20;

mm_string get_full_addon_path(mm_file_root store, const mm_string& path)
{
    mm_string full_path = path;
    make_root_path(store, path, full_path);
    return full_path;
}

bool confine_addon_path(mm_file_root& store, mm_string& path)
{
    constexpr std::string_view rom_folder = "rom/";
    if (store == mm_file_root::plain_too && path.view().starts_with(rom_folder))
    {
        store = mm_file_root::rom;
        path = path.substr(rom_folder.size());
    }
    return store == mm_file_root::rom || store == mm_file_root::user;
}

bool read_addon_file(mm_file_system& files, mm_file_root store, const mm_string& path, mm_string& text,
                     bool* is_missing)
{
    mm_string confined = path;
    if (!confine_addon_path(store, confined))
        return false;
    mm_string content;
    const bool is_read = store == mm_file_root::user ? files.read_user_text_file(confined, content, is_missing)
                                                     : !files.read_text_file(store, confined, content);
    if (is_missing && store != mm_file_root::user)
        *is_missing = !is_read && files.is_file_missing(store, confined);
    if (!is_read)
        return false;
    if (content.length() > max_addon_file_size)
    {
        log_line("The addon's file \"%s\" is too large.", path.c_str());
        return false;
    }
    text = std::move(content);
    return true;
}

bool read_addon_script(mm_file_system& files, mm_file_root store, const mm_string& folder, mm_string& text,
                       bool* is_missing)
{
    return read_addon_file(files, store, folder + "/script.lua", text, is_missing);
}
