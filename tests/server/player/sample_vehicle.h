// Adds controls to simple vehicles, and to the fishing boat that ships with the game.
#pragma once

#include "support/sample_file.h"
#include "support/vehicle_rig.h"

inline constexpr e_logic_node_type number_link = e_logic_node_type::number;
inline constexpr mm_vec3i seat_axis_nodes[] = {{0, 0, 0}, {-1, 0, -1}, {-1, 0, 0}, {-1, 0, 1}};

// Returns a sample vehicle's text with the components and links of a design added.
inline std::string extend_sample(const std::string& name, const vehicle_design& design)
{
    std::string text = read_sample(name);
    if (const size_t empty = text.find("<logic_node_links/>"); empty != std::string::npos)
        text.replace(empty, std::strlen("<logic_node_links/>"), "<logic_node_links></logic_node_links>");
    const std::string added = design.to_xml();
    for (const std::string element : {"components>", "logic_node_links>"})
    {
        const size_t start = added.find("<" + element) + element.size() + 1;
        text.insert(text.find("</" + element), added.substr(start, added.find("</" + element) - start));
    }
    return text;
}

// Links a seat's axis to a node through a formula.
inline void wire_axis(vehicle_design& design, const mm_vec3i& seat, uint32_t axis, const std::string& formula,
                      const mm_vec3i& gate, const mm_vec3i& node)
{
    design.add("gate_function", gate, "property_text='" + formula + "'")
        .link(seat + seat_axis_nodes[axis], gate + mm_vec3i{0, 0, 1}, number_link)
        .link(gate, node, number_link);
}

// The sample helicopter with a pilot's seat, named "Helm", whose axes go to the gyroscope, and a tail fin for the yaw.
inline std::string make_helicopter()
{
    constexpr mm_vec3i cockpit = {0, 2, 3}, gyro = {0, 1, 0}, fin = {0, 2, -9}, reverser = {0, 2, -7};
    vehicle_design parts;
    parts.add("seat_saddle", cockpit, "ai_type='2' custom_name='Helm'").add("01_block", {0, 2, -4});
    parts.fill({0, 1, -9}, {0, 1, -5}).fill({0, 1, 5}, {0, 1, 9}).add("control_surface_medium", fin);
    const mm_vec3i gyro_inputs[] = {{0, 0, 0}, {-1, 0, 0}, {0, 0, -1}, {0, 0, 1}};
    for (uint32_t axis = 0; axis < 4; ++axis)
        parts.link(cockpit + seat_axis_nodes[axis], gyro + gyro_inputs[axis], number_link);
    parts.add("gate_function", reverser, "property_text='0-x'")
        .link(gyro + mm_vec3i{-1, 0, 1}, reverser + mm_vec3i{0, 0, 1}, number_link)
        .link(reverser, fin, number_link);
    return extend_sample("helicopter", parts);
}

// The sample fishing boat with a rail.
inline std::string make_boarding_boat()
{
    vehicle_design parts;
    parts.fill({-7, 8, -13}, {-7, 8, -4}).fill({7, 8, -13}, {7, 8, -4}).fill({-7, 7, -14}, {-1, 8, -14});
    return extend_sample("fishing_boat", parts);
}
