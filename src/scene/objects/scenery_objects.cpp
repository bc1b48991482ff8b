#include "scene/objects/scenery_objects.h"

#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "physics/shapes/physics_mesh_data.h"
#include "platform/role.h"
#include "render/base/resources/owned_resource.h"

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>

static constexpr double lava_margin = 0.25; // meters

// ---- Static mesh ----

c_scene_object_static_mesh::c_scene_object_static_mesh() = default;
c_scene_object_static_mesh::~c_scene_object_static_mesh() = default;

void c_scene_object_static_mesh::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    std::replace(file_name.begin(), file_name.end(), '\\', '/');
    archive.serialize("file_name", file_name);
    std::replace(file_name.begin(), file_name.end(), '\\', '/');
    archive.serialize("is_volcanic_additive", is_volcanic_additive);
    archive.serialize("additive_factor", additive_factor, 1);
}

void c_scene_object_static_mesh::link_parent(const c_scene_object_link_context& context)
{
    c_scene_object::link_parent(context);
    if (context.resources)
        mesh = std::make_unique<c_owned_mesh>(context.files, *context.resources, file_name);
}

void c_scene_object_static_mesh::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    serialize_placement(stream);
}

// ---- Static bodies ----

void c_scene_object_static_body::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    c_scene_object::set_position(physics, position);
    post_transform(physics);
}

void c_scene_object_static_body::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    c_scene_object::set_rotation(physics, rotation);
    post_transform(physics);
}

void c_scene_object_static_body::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("file_name", file_name);
    archive.serialize("physics_material_type", physics_material_type);
}

void c_scene_object_static_body::serialize_state(mm_physics_scene& physics, mm_byte_stream& stream)
{
    serialize_placement(stream);
    if (!stream.writing)
        post_transform(physics);
}

static void move_static_body(mm_physics_scene& physics, mm_physics_scene_object& body, const mm_mat4d& transform)
{
    if (body.transform != transform)
        physics.set_transform(&body, transform);
}

void c_scene_object_static_body::set_up_body(mm_physics_scene& physics, mm_physics_scene_object& body,
                                             int32_t collision_flags)
{
    move_static_body(physics, body, transform);
    if (is_lava())
    {
        collision_flags = physics_flag_kinematic | physics_flag_no_contact_response;
        body.owner = &contact_tag;
    }
    physics.set_collision_flags(&body, collision_flags);
}

static std::unique_ptr<mm_physics_mesh_data> load_collision_file(mm_file_system& files, const mm_string& path)
{
    auto data = std::make_unique<mm_physics_mesh_data>();
    if (!data->load_file(files, path))
        return data;
    log_once("Cannot read the collision mesh \"%s\".", path.c_str());
    return nullptr;
}

c_scene_object_physics_static::c_scene_object_physics_static() = default;
c_scene_object_physics_static::~c_scene_object_physics_static() = default;

void c_scene_object_physics_static::serialize(mm_archive& archive)
{
    c_scene_object_static_body::serialize(archive);
    archive.serialize("is_kinematic", is_kinematic);
}

void c_scene_object_physics_static::load_physics(mm_file_system& files)
{
    const std::unique_ptr<mm_physics_mesh_data> data = load_collision_file(files, file_name);
    if (!data)
        return;
    loaded_object = std::make_unique<mm_physics_scene_object_convex_mesh>(get_position(), 0, 0, 0);
    loaded_object->parts = std::move(data->parts);
    loaded_object->build_shape();
    if (is_lava())
        loaded_object->shape->setMargin(lava_margin);
}

void c_scene_object_physics_static::create_physics(mm_physics_scene& physics)
{
    if (!loaded_object)
        return;

    physics_object = physics.create_convex_mesh(std::move(loaded_object));
    physics.set_friction(physics_object, 0.8f);
    set_up_body(physics, *physics_object,
                physics_flag_static | physics_flag_not_drawn | (is_kinematic ? physics_flag_kinematic : 0));
}

void c_scene_object_physics_static::destroy_physics(mm_physics_scene& physics)
{
    if (!physics_object)
        return;
    physics_object->owner = nullptr;
    physics.destroy_convex_mesh(std::exchange(physics_object, nullptr));
}

void c_scene_object_physics_static::post_transform(mm_physics_scene& physics)
{
    if (physics_object)
        move_static_body(physics, *physics_object, transform);
}

c_scene_object_physics_mesh_static::c_scene_object_physics_mesh_static() = default;
c_scene_object_physics_mesh_static::~c_scene_object_physics_mesh_static() = default;

void c_scene_object_physics_mesh_static::serialize(mm_archive& archive)
{
    c_scene_object_static_body::serialize(archive);
    archive.serialize("is_volcanic", is_volcanic);
}

void c_scene_object_physics_mesh_static::load_physics(mm_file_system& files)
{
    loaded_mesh = load_collision_file(files, file_name);
    if (!loaded_mesh)
        return;
    for (const mm_physics_mesh_part& part : loaded_mesh->parts)
    {
        auto* const body =
            new mm_physics_scene_object_triangle_mesh(get_position(), 0, collision::fixed, collision::everything);
        loaded_mesh->mesh_objects.push_back(body);
        body->build_shape({part.vertices.data(), part.vertices.size()});
        if (is_lava() && body->shape)
            body->shape->setMargin(lava_margin);
    }
    loaded_mesh->update_bounds();
}

void c_scene_object_physics_mesh_static::create_physics(mm_physics_scene& physics)
{
    if (!loaded_mesh)
        return;
    physics_mesh = physics.add_triangle_mesh_set(std::move(loaded_mesh));
    for (mm_physics_scene_object_triangle_mesh* body : physics_mesh->mesh_objects)
        set_up_body(physics, *body, physics_flag_static);
}

void c_scene_object_physics_mesh_static::destroy_physics(mm_physics_scene& physics)
{
    if (!physics_mesh)
        return;
    for (mm_physics_scene_object_triangle_mesh* body : physics_mesh->mesh_objects)
        body->owner = nullptr;
    physics.remove_triangle_mesh_set(std::exchange(physics_mesh, nullptr));
}

void c_scene_object_physics_mesh_static::post_transform(mm_physics_scene& physics)
{
    if (!physics_mesh)
        return;
    for (mm_physics_scene_object_triangle_mesh* body : physics_mesh->mesh_objects)
        move_static_body(physics, *body, transform);
}

// ---- Loose box ----

void c_scene_object_physics_dynamic::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    c_scene_object::set_position(physics, position);
    if (physics_object)
        physics.set_transform(physics_object, make_rigid_transform(transform));
}

void c_scene_object_physics_dynamic::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    c_scene_object::set_rotation(physics, rotation);
    if (physics_object)
        physics.set_transform(physics_object, make_rigid_transform(transform));
}

void c_scene_object_physics_dynamic::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("size", size);
    archive.serialize("mass", mass);
}

void c_scene_object_physics_dynamic::serialize_state(mm_physics_scene& physics, mm_byte_stream& stream)
{
    serialize_placement(stream);
    if (!physics_object)
        return;
    serialize_rigid_body_state_stream(stream, physics, *physics_object);
    if (stream.writing || g_is_server)
        return;
    rest_place.reset();
    if (physics_object->linear_velocity != mm_vec3() || physics_object->angular_velocity != mm_vec3())
        return;
    rest_place = physics_object->transform; // only a sleeping body is motionless
    physics.put_to_sleep(physics_object);
}

// What moves a little differently on the client may push a box that sleeps on the server.
void c_scene_object_physics_dynamic::return_to_rest(mm_physics_scene& physics)
{
    constexpr uint32_t longest_disturbance = 60; // ticks
    disturbed_ticks = rest_place && !physics_object->is_asleep ? disturbed_ticks + 1 : 0;
    if (disturbed_ticks <= longest_disturbance)
        return;
    physics.set_transform(physics_object, *rest_place);
    physics.put_to_sleep(physics_object);
}

void c_scene_object_physics_dynamic::update_root_transform(mm_physics_scene& physics)
{
    c_scene_object::update_root_transform(physics);
    if (!physics_object)
        return;
    return_to_rest(physics);
    transform = physics_object->transform;
    if (physics_object->half_extents == get_half_extents())
        return;
    destroy_physics(physics);
    create_physics(physics);
}

mm_vec3 c_scene_object_physics_dynamic::get_half_extents() const
{
    const auto half = [](float extent) { return clamped(extent / 2, 0.005f, 500.0f); };
    return {half(size.x), half(size.y), half(size.z)};
}

void c_scene_object_physics_dynamic::create_physics(mm_physics_scene& physics)
{
    const float body_mass = max(mass, 0.0f);
    const bool is_static = body_mass == 0;
    physics_object = physics.create_box(get_position(), get_half_extents(), body_mass,
                                        is_static ? 0 : collision::moving | collision::loose,
                                        is_static ? 0 : collision::everything, /*driven*/ false, /*keep_awake*/ false);
    physics.set_transform(physics_object, make_rigid_transform(transform));
    physics.set_friction(physics_object, body_mass / 20);
}

void c_scene_object_physics_dynamic::destroy_physics(mm_physics_scene& physics)
{
    if (physics_object)
        physics.destroy_box(std::exchange(physics_object, nullptr));
}
