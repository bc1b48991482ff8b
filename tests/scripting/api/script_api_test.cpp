#include "platform/application_data.h"
#include "scripting/api/server_functions.h"
#include "support/test_addon.h"

#include <fstream>
#include <regex>
#include <set>

TEST(addon_api, holds_only_what_scripts_may_use)
{
    c_playlist_lua_script script;
    script.start("names = {} for name in pairs(_ENV) do names[#names + 1] = name end table.sort(names)");
    EXPECT_EQ(test_addon::evaluate(script, "table.concat(names, ' '), next(g_savedata)"),
              "debug g_savedata ipairs math matrix names next pairs property server string table tonumber tostring "
              "type nil");
}

TEST(addon_api, the_document_names_every_server_function)
{
    std::ifstream file("docs/addons.md");
    const std::string document(std::istreambuf_iterator<char>(file), {});
    const std::regex word("\\w+");
    const std::set<std::string> words(std::sregex_token_iterator(document.begin(), document.end(), word), {});
#define EXPECT_NAMED(name, ...) EXPECT_TRUE(words.contains(name)) << "docs/addons.md lacks " << name;
    SERVER_FUNCTIONS(EXPECT_NAMED)
#undef EXPECT_NAMED
}

TEST(addon_api, computes_with_matrices)
{
    c_playlist_script_host host;
    test_addon addon(host, R"(
        m = matrix
        quarter = math.pi / 2
        function turned(by, x, y, z)
            local p = {m.multiplyXYZW(by, x, y, z, 1)}
            return ("%.3f %.3f %.3f"):format(p[1] + 1 - 1, p[2] + 1 - 1, p[3] + 1 - 1):gsub("%-0.000", "0.000") .. ""
        end)");
    const std::pair<const char*, const char*> cases[] = {
        {"table.unpack(m.translation(1, '2', nil), 11, 16)", "1.0 0.0 1.0 2.0 0.0 1.0"},
        {"m.position({['13'] = 4, [14] = 5, [99] = 6})", "4.0 5.0 0.0"},
        {"m.distance(m.translation(1, 2, 3), m.translation(4, 6, 3))", "5.0"},
        {"m.multiplyXYZW(m.identity(), 0.1, 0, 0, 2)", "0.10000000149012 0.0 0.0 2.0"},
        {"turned(m.rotationX(quarter), 0, 1, 0)", "0.000 0.000 1.000"},
        {"turned(m.rotationY(quarter), 0, 0, 1)", "1.000 0.000 0.000"},
        {"turned(m.rotationZ(quarter), 1, 0, 0)", "0.000 1.000 0.000"},
        {"turned(m.multiply(m.translation(5, 0, 0), m.rotationZ(quarter)), 1, 0, 0)", "5.000 1.000 0.000"},
        {"turned(m.invert(m.translation(1, 2, 3)), 0, 0, 0)", "-1.000 -2.000 -3.000"},
        {"table.unpack(m.transpose(m.translation(1, 2, 3)), 4, 13)", "1.0 0.0 1.0 0.0 2.0 0.0 0.0 1.0 3.0 0.0"},
        {"turned(m.rotationToFaceXZ(0, 0), 0, 0, 1)", "1.000 0.000 0.000"},
        {"turned(m.rotationToFaceXZ(-3, 4), 0, 0, 1)", "-0.600 0.000 0.800"},
        {"turned(m.rotationToFaceXZ(3, -4), 0, 0, 1)", "0.600 0.000 -0.800"},
        {"#m.invert({0, [6] = 0})", "16"},
        {"m.multiply(m.identity())", "error: 1: Wrong number of args (multiply takes 2, not 1)"},
        {"m.position(nil)", "error: 1: matrix was nil (in position)"},
        {"m.position('x')", "error: bad matrix input type: 4 (in position)"},
        {"m.position({1, 'x'})", "error: bad value in matrix: x (in position)"},
        {"m.position({1, 2, 3})",
         "error: 1: bad matrix of three numbers; for a position, use matrix.translation(x, y, z) (in position)"},
        {"debug.log()", "error: 1: Wrong number of args (log takes 1, not 0)"},
        {"m['identity' .. ''](1)", "error: 1: Wrong number of args (the function takes 0, not 1)"},
        {"server.getMapID(1)", "error: 1: Wrong number of args (getMapID takes 0, not 1)"},
        {"server.getCharacterData()", "error: 1: Wrong number of args (getCharacterData takes 1, not 0)"},
        {"server.addMapObject(1)", "error: 1: Wrong number of args (addMapObject takes 13 or 17, not 1)"},
        {"server.setVehicleKeypad(1, 'pad')",
         "error: 1: Wrong number of args (setVehicleKeypad takes 3, 4, 5 or 6, not 2)"}};
    for (const auto& [expression, result] : cases)
        EXPECT_EQ(addon.evaluate(expression), result) << expression;
}

TEST(addon_api, hands_out_each_chosen_property_once)
{
    uint64_t connect_target = 0;
    c_application_data application_data(nullptr, connect_target, nullptr);
    application_data.addon_properties = {{"data/missions/test", {{true, 9}}},
                                         {"rom/data/missions/test", {{true, 1}, {false, 2.5f}}}};
    c_playlist_script_host host;
    test_addon addon(host);
    addon.script.context.application_data = &application_data;
    addon.script.store = mm_file_root::rom;
    EXPECT_EQ(addon.evaluate("property.checkbox('', false), property.slider('', 0, 1, 1, 7)"), "true 2.5");
    EXPECT_EQ(addon.evaluate("property.checkbox('', 0), property.slider('', 0, 1, 1, 0.1)"), "true 0.10000000149012");
}
