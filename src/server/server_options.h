// What the operator says on the command line.
#pragma once

#include <cstdint>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

struct c_server_options
{
    // "+server_dir FOLDER" and "+bind_ip A.B.C.D", of which the last one counts; "+script_http_port N", as often as
    // wanted; "+show_debug_output yes". Whatever else is there doesn't count.
    c_server_options(int argc, const char* const* argv);

    mm_string server_directory;                // with '/', also at its end; empty: the user's own folder
    uint32_t bind_address = 0;                 // the first number in the top byte; 0: all addresses of the machine
    mm_ring_queue<uint32_t> script_http_ports; // of this machine, which players' scripts may ask
    bool show_debug_output = false;            // what scripts write for who debugs them
};
