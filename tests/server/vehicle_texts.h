// Vehicles as a player's editor writes them. A block costs 2 and weighs 1, a small battery 50 and 4.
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

// Each of the bodies is its parts.
inline std::string vehicle_text(const std::vector<std::string>& bodies)
{
    std::string text = R"(<vehicle data_version="3"><bodies>)";
    for (size_t i = 0; i < bodies.size(); ++i)
        text += "<body unique_id=\"" + std::to_string(i + 1) + "\"><components>" + bodies[i] + "</components></body>";
    return text + "</bodies></vehicle>";
}
