#include "network/network_record.h"

#include "foundation/state_file.h"

void c_wire_transform::serialize(mm_byte_stream& stream)
{
    serialize_transform(stream, *this);
}

static bool is_rotation(const mm_mat4d& transform)
{
    constexpr double tolerance = 0.01;
    for (uint32_t i = 0; i < 3; ++i)
    {
        for (uint32_t j = 0; j <= i; ++j)
        {
            const double product = vec3d_dot(transform.columns[i].xyz, transform.columns[j].xyz);
            if (!(std::abs(product - (i == j)) <= tolerance)) // also for what isn't a number
                return false;
        }
    }
    return true;
}

void c_wire_matrix::serialize(mm_byte_stream& stream)
{
    mm_mat4d& transform = *this;
    stream.serialize(transform);
    if (stream.writing)
        return;
    mm_vec3d position = mat4d_get_translation(transform);
    if (!std::isfinite(position.x + position.y + position.z))
        position = {};
    if (!is_rotation(transform))
        transform = {};
    for (mm_vec4d& column : transform.columns)
        column.w = 0;
    transform.columns[3] = {position, 1};
}
