// Compact forms of large state: verified state files, compressed buffers, differences of buffers and transforms.
//
// A state file (mm_file_system::write_user_text_file_bin) holds, little-endian:
//     0   16 bytes  MD5 digest of everything from offset 20 on
//     16  u32       length of the data
//     20  ...       the data as a zlib stream
#pragma once

#include "foundation/string.h"

#include <cstdint>

class mm_archive;
class mm_byte_stream;
struct mm_mat4d;

inline constexpr uint32_t max_unpacked_size = 128u << 20; // the most bytes that unpacking allocates

// Returns false, leaving `out` unchanged, if the digest doesn't match. Returns false, with `out` empty, unless the data
// inflates to exactly the stated length. A file without a zlib stream is valid only with length 0.
[[nodiscard]] bool unpack_verified_buffer(const uint8_t* file, uint32_t length, mm_buffer& out);
[[nodiscard]] bool pack_verified_buffer(const uint8_t* data, uint32_t length, mm_buffer& out);

// A u32 with the length of the data, then the zlib stream.
void compress_buffer(const mm_buffer& source, mm_buffer& out);
// Returns false, with `out` empty, unless the data inflates to exactly the stated length, at most max_size.
[[nodiscard]] bool decompress_buffer(const mm_buffer& source, mm_buffer& out, uint32_t max_size = max_unpacked_size);

// Encodes the runs that turn old_bytes into new_bytes, which have the same length: {u8 0, u32 length} for unchanged
// bytes, {u8 1, u32 length, bytes} for changed ones. The delta is cut at 1 MiB. Returns whether it is complete; if not,
// the sender must compute its next baseline with apply_buffer_delta, as the receiver does.
bool encode_buffer_delta(const mm_buffer& old_bytes, const mm_buffer& new_bytes, mm_buffer& out);
// Applies a delta; `out` may be `base`. Stops at a run that would pass the end of the base.
void apply_buffer_delta(const mm_buffer& base, const uint8_t* delta, uint32_t delta_length, mm_buffer& out);

// Serializes a world transform in 40 bytes: position as three f64, rotation as a quaternion of four f32. Reading
// replaces a non-finite position with the origin and an invalid rotation with the identity.
void serialize_transform(mm_byte_stream& stream, mm_mat4d& transform);
// Serializes a transform as a child element. Leaves it unchanged if the element is missing.
void serialize_archive_transform(mm_archive& archive, const char* name, mm_mat4d& transform);

// Handed to the load routines of objects whose state arrives in binary archives.
struct mm_archive_load_context
{
    uint32_t version = 5;
};
