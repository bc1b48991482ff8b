// A skinned mesh with its bones and clips, shared by all characters, creatures or animals that use the same file.
//
// An empty one is valid: it has no bones and no clips, and every operation works on it.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "characters/anim_mesh_data.h"
#include "foundation/math/geometry.h"
#include "render/base/resources/owned_resource.h"

class mm_file_system;

inline constexpr uint32_t max_skeleton_bones = 64;
using c_bone_matrices = std::array<mm_mat4, max_skeleton_bones>;

struct c_skeleton_bone
{
    mm_string name;
    int32_t parent = -1; // always less than the bone's own index
    mm_mat4 rest;        // relative to the parent
    mm_mat4 bind;        // the rest pose in model space
    mm_mat4 inverse_bind;

    // The bone's capsule in a ragdoll.
    bool is_physical = false;
    float radius = 0;
    float length = 0;
    float swing_limit = 0;
    float twist_limit = 0;
    mm_mat4d capsule_frame; // relative to the bone
};

struct c_skinned_mesh
{
    mm_string name;
    c_owned_geometry geometry; // of mm_vf_skinned
    uint32_t tag = 0;          // the material, as in mm_mesh_piece
};

class c_skeletal_animation
{
public:
    // Loads a file of the game data. Without `resources` no geometry is created. On failure the skeleton is empty.
    [[nodiscard]] bool load(c_resource_manager_deferred* resources, mm_file_system& files, const mm_string& path);
    [[nodiscard]] bool load_from_memory(c_resource_manager_deferred* resources, mm_buffer& file);
    void release();

    int32_t find_bone_index(std::string_view name) const; // -1 if missing
    int32_t find_clip(std::string_view name) const;       // ignores case; -1 if missing

    // Blends two clips into matrices relative to each bone's parent; `blend` is the weight of clip b. A clip index
    // outside the list, or a bone without a track, contributes the rest pose.
    void evaluate_pose(int32_t clip_a, int32_t clip_b, uint16_t phase_a, uint16_t phase_b, float blend,
                       c_bone_matrices& local) const;
    // Computes the model-space matrices of a pose and, unless null, the skinning palette. Returns the bone count.
    uint32_t compute_bone_matrices(const c_bone_matrices& local, c_bone_matrices* palette,
                                   c_bone_matrices& model) const;

    bool is_loaded = false;
    std::vector<c_skeleton_bone> bones;
    mm_array<c_anim_clip> clips;
    std::vector<c_skinned_mesh> meshes;
    mm_aabb bounds; // of the vertices in the rest pose

private:
    bool read_bones(const c_anim_mesh_data& data);
    void sample_clip(int32_t clip, uint16_t phase, c_bone_matrices& local) const;
};
