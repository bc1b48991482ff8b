// Loading 1,000 component definitions from their files in all their mirror images, against the bare library reading and
// parsing these files.
#include "foundation/file_system.h"
#include "foundation/xml_library.h"
#include "ratio.h"
#include "vehicle/framework/component_definition.h"
#include "vehicle/framework/definition_loader.h"

#include <rapidxml/rapidxml_utils.hpp>

#include <cstdio>
#include <string>
#include <vector>

int main()
{
    const char* const own_definitions[] = {"01_block", "02_wedge",         "03_pyramid", "battery_small",
                                           "door",     "fluid_tank_small", "hatch",      "trans_straight"};
    std::vector<std::string> paths;
    while (paths.size() < 1000)
        for (const char* name : own_definitions)
            paths.push_back("rom/data/definitions/" + std::string(name) + ".xml");

    mm_file_system files;
    bool is_complete = true;
    const auto load = [&]
    {
        c_definition_loader loader;
        std::vector<std::unique_ptr<c_definition_variants>> definitions;
        for (const std::string& path : paths)
            is_complete &= definitions.emplace_back(loader.load(files, path)) != nullptr;
    };
    const auto parse = [&]
    {
        for (const std::string& path : paths)
        {
            rapidxml::file<> text(path.c_str());
            rapidxml::xml_document<char> document;
            document.parse<rapidxml::parse_default>(text.data());
            keep(document);
        }
    };
    ratio_report report;
    report.compare("load 1,000 component definitions against reading and parsing them", 3, load, parse);
    if (!is_complete)
        std::fprintf(stderr, "Some definitions can't be read.\n");
    return is_complete ? report.exit_code() : 1;
}
