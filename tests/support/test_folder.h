// Folders that tests use.
#pragma once

#include <string>

// An empty folder of the test's own, removed with all it holds when the object goes.
class test_folder
{
public:
    test_folder();
    ~test_folder();
    test_folder(const test_folder&) = delete;
    test_folder& operator=(const test_folder&) = delete;

    const std::string path; // absolute, without a slash at its end
};

// The folder of the running test program, where the other programs of the same build lie, too.
std::string program_folder();
