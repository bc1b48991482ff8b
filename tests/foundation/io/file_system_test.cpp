#include "foundation/io/file_system.h"

#include "foundation/io/copy_pause.h"
#include "foundation/io/disk_error.h"

#include "support/run_until.h"
#include "support/test_folder.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <sched.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static std::function<void()> during_sync;

// Replaces the C library's function in this program.
extern "C" int syncfs(int) noexcept
{
    if (during_sync)
        during_sync();
    return 0;
}

namespace
{

// Each test has a user data folder of its own.
class file_system : public testing::Test
{
protected:
    file_system() { server_directory_override() = folder.path + "/user/"; }
    ~file_system() override { server_directory_override() = mm_string(); }

    void write(const mm_string& path, const mm_string& text)
    {
        EXPECT_TRUE(files.write_user_text_file(path, text)) << path.c_str();
    }
    std::string read(const mm_string& path)
    {
        mm_string text;
        return files.read_user_text_file(path, text) ? text.c_str() : "(nothing)";
    }
    std::string full(const std::string& path) const { return folder.path + "/user/" + path; }

    // Lists the names on disk below a folder of the user data folder.
    std::vector<std::string> names(const std::string& path) const
    {
        std::vector<std::string> found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(full(path)))
            found.push_back(std::filesystem::relative(entry.path(), full(path)));
        std::sort(found.begin(), found.end());
        return found;
    }

    test_folder folder;
    mm_file_system files;
};

// The tests of the game's data run in a working folder of their own.
class game_data : public file_system
{
protected:
    game_data() : old_working_folder(std::filesystem::current_path()) { std::filesystem::current_path(folder.path); }
    ~game_data() override { std::filesystem::current_path(old_working_folder); }

    const std::filesystem::path old_working_folder;
};

// Runs the function in a child process and returns its result.
template <class function_type> int run_apart(function_type function)
{
    const pid_t child = fork();
    if (child == 0)
        _exit(function());
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

// Repeatedly kills a child process that writes successive versions, and checks what is left. Every other kill comes
// just after a version starts, because the child otherwise spends nearly all its time waiting for the disk.
template <class writer, class checker> void kill_at_random_moments(writer write_version, checker check)
{
    void* const shared = mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(shared, MAP_FAILED);
    std::atomic<int>& started = *new (shared) std::atomic<int>;
    std::mt19937 random(static_cast<uint32_t>(getpid()));
    for (int round = 0; round < 20; ++round)
    {
        started = 0;
        const pid_t child = fork();
        if (child == 0)
            for (int version = round;; ++version)
            {
                ++started;
                write_version(version);
            }
        while (started < 2) // the first version is slow: the new process has to get its memory
            sched_yield();
        usleep(random() % (round % 2 ? 20000 : 2000));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        check();
    }
    munmap(shared, sizeof(int));
}

const mm_buffer some_bytes("some", 4);

} // namespace

TEST_F(file_system, writes_whole_files_and_makes_their_folders)
{
    write("a/b/c.txt", "text");
    write("a/b/c.txt", "new");
    EXPECT_EQ(read("a/b/c.txt"), "new");
    EXPECT_EQ(read("a\\b\\c.txt"), "new");
    EXPECT_EQ(names(""), (std::vector<std::string>{"a", "a/b", "a/b/c.txt"}));
    EXPECT_TRUE(files.copy_user_file("a/b/c.txt", "d/c.txt"));
    EXPECT_EQ(read("d/c.txt"), "new");
    EXPECT_FALSE(files.copy_user_file("missing", "d/c.txt"));
    EXPECT_EQ(read("d/c.txt"), "new");
}

TEST_F(file_system, an_empty_file_exists_but_fails_to_read)
{
    EXPECT_TRUE(files.write_user_file("empty", {}));
    EXPECT_TRUE(files.user_file_exists("empty"));
    mm_buffer bytes = some_bytes;
    EXPECT_FALSE(files.read_user_file("empty", bytes));
    EXPECT_EQ(get_disk_error().text, full("empty") + ": is empty");
    EXPECT_EQ(bytes, some_bytes);
    mm_string text = "before";
    EXPECT_FALSE(files.read_user_text_file("empty", text));
    EXPECT_TRUE(text.empty());
}

TEST_F(file_system, keeps_permissions_and_restricts_private_files)
{
    const auto mode = [&](const char* path)
    {
        struct stat status = {};
        stat(full(path).c_str(), &status);
        return status.st_mode & 0777;
    };
    EXPECT_TRUE(files.write_user_text_file("config", "password", true));
    EXPECT_EQ(mode("config"), 0600u);
    write("config", "changed");
    EXPECT_EQ(mode("config"), 0600u);
    chmod(full("config").c_str(), 0640);
    write("config", "changed again");
    EXPECT_EQ(mode("config"), 0640u);
}

TEST_F(file_system, refuses_paths_that_leave_the_user_data_folder)
{
    write("inside/file", "mine");
    std::filesystem::create_directory(folder.path + "/outside");
    ASSERT_TRUE(files.write_user_text_file("x", "x"));
    std::filesystem::copy(full("x"), folder.path + "/outside/file");
    std::filesystem::create_symlink(folder.path + "/outside", full("link"));
    const std::string absolute = folder.path + "/outside/file";
    const std::string with_zero("inside/file\0.txt", 16);
    for (const std::string& path :
         {std::string("../outside/file"), std::string("inside/../../outside/file"), absolute,
          std::string("..\\outside\\file"), std::string("link/file"), with_zero, std::string()})
    {
        SCOPED_TRACE(path);
        mm_buffer bytes;
        EXPECT_FALSE(files.user_file_exists(path));
        set_disk_error({});
        EXPECT_FALSE(files.read_user_file(path, bytes));
        EXPECT_FALSE(get_disk_error().text.empty()) << "it says why";
        EXPECT_FALSE(files.write_user_file(path, some_bytes));
        EXPECT_FALSE(files.copy_directory_tree("inside", path, mm_file_root::user));
        files.delete_user_path(path, true);
        files.delete_user_directory(path);
    }
    for (const char* path : {".", "./", "inside/..", "inside/.", "/"})
    {
        files.delete_user_directory(path);
        EXPECT_FALSE(files.copy_directory_tree("inside", path, mm_file_root::user)) << path;
    }
    EXPECT_TRUE(std::filesystem::exists(absolute));
    EXPECT_EQ(read("inside/file"), "mine");

    files.delete_user_directory("link"); // deletes the link, not its target
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::symlink_status(full("link"))));
    EXPECT_TRUE(std::filesystem::exists(absolute));
}

TEST_F(file_system, deletes_files_and_folders)
{
    write("saves/old/scene.xml", "x");
    write("saves/file", "x");
    files.delete_user_path("saves/old", false);
    files.delete_user_directory("saves/file");
    EXPECT_EQ(names("saves").size(), 3u);
    files.delete_user_path("saves/file", false);
    files.delete_user_directory("saves\\old");
    EXPECT_TRUE(names("saves").empty());
}

TEST_F(file_system, moves_a_folder_but_never_over_another_one)
{
    write("save/a.txt", "old");
    write("taken/b.txt", "other");
    EXPECT_FALSE(files.move_user_path("save", "taken"));
    EXPECT_FALSE(files.move_user_path("missing", "new"));
    EXPECT_FALSE(files.move_user_path("save", "../outside"));
    EXPECT_TRUE(files.move_user_path("save/", "deep/save.aside"));
    EXPECT_EQ(names(""),
              (std::vector<std::string>{"deep", "deep/save.aside", "deep/save.aside/a.txt", "taken", "taken/b.txt"}));
}

TEST_F(file_system, copies_a_tree_in_place_of_the_old_one)
{
    write("work/scene.xml", "new");
    write("work/vehicles/1.bin", "vehicle");
    EXPECT_TRUE(files.write_user_file("work/empty", {}));
    std::filesystem::create_symlink(full("work"), full("work/loop"));
    write("saves/autosave/scene.xml", "old");
    write("saves/autosave/stale", "old");
    EXPECT_TRUE(files.copy_directory_tree("work/", "saves/autosave/", mm_file_root::user));
    EXPECT_EQ(names("saves"), (std::vector<std::string>{"autosave", "autosave/scene.xml", "autosave/vehicles",
                                                        "autosave/vehicles/1.bin"}));
    EXPECT_EQ(read("saves/autosave/scene.xml"), "new");
    EXPECT_TRUE(files.copy_directory_tree(mm_string(full("work")), "saves/second", mm_file_root::plain));
    EXPECT_EQ(read("saves/second/vehicles/1.bin"), "vehicle");

    EXPECT_FALSE(files.copy_directory_tree("missing", "saves/autosave", mm_file_root::user));
    EXPECT_EQ(read("saves/autosave/scene.xml"), "new");
}

// After one start as root, the folders of the old saves belong to root.
TEST_F(file_system, saves_again_and_again_beside_files_of_another_user)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    write("work/scene.xml", "new");
    write("saves/a/vehicles/1.bin", "root's");
    const auto save_three_times = [&]
    {
        bool is_saved = setgid(65534) == 0 && setuid(65534) == 0;
        for (int i = 0; i < 3; ++i)
            is_saved &= files.copy_directory_tree("work", "saves/a", mm_file_root::user);
        _exit(is_saved ? 0 : 1);
    };
    for (const std::string& path : {folder.path, full(""), full("saves"), full("work"), full("work/scene.xml")})
        ASSERT_EQ(chown(path.c_str(), 65534, 65534), 0);
    EXPECT_EXIT(save_three_times(), testing::ExitedWithCode(0), "can't be deleted .Permission denied. and is now");
    EXPECT_EQ(read("saves/a/scene.xml"), "new");
}

// Such as an addon that root has cloned.
TEST_F(file_system, says_that_another_users_folder_is_closed)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    write("data/addon/playlist.xml", "root's");
    ASSERT_EQ(chmod(folder.path.c_str(), 0755), 0);
    ASSERT_EQ(chmod(full("data/addon").c_str(), 0700), 0);
    const auto read_as_another_user = [&]
    {
        mm_string text;
        const bool is_read =
            setgid(65534) != 0 || setuid(65534) != 0 || files.read_user_text_file("data/addon/playlist.xml", text);
        std::cerr << get_disk_error().text;
        _exit(is_read ? 1 : 0);
    };
    EXPECT_EXIT(read_as_another_user(), testing::ExitedWithCode(0), "playlist.xml: Permission denied");
}

// The folders that a crash leaves where two folders can't be swapped atomically.
TEST_F(file_system, an_interrupted_swap_of_folders_loses_nothing)
{
    write("saves/.a.new/scene.xml", "old");
    write("saves/.a.new.ready/scene.xml", "new");
    EXPECT_TRUE(files.copy_directory_tree("saves/a", "work", mm_file_root::user));
    EXPECT_EQ(read("work/scene.xml"), "new");

    write("saves/.a.new.ready/scene.xml", "newer");
    EXPECT_TRUE(files.copy_directory_tree("work", "saves/a", mm_file_root::user));
    EXPECT_EQ(names("saves"), (std::vector<std::string>{"a", "a/scene.xml"}));

    write("saves/.b.new.ready/scene.xml", "other");
    EXPECT_TRUE(files.move_user_path("saves/b", "saves/aside"));
    EXPECT_EQ(read("saves/aside/scene.xml"), "other");
}

TEST_F(file_system, other_work_goes_on_while_a_tree_is_copied_and_synced)
{
    write("work/scene.xml", "new");
    write("work/vehicles/1.bin", "vehicle");
    std::atomic<int> pauses = 0;
    int pauses_between_files = 0;
    copy_pause = [&] { write("other/" + mm_string(std::to_string(++pauses)), "written during the copy"); };
    during_sync = [&]
    {
        pauses_between_files = pauses;
        EXPECT_TRUE(poll_until([&] { return pauses > pauses_between_files; }, [] {}));
    };
    EXPECT_TRUE(files.copy_directory_tree("work", "saves/copy", mm_file_root::user));
    copy_pause = during_sync = nullptr;
    EXPECT_GE(pauses_between_files, 2);
    EXPECT_EQ(read("saves/copy/vehicles/1.bin"), "vehicle");
}

// Simulates a full disk with a file size limit. The old file and the old save must survive.
TEST_F(file_system, a_failed_write_leaves_the_old_content)
{
    write("file", "old");
    write("save/scene.xml", "old");
    write("work/first", "small");
    write("work/scene.xml", std::string(10000, 'x'));
    const auto before = names("");
    EXPECT_EQ(run_apart(
                  [&]
                  {
                      const rlimit limit = {4096, 4096};
                      setrlimit(RLIMIT_FSIZE, &limit);
                      return files.write_user_text_file("file", std::string(10000, 'x')) +
                             2 * files.copy_directory_tree("work", "save", mm_file_root::user);
                  }),
              0);
    EXPECT_EQ(read("file"), "old");
    EXPECT_EQ(read("save/scene.xml"), "old");
    EXPECT_EQ(names(""), before);
}

TEST_F(file_system, a_killed_process_leaves_a_whole_file)
{
    constexpr size_t size = 1000000; // takes long enough to be killed in the middle
    const mm_string versions[] = {std::string(size, 'a'), std::string(size, 'b')};
    const auto write_version = [&](int version) { write("file", versions[version % 2]); };
    write_version(0);
    kill_at_random_moments(write_version,
                           [&]
                           {
                               const std::string content = read("file");
                               EXPECT_TRUE(content == std::string(size, content[0])) << "length " << content.size();
                           });
    write_version(1); // leftover files don't block the next write
    EXPECT_EQ(names(""), std::vector<std::string>{"file"});
}

TEST_F(file_system, a_killed_process_leaves_a_whole_folder)
{
    constexpr int file_count = 10;
    const auto get_name = [](int file) { return mm_string(std::to_string(file)); };
    for (const char* version : {"a", "b"})
        for (int file = 0; file < file_count; ++file)
            write(version + ("/" + get_name(file)), std::string(1000, *version));
    const auto write_version = [&](int version)
    { EXPECT_TRUE(files.copy_directory_tree(version % 2 ? "b" : "a", "save", mm_file_root::user)); };
    write_version(0);
    kill_at_random_moments(write_version,
                           [&]
                           {
                               const std::string first = read("save/0");
                               EXPECT_EQ(first, std::string(1000, first[0]));
                               for (int file = 1; file < file_count; ++file)
                                   EXPECT_EQ(read("save/" + get_name(file)), first);
                           });
    write_version(1);
    EXPECT_EQ(names("save").size(), size_t(file_count));
    EXPECT_EQ(names("").size(), size_t(3 * (file_count + 1)));
}

TEST_F(file_system, lists_by_name_or_time_and_filters)
{
    for (const char* name : {"b.xml", "A.xml", "c.txt", "readme", ".config", "d/x.xml", ".git/x.xml"})
        write(mm_string("list/") + name, "x");
    const auto now = std::filesystem::file_time_type::clock::now();
    std::filesystem::last_write_time(full("list/b.xml"), now + std::chrono::hours(1));
    for (const char* name : {"list/A.xml", "list/readme"}) // a second may have ended between them
        std::filesystem::last_write_time(full(name), now);
    const auto list = [&](const char* filter, bool sort, bool directories)
    {
        mm_ring_queue<c_file_directory_entry> entries;
        list_user_directory(files, entries, filter, sort, directories, u"list");
        std::string found;
        for (const auto& entry : entries)
            found += entry.file_path.substr(entry.file_path.find_last("/") + 1).c_str() +
                     std::string(entry.is_directory ? "/ " : " ");
        return found;
    };
    EXPECT_EQ(list("", false, true), ".config A.xml b.xml c.txt d/ readme ");
    EXPECT_EQ(list("", false, false), ".config A.xml b.xml c.txt readme ");
    EXPECT_EQ(list("xml", false, false), "A.xml b.xml readme ");
    EXPECT_EQ(list("xml", true, false), "b.xml A.xml readme ");

    mm_ring_queue<c_file_directory_entry> entries;
    list_user_directory(files, entries, "", false, true, u"../");
    files.list_directory(entries, "", false, true, mm_string(full("missing")));
    EXPECT_TRUE(entries.empty());
}

TEST_F(file_system, opens_files_whose_names_are_no_utf8)
{
    const std::string latin = "caf\xE9.txt";
    write("names/" + mm_string(latin), "coffee");
    mm_ring_queue<c_file_directory_entry> entries;
    list_user_directory(files, entries, "txt", false, false, u"names");
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_TRUE(entries[0].path.ends_with(u"/caf\uFFFD.txt"));
    mm_string text;
    EXPECT_FALSE(files.read_text_file(mm_file_root::plain, entries[0].file_path, text));
    EXPECT_EQ(text, "coffee");
}

TEST_F(file_system, only_regular_files_are_files)
{
    write("folder/file", "x");
    mkfifo(full("pipe").c_str(), 0600);
    mm_buffer bytes;
    for (const char* path : {"folder", "pipe"})
    {
        EXPECT_FALSE(files.user_file_exists(path));
        EXPECT_FALSE(files.read_user_file(path, bytes));
        EXPECT_FALSE(files.write_user_file(path, some_bytes));
        EXPECT_TRUE(files.is_file_missing(mm_file_root::plain, mm_string(full(path))));
    }
}

TEST_F(game_data, operations_by_root_kind_return_true_when_they_failed)
{
    std::filesystem::create_directories("rom/Data");
    std::filesystem::create_directory("system");
    EXPECT_FALSE(files.write_file(mm_file_root::rom, "Data\\Tile.xml", some_bytes));
    EXPECT_FALSE(files.write_file(mm_file_root::plain, "system/a", some_bytes));

    const struct
    {
        mm_file_root kind;
        const char* path;
        bool is_missing, fails;
    } cases[] = {
        {mm_file_root::rom, "Data/Tile.xml", false, false},
        {mm_file_root::rom, "data/TILE.XML", false, false}, // game data is found case-insensitively
        {mm_file_root::system, "a", false, false},
        {mm_file_root::plain, "rom/data/tile.xml", false, false},
        {mm_file_root::plain, "SYSTEM/a", true, true},
        {mm_file_root::rom, "../system/a", true, true},
        {mm_file_root::rom, "", true, true},
        {mm_file_root::user, "a", true, false},
        {static_cast<mm_file_root>(5), "a", true, true},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.path);
        mm_buffer bytes;
        EXPECT_EQ(files.is_file_missing(row.kind, row.path), row.is_missing);
        EXPECT_EQ(files.read_file(row.kind, row.path, bytes), row.fails);
        EXPECT_EQ(bytes.size, row.is_missing ? 0u : 4u);
    }
    EXPECT_TRUE(files.write_file(mm_file_root::rom, "missing/a", some_bytes));
    EXPECT_TRUE(files.write_file(mm_file_root::rom, "../a", some_bytes));
}

TEST_F(game_data, the_user_data_folder_follows_the_environment)
{
    const std::string old_home = std::getenv("HOME") ? std::getenv("HOME") : "";
    server_directory_override() = mm_string();
    setenv("HOME", "/home/me", 1);
    unsetenv("XDG_DATA_HOME");
    EXPECT_EQ(get_user_data_folder(), u"/home/me/.local/share/Tidewright/");
    setenv("XDG_DATA_HOME", "/data", 1);
    EXPECT_EQ(get_user_data_folder(), u"/data/Tidewright/");
    unsetenv("XDG_DATA_HOME");
    unsetenv("HOME");
    EXPECT_EQ(get_user_data_folder(), u"./");
    setenv("HOME", old_home.c_str(), 1);
}

TEST_F(game_data, makes_and_deletes_folders_by_full_path)
{
    create_directory_recursive_w(u"a/b/c");
    create_parent_directories_w(u"a\\d\\file");
    EXPECT_TRUE(std::filesystem::is_directory("a/b/c"));
    EXPECT_TRUE(std::filesystem::is_directory("a/d"));
    EXPECT_FALSE(std::filesystem::exists("a/d/file"));
    EXPECT_FALSE(delete_path_w(u"a/b", false));
    EXPECT_TRUE(delete_path_w(u"a/b", true));
    delete_directory_tree_w(u"a");
    EXPECT_FALSE(std::filesystem::exists("a"));
}
