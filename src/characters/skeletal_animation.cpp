#include "characters/skeletal_animation.h"

#include <strings.h>

#include "foundation/io/file_system.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "render/base/resources/geometry_data.h"

namespace
{

bool is_plausible_offset(const mm_vec3& offset)
{
    constexpr float max_offset = 1000;                            // meters
    return vec3_length_squared(offset) < max_offset * max_offset; // false for NaN
}

// Bone matrices end up in Bullet, so they must be finite rotations.
mm_mat4d to_rigid_transform(const c_anim_transform& transform)
{
    return make_rigid_transform(mat4d_init_from_mat4(transform.to_mat4()));
}

bool is_valid_clip(const c_anim_clip& clip, size_t bone_count)
{
    for (const c_anim_bone_track& track : clip.tracks)
    {
        if (track.bone >= bone_count)
            return false;
        for (const c_anim_key<mm_vec3>& key : track.positions)
        {
            if (!is_plausible_offset(key.value))
                return false;
        }
        for (const c_anim_key<mm_quat>& key : track.rotations)
        {
            const mm_quat& q = key.value;
            if (!(std::abs(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w - 1) < 0.01f))
                return false;
        }
    }
    return true;
}

uint32_t count_part_vertices(const c_anim_mesh_part& part)
{
    return part.vertices.size / sizeof(mm_vf_skinned);
}

bool is_valid_part(const c_anim_mesh_part& part)
{
    const auto* const indices = reinterpret_cast<const uint16_t*>(part.indices.data);
    return std::all_of(indices, indices + part.indices.size / sizeof(uint16_t),
                       [&](uint16_t index) { return index < count_part_vertices(part); });
}

mm_aabb compute_part_bounds(const mm_array<c_anim_mesh_part>& parts)
{
    std::optional<mm_aabb> bounds;
    for (const c_anim_mesh_part& part : parts)
    {
        const auto* const vertices = reinterpret_cast<const mm_vf_skinned*>(part.vertices.data);
        for (uint32_t i = 0; i < count_part_vertices(part); ++i)
        {
            const mm_vec3d point = vec3d_init_from_vec3(vertices[i].position);
            bounds =
                bounds ? mm_aabb{vec3d_min(point, bounds->min), vec3d_max(point, bounds->max)} : mm_aabb{point, point};
        }
    }
    return bounds.value_or(mm_aabb{});
}

c_skinned_mesh upload_part(c_resource_manager_deferred& resources, c_anim_mesh_part& part)
{
    mm_geometry_data<mm_vf_skinned> data(0, 0);
    data.vertex_count = count_part_vertices(part);
    data.index_count = part.indices.size / sizeof(uint16_t);
    data.vertices = std::move(part.vertices);
    data.indices = std::move(part.indices);

    c_skinned_mesh mesh = {.name = part.name, .tag = part.tag};
    resources.create_geometry(mesh.geometry.bind(resources));
    resources.update_object_geometry(mesh.geometry.get(), data);
    return mesh;
}

} // namespace

bool c_skeletal_animation::load(c_resource_manager_deferred* resources, mm_file_system& files, const mm_string& path)
{
    mm_buffer file;
    const bool is_missing = files.read_file(mm_file_root::rom, path, file);
    if (is_missing)
        release();
    return !is_missing && load_from_memory(resources, file);
}

bool c_skeletal_animation::load_from_memory(c_resource_manager_deferred* resources, mm_buffer& file)
{
    release();
    c_anim_mesh_data data;
    if (!data.read(file) || !read_bones(data) || !std::all_of(data.parts.begin(), data.parts.end(), is_valid_part) ||
        !std::all_of(data.clips.begin(), data.clips.end(),
                     [&](const c_anim_clip& clip) { return is_valid_clip(clip, bones.size()); }))
    {
        release();
        return false;
    }

    clips = std::move(data.clips);
    bounds = compute_part_bounds(data.parts);
    if (resources)
    {
        for (c_anim_mesh_part& part : data.parts)
            meshes.push_back(upload_part(*resources, part));
    }
    is_loaded = true;
    return true;
}

bool c_skeletal_animation::read_bones(const c_anim_mesh_data& data)
{
    if (data.bones.size() > max_skeleton_bones)
        return false;
    for (const c_anim_bone& stored : data.bones)
    {
        const bool is_root = stored.parent == UINT32_MAX;
        if ((!is_root && stored.parent >= bones.size()) || !is_plausible_offset(stored.rest.translation))
            return false;
        c_skeleton_bone bone = {.name = stored.name, .parent = static_cast<int32_t>(stored.parent)};
        bone.rest = mat4_init_from_mat4d(to_rigid_transform(stored.rest));
        bone.bind = is_root ? bone.rest : bones[stored.parent].bind * bone.rest;
        bone.inverse_bind = mat4_inverse(bone.bind);
        bones.push_back(std::move(bone));
    }
    for (const c_anim_physical_bone& capsule : data.physical_bones)
    {
        if (capsule.bone >= bones.size() || !is_plausible_offset(capsule.capsule_frame.translation))
            return false;
        c_skeleton_bone& bone = bones[capsule.bone];
        bone.is_physical = true;
        bone.radius = clamped(capsule.radius, 0.01f, 100.0f);
        bone.length = clamped(capsule.length, 0.0f, 100.0f);
        bone.swing_limit = clamped(capsule.swing_limit, 0.0f, pi);
        bone.twist_limit = clamped(capsule.twist_limit, 0.0f, pi);
        bone.capsule_frame = to_rigid_transform(capsule.capsule_frame);
    }
    return true;
}

void c_skeletal_animation::release()
{
    is_loaded = false;
    bones.clear();
    clips.resize(0);
    meshes.clear();
    bounds = {};
}

int32_t c_skeletal_animation::find_bone_index(std::string_view name) const
{
    for (size_t i = 0; i < bones.size(); ++i)
    {
        if (bones[i].name.view() == name)
            return static_cast<int32_t>(i);
    }
    return -1;
}

int32_t c_skeletal_animation::find_clip(std::string_view name) const
{
    for (uint32_t i = 0; i < clips.size(); ++i)
    {
        if (clips[i].name.length() == name.size() && strncasecmp(clips[i].name.c_str(), name.data(), name.size()) == 0)
            return static_cast<int32_t>(i);
    }
    return -1;
}

void c_skeletal_animation::sample_clip(int32_t clip, uint16_t phase, c_bone_matrices& local) const
{
    for (size_t i = 0; i < bones.size(); ++i)
        local[i] = bones[i].rest;
    if (static_cast<uint32_t>(clip) >= clips.size())
        return;
    for (const c_anim_bone_track& track : clips[static_cast<uint32_t>(clip)].tracks)
        sample_bone_track(track, phase, local[track.bone]);
}

void c_skeletal_animation::evaluate_pose(int32_t clip_a, int32_t clip_b, uint16_t phase_a, uint16_t phase_b,
                                         float blend, c_bone_matrices& local) const
{
    sample_clip(clip_b, phase_b, local);
    if (blend >= 1)
        return;
    c_bone_matrices from;
    sample_clip(clip_a, phase_a, from);
    for (size_t i = 0; i < bones.size(); ++i)
        local[i] = mat4_slerp(from[i], local[i], blend);
}

uint32_t c_skeletal_animation::compute_bone_matrices(const c_bone_matrices& local, c_bone_matrices* palette,
                                                     c_bone_matrices& model) const
{
    for (size_t i = 0; i < bones.size(); ++i)
    {
        model[i] = bones[i].parent < 0 ? local[i] : model[static_cast<size_t>(bones[i].parent)] * local[i];
        if (palette)
            (*palette)[i] = model[i] * bones[i].inverse_bind;
    }
    return static_cast<uint32_t>(bones.size());
}
