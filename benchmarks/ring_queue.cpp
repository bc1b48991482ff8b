// Compares the ring queue against std::deque, used as a list, a queue and a stack.
#include "foundation/containers/ring_queue.h"
#include "ratio.h"

#include <deque>

static uint64_t take_first(mm_ring_queue<uint64_t>& queue)
{
    return queue.pop_front();
}

static uint64_t take_first(std::deque<uint64_t>& queue)
{
    const uint64_t first = queue.front();
    queue.pop_front();
    return first;
}

template <class queue> static void push(uint32_t count)
{
    queue q;
    for (uint32_t i = 0; i < count; ++i)
        q.push_back(i);
    keep(q);
}

template <class queue> static void push_and_pop_front(uint32_t count)
{
    queue q;
    for (uint32_t i = 0; i < count; ++i)
        q.push_back(i);
    for (uint32_t i = 0; i < count; ++i)
        keep(take_first(q));
}

template <class queue> static void push_and_pop_back(uint32_t count)
{
    queue q;
    for (uint32_t i = 0; i < count; ++i)
        q.push_back(i);
    for (uint32_t i = 0; i < count; ++i)
        q.pop_back();
}

template <class queue> static void pass_through(uint32_t backlog)
{
    queue q;
    for (uint32_t i = 0; i < backlog; ++i)
        q.push_back(i);
    for (uint32_t i = 0; i < 100'000; ++i)
    {
        q.push_back(i);
        keep(take_first(q));
    }
}

int main()
{
    using ours = mm_ring_queue<uint64_t>;
    using theirs = std::deque<uint64_t>;
    ratio_report report;
    for (uint32_t count : {20, 1000, 100'000})
    {
        std::printf("%u elements\n", count);
        report.compare(
            "  push", ratio_report::no_limit, [=] { push<ours>(count); }, [=] { push<theirs>(count); });
        report.compare(
            "  push all, pop all from the front", ratio_report::no_limit, [=] { push_and_pop_front<ours>(count); },
            [=] { push_and_pop_front<theirs>(count); });
        report.compare(
            "  push all, pop all from the back", ratio_report::no_limit, [=] { push_and_pop_back<ours>(count); },
            [=] { push_and_pop_back<theirs>(count); });
        report.compare(
            "  push one and pop one behind as many", ratio_report::no_limit, [=] { pass_through<ours>(count); },
            [=] { pass_through<theirs>(count); });
    }
    // An empty queue frees its storage, so every push here allocates.
    report.compare(
        "push one and pop it", ratio_report::no_limit, [] { pass_through<ours>(0); }, [] { pass_through<theirs>(0); });
    return report.exit_code();
}
