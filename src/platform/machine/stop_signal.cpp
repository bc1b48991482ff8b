#include "platform/machine/stop_signal.h"

#include "foundation/clock.h"

#include <atomic>
#include <csignal>
#include <cstdlib>

#include <unistd.h>

static std::atomic<bool> stop_requested = false;
static std::atomic<bool> exits_at_next_signal = false;
static std::atomic<uint64_t> first_interrupt_ns = 0;

static void request_stop(int signal)
{
    constexpr uint64_t second = 1'000'000'000;
    stop_requested = true;
    if (signal != SIGHUP && exits_at_next_signal) // closing a terminal sends SIGHUP twice
        _exit(EXIT_FAILURE);
    if (signal != SIGINT)
        return;
    const uint64_t now = get_time_nanoseconds();
    uint64_t first = 0;
    if (!first_interrupt_ns.compare_exchange_strong(first, now) && now >= first + second)
    {
        if (getpid() == 1) // Linux drops the signal that a container's first process sends to itself
            _exit(128 + SIGINT);
        std::signal(SIGINT, SIG_DFL);
        std::raise(SIGINT);
    }
}

void watch_stop_signals()
{
    struct sigaction action = {};
    action.sa_handler = request_stop;
    action.sa_flags = SA_RESTART;
    for (const int signal : {SIGINT, SIGTERM})
        sigaction(signal, &action, nullptr);
    struct sigaction inherited = {};
    sigaction(SIGHUP, nullptr, &inherited);
    if (inherited.sa_handler != SIG_IGN) // nohup makes the program ignore it
        sigaction(SIGHUP, &action, nullptr);
    std::signal(SIGPIPE, SIG_IGN);
}

bool is_stop_requested()
{
    return stop_requested;
}

void let_next_stop_signal_exit()
{
    exits_at_next_signal = true;
}
