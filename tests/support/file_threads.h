// The threads on which a world reads and writes its files.
#pragma once

#include "foundation/threads/task_thread.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"

// Returns when they have finished the work that they were given before.
inline void wait_for_file_threads(const c_scene& scene)
{
    scene.local_vehicles->save_thread->wait_until_idle();
    scene.streaming_thread->wait_until_idle();
}
