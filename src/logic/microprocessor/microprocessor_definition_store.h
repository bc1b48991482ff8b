// The microcontroller designs that the player has saved, as listed by the editor.
#pragma once

#include "logic/microprocessor/microprocessor_definition.h"

class mm_file_system;

struct c_microprocessor_store_entry
{
    c_microprocessor_store_entry();
    ~c_microprocessor_store_entry();

    // Returns what the player typed when they saved the design: the file's name without folder and extension.
    std::string_view get_file_title() const;

    // Has default values if the file is unreadable. A design that the player hasn't named has the file's title.
    c_microprocessor_definition definition;
    std::unique_ptr<c_mesh_build_data> symbol_mesh;
    int64_t last_write_time = 0; // of the file, seconds since 1970
    bool missing = false;        // the file was deleted or is unreadable; the entry is kept
};

class c_microprocessor_definition_store
{
public:
    // Loads all files in "data/microprocessors/" of the user data folder. Known files are reloaded only if they
    // changed.
    void refresh(mm_file_system& file_system);

    std::vector<std::unique_ptr<c_microprocessor_store_entry>> entries;
};

// Returns the heading of the player's own designs, or of shared ones if `source_kind` is 1.
mm_string get_microprocessor_category_name(uint32_t source_kind);
