#include "foundation/log.h"
#include "platform/machine/console.h"
#include "platform/machine/stop_signal.h"

#include <csignal>

#include <gtest/gtest.h>
#include <pty.h>
#include <sys/ioctl.h>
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
    const std::string erasure = "\r(\x1b\\[A\x1b\\[2K){2}";
    EXPECT_EXIT(show(), testing::ExitedWithCode(0), "^" + status + erasure + "[-0-9]+ [:0-9]+ error\n" + status + "$");
}

// A status as high as the terminal would push the log into its history with each update.
TEST(console, status_leaves_room_for_the_log_on_a_low_terminal)
{
    const std::pair<uint16_t, const char*> cases[] = {
        {24, "version\r\n\r\nticks\r\nplayers\r\n"}, {12, "ticks\r\nplayers\r\n"}, {10, "ticks\r\n"}, {9, ""}};
    for (const auto& [rows, shown] : cases)
    {
        const auto show = [rows]
        {
            const winsize size = {.ws_row = rows, .ws_col = 80, .ws_xpixel = 0, .ws_ypixel = 0};
            int master, terminal;
            if (openpty(&master, &terminal, nullptr, nullptr, &size) != 0 || dup2(terminal, STDOUT_FILENO) < 0)
                _exit(1);
            {
                const mm_background_console console;
                show_on_terminal("version\n\nticks\nplayers\n");
                print_line("end");
            }
            close(terminal);
            close(STDOUT_FILENO);
            char output[1000];
            for (ssize_t length; (length = read(master, output, sizeof(output))) > 0;) // in pieces, until it is closed
                if (write(STDERR_FILENO, output, static_cast<size_t>(length)) != length)
                    _exit(1);
            _exit(0);
        };
        const std::string status =
            *shown == 0 ? "" : "\x1b\\[\\?7l\x1b\\[97;40m" + std::string(shown) + "\x1b\\[0m\x1b\\[\\?7h";
        EXPECT_EXIT(show(), testing::ExitedWithCode(0), "end\r\n" + status + "$") << rows;
    }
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
