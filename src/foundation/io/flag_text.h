// Reads a flag from a file that people write by hand.
#pragma once

#include <optional>
#include <string_view>

// Understands true and false, yes and no, on and off, 1 and 0, in any case.
std::optional<bool> parse_flag(std::string_view text);
