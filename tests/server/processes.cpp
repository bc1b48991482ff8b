#include "server/processes.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include <fcntl.h>
#include <grp.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/p2p/account.h"

using namespace std::chrono_literals;

static constexpr auto patience = 120s; // generous, for a loaded machine

// Returns the read end first, like pipe().
static bool open_output(int (&ends)[2], bool is_terminal)
{
    if (!is_terminal)
        return pipe2(ends, O_CLOEXEC) == 0;
    ends[0] = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
    return ends[0] >= 0 && unlockpt(ends[0]) == 0 &&
           (ends[1] = open(ptsname(ends[0]), O_WRONLY | O_NOCTTY | O_CLOEXEC)) >= 0;
}

running_program::running_program(const std::vector<std::string>& arguments, bool on_terminal, uid_t user)
{
    std::signal(SIGPIPE, SIG_IGN); // writing to a dead program must fail the test, not kill it
    int to_program[2], from_program[2];
    if (pipe2(to_program, O_CLOEXEC) != 0 || !open_output(from_program, on_terminal))
        std::abort();
    const std::string file = arguments[0].starts_with('/') ? arguments[0] : program_folder() + "/" + arguments[0];
    std::vector<char*> pointers;
    for (const std::string& argument : arguments)
        pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    process = fork();
    if (process == 0)
    {
        dup2(to_program[0], STDIN_FILENO);
        dup2(from_program[1], STDOUT_FILENO);
        dup2(from_program[1], STDERR_FILENO);
        std::signal(SIGPIPE, SIG_DFL);
        std::signal(SIGHUP, SIG_DFL); // ignored if the tests run under nohup
        if (user != 0 && (setgroups(0, nullptr) != 0 || setgid(user) != 0 || setuid(user) != 0))
            _exit(126);
        execv(file.c_str(), pointers.data());
        _exit(127);
    }
    close(to_program[0]);
    close(from_program[1]);
    input = to_program[1];
    output_end = from_program[0];
    reader = std::thread(&running_program::read_output, this);
}

running_program::~running_program()
{
    if (process != 0)
    {
        signal(SIGKILL);
        wait();
    }
    reader.join();
    // A data race doesn't stop the program, so a test that ignores the exit code would miss it.
    EXPECT_EQ(text.find("Sanitizer:"), text.npos) << text;
    close(input);
    close(output_end);
}

void running_program::read_output()
{
    char block[4096];
    for (ssize_t size; (size = read(output_end, block, sizeof(block))) > 0;)
    {
        const std::lock_guard guard(lock);
        text.append(block, static_cast<size_t>(size));
        changed.notify_all();
    }
    const std::lock_guard guard(lock);
    is_at_end = true;
    changed.notify_all();
}

void running_program::say(const std::string& line)
{
    const std::string sent = line + "\n";
    EXPECT_EQ(write(input, sent.data(), sent.size()), static_cast<ssize_t>(sent.size()));
}

bool running_program::prints(const std::string& wanted)
{
    std::unique_lock guard(lock);
    const auto is_there = [&] { return text.find(wanted) != text.npos; };
    changed.wait_for(guard, patience, [&] { return is_at_end || is_there(); });
    return is_there();
}

bool running_program::has_printed(const std::string& wanted)
{
    return output().find(wanted) != std::string::npos;
}

std::string running_program::output()
{
    const std::lock_guard guard(lock);
    return text;
}

std::string running_program::ask(const std::string& line, const std::string& start)
{
    std::unique_lock guard(lock);
    const size_t before = text.size();
    guard.unlock();
    say(line);
    guard.lock();
    const auto find_end = [&] { return text.find('\n', text.find(start, before)); };
    changed.wait_for(guard, patience, [&] { return is_at_end || find_end() != text.npos; });
    const size_t begin = text.find(start, before) + start.size();
    return find_end() == text.npos ? "" : text.substr(begin, find_end() - begin);
}

uint32_t running_program::memory_kb() const
{
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    for (std::string line; std::getline(status, line);)
    {
        if (line.starts_with("VmRSS:"))
            return static_cast<uint32_t>(std::stoul(line.substr(6)));
    }
    return 0;
}

bool running_program::has_thread(const std::string& name) const
{
    for (const auto& task : std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/task"))
    {
        if (std::string found; std::ifstream(task.path() / "comm") >> found && found == name)
            return true;
    }
    return false;
}

bool running_program::has_loaded(const std::string& library) const
{
    std::ifstream maps("/proc/" + std::to_string(process) + "/maps");
    const std::string text((std::istreambuf_iterator<char>(maps)), {});
    EXPECT_FALSE(text.empty());
    return text.find(library) != text.npos;
}

void running_program::signal(int number)
{
    kill(process, number);
}

int running_program::wait()
{
    int status = 0;
    waitpid(std::exchange(process, 0), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

running_server::running_server(const std::string& settings, const std::string& lists)
{
    // Retries with other ports if these are taken.
    std::mt19937 random(std::random_device{}());
    do
    {
        port = static_cast<uint16_t>(20000 + random() % 10000 * 2);
        std::ofstream(folder.path + "/server_config.xml")
            << "<server_data port=\"" << port << "\" seed=\"77\" " << settings << ">" << lists << "</server_data>";
        program = std::make_unique<running_program>(
            std::vector<std::string>{"tidewright_server", "+server_dir", folder.path, "+bind_ip", "127.0.0.1"});
    } while (!program->prints("Server created.") && program->has_printed("can't be used"));
}

void running_server::start(bool on_terminal)
{
    program = std::make_unique<running_program>(
        std::vector<std::string>{"tidewright_server", "+server_dir", folder.path, "+bind_ip", "127.0.0.1"},
        on_terminal);
    EXPECT_TRUE(program->prints("Server created.")) << program->output();
}

int running_server::stop()
{
    program->signal(SIGTERM);
    return program->wait();
}

std::string running_server::read(const std::string& file) const
{
    std::ifstream stream(folder.path + "/" + file);
    return {std::istreambuf_iterator<char>(stream), {}};
}

player_account::player_account(const char* player_name) : name(player_name)
{
    mm_account account;
    EXPECT_TRUE(account.load_or_create(folder.path + "/account.key"));
    id = account.id();
}

std::unique_ptr<running_program> player_account::join(const running_server& server, const std::string& password) const
{
    return join(server.port, password);
}

std::unique_ptr<running_program> player_account::join(uint16_t port, const std::string& password) const
{
    return std::make_unique<running_program>(
        std::vector<std::string>{"headless_client", std::to_string(port), folder.path, name, password});
}

std::unique_ptr<running_program> player_account::enter(const running_server& server, int player_count,
                                                       const std::string& password) const
{
    std::unique_ptr<running_program> client = join(server, password);
    EXPECT_TRUE(client->prints(player_count == 1 ? "There is 1 player connected"
                                                 : "There are " + std::to_string(player_count) + " players connected"))
        << name << " isn't in:\n"
        << client->output();
    return client;
}
