#include "platform/machine/file_dialog.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "support/test_folder.h"

// Sets an environment variable until the end of the scope.
struct scoped_variable
{
    scoped_variable(const char* name, const std::string& value)
        : name(name), before(std::getenv(name) ? std::getenv(name) : "")
    {
        setenv(name, value.c_str(), 1);
    }
    ~scoped_variable() { setenv(name, before.c_str(), 1); }

    const char* const name;
    const std::string before;
};

TEST(file_dialog, returns_what_the_desktops_program_prints)
{
    const test_folder folder;
    const std::string program = folder.path + "/zenity";
    const scoped_variable path("PATH", folder.path + ":" + std::getenv("PATH")), display("DISPLAY", ":9");
    mm_string chosen;
    for (const auto& [script, expected] :
         {std::pair("echo \"$1 $2\"", "--file-selection --filename=" + std::filesystem::absolute("rom").string() + "/"),
          {"echo /rom/a.mesh; exit 1", std::string()}})
    {
        std::ofstream(program) << "#!/bin/sh\n" << script << "\n";
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
        EXPECT_EQ(choose_existing_file("rom", chosen), !expected.empty());
        EXPECT_EQ(chosen, expected.c_str());
    }
}
