// Parses any bytes as the server's command line. A zero byte ends an argument.
#include "server/server_options.h"
#include "require.h"

#include <string>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::string text(reinterpret_cast<const char*>(data), size);
    std::vector<const char*> arguments;
    for (size_t start = 0; start < size; start = text.find('\0', start) + 1)
    {
        arguments.push_back(text.c_str() + start);
        if (text.find('\0', start) == text.npos)
            break;
    }
    const c_server_options options(static_cast<int>(arguments.size()), arguments.data());
    require(options.server_directory.empty() || options.server_directory.view().ends_with('/'));
    require(options.script_http_ports.size() <= arguments.size());
    return 0;
}
