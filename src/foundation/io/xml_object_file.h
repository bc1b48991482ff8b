// For the game's files that hold one record.
#pragma once

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"

// Reads the record from the file's outermost element, if it has the given name. False when the file, below "rom/",
// can't be read; then the record stays as it was.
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
