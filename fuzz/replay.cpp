// Runs a fuzz target without a fuzzer: each file of the given folder as it is, cut off at many places, and with single
// bytes changed.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

// In a block of exactly its size, so that the address sanitizer sees each read past the end.
static void run(const std::vector<uint8_t>& input, size_t size)
{
    const std::vector<uint8_t> exact(input.begin(), input.begin() + static_cast<std::ptrdiff_t>(size));
    LLVMFuzzerTestOneInput(exact.data(), exact.size());
}

int main(int count, char** arguments)
{
    constexpr size_t most_changes = 256; // of each kind to one file, spread evenly over it
    if (count != 2)
    {
        std::fprintf(stderr, "usage: %s FOLDER\n", arguments[0]);
        return 2;
    }
    int files = 0;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(arguments[1], error))
    {
        std::ifstream file(entry.path(), std::ios::binary);
        std::vector<uint8_t> input{std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
        std::printf("%s\n", entry.path().c_str());
        std::fflush(stdout);
        run(input, input.size());
        const size_t step = std::max<size_t>(1, input.size() / most_changes);
        for (size_t i = 0; i < input.size(); i += step)
        {
            run(input, i);
            const uint8_t kept = input[i];
            for (const uint8_t changed : {uint8_t(0), uint8_t(0xff), uint8_t(kept ^ 1)})
            {
                input[i] = changed;
                run(input, input.size());
            }
            input[i] = kept;
        }
        ++files;
    }
    if (files == 0)
    {
        std::fprintf(stderr, "no inputs in %s\n", arguments[1]);
        return 1;
    }
    return 0;
}
