// A number that a player typed, together with its text.
#pragma once

#include "foundation/string.h"

class mm_archive;

struct c_float_text
{
    c_float_text(float value = 0) : text(mm_string::from_float(value, "%g")), value(value) {}

    void serialize(mm_archive& archive);

    mm_string text;
    float value;
};
