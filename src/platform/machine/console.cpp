#include "platform/machine/console.h"

#include <cstdio>
#include <string>

#include <unistd.h>

bool is_output_a_terminal()
{
    static const bool is_terminal = isatty(STDOUT_FILENO);
    return is_terminal;
}

void show_on_terminal(std::string_view text)
{
    std::string shown = "\x1b[97;40m\x1b[H\x1b[2J";
    shown += text;
    std::fwrite(shown.data(), 1, shown.size(), stdout); // in one piece, so that nothing flickers
    std::fflush(stdout);
}
