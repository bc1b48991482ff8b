#include "foundation/io/byte_stream.h"

#include "foundation/math/geometry.h"

mm_byte_stream::mm_byte_stream(mm_buffer& source, bool writing)
    : buffer(&source), cursor(source.data), bytes_left(source.size), writing(writing)
{
}

bool mm_byte_stream::make_room(uint32_t size)
{
    if (!grows || !writing)
        return false;
    constexpr uint32_t max_spare = 1 << 20; // touching new memory costs more than copying
    constexpr uint32_t room_for_next_fields = 1 << 10;
    const uint32_t used = bytes_used();
    const uint64_t wanted = std::max<uint64_t>(uint64_t(buffer->size) + std::min(buffer->size, max_spare),
                                               uint64_t(used) + size + room_for_next_fields);
    if (wanted > UINT32_MAX)
        return false;
    buffer->resize(static_cast<uint32_t>(wanted));
    cursor = buffer->data + used;
    bytes_left = buffer->size - used;
    return true;
}

void mm_byte_stream::serialize_bool(bool& value)
{
    uint8_t byte = value ? 1 : 0;
    serialize_value(byte);
    value = byte == 1;
}

// Returns the length cut to max_string_length bytes at a UTF-8 character boundary.
static uint16_t get_written_length(const mm_string& text)
{
    uint32_t length = std::min(text.length(), mm_byte_stream::max_string_length);
    const auto is_inside_character = [&] { return (text[length] & 0xC0) == 0x80; }; // may read the terminating zero
    for (int i = 0; i < 3 && length > 0 && is_inside_character(); ++i)
        --length;
    return static_cast<uint16_t>(length);
}

void mm_byte_stream::serialize_string(mm_string& value)
{
    if (writing)
    {
        uint16_t length = get_written_length(value);
        if (sizeof(length) + length > bytes_left && !make_room(sizeof(length) + length))
        {
            length = 0; // otherwise the reader would take the following fields for the string
            failed = true;
        }
        serialize_value(length);
        copy(value.data(), length);
        return;
    }
    value = mm_string();
    uint16_t length = 0;
    serialize_value(length);
    if (length > max_string_length)
    {
        failed = true;
        return;
    }
    failed |= length > bytes_left;
    value.resize(std::min<uint32_t>(length, bytes_left));
    copy(value.data(), value.length());
    if (has_players_text)
        value.remove_malformed_utf8();
}

void mm_byte_stream::serialize_buffer(mm_buffer& value)
{
    uint32_t size = writing ? value.size : 0;
    if (writing && sizeof(size) + uint64_t(size) > bytes_left && !make_room(sizeof(size) + size))
    {
        size = 0;
        failed = true;
    }
    serialize_value(size);
    if (!writing)
    {
        if (size > bytes_left)
        {
            size = 0;
            failed = true;
        }
        value.assign(cursor, size);
        cursor += size;
        bytes_left -= size;
        return;
    }
    copy(value.data, size);
}

void mm_byte_stream::serialize_aabb3f(mm_aabb& value)
{
    if (writing)
    {
        mm_vec3 corner = vec3_init_from_vec3d(value.min);
        if (!copy(&corner, sizeof(corner)))
            return;
        corner = vec3_init_from_vec3d(value.max);
        copy(&corner, sizeof(corner));
        return;
    }
    for (mm_vec3d* const corner : {&value.min, &value.max})
    {
        mm_vec3 narrow;
        serialize_value(narrow);
        *corner = vec3d_init_from_vec3(narrow);
    }
}
