#include "logic/microprocessor/microprocessor_definition_store.h"

#include <algorithm>

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/mesh/mesh_build_data.h"

constexpr char folder[] = "data/microprocessors/";

c_microprocessor_store_entry::c_microprocessor_store_entry() : symbol_mesh(std::make_unique<c_mesh_build_data>()) {}
c_microprocessor_store_entry::~c_microprocessor_store_entry() = default;

std::string_view c_microprocessor_store_entry::get_file_title() const
{
    const std::string_view file_name = definition.path.view().substr(definition.path.view().rfind('/') + 1);
    return file_name.substr(0, file_name.rfind('.'));
}

// Loads an entry's file. A file that is not XML or holds no microcontroller yields the default design.
static bool load_entry(mm_file_system& file_system, c_microprocessor_store_entry& entry)
{
    c_microprocessor_definition& definition = entry.definition;
    definition.reset();
    mm_string text;
    if (!file_system.read_user_text_file(definition.path, text))
        return false;
    const c_vehicle_serialize_context context = {.flags = 1u << c_vehicle_serialize_context::design |
                                                          1u << c_vehicle_serialize_context::running};
    mm_archive archive(e_archive_format::xml, false);
    if (archive.load_text(text))
    {
        archive.serialize("microprocessor", definition, context);
        if (definition.name.empty() || definition.name == c_microprocessor_definition().name)
            definition.name = entry.get_file_title();
    }
    build_symbol_grid(definition, *entry.symbol_mesh);
    definition.edit_state = 0;
    definition.loaded = true;
    return true;
}

void c_microprocessor_definition_store::refresh(mm_file_system& file_system)
{
    for (const auto& entry : entries)
        entry->missing = true;

    mm_ring_queue<c_file_directory_entry> files;
    list_user_directory(file_system, files, "xml", false, false, mm_string(folder).to_wstring());
    for (const c_file_directory_entry& file : files)
    {
        const std::string_view file_name = file.file_path.view().substr(file.file_path.view().rfind('/') + 1);
        const mm_string path = mm_string(folder) + file_name;
        auto known = std::ranges::find_if(entries, [&](const auto& entry) { return entry->definition.path == path; });
        if (known == entries.end())
            known = entries.insert(known, std::make_unique<c_microprocessor_store_entry>());
        else if ((*known)->last_write_time >= file.last_write_time)
        {
            (*known)->missing = false;
            continue;
        }
        c_microprocessor_store_entry& entry = **known;
        entry.definition.path = path;
        entry.last_write_time = file.last_write_time;
        entry.missing = !load_entry(file_system, entry);
    }
}

mm_string get_microprocessor_category_name(uint32_t source_kind)
{
    return source_kind == 1 ? "Workshop Microcontrollers" : "Microcontrollers";
}
