#include "foundation/io/archive.h"

#include "foundation/math/geometry.h"

#include <gtest/gtest.h>

namespace
{

struct c_small_record
{
    uint32_t n = 7;
    int32_t i = -1;
    float f = 0.1f;
    mm_vec3 v = {1, 0, 0};

    void serialize(mm_archive& archive)
    {
        archive.serialize("n", n, 7);
        archive.serialize("i", i);
        archive.serialize("f", f);
        archive.serialize("v", v);
    }
    bool operator==(const c_small_record&) const = default;
};

enum class e_state : uint8_t
{
    none,
    open,
    closed
};

struct c_point
{
    mm_vec3d position;
    double weight = 0;

    // The factor is a context argument that records pass to their nested records.
    void serialize(mm_archive& archive, double& factor)
    {
        archive.serialize("position", position);
        archive.serialize("weight", weight, 1);
        factor += weight;
    }
    bool operator==(const c_point&) const = default;
};

struct c_full_record
{
    bool flag = true;
    uint8_t byte = 1;
    uint16_t word = 2;
    uint64_t player = 76561198000000000;
    int64_t time = -5;
    mm_string text = "<name>";
    e_state state = e_state::closed;
    mm_vec2 vec2 = {1, 2};
    mm_vec2i vec2i = {3, 4};
    mm_vec3i vec3i = {5, 6, 7};
    mm_vec4 vec4 = {{1, 2, 3}, 4};
    mm_color8 color = {1, 2, 3, 4};
    mm_mat4 matrix;
    mm_mat4d transform;
    mm_aabb box = {{1, 2, 3}, {4, 5, 6}};
    c_small_record inner;
    std::vector<c_point> points;
    mm_ring_queue<mm_string> names = {"one", "", "three"};
    mm_ring_queue<uint32_t> ids = {0, 4294967295};
    double factor = 0;

    void serialize(mm_archive& archive)
    {
        archive.serialize("flag", flag);
        archive.serialize("byte", byte);
        archive.serialize("word", word);
        archive.serialize("player", player);
        archive.serialize("time", time);
        archive.serialize("text", text, "nobody");
        archive.serialize("state", state, e_state::open);
        archive.serialize("vec2", vec2);
        archive.serialize("vec2i", vec2i);
        archive.serialize("vec3i", vec3i);
        archive.serialize("vec4", vec4);
        archive.serialize("color", color, {255, 255, 255, 255});
        archive.serialize("matrix", matrix);
        archive.serialize("transform", transform);
        archive.serialize("box", box);
        archive.serialize("inner", inner);
        archive.serialize_list("points", "point", points, factor);
        archive.serialize_list("names", "name", names);
        archive.serialize_list("ids", "id", ids);
    }
};

template <class record_type> mm_string write_text(record_type record, bool indent = false)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("r", record);
    mm_string text;
    archive.get_output_text(text, indent);
    return text;
}

template <class record_type> mm_buffer write_bytes(record_type record)
{
    mm_archive archive(e_archive_format::binary, true);
    archive.serialize("r", record);
    mm_buffer bytes;
    archive.get_output_buffer(bytes);
    return bytes;
}

template <class record_type> void read_text(const mm_string& text, record_type& record)
{
    mm_archive archive(e_archive_format::xml, false);
    EXPECT_TRUE(archive.load_text(text));
    archive.serialize("r", record);
}

template <class record_type> void read_bytes(const mm_buffer& bytes, record_type& record)
{
    mm_archive archive(e_archive_format::binary, false);
    EXPECT_TRUE(archive.load_buffer(bytes));
    archive.serialize("r", record);
}

} // namespace

TEST(archive, one_routine_writes_and_reads_text_and_bytes)
{
    const c_small_record written;
    const mm_string text = write_text(written);
    EXPECT_EQ(text, R"(<?xml version="1.0" encoding="UTF-8"?><r i="-1" f="0.1"><v x="1"/></r>)");
    const uint8_t expected[] = {7, 0, 0,    0,    0xff, 0xff, 0xff, 0xff, 0xcd, 0xcc, 0xcc, 0x3d,
                                0, 0, 0x80, 0x3f, 0,    0,    0,    0,    0,    0,    0,    0};
    const mm_buffer bytes = write_bytes(written);
    EXPECT_EQ(bytes, mm_buffer(expected, sizeof(expected)));

    c_small_record from_text{1, 2, 3, {4, 5, 6}}, from_bytes = from_text;
    read_text(text, from_text);
    read_bytes(bytes, from_bytes);
    EXPECT_EQ(from_text, written);
    EXPECT_EQ(from_bytes, written);
}

TEST(archive, carries_every_type_in_both_forms)
{
    c_full_record written;
    written.transform[13] = 1e300;
    written.matrix[5] = -2;
    written.points = {{{1, 2, 3}, 4}, {{}, 1}};
    const mm_string text = write_text(written);
    const mm_buffer bytes = write_bytes(written);

    const auto clear = []
    {
        c_full_record empty{false, 0, 0, 0, 0, "", e_state::none};
        empty.box = {};
        empty.names.clear();
        empty.ids.clear();
        return empty;
    };
    c_full_record from_text = clear(), from_bytes = clear();
    read_text(text, from_text);
    read_bytes(bytes, from_bytes);
    for (c_full_record* read : {&from_text, &from_bytes})
    {
        EXPECT_EQ(write_text(*read), text);
        EXPECT_EQ(write_bytes(*read), bytes);
        EXPECT_EQ(read->player, written.player);
        EXPECT_EQ(read->names, written.names);
        EXPECT_EQ(read->points, written.points);
        EXPECT_EQ(read->factor, 5); // handed to both points
        EXPECT_EQ(read->state, e_state::closed);
        EXPECT_EQ(read->transform, written.transform);
    }
}

TEST(archive, a_nested_record_at_its_defaults_leaves_no_element_and_keeps_its_values_when_missing)
{
    struct c_holder
    {
        c_small_record inner;
        void serialize(mm_archive& archive) { archive.serialize("inner", inner); }
    };
    EXPECT_EQ(write_text(c_holder{{7, 0, 0, {}}}), R"(<?xml version="1.0" encoding="UTF-8"?>)");
    c_holder holder{{1, 2, 3, {4, 5, 6}}};
    read_text("<r/>", holder);
    EXPECT_EQ(holder.inner.i, 2);
}

TEST(archive, text_lists_append_and_binary_lists_replace)
{
    struct c_holder
    {
        mm_ring_queue<uint32_t> list;
        void serialize(mm_archive& archive) { archive.serialize_list("list", "item", list); }
    };
    const c_holder written{{5, 0}};
    EXPECT_EQ(write_text(written),
              R"(<?xml version="1.0" encoding="UTF-8"?><r><list><item value="5"/><item/></list></r>)");
    EXPECT_EQ(write_text(c_holder{}), R"(<?xml version="1.0" encoding="UTF-8"?><r><list/></r>)");
    c_holder holder{{1, 2}};
    read_text("<r><item value='8'/><list><other/><item value='5'/><item/></list></r>", holder);
    EXPECT_EQ(holder.list, (mm_ring_queue<uint32_t>{1, 2, 5, 0}));
    read_bytes(write_bytes(written), holder);
    EXPECT_EQ(holder.list, written.list);

    // A count without its items: only the items that are present are read.
    const uint8_t cut_off[] = {0x00, 0x80, 9, 0, 0, 0, 1};
    read_bytes(mm_buffer(cut_off, sizeof(cut_off)), holder);
    EXPECT_EQ(holder.list, (mm_ring_queue<uint32_t>{9}));
    const uint8_t too_many[] = {0x01, 0x80, 9, 0, 0, 0};
    read_bytes(mm_buffer(too_many, sizeof(too_many)), holder);
    EXPECT_TRUE(holder.list.empty());
}

TEST(archive, binary_grows_with_its_content)
{
    mm_archive archive(e_archive_format::binary, true);
    mm_buffer bytes;
    archive.get_output_buffer(bytes);
    EXPECT_EQ(bytes.size, 0u);
    for (uint32_t i = 0; i < 5'000'000; ++i)
        archive.serialize("", i);
    archive.get_output_buffer(bytes);
    ASSERT_EQ(bytes.size, 20'000'000u);
    uint32_t last = 0;
    std::memcpy(&last, bytes.end() - 4, 4);
    EXPECT_EQ(last, 4'999'999u);
}

TEST(archive, text_comes_from_a_buffer_too_and_failure_yields_defaults)
{
    mm_archive archive(e_archive_format::xml, false);
    const std::string_view text = "<r n='3'/>";
    EXPECT_TRUE(archive.load_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size()))));
    mm_xml_node* const node = archive.child_node(archive.node(), "r");
    uint32_t n = 0;
    archive.serialize_u32(node, "n", n, 7);
    EXPECT_EQ(n, 3u);
    EXPECT_FALSE(archive.load_text("<r n='3'>"));
    archive.serialize_u32(archive.child_node(archive.node(), "r"), "n", n, 7);
    EXPECT_EQ(n, 7u);
}

TEST(archive, replaces_non_finite_numbers)
{
    struct c_holder
    {
        mm_vec3 v = {1, std::numeric_limits<float>::infinity(), 3};
        void serialize(mm_archive& archive) { archive.serialize("v", v, {7, 8, 9}); }
    };
    c_holder holder;
    read_bytes(write_bytes(holder), holder);
    EXPECT_EQ(holder.v, (mm_vec3{1, 8, 3}));
    const float infinite[] = {1, -INFINITY, NAN};
    read_bytes(mm_buffer(infinite, sizeof(infinite)), holder);
    EXPECT_EQ(holder.v, (mm_vec3{1, 8, 9}));
}
