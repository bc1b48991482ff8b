#include "support/test_folder.h"

#include <filesystem>

static std::string make_folder()
{
    std::string path = (std::filesystem::temp_directory_path() / "tidewright_test_XXXXXX").string();
    if (mkdtemp(path.data()) == nullptr)
    {
        std::perror(path.c_str());
        std::abort();
    }
    return path;
}

test_folder::test_folder() : path(make_folder()) {}

test_folder::~test_folder()
{
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

std::string program_folder()
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().string();
}
