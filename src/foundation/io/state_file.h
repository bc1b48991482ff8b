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

inline constexpr uint32_t max_unpacked_size = 128u << 20; // bytes that unpacking ever allocates

// False, with out untouched, unless the digest fits; false, with out empty, unless exactly the stated length inflates.
// Without a stream only a length of 0 is true.
[[nodiscard]] bool unpack_verified_buffer(const uint8_t* file, uint32_t length, mm_buffer& out);
[[nodiscard]] bool pack_verified_buffer(const uint8_t* data, uint32_t length, mm_buffer& out);

// A u32 with the length of the data, then the zlib stream.
void compress_buffer(const mm_buffer& source, mm_buffer& out);
// False, with out empty, unless exactly the stated length inflates and it is no more than max_size.
[[nodiscard]] bool decompress_buffer(const mm_buffer& source, mm_buffer& out, uint32_t max_size = max_unpacked_size);

// The runs that turn old into new, which has the same length: {u8 0, u32 length} for bytes that stay, {u8 1, u32
// length, bytes} for those that change. At most 1 MiB: what doesn't fit any more stays as it was, so the sender's next
// baseline is what apply_buffer_delta makes of this one, as it is the receiver's.
void encode_buffer_delta(const mm_buffer& old_bytes, const mm_buffer& new_bytes, mm_buffer& out);
// Out may be the base. A run that would pass the end of the base ends the work.
void apply_buffer_delta(const mm_buffer& base, const uint8_t* delta, uint32_t delta_length, mm_buffer& out);

// A world transform in 40 bytes: position as three f64, rotation as a quaternion of four f32.
// Reading yields one that the physics can bear: what isn't finite or doesn't turn becomes 0 or no rotation.
void serialize_transform(mm_byte_stream& stream, mm_mat4d& transform);
// The same in an archive, as an element of its own; without it the transform stays as it was.
void serialize_archive_transform(mm_archive& archive, const char* name, mm_mat4d& transform);

// Handed to the load routines of objects whose state arrives in binary archives.
struct mm_archive_load_context
{
    uint32_t version = 5;
};
