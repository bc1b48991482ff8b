#include "platform/machine/stop_signal.h"

#include <csignal>

static volatile std::sig_atomic_t stop_requested = 0;

static void request_stop(int)
{
    stop_requested = 1;
}

void watch_stop_signals()
{
    struct sigaction once = {};
    once.sa_handler = request_stop;
    once.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        sigaction(signal, &once, nullptr);
    std::signal(SIGPIPE, SIG_IGN);
}

bool is_stop_requested()
{
    return stop_requested != 0;
}
