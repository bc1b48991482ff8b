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

void add_breach_face(const c_scene_vehicle_body& body, const mm_vec3i& voxel,
                     std::vector<c_vehicle_body_breach_face>& faces)
{
    const c_scene_vehicle_component_base* const block = body.find_component_at_voxel(voxel);
    if (block && block->damage > 0)
        faces.push_back({block, voxel});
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
        add_breach_face(body, voxel, faces);
    }
}

void serialize_faces(mm_archive& archive, const c_scene_vehicle_body& body,
                     std::vector<c_vehicle_body_breach_face>& faces)
{
    constexpr uint32_t max_faces_length = 1 << 20; // more than the largest breach needs
    if (archive.is_binary())
    {
        archive.serialize_items("faces", "face", static_cast<uint32_t>(faces.size()),
                                [&](uint32_t i)
                                {
                                    mm_vec3i voxel = archive.is_writing() ? faces[i].voxel : mm_vec3i();
                                    archive.serialize("voxel", voxel);
                                    if (!archive.is_writing())
                                        add_breach_face(body, voxel, faces);
                                });
        return;
    }
    mm_string text;
    if (archive.is_writing())
        text = write_breach_faces(faces);
    archive.get_xml_document()->serialize_string(archive.node(), "faces", text, "", true, max_faces_length);
    if (!archive.is_writing())
        faces = read_breach_faces(body, text.view());
}
} // namespace

void serialize_breaches(mm_archive& archive, c_scene_vehicle_body& body)
{
    const std::vector<c_vehicle_body_breach>& known = body.breaches.get();
    if (archive.is_writing() && !archive.is_binary() && known.empty())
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
                                        if (archive.is_writing())
                                            key = breach.sides[side].key;
                                        archive.serialize("key", key, c_vehicle_body_breach_side::outside);
                                        serialize_faces(archive, body, breach.find_or_add_side(key).faces);
                                    });
            std::erase_if(breach.sides, [](const c_vehicle_body_breach_side& side) { return side.faces.empty(); });
            if (!archive.is_writing())
                body.breaches.add(std::move(breach));
        });
}
