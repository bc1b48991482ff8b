#include "network/network_record.h"

#include "foundation/rigid_transform.h"
#include "foundation/state_file.h"

void c_wire_transform::serialize(mm_byte_stream& stream)
{
    serialize_transform(stream, *this);
}

void c_wire_matrix::serialize(mm_byte_stream& stream)
{
    mm_mat4d& transform = *this;
    stream.serialize(transform);
    if (!stream.writing)
        transform = make_rigid_transform(transform);
}
