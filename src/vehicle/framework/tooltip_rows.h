// The text in which a component tells whoever looks at it the values of its nodes, and the rows that it stands for.
//
// "###0" lies between rows; the row of a node is "label###1value###1type". Players name nodes and components, so the
// marks may stand anywhere else, too.
#pragma once

#include <vector>

#include "foundation/string.h"

enum class e_logic_node_type : uint32_t;

struct c_tooltip_row
{
    bool operator==(const c_tooltip_row&) const = default;

    mm_string label;       // all the text of a row that isn't a node's
    bool is_typed = false; // it is a node's, with the following
    mm_string value;
    e_logic_node_type type = {}; // any number
};

/// A row with the mark before it; the label without what stands in "$[...]".
mm_string format_logic_node_tooltip_line(e_logic_node_type type, const mm_string& label, const mm_string& value);

/// Of any text. Parts that a row lacks are empty, its type then 0. Long labels of nodes are shortened.
std::vector<c_tooltip_row> parse_tooltip_rows(const mm_string& text);
