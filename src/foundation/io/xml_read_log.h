// Finds what a reader ignores in a document, such as misspelled names, to warn the author of a file written by hand.
#pragma once

#include "foundation/io/xml_document.h"

#include <string>
#include <unordered_set>

class mm_xml_read_log
{
public:
    // Records what this thread reads from documents until the destructor runs. Only one may exist at a time.
    mm_xml_read_log();
    ~mm_xml_read_log();
    mm_xml_read_log(const mm_xml_read_log&) = delete;
    mm_xml_read_log& operator=(const mm_xml_read_log&) = delete;

    // Returns the first element or attribute below the node that wasn't read, such as "colour in <c id="3">", or else
    // a number that can't be understood. Returns an empty string if there is neither.
    std::string find_mistake(const mm_xml_node& node) const;

    void note_read(const void* item) { read_items.insert(item); }
    void note_bad_number(const std::string& text) { bad_number = bad_number.empty() ? text : bad_number; }

private:
    std::string find_ignored(const mm_xml_node& node) const;

    std::unordered_set<const void*> read_items;
    std::string bad_number;
};
