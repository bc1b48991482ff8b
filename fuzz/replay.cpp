// Runs a fuzz target without a fuzzer, on each file of a folder: unchanged, truncated, and with single bytes changed.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);

// Runs the target on an exactly sized copy, so that the address sanitizer detects reads past the end.
static void run(const std::vector<uint8_t>& input, size_t size)
{
    const std::vector<uint8_t> exact(input.begin(), input.begin() + static_cast<std::ptrdiff_t>(size));
    LLVMFuzzerTestOneInput(exact.data(), exact.size());
}

int main(int count, char** arguments)
{
    constexpr size_t max_mutations = 256; // per file and kind of mutation, evenly spaced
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
        const size_t step = std::max<size_t>(1, input.size() / max_mutations);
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
