// Writes a picture of the world into the working folder and copies that into the folders of saves, on the "streaming"
// thread. Until the copy is whole a save keeps its old content.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "foundation/threads/thread_task.h"

class mm_file_system;

class c_game_save_thread_task final : public mm_thread_task
{
public:
    explicit c_game_save_thread_task(mm_file_system& files) : file_system(files) {}
    ~c_game_save_thread_task() override { wait_until_unused(); }

    void run() override;

    mm_string scene_xml;
    mm_buffer tree_state;
    mm_buffer oil_spill_state;
    struct text_file
    {
        mm_string path, text;
    };
    mm_ring_queue<text_file> vehicle_files;
    mm_ring_queue<text_file> vehicle_states; // of those that are loaded; the others lie in the working folder
    mm_ring_queue<text_file> script_data;    // each script's "g_savedata"
    mm_string save_name;                     // of the folder below "saves/"
    mm_string resumed_save;                  // the folder that the server's next start loads; empty: none, as below
    mm_string named_save;                    // one that an operator asked for
    bool sets_aside = false; // another world may lie at save_name: until that is kept under another name
    bool reloads_scripts = false;
    bool answers_players = false; // they are told how it went

    // Afterwards.
    bool succeeded = false;
    mm_string failed_save; // otherwise: the name of the first that wasn't written

private:
    bool write_working_folder();
    bool copy_to(const mm_string& name);

    mm_file_system& file_system;
};

// Whether a world lies there, readable or not.
bool has_save(mm_file_system& files, const mm_string& save_name);

// Gives the save's folder a name that isn't taken, made from the given text and the time. Returns the new name of the
// folder below "saves/", or nothing when there was no such folder or it couldn't be renamed.
mm_string set_save_aside(mm_file_system& files, const mm_string& save_name, const char* reason);
