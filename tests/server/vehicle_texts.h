// Vehicle XML as the editor writes it. A block costs 2 and weighs 1; a small battery costs 50 and weighs 4.
#pragma once

#include <string>
#include <vector>

inline std::string part(const std::string& definition, int x)
{
    return "<c d=\"" + definition + R"("><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(x) + "\"/></o></c>";
}

inline std::string row_of_blocks(int count)
{
    std::string parts;
    for (int x = 0; x < count; ++x)
        parts += part("01_block", x);
    return parts;
}

// Each element of `bodies` is the XML of that body's components.
inline std::string vehicle_text(const std::vector<std::string>& bodies)
{
    std::string text = R"(<vehicle data_version="3"><bodies>)";
    for (size_t i = 0; i < bodies.size(); ++i)
        text += "<body unique_id=\"" + std::to_string(i + 1) + "\"><components>" + bodies[i] + "</components></body>";
    return text + "</bodies></vehicle>";
}
