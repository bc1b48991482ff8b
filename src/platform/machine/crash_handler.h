// Leaves a report behind when the process crashes.
#pragma once

#include <string>

inline const char* g_application_name = "Tidewright Server";
inline const char* g_application_version = "v1.8.8";

// From now on a crash writes "crash.dmp" into the working folder, for its owner's eyes only: what happened, where in
// the program, and where the program lay in memory. The process then ends by the signal that it got.
//
// Nothing leaves the machine unless the operator wants it: when TIDEWRIGHT_CRASH_REPORTS names a server, as
// "host:port", a process of its own waits for the crash and sends the file there. Call this before any other thread
// runs.
void install_crash_handler();

// Sends "crash.dmp" of the working folder. `account` is the server's own id, or empty.
void upload_crash_report(const std::string& host, int port, const std::string& account);
