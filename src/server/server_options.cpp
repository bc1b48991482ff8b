#include "server/server_options.h"

#include <charconv>
#include <optional>

const char* const c_server_options::help =
    "Options:\n"
    "  +server_dir FOLDER      the world's folder, for the config, the saves and your addons\n"
    "  +bind_ip ADDRESS        the IPv4 address to listen on, such as 192.0.2.7; 0.0.0.0, the default, is all\n"
    "  +script_http_port N     lets scripts in players' vehicles use this port of localhost; may be repeated\n"
    "  +show_debug_output yes  logs what scripts print\n"
    "  --help                  shows this list";

// The whole text must be one decimal number.
static std::optional<uint32_t> read_number(std::string_view text, uint32_t max)
{
    uint32_t number = 0;
    const char* const last = text.data() + text.size();
    const auto [end, error] = std::from_chars(text.data(), last, number);
    return error == std::errc() && end == last && number <= max ? std::optional(number) : std::nullopt;
}

static std::optional<uint32_t> read_address(std::string_view text)
{
    uint32_t address = 0;
    for (uint32_t i = 0; i < 4; ++i)
    {
        const size_t end = i < 3 ? text.find('.') : text.size();
        const std::optional<uint32_t> octet = read_number(text.substr(0, end), 255);
        if (end == text.npos || !octet)
            return std::nullopt;
        address = (address << 8) + *octet;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return address;
}

c_server_options::c_server_options(int argc, const char* const* argv)
{
    for (int i = 1; i < argc && mistake.empty(); ++i)
    {
        const std::string_view option = argv[i];
        if (option == "--help" || option == "-h")
        {
            is_help_wanted = true;
            continue;
        }
        if (option != "+server_dir" && option != "+bind_ip" && option != "+script_http_port" &&
            option != "+show_debug_output")
        {
            mistake = "Unknown option: " + std::string(option);
            break;
        }
        if (++i == argc)
        {
            mistake = std::string(option) + " needs a value";
            break;
        }
        const std::string_view value = argv[i];
        bool is_valid = true;
        if (option == "+server_dir")
        {
            is_valid = !value.empty();
            server_directory = mm_string(value).replace_all("\\", "/");
            if (is_valid && server_directory[server_directory.length() - 1] != '/')
                server_directory += '/';
        }
        else if (option == "+bind_ip")
        {
            const std::optional<uint32_t> address = read_address(value);
            is_valid = address.has_value();
            bind_address = address.value_or(0);
        }
        else if (option == "+script_http_port")
        {
            const std::optional<uint32_t> port = read_number(value, 65535);
            is_valid = port && *port != 0;
            script_http_ports.push_back(port.value_or(0));
        }
        else
        {
            is_valid = value == "yes" || value == "no";
            show_debug_output = value == "yes";
        }
        if (!is_valid)
            mistake = std::string(option) + " doesn't take \"" + std::string(value) + "\"";
    }
}
