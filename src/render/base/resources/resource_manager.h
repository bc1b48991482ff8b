// Creates and owns all GPU resources. Render thread only; other threads go through a c_resource_manager_deferred.
#pragma once

#include "render/base/resources/resource.h"

class mm_resource_buffer;
class mm_resource_buffer_index;
class mm_resource_buffer_instance;
class mm_resource_geometry;
class mm_resource_manager;
class mm_resource_program;
class mm_resource_target;
class mm_resource_texture;
class mm_string;
struct mm_texture_modes;
enum class e_target_format : uint32_t;
enum class mm_file_root : uint8_t;

// Work that needs the OpenGL context, queued for the manager's passes.
class mm_resource_command
{
public:
    virtual ~mm_resource_command() = default;
    virtual void execute(mm_resource_manager& resources, mm_file_system& files) = 0;
    virtual void finish(mm_resource_manager& resources) = 0;
};

class mm_resource_manager
{
public:
    // Each create function gives the caller one reference, to be dropped with release_resource of the resource's list.
    // Other kinds of resource are added to their list directly, as in `targets.add(std::make_unique<...>(...))`.

    // Textures with the same path and modes are shared. An empty path always creates a new texture.
    mm_resource_texture* create_texture(mm_file_root root, const mm_string& path, const mm_texture_modes& modes);
    mm_resource_target* create_target(uint32_t width, uint32_t height, e_target_format color_format,
                                      e_target_format depth_format, const mm_string& name);
    // Add the program's defines, uniforms and attributes before the next pass.
    mm_resource_program* create_program(mm_file_root root, const mm_string& path);
    mm_resource_buffer_index* create_index_buffer(uint32_t index_count);
    mm_resource_buffer_instance* create_instance_buffer(uint32_t element_count);
    mm_resource_geometry* create_geometry();

    void release_buffer(mm_resource_buffer* buffer);
    void release_geometry(mm_resource_geometry* geometry);
    size_t get_resource_count() const;

    // ---- Call once per frame, in this order, with a current OpenGL context ----

    void create_pending(mm_file_system& files);
    // Uploads all changes and deletes released resources, but at most one texture or retiring command. False if there
    // was neither.
    bool process_pending(mm_file_system& files);

    mm_resource_list programs, textures, targets, buffers, geometries;

    // create_pending executes the incoming commands. Their owner moves them on from `executed` to `retiring`.
    mm_ring_queue<std::unique_ptr<mm_resource_command>> incoming_commands, executed_commands, retiring_commands;
};
