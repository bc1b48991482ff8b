#include "foundation/log_output.h"

#include <cstdio>

mm_log_output* g_log_output = nullptr;

void console_log_output::print(uint32_t, const char* text)
{
    std::printf("%s", text);
}

const char* console_log_output::get_text()
{
    return "";
}
