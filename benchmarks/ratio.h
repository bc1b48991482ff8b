// Compares our code with what it stands in for: both run in turns in one process, and only their ratio is printed.
// What counts is processor time, so that a busy machine doesn't decide.
#pragma once

#include <algorithm>
#include <cstdio>
#include <ctime>

class ratio_report
{
public:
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
        std::printf("%-70s %8.3f, at most %.3f%s\n", name, ratio, limit, ratio <= limit ? "" : "  TOO SLOW");
        std::fflush(stdout);
        too_slow |= ratio > limit;
    }

    // Prints the nanoseconds that each of the `count` parts of the work takes.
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

    // What main returns.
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

    static double processor_seconds()
    {
        timespec time;
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
    }

    // Enough for 10 ms, so that the clock's own cost doesn't show.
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

// Keeps the compiler from leaving out the work behind a result that nothing else reads.
template <class type> void keep(const type& result)
{
    asm volatile("" : : "r"(&result) : "memory");
}
