#include "ui/widgets/date_text.h"

#include <ctime>

mm_string format_date_time(int64_t seconds_since_1970)
{
    const std::time_t time = seconds_since_1970;
    std::tm date;
    char text[80];
    if (!gmtime_r(&time, &date))
        return {};
    std::snprintf(text, sizeof(text), "%02d-%02d-%02d %02d:%02d", date.tm_mday, date.tm_mon + 1,
                  (date.tm_year % 100 + 100) % 100, date.tm_hour, date.tm_min);
    return text;
}
