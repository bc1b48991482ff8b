#include "vehicle/framework/definition/definition_library.h"

#include "audio/sound_bank.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/framework/definition/component_definition.h"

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
            load_definition_file(files, entry.file_path);
        rebuild_category_lists();
        for (const c_item_definition& item : g_inventory_item_table)
            item_definitions.push_back(find_definition(item.key));
    }
    build_research_tree();
}

void c_vehicle_component_definition_library::load_definition_file(mm_file_system& files, const mm_string& path)
{
    c_vehicle_component_definition* const definition = loader->load_component_definition_file(files, path);
    if (!definition)
    {
        log_line("The component definition \"%s\" can't be read.", path.c_str());
        return;
    }
    definitions.push_back(definition);
    definitions_by_name.try_emplace(mm_string(definition->name).to_lower(), definition);
    definition_records.push_back(definition);
}

void c_vehicle_component_definition_library::rebuild_category_lists()
{
    for (std::vector<const c_vehicle_component_definition*>& list : category_definitions)
        list.clear();
    for (const c_vehicle_component_definition* definition : definitions)
        if (!(definition->flags & component_flag_is_hidden) && definition->category < category_count)
            category_definitions[definition->category].push_back(definition);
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
             {definition->settings->audio_filename_start, definition->settings->audio_filename_loop,
              definition->settings->audio_filename_end, definition->settings->audio_filename_start_b,
              definition->settings->audio_filename_loop_b, definition->settings->audio_filename_end_b})
            intern(name);
        for (const c_sfx_definition& sound : definition->sfx_definitions)
            for (const c_sfx_loop_definition& layer : sound.layers)
                for (const mm_string* name :
                     {&layer.sfx_filename_start, &layer.sfx_filename_loop, &layer.sfx_filename_end})
                    intern(name->view());
    }
}
