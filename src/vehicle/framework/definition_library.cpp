#include "vehicle/framework/definition_library.h"

#include <cstdio>

#include "audio/sfx_definition.h"
#include "audio/sound_bank.h"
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

std::vector<const c_component_mesh*> c_vehicle_component_definition_library::get_meshes() const
{
    return loader->get_meshes();
}

void c_vehicle_component_definition_library::intern_sound_names(c_sound_bank& sounds) const
{
    const auto intern = [&](std::string_view name)
    {
        if (!name.empty())
            sounds.intern_sound_name(name);
    };
    for (const c_vehicle_component_definition* definition : definitions)
    {
        for (const std::string_view name :
             {definition->audio_filename_start, definition->audio_filename_loop, definition->audio_filename_end,
              definition->audio_filename_start_b, definition->audio_filename_loop_b, definition->audio_filename_end_b})
            intern(name);
        if (!definition->sfx_definitions)
            continue;
        for (const c_sfx_definition& sound : *definition->sfx_definitions)
            for (const c_sfx_loop_definition& layer : sound.layers)
                for (const mm_string* name :
                     {&layer.sfx_filename_start, &layer.sfx_filename_loop, &layer.sfx_filename_end})
                    intern(name->view());
    }
}
