// Loads the session's world from a save and writes its saves. Logic thread only.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "foundation/string.h"
#include "scene/events/logic_event_queues.h"

class c_application_data;
class c_game_save_thread_task;
class c_scene;
class c_vehicle_snapshot;
class mm_file_system;
class mm_network_api;

class c_game_saver
{
public:
    explicit c_game_saver(c_scene& world);
    ~c_game_saver();

    // Copies the save named in the application data to the working folder and loads it. Returns false if there is no
    // readable save; an unreadable one is renamed.
    bool load_world(mm_file_system& files, c_application_data& application_data);

    // See c_game_logic::start_save and c_game_logic::wait_for_save.
    void start_save(mm_file_system& files, const mm_string& save_name);
    bool wait_for_save();

    // Reports a finished save and starts a requested one. Call once per tick.
    void update(mm_file_system& files, mm_network_api& network, c_logic_to_game_queue& logic_to_game);

    bool is_saving() const { return save_requested || save_task; }
    // Returns false if the first save of a new world failed. Its vehicles may lack their files then.
    bool is_world_on_disk() const { return has_working_folder; }

    std::unique_ptr<c_game_save_thread_task> save_task; // the running save
    bool save_requested = false;                        // starts once no save is running and all vehicles have loaded
    bool is_last_save = false;  // the next save ends the session; it also succeeds if the disk has no space for a copy
    bool is_state_lost = false; // the latest save failed, and only the running session has the latest state
    bool is_save_inaccessible = false; // the save could be neither loaded nor renamed, so there is no world to tick

private:
    void keep_unloaded_save(mm_file_system& files, const mm_string& name, bool is_copied);
    void inform_admins(const mm_network_api& network);
    // Administrators read when the automatic saves begin to fail, and when saving works again.
    void note_result(const mm_network_api& network, const c_game_save_thread_task& finished, const char* cause);
    bool complete_save(); // returns whether the save succeeded
    void start_with_early_snapshots(mm_file_system& files, const mm_string& save_name);
    void group_linked_vehicles();
    std::set<uint32_t> find_station_groups() const;
    bool take_early_snapshots(); // returns true once every vehicle has a current one
    void drop_outdated_snapshots();
    void prepare_scene_memory();

    struct early_snapshot
    {
        std::shared_ptr<const c_vehicle_snapshot> snapshot;
        std::vector<int64_t> contents; // what the vehicle held then
        uint32_t age_of_save = 0;      // early_snapshot_age at that time
    };

    c_scene& scene;
    // A requested save takes its vehicles' snapshots over several ticks, by vehicle id, before it starts.
    std::map<uint32_t, early_snapshot> early_snapshots;
    uint32_t early_snapshot_age = 0;         // ticks since the first one was taken
    std::shared_ptr<uint8_t[]> scene_memory; // freed right before the scene is written
    // The group of each vehicle that has been linked to another one since then.
    std::map<uint32_t, uint32_t> vehicle_groups;
    struct admin_notice // each administrator reads it once, also one who joins later
    {
        std::string text;
        std::set<uint64_t> informed; // accounts that have received it
    };
    admin_notice loss_notice;        // what the world lacks since it was loaded or last saved
    admin_notice failure_notice;     // why the saves fail; empty while they work
    mm_string resumed_save;          // the save that a dedicated server was started with; every save also goes there
    bool has_working_folder = false; // with the state of everything that isn't loaded
    bool owns_default_save = false;  // the default folder holds this world, or its previous content was renamed
};
