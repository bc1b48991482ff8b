// Makes component definitions from their files, and owns them.
#pragma once

#include <memory>
#include <vector>

#include "foundation/string.h"

class c_definition_store;
class mm_archive;
class mm_file_system;
struct c_component_mesh;
struct c_vehicle_component_definition;

class c_definition_loader
{
public:
    c_definition_loader();
    ~c_definition_loader();

    /// Reads a file, given by its full path, and the meshes that it names. Returns the unmirrored variant, which has
    /// the file's name; null when there is no definition in it.
    c_vehicle_component_definition* load_component_definition_file(mm_file_system& files, const mm_string& path);
    /// The same from the text of such a file.
    c_vehicle_component_definition* parse(mm_file_system& files, std::string_view name, const mm_string& text);

    /// Those of all definitions, each once.
    std::vector<const c_component_mesh*> get_meshes() const;

private:
    c_vehicle_component_definition* build(mm_file_system& files, std::string_view name, mm_archive& archive);
    void finalise_component_definitions(mm_file_system& files, c_vehicle_component_definition& original);

    std::unique_ptr<c_definition_store> store;
};
