// The server's command line options.
#pragma once

#include <cstdint>
#include <string>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

struct c_server_options
{
    // Accepts exactly the options that `help` lists. The last occurrence wins, except for "+script_http_port".
    c_server_options(int argc, const char* const* argv);

    static const char* const help;

    std::string mistake;                       // what isn't understood; the server must not start then
    bool is_help_wanted = false;               // "--help" was given
    mm_string server_directory;                // uses and ends in '/'; empty selects the user data folder
    uint32_t bind_address = 0;                 // first octet in the top byte; 0 binds all addresses
    mm_ring_queue<uint32_t> script_http_ports; // local ports that players' scripts may send requests to
    bool show_debug_output = false;            // prints the scripts' debug.log output
};
