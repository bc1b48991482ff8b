// Finds the mistakes in server_config.xml that reading it would silently ignore.
#pragma once

#include "foundation/string.h"

struct c_server_settings;

// Returns false, and logs the first mistake with its line, if the text isn't XML or holds a value that can't be
// understood, such as an impossible port.
[[nodiscard]] bool is_server_config_usable(const mm_string& text);

// Logs one line for each setting of a usable text that is unknown or whose value wasn't taken over into `loaded`.
// Returns the number of lines.
uint32_t warn_about_ignored_settings(const mm_string& text, const c_server_settings& loaded);
