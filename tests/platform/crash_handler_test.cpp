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
using testing::MatchesRegex;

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
        std::filesystem::current_path("/proc"); // nobody can write there
        install_crash_handler();
        set_crash_report_folder(folder.path);
        if (signal == SIGSEGV)
            fill_stack(0);
        raise(signal);
        std::exit(0);
    }

    // Returns the only report's file, and removes it.
    std::string take_dump()
    {
        const std::filesystem::path path = std::filesystem::directory_iterator(folder.path)->path();
        EXPECT_THAT(path.filename().string(), MatchesRegex("crash-[0-9]+-[0-9]+-[0-9]+T[0-9]+-[0-9]+-[0-9]+Z\\.dmp"));
        EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
        std::ifstream file(path);
        const std::string text(std::istreambuf_iterator<char>(file), {});
        std::filesystem::remove(path);
        EXPECT_TRUE(std::filesystem::is_empty(folder.path));
        return text;
    }

    test_folder folder;
};

TEST_F(crash_handler, says_why_there_is_no_report)
{
    const auto crash_without_a_folder = []
    {
        install_crash_handler();
        set_crash_report_folder("/proc/missing");
        raise(SIGABRT);
    };
    EXPECT_EXIT(crash_without_a_folder(), KilledBySignal(SIGABRT),
                "can't be written to /proc/missing/crash-.*: No such");
}

TEST_F(crash_handler, writes_a_private_report_logs_its_name_and_ends_by_the_same_signal)
{
    const std::pair<int, const char*> cases[] = {{SIGSEGV, "(SEGV)"}, {SIGABRT, "(ABRT)"}, {SIGFPE, "(FPE)"}};
    for (const auto& [signal, name] : cases)
    {
        EXPECT_EXIT(crash(signal), KilledBySignal(signal), "The report is " + folder.path + "/crash-");
        const std::string dump = take_dump();
        EXPECT_THAT(dump, HasSubstr(name));
        EXPECT_THAT(dump, ContainsRegex("tests_platform.*\\[0x")) << "no call stack";
        EXPECT_THAT(dump, HasSubstr("r-xp")) << "no memory map";
    }
}

TEST_F(crash_handler, sends_the_report_only_where_the_operator_wants_it)
{
    http_listener listener;
    EXPECT_EXIT(crash(SIGABRT), KilledBySignal(SIGABRT), "");
    EXPECT_FALSE(listener.was_called());
    take_dump();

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
    EXPECT_THAT(request, HasSubstr(take_dump()));
}
