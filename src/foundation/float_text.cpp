#include "foundation/float_text.h"

#include "foundation/archive.h"

void c_float_text::serialize(mm_archive& archive)
{
    archive.serialize("text", text);
    archive.serialize("value", value);
}
