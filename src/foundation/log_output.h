// A place that texts can be sent to.
#pragma once

#include <cstdint>

class mm_log_output
{
public:
    virtual void print(uint32_t channel, const char* text) = 0;
    virtual const char* get_text() = 0;

protected:
    ~mm_log_output() = default;
};

// Writes to standard output, as the text stands: without a line end of its own.
class console_log_output final : public mm_log_output
{
public:
    void print(uint32_t channel, const char* text) override;
    const char* get_text() override;
};

// The process's sink: set once, by the program's entry, before other threads run. Null until then.
extern mm_log_output* g_log_output;
