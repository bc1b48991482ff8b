#include "render/base/ui/atlas_description.h"

#include "foundation/io/file_system.h"
#include "foundation/io/xml_document.h"

bool mm_atlas_description::load(mm_file_system& files, const mm_string& path)
{
    mm_xml_document document(false);
    const bool is_read = document.load_file(files, mm_file_root::rom, path);
    mm_xml_node* const atlas = document.first_child(document.root(), "atlas");
    document.serialize_string(atlas, "name", name);
    document.serialize_u32(atlas, "width", width, 0);
    document.serialize_u32(atlas, "height", height, 0);
    regions.clear();
    for (mm_xml_node* node = document.first_child(document.first_child(atlas, "regions"), "region"); node;
         node = document.next_sibling(node, "region"))
    {
        mm_atlas_region& region = regions.emplace_back();
        document.serialize_string(node, "name", region.name);
        document.serialize_f32(node, "l", region.left, 0);
        document.serialize_f32(node, "r", region.right, 0);
        document.serialize_f32(node, "b", region.bottom, 0);
        document.serialize_f32(node, "t", region.top, 0);
    }
    return is_read && atlas;
}
