// The contents of an animated mesh file (".anim"), and the sampling of its bone tracks.
//
// The file is little-endian: 8 ignored bytes, then five lists (mesh parts, bones, poses, clips, physical bones), each a
// u32 count followed by its records in the field order below.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/io/byte_stream.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"

// The vertex layout of mesh parts. Each vertex follows up to two bones.
struct mm_vf_skinned
{
    mm_vec3 position;
    mm_color8 color;
    mm_vec2 uv;
    mm_vec3 normal;
    float bones[2];   // indices
    float weights[2]; // their sum is 1
};
static_assert(sizeof(mm_vf_skinned) == 52);

struct c_anim_transform
{
    void serialize(mm_byte_stream& stream) { stream.serialize(rotation, translation); }
    mm_mat4 to_mat4() const;

    mm_mat3 rotation;
    mm_vec3 translation;
};

struct c_anim_mesh_part
{
    void serialize(mm_byte_stream& stream) { stream.serialize(vertex_format, tag, name, vertices, indices); }

    uint32_t vertex_format = 0; // ignored: always mm_vf_skinned
    uint32_t tag = 0;           // the material, as in mm_mesh_piece
    mm_string name;
    mm_buffer vertices;
    mm_buffer indices; // u32 in the file, u16 after reading
};

struct c_anim_bone
{
    void serialize(mm_byte_stream& stream) { stream.serialize(name, rest, parent, children); }

    mm_string name;
    c_anim_transform rest; // relative to the parent
    uint32_t parent = UINT32_MAX;
    mm_array<uint32_t> children;
};

struct c_anim_pose
{
    void serialize(mm_byte_stream& stream) { stream.serialize(name, transforms); }

    mm_string name;
    mm_array<c_anim_transform> transforms;
};

// Frames run from 0 to 65535 over one play of a clip.
template <class value_type> struct c_anim_key
{
    void serialize(mm_byte_stream& stream) { stream.serialize(frame, value); }

    uint16_t frame = 0;
    value_type value;
};

struct c_anim_bone_track
{
    void serialize(mm_byte_stream& stream);

    uint32_t bone = 0;
    mm_array<c_anim_key<mm_vec3>> positions;
    mm_array<c_anim_key<mm_quat>> rotations;
};

struct c_anim_clip
{
    void serialize(mm_byte_stream& stream) { stream.serialize(name, tracks); }

    mm_string name;
    mm_array<c_anim_bone_track> tracks;
};

// The capsule that represents a bone in a ragdoll. 140 bytes in the file.
struct c_anim_physical_bone
{
    void serialize(mm_byte_stream& stream);

    uint32_t bone = 0;
    c_anim_transform capsule_frame; // relative to the bone; the capsule lies along y
    float radius = 0;
    float length = 0;
    float swing_limit = 0; // radians
    float twist_limit = 0;
};

struct c_anim_mesh_data
{
    // Reads a whole file. Returns false if it is truncated or a list has more than 32768 records; the lists then hold
    // whatever could be read.
    [[nodiscard]] bool read(mm_buffer& file);

    static void serialize_track(mm_byte_stream& stream, c_anim_bone_track& track);
    static void serialize_extra(mm_byte_stream& stream, c_anim_physical_bone& bone);

    mm_array<c_anim_mesh_part> parts;
    mm_array<c_anim_bone> bones;
    mm_array<c_anim_pose> poses;
    mm_array<c_anim_clip> clips;
    mm_array<c_anim_physical_bone> physical_bones;
};

// Interpolates between the keys around the frame, and holds the first and last key outside them. Without keys, the
// rotation is the identity and the translation is zero.
void sample_bone_track(const c_anim_bone_track& track, uint16_t frame, mm_mat4& out);
