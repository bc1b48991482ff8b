// The settings of a component as plain rows, which the editor's widgets show and change.
#pragma once

#include <variant>
#include <vector>

#include "foundation/string.h"

struct c_property_row
{
    mm_string label;
    std::variant<std::monostate, mm_string*> value; // none for a heading
};
using c_property_rows = std::vector<c_property_row>;
