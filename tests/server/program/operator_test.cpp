// What an operator meets around the program: users, folders, options and the log.
#include <filesystem>
#include <fstream>

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <unistd.h>

#include "server/processes.h"

using testing::ContainsRegex;
using testing::HasSubstr;

namespace
{

constexpr uid_t service_user = 65534;

void give_to_service_user(const std::string& folder)
{
    ASSERT_EQ(chown(folder.c_str(), service_user, service_user), 0);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        ASSERT_EQ(lchown(entry.path().c_str(), service_user, service_user), 0);
}

struct as_service_user : testing::Test
{
    void SetUp() override
    {
        if (geteuid() != 0)
            GTEST_SKIP() << "needs root";
    }
};

} // namespace

TEST_F(as_service_user, server_refuses_files_that_it_can_not_replace_and_names_them)
{
    running_server server;
    EXPECT_EQ(server.stop(), 0);
    give_to_service_user(server.folder.path);
    const std::string save = server.folder.path + "/saves/autosave_server";
    const std::string config = server.folder.path + "/server_config.xml";
    const auto start = [&](const std::string& expected)
    {
        running_program program({"tidewright_server", "+server_dir", server.folder.path, "+bind_ip", "127.0.0.1"},
                                false, service_user);
        EXPECT_TRUE(program.prints(expected)) << program.output();
        program.signal(SIGTERM);
        return program.wait();
    };
    for (const std::string& path : {save, config})
    {
        ASSERT_EQ(chown(path.c_str(), 0, 0), 0);
        ASSERT_EQ(chmod(path.c_str(), 0700), 0);
        EXPECT_EQ(start(path + ": Permission denied"), 1);
        give_to_service_user(server.folder.path);
    }
    std::filesystem::rename(save, server.folder.path + "/elsewhere");
    const test_folder other_disk;
    std::filesystem::create_directory_symlink(other_disk.path, save);
    EXPECT_EQ(start(save + ": symbolic links to other folders are refused"), 1);
    std::filesystem::remove(save);
    std::filesystem::rename(server.folder.path + "/elsewhere", save);
    EXPECT_EQ(start("Server created."), 0);
}

TEST_F(as_service_user, run_script_starts_the_built_program_of_another_user_from_any_folder)
{
    const test_folder install, world;
    std::filesystem::create_directories(install.path + "/build/release");
    std::filesystem::create_directories(install.path + "/src");
    std::filesystem::create_directories(install.path + "/cmake");
    std::filesystem::copy("run", install.path + "/run");
    for (const char* file : {"/CMakeLists.txt", "/CMakePresets.json", "/src/main.cpp"})
        std::ofstream(install.path + file) << "newer than the program";
    const std::string program = install.path + "/build/release/tidewright_server";
    std::ofstream(program) << "#!/bin/sh\necho started \"$@\"\n";
    chmod(program.c_str(), 0755);
    chmod(install.path.c_str(), 0755);

    running_program started({install.path + "/run", "+server_dir", world.path}, false, service_user);
    EXPECT_TRUE(started.prints("started +server_dir " + world.path)) << started.output();
    EXPECT_EQ(started.wait(), 0);

    std::filesystem::remove(program);
    running_program not_built({install.path + "/run", "+server_dir", world.path}, false, service_user);
    EXPECT_TRUE(not_built.prints("isn't built yet")) << not_built.output();
    EXPECT_EQ(not_built.wait(), 1);
}

TEST(server, explains_its_options_instead_of_ignoring_one)
{
    running_program help({"tidewright_server", "--help"});
    EXPECT_TRUE(help.prints("+bind_ip ADDRESS"));
    EXPECT_EQ(help.wait(), 0);
    running_program mistaken({"tidewright_server", "+bind-ip", "127.0.0.1"});
    EXPECT_TRUE(mistaken.prints("Unknown option: +bind-ip"));
    EXPECT_TRUE(mistaken.prints("+bind_ip ADDRESS"));
    EXPECT_EQ(mistaken.wait(), 1);
}

TEST(server, starts_through_the_dynamic_linker)
{
    Dl_info linker;
    ASSERT_NE(dladdr(reinterpret_cast<const void*>(getauxval(AT_BASE)), &linker), 0);
    running_program help({"/usr/bin/env", "LSAN_OPTIONS=detect_leaks=0", // of the linker itself
                          linker.dli_fname, program_folder() + "/tidewright_server", "--help"});
    EXPECT_TRUE(help.prints("+bind_ip ADDRESS")) << help.output();
    EXPECT_EQ(help.wait(), 0);
}

TEST(server, logs_when_who_came_from_where_and_who_removed_them)
{
    const player_account ada("Ada"), bob("Bob");
    const running_server server("", id_list("admins", ada.id));
    const auto admin = ada.enter(server, 1);
    const auto guest = bob.enter(server, 2);
    EXPECT_THAT(server.program->output(),
                ContainsRegex("[0-9]+-[0-9]+-[0-9]+ [0-9]+:[0-9]+:[0-9]+ Admitted peer 1, account " +
                              std::to_string(ada.id) + ", address 127.0.0.1: Ada"));
    const std::pair<const char*, const char*> answers[] = {
        {"?kick Bob", "?kick needs a player's number"},
        {"?ban Ann Lee", "?ban needs a player's number"},
        {"?add_admin", "?add_admin needs a player's number"},
        {"?add_auth 99", "No player has the number 99."},
        {"?add_auth 2 3", "?add_auth takes only one player's number"},
        {"?kick 1", "Administrators can't be removed"},
        {"?save first day", "can't have spaces"},
        {"?help", "?ban, ?unban, ?add_auth"},
        {"?hlep", "No addon has answered \"?hlep\".\n"},
        {"?Kick 2", "No addon has answered \"?Kick\". Try \"?kick\"."},
        {"?reload_scripts now", "takes no further words"},
        {"?unban", "needs the account or the name"},
        {"?unban 2", "No banned player has the account or name \"2\""},
        {"?add_auth 1", "first type: ?remove_admin 1"},
        {"?add_admin 2", "Admin Bob"},
        {"?remove_admin 2", "build, type: ?add_auth 2"}};
    for (const auto& [command, answer] : answers)
    {
        admin->say(std::string("say ") + command);
        EXPECT_TRUE(admin->prints(answer)) << command << admin->output();
    }
    guest->say("say Good evening");
    EXPECT_TRUE(server.program->prints("Chat from peer 2, Bob: Good evening")) << server.program->output();
    guest->say("say ?login secret");
    EXPECT_TRUE(server.program->prints("Command from peer 2, Bob: ?login\n")) << server.program->output();
    admin->say("say ?add_auth 2");
    EXPECT_TRUE(server.program->prints("now has the right to build: Bob")) << server.program->output();
    admin->say("say ?ban 2 spilling  oil");
    EXPECT_TRUE(server.program->prints("Banned peer 2")) << server.program->output();
    EXPECT_TRUE(guest->prints("You were banned from the server.")) << guest->output();
    EXPECT_TRUE(guest->prints("Reason: spilling oil")) << guest->output();
    EXPECT_THAT(server.program->output(), HasSubstr(" (reason: spilling oil)\n"));
    for (const char* command : {"?add_auth 2", "?ban 2"})
        EXPECT_THAT(server.program->output(),
                    HasSubstr(std::string(command) + " by administrator Ada, account " + std::to_string(ada.id)));
    admin->say("say ?remove_admin 1");
    EXPECT_TRUE(admin->prints("This server has no administrator now.")) << admin->output();
    admin->say("say ?help");
    EXPECT_TRUE(admin->prints("add <id value=\"" + std::to_string(ada.id) + "\"/> to <admins>")) << admin->output();
}

TEST(server, tells_administrators_that_the_save_was_damaged)
{
    const player_account ada{"Ada"};
    running_server server{"", "<admins><id value=\"" + std::to_string(ada.id) + "\"/></admins>"};
    EXPECT_EQ(server.stop(), 0);
    std::ofstream(server.folder.path + "/saves/autosave_server/scene.xml") << "<scene";
    server.start();
    const auto admin = ada.enter(server, 1);
    EXPECT_TRUE(admin->prints("This is a new world, because the save \"autosave_server\" can't be read."))
        << admin->output();
}
