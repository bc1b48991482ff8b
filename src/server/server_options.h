// What the operator says on the command line.
#pragma once

#include <cstdint>

#include "foundation/string.h"

struct c_server_options
{
    // "+server_dir FOLDER" and "+bind_ip A.B.C.D"; the last one of each counts, and whatever else is there doesn't.
    c_server_options(int argc, const char* const* argv);

    mm_string server_directory; // with '/', also at its end; empty: the user's own folder
    uint32_t bind_address = 0;  // the first number in the top byte; 0: all addresses of the machine
};
