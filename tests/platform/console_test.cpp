#include "foundation/log.h"
#include "platform/machine/console.h"
#include "platform/machine/stop_signal.h"

#include <csignal>

#include <gtest/gtest.h>
#include <unistd.h>

// These run in child processes, because they change the process's output and signal handlers.

TEST(console, blocked_output_does_not_block_the_caller)
{
    const auto write_to_full_pipe = []
    {
        int ends[2];
        if (pipe(ends) != 0 || dup2(ends[1], STDOUT_FILENO) < 0 || dup2(ends[1], STDERR_FILENO) < 0)
            _exit(1);
        alarm(60);
        const mm_background_console console;
        for (int i = 0; i < 2000; ++i)
        {
            log_line("%1000d", i);
            print_line("line");
            show_on_terminal("status\n");
        }
        _exit(0);
    };
    EXPECT_EXIT(write_to_full_pipe(), testing::ExitedWithCode(0), "");
}

TEST(console, status_stays_below_the_log)
{
    const auto show = []
    {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        {
            const mm_background_console console;
            show_on_terminal("two\nlines\n");
            log_line("error");
        }
        _exit(0);
    };
    const std::string status = "\x1b\\[\\?7l\x1b\\[97;40mtwo\nlines\n\x1b\\[0m\x1b\\[\\?7h";
    const std::string erasure = "\x1b\\[2A\r\x1b\\[J";
    EXPECT_EXIT(show(), testing::ExitedWithCode(0), "^" + status + erasure + "[-0-9]+ [:0-9]+ error\n" + status + "$");
}

TEST(stop_signal_slow, only_a_late_second_interrupt_forces_the_exit)
{
    const auto interrupt = []
    {
        watch_stop_signals();
        std::raise(SIGINT);
        usleep(1'100'000);
        for (const int signal : {SIGHUP, SIGHUP, SIGTERM, SIGTERM})
            std::raise(signal);
        std::fputs(is_stop_requested() ? "still running" : "", stderr);
        std::raise(SIGINT);
        _exit(0);
    };
    EXPECT_EXIT(interrupt(), testing::KilledBySignal(SIGINT), "still running");
}

TEST(stop_signal, closing_the_terminal_stops_no_program_that_was_started_with_nohup)
{
    const auto hang_up = []
    {
        std::signal(SIGHUP, SIG_IGN);
        watch_stop_signals();
        std::raise(SIGHUP);
        std::fputs(is_stop_requested() ? "stopped" : "still running", stderr);
        _exit(0);
    };
    EXPECT_EXIT(hang_up(), testing::ExitedWithCode(0), "still running");
}
