#include "vehicle/body/effects/vehicle_body_breach_serialize.h"

#include "foundation/io/archive.h"
#include "vehicle/body/scene_vehicle_body.h"

#include <charconv>

namespace
{
// Writes three numbers for each face. An element for each would make large breaches slow to save.
mm_string write_breach_faces(const std::vector<c_vehicle_body_breach_face>& faces)
{
    std::string text;
    for (const c_vehicle_body_breach_face& face : faces)
        for (uint32_t axis = 0; axis < 3; ++axis)
            text += std::to_string(face.voxel[axis]) + ' ';
    return mm_string(text);
}

std::vector<c_vehicle_body_breach_face> read_breach_faces(const c_scene_vehicle_body& body, std::string_view text)
{
    std::vector<c_vehicle_body_breach_face> faces;
    const char* at = text.data();
    const char* const end = at + text.size();
    for (;;)
    {
        mm_vec3i voxel;
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            const std::from_chars_result number = std::from_chars(at, end, voxel[axis]);
            if (number.ec != std::errc())
                return faces;
            at = number.ptr + (number.ptr != end);
        }
        const c_scene_vehicle_component_base* const block = body.find_component_at_voxel(voxel);
        if (block && block->damage > 0)
            faces.push_back({block, voxel});
    }
}
} // namespace

void serialize_breaches(mm_archive& archive, c_scene_vehicle_body& body)
{
    constexpr uint32_t max_faces_length = 1 << 20; // more than the largest breach needs
    const std::vector<c_vehicle_body_breach>& known = body.breaches.get();
    if (archive.is_writing() && known.empty())
        return;
    archive.serialize_items(
        "breaches", "breach", static_cast<uint32_t>(known.size()),
        [&](uint32_t i)
        {
            c_vehicle_body_breach breach;
            if (archive.is_writing())
                breach = known[i];
            archive.serialize("position", breach.position);
            archive.serialize("voxel_min", breach.voxel_min);
            archive.serialize("voxel_max", breach.voxel_max);
            archive.serialize_items("sides", "side", static_cast<uint32_t>(breach.sides.size()),
                                    [&](uint32_t side)
                                    {
                                        int32_t key = c_vehicle_body_breach_side::outside;
                                        mm_string faces;
                                        if (archive.is_writing())
                                        {
                                            key = breach.sides[side].key;
                                            faces = write_breach_faces(breach.sides[side].faces);
                                        }
                                        archive.serialize("key", key, c_vehicle_body_breach_side::outside);
                                        archive.get_xml_document()->serialize_string(archive.node(), "faces", faces, "",
                                                                                     true, max_faces_length);
                                        if (!archive.is_writing())
                                            breach.find_or_add_side(key).faces = read_breach_faces(body, faces.view());
                                    });
            std::erase_if(breach.sides, [](const c_vehicle_body_breach_side& side) { return side.faces.empty(); });
            if (!archive.is_writing())
                body.breaches.add(std::move(breach));
        });
}
