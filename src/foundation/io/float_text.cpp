#include "foundation/io/float_text.h"

#include "foundation/io/archive.h"

void c_float_text::serialize(mm_archive& archive)
{
    archive.serialize("text", text);
    archive.serialize("value", value);
}
