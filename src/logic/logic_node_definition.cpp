#include "logic/logic_node_definition.h"

#include "foundation/archive.h"

void c_logic_node_definition::serialize(mm_archive& archive)
{
    archive.serialize("position", position);
    archive.serialize("orientation", orientation);
    archive.serialize("label", label);
    archive.serialize("mode", mode);
    archive.serialize("type", type);
    archive.serialize("description", description);
    archive.serialize("flags", flags);
}

mm_vec3i c_logic_node_definition::get_direction() const
{
    static constexpr mm_vec3i directions[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    return directions[orientation < 6 ? orientation : 0];
}
