#include "platform/machine/file_dialog.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs a program without this process's files and returns what it prints, or nothing if it fails.
static std::string get_program_output(const char* const* arguments)
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return {};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    pid_t child = 0;
    const int error =
        posix_spawnp(&child, arguments[0], &actions, nullptr, const_cast<char* const*>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);

    std::string output;
    char bytes[4096];
    for (ssize_t count;
         error == 0 && ((count = read(ends[0], bytes, sizeof bytes)) > 0 || (count < 0 && errno == EINTR));)
        output.append(bytes, count > 0 ? static_cast<size_t>(count) : 0);
    close(ends[0]);
    int status = 0;
    while (error == 0 && waitpid(child, &status, 0) < 0 && errno == EINTR)
        ;
    return error == 0 && WIFEXITED(status) && WEXITSTATUS(status) == 0 ? output : std::string();
}

bool choose_existing_file(const mm_string& initial_folder, mm_string& out_path)
{
    if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY"))
        return false;
    std::error_code error;
    const std::string folder =
        "--filename=" + std::filesystem::absolute(std::string(initial_folder.view()), error).string() + "/";
    const char* const arguments[] = {"zenity", "--file-selection", folder.c_str(), nullptr};
    std::string path = get_program_output(arguments);
    if (path.ends_with('\n'))
        path.pop_back();
    out_path = mm_string(path);
    return !path.empty();
}
