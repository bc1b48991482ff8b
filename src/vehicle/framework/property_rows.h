// The settings of a component as plain rows, which the editor's widgets show and change.
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include "foundation/string.h"

class c_microprocessor_component_property_selector;
struct c_float_text;

struct c_property_option
{
    int32_t value = 0;
    mm_string label;
};

struct c_property_range
{
    // As shown: the value is this times the scale.
    float min = 0;
    float max = 1;
    float step = 0.1f;
    float scale = 1;
    const char* format = "%g";
};

// What a text is used for.
enum class e_property_text : uint8_t
{
    plain,
    formula,      // of numbers, see logic/microprocessor/expression.h
    formula_bool, // of signals
    script        // in Lua, edited in a window of its own
};

struct c_property_row
{
    mm_string label;
    // None for a heading. The last is a list of options that the player makes.
    std::variant<std::monostate, mm_string*, c_float_text*, float*, bool*, uint32_t*, int32_t*,
                 c_microprocessor_component_property_selector*>
        value;
    std::vector<c_property_option> options = {}; // where there are some, the value is one of them
    c_property_range range = {};                 // of a float
    e_property_text text_use = e_property_text::plain;
    uint32_t formula_inputs = 0;
    std::function<void()> on_change = {}; // runs after the value was changed
};
using c_property_rows = std::vector<c_property_row>;
