// A temporary working folder with definition files, and a library that loads them.
#pragma once

#include "foundation/io/file_system.h"
#include "support/test_folder.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

#include <filesystem>
#include <fstream>

class definition_folder
{
public:
    definition_folder()
    {
        std::filesystem::create_directories(folder.path + "/rom/data/definitions");
        std::filesystem::create_directories(folder.path + "/rom/meshes");
        std::filesystem::current_path(folder.path);
    }
    ~definition_folder() { std::filesystem::current_path(project_folder); }

    // The path is relative to "rom/".
    void add_file(const std::string& path, const std::string& content)
    {
        std::ofstream("rom/" + path, std::ios::binary) << content;
    }
    void add_definition(const std::string& name, const std::string& text)
    {
        add_file("data/definitions/" + name + ".xml", text);
    }

    // Loads a library with this single definition and returns the definition.
    const c_vehicle_component_definition& load(const std::string& text)
    {
        add_definition("part", text);
        library = std::make_unique<c_vehicle_component_definition_library>();
        library->load_definitions(files);
        return *library->find_definition("part");
    }

    mm_file_system files;
    std::unique_ptr<c_vehicle_component_definition_library> library =
        std::make_unique<c_vehicle_component_definition_library>();

    const std::filesystem::path project_folder = std::filesystem::current_path();

private:
    test_folder folder;
};
