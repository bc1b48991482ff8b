#include "foundation/io/file_system.h"

#include "foundation/io/copy_pause.h"
#include "foundation/io/disk.h"
#include "foundation/io/disk_error.h"
#include "foundation/log.h"

#include <filesystem>
#include <future>

namespace
{

std::string to_bytes(const mm_wstring& text)
{
    mm_string bytes;
    bytes.assign_wstring(text);
    return bytes.c_str();
}

void use_slashes(std::string& path)
{
    std::replace(path.begin(), path.end(), '\\', '/');
}

// Returns whether the path is relative and has no ".." component or zero byte.
bool is_path_inside(std::string_view path)
{
    if (path.starts_with('/') || path.find('\0') != std::string_view::npos)
        return false;
    for (size_t start = 0; start <= path.size();)
    {
        const size_t end = std::min(path.find('/', start), path.size());
        if (path.substr(start, end - start) == "..")
            return false;
        start = end + 1;
    }
    return true;
}

// Resolves symbolic links and removes trailing slashes. Components that don't exist yet are kept as they are.
std::string resolve(const std::string& path, std::error_code& error)
{
    std::string resolved = std::filesystem::weakly_canonical(std::filesystem::absolute(path, error), error).string();
    while (resolved.ends_with('/'))
        resolved.pop_back();
    return resolved;
}

enum class e_links
{
    follow, // the whole path must stay in its folder
    take    // don't follow the last component, so that a link itself can be moved or deleted
};

// Returns the full name of a path below the folder, or an empty string if it escapes the folder or is the folder
// itself.
std::string get_path_inside(const std::string& folder, const mm_string& path, e_links links = e_links::follow)
{
    std::string relative(path.view());
    use_slashes(relative);
    while (relative.ends_with('/'))
        relative.pop_back();
    if (!is_path_inside(relative))
    {
        set_disk_error(
            {relative.c_str() + std::string(": must be a path without \"..\" that is relative to ") + folder});
        return {};
    }
    const std::string full = folder + relative;
    const size_t last_part = full.rfind('/') + 1;
    std::error_code error;
    const std::string root = resolve(folder, error) + '/';
    std::string target;
    if (!error)
        target = links == e_links::follow ? resolve(full, error)
                                          : resolve(full.substr(0, last_part), error) + '/' + full.substr(last_part);
    if (error)
    {
        record_disk_error(full, error.value());
        return {};
    }
    if (target.size() > root.size() && target.starts_with(root) && !target.ends_with("/."))
        return full;
    set_disk_error({full + ": leads out of " + folder + "; symbolic links to other folders are refused"});
    return {};
}

std::string get_user_folder()
{
    std::string folder;
    const char* const data_home = std::getenv("XDG_DATA_HOME");
    const char* const home = std::getenv("HOME");
    if (!server_directory_override().empty())
        folder = server_directory_override().view();
    else if (data_home && *data_home == '/')
        folder = std::string(data_home) + "/Tidewright/";
    else if (home && *home)
        folder = std::string(home) + "/.local/share/Tidewright/";
    else
        folder = "./"; // a system service may have no HOME
    use_slashes(folder);
    return folder.ends_with('/') ? folder : folder + '/';
}

std::string get_user_path(const mm_string& path, e_links links = e_links::follow)
{
    return get_path_inside(get_user_folder(), path, links);
}

// Finds game data case-insensitively, because it may have been authored on a case-insensitive file system.
std::string find_ignoring_case(const std::string& path)
{
    std::error_code error;
    if (!(path.starts_with("rom/") || path.starts_with("system/")) || std::filesystem::exists(path, error))
        return path;
    std::string found;
    for (size_t start = 0; start < path.size();)
    {
        const size_t end = std::min(path.find('/', start), path.size());
        std::string part = path.substr(start, end - start);
        if (!std::filesystem::exists(found + part, error))
        {
            std::vector<disk_entry> entries;
            disk_list_folder(found.empty() ? "." : found, entries);
            const mm_string wanted = mm_string(part).to_lower();
            for (const disk_entry& entry : entries)
                if (mm_string(entry.name).to_lower() == wanted)
                {
                    part = entry.name;
                    break;
                }
        }
        found += part;
        if (end < path.size())
            found += '/';
        start = end + 1;
    }
    return found;
}

// Returns the file name for a path below a root, or an empty string if the root or the path is invalid.
std::string get_file_name(mm_file_root kind, const mm_string& path)
{
    if (path.empty() || kind >= mm_file_root::user)
        return {};
    mm_string name;
    make_root_path(kind, path, name);
    if (kind == mm_file_root::system || kind == mm_file_root::rom)
    {
        mm_string folder;
        make_root_path(kind, "", folder);
        return get_path_inside(folder.c_str(), path);
    }
    return name.view().find('\0') == std::string_view::npos ? std::string(name.view()) : std::string();
}

std::string get_parent(const std::string& path)
{
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? std::string() : path.substr(0, slash);
}

// Copies of a folder are built next to it, in a hidden folder.
std::string get_copy_path(const std::string& folder)
{
    return get_parent(folder) + "/." + folder.substr(folder.rfind('/') + 1) + ".new";
}

bool create_folder(const std::string& path)
{
    std::error_code error;
    std::filesystem::create_directories(path, error);
    std::error_code ignored;
    if (std::filesystem::is_directory(path, ignored))
        return true;
    record_disk_error(path, error ? error.value() : ENOTDIR);
    return false;
}

// A link is removed itself, never followed.
bool delete_tree(const std::string& path)
{
    std::error_code error;
    return std::filesystem::remove_all(path, error) > 0 && !error;
}

// Removes what a crash or an earlier copy left. What this user can't delete is renamed, so that it blocks no save.
void remove_leftover(const std::string& path)
{
    std::error_code error;
    std::filesystem::remove_all(path, error);
    if (!error)
        return;
    for (uint32_t number = 1; number < 100; ++number)
    {
        const std::string renamed = path + "-" + std::to_string(number);
        std::error_code ignored;
        if (std::filesystem::exists(std::filesystem::symlink_status(renamed, ignored)))
            continue;
        std::filesystem::rename(path, renamed, ignored);
        if (!ignored)
            log_line("%s can't be deleted (%s) and is now %s.", path.c_str(), error.message().c_str(), renamed.c_str());
        return;
    }
}

bool is_file(const std::string& path)
{
    std::error_code error;
    return std::filesystem::is_regular_file(std::filesystem::symlink_status(path, error));
}

bool is_folder(const std::string& path)
{
    std::error_code error;
    return std::filesystem::is_directory(std::filesystem::symlink_status(path, error));
}

// Collects the relative names of all files below the folder.
bool collect_files(const std::string& folder, const std::string& below, std::vector<std::string>& out)
{
    std::vector<disk_entry> entries;
    std::error_code error;
    if (!disk_list_folder(folder + '/' + below, entries))
        return !below.empty() && !std::filesystem::exists(folder + '/' + below, error);
    for (const disk_entry& entry : entries)
    {
        const std::string name = below + entry.name;
        if (std::filesystem::is_symlink(folder + '/' + name, error))
            continue;
        if (!entry.is_directory)
            out.push_back(name);
        else if (!collect_files(folder, name + '/', out))
            return false;
    }
    return true;
}

} // namespace

// ---- By root kind ----

void make_root_path(mm_file_root kind, const mm_string& path, mm_string& out)
{
    if (kind >= mm_file_root::user)
        return;
    out = kind == mm_file_root::system ? "system/" + path : kind == mm_file_root::rom ? "rom/" + path : path;
    std::replace(out.begin(), out.end(), '\\', '/');
}

bool read_file_to_buffer(const char* file_name, mm_buffer& out)
{
    return !disk_read_file(find_ignoring_case(file_name).c_str(), out);
}

// Reading takes no lock: files are replaced atomically, and the logic thread must not wait while another thread writes
// to a slow disk.
bool mm_file_system::is_file_missing(mm_file_root kind, const mm_string& path)
{
    const std::string name = get_file_name(kind, path);
    return name.empty() || !disk_is_readable_file(find_ignoring_case(name).c_str());
}

bool mm_file_system::read_file(mm_file_root kind, const mm_string& path, mm_buffer& out)
{
    if (kind == mm_file_root::user && !path.empty())
        return false;
    const std::string name = get_file_name(kind, path);
    return name.empty() || read_file_to_buffer(name.c_str(), out);
}

bool mm_file_system::write_file(mm_file_root kind, const mm_string& path, const mm_buffer& data)
{
    if (kind == mm_file_root::user)
        return false;
    mm_ticket_lock guard(lock);
    const std::string name = get_file_name(kind, path);
    return name.empty() || !disk_replace_file(name, data.data, data.size);
}

bool mm_file_system::read_text_file(mm_file_root kind, const mm_string& path, mm_string& out)
{
    mm_buffer bytes;
    if (read_file(kind, path, bytes))
        return true;
    out.assign(std::string_view(reinterpret_cast<const char*>(bytes.data), bytes.size));
    return false;
}

// ---- In the user data folder ----

mm_string& server_directory_override()
{
    static mm_string folder;
    return folder;
}

mm_wstring get_user_data_folder()
{
    return mm_string(get_user_folder()).to_wstring();
}

bool mm_file_system::user_file_exists(const mm_string& path)
{
    const std::string name = get_user_path(path);
    return !name.empty() && disk_is_readable_file(name.c_str());
}

bool mm_file_system::read_user_file(const mm_string& path, mm_buffer& out, bool* is_missing)
{
    const std::string name = get_user_path(path);
    mm_buffer bytes;
    bool is_absent = false;
    const bool is_read = !name.empty() && disk_read_file(name.c_str(), bytes, &is_absent);
    if (is_missing)
        *is_missing = is_absent || (is_read && bytes.empty());
    if (is_read && bytes.empty())
        set_disk_error({name + ": is empty"});
    if (!is_read || bytes.empty())
        return false;
    out = std::move(bytes);
    return true;
}

bool mm_file_system::read_user_text_file(const mm_string& path, mm_string& out, bool* is_missing)
{
    mm_buffer bytes;
    const bool is_read = read_user_file(path, bytes, is_missing);
    out.assign(std::string_view(reinterpret_cast<const char*>(bytes.data), bytes.size));
    return is_read;
}

bool mm_file_system::write_user_file(const mm_string& path, const mm_buffer& data, bool is_private)
{
    mm_ticket_lock guard(lock);
    const std::string name = get_user_path(path);
    return !name.empty() && (get_parent(name).empty() || create_folder(get_parent(name))) &&
           disk_replace_file(name, data.data, data.size, is_private);
}

bool mm_file_system::write_user_text_file(const mm_string& path, const mm_string& text, bool is_private)
{
    return write_user_file(path, mm_buffer(text.data(), text.length()), is_private);
}

bool mm_file_system::copy_user_file(const mm_string& source, const mm_string& destination)
{
    mm_buffer bytes;
    return read_user_file(source, bytes) && write_user_file(destination, bytes);
}

bool mm_file_system::move_user_path(const mm_string& source, const mm_string& destination)
{
    mm_ticket_lock guard(lock);
    const std::string from = get_user_path(source, e_links::take);
    const std::string to = get_user_path(destination, e_links::take);
    std::error_code error;
    if (from.empty() || to.empty() || std::filesystem::exists(std::filesystem::symlink_status(to, error)) ||
        !create_folder(get_parent(to)))
        return false;
    disk_restore_folder(get_copy_path(from), from);
    std::filesystem::rename(from, to, error);
    return !error && disk_sync(get_parent(to));
}

void mm_file_system::delete_user_path(const mm_string& path, bool recursive)
{
    mm_ticket_lock guard(lock);
    const std::string name = get_user_path(path, e_links::take);
    if (!name.empty() && (recursive || !is_folder(name)))
        delete_tree(name);
}

void mm_file_system::delete_user_directory(const mm_string& path)
{
    mm_ticket_lock guard(lock);
    const std::string name = get_user_path(path, e_links::take);
    if (!name.empty() && !is_file(name))
        delete_tree(name);
}

// Syncing a copy takes seconds on a slow disk, so this thread's other work goes on in the meantime.
static bool sync_copy(const std::string& copy)
{
    constexpr auto pause_interval = std::chrono::milliseconds(2);
    if (!copy_pause)
        return disk_sync_all(copy);
    const auto sync_all = [&] { return disk_sync_all(copy) ? disk_error() : get_disk_error(); };
    std::future<disk_error> sync = std::async(sync_all); // runs in get() if there is no thread for it
    while (sync.wait_for(pause_interval) == std::future_status::timeout)
        copy_pause();
    const disk_error error = sync.get();
    if (!error.text.empty())
        set_disk_error(error);
    return error.text.empty();
}

bool mm_file_system::copy_directory_tree(const mm_string& source, const mm_string& destination,
                                         mm_file_root source_kind)
{
    std::string from = source_kind == mm_file_root::user ? get_user_path(source) : get_file_name(source_kind, source);
    const std::string to = get_user_path(destination, e_links::take);
    if (from.empty() || to.empty())
        return false;

    const std::string copy = get_copy_path(to);
    std::vector<std::string> files;
    {
        mm_ticket_lock guard(lock);
        std::error_code error;
        if (source_kind == mm_file_root::user)
            disk_restore_folder(get_copy_path(from), from);
        disk_restore_folder(copy, to);
        from = find_ignoring_case(from);
        if (!std::filesystem::is_directory(from, error))
        {
            record_disk_error(from, error ? error.value() : ENOTDIR);
            return false;
        }
        if (!collect_files(from, "", files))
            return false;
        remove_leftover(copy);
        remove_leftover(copy + disk_ready_folder_suffix);
        if (!create_folder(copy))
            return false;
    }
    const auto copy_file = [&](const std::string& file)
    {
        if (copy_pause)
            copy_pause();
        mm_ticket_lock guard(lock);
        mm_buffer bytes;
        bool is_missing = false;
        if (!disk_read_file((from + '/' + file).c_str(), bytes, &is_missing))
            return is_missing; // another thread may have deleted the file
        if (bytes.empty())
            log_once("The file \"%s/%s\" is empty and isn't copied. A backup may have its content.", from.c_str(),
                     file.c_str());
        const std::string name = copy + '/' + file;
        return bytes.empty() || (create_folder(get_parent(name)) && disk_write_new_file(name, bytes.data, bytes.size));
    };
    const bool is_whole = std::all_of(files.begin(), files.end(), copy_file) && sync_copy(copy);
    mm_ticket_lock guard(lock);
    const bool is_done = is_whole && disk_exchange_folders(copy, to);
    delete_tree(copy); // now the old folder, or the remains of a failed copy
    return is_done;
}

bool mm_file_system::move_directory_tree(const mm_string& source, const mm_string& destination)
{
    mm_ticket_lock guard(lock);
    const std::string from = get_user_path(source, e_links::take);
    const std::string to = get_user_path(destination, e_links::take);
    if (from.empty() || to.empty() || !is_folder(from))
        return false;
    const std::string moved = get_copy_path(to);
    disk_restore_folder(moved, to);
    remove_leftover(moved);
    remove_leftover(moved + disk_ready_folder_suffix);
    if (!create_folder(get_parent(to)) || !disk_exchange_folders(from, moved))
        return false;
    if (!disk_sync_all(moved) || !disk_exchange_folders(moved, to))
    {
        static_cast<void>(disk_exchange_folders(moved, from));
        return false;
    }
    delete_tree(moved); // now the old folder
    return true;
}

bool mm_file_system::has_same_files(const mm_string& folder, const mm_string& other)
{
    const std::string first = get_user_path(folder);
    const std::string second = get_user_path(other);
    std::vector<std::string> files;
    std::vector<std::string> other_files;
    std::error_code error; // equivalent() also fails if one is missing; a link to the other folder is no copy
    if (first.empty() || second.empty() || std::filesystem::equivalent(first, second, error) || error ||
        !collect_files(first, "", files) || !collect_files(second, "", other_files) || files != other_files)
        return false;
    const auto is_same = [&](const std::string& file)
    {
        if (copy_pause)
            copy_pause();
        mm_buffer bytes;
        mm_buffer other_bytes;
        return disk_read_file((first + '/' + file).c_str(), bytes) &&
               disk_read_file((second + '/' + file).c_str(), other_bytes) && bytes == other_bytes;
    };
    return std::ranges::all_of(files, is_same);
}

// ---- Listings ----

void mm_file_system::list_directory(mm_ring_queue<c_file_directory_entry>& out, const mm_string& extension_filter,
                                    bool sort, bool include_directories, const mm_wstring& path)
{
    list_directory(out, extension_filter, sort, include_directories, mm_string(to_bytes(path)));
}

void mm_file_system::list_directory(mm_ring_queue<c_file_directory_entry>& out, const mm_string& extension_filter,
                                    bool sort, bool include_directories, const mm_string& path)
{
    constexpr size_t max_path_length = 257;
    if (path.empty())
        return;
    std::string folder(path.view());
    if (!folder.ends_with('/'))
        folder += '/';
    mm_ticket_lock guard(lock);
    if (mm_string(folder).to_wstring().size() > max_path_length)
        return;
    std::vector<disk_entry> entries;
    const bool is_complete = disk_list_folder(find_ignoring_case(folder), entries);
    for (const disk_entry& entry : entries)
    {
        if (entry.is_directory && (!include_directories || entry.name.starts_with('.')))
            continue;
        const std::string full = folder + entry.name;
        const size_t dot = full.rfind('.');
        if (!extension_filter.empty() && dot != std::string::npos && full.substr(dot + 1) != extension_filter.view())
            continue;
        out.push_back({mm_string(full).to_wstring(), entry.last_write_time, 0, entry.is_directory, full});
    }
    if (sort && is_complete)
        std::stable_sort(out.begin(), out.end(),
                         [](const auto& a, const auto& b)
                         { return directory_entry_compare_time(a, b) == e_sort_compare_result::before; });
}

void list_user_directory(mm_file_system& file_system, mm_ring_queue<c_file_directory_entry>& out,
                         const mm_string& extension_filter, bool sort, bool include_directories, const mm_wstring& path)
{
    const std::string relative = to_bytes(path);
    const std::string folder = get_user_folder();
    std::error_code error;
    if (is_path_inside(relative) &&
        (resolve(folder, error) == resolve(folder + relative, error) || !get_user_path(relative).empty()))
        file_system.list_directory(out, extension_filter, sort, include_directories, mm_string(folder + relative));
}

e_sort_compare_result directory_entry_compare_time(const c_file_directory_entry& a, const c_file_directory_entry& b)
{
    const uint64_t time_a = static_cast<uint64_t>(a.last_write_time);
    const uint64_t time_b = static_cast<uint64_t>(b.last_write_time);
    return time_a > time_b   ? e_sort_compare_result::before
           : time_a < time_b ? e_sort_compare_result::after
                             : e_sort_compare_result::equivalent;
}

// ---- On full paths ----

void create_directory_recursive_w(const mm_wstring& path)
{
    if (!path.empty())
        create_folder(to_bytes(path));
}

void create_parent_directories_w(const mm_wstring& path)
{
    std::string file = to_bytes(path);
    use_slashes(file);
    if (!get_parent(file).empty())
        create_folder(get_parent(file));
}

bool delete_path_w(const mm_wstring& path, bool recursive)
{
    const std::string name = to_bytes(path);
    return !name.empty() && (recursive || !is_folder(name)) && delete_tree(name);
}

void delete_directory_tree_w(const mm_wstring& path)
{
    const std::string name = to_bytes(path);
    if (!name.empty() && !is_file(name))
        delete_tree(name);
}
