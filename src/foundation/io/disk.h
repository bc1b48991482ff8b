// What files need of the machine beyond the standard library. Paths are the file system's own bytes; true means done.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct mm_buffer;

struct disk_entry
{
    std::string name;
    int64_t last_write_time; // seconds since 1970-01-01 00:00 UTC
    bool is_directory;
};

// Regular files only, and all of their bytes; out stays as it was on failure.
[[nodiscard]] bool disk_read_file(const char* path, mm_buffer& out, bool* is_missing = nullptr);
bool disk_is_readable_file(const char* path);

// The new content takes the old one's place in one step, once it is safe on the disk, and keeps its access rights.
[[nodiscard]] bool disk_replace_file(const std::string& path, const void* bytes, size_t size, bool is_private = false);

// A new file of a folder that isn't in use yet; nothing is safe before disk_sync_all.
[[nodiscard]] bool disk_write_new_file(const std::string& path, const void* bytes, size_t size);
[[nodiscard]] bool disk_sync(const std::string& path); // a file or a folder
// Everything on the file system of the path: for many small files a hundred times faster than one after the other.
[[nodiscard]] bool disk_sync_all(const std::string& path);

// Puts the folder in the place of the other one, which then has its name, or is gone when there was none.
[[nodiscard]] bool disk_exchange_folders(const std::string& path, const std::string& other);

// Files and folders in the order of their names, ASCII case ignored. False when the listing broke off.
bool disk_list_folder(const std::string& path, std::vector<disk_entry>& out);

// Where disk_replace_file prepares a file; a crash may leave one behind, which the next write there replaces.
inline constexpr const char* disk_unfinished_file_name = ".unfinished_write";
