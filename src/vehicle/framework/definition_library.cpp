#include "vehicle/framework/definition_library.h"

#include <cstdio>

#include "foundation/file_system.h"
#include "vehicle/framework/component_definition.h"

c_vehicle_component_definition_library::c_vehicle_component_definition_library()
    : loader(std::make_unique<c_definition_loader>())
{
}

c_vehicle_component_definition_library::~c_vehicle_component_definition_library() = default;

void c_vehicle_component_definition_library::load_definitions(mm_file_system& files)
{
    if (definitions.empty())
    {
        mm_ring_queue<c_file_directory_entry> entries;
        files.list_directory(entries, "xml", false, false, mm_string("rom/data/definitions/"));
        for (const c_file_directory_entry& entry : entries)
        {
            std::unique_ptr<c_definition_variants> variants = loader->load(files, entry.file_path);
            if (!variants)
            {
                std::fprintf(stderr, "The component definition \"%s\" can't be read.\n", entry.file_path.c_str());
                continue;
            }
            definitions.push_back(&variants->front());
            definitions_by_name.try_emplace(mm_string(variants->front().name).to_lower(), &variants->front());
            definition_records.push_back(std::move(variants));
        }
        for (const c_vehicle_component_definition* definition : definitions)
            if (!(definition->flags & component_flag_is_hidden) && definition->category < category_count)
                category_definitions[definition->category].push_back(definition);
    }
    build_research_tree();
}

const c_vehicle_component_definition*
c_vehicle_component_definition_library::find_definition(std::string_view name) const
{
    const auto found = definitions_by_name.find(mm_string(name).to_lower());
    return found != definitions_by_name.end() ? found->second : nullptr;
}
