#include "foundation/threads/job_list.h"

#include "foundation/threads/task_thread.h"

#include <gtest/gtest.h>
#include <thread>

TEST(job_list, works_on_the_task_thread_and_finishes_in_order_on_the_caller)
{
    mm_task_thread thread("jobs");
    mm_job_list jobs;
    std::thread::id worker;
    std::string finished;
    jobs.start(
        thread, [&] { worker = std::this_thread::get_id(); },
        [&]
        {
            finished += "a";
            jobs.start(
                thread, [] {}, [&] { finished += "c"; });
        });
    jobs.start(
        thread, [] {}, [&] { finished += "b"; });
    EXPECT_EQ(finished, "");
    jobs.finish_all();
    EXPECT_EQ(finished, "abc");
    EXPECT_NE(worker, std::this_thread::get_id());
}
