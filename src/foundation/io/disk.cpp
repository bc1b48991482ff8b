#include "foundation/io/disk.h"

#include "foundation/io/disk_error.h"
#include "foundation/string.h"

#include <cerrno>
#include <csignal>
#include <dirent.h>
#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

class open_file
{
public:
    open_file(const char* path, int flags, mode_t mode = 0666) : descriptor(::open(path, flags | O_CLOEXEC, mode)) {}
    open_file(const open_file&) = delete;
    open_file& operator=(const open_file&) = delete;
    ~open_file() { close(); }

    bool is_open() const { return descriptor >= 0; }

    // Returns the size, or -1 if this isn't a regular file.
    int64_t get_size() const
    {
        struct stat status;
        return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
    }

    bool read(uint8_t* out, size_t size) const
    {
        while (size)
        {
            const ssize_t count = ::read(descriptor, out, size);
            if (count == 0 || (count < 0 && errno != EINTR))
                return false;
            out += std::max<ssize_t>(count, 0);
            size -= static_cast<size_t>(std::max<ssize_t>(count, 0));
        }
        return true;
    }

    bool write(const void* bytes, size_t size) const
    {
        // Ignore SIGXFSZ, so that exceeding the file size limit fails the write instead of killing the process.
        static const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
        static_cast<void>(ignored);
        const char* next = static_cast<const char*>(bytes);
        while (size)
        {
            const ssize_t count = ::write(descriptor, next, size);
            if (count < 0 && errno != EINTR)
                return false;
            next += std::max<ssize_t>(count, 0);
            size -= static_cast<size_t>(std::max<ssize_t>(count, 0));
        }
        return true;
    }

    bool set_mode(mode_t mode) const { return fchmod(descriptor, mode) == 0; }
    bool sync() const { return fsync(descriptor) == 0; }
    bool sync_all() const { return syncfs(descriptor) == 0; }

    bool close()
    {
        const int closing = std::exchange(descriptor, -1);
        return closing < 0 || ::close(closing) == 0;
    }

private:
    int descriptor;
};

// Returns false, for the caller to return. Call it before anything else can change errno.
bool fail(const std::string& path)
{
    record_disk_error(path, errno);
    return false;
}

std::string get_folder(const std::string& path)
{
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? "./" : path.substr(0, slash + 1);
}

} // namespace

bool disk_read_file(const char* path, mm_buffer& out, bool* is_missing)
{
    const open_file file(path, O_RDONLY | O_NONBLOCK); // don't block on a FIFO
    if (is_missing)
        *is_missing = !file.is_open() && errno == ENOENT;
    if (!file.is_open())
        return fail(path);
    const int64_t size = file.get_size();
    if (size < 0 || size > UINT32_MAX)
    {
        record_disk_error(path, size < 0 ? EISDIR : EFBIG);
        return false;
    }
    mm_buffer bytes;
    bytes.resize(static_cast<uint32_t>(size));
    if (!file.read(bytes.data, bytes.size))
        return fail(path);
    out = std::move(bytes);
    return true;
}

bool disk_is_readable_file(const char* path)
{
    const open_file file(path, O_RDONLY | O_NONBLOCK);
    return file.is_open() && file.get_size() >= 0;
}

bool disk_replace_file(const std::string& path, const void* bytes, size_t size, bool is_private)
{
    const std::string folder = get_folder(path);
    const std::string unfinished = folder + disk_unfinished_file_name;
    struct stat old;
    const bool replaces = stat(path.c_str(), &old) == 0;
    if (replaces && !S_ISREG(old.st_mode))
    {
        record_disk_error(path, EISDIR);
        return false;
    }
    unlink(unfinished.c_str());
    open_file file(unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL, is_private ? 0600 : 0666);
    if (!file.is_open())
        return fail(unfinished);
    if ((!replaces || file.set_mode(old.st_mode & 07777)) && file.write(bytes, size) && file.sync() && file.close() &&
        rename(unfinished.c_str(), path.c_str()) == 0)
        return disk_sync(folder);
    fail(path);
    unlink(unfinished.c_str());
    return false;
}

bool disk_write_new_file(const std::string& path, const void* bytes, size_t size)
{
    open_file file(path.c_str(), O_WRONLY | O_CREAT | O_EXCL);
    return (file.is_open() && file.write(bytes, size) && file.close()) || fail(path);
}

bool disk_sync(const std::string& path)
{
    open_file file(path.c_str(), O_RDONLY);
    // Some file systems don't support syncing a folder, and return EINVAL.
    return (file.is_open() && (file.sync() || errno == EINVAL)) || fail(path);
}

bool disk_sync_all(const std::string& path)
{
    const open_file folder(path.c_str(), O_RDONLY);
    return (folder.is_open() && folder.sync_all()) || fail(path);
}

// Fallback for file systems without RENAME_EXCHANGE. After a crash midway, disk_restore_folder brings `other` back.
static bool exchange_in_three_steps(const std::string& path, const std::string& other)
{
    const std::string ready = path + disk_ready_folder_suffix;
    if (rename(path.c_str(), ready.c_str()) != 0)
        return false;
    if (rename(other.c_str(), path.c_str()) == 0)
    {
        if (rename(ready.c_str(), other.c_str()) == 0)
            return true;
        rename(path.c_str(), other.c_str());
    }
    rename(ready.c_str(), path.c_str());
    return false;
}

void disk_restore_folder(const std::string& path, const std::string& other)
{
    // These fail if there is nothing to restore or `other` has content. The second name occurs in older data.
    if (rename((path + disk_ready_folder_suffix).c_str(), other.c_str()) != 0)
        rename((path + ".replaced").c_str(), other.c_str());
}

bool disk_exchange_folders(const std::string& path, const std::string& other)
{
    if (renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE) != 0)
    {
        const bool is_moved = errno == ENOENT
                                  ? rename(path.c_str(), other.c_str()) == 0
                                  : (errno == EINVAL || errno == ENOSYS) && exchange_in_three_steps(path, other);
        if (!is_moved)
            return fail(other);
    }
    return disk_sync(get_folder(other));
}

bool disk_list_folder(const std::string& path, std::vector<disk_entry>& out)
{
    DIR* const folder = opendir(path.c_str());
    if (!folder)
        return fail(path);
    errno = 0;
    while (const dirent* const entry = readdir(folder))
    {
        const std::string name = entry->d_name;
        struct stat status;
        if (name != "." && name != ".." && name != disk_unfinished_file_name &&
            fstatat(dirfd(folder), entry->d_name, &status, 0) == 0 &&
            (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode)))
            out.push_back({name, status.st_mtim.tv_sec, S_ISDIR(status.st_mode)});
        errno = 0;
    }
    const bool is_complete = errno == 0;
    closedir(folder);
    std::sort(out.begin(), out.end(),
              [](const disk_entry& a, const disk_entry& b)
              {
                  const int order = strcasecmp(a.name.c_str(), b.name.c_str());
                  return order ? order < 0 : a.name < b.name;
              });
    return is_complete;
}
