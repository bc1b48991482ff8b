#include "network/transfer_rate.h"

mm_string format_transfer_rate(uint32_t bytes_per_second)
{
    static constexpr const char* formats[] = {"%.1fB/s", "%.1fKB/s", "%.1fMB/s", "%.1fGB/s"};
    float value = static_cast<float>(bytes_per_second);
    uint32_t unit = 0;
    for (; value > 1024 && unit < 3; ++unit)
        value /= 1024;
    return mm_string::from_float(value, formats[unit]);
}
