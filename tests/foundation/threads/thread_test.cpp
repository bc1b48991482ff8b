#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread.h"
#include "foundation/threads/thread_task.h"
#include "foundation/threads/ticket_mutex.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <thread>

namespace
{
struct function_task final : mm_thread_task
{
    explicit function_task(std::function<void()> function) : work(std::move(function)) {}
    ~function_task() override { wait_until_unused(); }
    void run() override { work(); }
    std::function<void()> work;
};

// Holds a worker until it is opened.
struct gate
{
    std::promise<void> entered, opened;
    function_task task{[this]
                       {
                           entered.set_value();
                           opened.get_future().wait();
                       }};
};

std::string current_thread_folder()
{
    return "/proc/" + std::filesystem::read_symlink("/proc/thread-self").string();
}

// Waits until the thread is seen sleeping many times in a row, which means that it is blocked.
void wait_until_asleep(const std::string& thread_folder)
{
    for (int asleep = 0; asleep < 100; std::this_thread::yield())
    {
        std::string stat;
        std::getline(std::ifstream(thread_folder + "/stat"), stat);
        asleep = stat.find(") S ") != std::string::npos ? asleep + 1 : 0;
    }
}
} // namespace

TEST(task_thread, runs_tasks_in_push_order_under_its_name)
{
    std::string order;
    mm_task_thread worker("physics");
    function_task a([&] { order += 'a'; });
    function_task b([&] { order += 'b'; });
    function_task name(
        [&]
        {
            std::string text;
            std::getline(std::ifstream("/proc/thread-self/comm"), text);
            order += text;
        });
    worker.push_task(&b);
    worker.push_task(&a);
    worker.push_task(&name);
    name.wait();
    EXPECT_EQ(order, "baphysics");
    EXPECT_EQ(name.get_state(), e_thread_task_state::done);

    worker.push_task(&a); // a finished task may be pushed again
    a.wait();
    EXPECT_EQ(order, "baphysicsa");
}

TEST(task_thread, waits_for_all_queued_tasks)
{
    gate running;
    std::atomic<int> done = 0;
    function_task tasks[3] = {function_task([&] { ++done; }), function_task([&] { ++done; }),
                              function_task([&] { ++done; })};
    mm_task_thread worker("vehicle_tick");
    worker.wait_until_idle(); // there are none
    worker.push_task(&running.task);
    running.entered.get_future().wait();
    for (function_task& task : tasks)
        worker.push_task(&task);
    std::thread opener([&] { running.opened.set_value(); });
    worker.wait_until_idle();
    EXPECT_EQ(done, 3);
    opener.join();
}

TEST(task_thread, destructor_finishes_the_running_task_and_cancels_the_rest)
{
    gate running;
    bool ran = false;
    function_task first([&] { ran = true; });
    function_task second([&] { ran = true; });
    auto worker = std::make_unique<mm_task_thread>("streaming");
    worker->push_task(&running.task);
    worker->push_task(&first);
    worker->push_task(&second);
    running.entered.get_future().wait();
    std::thread waiter([&] { second.wait(); });
    std::thread opener(
        [&, owner = current_thread_folder()]
        {
            wait_until_asleep(owner); // in the worker's destructor
            running.opened.set_value();
        });
    worker.reset();
    waiter.join();
    opener.join();
    EXPECT_EQ(running.task.get_state(), e_thread_task_state::done);
    EXPECT_EQ(first.get_state(), e_thread_task_state::cancelled);
    EXPECT_EQ(second.get_state(), e_thread_task_state::cancelled);
    EXPECT_FALSE(ran);
}

TEST(task_thread, a_queued_task_outlives_its_owner_until_it_has_run)
{
    gate running;
    std::atomic<bool> ran = false;
    mm_task_thread worker("vehicle_save");
    worker.push_task(&running.task);
    auto queued = std::make_unique<function_task>([&] { ran = true; });
    worker.push_task(queued.get());
    running.entered.get_future().wait();
    std::thread opener(
        [&, owner = current_thread_folder()]
        {
            wait_until_asleep(owner); // in the task's destructor
            running.opened.set_value();
        });
    queued.reset();
    EXPECT_TRUE(ran);
    opener.join();
}

TEST(task_thread, many_tasks_from_two_threads)
{
    static constexpr int tasks_per_thread = 50'000;
    int ran = 0; // only the worker changes it
    {
        mm_task_thread worker("vehicle_tick");
        mm_thread_task_set_priority priority;
        worker.push_task(&priority);
        const auto produce = [&]
        {
            for (int i = 0; i < tasks_per_thread; i += 4)
            {
                std::unique_ptr<function_task> tasks[4];
                for (auto& task : tasks)
                {
                    task = std::make_unique<function_task>([&] { ++ran; });
                    worker.push_task(task.get());
                }
                tasks[i / 4 % 4]->wait(); // the other tasks are deleted in whatever state they are in
            }
        };
        std::thread other(produce);
        produce();
        other.join();
    }
    EXPECT_EQ(ran, 2 * tasks_per_thread);
}

TEST(thread_object, runs_its_loop_between_start_and_end)
{
    struct object final : mm_thread_object
    {
        object() : mm_thread_object("network") {}
        void on_start() override { log += 's'; }
        void tick() override
        {
            if (++ticks == 3)
                three.set_value();
            mm_thread_object::tick();
        }
        void on_end() override { log += 'e'; }
        std::string log;
        int ticks = 0;
        std::promise<void> three;
    };
    object thread;
    thread.stop();
    thread.start();
    thread.three.get_future().wait();
    thread.stop();
    EXPECT_EQ(thread.log, "se");
    EXPECT_GE(thread.ticks, 3);
    thread.start();
    thread.stop();
    EXPECT_EQ(thread.log, "sese");
}

TEST(ticket_mutex, provides_mutual_exclusion)
{
    mm_ticket_mutex mutex;
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
    {
        threads.emplace_back(
            [&]
            {
                for (int n = 0; n < 5000; ++n)
                {
                    mm_ticket_lock hold(mutex);
                    ++count;
                }
            });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, 20'000);
}

TEST(ticket_mutex, threads_enter_in_the_order_in_which_they_came)
{
    mm_ticket_mutex mutex;
    std::string order;
    std::vector<std::thread> threads;
    mm_ticket_lock hold(mutex);
    for (char name : {'a', 'b', 'c', 'd'})
    {
        std::promise<std::string> folder;
        threads.emplace_back(
            [&, name]
            {
                folder.set_value(current_thread_folder());
                mm_ticket_lock hold(mutex);
                order += name;
            });
        wait_until_asleep(folder.get_future().get());
    }
    hold.release();
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(order, "abcd");
}
