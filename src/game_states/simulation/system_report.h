// The header of a benchmark's report: the machine, and the graphics and view settings.
#pragma once

#include <ctime>

#include "foundation/string.h"

class c_application_data;

// Creates the report in `folder`, which ends in a slash, and leaves it open in the application data. Returns its path.
// Logs and returns an empty string if the benchmark's name isn't a plain file name or the file can't be created.
mm_string write_system_report(c_application_data& application_data, const mm_string& folder, std::time_t now);
