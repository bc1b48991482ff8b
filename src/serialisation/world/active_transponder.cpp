#include "serialisation/world/active_transponder.h"

#include "foundation/io/archive.h"

void c_active_transponder::serialize(mm_archive& archive)
{
    archive.serialize("vehicle_global_id", vehicle_global_id);
    archive.serialize("body_id", body_id);
    archive.serialize("voxel_position", voxel_position);
    archive.serialize("is_transmitting", is_transmitting);
    archive.serialize("position", position);
}
