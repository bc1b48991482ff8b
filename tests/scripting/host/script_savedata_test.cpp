#include "support/captured_log.h"
#include "support/test_addon.h"

namespace
{

mm_string saved_by(const char* source)
{
    c_playlist_lua_script script;
    script.start(source);
    EXPECT_TRUE(script.errors.empty());
    mm_string xml;
    EXPECT_TRUE(script.save_savedata(xml));
    return xml;
}

// The expression in a script whose data `d` went through a save.
std::string after_a_save(const char* source, const char* expression)
{
    c_playlist_lua_script script;
    script.start("g_savedata = {own_default = 1}");
    EXPECT_TRUE(script.load_savedata(saved_by(source)));
    script.run_source("d = g_savedata function depth(t) return t and 1 + depth(t[1]) or 0 end");
    return test_addon::evaluate(script, expression);
}

} // namespace

TEST(script_savedata, has_its_form_in_the_file)
{
    EXPECT_THAT(
        saved_by("g_savedata = {flag = true, {2}}").c_str(),
        testing::EndsWith(R"(<g_savedata><var><v type="3" name="flag" value="true"/></var><table>)"
                          R"(<t key_type="0" name="1"><var><v key_type="0" name="1" value="2"/></var><table/></t>)"
                          R"(</table></g_savedata>)"));
}

TEST(script_savedata, comes_back)
{
    const char* const cases[][3] = {
        {"g_savedata = {n = 5, on = true, off = false, list = {10, 20}, none = {}}",
         "d.n, d.on, d.off, #d.list, d.list[2], next(d.none), d.own_default", "5.0 true false 2 20.0 nil nil"},
        {"g_savedata = {16777217, 0.1, math.huge, math.sin}", "table.unpack(d)", "16777217.0 0.1 inf"},
        {"g_savedata = {4611686018427387905, 1 / 3, 1e300}", "d[1], d[2] == 1 / 3, d[3]",
         "4611686018427387905 true 1e+300"},
        {"g_savedata = {[2.5] = 'a', ['7'] = 'b', [true] = 'c', [76561198000000001] = 'd', [-3] = 'e', [{}] = 'f'}",
         "d[2.5], d['7'], d[true], d[76561198000000001], d[-3], d['']", "a b c d e nil"},
        {R"(g_savedata = {['a\0b'] = '\\0\0\\', ['\\0'] = '\\'})", R"(d['a\0b'] == '\\0\0\\', d['\\0'] == '\\')",
         "true true"},
        {R"(g_savedata = {['<"\'>'] = ' &amp;\n\t\1\255 '})", R"(d['<"\'>'] == ' &amp;\n\t\1\255 ')", "true"},
        {R"(g_savedata = {('x'):rep(5000), 'a\0b', 'c'})", "#d[1], #d[2], d[3]", "5000 3 c"},
        {"local k = ('k'):rep(5000) g_savedata = {[k .. 1] = 'a', [k .. 2] = {'b'}}",
         "d[('k'):rep(5000) .. 1], d[('k'):rep(5000) .. 2][1]", "a b"},
        {"g_savedata = 7", "next(d)", "nil"},
        {"local t = {1} g_savedata = {a = t, b = t}", "d.a[1], d.b[1]", "1.0 1.0"},
        {"g_savedata.n = 1 g_savedata.a = {up = g_savedata, n = 2}", "d.n, d.a.n, next(d.a.up)", "1.0 2.0 nil"},
        {"local t = g_savedata for i = 1, 100000 do t[1] = {} t = t[1] end", "depth(d)", "257"}};
    for (const auto& [source, expression, result] : cases)
        EXPECT_EQ(after_a_save(source, expression), result) << source;
}

TEST(script_savedata, names_what_it_leaves_out)
{
    const char* const cases[][2] = {{"g_savedata = {a = 1, camp = {callback = function() end}}", "\"callback\""},
                                    {"g_savedata = {[{}] = 1}", "a key of the type table"},
                                    {"g_savedata = nil", "the type nil"},
                                    {"g_savedata = 5", "the type number"},
                                    {"g_savedata = {a = 1}", ""}};
    for (const auto& [source, reason] : cases)
    {
        const captured_log log;
        saved_by(source);
        EXPECT_THAT(log.text(), testing::HasSubstr(reason));
        EXPECT_EQ(log.text().empty(), *reason == '\0') << log.text();
    }
}

TEST(script_savedata, from_a_damaged_file_leaves_the_scripts_own)
{
    c_playlist_lua_script script;
    script.start("g_savedata = {own_default = 1}");
    const mm_string whole = saved_by("g_savedata = {a = 1}");
    EXPECT_FALSE(script.load_savedata(whole.substr(0, whole.length() - 20)));
    EXPECT_FALSE(script.load_savedata("<other/>"));
    EXPECT_EQ(test_addon::evaluate(script, "next(g_savedata)"), "own_default 1");

    EXPECT_TRUE(script.load_savedata(R"(<g_savedata><var><v type="9" name="a"/><v name="b"/></var></g_savedata>)"));
    EXPECT_EQ(test_addon::evaluate(script, "g_savedata.a, g_savedata.b"), "nil 0.0");
}

TEST(script_savedata_slow, with_more_paths_than_a_file_holds_has_each_table_once)
{
    EXPECT_EQ(after_a_save("local t = {'end'} for i = 1, 100 do t = {t, t} end g_savedata = {t, n = 3}",
                           "d.n, depth(d[1][1]), depth(d[1][2])"),
              "3.0 101 1");

    c_playlist_lua_script script;
    script.start("local text = ('x'):rep(1 << 20) for i = 1, 100000 do g_savedata[i] = text end");
    mm_string xml = "as before";
    EXPECT_FALSE(script.save_savedata(xml));
    EXPECT_EQ(xml, "as before");
}
