#include "serialisation/world/environment_records.h"

#include "foundation/io/archive.h"

void c_env_meteor::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize("vel", vel);
    archive.serialize("scale", scale);
    archive.serialize("tsunami_impact", tsunami_impact);
}

void c_scene_oil_deposit::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize("radius", radius);
    archive.serialize("oil", oil);
    archive.serialize("oil_max", oil_max);
}

void c_env_vehicle_constraint::serialize(mm_archive& archive)
{
    archive.serialize("voxel_position", voxel_position);
    archive.serialize("vehicle_id", vehicle_id);
    archive.serialize("body_id", body_id);
    archive.serialize("invert_alignment", invert_alignment);
    archive.serialize("storage_constraint", storage_constraint);
}

void c_env_drill_rod::serialize(mm_archive& archive)
{
    archive.serialize("removed", removed);
    archive.serialize("destroy", destroy);
    archive.serialize("pseudo_id", pseudo_id);
    archive.serialize("p1", p1);
    archive.serialize("p2", p2);
    archive.serialize("segments", segments);
    archive.serialize_list("vehicle_constraints", "c", vehicle_constraints);
}
