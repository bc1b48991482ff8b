// Reads the files of component definitions, and owns what several definitions share.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/string.h"

class mm_archive;
class mm_file_system;
struct c_component_mesh;
struct c_vehicle_component_definition;

/// All ways to mirror one component, by their mirror bits.
using c_definition_variants = std::array<c_vehicle_component_definition, 8>;

class c_definition_loader
{
public:
    c_definition_loader();
    ~c_definition_loader();

    /// Reads a file, given by its full path, and the meshes that it names. The definition has the file's name. Null
    /// when there is none in it.
    std::unique_ptr<c_definition_variants> load(mm_file_system& files, const mm_string& path);
    /// The same from the text of such a file.
    std::unique_ptr<c_definition_variants> parse(mm_file_system& files, const mm_string& name, const mm_string& text);

    /// Those of all definitions, each once.
    std::vector<const c_component_mesh*> get_meshes() const;

private:
    struct file_texts;
    struct shared_parts;

    std::unique_ptr<c_definition_variants> build(mm_file_system& files, const mm_string& name, mm_archive& archive);
    void read(mm_archive& archive, c_vehicle_component_definition& definition, file_texts& texts);
    void load_meshes(mm_file_system& files, c_vehicle_component_definition& definition, const file_texts& texts);
    void add_physics_shape(c_vehicle_component_definition& definition);
    const c_component_mesh* get_mesh(mm_file_system& files, const mm_string& path);
    std::string_view keep_text(const mm_string& text);

    std::unique_ptr<shared_parts> shared;
};
