// A component's settings as plain rows, which the editor's widgets display and edit.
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
    // Limits are in displayed units; the stored value is the displayed one times `scale`.
    float min = 0;
    float max = 1;
    float step = 0.1f;
    float scale = 1;
    const char* format = "%g";
};

// How a string property is edited.
enum class e_property_text : uint8_t
{
    plain,
    formula,      // numeric expression; see logic/microprocessor/expression.h
    formula_bool, // boolean expression
    script        // Lua source, edited in its own window
};

struct c_property_row
{
    mm_string label;
    // std::monostate is a heading. The last alternative is a list of options that the player edits.
    std::variant<std::monostate, mm_string*, c_float_text*, float*, bool*, uint32_t*, int32_t*,
                 c_microprocessor_component_property_selector*>
        value;
    std::vector<c_property_option> options = {}; // if not empty, the value is one of these
    c_property_range range = {};                 // floats only
    e_property_text text_use = e_property_text::plain;
    uint32_t formula_inputs = 0;
    std::function<void()> on_change = {}; // called after the value has changed
};
using c_property_rows = std::vector<c_property_row>;
