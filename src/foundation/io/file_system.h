// All access to files and folders: the game's data below the working folder, and the user data folder.
//
// Every operation on the disk takes the one file lock for its run, in arrival order. Files are read and written whole;
// a file is replaced in one step or keeps its old content. Paths are UTF-8 with '/'. An absolute path, a ".."
// component, a zero byte or a symbolic link that leads out of its folder makes an operation fail.
//
// Return values differ: operations with a root kind return true when they FAILED, those of the user data folder true
// when they succeeded.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "foundation/threads/ticket_mutex.h"

// How a relative path becomes a file name.
enum class mm_file_root : uint8_t
{
    system = 0, // below "system/"
    rom = 1,    // below "rom/", the game's data
    plain = 2,  // used unchecked: never for an untrusted path
    plain_too = 3,
    user = 4 // the user data folder; supported only where documented
};

struct c_file_directory_entry
{
    mm_wstring path;             // full path for display; use file_path to open the file
    int64_t last_write_time = 0; // seconds since 1970-01-01 00:00 UTC
    uint8_t flag = 0;
    uint8_t is_directory = 0;
    mm_string file_path; // full path in native bytes, valid even if the name isn't UTF-8
};

struct mm_image;

class mm_file_system
{
public:
    // ---- By root kind: true means FAILED ----

    [[nodiscard]] bool is_file_missing(mm_file_root kind, const mm_string& path);
    [[nodiscard]] bool read_file(mm_file_root kind, const mm_string& path, mm_buffer& out);
    [[nodiscard]] bool write_file(mm_file_root kind, const mm_string& path, const mm_buffer& data);
    [[nodiscard]] bool read_text_file(mm_file_root kind, const mm_string& path, mm_string& out);

    // ---- In the user data folder: true means success ----

    [[nodiscard]] bool user_file_exists(const mm_string& path);
    // Fails for an empty or missing file, and sets is_missing for those two but not for an unreadable one.
    [[nodiscard]] bool read_user_file(const mm_string& path, mm_buffer& out, bool* is_missing = nullptr);
    [[nodiscard]] bool read_user_text_file(const mm_string& path, mm_string& out, bool* is_missing = nullptr);
    // Creates missing parent folders. A replaced file keeps its permissions; a new private file gets mode 0600.
    [[nodiscard]] bool write_user_file(const mm_string& path, const mm_buffer& data, bool is_private = false);
    [[nodiscard]] bool write_user_text_file(const mm_string& path, const mm_string& text, bool is_private = false);
    [[nodiscard]] bool copy_user_file(const mm_string& source, const mm_string& destination);
    // Moves a file or a folder. Returns false if the destination exists.
    [[nodiscard]] bool move_user_path(const mm_string& source, const mm_string& destination);
    void delete_user_path(const mm_string& path, bool recursive);
    void delete_user_directory(const mm_string& path);

    // Replaces the user folder `destination` with a copy of all files below `source`. The replacement is atomic; on
    // failure the old folder is unchanged.
    [[nodiscard]] bool copy_directory_tree(const mm_string& source, const mm_string& destination,
                                           mm_file_root source_kind);
    // The same, but moves the user folder `source`. It needs no space on the disk.
    [[nodiscard]] bool move_directory_tree(const mm_string& source, const mm_string& destination);
    // Returns whether two different user folders have the same files with the same content.
    [[nodiscard]] bool has_same_files(const mm_string& folder, const mm_string& other);

    // Appends the entries of a folder, given by its full path, in the order of their names (ASCII case ignored), or
    // the newest first with sort. The filter is a file extension without the dot; empty takes all. Folders whose name
    // starts with a dot are left out.
    void list_directory(mm_ring_queue<c_file_directory_entry>& out, const mm_string& extension_filter, bool sort,
                        bool include_directories, const mm_wstring& path);
    void list_directory(mm_ring_queue<c_file_directory_entry>& out, const mm_string& extension_filter, bool sort,
                        bool include_directories, const mm_string& path);

    // ---- State files: compressed text with a digest, stored in path + ".bin"; see state_file.h ----

    [[nodiscard]] bool write_user_text_file_bin(const mm_string& path, const mm_string& text);
    [[nodiscard]] bool read_user_text_file_bin(const mm_string& path, mm_string& out);

    // ---- Images, see texture_file.h ----

    // Loads RGBA pixels, bottom row first. Supports all root kinds.
    [[nodiscard]] bool load_png_image(const mm_string& path, mm_buffer& out_pixels, uint32_t& out_width,
                                      uint32_t& out_height, mm_file_root kind);
    bool write_user_png(const mm_image& image, const mm_string& path);

private:
    mm_ticket_mutex lock;
};

// "system/" or "rom/" and the path, with '/' for every back slash.
void make_root_path(mm_file_root kind, const mm_string& path, mm_string& out);
[[nodiscard]] bool read_file_to_buffer(const char* file_name, mm_buffer& out); // true means FAILED; takes no lock

// Always ends in '/'. $XDG_DATA_HOME, else ~/.local/share, and "/Tidewright/", unless the override names a folder.
mm_wstring get_user_data_folder();
mm_string& server_directory_override(); // set once at start, before any file is used

void list_user_directory(mm_file_system& file_system, mm_ring_queue<c_file_directory_entry>& out,
                         const mm_string& extension_filter, bool sort, bool include_directories,
                         const mm_wstring& path);
e_sort_compare_result directory_entry_compare_time(const c_file_directory_entry& a, const c_file_directory_entry& b);

// On full paths, without the lock.
void create_directory_recursive_w(const mm_wstring& path);
void create_parent_directories_w(const mm_wstring& path); // of the file; for a path that ends in '/', the folder itself
bool delete_path_w(const mm_wstring& path, bool recursive);
void delete_directory_tree_w(const mm_wstring& path);
