// An output channel for the platform service's messages. Other code uses log.h.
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

// Writes the text to standard output without adding a newline.
class console_log_output final : public mm_log_output
{
public:
    void print(uint32_t channel, const char* text) override;
    const char* get_text() override;
};

// The process's output channel. Set once in the entry point, before other threads start; null until then.
extern mm_log_output* g_log_output;
