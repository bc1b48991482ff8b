// Collects the log's lines while it exists.
#pragma once

#include <mutex>
#include <string>

#include "foundation/log.h"

class captured_log
{
public:
    captured_log()
    {
        lines.clear();
        reset_log_once();
        set_log_sink(
            [](std::string_view line)
            {
                const std::lock_guard lock(mutex);
                lines.append(line).push_back('\n');
            });
    }

    ~captured_log()
    {
        set_log_sink(nullptr);
        reset_log_once();
    }

    std::string text() const
    {
        const std::lock_guard lock(mutex);
        return lines;
    }

private:
    static inline std::mutex mutex;
    static inline std::string lines;
};
