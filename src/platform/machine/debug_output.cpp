#include "platform/machine/debug_output.h"

#include <cstdio>
#include <string>

void write_debug_output(std::string_view text)
{
    if (!g_show_debug_output)
        return;
    std::string line = "[script] " + std::string(text.substr(0, 4096));
    for (char& c : line)
        c = static_cast<unsigned char>(c) < ' ' ? ' ' : c; // no line or colour of the players' making
    std::fprintf(stderr, "%s\n", line.c_str());
}
