// Why a file operation failed, for messages to the operator. Each thread has its own last failure.
#pragma once

#include <string>

struct disk_error
{
    std::string text; // "PATH: No space left on device"; empty before the first failure
    bool is_out_of_space = false;
};

const disk_error& get_disk_error();
void set_disk_error(const disk_error& error);
void record_disk_error(const std::string& path, int error_number);

// Returns why this user couldn't replace the file or the folder, or an empty string. A missing path is no problem.
// With `whole`, everything in the folder counts, too.
std::string find_replacement_problem(const std::string& path, bool whole = true);
