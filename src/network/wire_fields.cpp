#include "network/wire_fields.h"

#include "foundation/io/state_file.h"
#include "foundation/math/rigid_transform.h"

// Fails the stream if the next values aren't finite, without consuming them.
template <class... value_type> static void check_ahead(mm_byte_stream& stream, value_type... values)
{
    if (stream.writing)
        return;
    mm_byte_stream ahead = stream;
    (serialize_network_field(ahead, values), ...);
    stream.failed = ahead.failed;
}

void c_wire_transform::serialize(mm_byte_stream& stream)
{
    check_ahead(stream, mm_vec3d(), mm_quat());
    serialize_transform(stream, *this);
}

void c_wire_matrix::serialize(mm_byte_stream& stream)
{
    mm_mat4d& transform = *this;
    check_ahead(stream, transform);
    stream.serialize(transform);
    if (!stream.writing)
        transform = make_rigid_transform(transform);
}
