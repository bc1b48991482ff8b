#include "platform/machine/console.h"

#include "foundation/log.h"
#include "foundation/threads/thread.h"

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <ctime>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

#include <sys/ioctl.h>
#include <unistd.h>

namespace
{

struct console_output
{
    int file;
    std::string text;
    bool is_screen = false;
};

std::string format_local_time()
{
    const std::time_t now = std::time(nullptr);
    std::tm local = {};
    localtime_r(&now, &local);
    char text[32];
    std::strftime(text, sizeof(text), "%Y-%m-%d %H:%M:%S", &local);
    return text;
}

void write_console_output(const console_output& output)
{
    for (std::string_view rest = output.text; !rest.empty();)
    {
        const ssize_t written = write(output.file, rest.data(), rest.size());
        if (written >= 0)
            rest.remove_prefix(static_cast<size_t>(written));
        else if (errno != EINTR)
            return; // the terminal or pipe is closed
    }
}

// Shortens the status so that a low terminal has room for the log: without its first paragraph, then without its last
// lines. More lines than the terminal has couldn't be erased again, and would push the log out.
std::string fit_into_terminal(std::string status)
{
    constexpr int rows_for_log = 8, cursor_row = 1;

    winsize size = {};
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0 || size.ws_row == 0)
        return status;
    const auto max_lines = std::max(size.ws_row - rows_for_log - cursor_row, 0);
    const auto get_height = [&] { return std::count(status.begin(), status.end(), '\n'); };
    if (const size_t end = status.find("\n\n"); get_height() > max_lines && end != status.npos)
        status.erase(0, end + 2);
    while (get_height() > max_lines)
        status.erase(status.find_last_of('\n', status.size() - 2) + 1);
    return status;
}

// Keeps the status below all other output, so that no line of the log is lost and all scroll as usual.
class status_area
{
public:
    void write(const console_output& output)
    {
        if (!shown.empty())
        {
            // Line by line, because tmux moves a screen that is erased as a whole into its history.
            std::string erasure = "\r";
            for (auto height = std::count(shown.begin(), shown.end(), '\n'); height > 0; --height)
                erasure += "\x1b[A\x1b[2K";
            write_console_output({STDOUT_FILENO, erasure});
        }
        if (output.is_screen)
            status = output.text;
        else
            write_console_output(output);
        shown = fit_into_terminal(status);
        if (!shown.empty()) // in white on black; long lines are cut, so that the height is known
            write_console_output({STDOUT_FILENO, "\x1b[?7l\x1b[97;40m" + shown + "\x1b[0m\x1b[?7h"});
    }

private:
    std::string status; // ends with a line end
    std::string shown;  // the part of it that is on the terminal
};

class console_writer
{
public:
    void start()
    {
        const std::lock_guard guard(mutex);
        is_active = true;
        if (!std::exchange(has_thread, true))
            std::thread(&console_writer::run, this).detach(); // it may be blocked in write when the process exits
    }

    void stop()
    {
        std::unique_lock guard(mutex);
        changed.wait_for(guard, std::chrono::seconds(2), [this] { return queue.empty() && !is_writing; });
        is_active = false;
    }

    void add(console_output output)
    {
        constexpr size_t max_queued = 1024;

        std::unique_lock guard(mutex);
        if (!is_active)
        {
            guard.unlock();
            return write_console_output(output);
        }
        if (output.is_screen)
            std::erase_if(queue, [](const console_output& queued) { return queued.is_screen; });
        if (queue.size() < max_queued)
            queue.push_back(std::move(output));
        else
            dropped += !output.is_screen;
        changed.notify_all();
    }

    void add_log_line(std::string_view text)
    {
        add({STDERR_FILENO, format_local_time() + " " + std::string(text) + "\n"});
    }

private:
    void run()
    {
        set_current_thread_name("console");
        for (std::unique_lock guard(mutex);;)
        {
            changed.wait(guard, [this] { return !queue.empty(); });
            std::deque<console_output> taken = std::exchange(queue, {});
            if (const size_t count = std::exchange(dropped, 0))
                taken.push_back(
                    {STDERR_FILENO, std::to_string(count) + " lines were dropped: the output was blocked.\n"});
            is_writing = true;
            guard.unlock();
            for (const console_output& output : taken)
                status.write(output);
            guard.lock();
            is_writing = false;
            changed.notify_all();
        }
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<console_output> queue;
    status_area status; // only for the thread
    size_t dropped = 0;
    bool is_active = false;
    bool has_thread = false;
    bool is_writing = false;
};

console_writer& get_console_writer()
{
    static console_writer& writer = *new console_writer; // never destroyed, because its thread never ends
    return writer;
}

} // namespace

mm_background_console::mm_background_console()
{
    get_console_writer().start();
    set_log_sink([](std::string_view line) { get_console_writer().add_log_line(line); });
}

mm_background_console::~mm_background_console()
{
    get_console_writer().stop();
    set_log_sink(nullptr);
}

void print_line(std::string_view line)
{
    get_console_writer().add({STDOUT_FILENO, std::string(line) + "\n"});
}

bool is_output_a_terminal()
{
    static const bool is_terminal = isatty(STDOUT_FILENO);
    return is_terminal;
}

void show_on_terminal(std::string_view text)
{
    get_console_writer().add({STDOUT_FILENO, std::string(text), true});
}
