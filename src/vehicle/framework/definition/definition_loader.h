// Loads component definitions from files and owns them.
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

    // Reads a file by its full path, and the meshes that it names. Returns the unmirrored variant, named after the
    // file, or null if the file has no definition.
    c_vehicle_component_definition* load_component_definition_file(mm_file_system& files, const mm_string& path);
    // Like load_component_definition_file, but from the file's contents.
    c_vehicle_component_definition* parse(mm_file_system& files, std::string_view name, const mm_string& text);

    // Returns every mesh of every definition once.
    std::vector<const c_component_mesh*> get_meshes() const;

private:
    c_vehicle_component_definition* build(mm_file_system& files, std::string_view name, mm_archive& archive);
    void finalise_component_definitions(mm_file_system& files, c_vehicle_component_definition& original);

    std::unique_ptr<c_definition_store> store;
};
