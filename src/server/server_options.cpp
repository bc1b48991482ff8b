#include "server/server_options.h"

static uint32_t read_address(std::string_view text)
{
    mm_ring_queue<mm_string> pieces;
    mm_string(text).split(".", pieces);
    uint32_t address = 0;
    for (uint32_t i = 0; i < 4; ++i)
        address = (address << 8) + (i < pieces.size() ? static_cast<uint32_t>(std::atoi(pieces[i].c_str())) : 0);
    return address;
}

c_server_options::c_server_options(int argc, const char* const* argv)
{
    for (int i = 0; i + 1 < argc; ++i)
    {
        const std::string_view option = argv[i];
        if (option == "+server_dir")
        {
            server_directory = mm_string(argv[i + 1]).replace_all("\\", "/");
            if (!server_directory.empty() && server_directory[server_directory.length() - 1] != '/')
                server_directory += '/';
        }
        else if (option == "+bind_ip")
        {
            const std::string_view value = argv[i + 1];
            bind_address = read_address(value);
            // A value without a number gives 0, which must not open the server to all networks.
            is_bind_address_valid = bind_address != 0 || value.find_first_not_of("0.") == value.npos;
        }
        else if (option == "+script_http_port")
            script_http_ports.push_back(static_cast<uint32_t>(std::atoi(argv[i + 1])));
        else if (option == "+show_debug_output")
            show_debug_output = std::string_view(argv[i + 1]) == "yes";
    }
}
