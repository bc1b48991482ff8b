#include "platform/machine/debug_output.h"

#include <algorithm>
#include <string>

#include "foundation/log.h"

void write_debug_output(std::string_view text)
{
    if (!g_show_debug_output)
        return;
    std::string line(text.substr(0, 4096));
    std::ranges::replace(line, '\0', ' ');
    log_line("[script] %s", line.c_str());
}
