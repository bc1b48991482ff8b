#include "platform/machine/folder_lock.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

bool lock_folder(const char* path)
{
    const int folder = open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC); // never closed: that would end the lock
    return folder < 0 || flock(folder, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

bool is_folder_writable(const char* path)
{
    return access(path, W_OK | X_OK) == 0;
}
