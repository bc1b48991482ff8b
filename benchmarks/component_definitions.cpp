// Compares building 1,000 component definitions, with all mirrored variants, against rapidxml only parsing their XML.
// Both sides start from strings in memory and must copy them first, because rapidxml parses in place.
#include "foundation/io/file_system.h"
#include "foundation/io/xml_library.h"
#include "ratio.h"
#include "vehicle/framework/definition/definition_loader.h"

#include <cstdio>
#include <string>
#include <vector>

namespace
{
constexpr size_t definition_count = 1000;

struct definition_file
{
    mm_string name;
    mm_string text; // empty when it can't be read
};

// Returns the shipped definitions, repeated up to definition_count.
std::vector<definition_file> read_files(mm_file_system& files)
{
    const char* const own_definitions[] = {"01_block", "02_wedge",         "03_pyramid", "battery_small",
                                           "door",     "fluid_tank_small", "hatch",      "trans_straight"};
    std::vector<definition_file> result(definition_count);
    for (size_t i = 0; i < result.size(); ++i)
    {
        const mm_string name = own_definitions[i % std::size(own_definitions)];
        result[i].name = name + std::to_string(i);
        if (files.read_text_file(mm_file_root::rom, "data/definitions/" + name + ".xml", result[i].text))
            std::fprintf(stderr, "The file of \"%s\" is missing.\n", name.c_str());
    }
    return result;
}
} // namespace

int main()
{
    mm_file_system files;
    const std::vector<definition_file> sources = read_files(files);

    bool is_complete = true;
    const auto load = [&]
    {
        c_definition_loader loader;
        for (const definition_file& source : sources)
            is_complete &= loader.parse(files, source.name, source.text) != nullptr;
    };
    const auto parse = [&]
    {
        std::string text;
        for (const definition_file& source : sources)
        {
            text = source.text.view();
            rapidxml::xml_document<char> document;
            document.parse<rapidxml::parse_default>(text.data());
            keep(document);
        }
    };
    ratio_report report;
    report.compare("load 1,000 component definitions against parsing their texts", ratio_report::no_limit, load, parse);
    if (!is_complete)
        std::fprintf(stderr, "Some definitions can't be read.\n");
    return is_complete ? report.exit_code() : 1;
}
