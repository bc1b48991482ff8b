// The binary serializer of every network record and binary state: one call per value writes it or reads it back.
//
// Values follow each other without names, tags or padding, numbers little-endian. A value is copied whole or not at
// all, and a smaller one behind it may still fit.
//
//     void c_event_reward::serialize(mm_byte_stream& stream) { stream.serialize(name, amount, position, is_final); }
#pragma once

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"
#include "foundation/string.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

struct mm_aabb;

// Types that are serialized by copying their bytes: numbers, vectors, matrices and colors. Records may contain padding,
// so they have their own serialize function.
template <class value_type, class... plain_types>
inline constexpr bool mm_is_any_of = (std::is_same_v<value_type, plain_types> || ...);
template <class value_type>
inline constexpr bool mm_is_plain_value =
    (std::is_arithmetic_v<value_type> && !std::is_same_v<value_type, bool>) ||
    mm_is_any_of<value_type, mm_vec2, mm_vec2i, mm_vec3, mm_vec3i, mm_vec3d, mm_vec4, mm_vec4d, mm_color8, mm_quat,
                 mm_mat3, mm_mat3i, mm_mat4, mm_mat4d, mm_bitset32, mm_bitset128>;

class mm_byte_stream
{
public:
    static constexpr uint32_t max_string_length = 8192; // bytes
    static constexpr uint32_t max_list_count = 32768;   // elements of a queue or an array

    // Reads or writes the buffer's existing bytes. The buffer must outlive the stream.
    mm_byte_stream(mm_buffer& source, bool writing);

    // Serializes the fields in wire order. A record type must provide serialize(stream). Enumerations have the size of
    // their underlying type, and read as 0 if their bytes are missing.
    template <class... value_types> void serialize(value_types&... values) { (serialize_any(values), ...); }

    // Leaves the value unchanged if its bytes are missing.
    template <class value_type> void serialize_value(value_type& value)
    {
        static_assert(mm_is_plain_value<value_type>);
        copy(&value, sizeof(value_type));
    }

    // Sets the value to 0 if its bytes are missing.
    template <class value_type> void serialize_value_or_zero(value_type& value)
    {
        static_assert(mm_is_plain_value<value_type> || std::is_enum_v<value_type>);
        if (!copy(&value, sizeof(value_type)) && !writing)
            value = value_type{};
    }

    void serialize_bool(bool& value);        // one byte, true only for 1
    void serialize_string(mm_string& value); // u16 length, bytes
    void serialize_buffer(mm_buffer& value); // u32 size, bytes
    void serialize_aabb3f(mm_aabb& value);   // six f32: min, then max

    // u16 count, then the elements. Reading replaces the queue, and stops at the end of the data whatever the count
    // says.
    template <class value_type> void serialize_queue(mm_ring_queue<value_type>& queue);

    // u32 count, then the elements. Reading replaces the array.
    template <class value_type> void serialize_array(mm_array<value_type>& array);

    uint32_t bytes_used() const { return static_cast<uint32_t>(cursor - buffer->data); }

    // Returns whether any value so far didn't fit or was missing. Check it once, after the whole record.
    bool has_failed() const { return failed; }

    mm_buffer* buffer;
    uint8_t* cursor; // the next byte to write or read
    uint32_t bytes_left;
    bool writing;
    bool failed = false;
    uint32_t records_left = UINT32_MAX; // the most records that lists read from this stream may still create
    bool grows = false;                 // if set, the buffer doubles when a written value doesn't fit
    bool has_players_text = false;      // if set, strings are read without what isn't UTF-8

private:
    bool copy(void* value, uint32_t size)
    {
        if (size > bytes_left && !make_room(size))
            return !(failed = true);
        if (size == 0) // then the cursor may be null
            return true;
        if (writing)
            std::memcpy(cursor, value, size);
        else
            std::memcpy(value, cursor, size);
        cursor += size;
        bytes_left -= size;
        return true;
    }

    bool make_room(uint32_t size);

    template <class value_type> void serialize_any(value_type& value);
    template <class value_type> void serialize_any(mm_ring_queue<value_type>& queue) { serialize_queue(queue); }
    template <class value_type> void serialize_any(mm_array<value_type>& array) { serialize_array(array); }
};

template <class value_type> void mm_byte_stream::serialize_any(value_type& value)
{
    if constexpr (std::is_same_v<value_type, bool>)
        serialize_bool(value);
    else if constexpr (std::is_enum_v<value_type>)
        serialize_value_or_zero(value);
    else if constexpr (mm_is_plain_value<value_type>)
        serialize_value(value);
    else if constexpr (std::is_same_v<value_type, mm_string>)
        serialize_string(value);
    else if constexpr (std::is_same_v<value_type, mm_buffer>)
        serialize_buffer(value);
    else if constexpr (std::is_same_v<value_type, mm_aabb>)
        serialize_aabb3f(value);
    else
        value.serialize(*this);
}

template <class value_type> void mm_byte_stream::serialize_queue(mm_ring_queue<value_type>& queue)
{
    uint16_t count = writing ? static_cast<uint16_t>(std::min(queue.size(), max_list_count)) : 0;
    serialize_value(count);
    if (writing)
    {
        for (uint32_t i = 0; i < count; ++i)
            serialize_any(queue[i]);
        return;
    }
    queue.clear();
    if (count > max_list_count)
        failed = true;
    for (uint32_t i = 0; i < count && count <= max_list_count; ++i)
    {
        const uint8_t* const start = cursor;
        serialize_any(queue.emplace_back());
        if (cursor == start)
        {
            queue.pop_back();
            break;
        }
    }
}

template <class value_type> void mm_byte_stream::serialize_array(mm_array<value_type>& array)
{
    uint32_t count = writing ? std::min(array.size(), max_list_count) : 0;
    serialize_value(count);
    if (!writing)
    {
        array.resize(0);
        if (count > max_list_count)
            failed = true, count = 0;
        array.resize(std::min(count, bytes_left)); // every element takes a byte at least
    }
    for (uint32_t i = 0; i < std::min(count, array.size()); ++i)
        serialize_any(array[i]);
}
