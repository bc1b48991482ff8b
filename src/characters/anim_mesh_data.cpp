#include "characters/anim_mesh_data.h"

#include <algorithm>
#include <cstring>

mm_mat4 c_anim_transform::to_mat4() const
{
    mm_mat4 matrix;
    mat4_set_rotation(matrix, rotation);
    matrix.columns[3].xyz = translation;
    return matrix;
}

void c_anim_bone_track::serialize(mm_byte_stream& stream)
{
    c_anim_mesh_data::serialize_track(stream, *this);
}

void c_anim_physical_bone::serialize(mm_byte_stream& stream)
{
    c_anim_mesh_data::serialize_extra(stream, *this);
}

void c_anim_mesh_data::serialize_track(mm_byte_stream& stream, c_anim_bone_track& track)
{
    stream.serialize(track.bone, track.positions, track.rotations);
}

void c_anim_mesh_data::serialize_extra(mm_byte_stream& stream, c_anim_physical_bone& bone)
{
    stream.serialize(bone.bone, bone.capsule_frame, bone.radius, bone.length, bone.swing_limit, bone.twist_limit);
    uint32_t unused[18] = {};
    for (uint32_t& word : unused)
        stream.serialize(word);
}

static mm_buffer narrow_indices(const mm_buffer& wide)
{
    const uint32_t count = wide.size / sizeof(uint32_t);
    mm_buffer narrow;
    narrow.resize(count * sizeof(uint16_t));
    for (uint32_t i = 0; i < count; ++i)
        std::memcpy(narrow.data + i * sizeof(uint16_t), wide.data + i * sizeof(uint32_t), sizeof(uint16_t));
    return narrow;
}

bool c_anim_mesh_data::read(mm_buffer& file)
{
    mm_byte_stream stream(file, false);
    uint64_t header = 0;
    stream.serialize(header, parts, bones, poses, clips, physical_bones);
    for (c_anim_mesh_part& part : parts)
        part.indices = narrow_indices(part.indices);
    return !stream.has_failed();
}

template <class value_type, class blend_function>
static value_type sample_keys(const mm_array<c_anim_key<value_type>>& keys, uint16_t frame, blend_function blend)
{
    if (keys.empty())
        return {};
    const auto* const after =
        std::find_if(keys.begin(), keys.end(), [&](const auto& key) { return key.frame > frame; });
    if (after == keys.begin())
        return after->value;
    const auto* const before = after - 1;
    if (after == keys.end())
        return before->value;
    return blend(before->value, after->value,
                 static_cast<float>(frame - before->frame) / static_cast<float>(after->frame - before->frame));
}

void sample_bone_track(const c_anim_bone_track& track, uint16_t frame, mm_mat4& out)
{
    mm_mat4d rotation;
    quat_to_mat4d_rotation(sample_keys(track.rotations, frame, quat_slerp), rotation);
    out = mat4_init_from_mat4d(rotation);
    out.columns[3].xyz = sample_keys(track.positions, frame, vec3_lerp);
}
