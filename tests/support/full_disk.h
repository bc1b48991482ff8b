// Simulates a full disk with a file size limit.
#pragma once

#include <csignal>
#include <sys/resource.h>

// Limits the size of this process's files while it exists.
class full_disk
{
public:
    explicit full_disk(rlim_t largest_file = 1024) : old_handler(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &old_limit);
        const rlimit limit = {largest_file, old_limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~full_disk()
    {
        setrlimit(RLIMIT_FSIZE, &old_limit);
        std::signal(SIGXFSZ, old_handler);
    }

private:
    const sighandler_t old_handler;
    rlimit old_limit;
};
