#include "support/near.h"
#include "vehicle/body/hull/hull_tree.h"

TEST(hull_tree, sums_up_volumes_and_faces)
{
    // 16 voxels in a row and half a voxel far away.
    const std::vector<c_voxel_run> runs = {{0, 0, -8, 7, false}, {100, 0, 0, 0, true}};
    for (const uint32_t last_level : {10, 8, 5})
    {
        const c_hull_tree tree = c_hull_tree::of_volume(runs, last_level);
        const c_hull_tree_node& root = tree.nodes[0];
        EXPECT_NEAR(root.volume, 16.5 / 64, 1e-6);
        EXPECT_TRUE(near(root.centroid, {25 * 0.5f / 16.5f, 0, -0.125f * 16 / 16.5f}, 1e-5)) << last_level;
        EXPECT_EQ(root.next, tree.nodes.size());
        float leaf_volume = 0;
        for (uint32_t i = 0; i < tree.nodes.size(); ++i)
            leaf_volume += tree.nodes[i].is_leaf(i) ? tree.nodes[i].volume : 0;
        EXPECT_NEAR(leaf_volume, 16.5 / 64, 1e-6) << last_level;
    }

    const std::vector<c_voxel_face> faces = {{{0, 0, 0}, 0}, {{0, 0, 1}, 0}, {{0, 0, 1}, 2}, {{300, 0, 0}, 0}};
    const c_hull_tree tree = c_hull_tree::of_faces(faces, 7, 9);
    ASSERT_EQ(tree.nodes.size(), 2u) << "nothing above the first level";
    const std::span<const c_hull_tree_face> near_faces = tree.faces_of(tree.nodes[0]);
    ASSERT_EQ(near_faces.size(), 2u);
    EXPECT_EQ(near_faces[0].area, 0.125f);
    EXPECT_TRUE(near(near_faces[0].center, {0.25f, 0, 0.125f}));
    EXPECT_EQ(tree.nodes[0].next, 1u);
}
