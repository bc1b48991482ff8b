#include "world_objects/ropes/rope_mesh.h"

#include "physics/joints/physics_rope.h"

#include <gtest/gtest.h>

TEST(rope_mesh, stays_round_far_from_the_center_of_the_world)
{
    mm_physics_rope rope;
    rope.nodes.resize(3);
    for (uint32_t i = 0; i < rope.nodes.count(); ++i)
        rope.nodes[i].position = {120000.003 + i, 5, -90000.007};
    c_rope_mesh mesh;
    mesh.build(rope, {}, /*width*/ 0.02f);
    for (const c_rope_vertex& vertex : mesh.vertices)
    {
        const mm_vec3d offset = mesh.origin + vec3d_init_from_vec3(vertex.position) - rope.nodes[0].position;
        EXPECT_NEAR(std::hypot(offset.y, offset.z), 0.0212, 0.0013);
    }
}
