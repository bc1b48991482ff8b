// Every component type has an effect that fits its name and description; docs/component_effects.md lists them.
#include "effects.h"

#include "platform/text/localization.h"
#include "vehicle/framework/component_list.h"

#include <cmath>
#include <fstream>
#include <map>
#include <set>

namespace
{
std::vector<component_effect> list_effects()
{
    std::vector<component_effect> all;
    for (const auto effects : {get_movement_effects(), get_machinery_effects(), get_crew_effects()})
        all.insert(all.end(), effects.begin(), effects.end());
    return all;
}

std::string print(double value, const char* unit)
{
    char text[32];
    const double size = std::abs(value);
    std::snprintf(text, sizeof(text), "%.*f",
                  size >= 100 || value == std::round(value) ? 0
                  : size >= 10                              ? 1
                                                            : 2,
                  value);
    return *unit ? std::string(text) + " " + unit : text;
}

// The rows of the document's table, by their first two columns.
std::map<std::string, std::string> read_document()
{
    std::map<std::string, std::string> rows;
    std::ifstream file("docs/component_effects.md");
    for (std::string line; std::getline(file, line);)
        if (const size_t effect = line.find(" | "); line.starts_with("| ") && effect != line.npos)
        {
            const size_t value = line.find(" | ", effect + 3);
            if (value != line.npos)
                rows[line.substr(2, value - 2)] = line.substr(value + 3);
        }
    return rows;
}

struct component_effects : testing::TestWithParam<component_effect>
{
};
} // namespace

TEST_P(component_effects, fits_its_description_and_the_document)
{
    const component_effect& row = GetParam();
    propulsion_rig rig;
    fill_localization_table(rig.files);
    const c_vehicle_component_definition* const definition = rig.scene.tech_tree->find_definition(row.part);
    ASSERT_TRUE(definition);
    const double value = row.measure(rig, row.part);
    constexpr double rounding = 0.001;
    EXPECT_GE(value, row.least * (1 - rounding));
    EXPECT_LE(value, row.most * (1 + rounding));

    const std::string key = std::string(definition->get_display_name().view()) + " | " + row.effect;
    const std::string plausible = print(row.least, "") + " to " + print(row.most, row.unit) + " |";
    const auto rows = read_document();
    const auto written = rows.find(key);
    const bool is_listed = written != rows.end() && written->second.ends_with("| " + plausible) &&
                           std::abs(std::atof(written->second.c_str()) - value) <= 0.05 * std::abs(value) + 0.01;
    EXPECT_TRUE(is_listed) << "docs/component_effects.md should have this row:\n| " << key << " | "
                           << print(value, row.unit) << " | " << plausible;
}

INSTANTIATE_TEST_SUITE_P(all, component_effects, testing::ValuesIn(list_effects()),
                         [](const testing::TestParamInfo<component_effect>& row)
                         { return std::string(row.param.part) + "_" + std::to_string(row.index); });

TEST(component_effects, cover_every_component_type)
{
    constexpr uint32_t decorative[] = {12, 26}; // the display stand and the fire basket
    vehicle_rig rig;
    std::set<uint32_t> measured;
    for (const component_effect& row : list_effects())
        if (const auto* const definition = rig.scene.tech_tree->find_definition(row.part))
            measured.insert(definition->type);
#define EXPECT_MEASURED(id, type, meshes)                                                                              \
    EXPECT_TRUE(measured.contains(id) || std::ranges::count(decorative, id)) << #type << " has no measured effect";
    COMPONENT_TYPES(EXPECT_MEASURED)
#undef EXPECT_MEASURED
}
