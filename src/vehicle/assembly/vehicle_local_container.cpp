#include "vehicle/assembly/vehicle_local_container.h"

#include "foundation/task_thread.h"
#include "foundation/thread_task.h"

c_vehicle_local_container::c_vehicle_local_container()
    : save_thread(std::make_unique<mm_task_thread>("vehicle_save")),
      priority_task(std::make_unique<mm_thread_task_set_priority>()),
      tick_thread(std::make_unique<mm_task_thread>("vehicle_tick"))
{
    tick_thread->push_task(priority_task.get());
}

c_vehicle_local_container::~c_vehicle_local_container() = default;

void c_vehicle_local_container::update() {}

bool c_vehicle_local_container::get_body_transform(uint32_t vehicle_id, uint32_t body_index, mm_mat4d& out) const
{
    return false;
}

bool c_vehicle_local_container::get_vehicle_transform(uint32_t vehicle_id, mm_mat4d& out) const
{
    return false;
}
