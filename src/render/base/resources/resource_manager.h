// Makes and owns all that drawing keeps on the graphics card. Belongs to the thread that draws; others ask for
// resources through a c_resource_manager_deferred.
#pragma once

#include "render/base/resources/resource.h"

class mm_resource_buffer_instance;
class mm_resource_geometry;
class mm_resource_program;
class mm_resource_target;
class mm_resource_texture;
class mm_string;
struct mm_texture_modes;
enum class e_target_format : uint32_t;
enum class mm_file_root : uint8_t;

class mm_resource_manager
{
public:
    // Each gives the caller a reference, to be dropped with release_resource of the resource's list.
    // A file that is in use in the same modes is shared; an empty path stands for a texture of its own.
    mm_resource_texture* create_texture(mm_file_root root, const mm_string& path, const mm_texture_modes& modes);
    mm_resource_target* create_target(uint32_t width, uint32_t height, e_target_format colour_format,
                                      e_target_format depth_format, const mm_string& name);
    // To be told its defines and names before the next pass.
    mm_resource_program* create_program(mm_file_root root, const mm_string& path);
    mm_resource_buffer_instance* create_instance_buffer(uint32_t element_count);
    mm_resource_geometry* create_geometry();
    void release_buffer(mm_resource_buffer_instance* buffer);
    void release_geometry(mm_resource_geometry* geometry);

    // ---- Once a frame, in this order, with a current OpenGL context ----

    void create_pending(mm_file_system& files);
    // Sends all changes and deletes what nobody uses any more, but only one texture. False when nothing was left.
    bool process_pending(mm_file_system& files);

    mm_resource_list programs, textures, targets, buffers, geometries;
};
