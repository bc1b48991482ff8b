// Loads game data files that contain a single record.
#pragma once

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"

// Reads the record from the root element of a file below "rom/", if it has the given name. Returns false, leaving the
// record unchanged, if the file can't be read.
template <mm_archive_record record_type>
[[nodiscard]] bool load_xml_object_file(mm_file_system& files, const mm_string& path, record_type& record,
                                        const char* element)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.get_xml_document()->load_file(files, mm_file_root::rom, path))
        return false;
    archive.serialize(element, record);
    return true;
}
