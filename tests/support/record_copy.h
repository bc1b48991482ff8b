// Round-trips a record through an archive, as a save or the network does.
#pragma once

#include "foundation/io/archive.h"

#include <gtest/gtest.h>

template <class record_type, class... context_types>
mm_buffer write_record(e_archive_format format, record_type& record, context_types&&... context)
{
    mm_archive archive(format, true);
    archive.serialize("record", record, context...);
    mm_buffer bytes;
    archive.get_output_buffer(bytes);
    return bytes;
}

template <class record_type, class... context_types>
void read_record(e_archive_format format, const mm_buffer& bytes, record_type& record, context_types&&... context)
{
    mm_archive archive(format, false);
    ASSERT_TRUE(archive.load_buffer(bytes));
    archive.serialize("record", record, context...);
}

// The record as text, without the XML declaration.
template <class record_type, class... context_types>
std::string write_xml(record_type& record, context_types&&... context)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("record", record, context...);
    mm_string text;
    archive.get_output_text(text, false);
    return std::string(text.view().substr(std::min<size_t>(text.view().find("?>") + 2, text.length())));
}

template <class record_type, class... context_types>
void read_xml(const char* text, record_type& record, context_types&&... context)
{
    read_record(e_archive_format::xml, mm_buffer(text, std::strlen(text)), record, context...);
}
