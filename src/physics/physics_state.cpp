#include "physics/physics_state.h"

#include "foundation/io/archive.h"
#include "foundation/io/state_file.h"
#include "physics/joints/physics_constraint.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"

static void post_state(mm_physics_scene& physics, mm_physics_scene_object& object, const mm_mat4d& transform,
                       const mm_vec3& linear_velocity, const mm_vec3& angular_velocity)
{
    physics.set_transform(&object, transform);
    physics.set_linear_velocity(&object, linear_velocity);
    physics.set_angular_velocity(&object, angular_velocity);
}

void serialize_rigid_body_state(mm_archive& archive, const char* name, mm_physics_scene& physics,
                                mm_physics_scene_object& object)
{
    if (!archive.begin_object(name))
        return;
    mm_mat4d transform = mat4d_init_identity();
    mm_vec3 linear_velocity, angular_velocity;
    if (archive.is_writing())
    {
        transform = object.transform;
        linear_velocity = object.linear_velocity;
        angular_velocity = object.angular_velocity;
    }
    serialize_archive_transform(archive, "transform", transform);
    archive.serialize("lin_vel", linear_velocity);
    archive.serialize("ang_vel", angular_velocity);
    archive.end_object(false);
    if (!archive.is_writing())
        post_state(physics, object, transform, linear_velocity, angular_velocity);
}

void serialize_rigid_body_state_stream(mm_byte_stream& stream, mm_physics_scene& physics,
                                       mm_physics_scene_object& object)
{
    if (stream.writing)
    {
        serialize_transform(stream, object.transform);
        stream.serialize(object.linear_velocity, object.angular_velocity);
        return;
    }
    mm_mat4d transform = mat4d_init_identity();
    mm_vec3 velocities[2];
    serialize_transform(stream, transform);
    for (mm_vec3& velocity : velocities)
    {
        stream.serialize(velocity);
        if (!std::isfinite(velocity.x + velocity.y + velocity.z))
            velocity = {};
    }
    post_state(physics, object, transform, velocities[0], velocities[1]);
}

void carry_second_body(mm_physics_scene& physics, const mm_physics_constraint& joint)
{
    const mm_physics_scene_object& carrier = *joint.object_a;
    const mm_mat4d place = carrier.transform * joint.frame_a * mat4d_inverse(joint.frame_b);
    const mm_vec3 offset =
        vec3_init_from_vec3d(mat4d_get_translation(place) - mat4d_get_translation(carrier.transform));
    post_state(physics, *joint.object_b, place, carrier.get_point_velocity(offset), carrier.angular_velocity);
}

void serialize_rope_state(mm_archive& archive, const char* name, mm_physics_scene& physics, mm_physics_rope& rope)
{
    if (!archive.begin_object(name))
        return;
    mm_array<mm_physics_rope_node> nodes(rope.nodes.count());
    mm_array<mm_physics_rope_link> links(rope.links.count());
    if (archive.is_writing())
    {
        nodes = rope.nodes;
        links = rope.links;
    }

    char field[32];
    const auto serialize = [&](const char* format, uint32_t i, auto& value)
    {
        std::snprintf(field, sizeof(field), format, i);
        archive.serialize(field, value);
    };
    for (uint32_t i = 0; i < nodes.count(); ++i)
    {
        serialize("node_%u_x", i, nodes[i].position);
        serialize("node_%u_q", i, nodes[i].previous_position);
        serialize("node_%u_n", i, nodes[i].normal);
        serialize("node_%u_v", i, nodes[i].velocity);
    }
    for (uint32_t i = 0; i < links.count(); ++i)
    {
        serialize("link_%u_rl", i, links[i].rest_length);
        serialize("link_%u_c0", i, links[i].c0);
        serialize("link_%u_c1", i, links[i].c1);
        serialize("link_%u_c2", i, links[i].c2);
        serialize("link_%u_c3", i, links[i].gradient);
    }
    archive.end_object(false);
    if (!archive.is_writing())
        physics.set_object_rope_node_link_data(&rope, std::move(nodes), std::move(links));
}
