// Folders that tests use.
#pragma once

#include <string>

// An empty temporary folder, removed with its contents on destruction.
class test_folder
{
public:
    test_folder();
    ~test_folder();
    test_folder(const test_folder&) = delete;
    test_folder& operator=(const test_folder&) = delete;

    const std::string path; // absolute, without a trailing slash
};

// Returns the folder of the running test program, which also holds the build's other programs.
std::string program_folder();
