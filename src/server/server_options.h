// The server's command line options.
#pragma once

#include <cstdint>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

struct c_server_options
{
    // Parses "+server_dir FOLDER", "+bind_ip A.B.C.D" and "+show_debug_output yes" (the last occurrence wins) and any
    // number of "+script_http_port N". Ignores other arguments.
    c_server_options(int argc, const char* const* argv);

    mm_string server_directory;                // uses and ends in '/'; empty selects the user data folder
    uint32_t bind_address = 0;                 // first octet in the top byte; 0 binds all addresses
    bool is_bind_address_valid = true;         // false for a host name, for example
    mm_ring_queue<uint32_t> script_http_ports; // local ports that players' scripts may send requests to
    bool show_debug_output = false;            // prints the scripts' debug.log output
};
