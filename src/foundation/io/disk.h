// POSIX file operations that the standard library lacks. Paths are native bytes, and true means success.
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

// Reads a whole regular file. Leaves `out` unchanged on failure.
[[nodiscard]] bool disk_read_file(const char* path, mm_buffer& out, bool* is_missing = nullptr);
bool disk_is_readable_file(const char* path);

// Replaces a file atomically, after syncing the new content. Keeps the old file's permissions.
[[nodiscard]] bool disk_replace_file(const std::string& path, const void* bytes, size_t size, bool is_private = false);

// Creates a file in a folder that isn't in use yet. The data isn't durable until disk_sync_all.
[[nodiscard]] bool disk_write_new_file(const std::string& path, const void* bytes, size_t size);
[[nodiscard]] bool disk_sync(const std::string& path); // a file or a folder
// Syncs the whole file system that contains the path. For many small files this is 100 times faster than disk_sync.
[[nodiscard]] bool disk_sync_all(const std::string& path);

// Swaps two folders atomically. If `other` doesn't exist, renames `path` to it.
[[nodiscard]] bool disk_exchange_folders(const std::string& path, const std::string& other);
// Restores `other` if a crash interrupted the same exchange and left it missing. Otherwise does nothing.
void disk_restore_folder(const std::string& path, const std::string& other);

// Lists files and folders sorted by name, ignoring ASCII case. Returns false if the listing is incomplete.
bool disk_list_folder(const std::string& path, std::vector<disk_entry>& out);

// The temporary file of disk_replace_file. If a crash leaves one behind, the next write in that folder replaces it.
inline constexpr const char* disk_unfinished_file_name = ".unfinished_write";

// The new folder's name while disk_exchange_folders can't swap atomically, added to `path`. If a crash leaves the
// folder behind, remove it before the next exchange.
inline constexpr const char* disk_ready_folder_suffix = ".ready";
