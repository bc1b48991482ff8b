// Writes a report when the process crashes.
#pragma once

#include <string>

inline const char* g_application_name = "Tidewright Server";
inline const char* g_application_version = "v1.8.8";

// Makes a crash write a report (mode 0600) with the signal, a backtrace and the memory map, and log its name, such as
// "crash-2026-12-27T18-30-05Z.dmp". The process then dies from the same signal.
//
// The report is uploaded only if TIDEWRIGHT_CRASH_REPORTS is set to "host:port"; a helper process then waits for the
// crash and sends it. Call this before starting any thread.
void install_crash_handler();

// Reports go to the working folder until this is called.
void set_crash_report_folder(const std::string& folder);

// `account` is the server's own id, or empty; `report` is the file.
void upload_crash_report(const std::string& host, int port, const std::string& account, const std::string& report);
