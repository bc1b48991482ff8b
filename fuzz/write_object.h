// Writes an object into an archive of its own.
#pragma once

#include "foundation/io/archive.h"

template <class object_type, class... context_types>
mm_buffer write_object(e_archive_format format, const char* name, object_type& object, const context_types&... context)
{
    mm_archive archive(format, true);
    archive.serialize(name, object, context...);
    mm_buffer bytes;
    archive.get_output_buffer(bytes);
    return bytes;
}
