#include "world_objects/mineral_manager.h"

#include "foundation/io/archive.h"

void c_mineral_rock::serialize(mm_archive& archive)
{
    archive.serialize("transform", transform);
    archive.serialize("type", type);
    archive.serialize("count", count, 100);
    archive.serialize("cooldown", cooldown, 120);
}

bool c_mineral_rock::contains(const mm_vec3d& position) const
{
    const mm_vec3d offset = position - transform.columns[3].xyz;
    const auto measure = [&](uint32_t axis) { return std::abs(vec3d_dot(transform.columns[axis].xyz, offset)); };
    return measure(0) <= 3 && measure(1) <= 1 && measure(2) <= 3;
}

void c_mineral_manager::serialize(mm_archive& archive)
{
    archive.serialize_list("minerals", "r", rocks);
}
