// Runs slow work on task threads and hands each result back to the thread that owns the list.
#pragma once

#include <functional>
#include <memory>
#include <vector>

class mm_task_thread;

class mm_job_list
{
public:
    mm_job_list();
    ~mm_job_list(); // waits for the work, but runs no finish step

    // `work` runs on the thread and may only touch its own data. `finish` runs in a later call of finish_done.
    void start(mm_task_thread& thread, std::function<void()> work, std::function<void()> finish);
    // Runs the finish steps of the jobs whose work is done, in starting order. They may start new jobs.
    void finish_done();
    // Waits for all jobs and finishes them, including those that they start.
    void finish_all();

private:
    class job;
    std::vector<std::unique_ptr<job>> jobs;
};
