// Prints components as XML while they are written.
//
// The tree of a large vehicle takes many times the memory of its text, and filling that memory takes most of the time.
// So each few components get a small tree of their own, which is printed at once, and the vehicle's tree only gets a
// marker for each run of components.
#pragma once

#include "foundation/io/archive.h"

#include <memory>
#include <vector>

class c_component_printer
{
public:
    static constexpr const char* run_element = "printed_run";

    // Returns the archive that takes the next component in place of `parent`.
    mm_archive& begin_component(mm_archive& parent);
    // Ends the run before something else is written to the parent.
    void end_run();

    void append_run(uint32_t index, mm_string& out) const;

private:
    void print_tree();

    std::unique_ptr<mm_archive> tree;
    uint32_t tree_size = 0;        // components
    std::vector<mm_string> pieces; // each the text of a tree
    std::vector<size_t> run_ends;  // in `pieces`
    bool is_in_run = false;
};
