// Measures the CPU time and memory of a server process with a new world and no players.
#include "server/server_main.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include <sys/wait.h>
#include <unistd.h>

namespace
{

constexpr double turns_a_second = 62.5;
constexpr unsigned seconds_a_round = 5;
constexpr int rounds = 4;

struct processor_seconds
{
    double main_thread, all_threads;
};

processor_seconds read_processor_time(pid_t process)
{
    const std::string folder = "/proc/" + std::to_string(process);
    processor_seconds time = {};
    for (const auto& thread : std::filesystem::directory_iterator(folder + "/task"))
    {
        double nanoseconds = 0;
        std::ifstream(thread.path() / "schedstat") >> nanoseconds;
        time.all_threads += nanoseconds * 1e-9;
        if (thread.path().filename() == std::to_string(process))
            time.main_thread = nanoseconds * 1e-9;
    }
    return time;
}

double read_megabytes(pid_t process)
{
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    for (std::string word; status >> word;)
    {
        double kilobytes = 0;
        if (word == "VmHWM:" && status >> kilobytes)
            return kilobytes / 1024;
    }
    return 0;
}

struct server_process
{
    explicit server_process(const std::string& folder)
    {
        int ends[2];
        if (pipe(ends) != 0)
            return;
        process = fork();
        if (process == 0)
        {
            dup2(ends[1], STDOUT_FILENO);
            const char* const arguments[] = {"", "+server_dir", folder.c_str(), "+bind_ip", "127.0.0.1"};
            _exit(server_main(std::size(arguments), arguments));
        }
        close(ends[1]);
        std::string output;
        char block[1024];
        for (ssize_t size; !is_running && (size = read(ends[0], block, sizeof(block))) > 0;)
            is_running = output.append(block, static_cast<size_t>(size)).find("Server created.") != output.npos;
        reader = ends[0];
    }
    ~server_process()
    {
        kill(process, SIGTERM);
        waitpid(process, nullptr, 0);
        close(reader);
    }

    pid_t process = 0;
    int reader = -1;
    bool is_running = false;
};

bool report(const char* name, double value, double limit, const char* unit)
{
    const bool is_good = value > 0 && value <= limit;
    std::printf("%-70s %8.3f %s, at most %g%s\n", name, value, unit, limit, is_good ? "" : "  TOO MUCH");
    return is_good;
}

} // namespace

int main()
{
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("bench_idle_server_" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const unsigned port = 20000 + std::random_device{}() % 10000 * 2;
    std::ofstream(folder / "server_config.xml") << "<server_data port=\"" << port << "\"/>";

    bool is_good = false;
    {
        const server_process server(folder.string());
        if (server.is_running)
        {
            // Load from other programs inflates the times, so the best round is used.
            processor_seconds best = {1e9, 1e9};
            sleep(1);
            for (int round = 0; round < rounds; ++round)
            {
                const processor_seconds before = read_processor_time(server.process);
                sleep(seconds_a_round);
                const processor_seconds after = read_processor_time(server.process);
                best.main_thread = std::min(best.main_thread, after.main_thread - before.main_thread);
                best.all_threads = std::min(best.all_threads, after.all_threads - before.all_threads);
            }
            const double turn_ms = best.main_thread / seconds_a_round / turns_a_second * 1000;
            is_good = report("idle server: a main-thread frame, including the logic step", turn_ms, 0.5, "ms");
            is_good &= report("idle server: all threads", best.all_threads / seconds_a_round * 100, 5, "% of a core");
            is_good &= report("idle server: memory at its highest", read_megabytes(server.process), 150, "MB");
        }
        else
            std::fprintf(stderr, "The server doesn't start.\n");
    }
    std::filesystem::remove_all(folder);
    return is_good ? 0 : 1;
}
