// Builds the XML of microcontrollers for vehicle_design::add("microprocessor", voxel, "", xml).
#pragma once

#include <string>

#include "logic/microprocessor/microprocessor_component_list.h"

// The bridge types of a microcontroller's external nodes; the output of each type is its input + 1.
enum class e_test_link : int
{
    on_off = 0,
    number = 2,
    composite = 4,
    video = 6
};

// A program component whose first input follows the component `source_id`, unless that is 0.
inline std::string program_component(e_microprocessor_component_type type, int id, int source_id = 0,
                                     const std::string& attributes = "")
{
    return "<c type='" + std::to_string(static_cast<int>(type)) + "'><object id='" + std::to_string(id) + "' " +
           attributes + "><in1 component_id='" + std::to_string(source_id) + "'/></object></c>";
}

// A 1 x 2 microcontroller. Its input node is at (0, 0, 1), with the bridge id 1; its output node is at (0, 0, 0) and
// follows the output `result_node` of the component `result_id`.
inline std::string microcontroller_xml(e_test_link input, e_test_link output, const std::string& components,
                                       int result_id, int result_node = 0)
{
    const auto node_type = [](e_test_link link)
    {
        return link == e_test_link::on_off   ? "0"
               : link == e_test_link::number ? "1"
               : link == e_test_link::video  ? "6"
                                             : "5";
    };
    return std::string("<microprocessor_definition name='Test' width='1' length='2'><nodes>") +
           "<n id='1' component_id='1'><node mode='1' type='" + node_type(input) + "'><position z='1'/></node></n>" +
           "<n id='2' component_id='2'><node type='" + node_type(output) + "'/></n></nodes><group><components>" +
           components + "</components><components_bridge><c type='" + std::to_string(static_cast<int>(input)) +
           "'><object id='1'/></c><c type='" + std::to_string(static_cast<int>(output) + 1) +
           "'><object id='2'><in1 component_id='" + std::to_string(result_id) + "' node_index='" +
           std::to_string(result_node) + "'/></object></c></components_bridge></group></microprocessor_definition>";
}

// A microcontroller that runs a script between a composite input and a composite output.
inline std::string script_microcontroller_xml(const std::string& source)
{
    return microcontroller_xml(e_test_link::composite, e_test_link::composite,
                               program_component(e_microprocessor_component_type::c_microprocessor_component_lua_script,
                                                 3, 1, "script='" + source + "'"),
                               3);
}
