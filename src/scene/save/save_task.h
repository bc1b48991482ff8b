// The save task: writes a snapshot of the world to the working folder and copies that to the save folders, on the
// streaming thread. A save folder keeps its old content until the copy is complete.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/io/disk_error.h"
#include "foundation/string.h"
#include "foundation/threads/thread_task.h"
#include <memory>
#include <string>
#include <vector>

class c_vehicle_snapshot;
class mm_archive;
class mm_file_system;
class mm_task_thread;

class c_game_save_thread_task final : public mm_thread_task
{
public:
    explicit c_game_save_thread_task(mm_file_system& files);
    ~c_game_save_thread_task() override;

    void run() override;

    std::unique_ptr<mm_archive> scene_xml; // printed by the task
    mm_buffer tree_state;
    mm_buffer oil_spill_state;
    struct text_file
    {
        mm_string path, text;
    };
    struct binary_file
    {
        mm_string path;
        mm_buffer content;
    };
    mm_ring_queue<binary_file> tile_states;
    mm_task_thread* thread = nullptr; // if set, its waiting tile tasks run between the save's files
    // The other vehicles are already in the working folder.
    std::vector<std::shared_ptr<const c_vehicle_snapshot>> vehicles;
    mm_ring_queue<text_file> script_data; // each script's "g_savedata"
    mm_string save_name;                  // folder name below "saves/"
    mm_string resumed_save;               // the folder that the server's next start loads; may be empty
    mm_string named_save;                 // an extra copy requested by an operator; may be empty
    bool sets_aside = false;              // save_name may hold another world, which must be renamed first
    bool continues_folder = false;        // the working folder already holds a complete state of the world
    bool lacks_script_data = false;       // the rest is written, but the save counts as failed
    bool is_last = false;                 // no session follows, so the working folder may become the save
    bool reloads_scripts = false;
    bool answers_players = false; // the result is announced in the chat

    // Results.
    bool succeeded = false;
    mm_string failed_save;       // on failure, the first save that couldn't be written
    disk_error cause;            // on failure
    bool is_state_lost = false;  // on failure: neither the next start's save nor another folder has the latest state
    std::string replaced_date;   // when the save was written that named_save has replaced; empty if there was none
    bool is_folder_lost = false; // somebody has deleted the working folder, with what isn't loaded

private:
    // The save that the server's next start loads.
    const mm_string& get_next_loaded() const { return resumed_save.empty() ? save_name : resumed_save; }
    void let_tile_tasks_pass();
    bool write_working_folder();
    bool write_previous_digest();
    bool write_world_id();
    bool copy_to(const mm_string& name);
    bool copy_to_named_save();
    bool keep_working_folder(const mm_string& name);
    bool is_save_of_this_world(const mm_string& name) const;
    bool is_also_saved_elsewhere(const mm_string& name) const;
    bool set_other_world_aside(const mm_string& name);

    mm_file_system& file_system;
};

// Returns whether the save folder holds a world, readable or not.
bool has_save(mm_file_system& files, const mm_string& save_name);

// Returns when the save was written, such as "2026-12-24 18:30 (7 days ago)" in local time, or an empty string if there
// is none.
std::string describe_save_time(mm_file_system& files, const mm_string& save_name);

// Returns the digest of the save's scene file, or an empty string if it can't be read.
mm_string get_scene_digest(mm_file_system& files, const mm_string& save_name);

inline constexpr char unreadable_save_reason[] = ".unreadable-";
inline constexpr char replaced_save_reason[] = ".";

// Renames the save folder to an unused name built from `reason` and the current time. Returns the new name, or an empty
// string if the folder doesn't exist or can't be renamed.
mm_string set_save_aside(mm_file_system& files, const mm_string& save_name, const char* reason);

// Logs what set_save_aside and a failed save at shutdown have kept of the world that was loaded from `save_name`, and
// of the worlds that it has replaced: an operator may have missed the line that gave the new name.
void log_kept_saves(mm_file_system& files, const mm_string& save_name);

// Renames a damaged file of the working folder, so that the saves keep it beside its successor, and logs the new name
// after `effect`.
void set_damaged_file_aside(mm_file_system& files, const mm_string& path, const mm_string& effect);
