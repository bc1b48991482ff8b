// Encoding and parsing of the tooltip text that lists a component's node values.
//
// "###0" separates rows, and a node's row is "label###1value###1type". Players name nodes and components, so the
// separators can also appear anywhere else.
#pragma once

#include <vector>

#include "foundation/string.h"

enum class e_logic_node_type : uint32_t;

struct c_tooltip_row
{
    bool operator==(const c_tooltip_row&) const = default;

    mm_string label;       // the whole text if the row isn't a node's
    bool is_typed = false; // the row is a node's and has a value and a type
    mm_string value;
    e_logic_node_type type = {}; // not validated
};

// Formats a row with its leading separator. A "$[...]" key hint is removed from the label.
mm_string format_logic_node_tooltip_line(e_logic_node_type type, const mm_string& label, const mm_string& value);

// Parses any string. Missing fields are empty and a missing type is 0. Long node labels are shortened.
std::vector<c_tooltip_row> parse_tooltip_rows(const mm_string& text);
