// Definitions of a few simple parts, and bodies made of them.
#pragma once

#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition_folder.h"

class part_folder : protected definition_folder
{
public:
    part_folder()
    {
        std::string sides;
        for (uint32_t side = 0; side < 6; ++side)
            sides += "<surface shape=\"1\" orientation=\"" + std::to_string(side) + "\"/>";
        const std::string block = "<surfaces>" + sides + "</surfaces><buoyancy_surfaces>" + sides +
                                  "</buoyancy_surfaces><voxels><voxel flags=\"1\"/>";
        add_definition("01_block", "<definition mass=\"1\">" + block + "</voxels></definition>");
        // Three voxels along x, of which the middle one isn't solid.
        add_definition("beam", "<definition type=\"6\" mass=\"2\">" + block +
                                   "<voxel><position x=\"1\"/></voxel><voxel flags=\"15\"><position x=\"2\"/></voxel>"
                                   "</voxels></definition>");
        add_definition("battery", "<definition type=\"12\" flags=\"8192\" mass=\"5\">" + block +
                                      "</voxels><logic_nodes><logic_node mode=\"1\" type=\"1\"/></logic_nodes>"
                                      "</definition>");
        add_definition("joint_a", "<definition mass=\"1\" flags=\"64\" child_name=\"joint_b\">" + block +
                                      "</voxels></definition>");
        add_definition("joint_b", "<definition mass=\"1\" flags=\"128\">" + block + "</voxels></definition>");
        library->load_definitions(files);
        context.library = library.get();
        context.flags = 1;
    }

protected:
    std::unique_ptr<c_scene_vehicle_component_base> make(const char* name, const mm_vec3i& voxel,
                                                         uint8_t mirror_bits = 0)
    {
        return create_vehicle_component(library->find_definition(name)->get_variant(mirror_bits), {voxel, nullptr}, 0);
    }
    bool add(c_scene_vehicle_body& body, const char* name, const mm_vec3i& voxel)
    {
        std::unique_ptr<c_scene_vehicle_component_base> component = make(name, voxel);
        return body.add_component(component);
    }

    // The walls of a box.
    void add_shell(c_scene_vehicle_body& body, const mm_vec3i& max)
    {
        for (int32_t x = 0; x <= max.x; ++x)
            for (int32_t y = 0; y <= max.y; ++y)
                for (int32_t z = 0; z <= max.z; ++z)
                    if (x == 0 || x == max.x || y == 0 || y == max.y || z == 0 || z == max.z)
                        add(body, "01_block", {x, y, z});
    }

    c_vehicle_serialize_context context;
};
