#include "scene/save_task.h"

#include <cstdio>
#include <ctime>

#include "foundation/file_system.h"
#include "scene/working_folder.h"

void c_game_save_thread_task::run()
{
    if (!write_working_folder())
        return;
    const mm_string aside = sets_aside ? set_save_aside(file_system, save_name, ".") : mm_string();
    if (!aside.empty())
        std::printf("The save \"%s\" of another world is kept as \"%s\".\n", save_name.c_str(), aside.c_str());
    const auto copy_to = [&](const mm_string& name)
    { return file_system.copy_directory_tree(working_folder::path, get_save_folder(name), mm_file_root::user); };
    succeeded = copy_to(save_name) && (named_save.empty() || named_save == save_name || copy_to(named_save));
}

bool c_game_save_thread_task::write_working_folder()
{
    const auto write = [&](const text_file& file) { return file_system.write_user_text_file(file.path, file.text); };
    return std::all_of(vehicle_states.begin(), vehicle_states.end(), write) &&
           std::all_of(script_data.begin(), script_data.end(), write) &&
           file_system.write_user_text_file(working_folder::scene_file, scene_xml) &&
           file_system.write_user_file(working_folder::tree_state_file, tree_state) &&
           file_system.write_user_file(working_folder::oil_spill_state_file, oil_spill_state);
}

mm_string set_save_aside(mm_file_system& files, const mm_string& save_name, const char* reason)
{
    const std::time_t now = std::time(nullptr);
    std::tm utc = {};
    gmtime_r(&now, &utc);
    char time[32];
    std::strftime(time, sizeof(time), "%Y-%m-%dT%H-%M-%SZ", &utc);

    const mm_string aside = save_name + reason + time;
    for (int32_t attempt = 1; attempt < 10; ++attempt)
    {
        const mm_string name = attempt == 1 ? aside : aside + "-" + mm_string::from_int(attempt, "%d");
        if (files.move_user_path(get_save_folder(save_name), get_save_folder(name)))
            return name;
    }
    return {};
}
