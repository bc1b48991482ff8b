#include "foundation/threads/job_list.h"

#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"

class mm_job_list::job final : public mm_thread_task
{
public:
    ~job() override { wait_until_unused(); }
    void run() override { work(); }

    std::function<void()> work, finish;
};

mm_job_list::mm_job_list() = default;
mm_job_list::~mm_job_list() = default;

void mm_job_list::start(mm_task_thread& thread, std::function<void()> work, std::function<void()> finish)
{
    job& added = *jobs.emplace_back(std::make_unique<job>());
    added.work = std::move(work);
    added.finish = std::move(finish);
    thread.push_task(&added);
}

void mm_job_list::finish_done()
{
    std::vector<std::unique_ptr<job>> ended;
    for (std::unique_ptr<job>& candidate : jobs)
        if (candidate->get_state() != e_thread_task_state::queued)
            ended.push_back(std::move(candidate));
    std::erase(jobs, nullptr);
    for (const std::unique_ptr<job>& finished : ended)
        if (finished->get_state() == e_thread_task_state::done)
            finished->finish();
}

void mm_job_list::finish_all()
{
    while (!jobs.empty())
    {
        jobs.front()->wait();
        finish_done();
    }
}
