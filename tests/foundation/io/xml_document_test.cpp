#include "foundation/io/xml_document.h"

#include "foundation/math/geometry.h"

#include <gtest/gtest.h>
#include <random>

namespace
{

// The text of the document without its declaration.
std::string print(const mm_xml_document& document)
{
    mm_string text;
    document.print(text, false);
    return text.substr(static_cast<uint32_t>(std::string_view(R"(<?xml version="1.0" encoding="UTF-8"?>)").size()))
        .c_str();
}

// Calls the function with the element of a new document and gives the text.
template <class function_type> std::string write_document(function_type serialize)
{
    mm_xml_document document(true);
    serialize(document, document.append_child(document.root(), "a"));
    return print(document);
}

template <class function_type> void read(const char* text, function_type serialize)
{
    mm_xml_document document(false);
    EXPECT_TRUE(document.parse_text(text));
    serialize(document, document.first_child(document.root(), "a"));
}

std::string write_number(double value)
{
    const std::string text =
        write_document([&](auto& document, auto* node) { document.serialize_f64(node, "x", value, 1234.5); });
    return text.substr(6, text.size() - 6 - 3);
}

} // namespace

TEST(xml_document, writes_numbers_as_the_shortest_text_with_six_decimals)
{
    const struct
    {
        double value;
        const char* text;
    } cases[] = {{1.5, "1.5"},
                 {2, "2"},
                 {100, "100"},
                 {0.1, "0.1"},
                 {1e-7, "0"},
                 {-1e-7, "-0"},
                 {-0.25, "-0.25"},
                 {0.0000005, "0"},
                 {0.0000015, "0.000002"},
                 {1e10, "10000000000"},
                 {123456.7890126, "123456.789013"},
                 {float(0.1), "0.1"},
                 {999999.9999999, "1000000"}};
    for (const auto& row : cases)
        EXPECT_EQ(write_number(row.value), row.text);
    EXPECT_EQ(write_number(-1.7976931348623157e308).size(), 310u);
}

// The fast formatting path must give the same digits as printf.
TEST(xml_document, prints_the_same_digits_as_the_c_library)
{
    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; ++i)
    {
        double value = std::ldexp(static_cast<double>(random() >> 11), static_cast<int>(random() % 90) - 80);
        if (i % 3 == 0)
            value = std::round(value * 1e6) / 1e6 + 0.5e-6; // close to a tie
        if (i % 2)
            value = -static_cast<float>(value);
        char text[400];
        size_t length = static_cast<size_t>(std::snprintf(text, sizeof(text), "%f", value));
        while (text[length - 1] == '0')
            --length;
        length -= text[length - 1] == '.';
        ASSERT_EQ(write_number(value), std::string(text, length)) << value;
    }
}

TEST(xml_document, leaves_out_defaults_where_it_may)
{
    uint32_t number = 4294967295;
    int32_t signed_number = -1;
    bool flag = false;
    mm_string text = "x";
    mm_vec3 vector;
    EXPECT_EQ(write_document(
                  [&](auto& document, auto* node)
                  {
                      document.serialize_u32(node, "skipped", number, number);
                      document.serialize_u32(node, "u", number, number, false);
                      document.serialize_i32(node, "i", signed_number, 0);
                      document.serialize_i32(node, "j", signed_number, -1);
                      document.serialize_bool(node, "b", flag, false, false);
                      document.serialize_string(node, "s", text, "x");
                      document.serialize_vec3f(node, "v", vector, vector);
                      document.serialize_vec3f(node, "w", vector, {0, 1, 0});
                  }),
              R"(<a u="4294967295" i="-1" b="false"><v/><w y="0"/></a>)");
}

TEST(xml_document, reads_attributes_first_then_elements_then_defaults)
{
    read(R"(<a x="3" word="12abc" empty="" big="300" minus="-1" flag="True" yes="true"><x>4</x><speed>4.5</speed>
            <v y="2"/><v y="9"/><min x="1"/><max x="2"/><b><min y="5"/></b></a>)",
         [](auto& document, auto* node)
         {
             uint8_t byte = 0;
             const auto read_byte = [&](const char* name)
             {
                 document.serialize_u8(node, name, byte, 42);
                 return int(byte);
             };
             EXPECT_EQ(read_byte("x"), 3);
             EXPECT_EQ(read_byte("word"), 12);
             EXPECT_EQ(read_byte("empty"), 0);
             EXPECT_EQ(read_byte("big"), 44);
             EXPECT_EQ(read_byte("minus"), 255);
             EXPECT_EQ(read_byte("missing"), 42);

             float speed = 0;
             document.serialize_f32(node, "speed", speed, 1);
             EXPECT_EQ(speed, 4.5f);
             bool flag = true;
             document.serialize_bool(node, "flag", flag, true);
             EXPECT_FALSE(flag);
             document.serialize_bool(node, "yes", flag, false);
             EXPECT_TRUE(flag);

             mm_vec3 vector;
             document.serialize_vec3f(node, "v", vector, {7, 8, 9});
             EXPECT_EQ(vector, (mm_vec3{7, 2, 9}));
             document.serialize_vec3f(node, "missing", vector, {7, 8, 9});
             EXPECT_EQ(vector, (mm_vec3{7, 8, 9}));

             mm_aabb box;
             document.serialize_aabb3d(node, "b", box, {});
             EXPECT_EQ(box, (mm_aabb{{0, 5, 0}, {0, 0, 0}}));
             document.serialize_aabb3d(node, "missing", box, {});
             EXPECT_EQ(box, (mm_aabb{{1, 0, 0}, {2, 0, 0}}));
         });
}

TEST(xml_document, finds_the_first_of_each_name_in_a_long_element)
{
    constexpr int count = 300;
    std::string attributes, children;
    for (int i = 0; i < 2 * count; ++i)
    {
        const std::string name = std::to_string(i % count), value = std::to_string(i);
        attributes += " a" + name + "='" + value + "'";
        children += "<c" + name + ">" + value + "</c" + name + "> text ";
    }
    read(("<a" + attributes + ">" + children + "</a>").c_str(),
         [](auto& document, auto* node)
         {
             const auto read_number = [&](const std::string& name)
             {
                 int32_t value = 0;
                 document.serialize_i32(node, name.c_str(), value, -1);
                 return value;
             };
             for (int i = count; i-- > 0;)
             {
                 EXPECT_EQ(read_number("a" + std::to_string(i)), i);
                 EXPECT_EQ(read_number("c" + std::to_string(i)), i);
             }
             EXPECT_EQ(read_number("a" + std::to_string(count)), -1);
         });
}

TEST(xml_document, reads_defaults_from_an_element_that_is_not_there)
{
    mm_xml_document document(false);
    uint32_t number = 0;
    mm_string text;
    mm_mat4d matrix;
    matrix[12] = 5;
    document.serialize_u32(nullptr, "n", number, 7);
    document.serialize_string(nullptr, "s", text, "default");
    document.serialize_mat4d(nullptr, "m", matrix, {});
    EXPECT_EQ(number, 7u);
    EXPECT_EQ(text, "default");
    EXPECT_EQ(matrix, mm_mat4d());
}

TEST(xml_document, keeps_all_text_but_what_follows_a_zero_byte)
{
    const std::string text = "<&>\"'\n\t \xE2\x82\xAC";
    mm_string value(text + '\0' + "lost");
    const std::string written =
        write_document([&](auto& document, auto* node) { document.serialize_string(node, "s", value); });
    EXPECT_NE(written.find("&#10;&#9; "), std::string::npos) << "raw ones would be spaces to other readers";
    for (const std::string& form : {written, std::string("<a s=\"&lt;&amp;>&quot;'\n\t \xE2\x82\xAC\"/>")})
    {
        value = mm_string();
        read(form.c_str(), [&](auto& document, auto* node) { document.serialize_string(node, "s", value); });
        EXPECT_EQ(value, text);
    }

    read(("<a s='" + std::string(5000, 'x') + "'/>").c_str(),
         [&](auto& document, auto* node)
         {
             document.serialize_string(node, "s", value);
             EXPECT_EQ(value.length(), 4096u);
             document.serialize_string(node, "s", value, "", true, 8192);
             EXPECT_EQ(value.length(), 5000u);
         });
}

TEST(xml_document, numbers_that_are_not_finite_become_the_default)
{
    float value = std::numeric_limits<float>::quiet_NaN();
    EXPECT_EQ(write_document([&](auto& document, auto* node) { document.serialize_f32(node, "x", value, 2); }), "<a/>");
    for (const char* text : {"<a x='nan'/>", "<a x='inf'/>", "<a x='1e39'/>", "<a x='-1e999'/>"})
        read(text,
             [&](auto& document, auto* node)
             {
                 document.serialize_f32(node, "x", value, 2);
                 EXPECT_EQ(value, 2) << text;
             });
}

TEST(xml_document, refuses_malformed_text_and_is_empty_then)
{
    mm_xml_document document(false);
    EXPECT_TRUE(document.parse_text("\xEF\xBB\xBF<?xml version='1.0'?><!-- c --><a/>"));
    EXPECT_NE(document.first_child(document.root(), "a"), nullptr);
    for (const char* text : {"<a><b></a", "<a", "<a b=c/>", "text", "<a b='&#x110000;'/>"})
    {
        EXPECT_FALSE(document.parse_text(text)) << text;
        EXPECT_EQ(document.first_child(document.root()), nullptr);
    }
}

// The parser recurses: what is nested too deep must be found without it, however the tags are disguised.
TEST(xml_document, refuses_text_that_would_overflow_the_stack)
{
    const auto nested = [](size_t levels, const std::string& opening, const std::string& closing)
    {
        std::string text;
        for (size_t i = 0; i < levels; ++i)
            text += opening;
        for (size_t i = 0; i < levels; ++i)
            text += closing;
        return text;
    };
    mm_xml_document document(false);
    EXPECT_TRUE(document.parse_text(nested(1024, "<a>", "</a>")));
    EXPECT_FALSE(document.parse_text(nested(1025, "<a>", "</a>")));
    EXPECT_TRUE(
        document.parse_text("<r>" + nested(5000, "", "<a b='>'/><c></c><!--<a>--><?p <a>?><![CDATA[<a>]]>") + "</r>"));
    for (const char* opening :
         {"<a>", "<a\">", "<a'b c=\"'\">", "<a b='/>'>", "<a b = '</a>' >", "<a><!--></a></a>-->",
          "<a><!DOCTYPE a [</a>>]></a>]>", "<a><![CDATA[</a></a>]]>", "<a><?></a></a>?>", "<a><!x</a></a>>"})
        EXPECT_FALSE(document.parse_text(nested(100000, opening, "</a>"))) << opening;
}
