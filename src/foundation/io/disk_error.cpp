#include "foundation/io/disk_error.h"

#include "foundation/io/disk.h"

#include <cerrno>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <unistd.h>

static thread_local disk_error last_error;

const disk_error& get_disk_error()
{
    return last_error;
}

void set_disk_error(const disk_error& error)
{
    last_error = error;
}

void record_disk_error(const std::string& path, int error_number)
{
    last_error.text = path + ": " + std::strerror(error_number);
    // Folders of a container's image and mount points can't be renamed.
    if (error_number == EXDEV || error_number == EBUSY)
        last_error.text += ". Keep the world's whole folder on one volume, outside of any container's image.";
    last_error.is_out_of_space = error_number == ENOSPC || error_number == EDQUOT || error_number == EFBIG;
}

std::string find_replacement_problem(const std::string& path, bool whole)
{
    std::error_code error;
    const std::filesystem::file_type type = std::filesystem::symlink_status(path, error).type();
    if (type == std::filesystem::file_type::not_found)
        return {};
    if (type == std::filesystem::file_type::symlink)
    {
        const std::filesystem::path folder =
            std::filesystem::canonical(std::filesystem::path(path).parent_path(), error);
        const std::string target = std::filesystem::canonical(path, error).string();
        return !error && target.starts_with(folder.string() + '/')
                   ? find_replacement_problem(target, whole)
                   : path + ": symbolic links to other folders are refused";
    }
    const bool is_folder = type == std::filesystem::file_type::directory;
    if (faccessat(AT_FDCWD, path.c_str(), is_folder ? R_OK | W_OK | X_OK : R_OK, AT_EACCESS) != 0)
        return path + ": " + std::strerror(errno);
    if (!is_folder || !whole)
        return {};
    for (const auto& entry : std::filesystem::directory_iterator(path, error))
        if (const std::string problem = entry.is_symlink(error) ? "" : find_replacement_problem(entry.path().string());
            !problem.empty())
            return problem;
    return {};
}
