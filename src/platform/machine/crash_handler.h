// Writes a report when the process crashes.
#pragma once

#include <string>

inline const char* g_application_name = "Tidewright Server";
inline const char* g_application_version = "v1.8.8";

// Makes a crash write "crash.dmp" (mode 0600) to the working folder, with the signal, a backtrace and the memory map.
// The process then dies from the same signal.
//
// The report is uploaded only if TIDEWRIGHT_CRASH_REPORTS is set to "host:port"; a helper process then waits for the
// crash and sends it. Call this before starting any thread.
void install_crash_handler();

// Sends "crash.dmp" of the working folder. `account` is the server's own id, or empty.
void upload_crash_report(const std::string& host, int port, const std::string& account);
