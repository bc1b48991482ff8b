// Cleans text that players write and others read.
#pragma once

#include <string_view>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

// Returns a chat line without control characters and those that change the direction of writing. Line breaks and tabs
// become spaces. A changed client's long line is cut, because it would push the others' lines and its sender out of
// view. By default, it has at most as many bytes as the chat's own input takes.
mm_string clean_chat_line(std::string_view text, size_t max_length = 128);

// Returns a vehicle's name, which may be a path, without control characters. By default, it is no longer than a file's
// name.
mm_string clean_vehicle_name(std::string_view name, size_t max_length = 255);

// Returns a text that players have written, such as a vehicle's name, as the server's own messages and log lines quote
// it: in double quotes, which the text can't end. It has no control characters, no chat command and no account id,
// which readers could take for the server's advice. An empty text stays empty.
mm_string quote_player_text(std::string_view text);

// Returns a player's name as the others see it. It isn't blank, isn't in brackets like the names that the server and
// its addons use, and has no chat command and no account id. It gets a number if it differs from one of `taken_names`
// only by ASCII case or by characters that look alike.
mm_string clean_player_name(std::string_view name, const mm_ring_queue<mm_string>& taken_names = {});
