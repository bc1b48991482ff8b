// The saved form of a body's fire. The file may come from a player, so impossible faces and voxels are dropped.
#include "foundation/io/archive.h"
#include "vehicle/body/effects/vehicle_body_fire.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/voxels/voxel_face_table.h"

#include <string_view>

namespace
{
constexpr std::string_view cell_element = "active_fire"; // followed by the cell's index

struct saved_cell
{
    void serialize(mm_archive& archive, mm_xml_node* element)
    {
        archive.serialize_list(element, "nodes", "f", faces);
        archive.serialize_vec3i(element, "pos", voxel);
    }

    std::vector<c_vehicle_body_fire_face> faces;
    mm_vec3i voxel;
};

void write_cells(mm_archive& archive, const c_vehicle_body_fire_region& region)
{
    uint32_t number = 0;
    region.for_each(
        [&](const mm_vec3i& voxel, const c_vehicle_body_fire_cell& cell)
        {
            saved_cell saved = {.voxel = voxel};
            for (const std::unique_ptr<c_vehicle_body_fire_face>& face : cell.faces)
                saved.faces.push_back(*face);
            const std::string name = std::string(cell_element) + std::to_string(number++);
            saved.serialize(archive, archive.child_node(archive.node(), name.c_str()));
        });
}

void read_cell(mm_archive& archive, mm_xml_node* element, c_vehicle_body_fire_region& region)
{
    saved_cell saved;
    saved.serialize(archive, element);
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (saved.voxel[axis] <= region.min_cell || saved.voxel[axis] >= region.max_cell)
            return;
    if (region.find(saved.voxel)) // a voxel has one cell
        return;
    for (c_vehicle_body_fire_face& face : saved.faces)
    {
        if (face.kind >= voxel_face_kind_count)
            continue;
        face.timer = std::min(face.timer, c_vehicle_body_fire::spread_ticks);
        c_vehicle_body_fire_cell& cell = region.find_or_add(saved.voxel);
        if (!cell.has_face(face.kind))
            cell.add_face(face);
    }
}

// Reads the cells in document order; looking each one up by name would take quadratic time.
void read_xml_cells(mm_archive& archive, uint32_t count, c_vehicle_body_fire_region& region)
{
    for (mm_xml_node* element = mm_xml_document::first_child(archive.node()); element && count > 0;
         element = mm_xml_document::next_sibling(element))
    {
        if (!std::string_view(mm_xml_document::get_name(element)).starts_with(cell_element))
            continue;
        read_cell(archive, element, region);
        --count;
    }
}

void remove_cells_off_the_hull(const c_vehicle_hull& hull, c_vehicle_body_fire_region& region)
{
    std::vector<mm_vec3i> stray;
    region.for_each(
        [&](const mm_vec3i& voxel, const c_vehicle_body_fire_cell&)
        {
            if (!hull.elements.find(voxel))
                stray.push_back(voxel);
        });
    for (const mm_vec3i& voxel : stray)
        region.remove(voxel);
}
} // namespace

void c_vehicle_body_fire_face::serialize(mm_archive& archive)
{
    archive.serialize("type", kind);
    archive.serialize("timer", timer);
    archive.serialize("active", active);
}

void c_vehicle_body_fire_region::serialize(mm_archive& archive)
{
    uint32_t cell_count = archive.is_writing() ? count() : 0;
    archive.serialize("count", cell_count);
    if (archive.is_writing())
        return write_cells(archive, *this);
    clear();
    if (!archive.is_binary())
        return read_xml_cells(archive, cell_count, *this);
    for (; cell_count > 0 && !archive.get_stream()->has_failed(); --cell_count)
        read_cell(archive, nullptr, *this);
}

void c_vehicle_body_fire::serialize(mm_archive& archive)
{
    constexpr const char* rooms_element = "compartment_fires";

    uint32_t size = static_cast<uint32_t>(compartment_regions.size());
    archive.serialize("outer_compartment_fires", outer_region);
    archive.serialize_items(rooms_element, "f", size,
                            [&](uint32_t i)
                            {
                                if (i >= mm_byte_stream::max_list_count)
                                    return;
                                if (i == compartment_regions.size())
                                    compartment_regions.emplace_back();
                                compartment_regions[i].serialize(archive);
                            });
    if (!archive.is_writing())
        collect_active_faces();
    else if (!archive.is_binary())
        archive.serialize_u32(mm_xml_document::first_child(archive.node(), rooms_element), "size", size);
}

void c_vehicle_body_fire::fit_to(const c_vehicle_hull& hull)
{
    compartment_regions.resize(hull.compartments.size());
    remove_cells_off_the_hull(hull, outer_region);
    for (c_vehicle_body_fire_region& region : compartment_regions)
        remove_cells_off_the_hull(hull, region);
    collect_active_faces();
}

void c_vehicle_body_fire::collect_active_faces()
{
    const auto collect = [&](const mm_vec3i&, const c_vehicle_body_fire_cell& cell)
    {
        for (const std::unique_ptr<c_vehicle_body_fire_face>& face : cell.faces)
            if (face->active)
                active_faces.push_back(face.get());
    };
    active_faces.clear();
    outer_region.for_each(collect);
    for (const c_vehicle_body_fire_region& region : compartment_regions)
        region.for_each(collect);
}
