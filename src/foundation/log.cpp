#include "foundation/log.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <unordered_set>

namespace
{

constexpr size_t max_log_line_length = 4200;
constexpr size_t max_log_once_lines = 4096;

struct log_state
{
    std::mutex mutex;
    mm_log_sink sink = nullptr;
    std::unordered_set<size_t> once_hashes;

    void write(const std::string& line) const
    {
        if (sink != nullptr)
            sink(line);
        else
            std::fprintf(stderr, "%s\n", line.c_str());
    }
};

log_state& get_log_state()
{
    static log_state& state = *new log_state; // never destroyed, because static destructors may log
    return state;
}

[[gnu::format(printf, 1, 0)]] std::string format_log_line(const char* format, va_list arguments)
{
    char buffer[max_log_line_length + 1] = {};
    std::vsnprintf(buffer, sizeof(buffer), format, arguments);
    std::string line = buffer;
    const auto is_control = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7f'; };
    std::ranges::replace_if(line, is_control, ' ');
    // U+0080 to U+009F, which terminals obey, too.
    for (size_t i = line.find('\xC2'); i < line.size() - 1; i = line.find('\xC2', i + 1))
    {
        if (static_cast<unsigned char>(line[i + 1]) < 0xA0)
            line[i] = line[i + 1] = ' ';
    }
    return line;
}

} // namespace

void log_line(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string line = format_log_line(format, arguments);
    va_end(arguments);

    log_state& state = get_log_state();
    const std::lock_guard lock(state.mutex);
    state.write(line);
}

void log_once(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string line = format_log_line(format, arguments);
    va_end(arguments);

    log_state& state = get_log_state();
    const std::lock_guard lock(state.mutex);
    if (state.once_hashes.size() >= max_log_once_lines ||
        !state.once_hashes.insert(std::hash<std::string>()(line)).second)
        return;
    state.write(line);
    if (state.once_hashes.size() == max_log_once_lines)
        state.write("Too many different warnings; further ones are not logged.");
}

void log_fatal(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
    std::fputc('\n', stderr);
    std::abort();
}

void set_log_sink(mm_log_sink sink)
{
    log_state& state = get_log_state();
    const std::lock_guard lock(state.mutex);
    state.sink = sink;
}

void reset_log_once()
{
    log_state& state = get_log_state();
    const std::lock_guard lock(state.mutex);
    state.once_hashes.clear();
}
