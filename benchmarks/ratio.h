// Compares our code with a baseline: both run alternately in one process, and the ratio of their times is printed. It
// measures CPU time, so that machine load doesn't affect the result.
#pragma once

#include <algorithm>
#include <cstdio>
#include <limits>

#include "cpu_time.h"

class ratio_report
{
public:
    static constexpr double no_limit = std::numeric_limits<double>::infinity();

    // Prints the time of `ours` divided by that of `theirs`. A ratio above `limit` makes the program fail.
    template <class our_work, class their_work>
    void compare(const char* name, double limit, our_work ours, their_work theirs)
    {
        const int our_repeats = repeats_for_one_round(ours);
        const int their_repeats = repeats_for_one_round(theirs);
        double our_best = 1e9;
        double their_best = 1e9;
        double total = 0;
        for (int round = 0; round < 15 && (round < 3 || total < 10); ++round) // fewer where one takes seconds
        {
            const double our_time = seconds(ours, our_repeats);
            const double their_time = seconds(theirs, their_repeats);
            our_best = std::min(our_best, our_time / our_repeats);
            their_best = std::min(their_best, their_time / their_repeats);
            total += our_time + their_time;
        }
        const double ratio = our_best / their_best;
        if (limit == no_limit)
            std::printf("%-70s %8.3f\n", name, ratio);
        else
            std::printf("%-70s %8.3f, at most %.3f%s\n", name, ratio, limit, ratio <= limit ? "" : "  TOO SLOW");
        std::fflush(stdout);
        too_slow |= ratio > limit;
    }

    // Prints the time per item in nanoseconds, for work that processes `count` items.
    template <class work> void limit_time(const char* name, double limit, int count, work run)
    {
        const int repeats = repeats_for_one_round(run);
        double best = 1e9;
        for (int round = 0; round < 15; ++round)
            best = std::min(best, seconds(run, repeats) / repeats);
        const double time = best / count * 1e9;
        std::printf("%-70s %5.1f ns, at most %.0f ns%s\n", name, time, limit, time <= limit ? "" : "  TOO SLOW");
        std::fflush(stdout);
        too_slow |= time > limit;
    }

    // Returns the exit code for main: 1 if any limit was exceeded.
    int exit_code() const { return too_slow ? 1 : 0; }

private:
    template <class work> static double seconds(work& run, int repeats)
    {
        const double start = processor_seconds();
        for (int i = 0; i < repeats; ++i)
        {
            run();
        }
        return processor_seconds() - start;
    }

    static double processor_seconds() { return get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) * 1e-3; }

    // Returns the number of repeats that take 10 ms, which makes the cost of reading the clock negligible.
    template <class work> static int repeats_for_one_round(work& run)
    {
        int repeats = 1;
        while (seconds(run, repeats) < 0.01)
        {
            repeats *= 2;
        }
        return repeats;
    }

    bool too_slow = false;
};

// Stops the compiler from optimizing away an otherwise unused result.
template <class type> void keep(const type& result)
{
    asm volatile("" : : "r"(&result) : "memory");
}
