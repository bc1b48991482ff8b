#include "platform/machine/crash_handler.h"

#include "foundation/clock.h"
#include "platform/machine/limited_http_client.h"
#include "platform/p2p/p2p_service.h"

#include <chrono>
#include <csignal>
#include <ctime>
#include <fstream>

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

static constexpr const char* uploaded_name = "crash.dmp";
static constexpr int crash_signals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};

// What the crashing process sends to its helper. Small enough for one atomic write to a pipe.
struct crash_notice
{
    uint64_t account = 0;
    char report[1024] = {}; // the file's name
};

static int reporter = -1;            // the pipe to the process that sends the report; -1 without one
static char report_folder[960] = {}; // ends in '/', or empty for the working folder

// The crash path uses only async-signal-safe calls: no allocation and no locks.
static void write_text(int file, const char* text)
{
    static_cast<void>(!write(file, text, std::strlen(text)));
}

// Appends to a buffer that is large enough. Returns the new end.
static char* append(char* end, const char* text)
{
    while (*text)
        *end++ = *text++;
    *end = 0;
    return end;
}

static char* append_digits(char* end, int64_t number, uint32_t count)
{
    for (uint32_t i = count; i > 0; --i, number /= 10)
        end[i - 1] = static_cast<char>('0' + number % 10);
    end[count] = 0;
    return end + count;
}

// "FOLDER/crash-2026-12-27T18-30-05Z.dmp". gmtime_r may take a lock, std::chrono's calendar doesn't.
static void make_report_name(char* out)
{
    const auto now = std::chrono::seconds(std::time(nullptr));
    const auto days = std::chrono::floor<std::chrono::days>(now);
    const std::chrono::year_month_day date{std::chrono::sys_days(days)};
    const int64_t second = (now - days).count();
    out = append(append(out, report_folder), "crash-");
    out = append(append_digits(out, static_cast<int>(date.year()), 4), "-");
    out = append(append_digits(out, static_cast<unsigned>(date.month()), 2), "-");
    out = append(append_digits(out, static_cast<unsigned>(date.day()), 2), "T");
    out = append(append_digits(out, second / 3600, 2), "-");
    out = append(append_digits(out, second / 60 % 60, 2), "-");
    append(append_digits(out, second % 60, 2), "Z.dmp");
}

static void write_number(int file, uint64_t number, uint32_t base)
{
    char digits[24];
    char* first = std::end(digits);
    *--first = 0;
    do
        *--first = "0123456789abcdef"[number % base];
    while (number /= base);
    write_text(file, first);
}

static void write_dump(const char* name, int signal, const siginfo_t& info)
{
    const int file = open(name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    const int error = errno;
    write_text(STDERR_FILENO, "The server crashed (SIG");
    write_text(STDERR_FILENO, sigabbrev_np(signal));
    write_text(STDERR_FILENO, file >= 0 ? "). The report is " : "). The report can't be written to ");
    write_text(STDERR_FILENO, name);
    if (file < 0)
    {
        write_text(STDERR_FILENO, ": ");
        write_text(STDERR_FILENO, strerrordesc_np(error));
    }
    write_text(STDERR_FILENO, "\n");
    if (file < 0)
        return;
    write_text(file, g_application_name);
    write_text(file, " ");
    write_text(file, g_application_version);
    write_text(file, "\nsignal ");
    write_number(file, signal, 10);
    write_text(file, " (");
    write_text(file, sigabbrev_np(signal));
    write_text(file, "), address 0x");
    write_number(file, reinterpret_cast<uintptr_t>(info.si_addr), 16);
    write_text(file, ", thread ");
    write_number(file, gettid(), 10);
    write_text(file, "\n\n");

    void* calls[128];
    backtrace_symbols_fd(calls, backtrace(calls, std::size(calls)), file);

    write_text(file, "\n");
    if (const int maps = open("/proc/self/maps", O_RDONLY | O_CLOEXEC); maps >= 0)
    {
        char part[4096];
        for (ssize_t size; (size = read(maps, part, sizeof(part))) > 0;)
            static_cast<void>(!write(file, part, size));
        close(maps);
    }
    close(file);
}

static void on_unhandled_exception(int signal, siginfo_t* info, void*)
{
    static std::atomic_flag is_handled;
    if (is_handled.test_and_set())
        while (true) // another thread is writing the report and will end the process
            pause();
    static crash_notice notice;
    make_report_name(notice.report);
    write_dump(notice.report, signal, *info);
    if (reporter >= 0)
    {
        std::signal(SIGPIPE, SIG_IGN); // the helper process may have exited
        notice.account = get_p2p_service().get_own_id();
        static_cast<void>(!write(reporter, &notice, sizeof(notice)));
    }
    // Linux drops the signal that a container's first process sends to itself. abort() would then run into this handler
    // again and hang.
    if (getpid() == 1 && info->si_code <= 0)
        _exit(128 + signal);
    std::signal(signal, SIG_DFL);
    raise(signal); // arrives when this function returns
}

static void start_reporter(std::string server)
{
    const size_t colon = server.rfind(':');
    int ends[2];
    if (colon == std::string::npos || pipe2(ends, O_CLOEXEC) != 0)
        return;
    const int port = std::atoi(server.c_str() + colon + 1);
    server.resize(colon);
    const pid_t child = fork();
    if (child == 0)
    {
        // A supervisor such as systemd stops this process when the server has crashed, and Ctrl-C reaches it too.
        for (const int signal : {SIGINT, SIGTERM, SIGHUP})
            std::signal(signal, SIG_IGN);

        // Close the inherited output, so that its reader sees EOF when the server exits. Only the pipe stays open, as
        // stdin.
        dup2(ends[0], 0);
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, 1);
        dup2(nowhere, 2);
        closefrom(3);
        crash_notice notice;
        if (read(0, &notice, sizeof(notice)) == sizeof(notice)) // a normal exit closes the pipe without writing
            upload_crash_report(server, port, notice.account != 0 ? std::to_string(notice.account) : "", notice.report);
        _exit(0);
    }
    close(ends[0]);
    reporter = ends[1];
}

void set_crash_report_folder(const std::string& folder)
{
    if (folder.size() + 2 <= sizeof(report_folder))
        append(append(report_folder, folder.c_str()), folder.ends_with('/') ? "" : "/");
}

void install_crash_handler()
{
    if (const char* server = std::getenv("TIDEWRIGHT_CRASH_REPORTS"))
        start_reporter(server);

    // These allocate on their first call.
    get_p2p_service();
    void* call;
    backtrace(&call, 1);

    // An alternate stack for stack overflows. Only this thread has one; an overflow on another thread leaves no report.
    static char own_stack[64 << 10];
    stack_t stack = {};
    stack.ss_sp = own_stack;
    stack.ss_size = sizeof(own_stack);
    sigaltstack(&stack, nullptr);

    struct sigaction action = {};
    action.sa_sigaction = on_unhandled_exception;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : crash_signals)
        sigaddset(&action.sa_mask, signal); // a second crash, in the handler, ends the process at once
    for (const int signal : crash_signals)
        sigaction(signal, &action, nullptr);
}

void upload_crash_report(const std::string& host, int port, const std::string& account, const std::string& report)
{
    constexpr uint32_t timeout_ms = 60000;
    constexpr auto connection_timeout = std::chrono::seconds(10); // a supervisor may wait with the restart
    std::ifstream file(report, std::ios::binary);
    const std::string dump{std::istreambuf_iterator<char>(file), {}};
    const uint32_t start = get_time_milliseconds();
    limited_http_client client(host, port, [=] { return get_time_milliseconds() - start > timeout_ms; });
    client.set_connection_timeout(connection_timeout);
    client.Post("/crash_report/submit",
                httplib::MultipartFormDataItems{{"application_name", g_application_name, "", ""},
                                                {"application_version", g_application_version, "", ""},
                                                {"steam_id", account, "", ""},
                                                {"file", dump, uploaded_name, "application/octet-stream"}});
}
