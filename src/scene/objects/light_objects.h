// The lights and display screens of a tile.
#pragma once

#include "render/base/camera.h"
#include "render/base/resources/owned_resource.h"
#include "scene/objects/scene_object.h"

class c_scene_object_light : public c_scene_object
{
public:
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void serialize_state(mm_physics_scene& physics, mm_byte_stream& stream) override;

    mm_vec3 color;
    bool is_lit = true;
};

class c_scene_object_light_omni final : public c_scene_object_light
{
public:
    c_scene_object_light_omni* as_light_omni() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    float radius = 0;
    bool is_render_halo = false;
};

class c_scene_object_light_spot final : public c_scene_object_light
{
public:
    c_scene_object_light_spot* as_light_spot() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void link_parent(const c_scene_object_link_context& context) override;

    float range = 0;
    float fov = 0;     // half the cone's angle, in radians
    mm_string texture; // the projected image
    mm_camera_perspective projector;
    c_owned_texture texture_handle;
    mm_mat3 cone_scale; // scales a unit cone to the lit volume

private:
    void update_cone();
    void load_texture();

    c_resource_manager_deferred* resources = nullptr;
};

class c_scene_object_light_tube final : public c_scene_object_light
{
public:
    c_scene_object_light_tube* as_light_tube() override { return this; }
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;

    float length = 0;
    float radius = 0;
};

// A flat display with its own render target.
class c_scene_object_screen final : public c_scene_object
{
public:
    enum e_type : uint32_t
    {
        type_map = 0
    };

    struct vertex
    {
        mm_vec3 position;
        mm_color8 color;
        mm_vec2 uv;
        mm_vec3 normal;
    };

    c_scene_object_screen* as_screen() override { return this; }
    void set_size(const mm_vec3& size) override;
    void serialize(mm_archive& archive) override;
    void add_properties(c_properties_panel& panel) override;
    void link_parent(const c_scene_object_link_context& context) override;
    void create_screen_resources(c_resource_manager_deferred& resources);

    c_owned_resource<c_resource_object_target> target;
    c_owned_geometry geometry;
    mm_vec4 background_color = {{0, 0, 0}, 1};
    uint32_t resolution_x = 0;
    uint32_t resolution_y = 0;
    float width = 0; // meters
    float height = 0;
    uint32_t type = type_map;
};
