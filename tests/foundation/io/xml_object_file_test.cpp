#include "foundation/io/xml_object_file.h"

#include "support/test_folder.h"

#include <filesystem>
#include <gtest/gtest.h>

TEST(xml_object_file, fills_the_record_from_the_element_of_its_name)
{
    struct c_atlas
    {
        mm_string name = "unread";
        void serialize(mm_archive& archive) { archive.serialize("name", name); }
    };
    const test_folder folder;
    const auto old_working_folder = std::filesystem::current_path();
    std::filesystem::current_path(folder.path); // "rom/" lies there
    std::filesystem::create_directory("rom");
    mm_file_system files;
    const char* const text = "<atlas name='icons'/>";
    EXPECT_FALSE(files.write_file(mm_file_root::rom, "atlas.xml", mm_buffer(text, std::strlen(text))));

    c_atlas atlas;
    EXPECT_FALSE(load_xml_object_file(files, "missing.xml", atlas, "atlas"));
    EXPECT_TRUE(load_xml_object_file(files, "atlas.xml", atlas, "other"));
    EXPECT_STREQ(atlas.name.c_str(), "unread");
    EXPECT_TRUE(load_xml_object_file(files, "atlas.xml", atlas, "atlas"));
    EXPECT_STREQ(atlas.name.c_str(), "icons");
    std::filesystem::current_path(old_working_folder);
}
