#include "render/base/resources/resource_manager.h"

#include "render/base/resources/resource_buffer.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"

mm_resource_texture* mm_resource_manager::create_texture(mm_file_root root, const mm_string& path,
                                                         const mm_texture_modes& modes)
{
    const auto is_same = [&](const mm_resource& resource)
    {
        const auto& texture = static_cast<const mm_resource_texture&>(resource);
        return texture.root == root && texture.modes == modes && texture.path == path;
    };
    if (mm_resource* const shared = path.empty() ? nullptr : textures.find(is_same))
    {
        ++shared->reference_count;
        return static_cast<mm_resource_texture*>(shared);
    }
    return textures.add(std::make_unique<mm_resource_texture>(root, path, modes));
}

mm_resource_target* mm_resource_manager::create_target(uint32_t width, uint32_t height, e_target_format color_format,
                                                       e_target_format depth_format, const mm_string& name)
{
    return targets.add(std::make_unique<mm_resource_target>(width, height, color_format, depth_format, name));
}

mm_resource_program* mm_resource_manager::create_program(mm_file_root root, const mm_string& path)
{
    return programs.add(std::make_unique<mm_resource_program>(root, path));
}

mm_resource_buffer_instance* mm_resource_manager::create_instance_buffer(uint32_t element_count)
{
    return buffers.add(std::make_unique<mm_resource_buffer_instance>(element_count));
}

mm_resource_geometry* mm_resource_manager::create_geometry()
{
    return geometries.add(std::make_unique<mm_resource_geometry>());
}

void mm_resource_manager::release_buffer(mm_resource_buffer* buffer)
{
    buffers.release_resource(buffer);
}

void mm_resource_manager::release_geometry(mm_resource_geometry* geometry)
{
    geometries.release_resource(geometry);
}

mm_resource_buffer_index* mm_resource_manager::create_index_buffer(uint32_t index_count)
{
    return buffers.add(std::make_unique<mm_resource_buffer_index>(index_count));
}

size_t mm_resource_manager::get_resource_count() const
{
    return programs.size() + textures.size() + targets.size() + buffers.size() + geometries.size();
}

void mm_resource_manager::create_pending(mm_file_system& files)
{
    while (!incoming_commands.empty())
        executed_commands.push_back(incoming_commands.pop_front())->execute(*this, files);
    for (mm_resource_list* list : {&programs, &targets, &textures, &buffers, &geometries})
        list->create_pending(files);
}

bool mm_resource_manager::process_pending(mm_file_system& files)
{
    for (mm_resource_list* list : {&programs, &targets, &buffers, &geometries})
    {
        while (list->release_one())
            ;
        list->create_pending(files);
    }
    programs.upload_changed();
    buffers.upload_changed();
    geometries.upload_changed();
    if (retiring_commands.empty())
        return textures.release_one();
    retiring_commands.pop_front()->finish(*this);
    return true;
}
