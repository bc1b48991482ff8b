#include "characters/skeletal_animation.h"

#include "characters/character_animation.h"
#include "characters/character_parts.h"
#include "characters/ragdoll.h"
#include "foundation/io/file_system.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "serialisation/characters/character_visual_data.h"
#include "support/near.h"

namespace
{

struct skeleton_file : testing::Test
{
    skeleton_file()
    {
        EXPECT_FALSE(files.read_file(mm_file_root::rom, "meshes/survivor_male.anim", bytes));
        EXPECT_TRUE(skeleton.load_from_memory(nullptr, bytes));
    }

    mm_vec3 get_bone_position(const char* bone, const char* clip_a, const char* clip_b, float blend) const
    {
        c_bone_matrices local, model;
        skeleton.evaluate_pose(skeleton.find_clip(clip_a), skeleton.find_clip(clip_b), 0, 0, blend, local);
        skeleton.compute_bone_matrices(local, nullptr, model);
        return model[static_cast<size_t>(skeleton.find_bone_index(bone))].columns[3].xyz;
    }

    mm_file_system files;
    mm_buffer bytes;
    c_skeletal_animation skeleton;
};

} // namespace

TEST(bone_track, interpolates_between_keys_and_holds_the_ends)
{
    c_anim_bone_track track;
    mm_mat4 sample;
    sample_bone_track(track, 5, sample);
    EXPECT_EQ(sample, mm_mat4());

    track.positions.resize(2);
    track.positions[0] = {100, {1, 0, 0}};
    track.positions[1] = {300, {5, 0, 0}};
    track.rotations.resize(2);
    track.rotations[0] = {100, {}};
    track.rotations[1] = {300, {0, std::sin(0.5f), 0, std::cos(0.5f)}};
    for (const auto& [frame, share] : {std::pair<uint16_t, float>{0, 0}, {100, 0}, {150, 0.25f}, {300, 1}, {65535, 1}})
    {
        sample_bone_track(track, frame, sample);
        EXPECT_FLOAT_EQ(sample.columns[3].xyz.x, 1 + 4 * share) << frame;
        EXPECT_NEAR(sample.columns[2].xyz.x, std::sin(share), 1e-5) << frame;
    }
}

TEST_F(skeleton_file, narrows_its_indices_to_16_bits)
{
    c_anim_mesh_data data;
    ASSERT_TRUE(data.read(bytes));
    const c_anim_mesh_part& part = data.parts[0];
    const uint32_t boxes = part.vertices.size / sizeof(mm_vf_skinned) / 8;
    ASSERT_EQ(part.indices.size, boxes * 36 * sizeof(uint16_t));
    EXPECT_EQ(reinterpret_cast<const uint16_t*>(part.indices.data)[1], 2);
}

TEST_F(skeleton_file, blends_clips_and_falls_back_to_the_rest_pose)
{
    const mm_vec3 shoulder = {0.23f, 0.47f, 0};
    EXPECT_LT(vec3_distance(get_bone_position("right_hand", "none", "none", 0.5f), {0.23f, 0, 0}), 1e-5);
    for (const float blend : {0.0f, 0.5f, 1.0f})
    {
        const mm_vec3 arm = get_bone_position("right_hand", "none", "EMOTE_Point", blend) - shoulder;
        EXPECT_NEAR(std::atan2(arm.z, -arm.y), 1.57f * blend, 1e-3);
    }

    c_bone_matrices local, palette, model;
    skeleton.evaluate_pose(-1, 1000, 0, 0, 1, local);
    ASSERT_EQ(skeleton.compute_bone_matrices(local, &palette, model), skeleton.bones.size());
    EXPECT_LT(vec3_length(palette[5].columns[3].xyz), 1e-5) << "the rest pose moves no vertex";
}

TEST_F(skeleton_file, is_empty_after_a_truncated_or_invalid_file)
{
    EXPECT_EQ(skeleton.find_bone_index("head"), 3);
    for (uint32_t size = 0; size < bytes.size; size += 397)
    {
        mm_buffer truncated(bytes.data, size);
        EXPECT_FALSE(skeleton.load_from_memory(nullptr, truncated)) << size;
        EXPECT_TRUE(skeleton.bones.empty() && !skeleton.is_loaded);
    }
    mm_buffer bad_capsule(bytes.data, bytes.size);
    bad_capsule.data[bytes.size - 140] = 200; // the bone index of the last capsule
    EXPECT_FALSE(skeleton.load_from_memory(nullptr, bad_capsule));
    ASSERT_TRUE(skeleton.load_from_memory(nullptr, bytes));
    EXPECT_EQ(skeleton.find_bone_index("head"), 3);
}

TEST_F(skeleton_file, exists_for_every_part_of_a_generated_appearance)
{
    for (uint32_t seed = 0; seed < 48; ++seed)
    {
        c_character_visual_data appearance;
        appearance.is_male = seed % 2;
        uint32_t state = seed;
        appearance.generate_outfit(e_character_type(seed / 2 % 12), state);
        if (seed >= 24)
            seed % 4 < 2 ? appearance.apply_christmas_costume(seed) : appearance.apply_halloween_costume(seed / 4);
        for (uint32_t i = 1; i < static_cast<uint32_t>(e_character_part::count); ++i)
        {
            const int32_t number = get_character_part_number(appearance, e_character_part(i));
            const mm_string path = get_character_part_path(appearance.is_male, e_character_part(i), number);
            EXPECT_TRUE(number == 0 || skeleton.load(nullptr, files, path)) << path.c_str();
        }
    }
}

TEST_F(skeleton_file, ragdoll_collapses_onto_the_floor_in_one_piece)
{
    mm_physics_scene physics;
    physics.init(nullptr, nullptr);
    physics.create_box({0, 9, 0}, {20, 1, 20}, 0, 0, 0, false, false);
    c_bone_matrices local, model;
    skeleton.evaluate_pose(-1, skeleton.find_clip("walk"), 0, 0, 1, local);
    skeleton.compute_bone_matrices(local, nullptr, model);
    mm_mat4d transform;
    transform.columns[3].xyz = {0, 11, 0};

    c_physics_user_record owner;
    c_ragdoll ragdoll;
    EXPECT_FALSE(ragdoll.build(physics, {}, model, transform, owner));
    ASSERT_TRUE(ragdoll.build(physics, skeleton, model, transform, owner));
    c_bone_matrices pose;
    ragdoll.get_pose(skeleton, transform, pose);
    const auto knee = static_cast<size_t>(skeleton.find_bone_index("left_knee"));
    EXPECT_LT(vec3_distance(pose[knee].columns[1].xyz, local[knee].columns[1].xyz), 1e-3);

    ragdoll.set_velocity(physics, {1, 0, 0});
    for (int tick = 0; tick < 240; ++tick)
    {
        physics.apply_commands();
        physics.step(1.0f / 60, 1.0f / 60);
        physics.sync_from_world();
    }
    for (const c_ragdoll::link& link : ragdoll.links)
    {
        EXPECT_NEAR(link.body->transform.columns[3].xyz.y, 10.3, 0.35) << link.bone;
        EXPECT_LT(vec3d_distance(link.body->transform.columns[3].xyz, ragdoll.get_position()), 0.9) << link.bone;
    }
    for (const char* bone : {"head", "right_hand", "left_knee"}) // others see the clip at the place of the first link
        EXPECT_NEAR(ragdoll.get_position().y + get_bone_position(bone, "lie", "lie", 1).y, 10.3, 0.35) << bone;
    // An enlarged mesh is turned as the body is.
    mm_mat4d enlarged = transform;
    mat4d_set_scale_uniform(enlarged, 2);
    c_bone_matrices enlarged_pose;
    ragdoll.get_pose(skeleton, transform, pose);
    ragdoll.get_pose(skeleton, enlarged, enlarged_pose);
    EXPECT_LT(pose[0].columns[1].xyz.y, 0.7f) << "it has fallen over";
    EXPECT_LT(vec3_distance(pose[0].columns[1].xyz, enlarged_pose[0].columns[1].xyz), 1e-3);

    ragdoll.destroy(physics);
    physics.apply_commands();
    EXPECT_TRUE(physics.capsules.empty() && physics.cone_twist_constraints.empty());
}
