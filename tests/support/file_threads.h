// The threads on which a world reads and writes its files.
#pragma once

#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"

// Returns when they have finished the work that they were given before.
inline void wait_for_file_threads(const c_scene& scene)
{
    for (mm_task_thread* const thread : {scene.local_vehicles->save_thread.get(), scene.streaming_thread.get()})
    {
        mm_thread_task marker;
        thread->push_task(&marker);
        marker.wait();
    }
}
