#include "scene/save/save_task.h"

#include <ctime>
#include <random>
#include <set>

#include "foundation/io/archive.h"
#include "foundation/io/copy_pause.h"
#include "foundation/io/file_system.h"
#include "foundation/io/md5.h"
#include "foundation/log.h"
#include "foundation/threads/task_thread.h"
#include "scene/save/working_folder.h"
#include "serialisation/game_data.h"
#include "tiles/streaming/tile_tasks.h"
#include "vehicle/assembly/vehicle_snapshot.h"

static constexpr char utc_time_format[] = "%Y-%m-%dT%H-%M-%SZ";
static constexpr char unsaved_world_prefix[] = "unsaved_world.";

// Returns false if the save has no id, like those of earlier versions.
static bool read_world_id(mm_file_system& files, const mm_string& save_name, mm_string& id)
{
    const char* const file_name = working_folder::world_id_file + std::string_view(working_folder::path).size();
    return files.read_user_text_file(get_save_folder(save_name) + file_name, id);
}

static mm_string get_utc_time_text()
{
    const std::time_t now = std::time(nullptr);
    std::tm utc = {};
    gmtime_r(&now, &utc);
    char time[32];
    std::strftime(time, sizeof(time), utc_time_format, &utc);
    return time;
}

c_game_save_thread_task::c_game_save_thread_task(mm_file_system& files) : file_system(files) {}

c_game_save_thread_task::~c_game_save_thread_task()
{
    wait_until_unused();
}

void c_game_save_thread_task::run()
{
    const mm_string& next_loaded = get_next_loaded();
    failed_save = next_loaded;
    is_folder_lost = continues_folder && !file_system.user_file_exists(working_folder::scene_file);
    if (is_folder_lost)
        log_line("The folder \"%s\" was deleted while the server ran. The save lacks the vehicles and islands that "
                 "weren't loaded; earlier saves are kept beside it.",
                 working_folder::path);
    // Write the folder that the next start loads first: the disk may only have space for one copy.
    const bool is_written = write_working_folder();
    succeeded = is_written && write_previous_digest();
    const bool replaces_own = succeeded && is_save_of_this_world(named_save); // the last copy may move the folder
    succeeded = succeeded && (resumed_save.empty() || copy_to(resumed_save)) &&
                (save_name == resumed_save || copy_to(save_name)) &&
                (named_save.empty() || named_save == save_name || named_save == resumed_save ||
                 ((replaces_own || set_other_world_aside(named_save)) && copy_to_named_save()));
    if (!succeeded)
        cause = get_disk_error();
    is_state_lost =
        !succeeded && failed_save == next_loaded && !(is_last && is_written && keep_working_folder(next_loaded));
    vehicles.clear(); // freeing the XML trees would stall the logic thread
    scene_xml.reset();
}

// The end of the session would delete the only copy of the latest state.
bool c_game_save_thread_task::keep_working_folder(const mm_string& name)
{
    const mm_string kept = unsaved_world_prefix + get_utc_time_text();
    if (!file_system.move_user_path(working_folder::path, kept))
        return false;
    log_line("The latest state of the world is kept as \"%s\". To go on from there, put it in the place of \"%s\".",
             kept.c_str(), get_save_folder(name).c_str());
    return true;
}

bool c_game_save_thread_task::copy_to(const mm_string& name)
{
    let_tile_tasks_pass();
    failed_save = name;
    copy_pause = [this] { let_tile_tasks_pass(); };
    const bool replaces_only_copy = name == save_name && sets_aside && !is_also_saved_elsewhere(name);
    copy_pause = nullptr;
    if ((is_folder_lost || replaces_only_copy) && !set_other_world_aside(name))
        return false;
    if (name == save_name)
        sets_aside = false;
    copy_pause = [this] { let_tile_tasks_pass(); };
    const bool is_copied =
        file_system.copy_directory_tree(working_folder::path, get_save_folder(name), mm_file_root::user);
    copy_pause = nullptr;
    return is_copied || (is_last && file_system.move_directory_tree(working_folder::path, get_save_folder(name)));
}

bool c_game_save_thread_task::copy_to_named_save()
{
    const std::string date = describe_save_time(file_system, named_save);
    if (!copy_to(named_save))
        return false;
    replaced_date = date;
    return true;
}

bool c_game_save_thread_task::is_save_of_this_world(const mm_string& name) const
{
    mm_string id, saved_id;
    return file_system.read_user_text_file(working_folder::world_id_file, id) &&
           read_world_id(file_system, name, saved_id) && id == saved_id;
}

// A world that was played under another name has left the same state in its own save. Keeping both would add a copy
// whenever an operator or a host changes to another world.
bool c_game_save_thread_task::is_also_saved_elsewhere(const mm_string& name) const
{
    const mm_string digest = get_scene_digest(file_system, name);
    mm_ring_queue<c_file_directory_entry> saves;
    if (!digest.empty())
        list_user_directory(file_system, saves, "", false, true, mm_string("saves").to_wstring());
    for (const c_file_directory_entry& save : saves)
    {
        const std::string_view path = save.file_path.view();
        const mm_string other = path.substr(path.rfind('/') + 1);
        if (!save.is_directory || other == name || get_scene_digest(file_system, other) != digest ||
            !file_system.has_same_files(get_save_folder(name), get_save_folder(other))) // e.g. an unfinished backup
            continue;
        log_line("The save \"%s\" is replaced. What it held is also saved as \"%s\".", name.c_str(), other.c_str());
        return true;
    }
    return false;
}

bool c_game_save_thread_task::set_other_world_aside(const mm_string& name)
{
    failed_save = name;
    const mm_string aside = set_save_aside(file_system, name, replaced_save_reason);
    if (!aside.empty())
        log_line("The save \"%s\"%s is kept as \"%s\". To go on from there, set save_name to that name.", name.c_str(),
                 is_folder_lost ? "" : ", which may be of another world or have what the loaded save lacks,",
                 aside.c_str());
    return !aside.empty() || !has_save(file_system, name);
}

// Players would otherwise get no new islands until the save is finished.
void c_game_save_thread_task::let_tile_tasks_pass()
{
    if (thread)
        thread->run_waiting_tasks([](const mm_thread_task& task)
                                  { return dynamic_cast<const c_tile_task*>(&task) != nullptr; });
}

bool c_game_save_thread_task::write_working_folder()
{
    // These come first, because a tile task that passes may write a newer state.
    for (const binary_file& file : tile_states)
    {
        if (!file_system.write_user_file(file.path, file.content))
            return false;
    }
    const auto write = [&](const text_file& file)
    {
        let_tile_tasks_pass();
        return file_system.write_user_text_file(file.path, file.text);
    };
    const auto write_state = [&](const char* path, const mm_buffer& state)
    {
        let_tile_tasks_pass();
        return file_system.write_user_file(path, state);
    };
    const auto write_vehicle = [&](const std::shared_ptr<const c_vehicle_snapshot>& vehicle)
    {
        let_tile_tasks_pass();
        return vehicle->write_files(file_system);
    };
    mm_string scene_text;
    scene_xml->get_output_text(scene_text, true);
    const mm_string time = std::to_string(std::time(nullptr));
    return std::ranges::all_of(vehicles, write_vehicle) && std::all_of(script_data.begin(), script_data.end(), write) &&
           write({working_folder::scene_file, scene_text}) && write_world_id() &&
           write({working_folder::save_time_file, time}) && write_state(working_folder::tree_state_file, tree_state) &&
           write_state(working_folder::oil_spill_state_file, oil_spill_state);
}

bool c_game_save_thread_task::write_world_id()
{
    if (file_system.user_file_exists(working_folder::world_id_file))
        return true;
    std::random_device random;
    mm_string id;
    if (!is_folder_lost || !read_world_id(file_system, get_next_loaded(), id))
        id = std::to_string(uint64_t{random()} << 32 | random());
    return file_system.write_user_text_file(working_folder::world_id_file, id);
}

// If the process dies between the two copies, this lets the next start recognize the default save as its own.
bool c_game_save_thread_task::write_previous_digest()
{
    const bool is_earlier_save =
        !resumed_save.empty() && resumed_save != save_name && save_name == default_save_name && !sets_aside;
    const mm_string digest = is_earlier_save ? get_scene_digest(file_system, save_name) : mm_string();
    if (digest.empty()) // also if somebody has deleted that save
    {
        file_system.delete_user_path(working_folder::previous_digest_file, false);
        return true;
    }
    return file_system.write_user_text_file(working_folder::previous_digest_file, digest);
}

mm_string get_scene_digest(mm_file_system& files, const mm_string& save_name)
{
    mm_buffer scene;
    mm_string digest;
    if (files.read_user_file(get_saved_scene_file(save_name), scene))
    {
        mm_md5 md5;
        md5.md5_update(scene.data, scene.size);
        md5.md5_hex(digest);
    }
    return digest;
}

bool has_save(mm_file_system& files, const mm_string& save_name)
{
    mm_buffer scene;
    bool is_missing = false;
    return files.read_user_file(get_saved_scene_file(save_name), scene, &is_missing) || !is_missing;
}

// Earlier saves don't hold their time. Returns 0 if there is no such save.
static std::time_t get_save_time(mm_file_system& files, const mm_string& folder)
{
    const char* const file_name = working_folder::save_time_file + std::string_view(working_folder::path).size();
    mm_string text;
    if (files.read_user_text_file(folder + file_name, text))
        if (const std::time_t written = std::atoll(text.c_str()); written > 0)
            return written;
    mm_ring_queue<c_file_directory_entry> entries;
    list_user_directory(files, entries, "", false, false, folder.to_wstring());
    const auto scene = std::ranges::find_if(entries, [](const c_file_directory_entry& entry)
                                            { return entry.file_path.view().ends_with("/scene.xml"); });
    return scene == entries.end() ? 0 : scene->last_write_time;
}

static std::string describe_folder_time(mm_file_system& files, const mm_string& folder)
{
    constexpr int64_t minute = 60, hour = 60 * minute, day = 24 * hour;
    const std::time_t written = get_save_time(files, folder);
    if (written == 0)
        return {};
    std::tm local = {};
    localtime_r(&written, &local);
    char date[32];
    std::strftime(date, sizeof(date), "%Y-%m-%d %H:%M", &local);
    const int64_t age = std::max<int64_t>(std::time(nullptr) - written, 0);
    const auto [unit, name] = age < 2 * hour  ? std::pair(minute, " minute")
                              : age < 2 * day ? std::pair(hour, " hour")
                                              : std::pair(day, " day");
    return std::string(date) + " (" + std::to_string(age / unit) + name + (age / unit == 1 ? " ago)" : "s ago)");
}

std::string describe_save_time(mm_file_system& files, const mm_string& save_name)
{
    return describe_folder_time(files, get_save_folder(save_name));
}

// Returns the names of the folders in `folder` that start with the prefix and a time, the latest first.
static std::vector<std::string> find_dated_folders(mm_file_system& files, const char* folder, const std::string& prefix)
{
    mm_ring_queue<c_file_directory_entry> entries;
    list_user_directory(files, entries, "", false, true, mm_string(folder).to_wstring());
    std::vector<std::string> names;
    for (const c_file_directory_entry& entry : entries)
    {
        const std::string_view path = entry.file_path.view();
        const std::string name(path.substr(path.rfind('/') + 1));
        std::tm time = {};
        if (entry.is_directory && name.starts_with(prefix) &&
            strptime(name.c_str() + prefix.size(), utc_time_format, &time))
            names.push_back(name);
    }
    std::ranges::sort(names, std::greater());
    return names;
}

static const char* describe_kept_world(mm_file_system& files, const mm_string& kept_save, const mm_string& loaded_save)
{
    if (!has_save(files, loaded_save)) // a new world
        return "It holds another world.";
    mm_string kept, loaded;
    if (!read_world_id(files, kept_save, kept) || !read_world_id(files, loaded_save, loaded))
        return "It may hold another world or another state of this one.";
    return kept == loaded ? "It holds another state of this world, perhaps a later one." : "It holds another world.";
}

void log_kept_saves(mm_file_system& files, const mm_string& save_name)
{
    constexpr size_t max_named = 3; // of each kind
    const auto log_all = [&](std::vector<std::string> names, const std::string& folder, auto&& describe)
    {
        std::erase(names, save_name.c_str());
        for (size_t i = 0; i < std::min(names.size(), max_named); ++i)
        {
            const std::string time = describe_folder_time(files, folder + names[i]);
            log_line("\"%s\"%s is kept. %s If nobody needs it, delete it.", (folder + names[i]).c_str(),
                     time.empty() ? "" : (" of " + time).c_str(), describe(names[i]).c_str());
        }
        if (names.size() > max_named)
            log_line("%zu older ones are kept beside them.", names.size() - max_named);
    };
    for (const mm_string& name : std::set<mm_string>{save_name, default_save_name}) // each save goes to both
    {
        const std::string prefix(name.view());
        log_all(find_dated_folders(files, "saves", prefix + replaced_save_reason), "saves/",
                [&](const std::string& kept)
                {
                    return describe_kept_world(files, kept, save_name) +
                           std::string(" To return to it, stop the server and set save_name to \"") + kept + "\".";
                });
        log_all(find_dated_folders(files, "saves", prefix + unreadable_save_reason), "saves/",
                [](const std::string& kept) {
                    return "It couldn't be read. To return to it, stop the server, repair it and set save_name to \"" +
                           kept + "\".";
                });
    }
    log_all(find_dated_folders(files, "", unsaved_world_prefix), "",
            [&](const std::string&)
            {
                return "It holds what the server couldn't save when it stopped. To return to it, stop the server and "
                       "put it in the place of \"" +
                       std::string(get_save_folder(save_name.empty() ? default_save_name : save_name).view()) + "\".";
            });
}

mm_string set_save_aside(mm_file_system& files, const mm_string& save_name, const char* reason)
{
    const mm_string aside = save_name + reason + get_utc_time_text();
    for (int32_t attempt = 1; attempt < 10; ++attempt)
    {
        const mm_string name = attempt == 1 ? aside : aside + "-" + mm_string::from_int(attempt, "%d");
        if (files.move_user_path(get_save_folder(save_name), get_save_folder(name)))
            return name;
    }
    return {};
}

void set_damaged_file_aside(mm_file_system& files, const mm_string& path, const mm_string& effect)
{
    constexpr int32_t max_copies = 100;
    const mm_string name = path.view().substr(std::string_view(working_folder::path).size() + 1);
    for (int32_t number = 1; number <= max_copies; ++number)
    {
        const mm_string suffix = mm_string::from_int(number, ".damaged-%u");
        if (!files.move_user_path(path, path + suffix))
            continue;
        log_line("The file \"%s\" is damaged. %s The saves keep the file as \"%s\"; a backup may have a whole one.",
                 name.c_str(), effect.c_str(), (name + suffix).c_str());
        return;
    }
    log_line("The file \"%s\" is damaged. %s It can't be renamed: %s", name.c_str(), effect.c_str(),
             get_disk_error().text.c_str());
}
