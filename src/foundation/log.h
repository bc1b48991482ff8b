// The operator's log. All functions are thread-safe and take a printf format without a trailing newline.
#pragma once

#include <string_view>

// Writes one line. Control characters become spaces, so arguments may come from players; long lines are truncated.
[[gnu::format(printf, 1, 2)]] void log_line(const char* format, ...);

// Like log_line, but skips a line whose formatted text it has written before. It remembers a bounded number of lines
// and writes no new ones beyond that, so untrusted input can't flood the log through it.
[[gnu::format(printf, 1, 2)]] void log_once(const char* format, ...);

// Writes one line directly to standard error and aborts. Allocates no memory and takes no lock of the log.
[[noreturn, gnu::format(printf, 1, 2)]] void log_fatal(const char* format, ...);

// Receives each line, without a newline, under the log's lock. It must not log.
using mm_log_sink = void (*)(std::string_view line);

// Redirects the log. Null restores the default, standard error.
void set_log_sink(mm_log_sink sink);

// Makes log_once forget the lines that it has written.
void reset_log_once();
