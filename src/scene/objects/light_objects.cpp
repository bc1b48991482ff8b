#include "scene/objects/light_objects.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"

void c_scene_object_light::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("color", color);
}

void c_scene_object_light::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(is_lit);
}

void c_scene_object_light_omni::serialize(mm_archive& archive)
{
    c_scene_object_light::serialize(archive);
    archive.serialize("radius", radius);
    archive.serialize("is_render_halo", is_render_halo);
}

void c_scene_object_light_spot::serialize(mm_archive& archive)
{
    c_scene_object_light::serialize(archive);
    archive.serialize("range", range);
    archive.serialize("fov", fov);
    archive.serialize("texture", texture);
}

void c_scene_object_light_spot::link_parent(const c_scene_object_link_context& context)
{
    c_scene_object::link_parent(context);
    update_cone();
    resources = context.resources;
    load_texture();
}

void c_scene_object_light_spot::update_cone()
{
    projector.far_distance = range;
    projector.field_of_view = 2 * fov;
    const float base_radius = std::tan(fov) * range;
    mat3_set_scale(cone_scale, {base_radius, base_radius, range});
}

void c_scene_object_light_spot::load_texture()
{
    texture_handle = {};
    if (resources && !texture.empty())
        resources->create_texture(texture, texture_handle.bind(*resources), e_texture_filter::linear);
}

void c_scene_object_light_tube::serialize(mm_archive& archive)
{
    c_scene_object_light::serialize(archive);
    archive.serialize("length", length);
    archive.serialize("radius", radius);
}

void c_scene_object_screen::set_size(const mm_vec3& size)
{
    width = size.x;
    height = size.y;
}

void c_scene_object_screen::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("type", type);
    archive.serialize("width", width);
    archive.serialize("height", height);
    archive.serialize("resolution_x", resolution_x);
    archive.serialize("resolution_y", resolution_y);
    archive.serialize("background_color", background_color, {{0, 0, 0}, 1});
}

void c_scene_object_screen::link_parent(const c_scene_object_link_context& context)
{
    c_scene_object::link_parent(context);
    if (context.resources)
        create_screen_resources(*context.resources);
}

void c_scene_object_screen::create_screen_resources(c_resource_manager_deferred& resources)
{
    resources.create_target(resolution_x, resolution_y, e_target_format::rgba8, e_target_format::none,
                            target.bind(resources));
    resources.create_geometry(geometry.bind(resources));

    mm_geometry_data<vertex> quad(4, 6);
    vertex* next = quad.get_vertices();
    for (const mm_vec2 uv : {mm_vec2{0, 0}, mm_vec2{0, 1}, mm_vec2{1, 1}, mm_vec2{1, 0}})
        *next++ = {{2 * uv.x - 1, 2 * uv.y - 1, 0}, {255, 255, 255, 255}, uv, {0, 0, -1}};
    quad.fill_quad_indices(1);
    resources.update_object_geometry(geometry.get(), quad);
}
