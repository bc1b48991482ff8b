// The microcontrollers that a player has saved, for the editor to offer.
#pragma once

#include "logic/microprocessor/microprocessor_definition.h"

class mm_file_system;

struct c_microprocessor_store_entry
{
    c_microprocessor_store_entry();
    ~c_microprocessor_store_entry();

    c_microprocessor_definition definition; // the defaults where the file can't be read
    std::unique_ptr<c_mesh_build_data> symbol_mesh;
    int64_t last_write_time = 0; // of the file, seconds since 1970
    bool missing = false;        // the file has gone or can't be read any more; the entry stays
};

class c_microprocessor_definition_store
{
public:
    // All files of "data/microprocessors/" in the user data folder. Those that are here already are read again only
    // when they have changed.
    void refresh(mm_file_system& file_system);

    std::vector<std::unique_ptr<c_microprocessor_store_entry>> entries;
};

// "Microcontrollers", or where they come from other players.
mm_string get_microprocessor_category_name(uint32_t source_kind);
