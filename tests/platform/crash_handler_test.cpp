#include "platform/machine/crash_handler.h"

#include "support/http_listener.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <fstream>

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::KilledBySignal;

// A process that crashes in a folder of its own.
class crash_handler : public testing::Test
{
protected:
    static int fill_stack(int depth)
    {
        volatile char used[1000];
        used[depth % 1000] = 1;
        return depth < 0 ? 0 : fill_stack(depth + 1) + used[0];
    }

    [[noreturn]] void crash(int signal)
    {
        std::filesystem::current_path(folder.path);
        install_crash_handler();
        if (signal == SIGSEGV)
            fill_stack(0);
        raise(signal);
        std::exit(0);
    }

    std::string read_dump() const
    {
        std::ifstream file(folder.path + "/crash.dmp");
        return std::string(std::istreambuf_iterator<char>(file), {});
    }

    test_folder folder;
};

TEST_F(crash_handler, writes_a_private_report_and_ends_by_the_same_signal)
{
    std::ofstream(folder.path + "/crash.dmp") << "an old one, which everybody may read";
    const std::pair<int, const char*> cases[] = {{SIGSEGV, "(SEGV)"}, {SIGABRT, "(ABRT)"}, {SIGFPE, "(FPE)"}};
    for (const auto& [signal, name] : cases)
    {
        EXPECT_EXIT(crash(signal), KilledBySignal(signal), "");
        const std::string dump = read_dump();
        EXPECT_THAT(dump, HasSubstr(name));
        EXPECT_THAT(dump, ContainsRegex("tests_platform.*\\[0x")) << "no call stack";
        EXPECT_THAT(dump, HasSubstr("r-xp")) << "no memory map";
        EXPECT_EQ(std::filesystem::status(folder.path + "/crash.dmp").permissions(), std::filesystem::perms(0600));
    }
}

TEST_F(crash_handler, sends_the_report_only_where_the_operator_wants_it)
{
    http_listener listener;
    EXPECT_EXIT(crash(SIGABRT), KilledBySignal(SIGABRT), "");
    EXPECT_FALSE(listener.was_called());

    const std::string server = "127.0.0.1:" + std::to_string(listener.port);
    EXPECT_EXIT((setenv("TIDEWRIGHT_CRASH_REPORTS", server.c_str(), 1), crash(SIGABRT)), KilledBySignal(SIGABRT), "");
    const std::string request = listener.receive();
    EXPECT_THAT(request, testing::StartsWith("POST /crash_report/submit HTTP/1.1\r\n"));
    size_t at = 0;
    for (const char* part : {"name=\"application_name\"\r\n\r\nTidewright Server\r\n",
                             "name=\"application_version\"\r\n\r\nv1.8.8\r\n", "name=\"steam_id\"\r\n\r\n\r\n",
                             "name=\"file\"; filename=\"crash.dmp\"\r\nContent-Type: application/octet-stream\r\n\r\n"})
    {
        at = request.find(part, at);
        EXPECT_NE(at, std::string::npos) << part << request;
    }
    EXPECT_THAT(request, HasSubstr(read_dump()));
}
