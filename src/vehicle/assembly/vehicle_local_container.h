// The vehicles that are loaded: it reads their files, ticks them and answers questions about them.
#pragma once

#include <memory>

#include "foundation/ring_queue.h"

class c_vehicle_hull;
class mm_task_thread;
class mm_thread_task_set_priority;
struct mm_mat4d;

enum class e_vehicle_entry_state : uint32_t
{
    unloaded = 0,
    requested = 1,
    loading = 2, // on "vehicle_save"
    unloading = 3,
    waiting_for_state = 4, // on a client: the server's picture of it is on its way
    ready = 5,
    file_loaded = 6 // waits for the rest of its batch
};

struct c_vehicle_local_container_entry
{
    uint32_t vehicle_id = 0;
    e_vehicle_entry_state state = e_vehicle_entry_state::requested;
};

class c_vehicle_local_container
{
public:
    c_vehicle_local_container(); // starts its threads
    ~c_vehicle_local_container();

    void update(); // once a tick

    // False, or null, for one that isn't there or isn't ready.
    bool get_body_transform(uint32_t vehicle_id, uint32_t body_index, mm_mat4d& out) const;
    bool get_vehicle_transform(uint32_t vehicle_id, mm_mat4d& out) const;

    mm_ring_queue<std::unique_ptr<c_vehicle_local_container_entry>> entries;
    mm_ring_queue<const c_vehicle_hull*> hulls; // of all bodies of the vehicles that are ready

private:
    std::unique_ptr<mm_task_thread> save_thread;
    std::unique_ptr<mm_thread_task_set_priority> priority_task;
    std::unique_ptr<mm_task_thread> tick_thread;
};
