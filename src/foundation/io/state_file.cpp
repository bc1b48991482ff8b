#include "foundation/io/state_file.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/io/md5.h"
#include "foundation/math/rigid_transform.h"

#include <cmath>
#include <vector>
#include <zlib.h>

static constexpr uint32_t digest_size = 16;
static constexpr uint32_t header_size = digest_size + sizeof(uint32_t);

// ---- Compression ----

namespace
{
// zlib's compressor with its 256 KB of tables. Setting them up takes longer than compressing a small buffer, so each
// thread keeps one.
class deflater
{
public:
    deflater() : is_ready(deflateInit(&stream, Z_DEFAULT_COMPRESSION) == Z_OK) {}
    deflater(const deflater&) = delete;
    deflater& operator=(const deflater&) = delete;
    ~deflater() { deflateEnd(&stream); }

    // Returns the size of the output, or 0 on failure.
    uint32_t run(const uint8_t* data, uint32_t length, uint8_t* out, uint32_t capacity)
    {
        if (!is_ready || deflateReset(&stream) != Z_OK)
            return 0;
        stream.next_in = const_cast<uint8_t*>(data); // zlib doesn't write to it
        stream.avail_in = length;
        stream.next_out = out;
        stream.avail_out = capacity;
        return deflate(&stream, Z_FINISH) == Z_STREAM_END ? capacity - stream.avail_out : 0;
    }

private:
    z_stream stream = {};
    bool is_ready;
};
} // namespace

// Returns `offset` bytes for the caller to fill, the data's length and its zlib stream. Returns an empty buffer on
// failure.
static mm_buffer deflate_buffer(const uint8_t* data, uint32_t length, uint32_t offset)
{
    thread_local deflater compressor;
    const uint32_t start = offset + sizeof(length);
    const auto capacity = static_cast<uint32_t>(compressBound(length));
    mm_buffer packed;
    packed.resize(start + capacity);
    std::memcpy(packed.data + offset, &length, sizeof(length));
    const uint32_t size = compressor.run(data, length, packed.data + start, capacity);
    if (size == 0)
        return {};
    packed.resize(start + size);
    return packed;
}

// Reverses deflate_buffer. The stated length is untrusted, so it is checked against zlib's maximum ratio of 1,032.
static bool inflate_buffer(const uint8_t* packed, uint32_t packed_length, uint32_t max_size, mm_buffer& out)
{
    constexpr uint64_t max_growth = 1032;
    uint32_t length = 0;
    mm_buffer data;
    if (packed_length > sizeof(length))
    {
        std::memcpy(&length, packed, sizeof(length));
        packed += sizeof(length);
        packed_length -= sizeof(length);
        if (length <= max_size && length <= packed_length * max_growth)
        {
            data.resize(length);
            uLongf inflated = length;
            uint8_t nothing = 0;
            if (uncompress(length ? data.data : &nothing, &inflated, packed, packed_length) == Z_OK &&
                inflated == length)
            {
                out = std::move(data);
                return true;
            }
        }
    }
    out.free();
    return false;
}

void compress_buffer(const mm_buffer& source, mm_buffer& out)
{
    out = deflate_buffer(source.data, source.size, 0);
}

bool decompress_buffer(const mm_buffer& source, mm_buffer& out, uint32_t max_size)
{
    return inflate_buffer(source.data, source.size, max_size, out);
}

// ---- State files ----

bool pack_verified_buffer(const uint8_t* data, uint32_t length, mm_buffer& out)
{
    out = deflate_buffer(data, length, digest_size);
    if (out.empty())
        return false;
    md5_digest(out.data + header_size, out.size - header_size, out.data);
    return true;
}

bool unpack_verified_buffer(const uint8_t* file, uint32_t length, mm_buffer& out)
{
    if (length < header_size)
        return false;
    uint8_t digest[digest_size];
    md5_digest(file + header_size, length - header_size, digest);
    if (std::memcmp(digest, file, digest_size) != 0)
        return false;
    static constexpr uint8_t no_size[sizeof(uint32_t)] = {};
    if (length == header_size && std::memcmp(file + digest_size, no_size, sizeof(no_size)) == 0)
    {
        out.free();
        return true;
    }
    return inflate_buffer(file + digest_size, length - digest_size, max_unpacked_size, out);
}

bool mm_file_system::write_user_text_file_bin(const mm_string& path, const mm_string& text)
{
    mm_buffer file;
    if (!pack_verified_buffer(reinterpret_cast<const uint8_t*>(text.data()), text.length(), file) ||
        !write_user_file(path + ".bin", file))
        return false;
    delete_user_path(path, false);
    return true;
}

bool mm_file_system::read_user_text_file_bin(const mm_string& path, mm_string& out)
{
    mm_buffer file;
    if (!read_user_file(path + ".bin", file))
        return read_user_text_file(path, out);
    mm_buffer text;
    if (file.size <= header_size || !unpack_verified_buffer(file.data, file.size, text))
        return false;
    out.assign(std::string_view(reinterpret_cast<const char*>(text.data), text.size));
    return true;
}

// ---- Deltas ----

bool encode_buffer_delta(const mm_buffer& old_bytes, const mm_buffer& new_bytes, mm_buffer& out)
{
    constexpr size_t max_size = 1 << 20;
    const uint32_t shared = std::min(old_bytes.size, new_bytes.size);
    const auto is_changed = [&](uint32_t i) { return i < shared && old_bytes.data[i] != new_bytes.data[i]; };
    // Most of a state is unchanged, and memcmp is several times faster than comparing its bytes one by one.
    const auto skip_unchanged_blocks = [&](uint32_t i)
    {
        constexpr uint32_t block_size = 64;
        while (i + block_size <= shared && std::memcmp(old_bytes.data + i, new_bytes.data + i, block_size) == 0)
            i += block_size;
        return i;
    };
    std::vector<uint8_t> delta;
    uint32_t start = 0;
    for (uint32_t end; start < old_bytes.size; start = end)
    {
        const uint8_t kind = is_changed(start);
        end = kind ? start : skip_unchanged_blocks(start);
        while (end < old_bytes.size && is_changed(end) == kind)
            ++end;
        const uint32_t length = end - start;
        const uint8_t* const new_run = new_bytes.data + start;
        if (delta.size() + sizeof(kind) + sizeof(length) + (kind ? length : 0) > max_size)
            break;
        const uint8_t* const length_bytes = reinterpret_cast<const uint8_t*>(&length);
        delta.push_back(kind);
        delta.insert(delta.end(), length_bytes, length_bytes + sizeof(length));
        if (kind)
            delta.insert(delta.end(), new_run, new_run + length);
    }
    out.assign(delta.data(), static_cast<uint32_t>(delta.size()));
    return start == old_bytes.size;
}

void apply_buffer_delta(const mm_buffer& base, const uint8_t* delta, uint32_t delta_length, mm_buffer& out)
{
    constexpr uint32_t run_header_size = 5;
    if (&out != &base)
        out = base;
    uint32_t position = 0;
    while (delta_length >= run_header_size)
    {
        const uint8_t kind = delta[0];
        uint32_t length;
        std::memcpy(&length, delta + 1, sizeof(length));
        delta += run_header_size;
        delta_length -= run_header_size;
        if (length > out.size - position || (kind == 1 && length > delta_length))
            break;
        if (kind == 1)
        {
            std::memcpy(out.data + position, delta, length);
            delta += length;
            delta_length -= length;
        }
        position += length;
    }
}

// ---- Transforms ----

void serialize_transform(mm_byte_stream& stream, mm_mat4d& transform)
{
    mm_vec3d position;
    mm_quat rotation;
    if (stream.writing)
    {
        position = mat4d_get_translation(transform);
        rotation = quat_from_mat4d(transform);
    }
    stream.serialize(position, rotation);
    if (!stream.writing)
        transform = make_rigid_transform(position, rotation);
}

void serialize_archive_transform(mm_archive& archive, const char* name, mm_mat4d& transform)
{
    if (!archive.begin_object(name))
        return;
    if (mm_byte_stream* const stream = archive.get_stream())
        serialize_transform(*stream, transform);
    else
    {
        mm_vec3d position;
        mm_quat rotation;
        if (archive.is_writing())
        {
            position = mat4d_get_translation(transform);
            rotation = quat_from_mat4d(transform);
        }
        archive.serialize("pos", position);
        if (!(archive.is_writing() && rotation == mm_quat()))
            archive.get_xml_document()->serialize_rotation(archive.node(), rotation, {});
        if (!archive.is_writing())
            transform = make_rigid_transform(position, rotation);
    }
    archive.end_object(false);
}
