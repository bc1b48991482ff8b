#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

#include <gtest/gtest.h>

static mm_string of_length(uint32_t n)
{
    return std::string(n, 'x');
}

TEST(string, block_is_the_smallest_power_of_two_that_holds_text_and_zero)
{
    EXPECT_EQ(mm_string().capacity(), 32u);
    EXPECT_EQ(mm_string(static_cast<const char*>(nullptr)), "");
    for (auto [length, capacity] :
         {std::pair{0u, 32u}, {31u, 32u}, {32u, 64u}, {63u, 64u}, {64u, 128u}, {5000u, 8192u}})
        EXPECT_EQ(of_length(length).capacity(), capacity) << length;

    mm_string text = of_length(31);
    text.append_char('y');
    EXPECT_EQ(text.capacity(), 64u);
    text.erase_char(0);
    EXPECT_EQ(text.capacity(), 32u);
    EXPECT_EQ(text, std::string(30, 'x') + "y");
}

TEST(string, assignment_keeps_reserved_capacity_but_copying_does_not)
{
    mm_string reserved;
    reserved.reserve(1000);
    mm_string assigned;
    assigned = reserved;
    EXPECT_EQ(assigned.capacity(), 1024u);
    EXPECT_EQ(mm_string(reserved).capacity(), 32u);
}

TEST(string, accepts_its_own_substrings)
{
    const std::string before = "0123456789012345678901234567890"; // one more byte moves the block
    mm_string text = before;
    text.append(text);
    EXPECT_EQ(text, before + before);
    text.append(text.view().substr(60));
    EXPECT_EQ(text, before + before + "90");
    text = text.c_str() + 59;
    EXPECT_EQ(text, "89090");
    text.assign(text);
    EXPECT_EQ(text, "89090");
    text = text.substr(1, 2);
    EXPECT_EQ(text, "90");
}

TEST(string, is_usable_after_a_move)
{
    mm_string text = "before";
    const mm_string taken = std::move(text);
    EXPECT_EQ(taken, "before");
    const mm_string copy_of_nothing = text;
    EXPECT_EQ(copy_of_nothing, "");
    EXPECT_STREQ(text.c_str(), "");
    text += 'x';
    EXPECT_EQ(text, "x");
}

TEST(string, builds_new_strings)
{
    EXPECT_EQ(mm_string("ab") + "cd" + std::string_view("ef"), "abcdef");
    EXPECT_EQ(mm_string("ab").concat(mm_string("cd")), "abcd");
    EXPECT_EQ(mm_string("rom/tile.xml").substr(4), "tile.xml");
    EXPECT_EQ(mm_string("rom/tile.xml").substr(4, 4), "tile");
    EXPECT_EQ(mm_string("aaa").replace_all("aa", "b"), "ba");
    EXPECT_EQ(mm_string("a.b.").replace_all(".", ".."), "a..b..");
    EXPECT_EQ(mm_string("a1-b2").keep_chars("0123456789-"), "1-2");
    EXPECT_EQ(mm_string("a1-b2").keep_chars(""), "");
    EXPECT_EQ(mm_string("a1-b2").remove_chars("0123456789-"), "ab");
    EXPECT_EQ(mm_string("a1-b2").remove_chars(""), "a1-b2");
    EXPECT_EQ(mm_string("ABCz[@\xC3\x84").to_lower(), "abcz[@\xC3\x84");
    EXPECT_EQ(mm_string("abcZ{`\xC3\xA4").to_upper(), "ABCZ{`\xC3\xA4");
    EXPECT_EQ(mm_string("a b  ").trim_right(), "a b");
    EXPECT_EQ(mm_string("a\t").trim_right(), "a\t");
    EXPECT_EQ(mm_string("   ").trim_right(), "");
}

TEST(string, changes_single_bytes)
{
    mm_string text = "bd";
    text.insert_char('c', 1);
    text.insert_char('a', 0);
    text.insert_char('e', 4);
    EXPECT_EQ(text, "abcde");
    text.erase_char(4);
    text.erase_char(1);
    text.pop_back();
    EXPECT_EQ(text, "ac");
    EXPECT_EQ(std::strlen(text.c_str()), 2u);
}

TEST(string, split_appends_to_the_list)
{
    const auto split = [](const char* text, const char* delimiter)
    {
        mm_ring_queue<mm_string> pieces{"before"};
        mm_string(text).split(delimiter, pieces);
        return pieces;
    };
    EXPECT_EQ(split("a,b,", ","), (mm_ring_queue<mm_string>{"before", "a", "b", ""}));
    EXPECT_EQ(split("", ","), (mm_ring_queue<mm_string>{"before", ""}));
    EXPECT_EQ(split("::a:b::", "::"), (mm_ring_queue<mm_string>{"before", "", "a:b", ""}));

    mm_ring_queue<mm_string> own{mm_string(std::string(40, ','))};
    own[0].split(",", own); // the list grows while it is read
    EXPECT_EQ(own.size(), 42u);
}

TEST(string, finds_the_last_needle_in_a_span)
{
    const mm_string text = "abcb";
    EXPECT_EQ(text.find_last("b"), 3);
    EXPECT_EQ(text.find_last("b", 1), 1);
    EXPECT_EQ(text.find_last("cb", 1), -1);
    EXPECT_EQ(text.find_last("abcba"), -1);
    EXPECT_EQ(text.find_last("", 1), 3);
}

TEST(string, formats_numbers)
{
    EXPECT_EQ(mm_string::from_int(7, "%02u"), "07");
    EXPECT_EQ(mm_string::from_int(-1, "%u"), "4294967295");
    EXPECT_EQ(mm_string::from_int(INT32_MIN, "%d"), "-2147483648");
    EXPECT_EQ(mm_string::from_int(-12, "a_rather_long_name_of_a_vehicle_%d.xml"),
              "a_rather_long_name_of_a_vehicle_-12.xml");
    EXPECT_EQ(mm_string::from_float(0.5f, "%.2f"), "0.50");
    EXPECT_EQ(mm_string::from_float(-0.04f, "%.1fL/s"), "0.0L/s");
    EXPECT_EQ(mm_string::from_float(-0.04f, "%.2f"), "-0.04");
    EXPECT_EQ(mm_string::from_float(-3.4028235e38f, "%f"), "-340282346638528859811704183484516925440.000000");
}

TEST(string, code_points_become_utf8_and_come_back)
{
    struct
    {
        uint32_t code_point;
        const char* bytes;
    } cases[] = {{0x7F, "\x7F"},           {0x80, "\xC2\x80"},
                 {0x7FF, "\xDF\xBF"},      {0x20AC, "\xE2\x82\xAC"},
                 {0xFFFF, "\xEF\xBF\xBF"}, {0x10000, "\xF0\x90\x80\x80"},
                 {0xD800, "\xED\xA0\x80"}, {0x110000, "\xF4\x90\x80\x80"}};
    for (const auto& [code_point, bytes] : cases)
    {
        mm_string text = "ab";
        text.append_utf8(code_point);
        EXPECT_EQ(text, std::string("ab") + bytes);
        EXPECT_EQ((mm_utf8_iterator{&text, 2}.get_code_point()), code_point);
    }
    mm_string text = "ab";
    text.append_utf8(0x200000);
    EXPECT_EQ(text, "ab");
}

TEST(string, bytes_behind_the_end_count_as_zero_in_a_code_point)
{
    mm_string text = std::string(27, 'x') + "\xE2\x82"; // whatever the rest of the block holds
    EXPECT_EQ((mm_utf8_iterator{&text, 27}.get_code_point()), 0x2080u);
    EXPECT_EQ((mm_utf8_iterator{&text, 28}.get_code_point()), 0x80u);
    text = std::string(30, 'x') + "\xF0"; // the zero is the last byte of the block
    EXPECT_EQ((mm_utf8_iterator{&text, 30}.get_code_point()), 0u);
}

TEST(string, knows_valid_utf8)
{
    for (const char* valid : {"", "plain", "\xC3\xA4", "\xC0\x80", "\xE2\x82\xACx", "\xED\x9F\xBF", "\xF4\x90\x80\x80"})
        EXPECT_TRUE(mm_string(valid).is_valid_utf8()) << valid;
    for (const char* invalid : {"\x80", "\xF8\x80\x80\x80", "\xED\xA0\x80", "\xE2\x82", "a\xC3", "\xC3x", "\xE2\x82x"})
        EXPECT_FALSE(mm_string(invalid).is_valid_utf8()) << invalid;
}

TEST(string, loses_only_what_is_malformed)
{
    const std::pair<const char*, const char*> rows[] = {
        {"", ""},
        {"a\xC3\xA4\xEF\xBF\xBD\xF0\x9F\x98\x80", "a\xC3\xA4\xEF\xBF\xBD\xF0\x9F\x98\x80"},
        {"\xFF\xFE hidden", " hidden"},
        {"a\xC0\x80z\xED\xA0\x80", "az"},
        {"\xC3\xFF\xA4x\xF4\x90\x80\x80y\xE2\x82", "xy"}};
    for (const auto& [text, valid] : rows)
    {
        mm_string cleaned = text;
        cleaned.remove_malformed_utf8();
        EXPECT_EQ(cleaned, valid);
    }
}

TEST(string, wide_text_and_back_with_malformed_sequences_replaced)
{
    const mm_string text = "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80";
    EXPECT_EQ(text.to_wstring(), u"a\u00E4\u20AC\U0001F600");
    mm_string back;
    back.assign_wstring(text.to_wstring());
    EXPECT_EQ(back, text);

    struct
    {
        const char* bytes;
        const char16_t* wide;
    } malformed[] = {{"caf\xE9.xml", u"caf\uFFFD.xml"},
                     {"\xC3", u"\uFFFD"},
                     {"\xE2\x82z", u"\uFFFDz"},
                     {"\xC0\x80", u"\uFFFD\uFFFD"},
                     {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},
                     {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},
                     {"\xF0\x9F\x98", u"\uFFFD"}};
    for (const auto& [bytes, wide] : malformed)
        EXPECT_EQ(mm_string(bytes).to_wstring(), wide) << bytes;

    const char16_t lone_surrogates[] = {u'a', 0xDC00, 0xD800, u'b', 0xD801, 0};
    back.assign_wstring(lone_surrogates);
    EXPECT_EQ(back, "a\xEF\xBF\xBD\xEF\xBF\xBD"
                    "b\xEF\xBF\xBD");
}

TEST(buffer, owns_its_bytes)
{
    mm_buffer buffer("abcd", 4);
    const mm_buffer copy = buffer;
    buffer.data[0] = 'x';
    EXPECT_EQ(copy, mm_buffer("abcd", 4));
    buffer.resize(6);
    EXPECT_EQ(buffer, mm_buffer("xbcd\0\0", 6));
    buffer = buffer;
    buffer.resize(2);
    EXPECT_EQ(buffer, mm_buffer("xb", 2));
    buffer.assign(mm_buffer());
    EXPECT_EQ(buffer.data, nullptr);
}
